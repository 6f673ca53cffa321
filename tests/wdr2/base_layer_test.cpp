/*
 * Runs Wdr2_GuidedFilter over test images and compares the pairs it writes with values worked out
 * by hand or by plainCoefficients, a slow sum over one window. filtered() supplies the images the
 * filter writes to and hands back the coefficients, from which pairAt() takes one pixel's pair in
 * the form plainCoefficients returns. The last test passes arguments the filter has to refuse.
 */
#include "wdr2/base_layer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "support/test_env.h"
#include "support/test_image.h"
#include "support/test_pel.h"

namespace KAV_ENGINE {
namespace {

// Added to a variance of byte values, so it counts in squared grey levels: a window whose variance
// is also 2601 gets a slope of one half.
constexpr float kEpsilon = 2601;

TestImage filtered(TestImage& guide, int32_t window, Pel* pel = nullptr) {
    const int32_t width = guide->width, height = guide->height;
    TestImage coefficients(kUint88, width, height), sums(kInt32, width, height, 3),
        squares(kInt32, width, height);
    ImageProcGF gf = {nullptr, pel};
    EXPECT_EQ(kOk, Wdr2_GuidedFilter(&gf, coefficients, guide, sums, squares, window, kEpsilon));
    return coefficients;
}

// Adds the window up pixel by pixel.
std::vector<int32_t> plainCoefficients(TestImage& guide, int32_t x, int32_t y, int32_t radius) {
    uint64_t sum = 0, squares = 0, pixels = 0;
    // The window is cut off at the borders and pixels counts what remains, so with radius 1 a
    // corner averages 4 pixels, not 9.
    for (int32_t j = std::max(y - radius, 0); j <= std::min(y + radius, guide->height - 1); ++j) {
        for (int32_t i = std::max(x - radius, 0); i <= std::min(x + radius, guide->width - 1);
             ++i, ++pixels) {
            sum += guide.at(i, j);
            squares += guide.at(i, j) * guide.at(i, j);
        }
    }
    const float share = 1.0f / pixels, mean = sum * share, variance = squares * share - mean * mean;
    const float a = variance / (variance + kEpsilon);
    return {static_cast<int32_t>(a * 255 + 0.5f), static_cast<int32_t>(mean - a * mean + 0.5f)};
}

std::vector<int32_t> pairAt(TestImage& image, int32_t x, int32_t y) {
    return {image.at(2 * x, y), image.at(2 * x + 1, y)};
}

TEST(Wdr2GuidedFilter, FollowsAnEdgeAndAveragesWhatIsFlat) {
    TestImage guide(kYvu420Semiplanar, 12, 2);
    guide.fill([](int32_t x, int32_t y) { return x >= 4 ? 77 : 255 * y; });
    TestImage result = filtered(guide, 3);
    // The window at (1, 0) holds three 0s and three 255s: mean 127.5, variance 16256.25, slope
    // 16256.25 / 18857.25 = 0.862. That is 220 of 255, and the offset is 127.5 * 0.138, rounded to
    // 18. A flat window has slope 0 and its mean as offset.
    EXPECT_EQ((std::vector{220, 18}), pairAt(result, 1, 0));
    EXPECT_EQ((std::vector{0, 77}), pairAt(result, 11, 1));
}

TEST(Wdr2GuidedFilter, IsThePlainSumForWindowsOfAnySize) {
    TestEnv env;
    TestPel pel(env, 3);
    const struct {
        int32_t width, height, window;
    } cases[] = {{4, 4, 3},   {1, 1, 3},    {9, 7, 1},   {9, 7, 7},    {9, 7, 9},
                 {5, 20, 13}, {6, 5, 1001}, {257, 6, 5}, {530, 9, 21}, {300, 3, 531}};
    for (const auto& c : cases) {
        TestImage guide(kUint8, c.width, c.height);
        TestImage result = filtered(guide.noise(c.window), c.window, pel);
        for (int32_t y = 0; y < c.height; ++y) {
            for (int32_t x = 0; x < c.width; ++x) {
                ASSERT_EQ(plainCoefficients(guide, x, y, c.window / 2), pairAt(result, x, y))
                    << c.width << "x" << c.height << " window " << c.window << " at " << x << "," << y;
            }
        }
    }
}

// A full window has 401 * 401 = 160801 pixels, about twelve in thirteen of them 255, so its
// squares add up to more than 9 * 10^9, beyond 2^32.
TEST(Wdr2GuidedFilter, SquaresBeyond32BitsDoNotWrap) {
    TestImage guide(kUint8, 420, 410);
    guide.fill([](int32_t x, int32_t y) { return (x * 7 + y * y) % 13 == 0 ? 20 : 255; });
    TestImage result = filtered(guide, 401);
    for (const int32_t y : {0, 100, 205, 409}) {
        for (const int32_t x : {0, 210, 256, 419}) {
            EXPECT_EQ(plainCoefficients(guide, x, y, 200), pairAt(result, x, y)) << x << "," << y;
        }
    }
}

TEST(Wdr2GuidedFilter, RefusesWhatItCannotReadOrWrite) {
    TestImage guide(kUint8, 8, 8), floats(kFloat, 8, 8), pairs(kUint88, 8, 8), sums(kInt32, 8, 8),
        low(kInt32, 8, 7);
    ImageProcGF gf = {};
    // In turn: a float guide, a squares image one row short, an output without two channels, and a
    // negative window.
    EXPECT_EQ(kUnsupported, Wdr2_GuidedFilter(&gf, pairs, floats, sums, sums, 3, kEpsilon));
    EXPECT_EQ(kInvalidArgument, Wdr2_GuidedFilter(&gf, pairs, guide, sums, low, 3, kEpsilon));
    EXPECT_EQ(kInvalidArgument, Wdr2_GuidedFilter(&gf, guide, guide, sums, sums, 3, kEpsilon));
    EXPECT_EQ(kInvalidArgument, Wdr2_GuidedFilter(&gf, pairs, guide, sums, sums, -3, kEpsilon));
}

}  // namespace
}  // namespace KAV_ENGINE
