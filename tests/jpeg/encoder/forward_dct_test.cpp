#include "jpeg/encoder/forward_dct.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

namespace KAV_ENGINE {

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

TEST(ForwardDct, FlatBlocksHaveOnlyAMean) {
    struct Case {
        uint8_t sample;
        int32_t quantisation;
        int16_t mean;
    };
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

}  // namespace KAV_ENGINE
