// The two stages of the tone curve. The first is a gamma that follows the local mean: the exponent is 1 /
// gamma in black surroundings, 1 in middle grey and gamma in white. The second stretches the result between
// two limits, which are found here in the histogram of a small preview of the first.
#pragma once

#include <cstdint>

#include "image_proc/image_proc.h"
#include "wdr2/parameters.h"

namespace KAV_ENGINE {

// The tables of the first stage have a row for each local mean and a column for each luma: the processors'
// one for every byte, the GPU's a few that it interpolates between.
constexpr int32_t kCurveTableSide = 256, kCoeffTableSide = 32;
constexpr int32_t kLongestMovingAverage = 32;

struct Wdr2HistogramResult {
    int32_t low, high;  // -1 where all pixels are to be cut
    float ratio;        // 255 / (high - low); 1 where high is not above low
};

struct Wdr2Histogram {
    Image luma;  // a view of the input; all others have the reduced size, and no gaps
    Image small, blurred, preview;
    uint8_t curves[kCurveTableSide * kCurveTableSide];
    Wdr2HistogramResult result;
    int32_t count, ringIndex;
    float lowRing[kLongestMovingAverage], highRing[kLongestMovingAverage];
    const Wdr2Parameters* parameters;
    ImageProc* proc;
    const Image* input;
};

void Wdr2Histogram_createGammaCurves(uint8_t* table, float gamma) KAV_SYMBOL(Wdr2Histogram_createGammaCurves);
void Wdr2Histogram_createGammaCoeffTable(Image* table, float gamma)
    KAV_SYMBOL(Wdr2Histogram_createGammaCoeffTable);

// A failure leaves the result as it was.
Status Wdr2Histogram_analysisHistogram(Wdr2Histogram* histogram) KAV_SYMBOL(Wdr2Histogram_analysisHistogram);

// The limits beyond which lie at most these shares of the pixels. calcPercentiles looks at the byte `offset`
// in pixels of `step` bytes. Rows have no gaps.
void Wdr2Histogram_getHistogram(const Image* preview, Wdr2HistogramResult* result, float highlightPercent,
                                float shadowPercent) KAV_SYMBOL(Wdr2Histogram_getHistogram);
void Wdr2Histogram_calcPercentiles(const Image* image, Wdr2HistogramResult* result, int32_t step,
                                   int32_t offset, float highlightPercent, float shadowPercent)
    KAV_SYMBOL(Wdr2Histogram_calcPercentiles);

// For movies: replaces the limits by their means with those of the frames before, once there are enough.
void Wdr2Histogram_applyMovingAverage(Wdr2Histogram* histogram) KAV_SYMBOL(Wdr2Histogram_applyMovingAverage);
void Wdr2Histogram_clearMovingAverage(Wdr2Histogram* histogram) KAV_SYMBOL(Wdr2Histogram_clearMovingAverage);

// The second stage as it is drawn: (luma - minIndex) * ratio, with luma from 0 to 1.
struct Wdr2Stretch {
    float minIndex, ratio;
};
Wdr2Stretch stretchFor(const Wdr2HistogramResult& limits);

}  // namespace KAV_ENGINE
