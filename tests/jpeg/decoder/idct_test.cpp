/*
 * Checks the inverse transforms that turn 64 coefficients into 8x8, 4x4, 2x2 or 1x1 samples, all
 * reached through one table. Each test first fills the gains for the chosen size and then hands
 * them to the transform together with the block and the scaled quantiser steps. One test compares
 * with a floating-point cosine sum and allows a small error, one hashes the output bytes, and one
 * demands equality with an integer model written as plain loops.
 */
#include "jpeg/decoder/idct.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "support/random_cases.h"

namespace KAV_ENGINE {
namespace {

// The gains that initGain writes belong to the inverse of the same entry. Samples come out size by
// size, but their rows are eight bytes apart at every size.
struct Transform {
    InverseDct* inverse;
    SharpnessGain* initGain;
    int32_t size;
};

constexpr Transform kTransforms[] = {
    {JpegDecFunc_inverseDCT8x8NEON, JpegDecIDCTFunc8x8_initSharpnessGain, 8},
    {JpegDecFunc_inverseDCT4x4NEON, JpegDecIDCTFunc4x4_initSharpnessGain, 4},
    {JpegDecFunc_inverseDCT2x2NEON, JpegDecIDCTFunc2x2_initSharpnessGain, 2},
    {JpegDecFunc_inverseDCT1x1NEON, JpegDecIDCTFunc1x1_initSharpnessGain, 1},
};

// The mean of the full transform's samples that a sample of the reduced one stands for.
double exactSample(const int16_t* block, int32_t step, int32_t size, int32_t x, int32_t y) {
    // For size 2 a group is 4, so one reduced sample is compared with the mean of 16 samples of
    // the full transform.
    const int32_t group = 8 / size;
    double mean = 0;
    for (int32_t i = 0; i < group * group; ++i) {
        for (int32_t k = 0; k < 64; ++k) {
            // Coefficients are stored column by column: k = 8 * u + v, with u the frequency along
            // x. Coefficient 8 thus varies from left to right and coefficient 1 from top to
            // bottom.
            const int32_t u = k / 8, v = k % 8;
            mean += (u ? 1 : std::sqrt(0.5)) * (v ? 1 : std::sqrt(0.5)) / 4 * block[k] * step *
                    std::cos((2 * (x * group + i % group) + 1) * u * M_PI / 16) *
                    std::cos((2 * (y * group + i / group) + 1) * v * M_PI / 16);
        }
    }
    return mean / (group * group) + 128;
}

TEST(JpegInverseDct, ApproximatesTheMeans) {
    constexpr int32_t kStep = 3;
    uint16_t quant[64];
    for (int32_t k = 0; k < 64; ++k) quant[k] = dequantiser(k, kStep);
    for (const Transform& transform : kTransforms) {
        int32_t gains[64];
        transform.initGain(gains, 0);
        uint32_t random = 1;
        for (int32_t round = 0; round < 20; ++round) {
            int16_t block[64] = {};
            for (int32_t u = 0; u < 4; ++u) {
                for (int32_t v = 0; v < 4; ++v) {
                    random = random * 69069 + 1;
                    // Amplitudes shrink as the frequency rises: the first coefficient lies between
                    // -40 and 39, the one at u = v = 3 between -3 and 3.
                    block[8 * u + v] =
                        static_cast<int32_t>(random >> 24) % 80 / (1 + 2 * (u + v)) - 40 / (1 + 2 * (u + v));
                }
            }
            int16_t work[64];
            // exactSample needs the coefficients afterwards, so the transform works on a copy.
            std::copy_n(block, 64, work);
            uint8_t samples[64];
            transform.inverse(samples, work, quant, nullptr, gains);
            for (int32_t i = 0; i < transform.size * transform.size; ++i) {
                const int32_t x = i % transform.size, y = i / transform.size;
                // The reduced transforms ignore what lies beyond their corner.
                ASSERT_NEAR(samples[8 * y + x], exactSample(block, kStep, transform.size, x, y),
                            transform.size == 8 ? 2 : 3)
                    << transform.size << " at " << x << "," << y;
            }
        }
    }
}

// Wrapping and saturating steps are part of the result: the same bytes on every machine.
TEST(JpegInverseDct, IsExact) {
    // An FNV-1a hash runs on through all sizes and rounds. The expected value therefore depends on
    // the order of kTransforms, the seed and the number of rounds as well as on the samples.
    uint32_t hash = 2166136261u;
    for (const Transform& transform : kTransforms) {
        int32_t gains[64];
        transform.initGain(gains, 200);
        uint32_t random = 7;
        for (int32_t round = 0; round < 50; ++round) {
            int16_t block[64];
            uint16_t quant[64];
            for (int32_t k = 0; k < 64; ++k) {
                random = random * 69069 + 1;
                // The shift goes from full 16-bit values in round 0 down to -16 to 15 in round 11,
                // then starts again, so both overflowing and faint blocks are covered.
                block[k] = static_cast<int16_t>(random >> 16) >> (round % 12);
                quant[k] = dequantiser(k, random >> 28);
            }
            uint8_t samples[64];
            transform.inverse(samples, block, quant, nullptr, gains);
            for (int32_t i = 0; i < transform.size * transform.size; ++i) {
                // Only the samples that the transform has to write are hashed; the rest of the
                // array is uninitialised for the smaller sizes.
                hash = (hash ^ samples[i / transform.size * 8 + i % transform.size]) * 16777619u;
            }
        }
    }
    EXPECT_EQ(hash, 2014635585u);
}

using Line = std::array<int16_t, 8>;

// Sums wrap around in 16 bits; doubling saturates.
Line plainPass(const Line& x, int32_t size) {
    // The factor has 15 fraction bits, so 23170 is about 0.7071. Factors above one are reached by
    // doubling the operand first. The int16_t parameters make a sum wrap as it is passed in,
    // before it is multiplied or doubled.
    const auto times = [](int16_t value, int32_t q15) { return value * q15 >> 15; };
    const auto twice = [](int16_t value) { return std::clamp(2 * value, -32768, 32767); };
    Line y = {};
    const auto mirror = [&](int32_t i, int32_t even, int32_t odd) {
        y[i] = even + odd;
        // The difference goes to the mirrored place, so 4 is paired with 3 at size 8. At size 1
        // the partner is still place 1; without the maximum it would be place 0 and overwrite the
        // sum.
        y[std::max(size, 2) - 1 - i] = even - odd;
    };
    if (size == 8) {
        const int32_t t13 = x[2] + x[6], t12 = times(twice(x[2] - x[6]), 23170) - t13;
        // These sums may stay in 32 bits until they are passed on or stored, because wrapping once
        // at the end gives the same low 16 bits as wrapping at each step.
        const int32_t z13 = x[5] + x[3], z10 = x[5] - x[3], z11 = x[1] + x[7], z12 = x[1] - x[7];
        const int32_t z5 = times(twice(z10 + z12), 30274);
        const int32_t o6 = twice(times(twice(z10), -21407)) + z5 - z11 - z13;
        const int32_t o5 = times(twice(z11 - z13), 23170) - o6;
        mirror(0, x[0] + x[4] + t13, z11 + z13);
        mirror(1, x[0] - x[4] + t12, o6);
        mirror(2, x[0] - x[4] - t12, o5);
        mirror(4, x[0] + x[4] - t13, times(twice(z12), 17734) - z5 + o5);
    } else if (size == 4) {
        const int32_t h = times(x[2], 23170), t = times(x[1] - x[3], 30274);
        mirror(0, x[0] + h, times(twice(x[3]), 21407) + t);
        mirror(2, x[0] - h, times(x[1], 17734) - t);
    } else {
        mirror(0, x[0], times(x[1], 21407));
    }
    return y;
}

TEST(JpegInverseDct, AgreesWithPlainLoops) {
    Dice dice(1);
    for (int32_t round = 0; round < 4 * kRounds; ++round) {
        const auto [inverse, initGain, size] = kTransforms[round % 4];
        int32_t gains[64];
        initGain(gains, dice.oneIn(3) ? 0 : dice.roll(0, 1 << dice.roll(0, 7)) * 255 / 128);
        // From flat blocks to full ones, and from faint ones to those that overflow.
        const int32_t rarity = 1 << dice.roll(0, 7), limit = 1 << dice.roll(2, 15);
        int16_t block[64];
        uint16_t quant[64];
        Line coefficients[8];
        for (int32_t k = 0; k < 64; ++k) {
            block[k] = k == 0 || dice.oneIn(rarity) ? dice.roll(-limit, limit - 1) : 0;
            quant[k] = dequantiser(k, dice.roll(1, dice.oneIn(8) ? 255 : 8));
            // Gains have eight fraction bits and the result is rounded: a gain of 384 turns 5 into
            // (1920 + 128) >> 8 = 8. The 1x1 transform makes no use of coefficient 9, so the model
            // clears it.
            const int16_t sharpened = size == 1 && k == 9 ? 0 : (gains[k] * block[k] + 128) >> 8;
            // The indices are swapped here so that each Line runs over u for one v, ready for the
            // pass along x.
            coefficients[k % 8][k / 8] = sharpened * quant[k];
        }
        std::vector<uint8_t> samples(64 + kWideGap, 0xA5);
        inverse(samples.data(), block, quant, nullptr, gains);
        // The bytes behind the 64 samples must keep their filling, which shows that no store runs
        // over the end.
        ASSERT_EQ(kWideGap, std::count(samples.begin() + 64, samples.end(), 0xA5));
        for (int32_t x = 0; x < size; ++x) {
            Line column;
            // The first pass turns each line of u into samples along x, and entry x of every line
            // forms the column for the second pass. The result has five fraction bits: 100 >> 5 is
            // 3, and the sample becomes 131.
            for (int32_t v = 0; v < 8; ++v) column[v] = plainPass(coefficients[v], size)[x];
            column = plainPass(column, size);
            for (int32_t y = 0; y < size; ++y) {
                ASSERT_EQ(std::clamp(column[y] >> 5, -128, 127) + 128, samples[8 * y + x])
                    << "round " << round << " at " << x << "," << y;
            }
        }
    }
}

}  // namespace
}  // namespace KAV_ENGINE
