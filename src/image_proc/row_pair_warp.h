// Projective warp of one pair of destination rows and the chroma row between them. The projection is exact at
// the ends of short chunks and linear inside them; chunks that lie well inside the source need no test for
// each pixel. All positions are Q15 source samples.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "core/numbers.h"
#include "core/wide_vectors.h"
#include "image_proc/neighbours.h"

namespace KAV_ENGINE {

// What tells the warps apart. Eight pixels (or four pairs) form a group, with weights relative to its first
// one, when they share two source rows and the step along the row is at least leastStep and below the limit.
struct WarpRules {
    int32_t chunk;
    int32_t leastStep;
    int32_t lumaStepLimit, chromaStepLimit;
    int32_t groupMargin;  // near the border, a group starts at least this many columns before the end

    bool innerGroups = true;   // well inside the source, luma is grouped as well
    bool testsRows = true;     // a row that lies well inside needs no tests, even when its neighbour does
    bool quickBorder = false;  // single luma samples near the border have 7-bit weights
};

struct WarpPoint {
    int64_t x, y;

    bool isWithin(const WarpSource& source, int32_t margin) const {
        const int64_t column = x >> 15, row = y >> 15;
        return column >= 0 && column < source.width - margin && row >= 0 && row < source.height - 1;
    }
    WarpPoint operator+(WarpPoint other) const { return {x + other.x, y + other.y}; }
    WarpPoint operator*(int64_t count) const { return {x * count, y * count}; }
};

namespace warp {

// One byte between four neighbours, `across` bytes apart along the row, with 15-bit weights, truncated unless
// half a unit (1 << 19) is given as rounding.
template <int32_t kRounding = 0>
uint8_t fineSample(const uint8_t* at, int32_t across, ptrdiff_t pitch, WarpPoint point) {
    const auto fx = static_cast<int32_t>(point.x & 32767), fy = static_cast<int32_t>(point.y & 32767);
    const int32_t top = at[0] * (32768 - fx) + at[across] * fx;
    const int32_t bottom = at[pitch] * (32768 - fx) + at[pitch + across] * fx;
    return static_cast<uint8_t>(((bottom >> 10) * fy + (top >> 10) * (32768 - fy) + kRounding) >> 20);
}

// The same with 7-bit weights, rounded.
inline uint8_t quickSample(const uint8_t* at, ptrdiff_t pitch, WarpPoint point) {
    const auto fx = static_cast<int32_t>(point.x >> 8 & 127), fy = static_cast<int32_t>(point.y >> 8 & 127);
    const int32_t top = at[0] * (128 - fx) + at[1] * fx;
    const int32_t bottom = at[pitch] * (128 - fx) + at[pitch + 1] * fx;
    return static_cast<uint8_t>(((128 - fy) * top + fy * bottom + 8192) >> 14);
}

// fineSample of both bytes of pairs along a path; all lie inside the source.
template <int kRounding = 0>
[[gnu::always_inline]] inline void finePairs(uint8_t* __restrict out, int32_t pairs, const WarpSource& source,
                                             WarpPoint point, WarpPoint step) {
    constexpr int32_t kChunk = 16;  // pairs at a time
    if (pairs <= 0) return;
    const auto dx = static_cast<int32_t>(step.x), dy = static_cast<int32_t>(step.y);
    const PairFinder finder(source, dx, dy, source.pitch + 2);
    for (int32_t done = 0; done < pairs; done += kChunk) {
        const int32_t count = std::min(kChunk, pairs - done);
        const auto x = static_cast<int32_t>(point.x + done * step.x),
                   y = static_cast<int32_t>(point.y + done * step.y);
        uint8_t a[2 * kChunk], b[2 * kChunk], c[2 * kChunk], d[2 * kChunk];  // left and right, and below them
        for (int32_t i = 0; i < count;) {
            const int32_t xi = advance(x, dx, i), yi = advance(y, dy, i);
            const uint8_t* at = finder.at(xi, yi);
            const int32_t found = finder.pairsInWindow(xi, yi, count - i);
            const Bytes16 indices = finder.indices(xi);
            copyPairs(a + 2 * i, at, indices, found);
            copyPairs(b + 2 * i, at + 2, indices, found);
            copyPairs(c + 2 * i, at + source.pitch, indices, found);
            copyPairs(d + 2 * i, at + source.pitch + 2, indices, found);
            i += found;
        }
        int16_t wx[2 * kChunk], wy[2 * kChunk];  // in a loop of their own, or g++ mixes in 32 bits
        for (int32_t i = 0; i < 2 * count; ++i) {
            const auto pair = static_cast<uint16_t>(i >> 1);
            wx[i] = static_cast<int16_t>(static_cast<uint16_t>(x + pair * dx) & 32767);
            wy[i] = static_cast<int16_t>(static_cast<uint16_t>(y + pair * dy) & 32767);
        }
        for (int32_t i = 0; i < 2 * count; ++i) {
            const auto across = [&](int32_t left, int32_t right) {  // with five fraction bits
                const auto step = static_cast<int16_t>((right - left) * 64);
                return static_cast<int16_t>(left * 32 + highProduct(step, wx[i]));
            };
            const int16_t top = across(a[i], b[i]), bottom = across(c[i], d[i]);
            const auto step = static_cast<int16_t>((bottom - top) * 2);
            const auto sum = static_cast<int16_t>(top + highProduct(step, wy[i]) + (kRounding >> 15));
            out[2 * done + i] = static_cast<uint8_t>(sum >> 5);
        }
    }
}

// Finds the neighbours of groups along a path. A group is eight pixels or four pairs between the same two
// rows, with positions rounded to 1/128 pixel from its first one. kRounding is added to the first one's Q15
// fractions before they become 7-bit weights.
template <int kChannels, int kRounding = 128>
class GroupFinder {
  public:
    GroupFinder(const WarpSource& source, int32_t dx, int32_t dy)
        : plane_(source.plane),
          pitch_(source.pitch),
          lastWindow_(plane_ + (source.height - 1) * pitch_ + source.width * kChannels - 16),
          stepsX_(PixelSteps<kChannels>(dx).from(128)),
          stepsY_(PixelSteps<kChannels>(dy).from(128)) {}

    [[gnu::always_inline]] Neighbours<Words8> find(int32_t x, int32_t y) const {
        const uint8_t* top = plane_ + (y >> 15) * pitch_ + (x >> 15) * kChannels;
        const uint8_t* bottom = top + pitch_;
        const Words8 columns = stepsX_ + static_cast<uint16_t>(((x & 32767) + kRounding) >> 8);
        Words8 wy = stepsY_ + static_cast<uint16_t>(((y & 32767) + kRounding) >> 8);
        if (kRounding == 0) wy = wy > 128 ? 0 : wy;  // truncation and a slight slope up can lead to -1

        // The lower row's window must not reach behind the plane.
        uint8_t copy[32];
        if (bottom > lastWindow_) {
            const ptrdiff_t left = lastWindow_ + 16 - bottom;
            std::memcpy(copy, top, left);
            std::memcpy(copy + 16, bottom, left);
            top = copy;
            bottom = copy + 16;
        }
        const Bytes16 indices = pairIndices<kChannels>(columns);
        const auto pairsIn = [&](const uint8_t* window) {
            return reinterpret_cast<Words8>(lookUp(loadBytes(window), indices));
        };
        return {pairsIn(top), pairsIn(bottom), columns & 127, wy};
    }

  private:
    const uint8_t* plane_;
    ptrdiff_t pitch_;
    const uint8_t* lastWindow_;  // where the plane's last sixteen bytes begin
    Words8 stepsX_, stepsY_;
};

// In groups the rows are mixed first, and truncated.
template <class Words>
[[gnu::always_inline]] inline Words mixGroup(const Neighbours<Words>& at) {
    const Words left = 128 - at.wx;
    const Words top = ((at.top & 255) * left + (at.top >> 8) * at.wx) >> 7;
    const Words bottom = ((at.bottom & 255) * left + (at.bottom >> 8) * at.wx) >> 7;
    return (top * (128 - at.wy) + bottom * at.wy + 64) >> 7;
}

// The same for any step, where both ends of the group lie inside the source.
template <int kChannels>
void sampleWideGroup(uint8_t* out, const WarpSource& source, WarpPoint point, WarpPoint step) {
    const uint8_t* top = source.plane + (point.y >> 15) * source.pitch;
    const uint8_t* bottom = top + source.pitch;
    for (int32_t i = 0; i < 8; ++i) {
        const int32_t lane = i / kChannels, channel = i % kChannels;
        const int64_t x = (((point.x & 32767) + 128) >> 8) + ((128 + lane * step.x) >> 8);
        const int64_t y = (((point.y & 32767) + 128) >> 8) + ((128 + lane * step.y) >> 8);
        const int64_t column = (point.x >> 15) + (x >> 7);
        const auto wx = static_cast<int32_t>(x & 127), wy = static_cast<int32_t>(y);
        const auto at = [&](int64_t c) {
            return std::clamp<int64_t>(c, 0, source.width - 1) * kChannels + channel;
        };
        const int64_t left = at(column), right = at(column + 1);
        const int32_t upper = (top[left] * (128 - wx) + top[right] * wx) >> 7;
        const int32_t lower = (bottom[left] * (128 - wx) + bottom[right] * wx) >> 7;
        out[i] = static_cast<uint8_t>((upper * (128 - wy) + lower * wy + 64) >> 7);
    }
}

}  // namespace warp

// A Writer receives the samples: luma(row, x, value) with row 0 or 1 of the pair, chroma(x, first, second)
// with x the first byte of the pair, and noLuma(row, x) and noChroma(x) for positions outside the source. It
// may have lumaGroup(row, x, values, count) and chromaGroup(x, values, pairs) for eight or sixteen bytes at
// once.
template <WarpRules kRules, class Writer>
class RowPairWarp {
  public:
    // `matrix` maps destination to source pixels, row-major. Without a chroma plane only luma is written.
    RowPairWarp(Writer& writer, const WarpSource& luma, const WarpSource& chroma, const double* matrix)
        : writer_(writer), luma_(luma), chroma_(chroma), m_(matrix) {}

    // Produces `width` pixels of the destination rows y and y + 1 and of the chroma row between them. With
    // `rows` 1 there is no row y + 1.
    void run(int32_t y, int32_t width, int32_t rows = 2) const {
        double row0[3], row1[3];  // numerators and denominator at the next end of a chunk
        for (int32_t i = 0; i < 3; ++i) {
            row0[i] = m_[3 * i + 2] + m_[3 * i + 1] * y;
            row1[i] = row0[i] + m_[3 * i + 1];
        }
        WarpPoint start[2] = {project(row0), project(row1)};
        bool startsInside = false;  // the first chunk is always tested row by row
        for (int32_t x = 0; x < width; x += kRules.chunk) {
            const int32_t count = std::min(kRules.chunk, width - x);
            for (int32_t i = 0; i < 3; ++i) {
                row0[i] += count * m_[3 * i];
                row1[i] += count * m_[3 * i];
            }
            const WarpPoint end[2] = {project(row0), project(row1)};
            const WarpPoint step[2] = {stepBetween(start[0], end[0], count),
                                       stepBetween(start[1], end[1], count)};
            prefetchNextPair(start[1]);
            const bool endsInside = end[0].isWithin(luma_, 7) && end[1].isWithin(luma_, 7);
            for (int32_t row = 0; row < rows; ++row) {
                const bool inside =
                    (startsInside && endsInside) || (kRules.testsRows && start[row].isWithin(luma_, 15) &&
                                                     (start[row] + step[row] * count).isWithin(luma_, 15));
                inside ? innerLuma(row, x, count, start[row], step[row])
                       : borderLuma(row, x, count, start[row], step[row]);
            }
            if (chroma_.plane) {
                // The mean of the two rows, in the half-size plane.
                const WarpPoint from = {(start[0].x + start[1].x + 2) >> 2,
                                        (start[0].y + start[1].y + 2) >> 2};
                const WarpPoint by = {((step[0].x + step[1].x + 2) >> 2) * 2,
                                      ((step[0].y + step[1].y + 2) >> 2) * 2};
                from.isWithin(chroma_, 7) && (from + by * count).isWithin(chroma_, 7)
                    ? innerChroma(x, count, from, by)
                    : borderChroma(x, (count + 1) / 2, from, by);
            }
            start[0] = end[0];
            start[1] = end[1];
            startsInside = endsInside;
        }
    }

  private:
    static WarpPoint project(const double* row) {
        return {toInt32(row[0] * 32768.0 / row[2]), toInt32(row[1] * 32768.0 / row[2])};
    }
    static WarpPoint stepBetween(WarpPoint start, WarpPoint end, int32_t count) {
        return {(end.x - start.x) / count, (end.y - start.y) / count};
    }
    static const uint8_t* sampleAt(const WarpSource& source, int32_t channels, WarpPoint point) {
        return source.plane + (point.y >> 15) * source.pitch + (point.x >> 15) * channels;
    }
    // What the chunk below this one will read for the first time. Inline, or g++ drops the call.
    [[gnu::always_inline]] void prefetchNextPair(WarpPoint point) const {
        const uint8_t* luma = sampleAt(luma_, 1, point);
        __builtin_prefetch(luma + 2 * luma_.pitch);
        __builtin_prefetch(luma + 3 * luma_.pitch);
        if (chroma_.plane)
            __builtin_prefetch(sampleAt(chroma_, 2, {point.x >> 1, point.y >> 1}) + 2 * chroma_.pitch);
    }
    static bool formsGroup(WarpPoint point, WarpPoint step, int32_t lanes, int32_t stepLimit) {
        const int64_t lastY = (point.y & 32767) + lanes * step.y;
        return step.x >= kRules.leastStep && step.x < stepLimit && lastY >= 0 && lastY < 32768;
    }

    template <int32_t kBytes>
    void writeLuma(int32_t row, int32_t x, const uint8_t* values) const {
        if constexpr (requires { writer_.template lumaGroups<kBytes>(row, x, values); }) {
            writer_.template lumaGroups<kBytes>(row, x, values);
        } else {
            writeLuma(row, x, values, kBytes);
        }
    }
    void writeLuma(int32_t row, int32_t x, const uint8_t* values, int32_t count) const {
        for (int32_t k = 0; k < count; ++k) writer_.luma(row, x + k, values[k]);
    }

    // Whether sixteen bytes hold a group and its right neighbours.
    template <int kChannels>
    static bool fitsWindow(WarpPoint step) {
        return step.x >= 0 && step.x < (kChannels == 1 ? 7 * 32768 / 4 : 2 * 32768);
    }

    // The eight bytes of a group. `finder` is for the same source and step.
    template <int kChannels>
    static void sampleGroup(uint8_t* out, const WarpSource& source, WarpPoint point, WarpPoint step,
                            const warp::GroupFinder<kChannels>& finder) {
        if (fitsWindow<kChannels>(step)) {
            const auto x = static_cast<int32_t>(point.x), y = static_cast<int32_t>(point.y);
            storeBytes(out, warp::mixGroup(finder.find(x, y)));
        } else {
            warp::sampleWideGroup<kChannels>(out, source, point, step);
        }
    }

    KAV_WIDE_VECTORS void innerLuma(int32_t row, int32_t x, int32_t count, WarpPoint point,
                                    WarpPoint step) const {
        const int32_t end = x + count;
        const auto dx = static_cast<int32_t>(step.x), dy = static_cast<int32_t>(step.y);
        const warp::GroupFinder<1> groups(luma_, dx, dy);
        const NeighbourFinder finder(luma_, dx, dy);
        const auto formsGroups = [&](int32_t lanes) {
            return kRules.innerGroups && formsGroup(point, step, lanes, kRules.lumaStepLimit);
        };
        while (x < end) {
            const auto column = static_cast<int32_t>(point.x), line = static_cast<int32_t>(point.y);
            uint8_t values[16];
            int32_t n = std::min(end - x, 8);
            if (end - x >= 16 && fitsWindow<1>(step) && formsGroups(16)) {
                n = 16;
                const auto next = groups.find(advance(column, dx, 8), advance(line, dy, 8));
                storeBytes(values, warp::mixGroup(joined(groups.find(column, line), next)));
                writeLuma<16>(row, x, values);
            } else if (n < 8) {
                storeBytes(values, mixNeighbours(finder.find(column, line, n)));
                writeLuma(row, x, values, n);
            } else {
                if (formsGroups(8)) {
                    sampleGroup(values, luma_, point, step, groups);
                } else {
                    storeBytes(values, mixNeighbours(finder.findEight(column, line)));
                }
                writeLuma<8>(row, x, values);
            }
            x += n;
            point = point + step * n;
        }
    }

    void borderLuma(int32_t row, int32_t x, int32_t count, WarpPoint point, WarpPoint step) const {
        const int32_t end = x + count;
        const warp::GroupFinder<1> groups(luma_, static_cast<int32_t>(step.x), static_cast<int32_t>(step.y));
        while (x < end) {
            const int64_t column = point.x >> 15, line = point.y >> 15;
            const int64_t groupEnd = (point.x + 7 * step.x) >> 15;
            if (column < 0 || column >= luma_.width || line < 0 || line >= luma_.height) {
                writer_.noLuma(row, x);
            } else if (column == luma_.width - 1 || line == luma_.height - 1) {
                writer_.luma(row, x, *sampleAt(luma_, 1, point));
            } else if (column < luma_.width - kRules.groupMargin && end - x > 8 && groupEnd >= 0 &&
                       groupEnd < luma_.width - 1 && formsGroup(point, step, 8, kRules.lumaStepLimit)) {
                uint8_t values[8];
                sampleGroup(values, luma_, point, step, groups);
                writeLuma<8>(row, x, values);
                x += 8;
                point = point + step * 8;
                continue;
            } else {
                const uint8_t* at = sampleAt(luma_, 1, point);
                writer_.luma(row, x,
                             kRules.quickBorder ? warp::quickSample(at, luma_.pitch, point)
                                                : warp::fineSample(at, 1, luma_.pitch, point));
            }
            ++x;
            point = point + step;
        }
    }

    template <int32_t kBytes>
    void writeChromaGroups(int32_t x, const uint8_t* values) const {
        if constexpr (requires { writer_.template chromaGroups<kBytes>(x, values); }) {
            writer_.template chromaGroups<kBytes>(x, values);
        } else {
            writeChroma(x, values, kBytes / 2);
        }
    }
    void writeChroma(int32_t x, const uint8_t* values, int32_t pairs) const {
        for (int32_t i = 0; i < 2 * pairs; i += 2) writer_.chroma(x + i, values[i], values[i + 1]);
    }

    void finePair(int32_t x, WarpPoint point) const {
        const uint8_t* at = sampleAt(chroma_, 2, point);
        writer_.chroma(x, warp::fineSample(at, 2, chroma_.pitch, point),
                       warp::fineSample(at + 1, 2, chroma_.pitch, point));
    }

    KAV_WIDE_VECTORS void innerChroma(int32_t x, int32_t count, WarpPoint point, WarpPoint step) const {
        const int32_t end = x + count, groupsEnd = x + (count & ~15);
        const auto dx = static_cast<int32_t>(step.x), dy = static_cast<int32_t>(step.y);
        const warp::GroupFinder<2> groups(chroma_, dx, dy);
        const auto formsGroups = [&](int32_t pairs) {
            return x + 2 * pairs <= groupsEnd && formsGroup(point, step, pairs, kRules.chromaStepLimit);
        };
        while (x < end) {
            uint8_t values[kRules.chunk + 1];
            int32_t pairs = 4;
            if (fitsWindow<2>(step) && formsGroups(8)) {
                pairs = 8;
                const auto column = static_cast<int32_t>(point.x), line = static_cast<int32_t>(point.y);
                const auto next = groups.find(advance(column, dx, 4), advance(line, dy, 4));
                storeBytes(values, warp::mixGroup(joined(groups.find(column, line), next)));
                writeChromaGroups<16>(x, values);
            } else if (formsGroups(4)) {
                sampleGroup(values, chroma_, point, step, groups);
                writeChromaGroups<8>(x, values);
            } else {
                if (x >= groupsEnd) pairs = (end - x + 1) / 2;
                warp::finePairs(values, pairs, chroma_, point, step);
                writeChroma(x, values, pairs);
            }
            x += 2 * pairs;
            point = point + step * pairs;
        }
    }

    void borderChroma(int32_t x, int32_t pairs, WarpPoint point, WarpPoint step) const {
        for (int32_t i = 0; i < pairs; ++i, x += 2, point = point + step) {
            const int64_t column = point.x >> 15, line = point.y >> 15;
            if (column < 0 || column >= chroma_.width || line < 0 || line >= chroma_.height) {
                writer_.noChroma(x);
            } else if (column == chroma_.width - 1 || line == chroma_.height - 1) {
                const uint8_t* at = sampleAt(chroma_, 2, point);
                writer_.chroma(x, at[0], at[1]);
            } else {
                finePair(x, point);
            }
        }
    }

    Writer& writer_;
    const WarpSource luma_, chroma_;
    const double* m_;
};

}  // namespace KAV_ENGINE
