/*
 * Compares two pictures in blocks of 2 x 2 pixels, spread over workers by pairs of rows, and
 * stores the limited differences around a neutral value.
 */
#include "qpanorama4/stitch/seam.h"

#include <algorithm>

#include "concurrent/pel_kernel.h"
#include "image/image.h"

namespace KAV_ENGINE {

Status measureColourOffsets(Pel* pel, Image* offsets, const Image* a, const Image* b) {
    constexpr int32_t kLimit = 48;
    const auto offset = [=](int32_t p, int32_t q) {
        // The limit keeps results within 80 to 176, so they fit a byte: 200 against 100 gives 176.
        return static_cast<uint8_t>(kNoDifference + std::clamp(p - q, -kLimit, kLimit));
    };
    return forItems(pel, offsets->height / 2, [&](int32_t pair) {
        const BlockRows out(offsets, 2 * pair), first(a, 2 * pair), second(b, 2 * pair);
        for (int32_t x = 0; x < offsets->width; x += 2) {
            const bool isShared = first.isCovered(x) && second.isCovered(x);
            for (int32_t i = 0; i < kBlockSamples; ++i) {
                out.sample(x, i) = isShared ? offset(first.sample(x, i), second.sample(x, i)) : kNoDifference;
            }
        }
        return kOk;
    });
}

}  // namespace KAV_ENGINE
