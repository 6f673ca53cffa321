// The small 8-bit luma images on which the software gyro measures motion: shrinking a frame, contrast
// normalisation, halving for the next pyramid level, removal of the local mean.
#pragma once

#include <cstdint>

#include "core/engine.h"
#include "core/status.h"

namespace KAV_ENGINE {

struct Image;
struct ParallelExecutor;

// Fills dst with the luma of the rectangle {x0, y0, x1, y1} of src. `ratio` is the number of source pixels
// for each destination pixel in Q15; a fractional ratio takes the nearest pixel. dst already has the size
// that comes of it.
Status SoftGyroUtil_shrinkImage(Image* dst, const Image* src, const int32_t rect[4], int32_t ratio,
                                ParallelExecutor* executor) KAV_SYMBOL(SoftGyroUtil_shrinkImage);

// Maps src to mean 128 and standard deviation 64; dst may be src. The mean and the deviation that was used
// (at least minStdDev) come back where asked for.
Status SoftGyroUtil_normalizeImage(Image* dst, const Image* src, int32_t* mean, int32_t* stdDev,
                                   int32_t minStdDev, ParallelExecutor* executor)
    KAV_SYMBOL(SoftGyroUtil_normalizeImage);
Status ImageUint8_normForMvecDetect(Image* dst, const Image* src) KAV_SYMBOL(ImageUint8_normForMvecDetect);

// Halves src into dst, which becomes (w - 2) / 2 by (h - 2) / 2 pixels.
Status SoftGyroUtil_shrink2ForMvecDetect(Image* dst, const Image* src, ParallelExecutor* executor)
    KAV_SYMBOL(SoftGyroUtil_shrink2ForMvecDetect);
Status ImageUint8_shrink2ForMvecDetect(Image* dst, const Image* src)
    KAV_SYMBOL(ImageUint8_shrink2ForMvecDetect);

// Each pixel's difference from the mean of its 5x5 neighbourhood, around 128. dst has the size of src, or is
// src.
Status ImageUint8_calcLocalY(Image* dst, const Image* src) KAV_SYMBOL(ImageUint8_calcLocalY);

struct LumaStatistics {
    int32_t mean, deviation;
};

// Mean and standard deviation (at least 1) of an 8-bit image, in whole grey levels.
LumaStatistics measureLuma(const Image* image);

// The table that maps `mean` to 128 and one `deviation` to 64 grey levels.
void makeContrastTable(int32_t table[256], LumaStatistics luma);

}  // namespace KAV_ENGINE
