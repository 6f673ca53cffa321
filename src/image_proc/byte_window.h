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
using Words16 = uint16_t __attribute__((vector_size(32)));
using Shorts8 = int16_t __attribute__((vector_size(16)));
using Longs4 = int32_t __attribute__((vector_size(16)));
using Unsigned4 = uint32_t __attribute__((vector_size(16)));

template <class Words>
constexpr Words kLaneNumbers = {0, 1, 2, 3, 4, 5, 6, 7};
template <>
constexpr Words16 kLaneNumbers<Words16> = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};

// Sixteen lanes from twice eight, and back. On 64-bit machines in the form that keeps them in registers, be
// they wide or not.
#ifdef __SIZEOF_INT128__
using Halves = __int128 __attribute__((vector_size(32)));
[[gnu::always_inline]] inline Words16 joined(Words8 low, Words8 high) {
    return reinterpret_cast<Words16>(
        Halves{reinterpret_cast<__int128>(low), reinterpret_cast<__int128>(high)});
}
template <int kHalf>
[[gnu::always_inline]] inline Words8 halfOf(Words16 words) {
    return reinterpret_cast<Words8>(reinterpret_cast<Halves>(words)[kHalf]);
}
#else
[[gnu::always_inline]] inline Words16 joined(Words8 low, Words8 high) {
    Words16 words;
    std::memcpy(&words, &low, sizeof low);
    std::memcpy(reinterpret_cast<uint8_t*>(&words) + sizeof low, &high, sizeof high);
    return words;
}
template <int kHalf>
[[gnu::always_inline]] inline Words8 halfOf(Words16 words) {
    Words8 half;
    std::memcpy(&half, reinterpret_cast<const uint8_t*>(&words) + kHalf * sizeof half, sizeof half);
    return half;
}
#endif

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

[[gnu::always_inline]] inline void storeBytes(uint8_t* out, Words16 values) {
    const Bytes16 bytes = __builtin_shufflevector(reinterpret_cast<Bytes16>(halfOf<0>(values)),
                                                  reinterpret_cast<Bytes16>(halfOf<1>(values)), 0, 2, 4, 6, 8,
                                                  10, 12, 14, 16, 18, 20, 22, 24, 26, 28, 30);
    std::memcpy(out, &bytes, 16);
}

// Where eight pixels find their left and right neighbours in a window that begins at the first one's column,
// when each is a Q15 step, less than two pixels, behind the one before it.
class WindowColumns {
  public:
    explicit WindowColumns(int32_t step) {
        const auto by = static_cast<uint32_t>(step);
        const Unsigned4 first = Unsigned4{0, 1, 2, 3} * by, second = first + 4 * by;
        const auto low = [](Unsigned4 a, Unsigned4 b) {
            return lowWords(reinterpret_cast<Longs4>(a), reinterpret_cast<Longs4>(b));
        };
        pairs_ = reinterpret_cast<Bytes16>(low(first >> 15, second >> 15) * 0x0101 + 0x0100);
        rest_ = low(first, second) & 32767;
    }

    // For a first pixel at column `x`.
    Bytes16 pairIndices(int32_t x) const {
        const Words8 ends = rest_ + static_cast<uint16_t>(x & 32767);
        const auto carries = reinterpret_cast<Shorts8>(ends) >> 15;  // -1 in both bytes, or 0
        return pairs_ - reinterpret_cast<Bytes16>(carries);
    }

  private:
    Bytes16 pairs_;
    Words8 rest_;  // beyond whole columns, Q15
};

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
