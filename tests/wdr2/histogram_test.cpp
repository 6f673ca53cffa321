/*
 * Compares the gamma tables with the exact formula and checks how limits are found in a histogram,
 * smoothed over frames and turned into a stretch. The expected limits follow from images and
 * sequences simple enough to work out by hand.
 */
#include "wdr2/histogram.h"

#include <gtest/gtest.h>

#include <cmath>
#include <memory>

#include "support/test_image.h"

namespace KAV_ENGINE {
namespace {

TEST(Wdr2Histogram, BothTablesHoldTheLocalGamma) {
    for (const float gamma : {1.0f, 2.2f, 3.4f}) {
        TestImage curves(kUint8, 256, 256, 0), coefficients(kUint8, 32, 32, 0);
        Wdr2Histogram_createGammaCurves(curves->plane0, gamma);
        Wdr2Histogram_createGammaCoeffTable(coefficients, gamma);
        for (TestImage* table : {&curves, &coefficients}) {
            const double last = (*table)->width - 1;
            for (int32_t mean = 0; mean <= last; ++mean) {
                for (int32_t luma = 0; luma <= last; ++luma) {
                    // Columns are luma, rows the local mean. With gamma 2.2 the exponent runs from
                    // 1 / 2.2 in the darkest surroundings, which brightens, to 2.2 in the
                    // brightest, which darkens.
                    const double exact = 255 * std::pow(luma / last, std::pow(gamma, 2 * mean / last - 1));
                    ASSERT_NEAR(exact, table->at(luma, mean), 0.501)
                        << gamma << ": " << luma << " in " << mean;
                }
            }
        }
    }
}

// A value is cut off only if all its pixels fit into the share. A shadow of 2 percent is 20 pixels
// and removes 50 and 51; 1.9 percent removes only 50. Limits that meet or cross give ratio 1, and
// -1 means that nothing is left.
TEST(Wdr2Histogram, LimitsCutOffAtMostTheirShares) {
    // 1000 pixels: ten of each value from 50 to 149, between bytes that do not count.
    TestImage image(kUint88, 100, 10, 0);
    image.fill([](int32_t x, int32_t) { return x % 2 ? 50 + x / 2 : 255; });
    const struct {
        float shadow, highlight;
        Wdr2HistogramResult expected;
    } cases[] = {{0, 0, {50, 149, 255.0f / 99}},
                 {2, 0.4f, {52, 149, 255.0f / 97}},
                 {1.9f, 4, {51, 145, 255.0f / 94}},
                 {50, 49, {100, 100, 1}},
                 {60, 60, {110, 89, 1}},
                 {100, 100, {-1, -1, 1}}};
    for (const auto& c : cases) {
        Wdr2HistogramResult result;
        // The highlight share comes before the shadow share here, the reverse of the order in
        // cases.
        Wdr2Histogram_calcPercentiles(image, &result, 2, 1, c.highlight, c.shadow);
        EXPECT_EQ(c.expected.low, result.low) << c.shadow;
        EXPECT_EQ(c.expected.high, result.high) << c.highlight;
        EXPECT_EQ(c.expected.ratio, result.ratio) << c.shadow;
    }
}

TEST(Wdr2Histogram, TheMovingAverageBeginsWithTheFourthFrameAndFeedsOnItself) {
    Wdr2Parameters parameters = {};
    parameters.init.movingAverageLength = 4;
    parameters.inverseMovingAverageLength = 0.25f;
    const auto histogram = std::make_unique<Wdr2Histogram>();
    histogram->parameters = &parameters;
    for (int32_t movie = 0; movie < 2; ++movie) {
        Wdr2Histogram_clearMovingAverage(histogram.get());
        // Three frames pass unchanged, then (10 + 20 + 30 + 40) / 4 = 25. That result replaces the
        // 40 in the history, so the next is (20 + 30 + 25 + 50) / 4, rounded to 31. The second
        // movie repeats this only if clearing forgets the first.
        for (const auto& [found, smoothed] :
             {std::pair{10, 10}, {20, 20}, {30, 30}, {40, 25}, {50, 31}, {60, 37}}) {
            histogram->result = {found, found + 100, 0};
            Wdr2Histogram_applyMovingAverage(histogram.get());
            EXPECT_EQ(smoothed, histogram->result.low);
            EXPECT_EQ(smoothed + 100, histogram->result.high);
            EXPECT_EQ(2.55f, histogram->result.ratio);
        }
    }
}

TEST(Wdr2Histogram, TheStretchFadesOutBetweenCloseLimitsAndSparesTheMiddleTones) {
    const struct {
        int32_t low, high;
        float lowBecomes, highBecomes;
    } cases[] = {{20, 220, 0, 255},
                 {130, 220, 127.5f, 255},       // from 40 on
                 {20, 114, 0, 127.5f},          // up to 208
                 {100, 164, 91.07f, 188.21f},   // both
                 {120, 124, 119.53f, 124.51f},  // faded so far that neither acts
                 {150, 150, 150, 150},
                 {160, 140, 160, 140}};
    for (const auto& c : cases) {
        // Limits 130 and 220 would give the ratio 255 / 90. Stretching from 40 instead halves it
        // to 255 / 180, and 130 becomes 90 * 255 / 180 = 127.5. The max avoids dividing by zero
        // for equal limits.
        const Wdr2Stretch stretch = stretchFor({c.low, c.high, 255.0f / std::max(c.high - c.low, 1)});
        EXPECT_NEAR(c.lowBecomes, (c.low - 255 * stretch.minIndex) * stretch.ratio, 0.01) << c.high;
        EXPECT_NEAR(c.highBecomes, (c.high - 255 * stretch.minIndex) * stretch.ratio, 0.01) << c.high;
    }
}

}  // namespace
}  // namespace KAV_ENGINE
