// The kernels of the noise reducer against plain loops, on rectangles that come as near to the edges as they
// may.
#include "denoise/noise_kernels.h"

#include <algorithm>

#include "support/random_cases.h"

namespace KAV_ENGINE {
namespace {

struct Offset {
    int32_t dx, dy;
};
using Offsets = std::vector<Offset>;

// Half open: x1 and y1 lie just outside.
struct Rect {
    int32_t x0, y0, x1, y1;
};

// Picks a random area in which x + dx and y + dy stay inside the image for each offset. An offset
// of -3 moves x0 to 3, and one of +3 moves x1 to width - 3. About half of the areas keep their
// left edge at that limit, and as many their right one, so the outermost reads are exercised
// often.
Rect rollRect(Dice& dice, const Image* image, const Offsets& offsets) {
    Rect rect = {0, 0, image->width, image->height};
    for (const Offset offset : offsets) {
        rect = {std::max(rect.x0, -offset.dx), std::max(rect.y0, -offset.dy),
                std::min(rect.x1, image->width - offset.dx), std::min(rect.y1, image->height - offset.dy)};
    }
    if (dice.oneIn(2)) rect.x0 = dice.roll(rect.x0, rect.x1);
    if (dice.oneIn(2)) rect.x1 = dice.roll(rect.x0, rect.x1);
    if (dice.oneIn(4)) rect.y0 = dice.roll(rect.y0, rect.y1);
    return rect;
}

// Calls filter(x, y, write) for each sample. Eight at a time read before any of them writes; the rest of a
// row goes one by one.
template <class Filter>
void filterInPlace(const Rect& rect, const Filter& filter) {
    std::vector<std::pair<uint8_t*, int32_t>> results;
    // Where the complete groups of eight end. From x0 = 3 to x1 = 24 there are 21 samples, 21 % 8
    // = 5 are left over, and the groups end at 19.
    const int32_t groupsEnd = rect.x1 - (rect.x1 - rect.x0) % 8;
    for (int32_t y = rect.y0; y < rect.y1; ++y) {
        for (int32_t x = rect.x0; x < rect.x1; ++x) {
            filter(x, y, [&](uint8_t& sample, int32_t sum, int32_t weight) {
                // Multiplies by a truncated reciprocal in 15-bit fixed point, which is not quite a
                // rounded division: a sum of 603 with weight 6 is 603 * 5461, plus 16384, shifted
                // to 100, where 100.5 would round to 101. The kernels must match this to the last
                // bit, so it cannot be simplified to a division.
                results.emplace_back(&sample, std::min((sum * (32768 / weight) + 16384) >> 15, 255));
            });
            // Results are held back until the eighth sample of a group. Past groupsEnd the
            // condition fails at once, so each sample is written before the next one is read.
            if (x < groupsEnd && (x - rect.x0) % 8 != 7) continue;
            for (const auto& [sample, value] : results) *sample = value;
            results.clear();
        }
    }
}

// The byte of a pixel that holds its 'Y', 'U' or 'V'.
uint8_t& sampleAt(TestImage& image, char letter, int32_t x, int32_t y) {
    const ImageFormat format = image->format;
    // Two pixels share four bytes here. For x = 5, luma is at byte 10 and chroma at byte 8, each
    // plus the position of the letter within the format.
    if (alternatesLuma(format))
        return image.at((letter == 'Y' ? 2 * x : x / 2 * 4) + channel(format, letter), y);
    if (letter == 'Y') return image.at(x, y);
    // For kYvu420Semiplanar this calls the first byte of a pair U although it is V. That does no
    // harm, because the chroma test treats both letters alike.
    return format == kYuv420Planar ? image.at(x / 2, y / 2, letter == 'U' ? 1 : 2)
                                   : image.at(x / 2 * 2 + (letter == 'V'), y / 2, 1);
}

// Eight entries for round % 8, with kYuv420Planar listed twice. As 3 and 8 share no factor, 24
// rounds in a row bring each of the three luma kernels together with each entry.
constexpr ImageFormat kFormats[] = {kYuv420Planar, kYuv420Semiplanar, kYuv420Planar, kYvu420Semiplanar,
                                    kYuv422Yuyv,   kYuv422Yvyu,       kYuv422Vyuy,   kYuv422Uyvy};

TEST(NoiseKernels, LumaAgreesWithPlainLoops) {
    enum { kSpikes, kK3, kK5 };
    // Indexed by the enum above, so the order of the two must agree. The samples serve twice: they
    // limit the area and drive the plain loop.
    const struct {
        decltype(DenoiserYPacked_processK3)*packed, *interleaved;
        Offsets samples;
    } kernels[] = {
        {DenoiserYPacked_processRemoveSpikeNoise,
         DenoiserYuv422I_processRemoveSpikeNoise,
         {{0, -1}, {-1, 0}, {0, 0}, {1, 0}, {0, 1}}},
        {DenoiserYPacked_processK3,
         DenoiserYuv422I_processK3,
         {{-3, -3}, {0, -3}, {3, -3}, {-3, 0}, {3, 0}, {-3, 2}, {0, 2}, {3, 2}}},
        {DenoiserYPacked_processK5,
         DenoiserYuv422I_processK5,
         {{-5, -5}, {0, -5}, {5, -5}, {-2, 0}, {3, 0}, {-3, 4}, {1, 4}, {4, 4}}},
    };
    Dice dice(1);
    for (int32_t round = 0; round < kRounds; ++round) {
        const int32_t kind = round % 3, width = dice.roll(10, 50), height = dice.roll(10, 16);
        const auto& kernel = kernels[kind];
        TestImage found(kFormats[round % 8], width, height, kWideGap + 1);
        const int32_t threshold = dice.roll(0, 2 * drawNoise(found, dice)), shift = dice.roll(0, 4);
        // Copied after drawNoise has filled the picture and before the kernel changes it, so both
        // sides start from the same bytes.
        TestImage expected = found;
        // The area can be empty: for K5 in a picture 10 wide, x0 and x1 are both 5. The kernel
        // then has to leave the picture alone.
        const Rect rect = rollRect(dice, found, kernel.samples);
        const DenoiserLumaArgs args = {nullptr, found, {}, threshold, shift};
        const auto process = alternatesLuma(found->format) ? kernel.interleaved : kernel.packed;
        ASSERT_EQ(kOk, process(&args, rect.x0, rect.y0, rect.x1, rect.y1));

        filterInPlace(rect, [&](int32_t x, int32_t y, const auto& write) {
            // Reads the picture that is being filtered, so pixels above, and those on the left
            // from earlier groups, already hold their results.
            const auto at = [&](int32_t dx, int32_t dy) { return sampleAt(expected, 'Y', x + dx, y + dy); };
            uint8_t& pixel = sampleAt(expected, 'Y', x, y);
            std::vector<int32_t> samples;
            for (const Offset offset : kernel.samples) samples.push_back(at(offset.dx, offset.dy));
            if (kind == kSpikes) {
                // Of the five sorted samples the lowest and the highest are dropped and the middle
                // three averaged. Threshold and shift play no part.
                std::sort(samples.begin(), samples.end());
                return write(pixel, samples[1] + samples[2] + samples[3], 3);
            }
            const int32_t around = at(-2, 0) + at(2, 0) + at(-1, -1) + at(1, -1) + at(-1, 1) + at(1, 1);
            // K5 compares its samples with a smoothed value, so that noise in the pixel itself
            // does not decide which of them look similar. The factors add up to 2 + 6 = 8, and the
            // 4 rounds. The sum below still starts from the pixel, not from this value.
            const int32_t reference = kind == kK5 ? (2 * pixel + around + 4) / 8 : pixel;
            int32_t sum = 3 * pixel, weights = 3;
            for (const int32_t sample : samples) {
                // With threshold 20 and shift 2, a difference of 9 gives 11 >> 2 = 2. From the
                // threshold upwards the result is zero or negative and is clamped to 0.
                const int32_t weight = std::clamp((threshold - std::abs(sample - reference)) >> shift, 0, 3);
                sum += weight * sample;
                weights += weight;
            }
            write(pixel, sum, weights);
        });
        // Compares the pictures and not just the area, so a write outside the rectangle shows too.
        ASSERT_TRUE(haveSameBytes(found, expected)) << "round " << round;
    }
}

TEST(NoiseKernels, ChromaAgreesWithPlainLoops) {
    const NeighbourOffsets* patterns[] = {&kPassPatterns[0], &kPassPatterns[1], &kPassPatterns[2],
                                          &kPassPatterns[3], &kLeftPattern,     &kTopPattern,
                                          &kRightPattern,    &kBottomPattern};
    Dice dice(2);
    for (int32_t round = 0; round < kRounds / 2; ++round) {
        const ImageFormat format = kFormats[round % 8];
        const int32_t width = dice.roll(40, 100), height = dice.roll(40, 50);
        const int32_t rows = alternatesLuma(format) ? 1 : 2;  // of pixels for one of chroma
        TestImage found(format, width, height, kWideGap + 1);
        const int32_t strength = dice.roll(0, drawNoise(found, dice));
        TestImage expected = found;
        const NeighbourOffsets* pattern = patterns[dice.roll(0, 7)];
        Offsets offsets = {{-2, 0}, {2, 0}, {0, -rows}, {0, rows}};  // these and the centre always count
        // The pattern goes behind the four fixed neighbours, and the loop below relies on these
        // positions. Its offsets also go into rollRect, which keeps its reads inside the picture.
        for (const auto& [dx, dy] : *pattern) offsets.push_back({dx, dy});
        const Rect rect = rollRect(dice, found, offsets);
        const DenoiserChromaArgs args = {nullptr, found,   {},      strength, pattern,
                                         nullptr, nullptr, nullptr, nullptr};
        const auto process = rows == 1                 ? DenoiserYuv422I_process
                             : format == kYuv420Planar ? DenoiserYcc420P_process
                                                       : DenoiserYcc420Sp_process;
        ASSERT_EQ(kOk, process(&args, rect.x0, rect.y0, rect.x1, rect.y1));

        // The area is in pixels, the loop in chroma samples. Odd edges round down: x from 13 to 30
        // becomes columns 6 to 14, which are the pixels 12 to 29.
        const Rect pairs = {rect.x0 / 2, rect.y0 / rows, rect.x1 / 2, rect.y1 / rows};
        filterInPlace(pairs, [&](int32_t column, int32_t row, const auto& write) {
            // Offsets are in pixels. Luma is taken from the top left pixel of those that share the
            // chroma sample.
            const auto at = [&](char letter, Offset offset = {}) -> uint8_t& {
                return sampleAt(expected, letter, 2 * column + offset.dx, rows * row + offset.dy);
            };
            int32_t sumU = 0, sumV = 0, count = 0;
            for (size_t i = 0; i < offsets.size(); ++i) {
                const auto isClose = [&](char letter) {
                    return std::abs(at(letter, offsets[i]) - at(letter)) < strength;
                };
                // Indices 0 to 3 are the fixed neighbours and 4 is the first entry of the pattern.
                // They count without a comparison, so count cannot be zero when write divides by
                // it.
                if (i > 4 && !(isClose('Y') && isClose('U') && isClose('V'))) continue;
                sumU += at('U', offsets[i]);
                sumV += at('V', offsets[i]);
                ++count;
            }
            // U and V of a position are queued together, so a group of eight here means eight
            // pairs, or sixteen bytes.
            write(at('U'), sumU, count);
            write(at('V'), sumV, count);
        });
        ASSERT_TRUE(haveSameBytes(found, expected)) << "round " << round;
    }
}

}  // namespace
}  // namespace KAV_ENGINE
