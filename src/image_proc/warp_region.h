// The geometry of a warped block: where in the source each of its rows lies, and which of the row's columns
// can be interpolated, only be copied, or lie outside.
#pragma once

#include <algorithm>
#include <cstdint>

#include "core/numbers.h"
#include "image_proc/warp.h"

namespace KAV_ENGINE {

// Source positions (Q15) along a destination row: the first column's, the steps, and the position behind the
// last column.
struct WarpRow {
    int64_t x, y, dx, dy, endX, endY;

    // Moves the start by `columns`.
    WarpRow from(int64_t columns) const { return {x + columns * dx, y + columns * dy, dx, dy, endX, endY}; }
};

// Columns and rows of the destination, the ends exclusive.
struct WarpArea {
    int32_t left, top, right, bottom;
};

// An area of the destination and the source's quadrilateral that fills it: positions step evenly down its
// left and right edges and from one to the other.
class WarpBlock {
  public:
    const int32_t left, top, right;
    const bool liesWellInside;  // every position can be interpolated, and no row needs its regions

    WarpBlock(WarpArea area, const ImageProcRenderQuad& quad, const Image* src)
        : left(area.left),
          top(area.top),
          right(area.right),
          liesWellInside(isWellInside(quad.topLeft, src) && isWellInside(quad.bottomLeft, src) &&
                         isWellInside(quad.topRight, src) && isWellInside(quad.bottomRight, src)),
          start_(quad.topLeft),
          end_(quad.topRight),
          startX_(step(quad.topLeft.x, quad.bottomLeft.x, area.bottom - top)),
          startY_(step(quad.topLeft.y, quad.bottomLeft.y, area.bottom - top)),
          endX_(step(quad.topRight.x, quad.bottomRight.x, area.bottom - top)),
          endY_(step(quad.topRight.y, quad.bottomRight.y, area.bottom - top)) {}

    WarpRow row(int32_t y) const {
        const int32_t down = y - top, columns = right - left;
        const int64_t x0 = start_.x + down * startX_, y0 = start_.y + down * startY_;
        const int64_t x1 = end_.x + down * endX_, y1 = end_.y + down * endY_;
        return {x0, y0, step(x0, x1, columns), step(y0, y1, columns), x1, y1};
    }

  private:
    static int64_t step(int64_t from, int64_t to, int32_t count) { return quotient(to - from, count); }
    static bool isWellInside(WarpCorner corner, const Image* src) {
        return corner.x >= 32768 && corner.x <= (int64_t{src->width} - 3) * 32768 && corner.y >= 32768 &&
               corner.y <= (int64_t{src->height} - 3) * 32768;
    }

    const WarpCorner start_, end_;
    const int64_t startX_, startY_, endX_, endY_;  // steps from row to row
};

// Draw row `y` of a block that lies inside the destination, from sources of 8-bit planes (with the chroma of
// semi-planar images), of 32-bit RGB, and of kInt32 and kUint16 samples. Rows that the source crosses from
// right to left stay as they are.
void warpRow8(const Image* dst, const Image* src, const WarpBlock& block, int32_t y,
              ImageProcRenderParam flags);
void warpRow8888(const Image* dst, const Image* src, const WarpBlock& block, int32_t y,
                 ImageProcRenderParam flags);
void warpRowInt32(const Image* dst, const Image* src, const WarpBlock& block, int32_t y,
                  ImageProcRenderParam flags);
void warpRowUint16(const Image* dst, const Image* src, const WarpBlock& block, int32_t y,
                   ImageProcRenderParam flags);

// How far into the source positions may go, in pixels.
struct WarpLimits {
    int32_t insideX, insideY;
    int32_t linearX, linearY;  // interpolation also needs 1 pixel of distance from the left and the top
    int32_t levelY;            // the limit instead of linearY in rows that lie level in the source
};

inline WarpLimits lumaLimits(const Image* src) {
    return {src->width, src->height, src->width - 1, src->height - 1, src->height - 8};
}
// Chroma is also judged by the luma position.
inline WarpLimits chromaLimits(const Image* src) {
    return {src->width - 2, src->height - 2, src->width - 3, src->height - 3, src->height - 10};
}

// Columns from `begin` to `end` lie inside the source; those from linearBegin to linearEnd can be
// interpolated.
struct WarpRegions {
    int32_t begin, linearBegin, linearEnd, end;
};

// Starts are exact. An end that the row runs into comes one column early.
inline WarpRegions findRegions(const WarpRow& row, const WarpLimits& limits, const WarpBlock& block) {
    const int32_t left = block.left, right = block.right;
    if (block.liesWellInside) return {left, left, right, right};
    constexpr int64_t kOne = 32768;
    const WarpRegions outside = {right, right, right, right};
    const int64_t insideX = limits.insideX * kOne, insideY = limits.insideY * kOne;
    const int64_t linearX = limits.linearX * kOne, linearY = limits.linearY * kOne;
    const auto columnsTo = [](int64_t distance, int64_t step) { return (distance + step - 1) / step; };

    // Counted in columns from `left`.
    int64_t begin = 0, linearBegin = 0, end = right - left, linearEnd = end;
    if (row.x < 0) begin = columnsTo(-row.x, row.dx);
    if (row.x < kOne) linearBegin = columnsTo(kOne - row.x, row.dx);
    if (insideX < row.endX) end = (insideX - row.x - 1) / row.dx;
    if (linearX < row.endX) linearEnd = (linearX - row.x - 1) / row.dx;

    bool isLinear = true;
    if (row.dy == 0) {
        if (row.y < 0 || row.y >= insideY) return outside;
        isLinear = row.y >= kOne && row.y < limits.levelY * kOne;
    } else if (row.dy > 0) {
        if (row.y >= insideY || row.endY < 0) return outside;
        if (row.y < 0) begin = std::max(begin, columnsTo(-row.y, row.dy));
        if (row.y < kOne) linearBegin = std::max(linearBegin, columnsTo(kOne - row.y, row.dy));
        if (insideY < row.endY) end = std::min(end, (insideY - row.y - 1) / row.dy);
        if (linearY < row.endY) linearEnd = std::min(linearEnd, (linearY - row.y - 1) / row.dy);
    } else {
        const int64_t up = -row.dy;
        if (row.endY >= insideY || row.y < 0) return outside;
        if (row.y >= insideY) begin = std::max(begin, columnsTo(row.y - insideY + 1, up));
        if (row.y >= linearY) linearBegin = std::max(linearBegin, columnsTo(row.y - linearY + 1, up));
        if (row.endY < 0) end = std::min(end, row.y / up);
        if (row.endY < kOne) linearEnd = std::min(linearEnd, (row.y - kOne) / up);
    }
    if (end <= begin) return outside;
    if (!isLinear || linearBegin >= linearEnd) linearBegin = linearEnd = begin;
    const auto column = [&](int64_t count) {
        return static_cast<int32_t>(std::clamp<int64_t>(left + count, left, right));
    };
    return {column(begin), column(linearBegin), column(linearEnd), column(end)};
}

}  // namespace KAV_ENGINE
