#include "guided_filter/guided_filter.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <limits>

#include "concurrent/bands.h"
#include "core/numbers.h"
#include "guided_filter/window_sums.h"

namespace KAV_ENGINE {

namespace {

constexpr int32_t kMaxLength = 101;
constexpr uint8_t kMaxShrink = 2;

struct Size {
    int32_t width, height;
};

Size reducedSize(int32_t width, int32_t height, int32_t shrink) {
    return {((width >> shrink) + 1) & ~1, ((height >> shrink) + 1) & ~1};
}

auto imagesOf(GuidedFilter* filter) {
    return std::to_array({&filter->coefA, &filter->coefB, &filter->sumI, &filter->sumII, &filter->srcRegion,
                          &filter->dstRegion, &filter->coefARegion, &filter->coefBRegion, &filter->sumIRegion,
                          &filter->sumIIRegion});
}

// The sums over blocks of kSide x kSide pixels, and the sums of their squares.
template <int kSide>
void sumBlocks(uint16_t* __restrict sums, uint32_t* __restrict squareSums, const uint8_t* __restrict pixels,
               ptrdiff_t pitch, int32_t count) {
    for (int32_t i = 0; i < count; ++i) {
        int32_t sum = 0, squareSum = 0;
        for (int32_t row = 0; row < kSide; ++row) {
            for (int32_t column = 0; column < kSide; ++column) {
                const int32_t pixel = pixels[row * pitch + i * kSide + column];
                sum += pixel;
                squareSum += pixel * pixel;
            }
        }
        sums[i] = static_cast<uint16_t>(sum);
        squareSums[i] = static_cast<uint32_t>(squareSum);
    }
}

Status shrinkInput(GuidedFilter* filter) {
    const Image *src = &filter->srcRegion, *sums = &filter->sumIRegion, *squares = &filter->sumIIRegion;
    const int32_t shrink = filter->numShrink, width = squares->width;
    return forItems(filter->pel, squares->height, [=](int32_t y) {
        const uint8_t* pixels = rowOf(src, y << shrink);
        if (shrink == 0) {
            uint16_t* out = alignedSamplesOf<uint16_t>(squares, y);
            for (int32_t x = 0; x < width; ++x) out[x] = static_cast<uint16_t>(pixels[x] * pixels[x]);
        } else {
            const auto sum = shrink == 1 ? sumBlocks<2> : sumBlocks<4>;
            sum(alignedSamplesOf<uint16_t>(sums, y), alignedSamplesOf<uint32_t>(squares, y), pixels,
                src->pitch0, width);
        }
        return kOk;
    });
}

// a * pixel + b, for coefficients that were multiplied by 2^kShift.
template <int kShift, class Value>
void applyTo(uint8_t* __restrict pixels, const Value* __restrict a, const Value* __restrict b,
             int32_t count) {
    constexpr int32_t kTotalShift = kShift + 7;  // a counts in 1/128
    for (int32_t x = 0; x < count; ++x) {
        const int32_t value = a[x] * pixels[x] + (b[x] << 7) + (1 << (kTotalShift - 1));
        pixels[x] = static_cast<uint8_t>(std::min(value >> kTotalShift, 255));
    }
}

// Brings one coefficient back to full size, for a part of a row, multiplied by 4 * kSide * kSide.
//
// A reduced sample stands in the middle of its block of kSide x kSide pixels. So each pixel lies between two
// samples along each axis, whose weights are odd and add up to 2 * kSide. Outside the outermost samples both
// are the same one.
template <int kSide>
struct Enlarged {
    static constexpr int32_t kPairs = 64;
    uint16_t values[kPairs * kSide];

    static int32_t pairBefore(int32_t position) { return (position + kSide / 2) / kSide - 1; }

    // From the pixel behind the middle of sample `first` on. That sample and others may lie outside the map.
    Enlarged(const Image* map, int32_t first, int32_t y) {
        const int32_t above = pairBefore(y), lastRow = map->height - 1, end = map->width;
        const int32_t weightBelow = 2 * (y + kSide / 2 - (above + 1) * kSide) + 1;
        const uint8_t* upper = rowOf(map, std::clamp(above, 0, lastRow));
        const uint8_t* lower = rowOf(map, std::clamp(above + 1, 0, lastRow));
        const auto sampleAt = [=](int32_t x) {
            return static_cast<uint16_t>((2 * kSide - weightBelow) * upper[x] + weightBelow * lower[x]);
        };
        uint16_t samples[kPairs + 1];
        const int32_t inside = first < 0 ? 1 : 0, outside = std::clamp(end - first, inside, kPairs + 1);
        for (int32_t i = inside; i < outside; ++i) samples[i] = sampleAt(first + i);
        std::fill(samples, samples + inside, sampleAt(0));
        std::fill(samples + outside, samples + kPairs + 1, sampleAt(end - 1));

        for (int32_t i = 0; i < kPairs; ++i) {
            for (int32_t phase = 0; phase < kSide; ++phase) {
                const int32_t weight = 2 * phase + 1;
                values[i * kSide + phase] =
                    static_cast<uint16_t>((2 * kSide - weight) * samples[i] + weight * samples[i + 1]);
            }
        }
        // Pixels that lie between two samples only have their coefficients rounded first: those of the border
        // rows, and of the border columns where the grid is fine.
        const bool isBorderRow = above < 0 || above >= lastRow;
        if (isBorderRow) {
            round(0, kPairs);
        } else if (kSide == 2) {
            round(0, inside);
            round(std::clamp(end - 1 - first, 0, kPairs), kPairs);
        }
    }

  private:
    void round(int32_t firstPair, int32_t endPair) {
        constexpr int32_t kTotal = 4 * kSide * kSide;
        for (int32_t i = firstPair * kSide; i < endPair * kSide; ++i) {
            values[i] = static_cast<uint16_t>((values[i] + kTotal / 2) & -kTotal);
        }
    }
};

template <int kSide>
void applyToRow(uint8_t* pixels, int32_t width, const Image* coefA, const Image* coefB, int32_t y) {
    constexpr int32_t kShift = kSide == 2 ? 4 : 6;
    for (int32_t first = -1; first * kSide + kSide / 2 < width; first += Enlarged<kSide>::kPairs) {
        const Enlarged<kSide> a(coefA, first, y), b(coefB, first, y);
        const int32_t left = first * kSide + kSide / 2, skipped = std::max(-left, 0);
        const int32_t end = std::min(width - left, Enlarged<kSide>::kPairs * kSide);
        applyTo<kShift>(pixels + left + skipped, a.values + skipped, b.values + skipped, end - skipped);
    }
}

Status applyCoefficients(GuidedFilter* filter) {
    const Image *dst = &filter->dstRegion, *src = &filter->srcRegion;
    const Image *a = &filter->coefARegion, *b = &filter->coefBRegion;
    return forBands(filter->pel, dst->height, [=](Band band) {
        for (int32_t y = band.begin; y < band.end; ++y) {
            uint8_t* pixels = rowOf(dst, y);
            if (dst->plane0 != src->plane0) std::memcpy(pixels, rowOf(src, y), dst->width);
            if (filter->numShrink == 0) applyTo<0>(pixels, rowOf(a, y), rowOf(b, y), dst->width);
            if (filter->numShrink == 1) applyToRow<2>(pixels, dst->width, a, b, y);
            if (filter->numShrink == 2) applyToRow<4>(pixels, dst->width, a, b, y);
        }
        return kOk;
    });
}

Status setRegions(GuidedFilter* filter, const Image* dst, const Image* src) {
    const int32_t *rect = filter->rect, *reduced = filter->reducedRect;
    Status status = viewLuma(&filter->srcRegion, src, rect);
    if (status == kOk) status = viewLuma(&filter->dstRegion, dst ? dst : src, rect);
    if (status == kOk) status = viewRect(&filter->coefARegion, &filter->coefA, reduced);
    if (status == kOk) status = viewRect(&filter->coefBRegion, &filter->coefB, reduced);
    if (status == kOk) status = viewRect(&filter->sumIIRegion, &filter->sumII, reduced);
    if (status != kOk) return status;
    if (filter->numShrink > 0) return viewRect(&filter->sumIRegion, &filter->sumI, reduced);
    filter->sumIRegion = filter->srcRegion;
    return kOk;
}

enum Steps { kOneStep, kTwoSteps, kTwoStepsOnBlocks, kFirstStep, kSecondStep };

// calcCoeff is the operation of the coefficient stage that takes these eps.
template <class CalcCoeff, class... Eps>
Status execute(GuidedFilter* filter, Steps steps, Image* dst, Image* src, int32_t length, CalcCoeff calcCoeff,
               Eps... eps) {
    constexpr float kNoEps = 1e-12f;
    if (!filter || !src || length > kMaxLength) return kInvalidArgument;
    const int32_t* rect = filter->rect;
    if (std::min(rect[kLeft], rect[kTop]) < 0) return kInvalidArgument;
    if (rect[kLeft] >= rect[kRight] || rect[kTop] >= rect[kBottom]) return kInvalidArgument;
    if (steps == kTwoStepsOnBlocks && filter->numShrink == 0) return kUnsupported;
    const bool smooths = length >= 2 && (... && (eps > kNoEps));

    if (steps != kSecondStep) {
        const Status status = setRegions(filter, dst, src);
        if (status != kOk) return status;
    } else if (!filter->srcRegion.plane0) {
        return kInvalidState;
    }
    // The first of two steps writes to the guide. When that is the image itself, it must not be the source's.
    const bool writesToPixels = filter->numShrink == 0 && (steps == kTwoSteps || steps == kFirstStep);
    if (!smooths || writesToPixels) {
        const Status status = Image_copy(&filter->dstRegion, &filter->srcRegion);
        if (status != kOk || (!smooths && steps != kFirstStep)) return status;
    }
    if (writesToPixels) filter->srcRegion = filter->sumIRegion = filter->dstRegion;

    Status status = steps == kSecondStep ? kOk : shrinkInput(filter);
    if (status == kOk && smooths) {
        const int32_t reduced = (length >> filter->numShrink) | 1;
        status = calcCoeff(&filter->coeff, &filter->coefARegion, &filter->coefBRegion, &filter->sumIRegion,
                           &filter->sumIIRegion, eps..., reduced);
    }
    return status != kOk || steps == kFirstStep ? status : applyCoefficients(filter);
}

}  // namespace

Status GuidedFilterParam_setDefault(GuidedFilterParam* param) {
    if (!param) return kInvalidArgument;
    *param = {0, kMaxShrink};
    return kOk;
}

int32_t GuidedFilter_getBufferSize(int32_t width, int32_t height, ImageFormat,
                                   const GuidedFilterParam* param) {
    const Size size = reducedSize(width, height, param->numShrink);
    const auto bytes = [=](ImageFormat format) -> int64_t {
        return Image_getSize(size.width, size.height, format, kTotalBytes);
    };
    const int32_t coeff = GuidedFilterCoeff_getBufferSize(size.width, size.height);
    const int64_t total = coeff + 2 * bytes(kUint8) + bytes(kUint16) + (param->numShrink ? bytes(kInt32) : 0);
    return coeff >= 0 && total <= std::numeric_limits<int32_t>::max() ? static_cast<int32_t>(total) : -1;
}

Status construct_GuidedFilter(GuidedFilter* filter, Env* env) {
    if (!filter || !env) return kInvalidArgument;
    *filter = {};
    filter->env = env;
    for (Image* image : imagesOf(filter)) construct_Image(image, &env->heap);
    return construct_GuidedFilterCoeff(&filter->coeff, env);
}

Status destruct_GuidedFilter(GuidedFilter* filter) {
    const Status status = GuidedFilter_recycle(filter);
    if (status == kOk) *filter = {};
    return status;
}

Status GuidedFilter_setPel(GuidedFilter* filter, Pel* pel) {
    if (!filter) return kInvalidArgument;
    filter->pel = pel;
    return GuidedFilterCoeff_setPel(&filter->coeff, pel);
}

Status GuidedFilter_init(GuidedFilter* filter, int32_t width, int32_t height,
                         const GuidedFilterParam* param) {
    if (!filter || !param || param->numShrink > kMaxShrink) return kInvalidArgument;
    Status status = GuidedFilter_recycle(filter);
    if (status != kOk) return status;
    filter->maxLength = kMaxLength;
    filter->width = width;
    filter->height = height;
    filter->mode = param->mode;
    filter->numShrink = param->numShrink;

    const bool isReduced = param->numShrink > 0;
    const Size size = reducedSize(width, height, param->numShrink);
    const auto allocate = [&](Image* image, ImageFormat format) {
        if (status == kOk) status = Image_init(image, size.width, size.height, nullptr, format);
    };
    status = GuidedFilterCoeff_init(&filter->coeff, size.width, size.height);
    if (isReduced) allocate(&filter->sumI, kUint16);
    allocate(&filter->sumII, isReduced ? kInt32 : kUint16);
    allocate(&filter->coefA, kUint8);
    allocate(&filter->coefB, kUint8);
    if (status != kOk) return status;
    GuidedFilterCoeff_setNumShrink(&filter->coeff, param->numShrink);
    const int32_t rect[4] = {0, 0, width, height};
    return GuidedFilter_setRect(filter, rect);
}

Status GuidedFilter_recycle(GuidedFilter* filter) {
    if (!filter) return kInvalidArgument;
    Status status = GuidedFilterCoeff_recycle(&filter->coeff);
    for (Image* image : imagesOf(filter)) {
        if (status == kOk) status = Image_init(image, 0, 0, nullptr, kNoFormat);
    }
    if (status != kOk) return status;
    filter->width = filter->height = filter->maxLength = filter->mode = 0;
    filter->numShrink = 0;
    return GuidedFilter_setRect(filter, nullptr);
}

Status GuidedFilter_setRect(GuidedFilter* filter, const int32_t rect[4]) {
    if (!filter) return kInvalidArgument;
    const int32_t shrink = filter->numShrink, side = 1 << shrink;
    const auto roundUp = [=](int32_t edge, int32_t size) {
        return static_cast<int32_t>(std::min<int64_t>(alignUp<int64_t>(edge, side), size));
    };
    if (rect) {
        filter->rect[kLeft] = rect[kLeft] & -side;
        filter->rect[kTop] = rect[kTop] & -side;
        filter->rect[kRight] = roundUp(rect[kRight], filter->width);
        filter->rect[kBottom] = roundUp(rect[kBottom], filter->height);
    } else {
        std::fill_n(filter->rect, 4, 0);
    }
    for (int32_t i = 0; i < 4; ++i) filter->reducedRect[i] = filter->rect[i] >> shrink;
    return GuidedFilterCoeff_setRect(&filter->coeff, filter->reducedRect);
}

Status GuidedFilter_execute(GuidedFilter* filter, Image* dst, Image* src, float eps, int32_t length) {
    return execute(filter, kOneStep, dst, src, length, GuidedFilterCoeff_calcCoeff, eps);
}

Status GuidedFilter_execute_square(GuidedFilter* filter, Image* dst, Image* src, float eps, int32_t length) {
    return execute(filter, kOneStep, dst, src, length, GuidedFilterCoeff_calcCoeff_square, eps);
}

Status GuidedFilter_execute_two_step(GuidedFilter* filter, Image* dst, Image* src, float eps1, float eps2,
                                     int32_t length) {
    return execute(filter, kTwoSteps, dst, src, length, GuidedFilterCoeff_calcCoeff_two_step, eps1, eps2);
}

Status GuidedFilter_execute_two_step_lite(GuidedFilter* filter, Image* dst, Image* src, float eps1,
                                          float eps2, int32_t length) {
    return execute(filter, kTwoStepsOnBlocks, dst, src, length, GuidedFilterCoeff_calcCoeff_two_step_lite,
                   eps1, eps2);
}

Status GuidedFilter_execute_first_step(GuidedFilter* filter, Image* dst, Image* src, float eps,
                                       int32_t length) {
    return execute(filter, kFirstStep, dst, src, length, GuidedFilterCoeff_calcCoeff_first_step, eps);
}

Status GuidedFilter_execute_second_step(GuidedFilter* filter, Image* dst, Image* src, float eps,
                                        int32_t length) {
    return execute(filter, kSecondStep, dst, src, length, GuidedFilterCoeff_calcCoeff_second_step, eps);
}

}  // namespace KAV_ENGINE
