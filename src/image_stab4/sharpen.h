// Sharpening, blurring and a measure of blur for 8-bit planes, all made of small Gaussians.
#pragma once

#include "core/status.h"

namespace KAV_ENGINE {

struct Heap2;
struct Image;
struct ParallelExecutor;
struct Pel;

constexpr int32_t kNarrowestPlane = 7;  // fewer columns give kInvalidArgument

// Sharpening adds the difference of two Gaussians, `sigma2` minus `sigma1`, times `amount` / 256. Differences
// up to `threshold` grey levels do not count. A map has a byte for each pixel that scales the amount: 128
// leaves it. All images have one size; `dst` may be `src`.
Status ImageStab4ImageFunc_adaSharp5x5_uint8(ParallelExecutor* executor, Heap2* heap, Image* dst,
                                             const Image* src, double sigma1, double sigma2, double amount,
                                             double threshold)
    KAV_SYMBOL(ImageStab4ImageFunc_adaSharp5x5_uint8);
Status ImageStab4ImageFunc_adaSharp5x5_uint8_withmap(ParallelExecutor* executor, Heap2* heap, Image* dst,
                                                     const Image* src, const Image* map, double sigma1,
                                                     double sigma2, double amount, double threshold)
    KAV_SYMBOL(ImageStab4ImageFunc_adaSharp5x5_uint8_withmap);
Status ImageStab4ImageFunc_adaSharp7x7_uint8_withmap(ParallelExecutor* executor, Heap2* heap, Image* dst,
                                                     const Image* src, const Image* map, double sigma1,
                                                     double sigma2, double amount, double threshold)
    KAV_SYMBOL(ImageStab4ImageFunc_adaSharp7x7_uint8_withmap);
Status ImageStab4ImageFunc_deconv_withmap(Pel* pel, Heap2* heap, Image* dst, const Image* src,
                                          const Image* map, double sigma1, double sigma2, double amount,
                                          double threshold) KAV_SYMBOL(ImageStab4ImageFunc_deconv_withmap);
// This one adds the difference to the second Gaussian, not to the picture.
Status ImageStab4ImageFunc_adaSharp7x7_uint8(ParallelExecutor* executor, Heap2* heap, Image* dst,
                                             const Image* src, double sigma1, double sigma2, double amount)
    KAV_SYMBOL(ImageStab4ImageFunc_adaSharp7x7_uint8);

// A Gaussian of 7 x 7 taps, for one channel or two interleaved ones. `dst` may be `src`.
Status ImageStab4ImageFunc_blur_uint8(ParallelExecutor* executor, Heap2* heap, Image* dst, const Image* src,
                                      double sigma) KAV_SYMBOL(ImageStab4ImageFunc_blur_uint8);
Status ImageStab4ImageFunc_blur_uint88(ParallelExecutor* executor, Heap2* heap, Image* dst, const Image* src,
                                       double sigma) KAV_SYMBOL(ImageStab4ImageFunc_blur_uint88);

// `result` receives the sum of the differences between two Gaussians of the image, in 1/32 grey levels and
// modulo 2^32: the more detail between the two scales, the larger. The unnamed arguments are not read.
Status ImageStab4ImageFunc_evalBlur(ParallelExecutor* executor, Heap2* heap, uint32_t* result,
                                    const Image* image, int32_t, int32_t, double sigma1, double sigma2)
    KAV_SYMBOL(ImageStab4ImageFunc_evalBlur);

}  // namespace KAV_ENGINE
