#include "qpanorama4/stitch/seam.h"

#include <algorithm>

#include "concurrent/pel_kernel.h"
#include "image/image.h"

namespace KAV_ENGINE {

namespace {

// Four luma bytes and a pair of chroma for every second column.
struct BlockRows {
    uint8_t *top, *bottom, *chroma;

    BlockRows(const Image* image, int32_t y)
        : top(rowOf(image, y)), bottom(rowOf(image, y + 1)), chroma(rowOf(image, y / 2, 1)) {}
    bool isCovered(int32_t x) const {
        return top[x] != 0 && top[x + 1] != 0 && bottom[x] != 0 && bottom[x + 1] != 0;
    }
};

}  // namespace

Status measureColourOffsets(Pel* pel, Image* offsets, const Image* a, const Image* b) {
    constexpr int32_t kLimit = 48;
    const auto offset = [=](int32_t p, int32_t q) {
        return static_cast<uint8_t>(128 + std::clamp(p - q, -kLimit, kLimit));
    };
    return forItems(pel, offsets->height / 2, [&](int32_t pair) {
        const BlockRows out(offsets, 2 * pair), first(a, 2 * pair), second(b, 2 * pair);
        for (int32_t x = 0; x < offsets->width; x += 2) {
            const bool isShared = first.isCovered(x) && second.isCovered(x);
            for (int32_t i = x; i < x + 2; ++i) {
                out.top[i] = isShared ? offset(first.top[i], second.top[i]) : 128;
                out.bottom[i] = isShared ? offset(first.bottom[i], second.bottom[i]) : 128;
                out.chroma[i] = isShared ? offset(first.chroma[i], second.chroma[i]) : 128;
            }
        }
        return kOk;
    });
}

}  // namespace KAV_ENGINE
