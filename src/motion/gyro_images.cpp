#include "motion/gyro_images.h"

#include <algorithm>

#include "concurrent/bands.h"
#include "core/numbers.h"
#include "image/image.h"
#include "image/luma_shrink.h"
#include "image_proc/planes.h"
#include "math/raw_double.h"

namespace KAV_ENGINE {
namespace {

// ---- Shrinking

bool contains(const Image* image, int64_t left, int64_t top, int64_t right, int64_t bottom) {
    return left >= 0 && top >= 0 && right <= image->width && bottom <= image->height;
}

// `position` destination pixels in source pixels.
int32_t scaled(int32_t position, int32_t ratio) {
    return static_cast<int32_t>(int64_t{position} * ratio >> 15);
}

// columnByte(x) is the place of column x's luma sample in a row of src.
template <class ColumnByte>
Status pickNearest(Image* dst, const Image* src, int32_t top, int32_t ratio, ColumnByte columnByte) {
    for (int32_t y = 0; y < dst->height; ++y) {
        const uint8_t* from = rowOf(src, std::clamp(top + scaled(y, ratio), 0, src->height - 1));
        uint8_t* to = rowOf(dst, y);
        for (int32_t x = 0; x < dst->width; ++x) to[x] = from[columnByte(x)];
    }
    return kOk;
}

Status shrinkNearest(Image* dst, const Image* src, int32_t left, int32_t top, int32_t ratio) {
    if (src->width < 1 || src->height < 1) return kInvalidArgument;
    const auto column = [=](int32_t x) { return std::clamp(left + scaled(x, ratio), 0, src->width - 1); };
    if (hasLumaPlane(src->format)) return pickNearest(dst, src, top, ratio, column);
    if (src->format == kYuv444Yuv) {
        return pickNearest(dst, src, top, ratio, [=](int32_t x) { return 3 * column(x); });
    }

    int32_t luma[2], u, v;
    if (!Image_isYuv422Interleaved(src->format)) return kUnsupported;
    if (ImageYuv422Interleaved_getYuvIndex(&luma[0], &luma[1], &u, &v, src->format) != kOk)
        return kUnsupported;
    // Columns come in pairs, both from the group of the even one; the last four or so come singly.
    const int32_t pairsEnd = std::max(dst->width - 3, 0) & ~1;
    const int32_t lastGroup = std::max(src->width / 2 - 1, 0);
    return pickNearest(dst, src, top, ratio, [=](int32_t x) {
        const bool paired = x < pairsEnd;
        const int32_t group = (left >> 1) + (scaled(paired ? x & ~1 : x, ratio) >> 1);
        return 4 * std::clamp(group, 0, lastGroup) + luma[paired ? x & 1 : 0];
    });
}

// Two taps on the diagonal of a 2x2 block, or four at distance 2 in larger ones.
template <int32_t factor>
void shrinkRow(uint8_t* __restrict to, const uint8_t* __restrict from, int32_t pitch, int32_t width) {
    for (int32_t x = 0; x < width; ++x) {
        const uint8_t* block = from + factor * x;
        const uint8_t* below = block + ptrdiff_t{2} * pitch;
        to[x] = factor == 2 ? (block[0] + block[pitch + 1]) >> 1
                            : (block[0] + block[2] + below[0] + below[2]) >> 2;
    }
}

void averageRow(uint8_t* to, const uint8_t* from, int32_t pitch, int32_t width, int32_t factor) {
    const uint32_t reciprocal = (1u << 22) / (factor * factor);
    for (int32_t x = 0; x < width; ++x) {
        uint32_t sum = 0;
        for (int32_t i = 0; i < factor; ++i) {
            const uint8_t* block = from + static_cast<ptrdiff_t>(i) * pitch + factor * x;
            for (int32_t j = 0; j < factor; ++j) sum += block[j];
        }
        to[x] = static_cast<uint8_t>(reciprocal * sum >> 22);
    }
}

void shrinkRow(uint8_t* to, const uint8_t* from, int32_t pitch, int32_t width, int32_t factor) {
    switch (factor) {
        case 2:
            return shrinkRow<2>(to, from, pitch, width);
        case 3:
            return shrinkRow<3>(to, from, pitch, width);
        case 4:
            return shrinkRow<4>(to, from, pitch, width);
        default:
            return averageRow(to, from, pitch, width, factor);
    }
}

// ---- Contrast

// The mean over the rows of their means, each cut to an integer.
template <class PixelValue>
int32_t meanByRows(const Image* image, PixelValue valueOf) {
    int64_t total = 0;
    for (int32_t y = 0; y < image->height; ++y) {
        const uint8_t* row = rowOf(image, y);
        uint32_t sum = 0;
        for (int32_t x = 0; x < image->width; ++x) sum += valueOf(row[x]);
        total += sum / image->width;
    }
    return static_cast<int32_t>(total / image->height);
}

template <class PixelValue>
int32_t meanOfAll(const Image* image, PixelValue valueOf) {
    int64_t sum = 0;
    for (int32_t y = 0; y < image->height; ++y) {
        const uint8_t* row = rowOf(image, y);
        for (int32_t x = 0; x < image->width; ++x) sum += valueOf(row[x]);
    }
    return static_cast<int32_t>(sum / (image->width * image->height));
}

uint32_t identity(uint32_t pixel) {
    return pixel;
}
uint32_t square(uint32_t pixel) {
    return pixel * pixel;
}

int32_t deviationOf(int32_t variance) {
    return std::max(isqrt(variance), 1);
}

Status stretchContrast(Image* dst, const Image* src, LumaStatistics luma) {
    int32_t table[256];
    makeContrastTable(table, luma);
    for (int32_t y = 0; y < src->height; ++y) {
        const uint8_t* from = rowOf(src, y);
        uint8_t* to = rowOf(dst, y);
        for (int32_t x = 0; x < src->width; ++x) to[x] = static_cast<uint8_t>(table[from[x]]);
    }
    return kOk;
}

Status sizeLike(Image* dst, const Image* src) {
    return dst == src ? kOk : Image_init(dst, src->width, src->height, nullptr, kUint8);
}

// ---- Halving

// The weights of a 4x4 block; those of odd columns are the mirror image.
void halveRow(uint8_t* __restrict to, const uint8_t* __restrict from, ptrdiff_t pitch, int32_t width) {
    const uint8_t *a = from, *b = a + pitch, *c = b + pitch, *d = c + pitch;
    for (int32_t x = 0; x < width; ++x) {
        const int32_t i = 2 * x;
        const int32_t even = a[i + 2] + 2 * b[i + 1] + b[i + 3] + c[i] + 2 * c[i + 2] + d[i + 1];
        const int32_t odd = a[i + 1] + b[i] + 2 * b[i + 2] + 2 * c[i + 1] + c[i + 3] + d[i + 2];
        to[x] = static_cast<uint8_t>((x & 1 ? odd : even) >> 3);
    }
}

}  // namespace

Status SoftGyroUtil_shrinkImage(Image* dst, const Image* src, const int32_t rect[4], int32_t ratio,
                                ParallelExecutor* executor) {
    if (!dst || !src || !rect || ratio <= 0) return kInvalidArgument;
    const int32_t left = rect[kLeft], top = rect[kTop];
    const int32_t factor = ratio >> 15;
    const bool whole = (ratio & 0x7FFF) == 0;

    if (!executor || !hasLumaPlane(src->format) || factor == 1) {
        const bool inside = contains(src, left, top, rect[kRight], rect[kBottom]);
        return whole && inside ? Image_toYUint8Shrink(dst, src, rect, factor)
                               : shrinkNearest(dst, src, left, top, ratio);
    }
    const int64_t right = left + int64_t{dst->width} * factor, bottom = top + int64_t{dst->height} * factor;
    if (!whole || !contains(src, left, top, right, bottom)) return shrinkNearest(dst, src, left, top, ratio);
    return forBands(executor, dst->height, [=](Band band) {
        for (int32_t y = band.begin; y < band.end; ++y) {
            shrinkRow(rowOf(dst, y), rowOf(src, top + factor * y) + left, src->pitch0, dst->width, factor);
        }
        return kOk;
    });
}

LumaStatistics measureLuma(const Image* image) {
    if (isEmpty(*image)) return {0, 1};
    // Large images by rows: their squares would not fit into 32 bits together.
    const bool byRows = int64_t{image->width} * image->height >= 32768;
    const int32_t mean = byRows ? meanByRows(image, identity) : meanOfAll(image, identity);
    const int32_t meanSquare = byRows ? meanByRows(image, square) : meanOfAll(image, square);
    return {mean, deviationOf(meanSquare - mean * mean)};
}

void makeContrastTable(int32_t table[256], LumaStatistics luma) {
    const int32_t gain = 32768 / (2 * luma.deviation);
    for (int32_t i = 0; i < 256; ++i) table[i] = toByte((128 * gain * (i - luma.mean) >> 15) + 128);
}

Status SoftGyroUtil_normalizeImage(Image* dst, const Image* src, int32_t* mean, int32_t* stdDev,
                                   int32_t minStdDev, ParallelExecutor*) {
    if (!dst || !src || src->format != kUint8) return kInvalidArgument;
    if (const Status status = sizeLike(dst, src); status != kOk) return status;
    LumaStatistics luma = measureLuma(src);
    luma.deviation = std::max(luma.deviation, minStdDev);
    if (mean) *mean = luma.mean;
    if (stdDev) *stdDev = luma.deviation;
    return stretchContrast(dst, src, luma);
}

Status ImageUint8_normForMvecDetect(Image* dst, const Image* src) {
    if (!dst || !src || src->format != kUint8) return kInvalidArgument;
    if (const Status status = sizeLike(dst, src); status != kOk) return status;
    if (isEmpty(*src)) return kOk;
    const int32_t mean = meanByRows(src, identity);
    const int32_t variance = meanByRows(src, [=](int32_t pixel) { return (pixel - mean) * (pixel - mean); });
    return stretchContrast(dst, src, {mean, deviationOf(variance)});
}

Status SoftGyroUtil_shrink2ForMvecDetect(Image* dst, const Image* src, ParallelExecutor* executor) {
    if (!dst || !src || src->format != kUint8) return kInvalidArgument;
    const Status status = Image_init(dst, (src->width - 2) >> 1, (src->height - 2) >> 1, nullptr, kUint8);
    if (status != kOk) return status;
    return forBands(executor, dst->height, [=](Band band) {
        for (int32_t y = band.begin; y < band.end; ++y) {
            halveRow(rowOf(dst, y), rowOf(src, 2 * y), src->pitch0, dst->width);
        }
        return kOk;
    });
}

Status ImageUint8_shrink2ForMvecDetect(Image* dst, const Image* src) {
    return SoftGyroUtil_shrink2ForMvecDetect(dst, src, nullptr);
}

Status ImageUint8_calcLocalY(Image* dst, const Image* src) {
    if (!dst || !src || dst->width != src->width || dst->height != src->height) return kInvalidArgument;
    ScopedImage copy(src->heap);
    if (dst == src) {
        if (const Status status = Image_copy(copy, src); status != kOk) return status;
        src = copy;
    }
    for (int32_t y = 0; y < src->height; ++y) {
        const int32_t top = std::max(y - 2, 0), bottom = std::min(y + 3, src->height);
        const uint8_t* from = rowOf(src, y);
        uint8_t* to = rowOf(dst, y);
        for (int32_t x = 0; x < src->width; ++x) {
            const int32_t left = std::max(x - 2, 0), right = std::min(x + 3, src->width);
            int32_t sum = 0;
            for (int32_t v = top; v < bottom; ++v) {
                const uint8_t* row = rowOf(src, v);
                for (int32_t u = left; u < right; ++u) sum += row[u];
            }
            const int32_t count = (bottom - top) * (right - left);
            const int32_t mean = count == 25 ? 2621 * sum >> 16 : sum / count;
            to[x] = toByte(from[x] - mean + 128);
        }
    }
    return kOk;
}

}  // namespace KAV_ENGINE
