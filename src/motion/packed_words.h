// Integers in byte streams, lowest byte first.
#pragma once

#include <cstdint>

#include "core/engine.h"

namespace KAV_ENGINE {

inline void putInt16(uint8_t* out, int32_t value) {
    out[0] = static_cast<uint8_t>(value);
    out[1] = static_cast<uint8_t>(value >> 8);
}

inline void putInt32(uint8_t* out, int32_t value) {
    putInt16(out, value);
    putInt16(out + 2, value >> 16);
}

inline int32_t getInt16(const uint8_t* in) {
    // The cast restores the sign: bytes FE FF give 0xFFFE, which is -2.
    return static_cast<int16_t>(in[0] | in[1] << 8);
}

inline int32_t getInt32(const uint8_t* in) {
    // The top byte is widened as unsigned, since a value of 128 or more shifted by 24 would
    // overflow int.
    return static_cast<int32_t>(in[0] | in[1] << 8 | in[2] << 16 | static_cast<uint32_t>(in[3]) << 24);
}

}  // namespace KAV_ENGINE
