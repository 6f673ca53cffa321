// The canvas's separable seven-tap Gaussian blur. `dst` has the size of `src` and may be the same image; the
// intermediate image comes from `heap`.
#pragma once

#include "core/status.h"

namespace KAV_ENGINE {

struct Heap2;
struct Image;
struct ParallelExecutor;
struct Pel;

// The `*count` taps of such a blur (1, 3, 5 or 7), in Q15. They add up to 32768; a centre that has it all is
// 0x8000.
Status QPanorama4ImageFunc_makeGaussianKernel(int16_t* taps, const int32_t* count, double sigma)
    KAV_SYMBOL(QPanorama4ImageFunc_makeGaussianKernel);

// One 8-bit plane.
Status QPanorama4ImageFunc_blur_uint8(ParallelExecutor* executor, Heap2* heap, Image* dst, const Image* src,
                                      double sigma) KAV_SYMBOL(QPanorama4ImageFunc_blur_uint8);
Status QPanorama4ImageFunc_blur_uint8_pel(Pel* pel, Heap2* heap, Image* dst, const Image* src, double sigma)
    KAV_SYMBOL(QPanorama4ImageFunc_blur_uint8_pel);
// One plane of pairs, each component by itself.
Status QPanorama4ImageFunc_blur_uint88(ParallelExecutor* executor, Heap2* heap, Image* dst, const Image* src,
                                       double sigma) KAV_SYMBOL(QPanorama4ImageFunc_blur_uint88);
// A 4:2:0 semi-planar image, its chroma with half of sigma; other formats are left alone, with status 0.
Status QPanorama4ImageFunc_blur(ParallelExecutor* executor, Heap2* heap, Image* dst, const Image* src,
                                double sigma) KAV_SYMBOL(QPanorama4ImageFunc_blur);

}  // namespace KAV_ENGINE
