// How the canvas functions walk through a source quadrilateral: the path that each destination row takes.
#pragma once

#include "core/numbers.h"
#include "image_proc/line_path.h"
#include "qpanorama4/canvas/quads.h"

namespace KAV_ENGINE {

struct Rectangle {
    int32_t left, top, width, height;

    bool empty() const { return width <= 0 || height <= 0; }
};

inline Rectangle rectangleOf(const int32_t* dstX, const int32_t* dstY) {
    return {dstX[kTopLeft] >> 12, dstY[kTopLeft] >> 12, advance(dstX[kTopRight], dstX[kTopLeft], -1) >> 12,
            advance(dstY[kBottomLeft], dstY[kTopLeft], -1) >> 12};
}

struct Position {
    int32_t x, y;
};

// A point on one side of the quadrilateral, level with a row of the rectangle; `top` is the side's upper
// corner.
inline Position sidePosition(const Rectangle& to, const int32_t* srcX, const int32_t* srcY, Corner top,
                             int32_t row) {
    const auto between = [&](const int32_t* corners) {
        const int64_t sum =
            int64_t{corners[top + kBottomLeft]} * row + int64_t{corners[top]} * (to.height - row);
        return static_cast<int32_t>(quotient(sum, to.height));
    };
    return {between(srcX), between(srcY)};
}

// The path of one row in Q12, worked out from the corners for each row anew.
inline LinePath exactRowPath(const Rectangle& to, const int32_t* srcX, const int32_t* srcY, int32_t row) {
    const Position start = sidePosition(to, srcX, srcY, kTopLeft, row);
    const Position end = sidePosition(to, srcX, srcY, kTopRight, row);
    return {start.x, start.y, advance(end.x, start.x, -1) / to.width, advance(end.y, start.y, -1) / to.width};
}

// One coordinate of the paths of two rows at a time, in Q15. All divisions are done at the start.
class RowPairAxis {
  public:
    RowPairAxis(const int32_t* corners, int32_t width, int32_t height) {
        const auto difference = [](int32_t to, int32_t from) { return advance(to, from, -1); };
        const int32_t topLeft = advance(0, corners[kTopLeft], 8);
        const int32_t topRight = advance(0, corners[kTopRight], 8);
        const int32_t right = advance(0, difference(corners[kBottomRight], corners[kTopRight]), 16) / height;
        pairStep_ = advance(0, difference(corners[kBottomLeft], corners[kTopLeft]), 16) / height;
        stepGrowth_ = difference(right, pairStep_) / width;
        start_ = topLeft;
        step_[0] = difference(topRight, topLeft) / width;
        step_[1] = difference(advance(topRight, right >> 1), advance(topLeft, pairStep_ >> 1)) / width;
    }

    int32_t start(int32_t pair, int32_t row) const {
        return advance(row == 0 ? start_ : advance(start_, pairStep_ >> 1), pairStep_, pair);
    }
    int32_t step(int32_t pair, int32_t row) const { return advance(step_[row], stepGrowth_, pair); }

    RowPairAxis from(int32_t pair) const {
        RowPairAxis rest = *this;
        rest.start_ = start(pair, 0);
        for (int32_t row = 0; row < 2; ++row) rest.step_[row] = step(pair, row);
        return rest;
    }

  private:
    int32_t start_, pairStep_, step_[2], stepGrowth_;
};

class RowPairPath {
  public:
    RowPairPath(const int32_t* xs, const int32_t* ys, int32_t width, int32_t height)
        : x_(xs, width, height), y_(ys, width, height), lastPair_((height - 1) / 2) {}

    // Row 0 or 1 of a pair.
    LinePath luma(int32_t pair, int32_t row) const {
        return {x_.start(pair, row), y_.start(pair, row), x_.step(pair, row), y_.step(pair, row)};
    }

    RowPairPath from(int32_t pair) const {
        RowPairPath rest = *this;
        rest.x_ = x_.from(pair);
        rest.y_ = y_.from(pair);
        rest.lastPair_ -= pair;
        return rest;
    }

    // Whether something is true of all luma lines. They change evenly, so the outermost ones decide.
    template <class IsTrue>
    bool isTrueForAll(const IsTrue& isTrue) const {
        return isTrue(luma(0, 0)) && isTrue(luma(0, 1)) && isTrue(luma(lastPair_, 0)) &&
               isTrue(luma(lastPair_, 1));
    }

  private:
    RowPairAxis x_, y_;
    int32_t lastPair_;
};

// The chroma line that belongs to a luma line, in pairs: half the position, the same step for each pair.
constexpr LinePath chromaPath(const LinePath& luma) {
    return {luma.x >> 1, luma.y >> 1, luma.dx, luma.dy};
}

}  // namespace KAV_ENGINE
