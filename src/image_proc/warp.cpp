/*
 * Traces areas of the destination back to the source and hands their rows to the sampler that
 * suits the source format. Whole-image warps cut the destination into bands for the executor and
 * the bands into blocks, then project the four corners of each block through the matrix; between
 * those corners positions just step evenly. The calls that take corners need no matrix and draw
 * their rectangle as a single block on the calling thread. Both ways settle formats and bounds
 * before they draw, because the row samplers return nothing and cannot report an error.
 */
#include "image_proc/warp.h"

#include <optional>

#include "concurrent/bands.h"
#include "core/numbers.h"
#include "image_proc/planes.h"
#include "image_proc/warp_region.h"

namespace KAV_ENGINE {

namespace {

using RowWarp = void (*)(const Image* dst, const Image* src, const WarpBlock& block, int32_t y,
                         ImageProcRenderParam flags);

constexpr int32_t kBlock = 128;  // the projection is exact at the corners of blocks of this size
// A span of 32 blocks covers 4096 columns; wider images are drawn in several spans.
constexpr int32_t kBlocksAtOnce = 32;

// Null for sources that cannot be warped.
RowWarp rowWarpOf(ImageFormat format) {
    // The result also tells the kinds of source apart: callers compare it with the samplers they
    // refuse or expect.
    if (format == kUint8 || isSemiplanar420(format)) return warpRow8;
    if (Image_isUint8888(format)) return warpRow8888;
    if (format == kInt32) return warpRowInt32;
    return format == kUint16 ? warpRowUint16 : nullptr;
}

// Pixels go into the destination as they come, so both sides need the same ones; chroma needs chroma.
bool canWarp(const Image* dst, const Image* src) {
    return pixelBytes(dst->format) == pixelBytes(src->format) &&
           (!isSemiplanar420(dst->format) || isSemiplanar420(src->format)) && !isUpsideDown(src);
}

bool project(WarpCorner* out, double x, double y, const double* m) {
    // 2^30 in Q15 is 32768 pixels, so what passes the range check fits an int32_t, rounding
    // included.
    constexpr double kFarthest = 1 << 30;
    const double w = (y * m[7] + x * m[6]) + m[8];
    // The negated comparison also rejects NaN, as does the range check below. The divisions need a
    // w above zero.
    if (!(w > 1e-16)) return false;
    // With the identity matrix, x = 128 gives 128 * 32768 = 4194304.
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
    ImageProcRenderQuad quad;
    // Right and bottom ends are exclusive, so neighbours project the same corners: blocks 0 to 128
    // and 128 to 256 both ask for column 128, and their positions meet there without a seam.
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
                ImageProcRenderParam flags) {
    // Entries behind the last block of a narrow span stay empty and are skipped like blocks that
    // failed to project. A span wider than 32 blocks would overrun the array.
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

Status warpImage(ImageProc* proc, Image* dst, const Image* src, const double* matrix,
                 ImageProcRenderParam flags) {
    const RowWarp warpRow = rowWarpOf(src->format);
    // kUint16 has a sampler, but only the rectangle calls use it; here it fails as a format
    // without one does, before the destination is looked at.
    if (!warpRow || warpRow == warpRowUint16) return kFailure;
    if (!canWarp(dst, src)) return kInvalidArgument;

    // The blocks of a band start at its first row, so this cut shows in the pixels.
    const Bands quarters = {dst->height, 4, 32};
    return forBands(proc->executor, quarters, [&](Band band) {
        // A band of rows 0 to 200 would give blocks of rows 0 to 128 and 128 to 200, the shorter
        // ones with their lower corners projected at row 200.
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

// `warpRow` has to be the one for the source.
Status warpRectangle(RowWarp warpRow, Image* dst, const ImageProcRenderQuad& to, const Image* src,
                     const ImageProcRenderQuad& from, ImageProcRenderParam flags) {
    // The shift rounds down to whole pixels: a corner at 49152, which is 1.5, becomes 1. The
    // bottom right corner is not read, since the rectangle is upright.
    const WarpArea area = {to.topLeft.x >> 15, to.topLeft.y >> 15, to.topRight.x >> 15,
                           to.bottomLeft.y >> 15};
    // An empty rectangle succeeds whatever the formats are. Returning here also keeps WarpBlock
    // from dividing by a width or height of 0.
    if (area.left >= area.right || area.top >= area.bottom) return kOk;
    if (warpRow != rowWarpOf(src->format) || !canWarp(dst, src) || area.left < 0 || area.top < 0 ||
        area.right > dst->width || area.bottom > dst->height) {
        return kInvalidArgument;
    }
    // However large the rectangle, positions run evenly between its four corners; it is not split
    // into smaller blocks.
    const WarpBlock block(area, from, src);
    for (int32_t y = area.top; y < area.bottom; ++y) warpRow(dst, src, block, y, flags);
    return kOk;
}

ImageProcRenderQuad quadOf(const int32_t* x, const int32_t* y) {
    return {{x[0], y[0]}, {x[1], y[1]}, {x[2], y[2]}, {x[3], y[3]}};
}

}  // namespace

Status ImageProc_render(ImageProc* proc, Image* dst, const Image* src, const double* matrix) {
    // bilinearChroma stays 0, so plane 0 is interpolated while chroma pairs are copied.
    return warpImage(proc, dst, src, matrix, {.bilinear = true, .fillOutside = true});
}

Status ImageProc_render_wParam(ImageProc* proc, const int32_t* options, Image* dst, const Image* src,
                               const double* matrix) {
    // The options have an order of their own, with the fill flag first. Four values are read.
    const ImageProcRenderParam flags = {.bilinear = options[1],
                                        .bilinearChroma = options[2],
                                        .fillOutside = options[0],
                                        .edgeAsOutside = options[3]};
    return warpImage(proc, dst, src, matrix, flags);
}

Status ImageProc_render_with4Points(ImageProc*, Image* dst, const int32_t* dstX, const int32_t* dstY,
                                    const Image* src, const int32_t* srcX, const int32_t* srcY) {
    // Unlike the matrix calls, this one takes kUint16 and refuses 32-bit RGB.
    const RowWarp warpRow = rowWarpOf(src->format);
    if (!warpRow || warpRow == warpRow8888) return kOutOfMemory;  // what callers expect for such formats
    return warpRectangle(warpRow, dst, quadOf(dstX, dstY), src, quadOf(srcX, srcY),
                         {.bilinear = true, .bilinearChroma = true, .fillOutside = true});
}

Status ImageProc_renderBlockUint8(Image* dst, const ImageProcRenderQuad* dstQuad, const Image* src,
                                  const ImageProcRenderQuad* srcQuad, const ImageProcRenderParam* flags) {
    // The sampler is fixed here, so a source of another kind gives kInvalidArgument unless the
    // rectangle is empty.
    return warpRectangle(warpRow8, dst, *dstQuad, src, *srcQuad, *flags);
}

Status ImageProc_renderBlockUint8888(Image* dst, const ImageProcRenderQuad* dstQuad, const Image* src,
                                     const ImageProcRenderQuad* srcQuad, const ImageProcRenderParam* flags) {
    return warpRectangle(warpRow8888, dst, *dstQuad, src, *srcQuad, *flags);
}

Status ImageProc_renderBlockInt32(Image* dst, const ImageProcRenderQuad* dstQuad, const Image* src,
                                  const ImageProcRenderQuad* srcQuad, const ImageProcRenderParam* flags) {
    return warpRectangle(warpRowInt32, dst, *dstQuad, src, *srcQuad, *flags);
}

Status ImageProc_renderBlockUint16(Image* dst, const ImageProcRenderQuad* dstQuad, const Image* src,
                                   const ImageProcRenderQuad* srcQuad, const ImageProcRenderParam* flags) {
    return warpRectangle(warpRowUint16, dst, *dstQuad, src, *srcQuad, *flags);
}

Status ImageProc_projectPointQ15(WarpCorner* out, const WarpCorner* in, const double* matrix) {
    // The coordinates are passed by value and the result is written last, so `out` and `in` may be
    // the same point.
    return project(out, in->x / 32768.0, in->y / 32768.0, matrix) ? kOk : kFailure;
}

}  // namespace KAV_ENGINE
