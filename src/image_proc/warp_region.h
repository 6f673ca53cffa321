// The geometry of a warped block: where in the source each of its rows lies, and which of the row's columns
// can be interpolated, only be copied, or lie outside.
#pragma once

#include <algorithm>
#include <cstdint>

#include "core/engine.h"
#include "image/image.h"

namespace KAV_ENGINE {

// Q15 pixels.
struct WarpCorner {
    int32_t x, y;
};

struct WarpQuad {
    WarpCorner topLeft, bottomLeft, topRight, bottomRight;
};

// Columns and rows of the destination, the ends exclusive.
struct WarpBlock {
    int32_t left, top, right, bottom;
};

struct WarpFlags {
    bool bilinear = false, bilinearChroma = false;
    bool fillOutside = false;    // with 0, chroma with 128; else such pixels stay as they are
    bool edgeAsOutside = false;  // 8-bit plane 0 only
};

// The samplers, for sources of 8-bit planes (with the chroma of semi-planar images), of 32-bit RGB, and of
// kInt32 and kUint16 samples. The block lies inside the destination.
void warpBlock8(const Image* dst, const WarpBlock& block, const Image* src, const WarpQuad& quad,
                WarpFlags flags);
void warpBlock8888(const Image* dst, const WarpBlock& block, const Image* src, const WarpQuad& quad,
                   WarpFlags flags);
void warpBlockInt32(const Image* dst, const WarpBlock& block, const Image* src, const WarpQuad& quad,
                    WarpFlags flags);
void warpBlockUint16(const Image* dst, const WarpBlock& block, const Image* src, const WarpQuad& quad,
                     WarpFlags flags);

// Source positions (Q15) along a destination row: the first column's, the steps, and the position behind the
// last column.
struct WarpRow {
    int64_t x, y, dx, dy, endX, endY;

    // Moves the start by `columns`.
    WarpRow from(int64_t columns) const { return {x + columns * dx, y + columns * dy, dx, dy, endX, endY}; }
};

// Steps down the left and right edges of a block.
class WarpRows {
  public:
    WarpRows(const WarpBlock& block, const WarpQuad& quad)
        : quad_(quad), columns_(block.right - block.left), rows_(block.bottom - block.top) {}

    WarpRow operator[](int32_t row) const {
        const auto along = [&](int32_t top, int32_t bottom) {
            return top + row * ((int64_t{bottom} - top) / rows_);
        };
        const int64_t x = along(quad_.topLeft.x, quad_.bottomLeft.x);
        const int64_t y = along(quad_.topLeft.y, quad_.bottomLeft.y);
        const int64_t endX = along(quad_.topRight.x, quad_.bottomRight.x);
        const int64_t endY = along(quad_.topRight.y, quad_.bottomRight.y);
        return {x, y, (endX - x) / columns_, (endY - y) / columns_, endX, endY};
    }

  private:
    const WarpQuad quad_;
    const int32_t columns_, rows_;
};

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
inline WarpRegions findRegions(const WarpRow& row, const WarpLimits& limits, int32_t left, int32_t right) {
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

// Every position of such a block can be interpolated, and no row needs its regions.
inline bool liesWellInside(const WarpQuad& quad, const Image* src) {
    const auto isInside = [&](WarpCorner corner) {
        return corner.x >= 32768 && corner.x <= (int64_t{src->width} - 3) * 32768 && corner.y >= 32768 &&
               corner.y <= (int64_t{src->height} - 3) * 32768;
    };
    return isInside(quad.topLeft) && isInside(quad.bottomLeft) && isInside(quad.topRight) &&
           isInside(quad.bottomRight);
}

}  // namespace KAV_ENGINE
