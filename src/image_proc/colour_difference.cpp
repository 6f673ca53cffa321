#include "image_proc/colour_difference.h"

#include "concurrent/bands.h"
#include "core/numbers.h"
#include "core/wide_vectors.h"
#include "image_proc/planes.h"

namespace KAV_ENGINE {
namespace {

// What the differences of a chroma pair add to that of luma, in the channel that gains most and in the one
// that loses most. Groups of eight columns take them so, rounded in Q6, which keeps everything in 16 bits.
struct QuickDifference {
    int16_t gain, loss;

    QuickDifference(int32_t u, int32_t v) {
        const auto red = static_cast<int16_t>(89 * v), green = static_cast<int16_t>(-22 * u - 45 * v),
                   blue = static_cast<int16_t>(113 * u);
        gain = static_cast<int16_t>(32 + std::max(red, std::max(green, blue))) >> 6;
        loss = static_cast<int16_t>(32 - std::min(red, std::min(green, blue))) >> 6;
    }

    uint8_t largest(int32_t y) const {
        const int16_t distance = std::max(static_cast<int16_t>(gain + y), static_cast<int16_t>(loss - y));
        return static_cast<uint8_t>(std::min<int16_t>(distance, 255));
    }
};

template <int32_t kUAt>
KAV_WIDE_VECTORS void diffRow(Image* dst, const Image* a, const Image* b, int32_t row) {
    const uint8_t *lumaA = rowOf(a, row), *lumaB = rowOf(b, row);
    const uint8_t *pairsA = rowOf(a, row >> 1, 1), *pairsB = rowOf(b, row >> 1, 1);
    const auto luma = [=](int32_t x) { return lumaA[x] - lumaB[x]; };
    const auto u = [=](int32_t pair) { return pairsA[pair + kUAt] - pairsB[pair + kUAt]; };
    const auto v = [=](int32_t pair) { return pairsA[pair + 1 - kUAt] - pairsB[pair + 1 - kUAt]; };
    uint8_t* out = rowOf(dst, row);
    const int32_t width = dst->width, grouped = width & ~7;
    KAV_INDEPENDENT_STEPS
    for (int32_t x = 0; x < grouped; x += 2) {
        const QuickDifference difference(u(x), v(x));
        const uint8_t left = difference.largest(luma(x)), right = difference.largest(luma(x + 1));
        out[x] = left;
        out[x + 1] = right;
    }
    for (int32_t x = grouped; x < width; ++x) {
        out[x] = toByte(ColourDifference(luma(x), u(x & ~1), v(x & ~1)).largest());
    }
    if (width > 1 && width % 2 != 0) out[width - 1] = out[width - 2];
}

template <class Workers>
Status diffBands(Workers* workers, Image* dst, const Image* a, const Image* b) {
    if (!isSemiplanar420(a->format)) return kUnsupported;
    if (b->format != a->format) return kInvalidArgument;
    if (isEmpty(*dst)) return kOk;
    if (!covers(a, dst) || !covers(b, dst)) return kInvalidArgument;
    const auto diff = a->format == kYuv420Semiplanar ? diffRow<0> : diffRow<1>;
    return forBands(workers, dst->height, [&](Band band) {
        for (int32_t y = band.begin; y < band.end; ++y) diff(dst, a, b, y);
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
