// How far two colours lie apart in red, green and blue, from the differences of their luma and chroma.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>

#include "core/engine.h"
#include "core/status.h"

namespace KAV_ENGINE {

struct Image;
struct ParallelExecutor;
struct Pel;

struct ColourDifference {
    int32_t red, green, blue;

    constexpr ColourDifference(int32_t y, int32_t u, int32_t v)
        : red(std::abs(y + ((45941 * v + 16384) >> 15))),
          green(std::abs(y + ((-(23396 * v + 11272 * u) + 16384) >> 15))),
          blue(std::abs(y + ((58065 * u + 16384) >> 15))) {}

    constexpr int32_t largest() const { return std::max({red, green, blue}); }
};

// Fills the 8-bit image `dst` with the largest such difference of two 4:2:0 semi-planar images. Any other
// format of `a` gives kUnsupported; `b` must have the same, and both must cover `dst`.
Status diffImages(ParallelExecutor* executor, Image* dst, const Image* a, const Image* b);
Status diffImages(Pel* pel, Image* dst, const Image* a, const Image* b);

}  // namespace KAV_ENGINE
