#include "image_stab4/denoise_rows.h"

#include <algorithm>
#include <cstring>
#include <type_traits>

#include "core/numbers.h"

namespace KAV_ENGINE {
namespace {

// Rows are worked on in runs of so many pixels. The loops always take a whole run; what lies behind the end
// of a row is not stored.
constexpr int32_t kRun = 64;

template <class Pixel>
using Pixels = Pixel[kRun];

// A run of pixels, from column x of a row on. They are put into `room` where the row does not hold them as
// they are.
template <class Pixel>
const Pixel* runOf(const uint8_t* row, int32_t width, int32_t x, Pixels<Pixel>& room) {
    if (x >= 0 && x + kRun <= width) {
        if constexpr (sizeof(Pixel) == 1) return row + x;
        std::memcpy(room, row + x * sizeof(Pixel), sizeof room);
        return room;
    }
    for (int32_t i = 0; i < kRun; ++i) {
        std::memcpy(&room[i], row + std::clamp(x + i, 0, width - 1) * sizeof(Pixel), sizeof(Pixel));
    }
    return room;
}

const uint8_t* nearestRow(const Image* plane, int32_t y) {
    return rowOf(plane, std::clamp(y, 0, plane->height - 1));
}

template <class Pixel>
const Pixel* runOf(const Image* plane, int32_t x, int32_t y, Pixels<Pixel>& room) {
    return runOf(nearestRow(plane, y), plane->width, x, room);
}

// floor(32768 / n), and 0 for 0: a mean without a division.
struct Reciprocals {
    uint16_t of[129];

    constexpr Reciprocals() : of{} {
        for (int32_t n = 1; n <= 128; ++n) of[n] = static_cast<uint16_t>(32768 / n);
    }
};
constexpr Reciprocals kReciprocals;

// sums[i] / counts[i], rounded. The sums are below 32768.
template <class Count>
void divide(uint8_t* __restrict means, const uint16_t* __restrict sums, const Count* __restrict counts) {
    uint16_t reciprocals[kRun];
    for (int32_t i = 0; i < kRun; ++i) reciprocals[i] = kReciprocals.of[counts[i]];
    for (int32_t i = 0; i < kRun; ++i) {
        const auto rounded = static_cast<uint16_t>(sums[i] + (counts[i] >> 1));
        means[i] = static_cast<uint8_t>(std::min(uint32_t{rounded} * reciprocals[i] >> 15, 255u));
    }
}

template <class Number>
constexpr Number distance(Number a, Number b) {
    return static_cast<Number>(std::max(a, b) - std::min(a, b));
}

// --- Luma ---

// How much the surroundings count in a pixel's smoothed value, in 1/16.
using Stencil = uint8_t[5][5];

// The inner part of a picture is smoothed a little wider than its margins.
struct Margin {
    static constexpr Stencil kStencil = {
        {0, 0, 0, 0, 0}, {0, 2, 2, 2, 0}, {0, 2, 0, 2, 0}, {0, 2, 2, 2, 0}, {0, 0, 0, 0, 0}};
    static constexpr int32_t kUnsmoothed = 32;  // a bias and strength that leave the pixel as it is
    static constexpr int32_t kMostDifference = 256;
};
struct Inside {
    static constexpr Stencil kStencil = {
        {0, 0, 1, 0, 0}, {0, 1, 2, 1, 0}, {1, 2, 0, 2, 1}, {0, 1, 2, 1, 0}, {0, 0, 1, 0, 0}};
    static constexpr int32_t kUnsmoothed = 16;
    static constexpr int32_t kMostDifference = 255;
};
struct RightMargin : Margin {
    static constexpr Stencil kStencil = {
        {0, 0, 0, 0, 0}, {0, 1, 2, 1, 0}, {0, 2, 4, 2, 0}, {0, 1, 2, 1, 0}, {0, 0, 0, 0, 0}};
};

void addWeighted(uint16_t* __restrict sums, const uint8_t* __restrict samples, int32_t weight) {
    for (int32_t i = 0; i < kRun; ++i) sums[i] = static_cast<uint16_t>(sums[i] + samples[i] * weight);
}

// Adds the samples that differ from the centre by less than the limit, and counts them.
template <class Limit>
void addSimilar(uint16_t* __restrict sums, uint8_t* __restrict counts, const uint8_t* __restrict samples,
                const uint8_t* __restrict centres, const Limit* __restrict limits) {
    for (int32_t i = 0; i < kRun; ++i) {
        const bool isSimilar = distance(samples[i], centres[i]) < limits[i];
        sums[i] = static_cast<uint16_t>(sums[i] + (isSimilar ? samples[i] : 0));
        counts[i] = static_cast<uint8_t>(counts[i] + isSimilar);
    }
}

// Smooths the columns from `begin`, a multiple of 8, to `end`.
template <class Zone>
void smoothLuma(const Image* dst, const Image* src, const SmoothingPass& pass, int32_t y, int32_t begin,
                int32_t end) {
    using Limit = std::conditional_t<(Zone::kMostDifference < 256), uint8_t, uint16_t>;
    constexpr SampleOffset kNeighbours[] = {{-1, 0}, {1, 0}, {0, 1}, {0, -1}};
    const uint8_t* strengths = rowOf(pass.strengthMap, y >> 3);
    const int32_t lastCell = (src->width - 1) >> 3;

    for (int32_t x = begin; x < end; x += kRun) {
        Pixels<uint8_t> room, centres, counts;
        Pixels<uint16_t> sums = {};
        Pixels<Limit> limits;

        for (int32_t dy = -2; dy <= 2; ++dy) {
            for (int32_t dx = -2; dx <= 2; ++dx) {
                const int32_t weight = Zone::kStencil[dy + 2][dx + 2];
                if (weight) addWeighted(sums, runOf(src, x + dx, y + dy, room), weight);
            }
        }
        const uint8_t* pixels = runOf(src, x, y, room);
        for (int32_t i = 0; i < kRun; i += 8) {
            const int32_t strength = strengths[std::min((x + i) >> 3, lastCell)];
            const int32_t share = std::clamp(pass.smoothBias + strength - Zone::kUnsmoothed, 0, 128);
            const int32_t limit = std::min((pass.strength * strength) >> 3, Zone::kMostDifference);
            for (int32_t k = i; k < i + 8; ++k) {
                const int32_t smoothed = (sums[k] + 8) >> 4;
                centres[k] = static_cast<uint8_t>((share * smoothed + (128 - share) * pixels[k] + 64) >> 7);
                limits[k] = static_cast<Limit>(limit);
            }
        }

        for (int32_t i = 0; i < kRun; ++i) {
            sums[i] = static_cast<uint16_t>(pass.centerWeight * centres[i]);
            counts[i] = static_cast<uint8_t>(pass.centerWeight);
        }
        const auto add = [&](SampleOffset offset) {
            addSimilar(sums, counts, runOf(src, x + offset.x, y + offset.y, room), centres, limits);
        };
        for (const SampleOffset neighbour : kNeighbours) add(neighbour);
        for (int32_t k = 0; k < pass.samples; ++k) add(pass.ring[k]);

        Pixels<uint8_t> means;
        divide(means, sums, counts);
        std::memcpy(rowOf(dst, y) + x, means, std::min(kRun, end - x));
    }
}

// --- Spikes ---

// The samples on both sides of a pixel, along the row and the column.
struct Ring {
    Pixels<uint8_t> least, most;

    Ring(const Image* src, int32_t x, int32_t y, int32_t radius) {
        Pixels<uint8_t> room;
        std::memcpy(least, runOf(src, x - radius, y, room), kRun);
        std::memcpy(most, least, kRun);
        add(runOf(src, x + radius, y, room));
        add(runOf(src, x, y - radius, room));
        add(runOf(src, x, y + radius, room));
    }
    void add(const uint8_t* samples) {
        for (int32_t i = 0; i < kRun; ++i) {
            least[i] = std::min(least[i], samples[i]);
            most[i] = std::max(most[i], samples[i]);
        }
    }
};

}  // namespace

void dampSpikes(const Image* dst, const Image* src, const Image* strengthMap, int32_t factor, int32_t y) {
    const int32_t width = src->width;
    const uint8_t* strengths = rowOf(strengthMap, y >> 3);
    // Groups of eight start at column 4 and take the strength of their own number, rounded.
    const int32_t grouped = width > 16 ? 12 + ((width - 17) & ~7) : 0;
    const auto strengthAt = [&](int32_t x, bool isGrouped) {
        const int32_t strength = strengths[std::min(isGrouped ? (x - 4) >> 3 : x >> 3, (width - 1) >> 3)];
        return std::min((strength * factor + (isGrouped ? 8 : 0)) >> 4, 255);
    };

    for (int32_t x = 0; x < width; x += kRun) {
        const Ring near(src, x, y, 2), far(src, x, y, 3);
        Pixels<uint8_t> room, result;
        Pixels<uint16_t> sums = {};
        for (int32_t dy = -1; dy <= 1; ++dy) {
            for (int32_t dx = -1; dx <= 1; ++dx) {
                if (dx || dy) addWeighted(sums, runOf(src, x + dx, y + dy, room), 1);
            }
        }
        const uint8_t* pixels = runOf(src, x, y, room);
        for (int32_t i = 0; i < kRun; ++i) {
            const int32_t pixel = pixels[i], mean = (sums[i] + 4) >> 3;
            const int32_t spread =
                std::min(near.most[i], far.most[i]) - std::max(near.least[i], far.least[i]);
            const bool isGrouped = x + i >= 4 && x + i < grouped;
            const int32_t tolerance = (isGrouped ? std::max(spread, 0) : spread) >> 2;
            const int32_t below = std::min(near.least[i], far.least[i]) - pixel - tolerance;
            const int32_t above = pixel - std::max(near.most[i], far.most[i]) - tolerance;
            const int32_t share = std::min(strengthAt(x + i, isGrouped) * std::max({below, above, 0}), 128);
            result[i] = static_cast<uint8_t>(pixel + ((share * (mean - pixel) + 64) >> 7));
        }
        std::memcpy(rowOf(dst, y) + x, result, std::min(kRun, width - x));
    }
}

void smoothLumaRow(const Image* dst, const Image* src, const SmoothingPass& pass, int32_t y) {
    constexpr int32_t kMargin = 32;
    const int32_t width = src->width;
    if (y < kMargin || y >= src->height - kMargin) {
        smoothLuma<Margin>(dst, src, pass, y, 0, width);
        return;
    }
    const int32_t right = std::max((width & ~7) - kMargin, 0), left = std::min(kMargin, right);
    smoothLuma<Margin>(dst, src, pass, y, 0, left);
    smoothLuma<Inside>(dst, src, pass, y, left, right);
    smoothLuma<RightMargin>(dst, src, pass, y, right, width);
}

void halveLumaRow(const Image* guide, const Image* luma, int32_t y) {
    const uint8_t* __restrict upper = nearestRow(luma, 2 * y);
    const uint8_t* __restrict lower = nearestRow(luma, 2 * y + 1);
    uint8_t* __restrict out = rowOf(guide, y);
    const int32_t pairs = luma->width >> 1;
    for (int32_t x = 0; x < pairs; ++x) {
        out[x] = static_cast<uint8_t>(
            (upper[2 * x] + upper[2 * x + 1] + lower[2 * x] + lower[2 * x + 1] + 2) >> 2);
    }
    if (guide->width > pairs) {
        out[pairs] = static_cast<uint8_t>((upper[2 * pairs] + lower[2 * pairs] + 1) >> 1);
    }
}

// --- Chroma ---

namespace {

// Two samples; the first is the low byte.
using Pair = uint16_t;

// The last columns of a row round otherwise than the groups of eight before them.
struct Groups {
    static constexpr int32_t kMost = 255, kRounding = 0;

    static constexpr int32_t smoothed(int32_t sum) { return (sum + 4) >> 3; }
};
struct RowEnd {
    static constexpr int32_t kMost = 65535, kRounding = 4;

    static constexpr int32_t smoothed(int32_t sum) { return (sum < 1024 ? sum + 4 : sum) >> 3; }
};

// What a run of pairs is compared with, and what was found similar.
struct PairMeans {
    Pixels<uint16_t> centres[2], guides;
    Pixels<uint16_t> limits, guideLimits;
    Pixels<uint16_t> sums[2], counts;

    void addSimilar(const Pair* __restrict pairs, const uint8_t* __restrict pairGuides) {
        for (int32_t i = 0; i < kRun; ++i) {
            const uint16_t first = pairs[i] & 255, second = pairs[i] >> 8, guide = pairGuides[i];
            const bool isGuideNear = distance(guide, guides[i]) < guideLimits[i];
            const bool isFirstNear = distance(first, centres[0][i]) < limits[i];
            const bool isSecondNear = distance(second, centres[1][i]) < limits[i];
            const bool isSimilar = isGuideNear & isFirstNear & isSecondNear;  // without branches
            const auto mask = static_cast<uint16_t>(-isSimilar);
            sums[0][i] = static_cast<uint16_t>(sums[0][i] + (first & mask));
            sums[1][i] = static_cast<uint16_t>(sums[1][i] + (second & mask));
            counts[i] = static_cast<uint16_t>(counts[i] - mask);
        }
    }
};

// The map's columns are as wide for pairs as for luma: 8, where a cell's 8 pixels are 4 pairs. That is
// part of the result.
int32_t mapColumnOfPair(int32_t x) {
    return x >> 3;
}

// Four times each pair and once each of its neighbours.
void sumSurroundings(Pixels<uint16_t> (&sums)[2], const Image* src, int32_t x, int32_t y) {
    constexpr SampleOffset kNeighbours[] = {{-1, 0}, {1, 0}, {0, -1}, {0, 1}};
    Pixels<Pair> room;
    const auto add = [&](const Pair* pairs, int32_t weight) {
        for (int32_t i = 0; i < kRun; ++i) {
            sums[0][i] = static_cast<uint16_t>(sums[0][i] + weight * (pairs[i] & 255));
            sums[1][i] = static_cast<uint16_t>(sums[1][i] + weight * (pairs[i] >> 8));
        }
    };
    std::memset(sums, 0, sizeof sums);
    add(runOf(rowOf(src, y), src->width, x, room), 4);  // of this row even when it lies below the last one
    for (const SampleOffset offset : kNeighbours) add(runOf(src, x + offset.x, y + offset.y, room), 1);
}

template <class Zone>
void setLimits(PairMeans& means, const SmoothingPass& pass, int32_t width, int32_t x, int32_t y) {
    const uint8_t* strengths = rowOf(pass.strengthMap, y >> 2);
    for (int32_t i = 0; i < kRun; i += 8) {
        const int32_t cell = mapColumnOfPair(std::min(x + i, width - 1));
        const int32_t strength = std::min(strengths[cell] + 10, Zone::kMost);
        const int32_t limit = std::min((pass.strength * strength + Zone::kRounding) >> 3, Zone::kMost);
        std::fill(means.limits + i, means.limits + i + 8, static_cast<uint16_t>(limit));
        std::fill(means.guideLimits + i, means.guideLimits + i + 8, static_cast<uint16_t>(strength >> 1));
    }
}

template <class Zone>
void smoothChroma(const Image* dst, const Image* src, const Image* guide, const SmoothingPass& pass,
                  int32_t y, int32_t begin, int32_t end) {
    constexpr SampleOffset kCandidates[] = {{-2, 0}, {2, 0}, {0, 2}, {0, -2}};
    const int32_t width = src->width;
    for (int32_t x = begin; x < end; x += kRun) {
        Pixels<Pair> room;
        Pixels<uint8_t> guideRoom;
        PairMeans means;
        sumSurroundings(means.sums, src, x, y);
        setLimits<Zone>(means, pass, width, x, y);
        const uint8_t* guides = runOf(rowOf(guide, y), guide->width, x, guideRoom);
        for (int32_t i = 0; i < kRun; ++i) {
            for (int32_t c = 0; c < 2; ++c) {
                const int32_t centre = Zone::smoothed(means.sums[c][i]);
                means.centres[c][i] = static_cast<uint16_t>(centre);
                means.sums[c][i] = static_cast<uint16_t>(pass.centerWeight * centre);
            }
            means.guides[i] = guides[i];
            means.counts[i] = static_cast<uint16_t>(pass.centerWeight);
        }

        const auto add = [&](SampleOffset offset) {
            // The guide can have a column and a row more than the pairs, which do not count.
            const uint8_t* guideRow = rowOf(guide, std::clamp(y + offset.y, 0, src->height - 1));
            means.addSimilar(runOf(src, x + offset.x, y + offset.y, room),
                             runOf(guideRow, width, x + offset.x, guideRoom));
        };
        for (const SampleOffset candidate : kCandidates) add(candidate);
        for (int32_t k = 0; k < pass.samples; ++k) add(pass.ring[k]);

        Pixels<uint8_t> first, second;
        divide(first, means.sums[0], means.counts);
        divide(second, means.sums[1], means.counts);
        for (int32_t i = 0; i < kRun; ++i) room[i] = static_cast<Pair>(first[i] | second[i] << 8);
        std::memcpy(rowOf(dst, y) + 2 * x, room, 2 * std::min(kRun, end - x));
    }
}

}  // namespace

void smoothChromaRow(const Image* dst, const Image* src, const Image* guide, const SmoothingPass& pass,
                     int32_t y) {
    const int32_t groups = (src->width - 1) & ~7;
    smoothChroma<Groups>(dst, src, guide, pass, y, 0, groups);
    smoothChroma<RowEnd>(dst, src, guide, pass, y, groups, src->width);
}

}  // namespace KAV_ENGINE
