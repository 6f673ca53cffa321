// How the canvas functions walk through a source quadrilateral: the path that each destination row takes.
#pragma once

#include <algorithm>

#include "core/numbers.h"
#include "qpanorama4/canvas_quads.h"
#include "qpanorama4/line_path.h"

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

    int32_t start(int32_t row) const { return row == 0 ? start_ : advance(start_, pairStep_ >> 1); }
    int32_t step(int32_t row) const { return step_[row]; }

    void next() {
        start_ = advance(start_, pairStep_);
        for (int32_t& step : step_) step = advance(step, stepGrowth_);
    }

  private:
    int32_t start_, pairStep_, step_[2], stepGrowth_;
};

class RowPairPath {
  public:
    RowPairPath(const int32_t* xs, const int32_t* ys, int32_t width, int32_t height)
        : x_(xs, width, height), y_(ys, width, height) {}

    LinePath luma(int32_t row) const { return {x_.start(row), y_.start(row), x_.step(row), y_.step(row)}; }

    void next() {
        x_.next();
        y_.next();
    }

  private:
    RowPairAxis x_, y_;
};

// The chroma line that belongs to a luma line, in pairs: half the position, the same step for each pair.
constexpr LinePath chromaPath(const LinePath& luma) {
    return {luma.x >> 1, luma.y >> 1, luma.dx, luma.dy};
}

}  // namespace KAV_ENGINE
