// One call of the expander, as its members get it, and the walk over the source that they share.
#pragma once

#include <algorithm>
#include <cstdint>

#include "jpeg/scale/common.h"

namespace KAV_ENGINE {

struct ExpandJob {
    Image* destination;
    const Image* source;
    int32_t rect[4];              // clipped, in the picture before it is turned
    int32_t scaleX, scaleY;       // along the source's axes
    int32_t lastColumn, lastRow;  // of the source that may be sampled
    int32_t rotation;
    int32_t ditherLevel;
    uint32_t* ditherState;
    int64_t x0, y0;
};

// A position between two source columns or rows.
struct SourcePoint {
    int32_t index;
    int32_t fraction;  // Q15
};

// Q15 positions along one axis; the step between neighbours is rounded down once.
class SourceWalk {
  public:
    SourceWalk(int32_t start, int32_t scale) : position_(start), step_((1 << 30) / scale) {}

    SourcePoint point() const {
        return {static_cast<int32_t>(position_ >> 15), static_cast<int32_t>(position_ & 0x7FFF)};
    }
    void next() { position_ += step_; }

  private:
    uint32_t position_;
    uint32_t step_;
};

// Q22 weights of the upper left, upper right, lower left and lower right neighbour.
struct Weights {
    int32_t weight[4];

    // Some formats take the last weight as what is left of 1, the others as a product of its own.
    Weights(int32_t fx, int32_t fy, bool lastIsRest)
        : weight{(32768 - fx) * (32768 - fy) >> 8, fx * (32768 - fy) >> 8, (32768 - fx) * fy >> 8,
                 fx * fy >> 8} {
        if (lastIsRest) weight[3] = (1 << 22) - weight[0] - weight[1] - weight[2];
    }
    uint32_t sum(int32_t a, int32_t b, int32_t c, int32_t d) const {
        return weight[0] * a + weight[1] * b + weight[2] * c + weight[3] * d + (1 << 21);
    }
};

// The Q15 source position of a destination column or row, counted from the origin; never negative.
int32_t sourceStart(int64_t origin, int32_t pixel, int32_t scale);

// The member for the formats that share chroma between pixels.
template <bool bilinear>
Status expandYuv(const ExpandJob& job);

}  // namespace KAV_ENGINE
