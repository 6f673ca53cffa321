// Packing of kRgb565 and the noise that hides its steps.
#pragma once

#include <cstdint>

#include "core/engine.h"

namespace KAV_ENGINE {

// From channels of 8 bits.
constexpr uint16_t packRgb565(uint32_t r, uint32_t g, uint32_t b) {
    return static_cast<uint16_t>(r >> 3 << 11 | g >> 2 << 5 | b >> 3);
}

// 8 bits of noise; the generator goes one step on.
inline uint32_t nextNoise(uint32_t& state) {
    const uint32_t noise = state >> 24;
    state = state * 69069 + 1;
    return noise;
}

}  // namespace KAV_ENGINE
