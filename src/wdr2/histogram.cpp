/*
 * Finds the limits of the tone curve's second stage and turns them into an offset and a ratio. The
 * analysis reduces the luma, blurs it, draws a preview through the gamma curves and takes
 * percentiles of that preview's histogram. For movies the moving average then replaces the limits
 * in the same result, and stretchFor() converts them for drawing. Images, curves and rings live in
 * Wdr2Histogram, and the curves have to be filled before an analysis reads them.
 */
#include "wdr2/histogram.h"

#include <algorithm>
#include <cstddef>

#include "core/numbers.h"
#include "image_proc/box_mean.h"
#include "math/raw_double.h"
#include "wdr2/base_layer.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kBins = 256;

// Limits that lie closer are not stretched all the way: a bare wall would come out black and white.
constexpr float kNarrowestFullStretch = 64.0f;
// Not every picture has a black and a white: day would turn into night, and dusk burn out.
constexpr float kLightestBlack = 40.0f / 255.0f, kDarkestWhite = 208.0f / 255.0f;

float power(float x, float exponent) {
    return static_cast<float>(RawDouble_incomplete_pow(x, exponent));
}

// Writes side * side bytes row by row; side must be at least 2, or the step divides by zero. With
// side 256 and gamma 2.2 the exponent grows from 1 / 2.2 in row 0 to 2.2 in row 255, so luma 64
// becomes about 136 in the first row and about 12 in the last.
void fillGammaTable(uint8_t* table, int32_t side, float gamma) {
    const float step = 1.0f / static_cast<float>(side - 1);
    for (int32_t row = 0; row < side; ++row) {
        const float exponent = power(gamma, -1.0f + static_cast<float>(row) * (2.0f * step));
        for (int32_t column = 0; column < side; ++column) {
            *table++ = toByte(toInt32(power(static_cast<float>(column) * step, exponent) * 255.0f + 0.5f));
        }
    }
}

Wdr2HistogramResult withRatio(int32_t low, int32_t high) {
    // The comparison also keeps equal limits from dividing by zero.
    return {low, high, high > low ? 255.0f / static_cast<float>(high - low) : 1.0f};
}

// The first bin, going from `first` in a direction, with which more than a share of all pixels are passed.
int32_t percentile(const int32_t* counts, int32_t first, int32_t direction, int32_t pixels, float percent) {
    // For 1000 pixels and 2 percent the cut is 20, so the bin that holds the 21st pixel is
    // returned and at most 20 lie beyond it. With 100 percent, or with no pixels, the cut is never
    // exceeded and the walk ends in -1.
    const int32_t cut = roundToInt32(static_cast<float>(pixels) * percent * 0.01f);
    int32_t passed = 0;
    for (int32_t bin = first; bin >= 0 && bin < kBins; bin += direction) {
        passed += counts[bin];
        if (passed > cut) return bin;
    }
    return -1;
}

void drawPreview(Wdr2Histogram* histogram) {
    const uint8_t *luma = histogram->small.plane0, *mean = histogram->blurred.plane0;
    uint8_t* preview = histogram->preview.plane0;
    const int32_t pixels = histogram->preview.width * histogram->preview.height;
    // The mean picks the row and the luma the column: mean 2 and luma 10 read entry 522. One index
    // serves all three images because their rows have no gaps.
    for (int32_t i = 0; i < pixels; ++i) preview[i] = histogram->curves[mean[i] * kCurveTableSide + luma[i]];
}

Wdr2Stretch fadedStretch(const Wdr2HistogramResult& limits) {
    const float black = static_cast<float>(limits.low) * (1.0f / 255.0f);
    // Limits in the wrong order count as a range of 0, which gives ratio 1 and offset 0: the
    // picture stays as it is.
    const float t = static_cast<float>(std::max(limits.high - limits.low, 0)) / kNarrowestFullStretch;
    if (t >= 1.0f) return {black, limits.ratio};
    // The picture as it is and the picture fully stretched, mixed in the shares 1 - t * t and t * t.
    const float stretched = t * (255.0f / kNarrowestFullStretch);
    // The full stretch has ratio 255 / (64 * t), and its share t * t leaves t * 255 / 64, so a
    // range of 0 needs no division. Limits 100 and 132 give t = 0.5 and a ratio of 0.75 + 1.99 =
    // 2.74, where the full stretch would have 7.97.
    const float ratio = 1.0f - t * t + stretched;
    return {black * stretched / ratio, ratio};
}

}  // namespace

void Wdr2Histogram_createGammaCurves(uint8_t* table, float gamma) {
    fillGammaTable(table, kCurveTableSide, gamma);
}

void Wdr2Histogram_createGammaCoeffTable(Image* table, float gamma) {
    fillGammaTable(table->plane0, kCoeffTableSide, gamma);
}

Status Wdr2Histogram_analysisHistogram(Wdr2Histogram* histogram) {
    const Wdr2Parameters* parameters = histogram->parameters;
    Status status = reduceLuma(histogram->proc, &histogram->small, &histogram->luma, histogram->input);
    if (status != kOk) return status;
    // The window is odd, so half of it, rounded down, is the reach to each side of its centre: 9
    // gives 4.
    status = exactBoxMean(nullptr, histogram->proc->heap, &histogram->blurred, &histogram->small,
                          parameters->smallFilterSize / 2);
    if (status != kOk) return status;
    drawPreview(histogram);
    // Highlight goes before shadow. Both are floats, so the compiler would not notice a swap.
    Wdr2Histogram_getHistogram(&histogram->preview, &histogram->result, parameters->exec.highlightPercent,
                               parameters->exec.shadowPercent);
    return kOk;
}

void Wdr2Histogram_getHistogram(const Image* preview, Wdr2HistogramResult* result, float highlightPercent,
                                float shadowPercent) {
    Wdr2Histogram_calcPercentiles(preview, result, 1, 0, highlightPercent, shadowPercent);
}

void Wdr2Histogram_calcPercentiles(const Image* image, Wdr2HistogramResult* result, int32_t step,
                                   int32_t offset, float highlightPercent, float shadowPercent) {
    const int32_t pixels = image->width * image->height;
    const uint8_t* samples = image->plane0 + offset;
    int32_t counts[kBins] = {};
    // With step 4 and offset 1, pixel 3 is read at byte 13. The index is a ptrdiff_t so that i *
    // step is not computed in 32 bits where pointers are wider.
    for (ptrdiff_t i = 0; i < pixels; ++i) ++counts[samples[i * step]];
    *result = withRatio(percentile(counts, 0, +1, pixels, shadowPercent),
                        percentile(counts, kBins - 1, -1, pixels, highlightPercent));
}

void Wdr2Histogram_applyMovingAverage(Wdr2Histogram* histogram) {
    const Wdr2Parameters* parameters = histogram->parameters;
    // Keeps every index below within the rings, whatever length was set.
    const int32_t length = std::clamp(parameters->init.movingAverageLength, 1, kLongestMovingAverage);
    histogram->count = std::min(histogram->count + 1, length);
    const int32_t index = histogram->ringIndex;
    const auto smoothed = [&](float* ring, int32_t limit) {
        ring[index] = static_cast<float>(limit);
        // Until the ring is full a frame keeps its own limits, which are still recorded. With
        // length 4 the first three frames pass unchanged and the fourth gets the first mean.
        if (histogram->count < length) return limit;
        float sum = 0.0f;
        for (int32_t i = 0; i < length; ++i) sum += ring[i];
        // The mean takes the limit's place, so a sudden change fades in over more frames than the ring has.
        ring[index] = sum * parameters->inverseMovingAverageLength;
        // With length 4, a ring of 10, 10, 10 and a new 50 give 20, which is stored in place of
        // the 50. Another 50 then gives (50 + 10 + 10 + 20) / 4 = 22.5, not the 30 of a plain
        // average.
        return roundToInt32(ring[index]);
    };
    histogram->result = withRatio(smoothed(histogram->lowRing, histogram->result.low),
                                  smoothed(histogram->highRing, histogram->result.high));
    // Moves on only now, as both rings have to be written at the same index.
    histogram->ringIndex = (index + 1) % length;
}

void Wdr2Histogram_clearMovingAverage(Wdr2Histogram* histogram) {
    // With the count at 0 the averaging starts anew, so limits from before the clearing can't
    // enter a later mean.
    histogram->count = histogram->ringIndex = 0;
    std::fill_n(histogram->lowRing, kLongestMovingAverage, 0.0f);
    std::fill_n(histogram->highRing, kLongestMovingAverage, 0.0f);
}

Wdr2Stretch stretchFor(const Wdr2HistogramResult& limits) {
    const Wdr2Stretch faded = fadedStretch(limits);
    // The luma that comes out as 1, from solving (white - minIndex) * ratio = 1.
    const float white = faded.minIndex + 1.0f / faded.ratio;
    if (faded.minIndex <= kLightestBlack && white >= kDarkestWhite) return faded;
    // Each end is moved outwards only as far as its bound. Limits 100 and 200 become 40 and 208,
    // and the ratio falls from 2.55 to 255 / 168 = 1.52. The divisor can't get below 168 / 255.
    const float black = std::min(faded.minIndex, kLightestBlack);
    return {black, 1.0f / (std::max(white, kDarkestWhite) - black)};
}

}  // namespace KAV_ENGINE
