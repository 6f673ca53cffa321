// The base layer: the brightness of each pixel's surroundings, which does not spill over strong edges. A
// guided filter, with the reduced luma as its own guide, finds for every place a linear model
//
//   local mean = a * luma + b
//
// where a is near 0 in flat regions and near 1 at edges. The GPU applies the models to the luma at full size,
// so the edges of the base layer are as sharp as the picture's.
#pragma once

#include <cstdint>

#include "image_proc/image_proc.h"
#include "wdr2/image_proc_gf.h"
#include "wdr2/parameters.h"

namespace KAV_ENGINE {

struct Wdr2Blur {
    Image luma;  // a view of the input; all others have the reduced size
    Image smallLuma;
    Image coefficients;  // pairs of 255 * a and b
    Image guided;        // their means over the window: the result
    Image sums, squareSums;
    const Wdr2Parameters* parameters;
    ImageProc* proc;
    ImageProcGF* gf;
    const Image* input;
};

Status Wdr2Blur_createBlurImage(Wdr2Blur* blur) KAV_SYMBOL(Wdr2Blur_createBlurImage);

// The models of squares of `window` pixels, an odd number, cut off at the edges of the guide; a is 1/2 where
// the variance is `epsilon`. The guide is kUint8, or a semi-planar 4:2:0 picture whose luma is taken. The
// other images have its size: `coefficients` is kUint88, and the two kInt32 ones receive the integral images
// of the guide and of its squares.
Status Wdr2_GuidedFilter(ImageProcGF* gf, Image* coefficients, const Image* guide, Image* sums,
                         Image* squareSums, int32_t window, float epsilon) KAV_SYMBOL(Wdr2_GuidedFilter);

// The input's luma at the size of `small`, by way of the view `luma`. Both analyses begin with it.
Status reduceLuma(ImageProc* proc, Image* small, Image* luma, const Image* input);

}  // namespace KAV_ENGINE
