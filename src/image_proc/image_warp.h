// Warping whole images by a homography, with RowPairWarp.
#pragma once

#include "concurrent/bands.h"
#include "image/image.h"
#include "image_proc/planes.h"
#include "image_proc/row_pair_warp.h"

namespace KAV_ENGINE {

// The planes that a destination of this format takes from `src`. Takes `UINT8` and 4:2:0 semi-planar images;
// without chroma, that plane is null.
struct WarpPlanes {
    WarpSource luma, chroma;

    Status init(const Image* src, ImageFormat format) {
        luma = {src->plane0, src->pitch0, src->width, src->height};
        chroma = {};
        if (isUpsideDown(src)) return kInvalidArgument;
        if (format == kUint8) return kOk;
        if (!isSemiplanar420(format)) return kUnsupported;
        Image pairs = {};
        const Status status = Image_initSubImageUV(&pairs, src, 0, 0, src->width, src->height);
        chroma = {pairs.plane0, pairs.pitch0, pairs.width, pairs.height};
        return status;
    }
};

// Writes over a pair of rows; what lies outside the source becomes luma 0 and chroma 128.
struct RowPairWriter {
    uint8_t* lumaRows[2];
    uint8_t* chromaRow;

    void luma(int32_t row, int32_t x, uint8_t value) const { lumaRows[row][x] = value; }
    [[gnu::always_inline]] void lumaGroups(int32_t row, int32_t x, Words values) const {
        storeBytes(lumaRows[row] + x, values);
    }
    [[gnu::always_inline]] void chromaGroups(int32_t x, Words values) const {
        storeBytes(chromaRow + x, values);
    }
    void chromaGroup(int32_t x, const uint8_t* values) const { std::memcpy(chromaRow + x, values, 8); }
    void noLuma(int32_t row, int32_t x) const { lumaRows[row][x] = 0; }
    void chroma(int32_t x, uint8_t first, uint8_t second) const {
        chromaRow[x] = first;
        chromaRow[x + 1] = second;
    }
    void noChroma(int32_t x) const { chroma(x, 128, 128); }
};

// `matrix` maps destination to source pixels, row-major. `workers` is an executor or a Pel.
template <WarpRules kRules, class Workers>
Status warpImage(Workers* workers, Image* dst, const Image* src, const double* matrix) {
    WarpPlanes source;
    const Status status = source.init(src, dst->format);
    if (status != kOk) return status;
    return forBands(workers, (dst->height + 1) / 2, [&](Band band) {
        for (int32_t pair = band.begin; pair < band.end; ++pair) {
            const int32_t y = 2 * pair, rows = std::min(2, dst->height - y);
            const RowPairWriter writer{{rowOf(dst, y), rowOf(dst, y + rows - 1)},
                                       source.chroma.plane ? rowOf(dst, pair, 1) : nullptr};
            RowPairWarp<kRules, const RowPairWriter>(writer, source.luma, source.chroma, matrix)
                .run(y, dst->width, rows);
        }
        return kOk;
    });
}

}  // namespace KAV_ENGINE
