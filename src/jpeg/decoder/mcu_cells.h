// An MCU as the output converters see it: planes of samples over a grid of cells, one block of the picture
// each.
#pragma once

#include <algorithm>
#include <cstdint>

#include "jpeg/decoder/output.h"

namespace KAV_ENGINE {

struct Mcu {
    uint8_t* const* blocks[3];
    int32_t h[3], v[3];
    int32_t blockShift;  // a block has 1 << blockShift rows and columns
    int32_t cellsX, cellsY;

    Mcu(uint8_t* const luma[4], uint8_t* const cb[4], uint8_t* const cr[4], int32_t h0, int32_t v0,
        int32_t h1, int32_t v1, int32_t h2, int32_t v2, int32_t scale)
        : blocks{luma, cb, cr},
          h{h0, h1, h2},
          v{v0, v1, v2},
          blockShift(3 - scale),
          cellsX(std::max({h0, h1, h2})),
          cellsY(std::max({v0, v1, v2})) {}

    // The sample of a component that covers a pixel of the MCU: smaller planes are enlarged by repetition.
    uint8_t sample(int32_t component, int32_t x, int32_t y) const {
        x >>= log2(cellsX) - log2(h[component]);
        y >>= log2(cellsY) - log2(v[component]);
        const int32_t block = (y >> blockShift) * h[component] + (x >> blockShift);
        const int32_t mask = (1 << blockShift) - 1;
        return blocks[component][block][(y & mask) * 8 + (x & mask)];
    }

  private:
    static constexpr int32_t log2(int32_t factor) { return factor >> 1; }  // of 0, 1, 2 and 4
};

// A cell's place in the MCU and in the image, and the part of it that is to be written.
struct McuCell {
    int32_t column, row;
    int32_t x, y;
    JpegDecRect window;
};

// Visits the cells that reach into the rectangle and the image, in raster order.
template <class Visit>
void forCells(const Mcu& mcu, const JpegDecRect& rect, int32_t width, int32_t height, Visit visit) {
    const int32_t size = 1 << mcu.blockShift;
    for (int32_t row = 0; row < mcu.cellsY; ++row) {
        for (int32_t column = 0; column < mcu.cellsX; ++column) {
            const int32_t x = rect.x0 + column * size;
            const int32_t y = rect.y0 + row * size;
            const JpegDecRect window = {std::max(x, 0), std::max(y, 0), std::min({x + size, rect.x1, width}),
                                        std::min({y + size, rect.y1, height})};
            if (window.x0 < window.x1 && window.y0 < window.y1) visit(McuCell{column, row, x, y, window});
        }
    }
}

}  // namespace KAV_ENGINE
