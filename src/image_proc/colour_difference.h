// How far two colours lie apart in red, green and blue, from the differences of their luma and chroma.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>

#include "core/engine.h"

namespace KAV_ENGINE {

struct ColourDifference {
    int32_t red, green, blue;

    constexpr ColourDifference(int32_t y, int32_t u, int32_t v)
        : red(std::abs(y + ((45941 * v + 16384) >> 15))),
          green(std::abs(y + ((-(23396 * v + 11272 * u) + 16384) >> 15))),
          blue(std::abs(y + ((58065 * u + 16384) >> 15))) {}

    constexpr int32_t largest() const { return std::max({red, green, blue}); }
};

}  // namespace KAV_ENGINE
