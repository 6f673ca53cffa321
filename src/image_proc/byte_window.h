// Eight results at a time, each mixed from neighbours that it finds somewhere in a window of two rows of
// sixteen bytes. Compilers do not make these lookups from plain loops. The low byte of a number comes first.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

#include "core/numbers.h"

namespace KAV_ENGINE {

using Bytes16 = uint8_t __attribute__((vector_size(16)));
using Words8 = uint16_t __attribute__((vector_size(16)));
using Shorts8 = int16_t __attribute__((vector_size(16)));
using Longs4 = int32_t __attribute__((vector_size(16)));
using Unsigned4 = uint32_t __attribute__((vector_size(16)));

// Result i is bytes[indices[i]].
inline Bytes16 lookUp(Bytes16 bytes, Bytes16 indices) {
#if __has_builtin(__builtin_shuffle)
    return __builtin_shuffle(bytes, indices);
#else
    Bytes16 result;
    for (int32_t i = 0; i < 16; ++i) result[i] = bytes[indices[i] & 15];
    return result;
#endif
}

// The low halves of eight numbers.
inline Words8 lowWords(Longs4 first, Longs4 second) {
    return __builtin_shufflevector(reinterpret_cast<Words8>(first), reinterpret_cast<Words8>(second), 0, 2, 4,
                                   6, 8, 10, 12, 14);
}

// Where eight pixels lie, in 1/128 of a pixel, when each is a Q15 step behind the one before it. A pixel of
// two channels takes two places.
template <int kChannels = 1>
class PixelSteps {
  public:
    explicit PixelSteps(int32_t step) {
        const auto by = static_cast<uint32_t>(step);
        first_ = (kChannels == 1 ? Unsigned4{0, 1, 2, 3} : Unsigned4{0, 0, 1, 1}) * by;
        second_ = first_ + 4 / kChannels * by;
    }
    Words8 from(int32_t start) const {
        const auto at = static_cast<uint32_t>(start);
        return lowWords(reinterpret_cast<Longs4>(first_ + at) >> 8,
                        reinterpret_cast<Longs4>(second_ + at) >> 8);
    }

  private:
    Unsigned4 first_, second_;
};

inline Words8 loadWords(const uint16_t* words) {
    Words8 result;
    std::memcpy(&result, words, sizeof result);
    return result;
}

inline Bytes16 loadBytes(const uint8_t* bytes) {
    Bytes16 result;
    std::memcpy(&result, bytes, sizeof result);
    return result;
}

// Where a window that starts at position 0 holds each result's left and right neighbour.
template <int kChannels>
Bytes16 pairIndices(Words8 positions) {
    Words8 left = (positions >> 7) * static_cast<uint16_t>(kChannels);
    if (kChannels == 2) left += Words8{0, 1, 0, 1, 0, 1, 0, 1};
    return reinterpret_cast<Bytes16>(left * 0x0101 + static_cast<uint16_t>(kChannels << 8));
}

// Stores the low halves of eight numbers.
inline void storeBytes(uint8_t* out, Words8 values) {
    const auto bytes = reinterpret_cast<Bytes16>(values);
    const Bytes16 low =
        __builtin_shufflevector(bytes, bytes, 0, 2, 4, 6, 8, 10, 12, 14, 0, 2, 4, 6, 8, 10, 12, 14);
    std::memcpy(out, &low, 8);
}

// a * b in Q15, rounded, of signed numbers.
inline Words8 roundedProducts(Words8 a, Words8 b) {
    int16_t first[8], second[8], products[8];
    std::memcpy(first, &a, sizeof first);
    std::memcpy(second, &b, sizeof second);
    for (int32_t i = 0; i < 8; ++i) products[i] = roundedProduct(first[i], second[i]);
    Words8 result;
    std::memcpy(&result, products, sizeof result);
    return result;
}

}  // namespace KAV_ENGINE
