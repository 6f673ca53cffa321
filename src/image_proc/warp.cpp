#include "image_proc/warp.h"

#include <optional>

#include "concurrent/bands.h"
#include "core/numbers.h"
#include "image_proc/planes.h"
#include "image_proc/warp_region.h"

namespace KAV_ENGINE {

namespace {

using RowWarp = void (*)(const Image* dst, const Image* src, const WarpBlock& block, int32_t y,
                         WarpFlags flags);

constexpr int32_t kBlock = 128;  // the projection is exact at the corners of blocks of this size
constexpr int32_t kBlocksAtOnce = 32;

// Pixels go into the destination as they come, so both sides need the same ones; chroma needs chroma.
bool haveSamePixels(const Image* dst, const Image* src) {
    return pixelBytes(dst->format) == pixelBytes(src->format) &&
           (!isSemiplanar420(dst->format) || isSemiplanar420(src->format));
}

// Fails for points on or behind the camera's plane and for such that lie too far out.
bool project(WarpCorner* out, int32_t column, int32_t row, const double* m) {
    constexpr double kFarthest = 1 << 30;
    const double x = column, y = row;
    const double w = (y * m[7] + x * m[6]) + m[8];
    if (!(w > 1e-16)) return false;
    const double sourceX = ((y * m[1] + x * m[0]) + m[2]) * 32768.0 / w;
    const double sourceY = ((y * m[4] + x * m[3]) + m[5]) * 32768.0 / w;
    if (!(sourceX >= -kFarthest && sourceX <= kFarthest && sourceY >= -kFarthest && sourceY <= kFarthest)) {
        return false;
    }
    *out = {toInt32(sourceX + 0.5), toInt32(sourceY + 0.5)};
    return true;
}

// Leaves `block` empty if a corner cannot be projected: the destination stays as it is there.
void projectBlock(std::optional<WarpBlock>& block, const Image* src, const double* matrix, WarpArea area) {
    WarpQuad quad;
    if (project(&quad.topLeft, area.left, area.top, matrix) &&
        project(&quad.bottomLeft, area.left, area.bottom, matrix) &&
        project(&quad.topRight, area.right, area.top, matrix) &&
        project(&quad.bottomRight, area.right, area.bottom, matrix)) {
        block.emplace(area, quad, src);
    }
}

// Draws blocks that lie side by side. They go down together, because memory is read and written fastest
// along its rows.
void warpBlocks(Image* dst, const Image* src, const double* matrix, WarpArea area, RowWarp warpRow,
                WarpFlags flags) {
    std::optional<WarpBlock> blocks[kBlocksAtOnce];
    for (int32_t left = area.left, i = 0; left < area.right; left += kBlock, ++i) {
        const int32_t right = std::min(left + kBlock, area.right);
        projectBlock(blocks[i], src, matrix, {left, area.top, right, area.bottom});
    }
    for (int32_t y = area.top; y < area.bottom; ++y) {
        for (const std::optional<WarpBlock>& block : blocks)
            if (block) warpRow(dst, src, *block, y, flags);
    }
}

Status warpImage(ImageProc* proc, Image* dst, const Image* src, const double* matrix, WarpFlags flags) {
    const RowWarp warpRow = src->format == kUint8 || isSemiplanar420(src->format) ? warpRow8
                            : src->format == kInt32                               ? warpRowInt32
                            : Image_isUint8888(src->format)                       ? warpRow8888
                                                                                  : nullptr;
    if (!warpRow) return kFailure;
    if (!haveSamePixels(dst, src)) return kInvalidArgument;

    // The blocks of a band start at its first row, so this cut shows in the pixels.
    const Bands quarters = {dst->height, 4, 32};
    return forBands(proc->executor, quarters, [&](Band band) {
        for (int32_t top = band.begin; top < band.end; top += kBlock) {
            for (int32_t left = 0; left < dst->width; left += kBlocksAtOnce * kBlock) {
                const WarpArea area = {left, top, std::min(left + kBlocksAtOnce * kBlock, dst->width),
                                       std::min(top + kBlock, band.end)};
                warpBlocks(dst, src, matrix, area, warpRow, flags);
            }
        }
        return kOk;
    });
}

}  // namespace

Status ImageProc_render(ImageProc* proc, Image* dst, const Image* src, const double* matrix) {
    return warpImage(proc, dst, src, matrix, {.bilinear = true, .fillOutside = true});
}

Status ImageProc_render_wParam(ImageProc* proc, const int32_t* options, Image* dst, const Image* src,
                               const double* matrix) {
    const WarpFlags flags = {.bilinear = options[1] != 0,
                             .bilinearChroma = options[2] != 0,
                             .fillOutside = options[0] != 0,
                             .edgeAsOutside = options[3] != 0};
    return warpImage(proc, dst, src, matrix, flags);
}

Status ImageProc_render_with4Points(ImageProc*, Image* dst, const int32_t* dstX, const int32_t* dstY,
                                    const Image* src, const int32_t* srcX, const int32_t* srcY) {
    const RowWarp warpRow = src->format == kUint8 || isSemiplanar420(src->format) ? warpRow8
                            : src->format == kInt32                               ? warpRowInt32
                            : src->format == kUint16                              ? warpRowUint16
                                                                                  : nullptr;
    if (!warpRow) return kOutOfMemory;  // what callers expect for a format that has no sampler
    const WarpArea area = {dstX[0] >> 15, dstY[0] >> 15, dstX[2] >> 15, dstY[1] >> 15};
    if (area.left >= area.right || area.top >= area.bottom) return kOk;
    if (!haveSamePixels(dst, src) || area.left < 0 || area.top < 0 || area.right > dst->width ||
        area.bottom > dst->height) {
        return kInvalidArgument;
    }
    const WarpQuad quad = {{srcX[0], srcY[0]}, {srcX[1], srcY[1]}, {srcX[2], srcY[2]}, {srcX[3], srcY[3]}};
    const WarpBlock block(area, quad, src);
    for (int32_t y = area.top; y < area.bottom; ++y) {
        warpRow(dst, src, block, y, {.bilinear = true, .bilinearChroma = true, .fillOutside = true});
    }
    return kOk;
}

}  // namespace KAV_ENGINE
