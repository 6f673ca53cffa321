// Tone curves for whole images, and how far two images differ in colour.
#pragma once

#include "core/status.h"

namespace KAV_ENGINE {

struct Image;
struct ParallelExecutor;
struct Pel;

// Replaces each sample of the first plane by its entry in a table of 256. `dst` may be `src`.
Status ImageStab4ImageFunc_table(Pel* pel, Image* dst, const Image* src, const uint8_t* table)
    KAV_SYMBOL(ImageStab4ImageFunc_table);

// y = offset + 255 * gain * x^exponent, for x from 0 to 1
struct ImageStab4ImageFuncGammaParam {
    double gain, exponent, offset;
};

// y = outputOffset + gain * (x + inputOffset)^exponent, for x and y from 0 to 1
struct ImageStab4ImageFuncGammaRGBParam {
    double gain, exponent, inputOffset, outputOffset;
};

// Send red, green and blue of a 4:2:0 semi-planar image through one curve, or each through its own. `dst` has
// the size and format of `src`, and may be the same image.
Status ImageStab4ImageFunc_gamma(ParallelExecutor* executor, Image* dst, const Image* src,
                                 const ImageStab4ImageFuncGammaParam* param)
    KAV_SYMBOL(ImageStab4ImageFunc_gamma);
Status ImageStab4ImageFunc_gammaRGB(ParallelExecutor* executor, Image* dst, const Image* src,
                                    const ImageStab4ImageFuncGammaRGBParam* red,
                                    const ImageStab4ImageFuncGammaRGBParam* green,
                                    const ImageStab4ImageFuncGammaRGBParam* blue)
    KAV_SYMBOL(ImageStab4ImageFunc_gammaRGB);

// Writes to the `UINT8` image `dst` how far two 4:2:0 semi-planar images of one format differ in red, green
// or blue. Where V comes first, the three weights (8192: 1) of the channels count.
Status ImageStab4ImageFunc_diff(ParallelExecutor* executor, Image* dst, const Image* a, const Image* b,
                                const int32_t* weights) KAV_SYMBOL(ImageStab4ImageFunc_diff);

}  // namespace KAV_ENGINE
