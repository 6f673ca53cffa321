// The small shifts that bring a new frame onto the panorama around the seam.
//
// The map has the size of the seam images. Each pair holds 128 + 32 times the shift in pixels, along x and y.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>

#include "core/status.h"

namespace KAV_ENGINE {

struct Image;
struct QPanorama4Image;

// A pixel's luma and those of the pixels right of it and below it.
struct LumaCorner {
    int32_t here, right, below;
};

// How far two pixels differ beyond what a shift of a quarter of a pixel explains: `slack` times the local
// slope is forgiven. At most 255.
inline int32_t lowestMismatch(const LumaCorner& a, const LumaCorner& b, int32_t slack) {
    const auto mismatch = [&](int32_t other, int32_t here, int32_t next) {
        return std::max(std::abs(4 * other - 3 * here - next) - slack * std::abs(here - next), 0);
    };
    return std::min({255, mismatch(b.here, a.here, a.right), mismatch(b.here, a.here, a.below),
                     mismatch(a.here, b.here, b.right), mismatch(a.here, b.here, b.below)});
}

// Measures the shifts between the two views, along the sweep.
Status measureDeformMap(QPanorama4Image* image, const Image* panorama, const Image* frame);

}  // namespace KAV_ENGINE
