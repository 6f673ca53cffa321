// Whole-plane operations of the canvas, one row or row pair for each work item: copies, chroma merging,
// resizing, difference images. A null `Pel` or executor runs the work on the calling thread.
#pragma once

#include "core/status.h"

namespace KAV_ENGINE {

struct Heap2;
struct Image;
struct ParallelExecutor;
struct Pel;

// The copies cover the smaller width and height of both images.
Status QPanorama4ImageFunc_cpy_uint8(Pel* pel, Image* dst, const Image* src)
    KAV_SYMBOL(QPanorama4ImageFunc_cpy_uint8);
Status QPanorama4ImageFunc_cpy_uint88(Pel* pel, Image* dst, const Image* src)
    KAV_SYMBOL(QPanorama4ImageFunc_cpy_uint88);
// Copies the first plane with 0 lifted to 1, so that no pixel counts as empty. `dst` may be `src`.
Status QP4_max1(Pel* pel, Image* dst, const Image* src) KAV_SYMBOL(QP4_max1);

// Interleaves two 8-bit planes, each at least as large as the `UINT88` image `dstUV`.
Status QPanorama4ImageFunc_mergeUV(Pel* pel, Image* dstUV, const Image* first, const Image* second)
    KAV_SYMBOL(QPanorama4ImageFunc_mergeUV);

// Stretch the first plane to the destination's size: in one bilinear pass, or along the rows and then between
// them, with a few lines from `heap`.
Status QPanorama4ImageFunc_resizeImage(Pel* pel, Image* dst, const Image* src)
    KAV_SYMBOL(QPanorama4ImageFunc_resizeImage);
Status QPanorama4ImageFunc_resizeImage_uint8(Pel* pel, Heap2* heap, Image* dst, const Image* src)
    KAV_SYMBOL(QPanorama4ImageFunc_resizeImage_uint8);

// The largest difference of the red, green and blue channels of two 4:2:0 semi-planar images, as an 8-bit
// image. `param` is not read.
Status QPanorama4ImageFunc_diff(ParallelExecutor* executor, Image* dst, const Image* a, const Image* b,
                                const int32_t* param) KAV_SYMBOL(QPanorama4ImageFunc_diff);
Status QPanorama4ImageFunc_diff_pel(Pel* pel, Image* dst, const Image* a, const Image* b,
                                    const int32_t* param) KAV_SYMBOL(QPanorama4ImageFunc_diff_pel);

}  // namespace KAV_ENGINE
