// Sharpening, blurring and a measure of blur for 8-bit planes, all made of small Gaussians.
#pragma once

#include "core/status.h"

namespace KAV_ENGINE {

struct Heap2;
struct Image;
struct ParallelExecutor;
struct Pel;

// Sharpening adds the difference of two Gaussians, `sigma2` minus `sigma1`, times `amount` / 256. Differences
// up to `threshold` grey levels do not count. A map has a byte for each pixel, which scales the amount: 128
// leaves it. `dst` may be `src`. Less than 7 columns give kInvalidArgument.
Status ImageStab4ImageFunc_adaSharp5x5_uint8(ParallelExecutor* executor, Heap2* heap, Image* dst,
                                             const Image* src, double sigma1, double sigma2, double amount,
                                             double threshold)
    KAV_SYMBOL(ImageStab4ImageFunc_adaSharp5x5_uint8);
}  // namespace KAV_ENGINE
