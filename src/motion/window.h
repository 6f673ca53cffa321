// Whether the pixels around a place may be read.
#pragma once

#include <cstdint>

#include "image/image.h"

namespace KAV_ENGINE {

constexpr int32_t kBlockReach = 3;  // from the centre of a tracked block to its edges

// Whether a picture holds all pixels that lie up to `reach` columns and rows from (x, y).
constexpr bool holdsWindow(int32_t width, int32_t height, int32_t x, int32_t y, int64_t reach) {
    return x >= reach && y >= reach && x < width - reach && y < height - reach;
}

inline bool holdsWindow(const Image* image, int32_t x, int32_t y, int64_t reach) {
    return holdsWindow(image->width, image->height, x, y, reach);
}

}  // namespace KAV_ENGINE
