// Linear resampling of rows: first along a row into a line of the new width, then between two such lines.
// Positions are Q15 source samples, with the centres of the first and last samples' areas aligned.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>

#include "core/numbers.h"

namespace KAV_ENGINE {

// How `to` columns lie on `from` source columns.
struct Stretch {
    int32_t from, to;
    int32_t step;    // from one column to the next
    int32_t offset;  // position of column 0; negative when enlarging
    int32_t left;    // columns before this one lie before the first source column
    int32_t groups;  // up to here, from `left`, whole groups of eight take 7-bit weights
    int32_t right;   // columns from this one on lie on or behind the last source column

    // Both sizes are from 1 to kLargest.
    static constexpr int32_t kLargest = 65535;
    Stretch(int32_t from, int32_t to) : from(from), to(to) {
        step = static_cast<int32_t>((int64_t{from} << 15) / to);
        offset = static_cast<int32_t>((int64_t{from} - to) * 32768 / (2 * int64_t{to}));
        const auto firstAt = [&](int64_t position) {
            const int64_t distance = position - offset;
            return static_cast<int32_t>(
                std::clamp<int64_t>(distance <= 0 ? 0 : (distance + step - 1) / step, 0, to));
        };
        left = firstAt(0);
        right = std::max(left, firstAt(int64_t{from - 1} << 15));
        const int32_t limit = to < from ? 0 : to - 262144 / step;
        groups = left + alignUp(std::max(limit - left, 0), 8);
    }
};

// The two source rows around a row of the result, and the Q15 weight of the lower one.
struct RowPair {
    int32_t upper, lower, weight;

    RowPair(int32_t y, int32_t from, int32_t to) {
        const int64_t position = ((int64_t{2} * y + 1) * from - to) * 32768 / (2 * int64_t{to});
        const int64_t row = position >> 15;
        upper = static_cast<int32_t>(std::clamp<int64_t>(row, 0, from - 1));
        lower = static_cast<int32_t>(std::clamp<int64_t>(row + 1, 0, from - 1));
        weight = static_cast<int32_t>(position & 32767);
    }
};

constexpr int32_t mixQ15(int32_t a, int32_t b, int32_t weight) {
    return a + (((b - a) * weight + 16384) >> 15);
}

// The pixel layouts: samples of the images, samples of the lines between the two steps, the arithmetic of
// each step, whether enlarged rows take 7-bit weights in groups of eight, and how many columns of a result
// row take another weight than the rest.
template <int kCount>
struct Bytes {
    using Sample = uint8_t;
    using Line = uint8_t;
    static constexpr int32_t kChannels = kCount;
    static constexpr bool kGroups = kCount == 1;

    static Line edge(Sample a) { return a; }
    static Line along(Sample a, Sample b, int32_t weight) { return static_cast<Line>(mixQ15(a, b, weight)); }
    static int32_t groupedColumns(int32_t width) { return kCount == 1 ? width & ~7 : 0; }
    static Sample acrossGrouped(Line a, Line b, int32_t weight) {
        const auto w = static_cast<uint16_t>((weight + 128) >> 8);
        return static_cast<Sample>(static_cast<uint16_t>(a * (128 - w) + b * w + 64) >> 7);
    }
    static Sample across(Line a, Line b, int32_t weight) { return static_cast<Sample>(mixQ15(a, b, weight)); }
};

// Pairs of bytes; the lines carry five fraction bits.
struct BytePairs {
    using Sample = uint8_t;
    using Line = uint16_t;
    static constexpr int32_t kChannels = 2;
    static constexpr bool kGroups = false;

    static Line edge(Sample a) { return static_cast<Line>(a * 32); }
    static Line along(Sample a, Sample b, int32_t weight) {
        return static_cast<Line>((a * (32768 - weight) + b * weight + 512) >> 10);
    }
    static int32_t groupedColumns(int32_t width) { return width & ~3; }
    static Sample acrossGrouped(Line a, Line b, int32_t weight) {
        const int32_t w = (weight + 2) >> 1;
        return static_cast<Sample>(std::min(((a * (16384 - w) >> 15) + (b * w >> 15) + 8) >> 4, 255));
    }
    static Sample across(Line a, Line b, int32_t weight) {
        return static_cast<Sample>((a * (32768 - weight) + b * weight + 524288) >> 20);
    }
};

template <class T, class Wide, bool kHasGroups>
struct Integers {
    using Sample = T;
    using Line = T;
    static constexpr int32_t kChannels = 1;
    static constexpr bool kGroups = kHasGroups;

    static Line edge(Sample a) { return a; }
    static Line along(Sample a, Sample b, int32_t weight) {
        return static_cast<Line>(
            (Wide{a} * static_cast<Wide>(32768 - weight) + Wide{b} * static_cast<Wide>(weight) + 16384) >>
            15);
    }
    static int32_t groupedColumns(int32_t) { return 0; }
    static Sample acrossGrouped(Line a, Line, int32_t) { return a; }
    static Sample across(Line a, Line b, int32_t weight) { return along(a, b, weight); }
};
using Uint16s = Integers<uint16_t, uint32_t, true>;
using Int32s = Integers<int32_t, int64_t, false>;

struct Floats {
    using Sample = float;
    using Line = float;
    static constexpr int32_t kChannels = 1;
    static constexpr bool kGroups = false;
    static constexpr float kUnit = 1.0f / 32768;

    static Line edge(Sample a) { return a; }
    static Line along(Sample a, Sample b, int32_t weight) {
        return (static_cast<float>(weight) * b + static_cast<float>(32768 - weight) * a) * kUnit;
    }
    static int32_t groupedColumns(int32_t) { return 0; }
    static Sample acrossGrouped(Line a, Line, int32_t) { return a; }
    static Sample across(Line a, Line b, int32_t weight) {
        const float w = static_cast<float>(weight) * kUnit;
        return a * (1 - w) + b * w;
    }
};

// Resamples a row of `stretch.from` pixels into a line of `stretch.to`.
template <class Layout>
void stretchRow(typename Layout::Line* __restrict line, const typename Layout::Sample* __restrict row,
                const Stretch& stretch) {
    constexpr int32_t kChannels = Layout::kChannels;
    const auto fill = [&](int32_t begin, int32_t end, int32_t column) {
        for (int32_t x = begin; x < end; ++x) {
            for (int32_t c = 0; c < kChannels; ++c) {
                line[x * kChannels + c] = Layout::edge(row[column * kChannels + c]);
            }
        }
    };
    fill(0, stretch.left, 0);

    int32_t x = stretch.left;
    auto position = static_cast<uint32_t>(stretch.offset + int64_t{stretch.step} * x);
    const auto step = static_cast<uint32_t>(stretch.step);
    if constexpr (Layout::kGroups) {
        uint16_t lanes[8];  // in 1/128 pixel from the first column of a group
        for (int32_t j = 0; j < 8; ++j) lanes[j] = static_cast<uint16_t>((j * step + 128) >> 8);
        for (; x < stretch.groups; x += 8, position += 8 * step) {
            const typename Layout::Sample* first = row + (position >> 15);
            for (int32_t j = 0; j < 8; ++j) {
                const uint32_t lane = ((position & 32767) >> 8) + lanes[j];
                const uint32_t weight = lane & 127;
                const typename Layout::Sample* at = first + (lane >> 7);
                line[x + j] =
                    static_cast<typename Layout::Line>((at[0] * (128 - weight) + at[1] * weight + 64) >> 7);
            }
        }
    }
    for (; x < stretch.right; ++x, position += step) {
        const typename Layout::Sample* at = row + (position >> 15) * kChannels;
        const auto weight = static_cast<int32_t>(position & 32767);
        for (int32_t c = 0; c < kChannels; ++c) {
            line[x * kChannels + c] = Layout::along(at[c], at[c + kChannels], weight);
        }
    }
    fill(x, stretch.to, stretch.from - 1);
}

// Mixes two lines of `width` pixels into a row; `weight` is that of the lower line.
template <class Layout>
void mixRows(typename Layout::Sample* __restrict row, const typename Layout::Line* __restrict upper,
             const typename Layout::Line* __restrict lower, int32_t width, int32_t weight) {
    const int32_t grouped = Layout::groupedColumns(width) * Layout::kChannels;
    for (int32_t i = 0; i < grouped; ++i) row[i] = Layout::acrossGrouped(upper[i], lower[i], weight);
    for (int32_t i = grouped; i < width * Layout::kChannels; ++i) {
        row[i] = Layout::across(upper[i], lower[i], weight);
    }
}

}  // namespace KAV_ENGINE
