// Projective warp of one pair of destination rows and the chroma row between them. The projection is exact at
// the ends of short chunks and linear inside them; chunks that lie well inside the source need no test for
// each pixel. All positions are Q15 source samples.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "core/numbers.h"
#include "core/wide_vectors.h"
#include "image_proc/sample_groups.h"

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

// One byte between four neighbours with 7-bit weights, rounded.
inline uint8_t quickSample(const uint8_t* at, ptrdiff_t pitch, WarpPoint point) {
    const auto fx = static_cast<int32_t>(point.x >> 8 & 127), fy = static_cast<int32_t>(point.y >> 8 & 127);
    const int32_t top = at[0] * (128 - fx) + at[1] * fx;
    const int32_t bottom = at[pitch] * (128 - fx) + at[pitch + 1] * fx;
    return static_cast<uint8_t>(((128 - fy) * top + fy * bottom + 8192) >> 14);
}

// A Writer receives the samples: luma(row, x, value) with row 0 or 1 of the pair, chroma(x, first, second)
// with x the first byte of the pair, chromaGroup(x, values) for the eight bytes of a group, and noLuma(row,
// x) and noChroma(x) for positions outside the source. It may have lumaGroups(row, x, values) and
// chromaGroups(x, values) for as many bytes as there are lanes.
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
        for (int32_t x = 0; x < width;) {
            Part luma[2][kChunksAtOnce], chroma[kChunksAtOnce];
            int32_t chunks = 0;
            for (; x < width && chunks < kChunksAtOnce; x += kRules.chunk, ++chunks) {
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
                for (int32_t row = 0; row < 2; ++row) {
                    const bool isInner = (startsInside && endsInside) ||
                                         (kRules.testsRows && start[row].isWithin(luma_, 15) &&
                                          (start[row] + step[row] * count).isWithin(luma_, 15));
                    luma[row][chunks] = {x, count, start[row], step[row], isInner};
                }
                // The mean of the two rows, in the half-size plane.
                const WarpPoint from = {(start[0].x + start[1].x + 2) >> 2,
                                        (start[0].y + start[1].y + 2) >> 2};
                const WarpPoint by = {((step[0].x + step[1].x + 2) >> 2) * 2,
                                      ((step[0].y + step[1].y + 2) >> 2) * 2};
                chroma[chunks] = {x, count, from, by,
                                  from.isWithin(chroma_, 7) && (from + by * count).isWithin(chroma_, 7)};
                start[0] = end[0];
                start[1] = end[1];
                startsInside = endsInside;
            }
            for (int32_t row = 0; row < rows; ++row) warpLuma(row, luma[row], chunks);
            if (chroma_.plane) warpChroma(chroma, chunks);
        }
    }

  private:
    static constexpr int32_t kChunksAtOnce = 32;

    // Part of a row; `x` counts destination pixels, or bytes of chroma.
    struct Part {
        int32_t x, count;
        WarpPoint start, step;
        bool isInner;  // needs no test for each pixel
    };

    static WarpPoint project(const double* row) {
        return {toInt32(row[0] * 32768.0 / row[2]), toInt32(row[1] * 32768.0 / row[2])};
    }
    static WarpPoint stepBetween(WarpPoint start, WarpPoint end, int32_t count) {
        if (count == kRules.chunk)
            return {(end.x - start.x) / kRules.chunk, (end.y - start.y) / kRules.chunk};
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
    static LinePath pathOf(const Part& part) {
        return {static_cast<int32_t>(part.start.x), static_cast<int32_t>(part.start.y),
                static_cast<int32_t>(part.step.x), static_cast<int32_t>(part.step.y)};
    }
    static bool allowsGroups(const Part& part, int32_t stepLimit) {
        return part.step.x >= kRules.leastStep && part.step.x < stepLimit;
    }

    [[gnu::always_inline]] void writeLuma(int32_t row, int32_t x, Words samples,
                                          int32_t count = kLanes) const {
        if constexpr (requires { writer_.lumaGroups(row, x, samples); }) {
            if (count == kLanes) return writer_.lumaGroups(row, x, samples);
        }
        uint8_t values[kLanes];
        storeBytes(values, samples);
        for (int32_t i = 0; i < count; ++i) writer_.luma(row, x + i, values[i]);
    }

    KAV_WIDE_VECTORS void warpLuma(int32_t row, const Part* parts, int32_t count) const {
        for (const Part* part = parts; part < parts + count; ++part) {
            if (!part->isInner) {
                warpBorderLuma(row, *part);
                continue;
            }
            const LinePath path = pathOf(*part);
            const GroupSampler<1> groups(luma_, path.dx, path.dy);
            const int32_t grouped =
                kRules.innerGroups && allowsGroups(*part, kRules.lumaStepLimit) ? part->count : 0;
            const auto write = [&](int32_t i, Words samples) __attribute__((always_inline)) {
                writeLuma(row, part->x + i, samples);
            };
            for (int32_t n = 0; n < part->count; n += kLanes) {
                n = groups.sampleRun(path, n, grouped, write);
                const int32_t left = std::min(part->count - n, kLanes);
                if (left <= 0) break;
                uint8_t values[kLanes];
                sampleMixed(values, luma_, path.from(n), left, grouped - n, groups);
                writeLuma(row, part->x + n, loadNumbers(values), left);
            }
        }
    }

    [[gnu::noinline]] KAV_WIDE_VECTORS void warpBorderLuma(int32_t row, const Part& part) const {
        const GroupSampler<1> groups(luma_, static_cast<int32_t>(part.step.x),
                                     static_cast<int32_t>(part.step.y));
        for (int32_t n = 0; n < part.count;) {
            const WarpPoint point = part.start + part.step * n;
            const LinePath path = pathOf(part).from(n);
            const int32_t x = part.x + n;
            const int64_t column = point.x >> 15, line = point.y >> 15,
                          groupEnd = (point.x + 7 * part.step.x) >> 15;
            if (column < 0 || column >= luma_.width || line < 0 || line >= luma_.height) {
                writer_.noLuma(row, x);
            } else if (column == luma_.width - 1 || line == luma_.height - 1) {
                writer_.luma(row, x, *sampleAt(luma_, 1, point));
            } else if (column < luma_.width - kRules.groupMargin && part.count - n > 8 && groupEnd >= 0 &&
                       groupEnd < luma_.width - 1 && allowsGroups(part, kRules.lumaStepLimit) &&
                       groups.keepsRows(path, 8)) {
                const Words8 samples = groups.sampleOne(path);
                for (int32_t i = 0; i < 8; ++i) writer_.luma(row, x + i, static_cast<uint8_t>(samples[i]));
                n += 8;
                continue;
            } else {
                const uint8_t* at = sampleAt(luma_, 1, point);
                writer_.luma(row, x,
                             kRules.quickBorder ? quickSample(at, luma_.pitch, point)
                                                : fineSample(at, 1, luma_.pitch, point.x, point.y));
            }
            ++n;
        }
    }

    [[gnu::always_inline]] void writeGroups(int32_t x, Words samples) const {
        if constexpr (requires { writer_.chromaGroups(x, samples); }) {
            writer_.chromaGroups(x, samples);
        } else {
            uint8_t values[kLanes];
            storeBytes(values, samples);
            for (int32_t i = 0; i < kLanes; i += 8) writer_.chromaGroup(x + i, values + i);
        }
    }

    // Groups end with the last whole sixteen bytes.
    KAV_WIDE_VECTORS void warpChroma(const Part* parts, int32_t count) const {
        for (const Part* part = parts; part < parts + count; ++part) {
            if (!part->isInner) {
                warpBorderChroma(*part);
                continue;
            }
            const LinePath path = pathOf(*part);
            const GroupSampler<2> groups(chroma_, path.dx, path.dy);
            const int32_t pairs = (part->count + 1) / 2;
            const int32_t grouped = allowsGroups(*part, kRules.chromaStepLimit) ? part->count / 16 * 8 : 0;
            const auto write = [&](int32_t i, Words samples) __attribute__((always_inline)) {
                writeGroups(part->x + 2 * i, samples);
            };
            for (int32_t n = 0; n < pairs; n += 8) {
                n = groups.sampleRun(path, n, grouped, write);
                if (n < pairs)
                    warpSingleChroma(part->x + 2 * n, std::min(pairs - n, 8), path.from(n), grouped - n,
                                     groups);
            }
        }
    }

    // Up to eight pairs. Of the first `grouped`, four that keep their rows form a group.
    [[gnu::noinline]] KAV_WIDE_VECTORS void warpSingleChroma(int32_t x, int32_t pairs, const LinePath& path,
                                                             int32_t grouped,
                                                             const GroupSampler<2>& groups) const {
        const ptrdiff_t pitch = chroma_.pitch;
        const Words single = mixPairs(PixelFinder<2>(chroma_).find(path, pairs, {0, 2, pitch, pitch + 2}));
        uint8_t values[2 * kLanes];
        std::memcpy(values, &single, sizeof values);
        for (int32_t i = 0; i < pairs; ++i) {
            const LinePath at = path.from(i);
            if (i % 4 == 0 && i + 4 <= grouped && groups.keepsRows(at, 4)) {
                uint8_t group[8];
                storeBytes(group, groups.sampleOne(at));
                writer_.chromaGroup(x + 2 * i, group);
                i += 3;
            } else {
                writer_.chroma(x + 2 * i, values[2 * i], values[2 * i + 1]);
            }
        }
    }

    [[gnu::noinline]] void warpBorderChroma(const Part& part) const {
        WarpPoint point = part.start;
        for (int32_t x = part.x; x < part.x + part.count; x += 2, point = point + part.step) {
            const int64_t column = point.x >> 15, line = point.y >> 15;
            if (column < 0 || column >= chroma_.width || line < 0 || line >= chroma_.height) {
                writer_.noChroma(x);
                continue;
            }
            const uint8_t* at = sampleAt(chroma_, 2, point);
            if (column == chroma_.width - 1 || line == chroma_.height - 1) {
                writer_.chroma(x, at[0], at[1]);
            } else {
                writer_.chroma(x, fineSample(at, 2, chroma_.pitch, point.x, point.y),
                               fineSample(at + 1, 2, chroma_.pitch, point.x, point.y));
            }
        }
    }

    Writer& writer_;
    const WarpSource luma_, chroma_;
    const double* m_;
};

}  // namespace KAV_ENGINE
