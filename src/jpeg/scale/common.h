// What the expander and the reducer share: the picture's own directions, turned into those of the
// destination.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "image/image.h"

namespace KAV_ENGINE {

// Where the pixels of the picture go in a destination of this size: rotation 1 is a quarter turn
// anticlockwise, 3 a quarter turn clockwise.
struct Turn {
    int32_t originX, originY;
    int32_t columnX, columnY;  // the way to the picture's next column
    int32_t rowX, rowY;        // and to its next row

    Turn(int32_t rotation, int32_t width, int32_t height) {
        const Turn turns[4] = {{0, 0, 1, 0, 0, 1},
                               {0, height - 1, 0, -1, 1, 0},
                               {width - 1, height - 1, -1, 0, 0, -1},
                               {width - 1, 0, 0, 1, -1, 0}};
        *this = turns[rotation];
    }

    int32_t x(int32_t column, int32_t row) const { return originX + column * columnX + row * rowX; }
    int32_t y(int32_t column, int32_t row) const { return originY + column * columnY + row * rowY; }

    uint8_t* pixel(const Image* image, int32_t bytes, int32_t column, int32_t row) const {
        return rowOf(image, y(column, row)) + x(column, row) * bytes;
    }
    // From a pixel to that of the picture's next column.
    ptrdiff_t step(const Image* image, int32_t bytes) const {
        return columnX * bytes + ptrdiff_t{columnY} * image->pitch0;
    }

  private:
    Turn(int32_t ox, int32_t oy, int32_t cx, int32_t cy, int32_t rx, int32_t ry)
        : originX(ox), originY(oy), columnX(cx), columnY(cy), rowX(rx), rowY(ry) {}
};

// The reduction by 2^shift that the decoder does itself for a Q15 scale, and what rounds a size so reduced.
struct DecodeLevel {
    int32_t shift;
    int32_t rounding;
    constexpr int32_t reduce(int32_t size) const { return std::max((size + rounding) >> shift, 1); }
};
constexpr DecodeLevel decodeLevel(int32_t scale) {
    return scale <= 4096    ? DecodeLevel{3, 4}
           : scale <= 8192  ? DecodeLevel{2, 2}
           : scale <= 16384 ? DecodeLevel{1, 1}
                            : DecodeLevel{0, 0};
}

// A Q15 position in whole pixels.
constexpr int64_t ceilPixel(int64_t position) {
    return (position + 32767) >> 15;
}

constexpr bool isQuarterTurn(int32_t rotation) {
    return rotation & 1;
}

// The smallest rectangles are two pixels along the destination's rows in modes 1 and 3, and along its columns
// in modes 2 and 4. `width` and `height` are the destination's.
inline void widenRect(int32_t rect[4], int32_t width, int32_t height, int32_t rotation, int32_t mode) {
    if (isQuarterTurn(rotation)) std::swap(width, height);
    const bool alongRows = mode == 1 || mode == 3;
    const bool alongColumns = mode == 2 || mode == 4;
    const int32_t minWidth = (isQuarterTurn(rotation) ? alongColumns : alongRows) ? 2 : 1;
    const int32_t minHeight = (isQuarterTurn(rotation) ? alongRows : alongColumns) ? 2 : 1;
    if (rect[kRight] - rect[kLeft] < minWidth) rect[kRight] = std::min(width, rect[kLeft] + minWidth);
    if (rect[kBottom] - rect[kTop] < minHeight) rect[kBottom] = std::min(height, rect[kTop] + minHeight);
}

}  // namespace KAV_ENGINE
