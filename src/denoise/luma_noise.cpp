/*
 * Filters the luma of an image in place, either by dropping the extremes around a pixel or by
 * averaging it with samples that resemble it. The entry points choose how luma lies in memory and
 * which table of offsets applies, then hand both to removeSpikes or smooth, which filterRect takes
 * through a rectangle. The variants for a rectangle use the offsets of the inside, so the
 * rectangle must keep its distance from the edges. The padding variants cover what is left around
 * `rect`, where smoothing near an edge switches to offsets that point inwards.
 */
#include <algorithm>
#include <array>

#include "denoise/channel.h"
#include "denoise/noise_kernels.h"

namespace KAV_ENGINE {

namespace {

// A distance in pixels, not bytes, so that the same tables serve both layouts of luma.
struct Offset {
    int8_t dx, dy;
};

// The samples that a pixel is averaged with where they resemble it. With `around`, they must resemble the
// mean of the pixel (twice) and those six instead.
struct SampleSet {
    Offset samples[8];
    // The border rows fill 5 of the 8 slots. The others hold the offset 0, 0, and reading one
    // would count the pixel itself once more.
    int32_t count;
    bool comparesWithMean;
    Offset around[6];
};

// By place: the three columns and rows are the left or upper border, the inside, and the right or lower
// border of the image.
using SampleSets = SampleSet[3][3];

// The first index is the row, the second the column. A set for a border has no offset towards that
// border: kNear[0][0] goes 3 right and 2 down, kNear[2][2] goes 3 left and 3 up. New offsets must
// keep to this, since smooth adds them to the position without a test.
constexpr SampleSets kNear = {
    {
        {{{1, 0}, {3, 0}, {0, 2}, {1, 2}, {2, 2}}, 5, false, {}},
        {{{-3, 0}, {3, 0}, {-3, 2}, {0, 2}, {3, 2}}, 5, false, {}},
        {{{-3, 0}, {-1, 0}, {-2, 2}, {-1, 2}, {0, 2}}, 5, false, {}},
    },
    {
        {{{0, -3}, {1, -3}, {3, -3}, {1, 0}, {2, 0}, {0, 2}, {2, 2}, {4, 2}}, 8, false, {}},
        {{{-3, -3}, {0, -3}, {3, -3}, {-3, 0}, {3, 0}, {-3, 2}, {0, 2}, {3, 2}}, 8, false, {}},
        {{{-3, -3}, {-1, -3}, {0, -3}, {-2, 0}, {-1, 0}, {-4, 2}, {-2, 2}, {0, 2}}, 8, false, {}},
    },
    {
        {{{1, -3}, {2, -3}, {3, -3}, {1, 0}, {2, 0}}, 5, false, {}},
        {{{-3, -3}, {0, -3}, {3, -3}, {-3, 0}, {3, 0}}, 5, false, {}},
        {{{-3, -3}, {-1, -3}, {0, -3}, {-2, 0}, {-1, 0}}, 5, false, {}},
    },
};

// The inside reaches 5 pixels left, right and up, and 4 down. With samples this distant, the
// comparison with a mean lets the noise of a single pixel sway the choice less.
constexpr SampleSets kFar = {
    {
        {{{1, 0}, {3, 0}, {1, 4}, {2, 4}, {4, 4}}, 5, true, {{1, 0}, {2, 0}, {3, 0}, {0, 1}, {1, 1}, {0, 2}}},
        {{{-2, 0}, {3, 0}, {-3, 4}, {1, 4}, {4, 4}},
         5,
         true,
         {{-2, 0}, {-1, 0}, {1, 0}, {2, 0}, {-1, 1}, {1, 1}}},
        {{{-2, 0}, {-1, 0}, {-4, 4}, {-3, 4}, {-1, 4}},
         5,
         true,
         {{-2, 0}, {-1, 0}, {-2, 1}, {-1, 1}, {0, 1}, {0, 2}}},
    },
    {
        {{{0, -5}, {1, -5}, {3, -5}, {1, 0}, {3, 0}, {0, 4}, {2, 4}, {4, 4}},
         8,
         true,
         {{1, 0}, {2, 0}, {0, -1}, {1, -1}, {0, 1}, {1, 1}}},
        {{{-5, -5}, {0, -5}, {5, -5}, {-2, 0}, {3, 0}, {-3, 4}, {1, 4}, {4, 4}},
         8,
         true,
         {{-2, 0}, {2, 0}, {-1, -1}, {1, -1}, {-1, 1}, {1, 1}}},
        {{{-3, -5}, {-1, -5}, {0, -5}, {-3, 0}, {-1, 0}, {-4, 4}, {-2, 4}, {0, 4}},
         8,
         true,
         {{-2, 0}, {-1, 0}, {-1, -1}, {0, -1}, {-1, 1}, {0, 1}}},
    },
    {
        {{{1, 0}, {3, 0}, {1, -5}, {2, -5}, {4, -5}},
         5,
         true,
         {{1, 0}, {2, 0}, {3, 0}, {0, -1}, {1, -1}, {0, -2}}},
        {{{-2, 0}, {3, 0}, {-3, -5}, {1, -5}, {4, -5}},
         5,
         true,
         {{-2, 0}, {-1, 0}, {1, 0}, {2, 0}, {-1, -1}, {1, -1}}},
        {{{-2, 0}, {-1, 0}, {-4, -5}, {-3, -5}, {-1, -5}},
         5,
         true,
         {{-2, 0}, {-1, 0}, {-2, -1}, {-1, -1}, {0, -1}, {0, -2}}},
    },
};

constexpr int32_t kBorder = 5;  // as far as the samples of the inside reach

// 1 / n in Q15, truncated.
constexpr auto kReciprocals = [] {
    // The index is the total weight, from 3 for the pixel alone to 3 + 8 * 3 = 27, hence 28
    // entries.
    std::array<int16_t, 28> table = {};
    // Starts at 2 because 32768 / 1 does not fit an int16_t.
    for (int32_t n = 2; n < 28; ++n) table[n] = static_cast<int16_t>(32768 / n);
    return table;
}();

Shorts8 smaller(Shorts8 a, Shorts8 b) {
    return a < b ? a : b;
}
Shorts8 larger(Shorts8 a, Shorts8 b) {
    return a > b ? a : b;
}

template <class Luma>
void smooth(const Luma& luma, const SampleSet& set, const DenoiserLumaArgs* args, int32_t x0, int32_t y0,
            int32_t x1, int32_t y1) {
    // Clamped to what a 16-bit lane holds. With a threshold of 0 no other sample counts, and the
    // pixel keeps its value.
    const auto threshold = static_cast<int16_t>(std::clamp(args->threshold, 0, 0x7FFF));
    const int32_t shift = std::clamp(args->shift, 0, 15);
    filterRect(x0, y0, x1, y1, [&](int32_t x, int32_t y, int32_t count) {
        const auto load = [&](Offset offset) { return luma.load(x + offset.dx, y + offset.dy, count); };
        const Shorts8 pixel = load({0, 0});
        Shorts8 reference = pixel;
        if (set.comparesWithMean) {
            // The pixel twice and six samples make eight parts, so + 4 and >> 3 round the mean:
            // 120 among six samples of 100 gives (240 + 4 + 600) >> 3 = 105.
            reference = 2 * pixel + 4;
            for (const Offset offset : set.around) reference += load(offset);
            reference >>= 3;
        }
        // At most 27 * 255 = 6885, which fits a 16-bit lane.
        Shorts8 sum = 3 * pixel, weights = Shorts8{} + 3;
        for (int32_t i = 0; i < set.count; ++i) {
            const Shorts8 sample = load(set.samples[i]);
            const Shorts8 difference = larger(sample - reference, reference - sample);
            // With threshold 12 and shift 2, differences of 0, 5 and 9 give the weights 3, 1 and
            // 0. The lower limit catches differences beyond the threshold; the upper one keeps the
            // total within kReciprocals.
            const Shorts8 weight = smaller(larger(threshold - difference, Shorts8{}) >> shift, Shorts8{} + 3);
            sum += weight * sample;
            weights += weight;
        }
        Shorts8 reciprocals;
        // Runs over eight lanes even when `count` is 1. The limits on the weight keep the index
        // valid whatever the idle lanes hold.
        for (int32_t i = 0; i < 8; ++i) reciprocals[i] = kReciprocals[weights[i]];
        // A pixel of 100 and one sample of 108 with weight 1 give 408 / 4 = 102.
        luma.store(x, y, count, roundedProducts(sum, reciprocals));
    });
}

// The mean of the middle three of a pixel and its four neighbours.
template <class Luma>
void removeSpikes(const Luma& luma, int32_t x0, int32_t y0, int32_t x1, int32_t y1) {
    // There is no test for a spike: the mean replaces every pixel of the rectangle. A pixel of 200
    // among 50, 52, 54 and 56 sums to 412; less 50 and 200, 162 remain, and the result is 54.
    filterRect(x0, y0, x1, y1, [&](int32_t x, int32_t y, int32_t count) {
        Shorts8 sum = luma.load(x, y, count), least = sum, most = sum;
        for (const Offset offset : {Offset{0, -1}, Offset{-1, 0}, Offset{1, 0}, Offset{0, 1}}) {
            const Shorts8 sample = luma.load(x + offset.dx, y + offset.dy, count);
            sum += sample;
            least = smaller(least, sample);
            most = larger(most, sample);
        }
        // 10922 / 32768 lies just below a third, so the product has to be rounded: a flat area of
        // 100 gives 300 and then 99.99, which truncation would darken to 99.
        luma.store(x, y, count, roundedProducts(sum - least - most, Shorts8{} + kReciprocals[3]));
    });
}

// Calls filter(x0, y0, x1, y1) for the four sides of the frame between `rect` and the edges, less a margin.
template <class Filter>
void forFrame(const DenoiserLumaArgs* args, int32_t margin, const Filter& filter) {
    // The upper and lower strips take the full width and the side strips just the rows of `rect`,
    // so no pixel is filtered twice. For 100 x 80 pixels, margin 5 and a rect from 8, 8 to 88, 72,
    // the strips are 5, 5 to 95, 8; 5, 72 to 95, 75; 5, 8 to 8, 72; and 88, 8 to 95, 72.
    const int32_t right = args->src->width - margin, bottom = args->src->height - margin;
    const int32_t* rect = args->rect;
    filter(margin, margin, right, rect[kTop]);
    filter(margin, rect[kBottom], right, bottom);
    filter(margin, rect[kTop], rect[kLeft], rect[kBottom]);
    filter(rect[kRight], rect[kTop], right, rect[kBottom]);
}

template <class Luma>
void removeSpikesOfFrame(const Luma& luma, const DenoiserLumaArgs* args) {
    // The outermost pixels lack a neighbour, so a margin of 1 leaves them as they are.
    forFrame(args, 1,
             [&](int32_t x0, int32_t y0, int32_t x1, int32_t y1) { removeSpikes(luma, x0, y0, x1, y1); });
}

// The border goes row by row and pixel by pixel, the rest of the frame as the inside.
template <class Luma>
void smoothFrame(const Luma& luma, const SampleSets& sets, const DenoiserLumaArgs* args) {
    const int32_t width = args->src->width, height = args->src->height;
    const int32_t columns[4] = {0, kBorder, width - kBorder, width};
    for (int32_t y = 0; y < height; ++y) {
        const int32_t place = y < kBorder ? 0 : y < height - kBorder ? 1 : 2;
        // Rows of the inside skip the middle column, which forFrame covers below. The first and
        // last five rows take all three columns.
        for (int32_t i = 0; i < 3; i += place == 1 ? 2 : 1) {
            for (int32_t x = columns[i]; x < columns[i + 1]; ++x) {
                smooth(luma, sets[place][i], args, x, y, x + 1, y + 1);
            }
        }
    }
    // Comes after the border, so the strips beside it read border samples that are already
    // smoothed.
    forFrame(args, kBorder, [&](int32_t x0, int32_t y0, int32_t x1, int32_t y1) {
        smooth(luma, sets[1][1], args, x0, y0, x1, y1);
    });
}

Channel<1> packedLuma(const DenoiserLumaArgs* args) {
    return {args->src->plane0, args->src->pitch0};
}

// Calls filter(luma) for the formats that have luma in every other byte.
template <class Filter>
Status withAlternateLuma(const DenoiserLumaArgs* args, const Filter& filter) {
    const Image* image = args->src;
    // Tested before the place of Y is asked for and before a sample is written, so an image of
    // another format stays untouched.
    if (!alternatesLuma(image->format)) return kInvalidArgument;
    filter(Channel<2>(image->plane0, image->pitch0, channel(image->format, 'Y')));
    return kOk;
}

}  // namespace

Status DenoiserYPacked_processRemoveSpikeNoise(const DenoiserLumaArgs* args, int32_t x0, int32_t y0,
                                               int32_t x1, int32_t y1) {
    removeSpikes(packedLuma(args), x0, y0, x1, y1);
    return kOk;
}

Status DenoiserYPacked_processK3(const DenoiserLumaArgs* args, int32_t x0, int32_t y0, int32_t x1,
                                 int32_t y1) {
    // The inside set of kNear reads 3 pixels to the left, right and up, and 2 down.
    smooth(packedLuma(args), kNear[1][1], args, x0, y0, x1, y1);
    return kOk;
}

Status DenoiserYPacked_processK5(const DenoiserLumaArgs* args, int32_t x0, int32_t y0, int32_t x1,
                                 int32_t y1) {
    smooth(packedLuma(args), kFar[1][1], args, x0, y0, x1, y1);
    return kOk;
}

Status DenoiserYPacked_processPaddingRemoveSpikeNoise(const DenoiserLumaArgs* args) {
    removeSpikesOfFrame(packedLuma(args), args);
    return kOk;
}

Status DenoiserYPacked_processPaddingK3(const DenoiserLumaArgs* args) {
    smoothFrame(packedLuma(args), kNear, args);
    return kOk;
}

Status DenoiserYPacked_processPaddingK5(const DenoiserLumaArgs* args) {
    smoothFrame(packedLuma(args), kFar, args);
    return kOk;
}

Status DenoiserYuv422I_processRemoveSpikeNoise(const DenoiserLumaArgs* args, int32_t x0, int32_t y0,
                                               int32_t x1, int32_t y1) {
    return withAlternateLuma(args, [=](const auto& luma) { removeSpikes(luma, x0, y0, x1, y1); });
}

Status DenoiserYuv422I_processK3(const DenoiserLumaArgs* args, int32_t x0, int32_t y0, int32_t x1,
                                 int32_t y1) {
    return withAlternateLuma(args,
                             [=](const auto& luma) { smooth(luma, kNear[1][1], args, x0, y0, x1, y1); });
}

Status DenoiserYuv422I_processK5(const DenoiserLumaArgs* args, int32_t x0, int32_t y0, int32_t x1,
                                 int32_t y1) {
    return withAlternateLuma(args, [=](const auto& luma) { smooth(luma, kFar[1][1], args, x0, y0, x1, y1); });
}

Status DenoiserYuv422I_processPaddingRemoveSpikeNoise(const DenoiserLumaArgs* args) {
    return withAlternateLuma(args, [=](const auto& luma) { removeSpikesOfFrame(luma, args); });
}

Status DenoiserYuv422I_processPaddingK3(const DenoiserLumaArgs* args) {
    return withAlternateLuma(args, [=](const auto& luma) { smoothFrame(luma, kNear, args); });
}

Status DenoiserYuv422I_processPaddingK5(const DenoiserLumaArgs* args) {
    return withAlternateLuma(args, [=](const auto& luma) { smoothFrame(luma, kFar, args); });
}

}  // namespace KAV_ENGINE
