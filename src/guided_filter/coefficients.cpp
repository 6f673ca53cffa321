#include "guided_filter/coefficients.h"

#include <algorithm>
#include <bit>
#include <limits>

#include "concurrent/bands.h"
#include "guided_filter/window_sums.h"

#ifdef __ARM_NEON
#include <arm_neon.h>
#endif

namespace KAV_ENGINE {

namespace {

constexpr int32_t kOne = 128;  // a of 1.0

constexpr ImageFormat kFormats[kCoeffImages] = {
    kUint16, kInt32, kInt32,                                           // sums
    kUint8,  kUint8, kUint8,  kUint8, kUint8, kUint8, kUint8, kUint8,  // maps
    kUint8,  kInt32, kUint16,                                          // work
};

int32_t heightOf(int32_t image, int32_t height) {
    return image == kBlurRow ? 1 : height;
}

// Pixels are divided by estimates in groups of eight, and exactly where fewer remain.
constexpr int32_t inGroups(int32_t count) {
    return count & ~7;
}

// About 1 / x, with 8 bits behind the leading one: what ARM's estimate instruction gives for normal numbers.
float reciprocalEstimate(float x) {
#ifdef __ARM_NEON
    return vget_lane_f32(vrecpe_f32(vdup_n_f32(x)), 0);
#else
    constexpr uint32_t kKept = 0xFFFF8000, kHalf = 0x4000;
    const float middle = std::bit_cast<float>((std::bit_cast<uint32_t>(x) & kKept) | kHalf);
    return std::bit_cast<float>((std::bit_cast<uint32_t>(1.0f / middle) + kHalf) & kKept);
#endif
}

// Keeps quotients finite. Less noise than this is none.
float usableEps(float eps) {
    constexpr float kLeast = 1e-12f, kMost = 1e20f;
    return eps > kLeast ? std::min(eps, kMost) : kLeast;
}

// The coefficients of windows of 1 / `perPixel` pixels.
template <class Sum>
void writeCoefficients(uint8_t* __restrict a, uint8_t* __restrict b, const Sum* __restrict sums,
                       const uint32_t* __restrict squareSums, int32_t width, float perPixel, float eps) {
    const auto meanAt = [=](int32_t x) { return static_cast<float>(sums[x]) * perPixel; };
    const auto varianceAt = [=](int32_t x, float mean) {
        return std::max(static_cast<float>(squareSums[x]) * perPixel - mean * mean, 0.0f);
    };
    for (int32_t x = 0; x < inGroups(width); ++x) {
        const float mean = meanAt(x), variance = varianceAt(x, mean);
        const float slope = variance * reciprocalEstimate(variance + eps);
        a[x] = static_cast<uint8_t>(static_cast<int32_t>(kOne * (slope + 1.0f / 256)));
        b[x] = static_cast<uint8_t>(std::clamp(static_cast<int32_t>(0.5f + (1 - slope) * mean), 0, 255));
    }
    for (int32_t x = inGroups(width); x < width; ++x) {
        const float mean = meanAt(x), variance = varianceAt(x, mean);
        const double slope = variance / (variance + eps);
        a[x] = static_cast<uint8_t>(kOne * slope + 0.5);
        b[x] = static_cast<uint8_t>(std::min(0.5 + (1 - slope) * mean, 255.0));
    }
}

template <class Sum>
Status writeMaps(const GuidedFilterCoeff* coeff, Image* a, Image* b, const Image* sums,
                 const Image* squareSums, int32_t samples, float eps) {
    const auto perPixel = static_cast<float>(1.0 / (samples << 2 * coeff->numShrink));
    return forItems(coeff->pel, a->height, [=](int32_t y) {
        writeCoefficients(rowOf(a, y), rowOf(b, y), alignedSamplesOf<const Sum>(sums, y),
                          alignedSamplesOf<const uint32_t>(squareSums, y), a->width, perPixel,
                          usableEps(eps));
        return kOk;
    });
}

// Weighted means of a and b, over a part of a row.
class Means {
  public:
    static constexpr int32_t kMostPixels = 256;

    // Adds the coefficients of one window for each pixel from `begin` to `end`. The flatter a window, the
    // more it weighs: 16513 at most, and 1 on an edge.
    void add(const uint8_t* __restrict a, const uint8_t* __restrict b, int32_t begin, int32_t end) {
        for (int32_t x = begin; x < end; ++x) {
            const uint32_t flatness = static_cast<uint8_t>(kOne - a[x]);
            const uint32_t weight = flatness * flatness + flatness + 1;
            weights_[x] += weight;
            sumsA_[x] += weight * a[x];
            sumsB_[x] += weight * b[x];
        }
    }
    void writeEstimates(uint8_t* __restrict a, uint8_t* __restrict b, int32_t begin, int32_t end) const {
        for (int32_t x = begin; x < end; ++x) {
            const float perWeight = reciprocalEstimate(static_cast<float>(static_cast<int32_t>(weights_[x])));
            a[x] = estimate(sumsA_[x], perWeight);
            b[x] = estimate(sumsB_[x], perWeight);
        }
    }
    void writeExact(uint8_t* a, uint8_t* b, int32_t begin, int32_t end) const {
        for (int32_t x = begin; x < end; ++x) {
            a[x] = static_cast<uint8_t>((sumsA_[x] + weights_[x] / 2) / weights_[x]);
            b[x] = static_cast<uint8_t>((sumsB_[x] + weights_[x] / 2) / weights_[x]);
        }
    }

  private:
    static uint8_t estimate(uint32_t sum, float perWeight) {
        const float mean = static_cast<float>(static_cast<int32_t>(sum)) * perWeight;
        return static_cast<uint8_t>(std::min(static_cast<int32_t>(0.5f + mean), 255));
    }

    uint32_t weights_[kMostPixels] = {}, sumsA_[kMostPixels] = {}, sumsB_[kMostPixels] = {};
};

// A pixel has up to eight windows that end at it, two for each line. Their coefficients stand `radius`
// samples away; windows centred beyond the image do not count.
void mergeRow(const GuidedFilterCoeff* coeff, Image* dstA, Image* dstB, int32_t radius, int32_t y) {
    constexpr int32_t kSteps[4][2] = {{1, 0}, {0, 1}, {1, 1}, {-1, 1}};
    const int32_t width = dstA->width, height = dstA->height;
    const int32_t groupsEnd = radius + inGroups(width - 2 * radius);
    for (int32_t left = 0; left < width; left += Means::kMostPixels) {
        const int32_t count = std::min(width - left, Means::kMostPixels);
        Means means;
        for (int32_t line = 0; line < 4; ++line) {
            const Image* maps = &coeff->regions[kLineMaps + 2 * line];
            for (const int32_t distance : {-radius, radius}) {
                const int32_t dx = kSteps[line][0] * distance, row = y + kSteps[line][1] * distance;
                if (row < 0 || row >= height) continue;
                const int32_t begin = std::max(-dx - left, 0), end = std::min(width - dx - left, count);
                means.add(rowOf(&maps[0], row) + left + dx, rowOf(&maps[1], row) + left + dx, begin, end);
            }
        }
        uint8_t *a = rowOf(dstA, y) + left, *b = rowOf(dstB, y) + left;
        const int32_t begin = std::clamp(radius - left, 0, count),
                      end = std::clamp(groupsEnd - left, 0, count);
        means.writeExact(a, b, 0, begin);
        means.writeEstimates(a, b, begin, end);
        means.writeExact(a, b, end, count);
    }
}

int32_t radiusOf(int32_t length) {
    return ((length >> 1) | 1) >> 1;
}

Status fromLines(GuidedFilterCoeff* coeff, Image* dstA, Image* dstB, const Image* guide, const Image* guideSq,
                 float eps, int32_t radius) {
    Image *sums = &coeff->regions[kLineSums], *squareSums = &coeff->regions[kLineSquareSums];
    Image* maps = &coeff->regions[kLineMaps];
    for (const Line line : {Line::row, Line::column, Line::diagonal, Line::antidiagonal}) {
        Status status = sumLines(line, sums, guide, radius, coeff->pel);
        if (status == kOk) status = sumLines(line, squareSums, guideSq, radius, coeff->pel);
        if (status == kOk) {
            status = writeMaps<uint16_t>(coeff, &maps[0], &maps[1], sums, squareSums, 2 * radius + 1, eps);
        }
        if (status != kOk) return status;
        maps += 2;
    }
    return forItems(coeff->pel, dstA->height, [=](int32_t y) {
        mergeRow(coeff, dstA, dstB, radius, y);
        return kOk;
    });
}

void applyToPixels(uint8_t* __restrict guide, uint16_t* __restrict squares, const uint8_t* __restrict a,
                   const uint8_t* __restrict b, int32_t width) {
    for (int32_t x = 0; x < width; ++x) {
        const int32_t pixel = std::min(((a[x] * guide[x] + kOne / 2) >> 7) + b[x], 255);
        guide[x] = static_cast<uint8_t>(pixel);
        squares[x] = static_cast<uint16_t>(pixel * pixel);
    }
}

// The sums that blocks have once a * pixel + b has replaced each pixel.
void applyToBlocks(uint16_t* __restrict sums, uint32_t* __restrict squares, const uint8_t* __restrict a,
                   const uint8_t* __restrict b, int32_t width, int32_t blockShift) {
    for (int32_t x = 0; x < width; ++x) {
        const uint32_t slope = a[x], offset = b[x], sum = sums[x];
        const uint32_t slopeSquared = static_cast<uint8_t>((slope * slope + kOne / 2) >> 7);
        squares[x] = (offset * offset << blockShift) +
                     ((squares[x] * slopeSquared + kOne / 2 + sum * 2 * slope * offset) >> 7);
        sums[x] = static_cast<uint16_t>((offset << blockShift) + ((sum * slope + kOne / 2) >> 7));
    }
}

Status applyToGuide(const GuidedFilterCoeff* coeff, Image* guide, Image* guideSq, const Image* a,
                    const Image* b) {
    const bool isPixels = guide->format == kUint8 && guideSq->format == kUint16;
    if (!isPixels && (guide->format != kUint16 || guideSq->format != kInt32)) return kUnsupported;
    return forItems(coeff->pel, guide->height, [=](int32_t y) {
        if (isPixels) {
            applyToPixels(rowOf(guide, y), alignedSamplesOf<uint16_t>(guideSq, y), rowOf(a, y), rowOf(b, y),
                          guide->width);
        } else {
            applyToBlocks(alignedSamplesOf<uint16_t>(guide, y), alignedSamplesOf<uint32_t>(guideSq, y),
                          rowOf(a, y), rowOf(b, y), guide->width, 2 * coeff->numShrink);
        }
        return kOk;
    });
}

// The coefficients of every block of pixels by itself.
void writeBlockCoefficients(uint8_t* __restrict a, uint8_t* __restrict b, const uint16_t* __restrict sums,
                            const uint32_t* __restrict squares, int32_t width, int32_t blockShift,
                            float eps) {
    const float noise = static_cast<float>(1 << 2 * blockShift) * usableEps(eps);
    const auto varianceAt = [=](int32_t x) {
        const uint32_t sum = sums[x];
        return static_cast<float>((squares[x] << blockShift) - sum * sum);
    };
    const auto write = [=](int32_t x, float slope) {
        const int32_t mean = (sums[x] + (1 << blockShift) / 2) >> blockShift;
        const auto rounded = static_cast<int32_t>(kOne * slope);
        a[x] = static_cast<uint8_t>(rounded);
        b[x] = static_cast<uint8_t>(std::min(((kOne - rounded) * mean + kOne / 2) >> 7, 255));
    };
    for (int32_t x = 0; x < inGroups(width); ++x) {
        const float variance = varianceAt(x);
        write(x, variance * reciprocalEstimate(variance + noise));
    }
    for (int32_t x = inGroups(width); x < width; ++x) {
        const float variance = varianceAt(x);
        write(x, variance / (variance + noise));
    }
}

// Checks the arguments of an operation and sets up the views of its rectangle. Every sample needs a window
// that ends at it, so the rectangle has at least `smallest` samples a side.
Status begin(GuidedFilterCoeff* coeff, const Image* dstA, const Image* dstB, const Image* guide,
             const Image* guideSq, int32_t smallest) {
    if (!coeff || !dstA || !dstB || !guide || !guideSq) return kInvalidArgument;
    const int32_t* rect = coeff->rect;
    const int64_t width = int64_t{rect[kRight]} - rect[kLeft], height = int64_t{rect[kBottom]} - rect[kTop];
    if (std::min(width, height) < std::max(smallest, 1)) return kInvalidArgument;
    for (int32_t i = 0; i < kCoeffImages; ++i) {
        const Status status = Image_initSubImage(&coeff->regions[i], &coeff->images[i], rect[kLeft],
                                                 i == kBlurRow ? 0 : rect[kTop], static_cast<int32_t>(width),
                                                 heightOf(i, static_cast<int32_t>(height)));
        if (status != kOk) return status;
    }
    return kOk;
}

}  // namespace

int32_t GuidedFilterCoeff_getBufferSize(int32_t width, int32_t height) {
    int64_t size = 0;
    for (int32_t i = 0; i < kCoeffImages; ++i) {
        size += Image_getSize(width, heightOf(i, height), kFormats[i], kTotalBytes);
    }
    return size <= std::numeric_limits<int32_t>::max() ? static_cast<int32_t>(size) : -1;
}

Status construct_GuidedFilterCoeff(GuidedFilterCoeff* coeff, Env* env) {
    if (!coeff || !env) return kInvalidArgument;
    *coeff = {};
    coeff->env = env;
    for (Image& image : coeff->images) construct_Image(&image, &env->heap);
    for (Image& region : coeff->regions) construct_Image(&region, &env->heap);
    return kOk;
}

Status destruct_GuidedFilterCoeff(GuidedFilterCoeff* coeff) {
    const Status status = GuidedFilterCoeff_recycle(coeff);
    if (status == kOk) *coeff = {};
    return status;
}

Status GuidedFilterCoeff_setPel(GuidedFilterCoeff* coeff, Pel* pel) {
    if (!coeff) return kInvalidArgument;
    coeff->pel = pel;
    return kOk;
}

Status GuidedFilterCoeff_init(GuidedFilterCoeff* coeff, int32_t width, int32_t height) {
    Status status = GuidedFilterCoeff_recycle(coeff);
    if (status != kOk) return status;
    coeff->width = width;
    coeff->height = height;
    for (int32_t i = 0; i < kCoeffImages && status == kOk; ++i) {
        status = Image_init(&coeff->images[i], width, heightOf(i, height), nullptr, kFormats[i]);
    }
    return status;
}

Status GuidedFilterCoeff_setNumShrink(GuidedFilterCoeff* coeff, uint32_t numShrink) {
    if (!coeff || numShrink > 2) return kInvalidArgument;
    coeff->numShrink = static_cast<uint8_t>(numShrink);
    return kOk;
}

Status GuidedFilterCoeff_setRect(GuidedFilterCoeff* coeff, const int32_t rect[4]) {
    if (!coeff) return kInvalidArgument;
    for (int32_t i = 0; i < 4; ++i) coeff->rect[i] = rect ? rect[i] : 0;
    return kOk;
}

Status GuidedFilterCoeff_recycle(GuidedFilterCoeff* coeff) {
    if (!coeff) return kInvalidArgument;
    for (Image* images : {coeff->images, coeff->regions}) {
        for (int32_t i = 0; i < kCoeffImages; ++i) {
            const Status status = Image_init(&images[i], 0, 0, nullptr, kNoFormat);
            if (status != kOk) return status;
        }
    }
    coeff->width = coeff->height = 0;
    coeff->numShrink = 0;
    return GuidedFilterCoeff_setRect(coeff, nullptr);
}

Status GuidedFilterCoeff_calcCoeff(GuidedFilterCoeff* coeff, Image* dstA, Image* dstB, Image* guide,
                                   Image* guideSq, float eps, int32_t length) {
    const int32_t radius = radiusOf(length);
    const Status status = begin(coeff, dstA, dstB, guide, guideSq, 2 * radius);
    return status != kOk ? status : fromLines(coeff, dstA, dstB, guide, guideSq, eps, radius);
}

Status GuidedFilterCoeff_calcCoeff_square(GuidedFilterCoeff* coeff, Image* dstA, Image* dstB, Image* guide,
                                          Image* guideSq, float eps, int32_t length) {
    Status status = begin(coeff, dstA, dstB, guide, guideSq, 1);
    if (status != kOk) return status;
    Image* regions = coeff->regions;
    Image *a = &regions[kLineMaps], *b = &regions[kLineMaps + 1], *squareSums = &regions[kLineSquareSums];
    status = sum_sqre(&regions[kBoxSums], guide, &regions[kBoxWork], length >> 1, coeff->pel);
    if (status == kOk) status = sum_sqre(squareSums, guideSq, &regions[kBoxWork], length >> 1, coeff->pel);
    if (status == kOk) {
        status = writeMaps<uint32_t>(coeff, a, b, &regions[kBoxSums], squareSums, length * length, eps);
    }
    const auto blur = [&](Image* dst, const Image* src) {
        return box_blur_u8(dst, src, &regions[kBlurWork], &regions[kBlurRow], length, length, coeff->pel);
    };
    if (status == kOk) status = blur(dstA, a);
    return status != kOk ? status : blur(dstB, b);
}

Status GuidedFilterCoeff_calcCoeff_first_step(GuidedFilterCoeff* coeff, Image* dstA, Image* dstB,
                                              Image* guide, Image* guideSq, float eps, int32_t length) {
    const Status status = GuidedFilterCoeff_calcCoeff(coeff, dstA, dstB, guide, guideSq, eps, length);
    return status != kOk ? status : applyToGuide(coeff, guide, guideSq, dstA, dstB);
}

Status GuidedFilterCoeff_calcCoeff_second_step(GuidedFilterCoeff* coeff, Image* dstA, Image* dstB,
                                               Image* guide, Image* guideSq, float eps, int32_t length) {
    return GuidedFilterCoeff_calcCoeff(coeff, dstA, dstB, guide, guideSq, eps, length);
}

Status GuidedFilterCoeff_calcCoeff_two_step(GuidedFilterCoeff* coeff, Image* dstA, Image* dstB, Image* guide,
                                            Image* guideSq, float eps1, float eps2, int32_t length) {
    const Status status =
        GuidedFilterCoeff_calcCoeff_first_step(coeff, dstA, dstB, guide, guideSq, eps1, length);
    return status != kOk ? status
                         : GuidedFilterCoeff_calcCoeff(coeff, dstA, dstB, guide, guideSq, eps2, length);
}

Status GuidedFilterCoeff_calcCoeff_two_step_lite(GuidedFilterCoeff* coeff, Image* dstA, Image* dstB,
                                                 Image* guide, Image* guideSq, float eps1, float eps2,
                                                 int32_t length) {
    Status status = begin(coeff, dstA, dstB, guide, guideSq, 2 * radiusOf(length));
    if (status != kOk) return status;
    if (coeff->numShrink == 0 || guide->format != kUint16 || guideSq->format != kInt32) return kUnsupported;
    status = forItems(coeff->pel, dstA->height, [=](int32_t y) {
        writeBlockCoefficients(rowOf(dstA, y), rowOf(dstB, y), alignedSamplesOf<const uint16_t>(guide, y),
                               alignedSamplesOf<const uint32_t>(guideSq, y), dstA->width,
                               2 * coeff->numShrink, eps1);
        return kOk;
    });
    if (status == kOk) status = applyToGuide(coeff, guide, guideSq, dstA, dstB);
    return status != kOk ? status
                         : GuidedFilterCoeff_calcCoeff(coeff, dstA, dstB, guide, guideSq, eps2, length);
}

}  // namespace KAV_ENGINE
