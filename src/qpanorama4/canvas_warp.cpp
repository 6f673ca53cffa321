#include "qpanorama4/canvas_warp.h"

#include "concurrent/pel_kernel.h"
#include "image/image.h"
#include "image_proc/planes.h"
#include "image_proc/row_pair_warp.h"
#include "motion/motion_matrix.h"

namespace KAV_ENGINE {
namespace {

constexpr WarpRules kRules{.chunk = 64,
                           .leastStep = 0,
                           .lumaStepLimit = 7 * 32768 / 4,
                           .chromaStepLimit = 2 * 32768,
                           .groupMargin = 16};

struct RowPairWriter {
    uint8_t* lumaRows[2];
    uint8_t* chromaRow;

    void luma(int32_t row, int32_t x, uint8_t value) const { lumaRows[row][x] = value; }
    void lumaGroup(int32_t row, int32_t x, const uint8_t* values) const {
        std::memcpy(lumaRows[row] + x, values, 8);
    }
    void chromaGroup(int32_t x, const uint8_t* values) const { std::memcpy(chromaRow + x, values, 8); }
    void noLuma(int32_t row, int32_t x) const { lumaRows[row][x] = 0; }
    void chroma(int32_t x, uint8_t first, uint8_t second) const {
        chromaRow[x] = first;
        chromaRow[x + 1] = second;
    }
    void noChroma(int32_t x) const { chroma(x, 128, 128); }
};

}  // namespace

Status QPanorama4ImageFunc_render(Pel* pel, Heap2*, Image* dst, const Image* src, const Mvec8Real* m) {
    const bool hasChroma = dst->format != kUint8;
    if (hasChroma && !isSemiplanar420(dst->format)) return kUnsupported;
    Image pairs = {};
    if (hasChroma) {
        const Status status = Image_initSubImageUV(&pairs, src, 0, 0, src->width, src->height);
        if (status != kOk) return status;
    }
    const WarpSource luma{src->plane0, src->pitch0, src->width, src->height};
    const WarpSource chroma{pairs.plane0, pairs.pitch0, pairs.width, pairs.height};
    return forItems(pel, (dst->height + 1) / 2, [&](int32_t item) {
        const int32_t y = 2 * item, rows = std::min(2, dst->height - y);
        const RowPairWriter writer{{rowOf(dst, y), rowOf(dst, y) + (rows - 1) * dst->pitch0},
                                   hasChroma ? rowOf(dst, item, 1) : nullptr};
        RowPairWarp<kRules, const RowPairWriter>(writer, luma, chroma, m->m).run(y, dst->width, rows);
        return kOk;
    });
}

}  // namespace KAV_ENGINE
