// The coefficient stage of the guided filter: a and b of the line a * pixel + b for each sample of a guide.
//
// The guide holds pixels (kUint8, with their squares as kUint16) when numShrink is 0, else the sums over
// blocks of 2^numShrink x 2^numShrink pixels (kUint16, with the sums of their squares as kInt32). The results
// are kUint8: a in 1/128, and b in steps of a pixel. All images of a call have the size of `rect`.
#pragma once

#include "core/env.h"
#include "image/image.h"

namespace KAV_ENGINE {

struct Pel;

enum GuidedFilterCoeffImage {
    kLineSums,
    kLineSquareSums,
    kBoxSums,
    kLineMaps,  // a and b of the lines along rows, columns, diagonals and antidiagonals
    kBlurWork = kLineMaps + 8,
    kBoxWork,
    kBlurRow,
    kCoeffImages,
};

struct GuidedFilterCoeff {
    Env* env;
    Pel* pel;
    int32_t width, height;
    Image images[kCoeffImages];
    Image regions[kCoeffImages];  // views of `rect`
    int32_t rect[4];
    uint8_t numShrink;
};

int32_t GuidedFilterCoeff_getBufferSize(int32_t width, int32_t height)
    KAV_SYMBOL(GuidedFilterCoeff_getBufferSize);
Status construct_GuidedFilterCoeff(GuidedFilterCoeff* coeff, Env* env)
    KAV_SYMBOL(construct_GuidedFilterCoeff);
Status destruct_GuidedFilterCoeff(GuidedFilterCoeff* coeff) KAV_SYMBOL(destruct_GuidedFilterCoeff);
Status GuidedFilterCoeff_setPel(GuidedFilterCoeff* coeff, Pel* pel) KAV_SYMBOL(GuidedFilterCoeff_setPel);

// GuidedFilterCoeff_init clears the settings that the next two make.
Status GuidedFilterCoeff_init(GuidedFilterCoeff* coeff, int32_t width, int32_t height)
    KAV_SYMBOL(GuidedFilterCoeff_init);
Status GuidedFilterCoeff_setNumShrink(GuidedFilterCoeff* coeff, uint32_t numShrink)
    KAV_SYMBOL(GuidedFilterCoeff_setNumShrink);
Status GuidedFilterCoeff_setRect(GuidedFilterCoeff* coeff, const int32_t rect[4])
    KAV_SYMBOL(GuidedFilterCoeff_setRect);
Status GuidedFilterCoeff_recycle(GuidedFilterCoeff* coeff) KAV_SYMBOL(GuidedFilterCoeff_recycle);

// From the lines of about length / 2 samples that end at each sample: those that cross an edge count little.
// `eps` is the variance, in squared steps of 8 bits, at which a is one half.
Status GuidedFilterCoeff_calcCoeff(GuidedFilterCoeff* coeff, Image* dstA, Image* dstB, Image* guide,
                                   Image* guideSq, float eps, int32_t length)
    KAV_SYMBOL(GuidedFilterCoeff_calcCoeff);
// From the squares of length x length samples that hold each sample; `length` is odd.
Status GuidedFilterCoeff_calcCoeff_square(GuidedFilterCoeff* coeff, Image* dstA, Image* dstB, Image* guide,
                                          Image* guideSq, float eps, int32_t length)
    KAV_SYMBOL(GuidedFilterCoeff_calcCoeff_square);

// The first step filters the guide itself, and the second finds the coefficients in what has come out.
Status GuidedFilterCoeff_calcCoeff_first_step(GuidedFilterCoeff* coeff, Image* dstA, Image* dstB,
                                              Image* guide, Image* guideSq, float eps, int32_t length)
    KAV_SYMBOL(GuidedFilterCoeff_calcCoeff_first_step);
Status GuidedFilterCoeff_calcCoeff_second_step(GuidedFilterCoeff* coeff, Image* dstA, Image* dstB,
                                               Image* guide, Image* guideSq, float eps, int32_t length)
    KAV_SYMBOL(GuidedFilterCoeff_calcCoeff_second_step);
Status GuidedFilterCoeff_calcCoeff_two_step(GuidedFilterCoeff* coeff, Image* dstA, Image* dstB, Image* guide,
                                            Image* guideSq, float eps1, float eps2, int32_t length)
    KAV_SYMBOL(GuidedFilterCoeff_calcCoeff_two_step);
// The first step takes each block of pixels by itself, so there must be blocks: kUnsupported otherwise.
Status GuidedFilterCoeff_calcCoeff_two_step_lite(GuidedFilterCoeff* coeff, Image* dstA, Image* dstB,
                                                 Image* guide, Image* guideSq, float eps1, float eps2,
                                                 int32_t length)
    KAV_SYMBOL(GuidedFilterCoeff_calcCoeff_two_step_lite);

}  // namespace KAV_ENGINE
