#include "qpanorama4/canvas/planes.h"

#include <cstring>

#include "concurrent/bands.h"
#include "image/image.h"
#include "image_proc/colour_difference.h"
#include "image_proc/planes.h"
#include "image_proc/resample.h"

namespace KAV_ENGINE {
namespace {

// Calls body(to, from, count) for each row that both images have, with the number of pixels that both rows
// have.
template <class Body>
Status forCommonRows(Pel* pel, Image* dst, const Image* src, const Body& body) {
    const int32_t width = std::max(std::min(dst->width, src->width), 0);
    return forBands(pel, std::min(dst->height, src->height), [&](Band band) {
        for (int32_t y = band.begin; y < band.end; ++y) body(rowOf(dst, y), rowOf(src, y), width);
        return kOk;
    });
}

// One row of the bilinear resizing in one pass: 7-bit weights between the source's first and last column.
void resizeRow(uint8_t* row, const uint8_t* upper, const uint8_t* lower, int32_t weight,
               const Stretch& stretch) {
    const int32_t fy = weight >> 8, last = stretch.from - 1;
    int32_t position = stretch.offset + stretch.left * stretch.step;
    std::fill(row, row + stretch.left, static_cast<uint8_t>(mixQ15(upper[0], lower[0], weight)));
    for (int32_t x = stretch.left; x < stretch.right; ++x, position += stretch.step) {
        const int32_t i = position >> 15, fx = (position >> 8) & 127;
        const int32_t above = upper[i] * (128 - fx) + upper[i + 1] * fx;
        const int32_t below = lower[i] * (128 - fx) + lower[i + 1] * fx;
        row[x] = static_cast<uint8_t>((below * fy + above * (128 - fy) + 8192) >> 14);
    }
    std::fill(row + stretch.right, row + stretch.to,
              static_cast<uint8_t>(mixQ15(upper[last], lower[last], weight)));
}

}  // namespace

Status QPanorama4ImageFunc_cpy_uint8(Pel* pel, Image* dst, const Image* src) {
    return forCommonRows(
        pel, dst, src, [](uint8_t* to, const uint8_t* from, int32_t count) { std::memcpy(to, from, count); });
}

Status QPanorama4ImageFunc_cpy_uint88(Pel* pel, Image* dst, const Image* src) {
    return forCommonRows(pel, dst, src, [](uint8_t* to, const uint8_t* from, int32_t count) {
        std::memcpy(to, from, 2 * count);
    });
}

Status QP4_max1(Pel* pel, Image* dst, const Image* src) {
    return forCommonRows(pel, dst, src, [](uint8_t* to, const uint8_t* from, int32_t count) {
        for (int32_t x = 0; x < count; ++x) to[x] = std::max<uint8_t>(from[x], 1);
    });
}

Status QPanorama4ImageFunc_mergeUV(Pel* pel, Image* dstUV, const Image* first, const Image* second) {
    return forBands(pel, dstUV->height, [&](Band band) {
        for (int32_t y = band.begin; y < band.end; ++y) {
            uint8_t* __restrict out = rowOf(dstUV, y);
            const uint8_t *a = rowOf(first, y), *b = rowOf(second, y);
            for (int32_t x = 0; x < dstUV->width; ++x) {
                out[2 * x] = a[x];
                out[2 * x + 1] = b[x];
            }
        }
        return kOk;
    });
}

Status QPanorama4ImageFunc_resizeImage(Pel* pel, Image* dst, const Image* src) {
    if (isEmpty(*dst) || isEmpty(*src)) return kOk;
    if (!Stretch::takes(*dst) || !Stretch::takes(*src)) return kInvalidArgument;
    const Stretch stretch(src->width, dst->width);
    return forBands(pel, dst->height, [&](Band band) {
        for (int32_t y = band.begin; y < band.end; ++y) {
            const RowPair rows(y, src->height, dst->height);
            resizeRow(rowOf(dst, y), rowOf(src, rows.upper), rowOf(src, rows.lower), rows.weight, stretch);
        }
        return kOk;
    });
}

Status QPanorama4ImageFunc_resizeImage_uint8(Pel* pel, Heap2* heap, Image* dst, const Image* src) {
    return resamplePlane<Bytes<1>>(heap, pel, *dst, *src);
}

Status QPanorama4ImageFunc_diff(ParallelExecutor* executor, Image* dst, const Image* a, const Image* b,
                                const int32_t*) {
    return diffImages(executor, dst, a, b);
}

Status QPanorama4ImageFunc_diff_pel(Pel* pel, Image* dst, const Image* a, const Image* b, const int32_t*) {
    return diffImages(pel, dst, a, b);
}

}  // namespace KAV_ENGINE
