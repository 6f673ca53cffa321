// Warps that are worked out at the corners of cells only: within a cell the source position runs evenly.
#pragma once

#include <algorithm>

#include "concurrent/pel_kernel.h"
#include "core/numbers.h"
#include "image/image.h"
#include "image_proc/warp.h"
#include "qpanorama4/canvas/quads.h"

namespace KAV_ENGINE {

// The two ways to draw a cell. Each has its own unit for positions and its own order of the four corners: the
// bits of a corner's index say whether it lies right and whether it lies at the bottom.

// Chroma is that of the nearest pixel; what the source does not reach stays as it was.
struct KeepOutside {
    static constexpr double kUnit = 4096.0;
    static constexpr int32_t kIsRight = 1, kIsBottom = 2;

    static Status draw(Image* dst, const int32_t* toX, const int32_t* toY, const Image* src,
                       const int32_t* fromX, const int32_t* fromY) {
        return QPanorama4ImageFunc_renderPartial(dst, toX, toY, src, fromX, fromY);
    }
};

// Everything is bilinear; what the source does not reach becomes empty.
struct ClearOutside {
    static constexpr double kUnit = 32768.0;
    static constexpr int32_t kIsRight = 2, kIsBottom = 1;

    static Status draw(Image* dst, const int32_t* toX, const int32_t* toY, const Image* src,
                       const int32_t* fromX, const int32_t* fromY) {
        ImageProc proc = {dst->heap, nullptr};
        return ImageProc_render_with4Points(&proc, dst, toX, toY, src, fromX, fromY);
    }
};

// Fills a rectangle of `dst`. mapPoint(x, y) gives the CanvasPoint of `src` that belongs to a corner.
template <class Outside, class MapPoint>
Status warpCell(Image* dst, const Image* src, const int32_t* rect, const MapPoint& mapPoint) {
    int32_t toX[4], toY[4], fromX[4], fromY[4];
    for (int32_t corner = 0; corner < 4; ++corner) {
        const int32_t x = rect[corner & Outside::kIsRight ? kRight : kLeft];
        const int32_t y = rect[corner & Outside::kIsBottom ? kBottom : kTop];
        const CanvasPoint from = mapPoint(x, y);
        toX[corner] = toInt32(x * Outside::kUnit);
        toY[corner] = toInt32(y * Outside::kUnit);
        fromX[corner] = toInt32(from.x * Outside::kUnit);
        fromY[corner] = toInt32(from.y * Outside::kUnit);
    }
    return Outside::draw(dst, toX, toY, src, fromX, fromY);
}

struct CellSize {
    int32_t width, height;
};

// The same in cells from the top left corner on; the last ones end with the rectangle.
template <class Outside, class MapPoint>
Status warpCells(Pel* pel, Image* dst, const Image* src, const int32_t* rect, CellSize cell,
                 const MapPoint& mapPoint) {
    const int32_t rows = (rect[kBottom] - rect[kTop] + cell.height - 1) / cell.height;
    return forItems(pel, rows, [&](int32_t row) {
        const int32_t top = rect[kTop] + row * cell.height;
        const int32_t bottom = std::min(top + cell.height, rect[kBottom]);
        Status status = kOk;
        for (int32_t left = rect[kLeft]; left < rect[kRight]; left += cell.width) {
            const int32_t part[] = {left, top, std::min(left + cell.width, rect[kRight]), bottom};
            status |= warpCell<Outside>(dst, src, part, mapPoint);
        }
        return status;
    });
}

}  // namespace KAV_ENGINE
