// Semi-planar camera frames as the pixels of a bitmap, for the live view.
#pragma once

#include "jni/java_access.h"

namespace bridge {

// One block of memory: width x height luma bytes, and whole chroma pairs after them.
struct PackedFrame {
    int32_t width, height;
    const uint8_t* bytes;

    constexpr int64_t pairBytes() const { return (int64_t{width} + 1) & ~int64_t{1}; }  // of a row
    constexpr int64_t lumaOffset(int32_t y) const { return int64_t{y} * width; }
    constexpr int64_t pairsOffset(int32_t y) const { return lumaOffset(height) + y / 2 * pairBytes(); }
    constexpr int64_t size() const { return pairsOffset(height - 1) + pairBytes(); }
};

// Fills the bitmap with the frame, turned clockwise by `rotation` degrees (0 unless 90, 180 or 270) and
// resized if it does not fit. A pixel's bytes are blue, green, red and alpha.
Status drawFrame(const Pixels& bitmap, const PackedFrame& frame, int32_t rotation, bool isVFirst);

}  // namespace bridge
