// Bilinear samples in groups: eight pixels or four pairs between the same two rows, with positions rounded to
// 1/128 pixel from the first one, and the rows mixed first and truncated.
#pragma once

#include <algorithm>

#include "core/wide_vectors.h"
#include "image_proc/pixel_finder.h"

namespace KAV_ENGINE {

// How far the pixels of a group lie behind its first one when each is a Q15 step behind the one before it.
// Each of two channels has a place of its own.
template <int32_t kChannels, class Numbers = Words>
[[gnu::always_inline]] inline Numbers groupSteps(int32_t step) {
    const Numbers pixels = (kLaneNumbers<Numbers> & 7) / kChannels;
    const auto whole = static_cast<uint16_t>(step >> 8), rest = static_cast<uint16_t>(step & 255);
    return pixels * whole + ((pixels * rest + 128) >> 8);
}

// Where a window that starts at position 0 holds each place's left and right neighbour.
template <int32_t kChannels, class Numbers>
[[gnu::always_inline]] inline Numbers pairIndices(Numbers positions) {
    const Numbers columns = positions >> 7;
    if constexpr (kChannels == 1) return columns * 0x0101 + 0x0100;
    return columns * 0x0202 + ((kLaneNumbers<Numbers> & 1) * 0x0101 + 0x0200);
}

// Samples groups along paths of one slope. kRounding is added to the first pixel's Q15 fractions before they
// become 7-bit weights.
template <int32_t kChannels, int32_t kRounding = 128>
class GroupSampler {
  public:
    static constexpr int32_t kPixels = 8 / kChannels;  // or pairs, in a group
    static constexpr int32_t kStep = kLanes / kChannels;

    [[gnu::always_inline]] GroupSampler(const WarpSource& source, int32_t dx, int32_t dy)
        : source_(source), dx_(dx), dy_(dy), x_(dx), y_(dy) {}

    // Whether so many pixels stay between the same two rows.
    static bool keepsRows(const LinePath& at, int32_t pixels) {
        const int64_t last = (at.y & 32767) + int64_t{pixels} * at.dy;
        return last >= 0 && last < 32768;
    }

    // Samples groups from pixel `begin` on as long as they keep their rows and lie in the plane with some
    // room. write(n, samples) receives as many bytes as there are lanes. Returns the first pixel that is
    // left.
    template <class Write>
    [[gnu::always_inline]] int32_t sampleRun(const LinePath& path, int32_t begin, int32_t end,
                                             const Write& write) const {
        const LinePath start = path.from(begin);
        if (!fitsWindows(start)) return begin;
        const uint8_t* row = rowAt(start);
        int32_t x = start.x;
        int64_t y = start.y & 32767;
        for (int32_t n = begin;; n += kStep, x = advance(x, dx_, kStep)) {
            const int64_t next = y + kStep * int64_t{dy_};
            if (n + kStep > end || next < 0 || next >= 32768) return n;
            write(n, sampleAll(row, row, x, static_cast<int32_t>(y)));
            y = next;
        }
    }

    // A group for each eight lanes, in rows of its own. Groups behind the first `pixels` can be anything.
    [[gnu::always_inline]] Words sampleGroups(const LinePath& at, int32_t pixels) const {
        const LinePath last = pixels > kPixels ? at.from(kStep - kPixels) : at;
        if (fitsWindows(at) && fitsWindows(last)) return sampleAll(rowAt(at), rowAt(last), at.x, at.y);
        return forEights(
            Words{}, [&](Words8 none, int32_t i) __attribute__((always_inline)) {
                return i * kPixels < pixels ? sampleEach(at.from(i * kPixels)) : none;
            });
    }
    [[gnu::always_inline]] Words8 sampleOne(const LinePath& at) const {
        return firstEight(sampleGroups(at, kPixels));
    }

  private:
    // One coordinate of the pixels of all groups.
    class Axis {
      public:
        [[gnu::always_inline]] explicit Axis(int32_t step)
            : starts_(eights(0, static_cast<uint16_t>(kPixels * step))),
              steps_(groupSteps<kChannels>(step)) {}

        // In 1/128, from the column or row of each group's first pixel.
        [[gnu::always_inline]] Words from(int32_t first) const {
            const Words fractions = (starts_ + static_cast<uint16_t>(first)) & 32767;
            return ((fractions + uint16_t{kRounding}) >> 8) + steps_;
        }

      private:
        Words starts_, steps_;
    };

    const uint8_t* rowAt(const LinePath& at) const { return source_.plane + (at.y >> 15) * source_.pitch; }

    // Whether windows of sixteen bytes hold groups in this row, with their neighbours.
    bool fitsWindows(const LinePath& at) const {
        const int32_t last = ((32767 + kRounding) >> 8) + ((128 + (kPixels - 1) * int64_t{dx_}) >> 8);
        return dx_ >= 0 && (last >> 7) + 1 < 16 / kChannels && source_.width >= 32 &&
               at.y >> 15 < source_.height - 3;
    }

    // The same with windows in these rows. Of `y`, only the fraction counts.
    [[gnu::always_inline]] Words sampleAll(const uint8_t* firstRow, const uint8_t* lastRow, int32_t x,
                                           int32_t y) const {
        const Words columns = x_.from(x), rows = y_.from(y);
        const Words wy = kRounding == 0 ? (rows > 128 ? 0 : rows) : rows;  // truncation can lead to -1
        const Words wx = columns & 127;

        const Words indices = pairIndices<kChannels>(columns);
        const uint8_t* windows[] = {firstRow + (x >> 15) * kChannels,
                                    lastRow + (advance(x, dx_, kPixels) >> 15) * kChannels};
        const auto across = [&](ptrdiff_t offset) __attribute__((always_inline)) {
            const Words pairs = forEights(
                indices, [&](Words8 lanes, int32_t i)
                             __attribute__((always_inline)) { return lookUp(windows[i] + offset, lanes); });
            return mixedPairs(pairs, wx) >> 7;
        };
        const Words top = across(0), bottom = across(source_.pitch);
        return top + roundedProducts(top - bottom, wy * uint16_t{65536 - 256});
    }

    [[gnu::noinline]] Words8 sampleEach(const LinePath& at) const {
        const uint8_t* top = rowAt(at);
        const auto fine = [](int32_t first, int64_t distance) {
            return (((first & 32767) + kRounding) >> 8) + ((128 + distance) >> 8);
        };
        Words8 samples = {};
        for (int32_t i = 0; i < 8; ++i) {
            const int32_t pixel = i / kChannels, channel = i % kChannels;
            const int64_t x = fine(at.x, int64_t{pixel} * dx_), column = (at.x >> 15) + (x >> 7);
            const auto wx = static_cast<int32_t>(x & 127);
            const auto wy = static_cast<int32_t>(std::max<int64_t>(fine(at.y, int64_t{pixel} * dy_), 0));
            const auto across = [&](const uint8_t* row) {
                const auto in = [&](int64_t c) {
                    return row[std::clamp<int64_t>(c, 0, source_.width - 1) * kChannels + channel];
                };
                return (in(column) * (128 - wx) + in(column + 1) * wx) >> 7;
            };
            const int32_t sum = across(top) * (128 - wy) + across(top + source_.pitch) * wy;
            samples[i] = static_cast<uint16_t>((sum + 64) >> 7);
        }
        return samples;
    }

    const WarpSource& source_;
    int32_t dx_, dy_;
    Axis x_, y_;
};

// Luma samples of the first `pixels` of a path. Of the first `grouped`, eight that keep their rows form a
// group; the others are sampled one by one. Takes room for as many as there are lanes.
template <int32_t kRounding>
[[gnu::noinline]] KAV_WIDE_VECTORS void sampleMixed(uint8_t* out, const WarpSource& source,
                                                    const LinePath& path, int32_t pixels, int32_t grouped,
                                                    const GroupSampler<1, kRounding>& groups) {
    Words samples = mixNeighbours(PixelFinder<1>(source).find(path, pixels, {0, source.pitch}));
    const auto isGroup = [&](int32_t n) { return n + 8 <= grouped && groups.keepsRows(path.from(n), 8); };
    const bool first = isGroup(0), second = kLanes > 8 && isGroup(8);
    if (first || second) samples = eights(first, second) != 0 ? groups.sampleGroups(path, pixels) : samples;
    storeBytes(out, samples);
}

}  // namespace KAV_ENGINE
