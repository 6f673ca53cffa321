// Two Gaussians of an 8-bit plane in one sweep, and the steps with which sharpeners make detail of their
// difference.
#pragma once

#include <algorithm>

#include "image_proc/gauss_rows.h"
#include "image_proc/row_window.h"

namespace KAV_ENGINE {

// How the two Gaussians add up the rows.
enum class Columns {
    kGrouped,       // in groups of eight, products with a truncated centre; after them, an exact sum
    kExact,         // an exact sum everywhere
    kRoundedTerms,  // rounded products everywhere
};

// Neighbours in a row with both Gaussians, which have five fraction bits.
struct Run {
    static constexpr int32_t kMost = 256;

    int32_t x, y, count;
    bool isGrouped;  // whole groups of eight, not the rest of the row
    int16_t gauss1[kMost], gauss2[kMost];
};

struct Gaussian {
    GaussTaps alongRows, downColumns;
};

inline Gaussian roundGaussian(int32_t radius, double sigma) {
    const GaussTaps taps = makeGaussTaps(2 * radius + 1, sigma);
    return {taps, taps};
}

// Calls useRun(run) for all runs of the image. It may write over the pixels of the run.
// filterRow(out, row, width, taps) is the pass along a row of plane 0.
template <int kRadius, Columns kColumns, class Workers, class FilterRow, class UseRun>
Status forGaussPairs(Workers* workers, Heap2* heap, const Image* src, const Gaussian& first,
                     const Gaussian& second, const FilterRow& filterRow, const UseRun& useRun) {
    const int32_t width = src->width;
    const GaussTaps &taps1 = first.downColumns, &taps2 = second.downColumns;
    const int32_t grouped = kColumns == Columns::kGrouped ? width & ~7
                            : kColumns == Columns::kExact ? 0
                                                          : width;
    return slideRows<kRadius, uint16_t>(
        heap, workers, src->height, int64_t{2} * width,
        [&](uint16_t* out, int32_t y) {
            filterRow(out, rowOf(src, y), width, first.alongRows);
            filterRow(out + width, rowOf(src, y), width, second.alongRows);
        },
        [&](int32_t y, const uint16_t* const* rows) {
            Run run;
            run.y = y;
            for (run.x = 0; run.x < width; run.x += run.count) {
                run.isGrouped = run.x < grouped;
                run.count = std::min(Run::kMost, (run.isGrouped ? grouped : width) - run.x);
                if (run.isGrouped) {
                    constexpr bool kTruncates = kColumns == Columns::kGrouped;
                    gaussColumnTerms<kRadius, kTruncates>(run.gauss1, rows, run.x, run.count, taps1);
                    gaussColumnTerms<kRadius, kTruncates>(run.gauss2, rows, width + run.x, run.count, taps2);
                } else {
                    gaussColumnSum<kRadius>(run.gauss1, rows, run.x, run.count, taps1);
                    gaussColumnSum<kRadius>(run.gauss2, rows, width + run.x, run.count, taps2);
                }
                useRun(run);
            }
        });
}

// What is left of a difference when those up to the threshold do not count.
constexpr int32_t core(int32_t difference, int32_t threshold) {
    return difference - std::min(std::max(difference, -threshold), threshold);
}

// A factor in Q8, from -16 to just below 16.
class Gain {
  public:
    explicit Gain(double q8) : q8_(std::clamp(toInt32(q8), -4096, 4095)) {}

    // Groups of eight work in 16 bits, which limits the difference to 64 grey levels.
    int32_t times(int32_t difference, bool isGrouped) const {
        return isGrouped ? toInt16((toInt16(16 * difference) * q8_ + 2048) >> 12)
                         : (difference * q8_ + 128) >> 8;
    }

  private:
    int32_t q8_;
};

}  // namespace KAV_ENGINE
