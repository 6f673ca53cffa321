/*
 * Checks the block transform of the encoder in three ways: loosely against the cosine sums of the
 * definition, bit for bit against integer loops that repeat its arithmetic, and by hand for blocks
 * of one value. In each test makeDivisors first turns a quantisation table into divisors, and the
 * transform then takes 64 samples straight to quantised coefficients. Its output is transposed:
 * the coefficient of horizontal frequency u and vertical frequency v is at 8 * u + v, and both
 * reference calculations follow that.
 */
#include "jpeg/encoder/forward_dct.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "support/random_cases.h"

namespace KAV_ENGINE {
namespace {

double exactCoefficient(const uint8_t samples[64], int32_t u, int32_t v) {
    double sum = 0;
    for (int32_t y = 0; y < 8; ++y) {
        for (int32_t x = 0; x < 8; ++x) {
            sum += (samples[8 * y + x] - 128) * std::cos((2 * x + 1) * u * M_PI / 16) *
                   std::cos((2 * y + 1) * v * M_PI / 16);
        }
    }
    return sum / 4 * (u == 0 ? M_SQRT1_2 : 1) * (v == 0 ? M_SQRT1_2 : 1);
}

TEST(ForwardDct, MatchesTheDefinition) {
    int32_t quantisation[64], divisors[64];
    uint32_t seed = 1;
    for (int32_t block = 0; block < 50; ++block) {
        std::fill_n(quantisation, 64, 1 + block % 5);
        makeDivisors(divisors, quantisation);
        uint8_t samples[64];
        for (int32_t i = 0; i < 64; ++i) {
            seed = seed * 1664525 + 1013904223;
            // Even blocks keep just the highest bit of the noise, which makes their samples 0 or
            // 255.
            const int32_t noise = static_cast<int32_t>(seed >> 24);
            samples[i] =
                static_cast<uint8_t>(block % 2 ? noise : (noise & 128) / 128 * 255);  // and the extremes
        }
        int16_t coefficients[64];
        JpegEncFunc_forwardDCT_SIMD(coefficients, samples, divisors, nullptr);
        for (int32_t i = 0; i < 64; ++i) {
            const double exact = exactCoefficient(samples, i / 8, i % 8) / quantisation[i];
            EXPECT_NEAR(exact, coefficients[i], 2.5) << "block " << block << ", coefficient " << i;
        }
    }
}

// In 32 bits, so that it shows when a lane overflows.
std::array<int32_t, 8> plainPass(const std::array<int32_t, 8>& e) {
    // Factors are scaled by 16384, so 11585 is 0.7071. The shift rounds down, also for negative
    // values, so regrouping these sums could break the exact match.
    const auto times = [](int32_t value, int32_t q14) { return value * q14 >> 14; };
    const int32_t t0 = e[0] + e[7], t1 = e[1] + e[6], t2 = e[2] + e[5], t3 = e[3] + e[4];
    const int32_t t7 = e[0] - e[7], t6 = e[1] - e[6], t5 = e[2] - e[5], t4 = e[3] - e[4];
    const int32_t z1 = times(t1 - t2 + t0 - t3, 11585), z3 = times(t5 + t6, 11585);
    const int32_t z5 = times(t4 + t5 - t6 - t7, 6270);
    const int32_t z2 = times(t4 + t5, 8867) + z5, z4 = times(t6 + t7, 21407) + z5;
    return {t0 + t3 + t1 + t2, t7 + z3 + z4, t0 - t3 + z1, t7 - z3 - z2,
            t0 + t3 - t1 - t2, t7 - z3 + z2, t0 - t3 - z1, t7 + z3 - z4};
}

TEST(ForwardDct, AgreesWithPlainLoops) {
    Dice dice(1);
    for (int32_t round = 0; round < kRounds; ++round) {
        int32_t quantisation[64], divisors[64];
        for (int32_t& step : quantisation) step = round < 128 ? 1 : dice.roll(1, 1 + round % 255);
        makeDivisors(divisors, quantisation);
        // First the blocks that drive each coefficient to its two ends.
        std::vector<uint8_t> samples(64);
        for (int32_t i = 0; i < 64; ++i) {
            // Rounds 0 to 63 put 255 where the wave is positive, rounds 64 to 127 where it is not:
            // rounds 9 and 73 both use frequency 1 in each direction, with opposite signs.
            const double wave = std::cos((i % 8 * 2 + 1) * (round % 8) * M_PI / 16) *
                                std::cos((i / 8 * 2 + 1) * (round / 8 % 8) * M_PI / 16);
            samples[i] = round >= 128 ? dice.roll(0, 255) : (wave > 0) == (round < 64) ? 255 : 0;
        }
        // Columns come before rows, because each pass drops fractions and the other order could
        // differ in the last bit.
        std::array<int32_t, 8> columns[8], line;
        for (int32_t x = 0; x < 8; ++x) {
            for (int32_t y = 0; y < 8; ++y) line[y] = samples[8 * y + x] - 128;
            columns[x] = plainPass(line);
        }
        std::vector<int16_t> found(64), expected(64);
        for (int32_t v = 0; v < 8; ++v) {
            for (int32_t x = 0; x < 8; ++x) line[x] = columns[x][v];
            line = plainPass(line);
            for (int32_t u = 0; u < 8; ++u)
                expected[8 * u + v] = ((int64_t{line[u]} * divisors[8 * u + v] >> 16) + 1) >> 2;
        }
        JpegEncFunc_forwardDCT_SIMD(found.data(), samples.data(), divisors, nullptr);
        ASSERT_EQ(expected, found) << "round " << round;
    }
}

TEST(ForwardDct, FlatBlocksHaveOnlyAMean) {
    struct Case {
        uint8_t sample;
        int32_t quantisation;
        int16_t mean;
    };
    // The mean is 8 times the centred sample: 127 * 8 = 1016. Divided by 16 that is 63.5, or 254
    // quarters; the rounding adds one quarter, and 255 >> 2 is 63.
    for (const Case& c : {Case{128, 1, 0}, Case{255, 1, 1016}, Case{0, 1, -1024}, Case{255, 16, 63}}) {
        int32_t quantisation[64], divisors[64];
        std::fill_n(quantisation, 64, c.quantisation);
        makeDivisors(divisors, quantisation);
        uint8_t samples[64];
        std::fill_n(samples, 64, c.sample);
        int16_t expected[64] = {c.mean}, coefficients[64];
        JpegEncFunc_forwardDCT_SIMD(coefficients, samples, divisors, nullptr);
        EXPECT_TRUE(std::equal(expected, expected + 64, coefficients)) << int{c.sample};
    }
}

}  // namespace
}  // namespace KAV_ENGINE
