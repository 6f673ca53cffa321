// Finds what the pixels of a straight path are mixed from, and mixes it. Positions are Q15.
#pragma once

#include <algorithm>

#include "image_proc/lanes.h"
#include "image_proc/line_path.h"

namespace KAV_ENGINE {

// An 8-bit plane or, for chroma, a plane of byte pairs with its size in pairs.
struct WarpSource {
    const uint8_t* plane;
    ptrdiff_t pitch;
    int32_t width, height;
};

// The positions of as many pixels of a path as there are lanes. Where the lines of a block change evenly, so
// do their positions: by those of a path that leads through the changes.
struct Positions {
    LinePath path;
    LongLanes columns;
    Words rows;  // the lower halves

    [[gnu::always_inline]] explicit Positions(const LinePath& at)
        : path(at),
          columns(at.x, at.dx),
          rows(kLaneNumbers<Words> * static_cast<uint16_t>(at.dy) + static_cast<uint16_t>(at.y)) {}

    [[gnu::always_inline]] void operator+=(const Positions& change) {
        path = path + change.path;
        columns += change.columns;
        rows += change.rows;
    }
};

// What these pixels find: bytes of the plane, two in each lane with the first one below, and their positions.
// The fractions are in the low fifteen bits, those of shortX in the low byte.
template <int32_t kTimes>
struct Found {
    Words bytes[kTimes];
    Words x, shortX, y;
};

// Looks up so many pixels in a window of sixteen bytes; the smaller the steps, the more it holds.
template <int32_t kChannels, int32_t kPixels = 8 / kChannels>
class PixelFinder {
  public:
    explicit PixelFinder(const WarpSource& source) : source_(source) {}

    // The bytes that lie `offsets` behind the first `pixels` of a path, all of which are in the plane.
    template <int32_t kTimes>
    [[gnu::always_inline]] Found<kTimes> find(const LinePath& path, int32_t pixels,
                                              const ptrdiff_t (&offsets)[kTimes]) const {
        const Positions at(path);
        return fitsWindows(path) ? findInWindows(at, offsets)
                                 : findEach(at, std::min(pixels, kLanes), offsets);
    }

    // Whether a path is flat enough, and its steps small enough for windows.
    static bool isFlat(const LinePath& path) {
        constexpr int32_t kWidth = 16 / kChannels - (kChannels == 1 ? 2 : 1);  // with room for the neighbours
        const int64_t run = int64_t{path.dx} * (kPixels - 1), rise = int64_t{path.dy} * (kRowPixels - 1);
        return run >= 0 && run < kWidth * 32768 && rise < 32768 && rise > -32768;
    }

    // The same for all pixels of a flat path. Each eight lie in one row or the next one, and windows reach
    // over the end of a row, so three more rows of the plane have to follow.
    template <int32_t kTimes>
    [[gnu::always_inline]] Found<kTimes> findInWindows(const Positions& at,
                                                       const ptrdiff_t (&offsets)[kTimes]) const {
        uint16_t rows[kRows];
        const uint8_t* windows[kWindows];
        for (int32_t i = 0; i < kRows; ++i) {
            const LinePath first = at.path.from(i * kRowPixels);
            const int32_t row = std::min(first.y, first.from(kRowPixels - 1).y) >> 15;
            rows[i] = static_cast<uint16_t>(row << 15);
            for (int32_t k = i * kWindows / kRows; k < (i + 1) * kWindows / kRows; ++k) {
                windows[k] =
                    source_.plane + row * source_.pitch + (at.path.from(k * kPixels).x >> 15) * kChannels;
            }
        }
        __builtin_prefetch(windows[0] + kAhead);

        const Words shortX = at.columns.words<7>(), y = at.rows ^ eights(rows[0], rows[kRows - 1]);
        const auto columns = reinterpret_cast<LaneBytes>(upperBytes(shortX)) -
                             reinterpret_cast<LaneBytes>(firstColumns(shortX, at.path));
        const Words indices = reinterpret_cast<Words>(kChannels == 1 ? columns : columns + columns) + 0x0100;
        const auto isBelow = reinterpret_cast<Shorts>(y) < 0;
        Found<kTimes> found = {{}, at.columns.words<0>(), shortX, y};
        for (int32_t k = 0; k < kTimes; ++k) {
            const Words here = lookUpAll(windows, offsets[k], indices),
                        below = lookUpAll(windows, offsets[k] + source_.pitch, indices);
            found.bytes[k] = isBelow ? below : here;
        }
        return found;
    }

  private:
    static constexpr int32_t kWindows = kLanes / kPixels;
    static constexpr int32_t kRowPixels = std::max(kPixels, 8),
                             kRows = kLanes / kRowPixels;  // share two rows
    static constexpr int32_t kAhead = 64;  // bytes to what the next block of a canvas will read

    bool fitsWindows(const LinePath& path) const {
        const LinePath last = path.from(kLanes - 1);
        const auto isInner = [&](int32_t y) { return y >= 0 && y >> 15 < source_.height - 3; };
        return isFlat(path) && isInner(path.y) && isInner(last.y) && (last.x >> 15) + 16 < 2 * source_.width;
    }

    template <int32_t kTimes>
    Found<kTimes> findEach(const Positions& at, int32_t pixels, const ptrdiff_t (&offsets)[kTimes]) const {
        Found<kTimes> found = {{}, at.columns.words<0>(), at.columns.words<7>(), at.rows};
        for (int32_t k = 0; k < kTimes; ++k) {
            uint16_t bytes[kLanes] = {};
            for (int32_t i = 0; i < pixels; ++i) {
                const LinePath pixel = at.path.from(i);
                const ptrdiff_t place = (pixel.y >> 15) * source_.pitch + (pixel.x >> 15) * kChannels;
                std::memcpy(&bytes[i], source_.plane + place + offsets[k], 2);
            }
            std::memcpy(&found.bytes[k], bytes, sizeof bytes);
        }
        return found;
    }

    // The whole column of each pixel, or of the first one that shares its window, in both bytes.
    [[gnu::always_inline]] static Words upperBytes(Words shortX) {
        return shuffled<1, 1, 3, 3, 5, 5, 7, 7, 9, 9, 11, 11, 13, 13, 15, 15>(shortX);
    }
    [[gnu::always_inline]] static Words firstColumns(Words shortX, const LinePath& path) {
        if constexpr (kPixels == kLanes) return bytesOf(static_cast<uint8_t>(path.x >> 15));
        if constexpr (kPixels == 4) return shuffled<1, 1, 1, 1, 1, 1, 1, 1, 9, 9, 9, 9, 9, 9, 9, 9>(shortX);
        return shuffled<1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1>(shortX);
    }

    [[gnu::always_inline]] static Words lookUpAll(const uint8_t* const (&windows)[kWindows], ptrdiff_t offset,
                                                  Words indices) {
        return forEights(
            indices, [&](Words8 lanes, int32_t i) __attribute__((always_inline)) {
                if constexpr (kPixels >= 8) return lookUp(windows[std::min(i, kWindows - 1)] + offset, lanes);
                const Words8 first = lookUp(windows[2 * i % kWindows] + offset, lanes),
                             second = lookUp(windows[(2 * i + 1) % kWindows] + offset, lanes);
                return __builtin_shufflevector(first, second, 0, 1, 2, 3, 12, 13, 14, 15);
            });
    }

    const WarpSource& source_;
};

// Bilinear samples with 7-bit weights, rounded. `at` holds each pixel with its right neighbour, and the two
// below them.
[[gnu::always_inline]] inline Words mixNeighbours(const Found<2>& at) {
    const Words wx = at.shortX >> 1 & 127, wy = at.y & 0x7F00;
    const Words above = mixedPairs(at.bytes[0], wx), below = mixedPairs(at.bytes[1], wx);
    // Their difference times the weight; the top bit is turned to have no signs.
    const Words part = highProducts<uint16_t>((below - above) ^ 0x8000, wy * 2) - wy;
    return (64 + above + part) >> 7;
}

// Both bytes of bilinear samples of pairs, with 15-bit weights, truncated unless half a unit (1 << 19) is
// given as rounding. `at` holds each pair, its right neighbour, and the two below them.
template <int32_t kRounding = 0>
[[gnu::always_inline]] inline Words mixPairs(const Found<4>& at) {
    const Words wx = at.x & 32767, wy = at.y & 32767;
    const auto mix = [&](Words topLeft, Words topRight, Words bottomLeft, Words bottomRight)
        __attribute__((always_inline)) {
        // with five fraction bits
        const auto across = [&](Words left, Words right) __attribute__((always_inline)) {
            return left * 32 + highProducts<int16_t>((right - left) * 64, wx);
        };
        const Words top = across(topLeft, topRight), bottom = across(bottomLeft, bottomRight);
        return (top + highProducts<int16_t>((bottom - top) * 2, wy) + uint16_t{kRounding >> 15}) >> 5;
    };
    const auto& bytes = at.bytes;
    return mix(bytes[0] & 255, bytes[1] & 255, bytes[2] & 255, bytes[3] & 255) |
           mix(bytes[0] >> 8, bytes[1] >> 8, bytes[2] >> 8, bytes[3] >> 8) << 8;
}

// One byte between four neighbours, `across` bytes apart along the row, with 15-bit weights, truncated.
inline uint8_t fineSample(const uint8_t* at, int32_t across, ptrdiff_t pitch, int64_t x, int64_t y) {
    const auto fx = static_cast<int32_t>(x & 32767), fy = static_cast<int32_t>(y & 32767);
    const int32_t top = at[0] * (32768 - fx) + at[across] * fx;
    const int32_t bottom = at[pitch] * (32768 - fx) + at[pitch + across] * fx;
    return static_cast<uint8_t>(((bottom >> 10) * fy + (top >> 10) * (32768 - fy)) >> 20);
}

}  // namespace KAV_ENGINE
