// The guided filter: smooths the luma of an image and keeps its edges.
//
// Each pixel becomes a * pixel + b, where a and b come from the lines of pixels around it. They are found on
// a grid that is reduced by 2^numShrink.
//
//   construct_GuidedFilter(&filter, env);
//   GuidedFilter_init(&filter, width, height, &param);
//   GuidedFilter_execute(&filter, nullptr, image, eps, length);
//   destruct_GuidedFilter(&filter);
#pragma once

#include "guided_filter/coefficients.h"

namespace KAV_ENGINE {

struct GuidedFilterParam {
    int32_t mode;       // not used
    uint8_t numShrink;  // 0 to 2
};

struct GuidedFilter {
    Env* env;
    Pel* pel;
    GuidedFilterCoeff coeff;
    int32_t width, height;
    int32_t maxLength;

    // On the reduced grid: the two coefficients, and the sums and the sums of squares of the pixels that each
    // sample stands for.
    Image coefA, coefB, sumI, sumII;

    // Views of the rectangle that is filtered
    Image srcRegion, dstRegion;
    Image coefARegion, coefBRegion, sumIRegion, sumIIRegion;

    int32_t rect[4];
    int32_t reducedRect[4];
    int32_t mode;
    uint8_t numShrink;
};

Status GuidedFilterParam_setDefault(GuidedFilterParam* param) KAV_SYMBOL(GuidedFilterParam_setDefault);

// The heap that GuidedFilter_init takes, without the headers of its blocks.
int32_t GuidedFilter_getBufferSize(int32_t width, int32_t height, ImageFormat format,
                                   const GuidedFilterParam* param) KAV_SYMBOL(GuidedFilter_getBufferSize);

Status construct_GuidedFilter(GuidedFilter* filter, Env* env) KAV_SYMBOL(construct_GuidedFilter);
Status destruct_GuidedFilter(GuidedFilter* filter) KAV_SYMBOL(destruct_GuidedFilter);
// A null Pel runs everything on the calling thread.
Status GuidedFilter_setPel(GuidedFilter* filter, Pel* pel) KAV_SYMBOL(GuidedFilter_setPel);
Status GuidedFilter_init(GuidedFilter* filter, int32_t width, int32_t height, const GuidedFilterParam* param)
    KAV_SYMBOL(GuidedFilter_init);
Status GuidedFilter_recycle(GuidedFilter* filter) KAV_SYMBOL(GuidedFilter_recycle);

// What to filter, widened to whole samples of the reduced grid. Null: nothing. After GuidedFilter_init it is
// the whole image.
Status GuidedFilter_setRect(GuidedFilter* filter, const int32_t rect[4]) KAV_SYMBOL(GuidedFilter_setRect);

// Filter the luma of `src` into that of `dst`, or in place when `dst` is null. A variance of `eps`, in
// squared steps of 8 bits, is halfway between noise and edge; a line has `length` pixels, at most 101. An
// eps of 0 or less and a length below 2 smooth nothing.
Status GuidedFilter_execute(GuidedFilter* filter, Image* dst, Image* src, float eps, int32_t length)
    KAV_SYMBOL(GuidedFilter_execute);
// Over squares instead of lines.
Status GuidedFilter_execute_square(GuidedFilter* filter, Image* dst, Image* src, float eps, int32_t length)
    KAV_SYMBOL(GuidedFilter_execute_square);
// Finds the coefficients in an image that was filtered with eps1 before. The lite form does that within the
// samples of the reduced grid, which must be reduced.
Status GuidedFilter_execute_two_step(GuidedFilter* filter, Image* dst, Image* src, float eps1, float eps2,
                                     int32_t length) KAV_SYMBOL(GuidedFilter_execute_two_step);
Status GuidedFilter_execute_two_step_lite(GuidedFilter* filter, Image* dst, Image* src, float eps1,
                                          float eps2, int32_t length)
    KAV_SYMBOL(GuidedFilter_execute_two_step_lite);
// The two steps as two calls, with no other between them. Only the second writes the result.
Status GuidedFilter_execute_first_step(GuidedFilter* filter, Image* dst, Image* src, float eps,
                                       int32_t length) KAV_SYMBOL(GuidedFilter_execute_first_step);
Status GuidedFilter_execute_second_step(GuidedFilter* filter, Image* dst, Image* src, float eps,
                                        int32_t length) KAV_SYMBOL(GuidedFilter_execute_second_step);

}  // namespace KAV_ENGINE
