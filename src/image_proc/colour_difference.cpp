#include "image_proc/colour_difference.h"

#include "concurrent/bands.h"
#include "image_proc/planes.h"

namespace KAV_ENGINE {
namespace {

// How far apart two colours are in the channel that differs most, as groups of eight columns take it.
int32_t quickColourDifference(int32_t y, int32_t u, int32_t v) {
    const int32_t blue = 64 * y + 113 * u, red = 64 * y + 89 * v, green = 64 * y - (22 * u + 45 * v);
    return std::min((std::max({std::abs(blue), std::abs(red), std::abs(green)}) + 32) >> 6, 255);
}

void diffRow(Image* dst, const Image* a, const Image* b, int32_t row) {
    const int32_t uAt = a->format == kYuv420Semiplanar ? 0 : 1, vAt = 1 - uAt;
    const uint8_t *lumaA = rowOf(a, row), *lumaB = rowOf(b, row);
    const uint8_t *pairsA = rowOf(a, row >> 1, 1), *pairsB = rowOf(b, row >> 1, 1);
    uint8_t* out = rowOf(dst, row);
    const int32_t grouped = dst->width & ~7;
    for (int32_t x = 0; x < dst->width; ++x) {
        if (x > 0 && x == dst->width - 1 && x % 2 == 0) {  // the last column of an odd width
            out[x] = out[x - 1];
            continue;
        }
        const int32_t pair = x & ~1;
        const int32_t y = lumaA[x] - lumaB[x];
        const int32_t u = pairsA[pair + uAt] - pairsB[pair + uAt],
                      v = pairsA[pair + vAt] - pairsB[pair + vAt];
        out[x] = static_cast<uint8_t>(x < grouped ? quickColourDifference(y, u, v)
                                                  : std::min(ColourDifference(y, u, v).largest(), 255));
    }
}

template <class Workers>
Status diffBands(Workers* workers, Image* dst, const Image* a, const Image* b) {
    if (!isSemiplanar420(a->format)) return kUnsupported;
    if (b->format != a->format) return kInvalidArgument;
    if (isEmpty(*dst)) return kOk;
    if (!covers(a, dst) || !covers(b, dst)) return kInvalidArgument;
    return forBands(workers, dst->height, [&](Band band) {
        for (int32_t y = band.begin; y < band.end; ++y) diffRow(dst, a, b, y);
        return kOk;
    });
}

}  // namespace

Status diffImages(ParallelExecutor* executor, Image* dst, const Image* a, const Image* b) {
    return diffBands(executor, dst, a, b);
}

Status diffImages(Pel* pel, Image* dst, const Image* a, const Image* b) {
    return diffBands(pel, dst, a, b);
}

}  // namespace KAV_ENGINE
