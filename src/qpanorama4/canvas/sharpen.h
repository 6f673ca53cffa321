// Sharpening of 8-bit planes.
#pragma once

#include "core/status.h"

namespace KAV_ENGINE {

struct Heap2;
struct Image;
struct ParallelExecutor;
struct Pel;

// Adds the difference of two Gaussians, `sigmaB` minus `sigmaA`, times `amount` / 256. Both are wider along
// the rows when `horizontal` is not 0, else along the columns. `dst` may be `src`.
Status QP4_unsharp(ParallelExecutor* executor, Heap2* heap, Image* dst, const Image* src, double sigmaA,
                   double sigmaB, double amount, int32_t horizontal) KAV_SYMBOL(QP4_unsharp);

// The `*count` taps of one of these Gaussians (1, 3, 5 or 7), in Q15. They add up to 32768.
Status QP4_makeUnsharpKernel(int16_t* taps, const int32_t* count, double sigma)
    KAV_SYMBOL(QP4_makeUnsharpKernel);

// Pushes each pixel away from the mean of the pixels on the line through it along (dx, dy), at most 32 long.
// `dst` is another image than `src`.
Status QPanorama4ImageFunc_unsharp_dir_pel(Pel* pel, Image* dst, const Image* src, int32_t dx, int32_t dy)
    KAV_SYMBOL(QPanorama4ImageFunc_unsharp_dir_pel);

}  // namespace KAV_ENGINE
