// Image operations over a heap for temporaries and, if there is one, an executor for bands of rows. Every
// operation takes the object, the destination and then its sources; results never depend on the executor.
//
// These operations may fork bands and join the executor:
// - resizing, shrinking, the blurs, conversions, fills and blends below; render and render_wParam of warp.h;
// - of arithmetic.h: add, sub, mul, div and mla of floats, min but for 32 from 8, the colour distance,
//   and n_shift with 16 bits on one side and no more on the other;
// - of to_bytes.h: both split2rgb888;
// - of filters.h: boxBlur2, the box sums, the cross bilateral filters, the 3x3 ranks, both AdaSharp7x7,
//   noiseReduction and both weighted averagings but for their _withRect forms; and, if the executor has more
//   than one worker, Sharpen, Averaging3x3 and the 3x3 and 5x5 Gaussians.
// A join waits for every task of the executor and takes its result. So call them from one thread at a time,
// never from a task, and join your own tasks first. All others stay on the calling thread and leave the
// executor alone.
#pragma once

#include "image/image.h"

namespace KAV_ENGINE {

struct ParallelExecutor;

struct ImageProc {
    Heap2* heap;
    ParallelExecutor* executor;  // null: everything runs on the calling thread
};

Status construct_ImageProc(ImageProc* proc, Heap2* heap) KAV_SYMBOL(construct_ImageProc);
Status destruct_ImageProc(ImageProc* proc) KAV_SYMBOL(destruct_ImageProc);
Status ImageProc_init(ImageProc* proc) KAV_SYMBOL(ImageProc_init);
Status ImageProc_setParallelExecutor(ImageProc* proc, ParallelExecutor* executor)
    KAV_SYMBOL(ImageProc_setParallelExecutor);

// The heap bytes that work on images of this size may take.
uint32_t ImageProc_getBufferSize(int32_t width, int32_t height, ImageFormat format)
    KAV_SYMBOL(ImageProc_getBufferSize);
int32_t ImageProc_filterRank_getBufferSize(int32_t width, int32_t height, ImageFormat format)
    KAV_SYMBOL(ImageProc_filterRank_getBufferSize);

// Bilinear resampling to the destination's size; images of equal size are copied or converted. The source
// has the destination's pixel layout; a kUint8 destination also takes the luma of a YUV image.
Status ImageProc_resizeImage(ImageProc* proc, Image* dst, const Image* src) KAV_SYMBOL(ImageProc_resizeImage);

// Reduces by averaging the area that each destination pixel covers. In kRgb888 and kBgr888 that is a block of
// whole pixels; columns and rows that fill no block are left out.
Status ImageProc_shrinkImage(ImageProc* proc, Image* dst, const Image* src) KAV_SYMBOL(ImageProc_shrinkImage);

// Gaussian blurs with `sigma` in pixels, in place too. pgaussBlur takes YUV images apart, blurs chroma with
// half of sigma, and works at half size where sigma is large; gaussBlur2 blurs at full size. The 7x7 filters
// look at plane 0 only, whatever the format, and are meant for a sigma of at most 1.8; uint16 and uint88
// refuse pixels of less than two bytes.
Status ImageProc_pgaussBlur(ImageProc* proc, Image* dst, const Image* src, double sigma)
    KAV_SYMBOL(ImageProc_pgaussBlur);
Status ImageProc_gaussBlur2(ImageProc* proc, Image* dst, const Image* src, double sigma)
    KAV_SYMBOL(ImageProc_gaussBlur2);
Status ImageProc_filterGaussianBlur7x7_uint8(ImageProc* proc, Image* dst, const Image* src, double sigma)
    KAV_SYMBOL(ImageProc_filterGaussianBlur7x7_uint8);
Status ImageProc_filterGaussianBlur7x7_uint16(ImageProc* proc, Image* dst, const Image* src, double sigma)
    KAV_SYMBOL(ImageProc_filterGaussianBlur7x7_uint16);
Status ImageProc_filterGaussianBlur7x7_uint88(ImageProc* proc, Image* dst, const Image* src, double sigma)
    KAV_SYMBOL(ImageProc_filterGaussianBlur7x7_uint88);

// Converts between images of equal size. The cvtImage functions are the colour conversions among its pairs;
// that the source has the format and covers the destination is up to their callers, but cvtImageRgb888
// refuses pixels of less than three bytes.
Status ImageProc_cvt(ImageProc* proc, Image* dst, const Image* src) KAV_SYMBOL(ImageProc_cvt);
Status ImageProc_cvtImageYuv420(ImageProc* proc, Image* dst, const Image* src)
    KAV_SYMBOL(ImageProc_cvtImageYuv420);
Status ImageProc_cvtImageYvu420(ImageProc* proc, Image* dst, const Image* src)
    KAV_SYMBOL(ImageProc_cvtImageYvu420);
Status ImageProc_cvtImageRgb888(ImageProc* proc, Image* dst, const Image* src)
    KAV_SYMBOL(ImageProc_cvtImageRgb888);

// Fill every plane; for semi-planar images u and v are the chroma bytes in memory order. clearY sets the
// chroma to 128. The last one takes any image of four bytes a pixel or more.
Status ImageProc_clear(ImageProc* proc, Image* image, int32_t y, int32_t u, int32_t v)
    KAV_SYMBOL(ImageProc_clear);
Status ImageProc_clearY(ImageProc* proc, Image* image, int32_t value) KAV_SYMBOL(ImageProc_clearY);
Status ImageProc_ImageFloat_clearY(ImageProc* proc, Image* image, float value)
    KAV_SYMBOL(ImageProc_ImageFloat_clearY);

// Mixes a and b under a kUint8 image of weights: 128 gives a, 0 gives b. dst may be a or b.
Status ImageProc_blend(ImageProc* proc, Image* dst, const Image* a, const Image* b, const Image* alpha)
    KAV_SYMBOL(ImageProc_blend);

struct ImageProcBlendArgs {
    ImageProc* proc;
    Image* dst;
    const Image *a, *b, *alpha;
};

// The blend of semi-planar images, and one of kRgb888 images with a weight for each byte.
Status ImageProc_blendImageWrapper(ImageProcBlendArgs* args) KAV_SYMBOL(ImageProc_blendImageWrapper);

// Sizes of the shape width x height: the largest inside a box, the smallest that covers it, and the smallest
// that has at least `area` pixels (at most 32 times as wide and high).
Status ImageProc_getSizeFit(int32_t* outWidth, int32_t* outHeight, int32_t width, int32_t height,
                            int32_t boxWidth, int32_t boxHeight) KAV_SYMBOL(ImageProc_getSizeFit);
Status ImageProc_getSizeMax(int32_t* outWidth, int32_t* outHeight, int32_t width, int32_t height,
                            int32_t boxWidth, int32_t boxHeight) KAV_SYMBOL(ImageProc_getSizeMax);
Status ImageProc_getSizeArea(int32_t* outWidth, int32_t* outHeight, int32_t width, int32_t height,
                             int32_t area) KAV_SYMBOL(ImageProc_getSizeArea);

void ImageProc_debugDumpImage() KAV_SYMBOL(ImageProc_debugDumpImage);  // does nothing

// How the arguments of a band of rows begin. The setters serve outside callers that keep such records.
struct ImageProcBandArgs {
    ImageProc* proc;
    Image* dst;
    const Image* src;
};

#define KAV_BAND_ARGS_SETTER(band)                                                          \
    Status ImageProc_##band##_setArgs(ImageProcBandArgs* args, ImageProc* proc, Image* dst, \
                                      const Image* src) KAV_SYMBOL(ImageProc_##band##_setArgs)

KAV_BAND_ARGS_SETTER(resizerImageFloat);
KAV_BAND_ARGS_SETTER(resizerImageInt32);
KAV_BAND_ARGS_SETTER(resizerImageUint8);
KAV_BAND_ARGS_SETTER(resizerImageUint888);
KAV_BAND_ARGS_SETTER(resizerImageUint8888);
KAV_BAND_ARGS_SETTER(resizerImageUint16);
KAV_BAND_ARGS_SETTER(resizerImageUV);
KAV_BAND_ARGS_SETTER(shrinkaverageImageUint8);
KAV_BAND_ARGS_SETTER(shrinkaverageImageUint16);
KAV_BAND_ARGS_SETTER(shrinkaverageImageInt32);
KAV_BAND_ARGS_SETTER(shrinkaverageImageUV);

#undef KAV_BAND_ARGS_SETTER

}  // namespace KAV_ENGINE
