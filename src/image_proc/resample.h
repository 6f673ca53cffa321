// Linear resampling of rows: first along a row into a line of the new width, then between two such lines.
// Positions are Q15 source samples, with the centres of the first and last samples' areas aligned.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <utility>

#include "concurrent/bands.h"
#include "core/heap.h"
#include "core/numbers.h"
#include "core/wide_vectors.h"
#include "image_proc/planes.h"
#include "image_proc/sample_groups.h"

namespace KAV_ENGINE {

// How `to` columns lie on `from` source columns.
struct Stretch {
    int32_t from, to;
    int32_t step;    // from one column to the next
    int32_t offset;  // position of column 0; negative when enlarging
    int32_t left;    // columns before this one lie before the first source column
    int32_t groups;  // up to here, from `left`, whole groups of eight take 7-bit weights
    int32_t right;   // columns from this one on lie on or behind the last source column

    static constexpr int32_t kLargest = 65535;
    static bool takes(const Image& image) {
        return image.width >= 1 && image.width <= kLargest && image.height >= 1 && image.height <= kLargest;
    }

    // Both sizes are from 1 to kLargest.
    Stretch(int32_t from, int32_t to) : from(from), to(to) {
        step = std::max(static_cast<int32_t>((int64_t{from} << 15) / to), 1);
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

// The pixel layouts: samples of the images and of the lines between the two steps, and the arithmetic of each
// step. With kGroupsAlong, enlarged rows take 7-bit weights in groups of eight. Whole groups of kGroupAcross
// columns are mixed by acrossGrouped instead of across.
template <int kCount>
struct Bytes {
    using Sample = uint8_t;
    using Line = uint8_t;
    static constexpr int32_t kChannels = kCount;
    static constexpr bool kGroupsAlong = kCount == 1;
    static constexpr int32_t kGroupAcross = kCount == 1 ? 8 : 0;

    static constexpr Line edge(Sample a) { return a; }
    static Line along(Sample a, Sample b, int32_t weight) { return static_cast<Line>(mixQ15(a, b, weight)); }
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
    static constexpr bool kGroupsAlong = false;
    static constexpr int32_t kGroupAcross = 4;

    static constexpr Line edge(Sample a) { return static_cast<Line>(a * 32); }
    static Line along(Sample a, Sample b, int32_t weight) {
        return static_cast<Line>((a * (32768 - weight) + b * weight + 512) >> 10);
    }
    static Sample acrossGrouped(Line a, Line b, int32_t weight) {
        const auto w = static_cast<uint16_t>((weight + 2) >> 1);
        const auto part = [](Line line, uint16_t factor) {  // line * factor >> 15, within 16 bits
            return static_cast<uint16_t>(uint32_t{static_cast<uint16_t>(2 * line)} * factor >> 16);
        };
        const auto sum = static_cast<uint16_t>(part(a, static_cast<uint16_t>(16384 - w)) + part(b, w) + 8);
        return static_cast<Sample>(std::min<uint16_t>(sum >> 4, 255));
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
    static constexpr bool kGroupsAlong = kHasGroups;
    static constexpr int32_t kGroupAcross = 0;

    static Line edge(Sample a) { return a; }
    static Line along(Sample a, Sample b, int32_t weight) {
        return static_cast<Line>(
            (Wide{a} * static_cast<Wide>(32768 - weight) + Wide{b} * static_cast<Wide>(weight) + 16384) >>
            15);
    }
    static Sample across(Line a, Line b, int32_t weight) { return along(a, b, weight); }
};
using Uint16s = Integers<uint16_t, uint32_t, true>;
using Int32s = Integers<int32_t, int64_t, false>;

struct Floats {
    using Sample = float;
    using Line = float;
    static constexpr int32_t kChannels = 1;
    static constexpr bool kGroupsAlong = false;
    static constexpr int32_t kGroupAcross = 0;
    static constexpr float kUnit = 1.0f / 32768;

    static Line edge(Sample a) { return a; }
    static Line along(Sample a, Sample b, int32_t weight) {
        return (static_cast<float>(weight) * b + static_cast<float>(32768 - weight) * a) * kUnit;
    }
    static Sample across(Line a, Line b, int32_t weight) {
        const float w = static_cast<float>(weight) * kUnit;
        return a * (1 - w) + b * w;
    }
};

namespace resampling {

// Groups of eight with 7-bit weights: positions are rounded to 1/128 pixel from the first column of the
// group.
template <class Sample>
void mixGroup(Sample* line, const Stored<Sample>* row, uint32_t position, uint32_t step) {
    const Stored<Sample>* first = row + (position >> 15);
    for (uint32_t j = 0; j < 8; ++j) {
        const uint32_t lane = ((position & 32767) >> 8) + ((j * step + 128) >> 8), weight = lane & 127;
        const Stored<Sample>* at = first + (lane >> 7);
        line[j] = static_cast<Sample>((at[0] * (128 - weight) + at[1] * weight + 64) >> 7);
    }
}

// The same, for two groups at once, where sixteen bytes can be read from the first column of each.
class TwoGroups {
  public:
    TwoGroups(uint32_t position, uint32_t step, Words8 steps) {
        for (int32_t i = 0; i < 2; ++i, position += 8 * step) {
            const Words8 lanes = steps + static_cast<uint16_t>((position & 32767) >> 8),
                         weights = lanes & 127;
            const Words8 indices = pairIndices<1>(lanes);
            columns_[i] = position >> 15;
            std::memcpy(indices_[i], &indices, sizeof indices);
            std::memcpy(weights_ + 8 * i, &weights, sizeof weights);
        }
    }

    [[gnu::always_inline]] void mix(uint8_t* line, const uint8_t* row) const {
        const auto pairsOf = [&](int32_t i) {
            return reinterpret_cast<Words8>(lookUp(loadBytes(row + columns_[i]), loadBytes(indices_[i])));
        };
        Words16 weights;
        std::memcpy(&weights, weights_, sizeof weights);
        const Words16 pairs = joined(pairsOf(0), pairsOf(1)), left = pairs & 255;
        storeBytes(line, (left * 128 + ((pairs >> 8) - left) * weights + 64) >> 7);
    }

  private:
    uint32_t columns_[2];
    uint8_t indices_[2][16];
    uint16_t weights_[16];
};

// Columns from `x` on, eight bytes at a time, while windows of sixteen bytes hold their neighbours; returns
// the first column that is left. The values are those of Layout::along.
template <class Layout>
int32_t mixInWindows(typename Layout::Line* line, const uint8_t* row, const Stretch& stretch, int32_t x) {
    constexpr int32_t kChannels = Layout::kChannels, kColumns = 8 / kChannels;
    constexpr auto kScale = static_cast<uint16_t>(Layout::edge(1));
    if (stretch.step > 65536) return x;
    const auto step = static_cast<uint32_t>(stretch.step);
    const Unsigned4 low = (kChannels == 1 ? Unsigned4{0, 1, 2, 3} : Unsigned4{0, 0, 1, 1}) * step;
    const Unsigned4 high = low + 4 / kChannels * step;
    auto position = static_cast<uint32_t>(stretch.offset + int64_t{stretch.step} * x);
    for (; x + kColumns <= stretch.right; x += kColumns, position += kColumns * step) {
        const auto column = static_cast<int32_t>(position >> 15);
        if ((stretch.from - column) * kChannels < 16) break;
        const Unsigned4 first = low + (position & 32767), second = high + (position & 32767);
        const Words8 weights = lowWords(first, second) & 32767;
        const Words8 columns = lowWords(first >> 15, second >> 15);
        const auto pairs =
            reinterpret_cast<Words8>(lookUp(loadBytes(row + column * kChannels),
                                            reinterpret_cast<Bytes16>(pairIndices<kChannels>(columns << 7))));
        const Words8 left = (pairs & 255) * kScale, right = (pairs >> 8) * kScale;
        const Words8 mixed = left + roundedProducts(right - left, weights);
        if constexpr (sizeof(*line) == 1) {
            storeBytes(line + x, mixed);
        } else {
            std::memcpy(line + x * kChannels, &mixed, sizeof mixed);
        }
    }
    return x;
}

}  // namespace resampling

// Where the groups of a line find their neighbours: the same in each row, so worked out once for a plane.
template <class Layout>
class GroupPlaces {
  public:
    GroupPlaces(Heap2* heap, const Stretch& stretch)
        : places_(heap, kIsUsed ? (stretch.groups - stretch.left) / 16 : 0) {
        if (!kIsUsed || !places_) return;
        const auto step = static_cast<uint32_t>(stretch.step);
        const Words8 steps = groupSteps<1, Words8>(stretch.step);
        auto position = static_cast<uint32_t>(stretch.offset + int64_t{stretch.step} * stretch.left);
        for (int32_t x = stretch.left; x + 8 < stretch.groups; x += 16, position += 16 * step) {
            if (static_cast<int32_t>((position + 8 * step) >> 15) + 16 > stretch.from) break;
            places_[count_++] = resampling::TwoGroups(position, step, steps);
        }
    }

    explicit operator bool() const { return static_cast<bool>(places_); }
    const resampling::TwoGroups* begin() const { return places_.get(); }
    const resampling::TwoGroups* end() const { return begin() + count_; }

  private:
    static constexpr bool kIsUsed = Layout::kGroupsAlong && sizeof(typename Layout::Sample) == 1;

    HeapBlock<resampling::TwoGroups> places_;
    int32_t count_ = 0;
};

// Resamples a row of `stretch.from` pixels into a line of `stretch.to`.
template <class Layout>
KAV_WIDE_VECTORS void stretchRow(typename Layout::Line* __restrict line,
                                 const Stored<typename Layout::Sample>* __restrict row,
                                 const Stretch& stretch, const GroupPlaces<Layout>& places) {
    constexpr int32_t kChannels = Layout::kChannels;
    constexpr bool isBytes = sizeof(typename Layout::Sample) == 1;
    const auto fill = [&](int32_t begin, int32_t end, int32_t column) {
        for (int32_t x = begin; x < end; ++x) {
            for (int32_t c = 0; c < kChannels; ++c) {
                line[x * kChannels + c] = Layout::edge(row[column * kChannels + c]);
            }
        }
    };
    const auto step = static_cast<uint32_t>(stretch.step);
    const auto positionOf = [&](int32_t x) {
        return static_cast<uint32_t>(stretch.offset + int64_t{stretch.step} * x);
    };

    fill(0, stretch.left, 0);
    int32_t x = stretch.left;
    if constexpr (Layout::kGroupsAlong) {
        if constexpr (isBytes) {
            for (const resampling::TwoGroups& groups : places) {
                groups.mix(line + x, row);
                x += 16;
            }
        }
        for (uint32_t position = positionOf(x); x < stretch.groups; x += 8, position += 8 * step)
            resampling::mixGroup(line + x, row, position, step);
    }
    if constexpr (isBytes && kChannels <= 2) x = resampling::mixInWindows<Layout>(line, row, stretch, x);
    for (uint32_t position = positionOf(x); x < stretch.right; ++x, position += step) {
        const Stored<typename Layout::Sample>* at = row + (position >> 15) * kChannels;
        const auto weight = static_cast<int32_t>(position & 32767);
        for (int32_t c = 0; c < kChannels; ++c) {
            line[x * kChannels + c] = Layout::along(at[c], at[c + kChannels], weight);
        }
    }
    fill(x, stretch.to, stretch.from - 1);
}

// Mixes two lines of `width` pixels into a row; `weight` is that of the lower line.
template <class Layout>
KAV_WIDE_VECTORS void mixRows(Stored<typename Layout::Sample>* __restrict row,
                              const typename Layout::Line* __restrict upper,
                              const typename Layout::Line* __restrict lower, int32_t width, int32_t weight) {
    int32_t i = 0;
    if constexpr (Layout::kGroupAcross > 0) {
        const int32_t grouped = width / Layout::kGroupAcross * Layout::kGroupAcross * Layout::kChannels;
        for (; i < grouped; ++i) row[i] = Layout::acrossGrouped(upper[i], lower[i], weight);
    }
    for (; i < width * Layout::kChannels; ++i) row[i] = Layout::across(upper[i], lower[i], weight);
}

// Resamples the first plane to the destination's size. `workers` is an executor or a Pel.
template <class Layout, class Workers>
Status resamplePlane(Heap2* heap, Workers* workers, const Image& dst, const Image& src) {
    using Line = typename Layout::Line;
    using Sample = typename Layout::Sample;
    if (isEmpty(dst) || isEmpty(src)) return kOk;
    if (!Stretch::takes(dst) || !Stretch::takes(src)) return kInvalidArgument;

    const Stretch stretch(src.width, dst.width);
    const Bands bands = cutRows(workers, dst.height);
    const int64_t lineLength = int64_t{dst.width} * Layout::kChannels;
    HeapBlock<Line> lines(heap, bands.count * 2 * lineLength);
    const GroupPlaces<Layout> places(heap, stretch);
    if (!lines || !places) return kOutOfMemory;

    return forBands(workers, bands, [&](Band band) {
        // Each source row is stretched once, and its line kept while result rows lie beside it.
        Line* upper = lines.get() + 2 * band.index * lineLength;
        Line* lower = upper + lineLength;
        int32_t upperRow = -1, lowerRow = -1;
        for (int32_t y = band.begin; y < band.end; ++y) {
            const RowPair rows(y, src.height, dst.height);
            if (rows.upper == lowerRow && rows.upper != upperRow) {
                std::swap(upper, lower);
                std::swap(upperRow, lowerRow);
            }
            if (rows.upper != upperRow) {
                stretchRow<Layout>(upper, samplesOf<Sample>(&src, upperRow = rows.upper), stretch, places);
            }
            if (rows.lower != lowerRow) {
                stretchRow<Layout>(lower, samplesOf<Sample>(&src, lowerRow = rows.lower), stretch, places);
            }
            mixRows<Layout>(samplesOf<Sample>(&dst, y), upper, lower, dst.width, rows.weight);
        }
        return kOk;
    });
}

}  // namespace KAV_ENGINE
