// Filters over the neighbourhood of each pixel. The source gives the area, and an empty one gives kOk. `dst`
// may be any of the sources; a call that fails has written nothing.
#pragma once

#include "image_proc/image_proc.h"

namespace KAV_ENGINE {

// Means and sums over boxes of size x size pixels, at a cost that does not depend on the size, which is at
// least 1; pixels beyond the image repeat its edge. Both images have one size and, unless said otherwise, one
// format. Another of that size comes from the heap.

// Means go along the rows and then down the columns, each time by a truncated reciprocal, so flat areas can
// darken; an even size sums one pixel less than it divides by. boxBlur truncates, on the calling thread:
// kUint8, kUint16, kInt32, kFloat, and the luma of 4:2:0 semi-planar images. boxBlur2 rounds. It also takes
// kUint88 and kRgb888, blurs chroma over half the size, and gives the luma alone to a kUint8 destination.
Status ImageProc_boxBlur(ImageProc* proc, Image* dst, const Image* src, int32_t size)
    KAV_SYMBOL(ImageProc_boxBlur);
Status ImageProc_boxBlur2(ImageProc* proc, Image* dst, const Image* src, int32_t size)
    KAV_SYMBOL(ImageProc_boxBlur2);

// Sums wrap. Of kInt32, kFloat and (boxSum only) kUint16 images, where an even size takes one pixel more; and
// of kRgb888 into kRgb161616, where it takes one less and sizes end at 15 (boxSum) or 25 (boxSum2).
Status ImageProc_boxSum(ImageProc* proc, Image* dst, const Image* src, int32_t size)
    KAV_SYMBOL(ImageProc_boxSum);
Status ImageProc_boxSum2(ImageProc* proc, Image* dst, const Image* src, int32_t sizeX, int32_t sizeY)
    KAV_SYMBOL(ImageProc_boxSum2);

// Smoothing that keeps the edges of `guide`, on the bytes of plane 0: a neighbour counts the less the further
// its grey level in the guide lies from the pixel's own. `sigma`, above 0, is that spread in grey levels.
// `reach`, not negative, is the size of the boxes in Q15 of the side of a square as large as the image. `dst`
// has the size of `src`, and `guide` covers it. Five float images of that size come from the heap.
Status ImageProc_CrossBilateral(ImageProc* proc, Image* dst, const Image* src, const Image* guide,
                                int32_t reach, double sigma) KAV_SYMBOL(ImageProc_CrossBilateral);

// On a grid of 4 x 4 pixels, with `reach` in Q15 of the diagonal. Below a sigma of about 7, grey levels
// halfway between two multiples of 42 have no weight and turn black.
Status ImageProc_fastCrossBilateral(ImageProc* proc, Image* dst, const Image* src, const Image* guide,
                                    int32_t reach, double sigma) KAV_SYMBOL(ImageProc_fastCrossBilateral);

// The first filter at a third (2) or half (3) of the width and height, enlarged again.
Status ImageProc_fastCrossBilateral2(ImageProc* proc, Image* dst, const Image* src, const Image* guide,
                                     int32_t reach, double sigma) KAV_SYMBOL(ImageProc_fastCrossBilateral2);
Status ImageProc_fastCrossBilateral3(ImageProc* proc, Image* dst, const Image* src, const Image* guide,
                                     int32_t reach, double sigma) KAV_SYMBOL(ImageProc_fastCrossBilateral3);

// Small windows over plane 0; pixels beyond the image repeat its edge, and chroma is left alone. All take
// kUint8 images, or the luma of a 4:2:0 semi-planar image into one.

// Adds the difference between each pixel and the mean of its 3x3 window, times strength / 1024; the strength
// is limited to 16 bits. Also between 4:2:0 images of one format. `dst` may be larger than `src`.
Status ImageProc_filterSharpen(ImageProc* proc, Image* dst, const Image* src, int32_t strength)
    KAV_SYMBOL(ImageProc_filterSharpen);

// Eight times the pixel less its eight neighbours. Bytes (kYvu420Semiplanar too) take the magnitude up to
// 255, kUint16 its low 16 bits, kFloat the signed value. `dst` may be larger than `src`. On the calling
// thread.
Status ImageProc_filterLaplacian(ImageProc* proc, Image* dst, const Image* src)
    KAV_SYMBOL(ImageProc_filterLaplacian);

// The mean. Also between 4:2:0 semi-planar images of one format; other formats give kUnsupported.
Status ImageProc_filterAveraging3x3(ImageProc* proc, Image* dst, const Image* src)
    KAV_SYMBOL(ImageProc_filterAveraging3x3);

// The largest or the smallest sample. Also for kFloat images. The 5x5 runs on the calling thread.
Status ImageProc_filterRankMax3x3(ImageProc* proc, Image* dst, const Image* src)
    KAV_SYMBOL(ImageProc_filterRankMax3x3);
Status ImageProc_filterRankMin3x3(ImageProc* proc, Image* dst, const Image* src)
    KAV_SYMBOL(ImageProc_filterRankMin3x3);
Status ImageProc_filterRankMax5x5(ImageProc* proc, Image* dst, const Image* src)
    KAV_SYMBOL(ImageProc_filterRankMax5x5);

// Gaussians of plane 0, which is taken for 16-bit samples whatever the format; narrower pixels are refused.
Status ImageProc_filterGaussianBlur3x3_uint16(ImageProc* proc, Image* dst, const Image* src, double sigma)
    KAV_SYMBOL(ImageProc_filterGaussianBlur3x3_uint16);
Status ImageProc_filterGaussianBlur5x5_uint16(ImageProc* proc, Image* dst, const Image* src, double sigma)
    KAV_SYMBOL(ImageProc_filterGaussianBlur5x5_uint16);

// Writes `*count` taps in Q15 that add up to 32768; the count is 1, 3, 5 or 7. Taps are read without a sign:
// the centre of a very narrow kernel is 32768.
Status ImageProc_makeGaussianKernel(int16_t* taps, const int32_t* count, double sigma)
    KAV_SYMBOL(ImageProc_makeGaussianKernel);

// Filter a row of `width` pixels with the 3, 5 or 7 taps around `centre`, into a row of its own. Bytes gain
// five fraction bits. uint88 has two interleaved channels; the last four take the luma of interleaved 4:2:2
// rows.
#define KAV_GAUSSIAN_ROW(name, Sample)                                                   \
    void ImageProc_filterGaussian##name(uint16_t* dst, const Sample* src, int32_t width, \
                                        const int16_t* centre) KAV_SYMBOL(ImageProc_filterGaussian##name)

KAV_GAUSSIAN_ROW(Row3_uint16, uint16_t);
KAV_GAUSSIAN_ROW(Row5_uint16, uint16_t);
KAV_GAUSSIAN_ROW(Row7_uint16, uint16_t);
KAV_GAUSSIAN_ROW(Row7_uint8, uint8_t);
KAV_GAUSSIAN_ROW(Row7_uint88, uint8_t);
KAV_GAUSSIAN_ROW(Row7_yuyv, uint8_t);
KAV_GAUSSIAN_ROW(Row7_uyvy, uint8_t);
KAV_GAUSSIAN_ROW(Row7_yyuv, uint8_t);
KAV_GAUSSIAN_ROW(Row7_uvyy, uint8_t);

#undef KAV_GAUSSIAN_ROW

// Sharpens luma: the Gaussian of sigma1, plus `gain` (-16 to 16) times what the Gaussian of sigma2 differs
// from it. Of that product, `threshold` grey levels (up to 1023, either sign) do not count. Both images have
// one format: kUint8, or YUV 4:2:2 or 4:2:0; other sources give kUnsupported.
Status ImageProc_filterAdaSharp7x7_uint8(ImageProc* proc, Image* dst, const Image* src, double sigma1,
                                         double sigma2, double gain, int32_t threshold)
    KAV_SYMBOL(ImageProc_filterAdaSharp7x7_uint8);
// The same without a threshold, on the bytes of plane 0 whatever the format.
Status ImageProc_filterAdaSharp7x7_uint8Ycyc(ImageProc* proc, Image* dst, const Image* src, double sigma1,
                                             double sigma2, double gain)
    KAV_SYMBOL(ImageProc_filterAdaSharp7x7_uint8Ycyc);

// Smoothing that keeps edges, on the bytes of plane 0: the mean of a square window of `src`, in which a pixel
// counts the less the further its grey level in `ref` lies from that of the centre, and times its byte in
// `weight`. `sigma` is the spread of grey levels in Q15, above 0. `strength` is the window's radius in Q10 of
// the image's diagonal; radii run from 0 to 2^20. Windows end at the top and at the sides, and repeat the
// last row below. The other images cover `src`.

// The image is its own reference.
Status ImageProc_ImageUint8_noiseReduction(ImageProc* proc, Image* dst, const Image* src, int32_t sigma,
                                           int32_t strength) KAV_SYMBOL(ImageProc_ImageUint8_noiseReduction);
Status ImageProc_ImageUint8_weightedAveraging(ImageProc* proc, Image* dst, const Image* src, const Image* ref,
                                              int32_t sigma, int32_t strength)
    KAV_SYMBOL(ImageProc_ImageUint8_weightedAveraging);
Status ImageProc_ImageUint8_weightedRefAveraging(ImageProc* proc, Image* dst, const Image* src,
                                                 const Image* ref, const Image* weight, int32_t sigma,
                                                 int32_t strength)
    KAV_SYMBOL(ImageProc_ImageUint8_weightedRefAveraging);

// The same three for a rectangle within `src`, on the calling thread. `radius` is in pixels, and table[d]
// weighs a difference of d grey levels, from -256 to 256.
Status ImageProc_ImageUint8_noiseReduction_withRect(ImageProc* proc, Image* dst, const int32_t rect[4],
                                                    const Image* src, int32_t radius, const float* table)
    KAV_SYMBOL(ImageProc_ImageUint8_noiseReduction_withRect);
Status ImageProc_ImageUint8_weightedAveraging_withRect(ImageProc* proc, Image* dst, const int32_t rect[4],
                                                       const Image* src, const Image* ref, int32_t radius,
                                                       const float* table)
    KAV_SYMBOL(ImageProc_ImageUint8_weightedAveraging_withRect);
Status ImageProc_ImageUint8_weightedRefAveraging_withRect(ImageProc* proc, Image* dst, const int32_t rect[4],
                                                          const Image* src, const Image* ref,
                                                          const Image* weight, int32_t radius,
                                                          const float* table)
    KAV_SYMBOL(ImageProc_ImageUint8_weightedRefAveraging_withRect);

// Here pixels within half the radius count twice, and weights lose their three low bits.
Status ImageUint8_weightedAverage(Image* dst, const Image* src, const Image* ref, Heap2* heap, int32_t sigma,
                                  int32_t strength) KAV_SYMBOL(ImageUint8_weightedAverage);
Status ImageUint8_weightedAverage2(Image* dst, const Image* src, const Image* ref, const Image* weight,
                                   Heap2* heap, int32_t sigma, int32_t strength)
    KAV_SYMBOL(ImageUint8_weightedAverage2);

}  // namespace KAV_ENGINE
