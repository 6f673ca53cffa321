// Numbers side by side, for row kernels that compilers do not make from plain loops. The low byte of a number
// comes first.
#pragma once

#include <cstdint>
#include <cstring>
#ifdef __ARM_NEON
#include <arm_neon.h>
#endif

#include "core/numbers.h"
#include "core/wide_vectors.h"

namespace KAV_ENGINE {

using Bytes8 = uint8_t __attribute__((vector_size(8)));
using Bytes16 = uint8_t __attribute__((vector_size(16)));
using Words8 = uint16_t __attribute__((vector_size(16)));
using Words16 = uint16_t __attribute__((vector_size(32)));
using Shorts8 = int16_t __attribute__((vector_size(16)));
using Unsigned4 = uint32_t __attribute__((vector_size(16)));

template <class Numbers>
inline constexpr Numbers kLaneNumbers = {0, 1, 2, 3, 4, 5, 6, 7};
template <>
inline constexpr Words16 kLaneNumbers<Words16> = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
template <>
inline constexpr Unsigned4 kLaneNumbers<Unsigned4> = {0, 1, 2, 3};

// Sixteen lanes from twice eight, and back; on 64-bit machines in the form that keeps them in registers, be
// they wide or not. What handles sixteen has to be inlined: functions that are built for wide vectors pass
// them otherwise than the rest.
#ifdef __SIZEOF_INT128__
using Halves = __int128 __attribute__((vector_size(32)));
[[gnu::always_inline]] inline Words16 joined(Words8 low, Words8 high) {
    return reinterpret_cast<Words16>(
        Halves{reinterpret_cast<__int128>(low), reinterpret_cast<__int128>(high)});
}
template <int32_t kHalf>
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
template <int32_t kHalf>
[[gnu::always_inline]] inline Words8 halfOf(Words16 words) {
    Words8 half;
    std::memcpy(&half, reinterpret_cast<const uint8_t*>(&words) + kHalf * sizeof half, sizeof half);
    return half;
}
#endif

inline Bytes16 loadBytes(const uint8_t* bytes) {
    Bytes16 result;
    std::memcpy(&result, bytes, sizeof result);
    return result;
}

// The low halves of eight numbers.
inline Words8 lowWords(Unsigned4 first, Unsigned4 second) {
    return __builtin_shufflevector(reinterpret_cast<Words8>(first), reinterpret_cast<Words8>(second), 0, 2, 4,
                                   6, 8, 10, 12, 14);
}

// What follows differs between machines. kLanes is how many numbers of 16 bits go together best: one or two
// times eight.
#if defined(__x86_64__) || defined(__i386__)

// Words belong in functions that are KAV_WIDE_VECTORS, and in what is inlined there: elsewhere, g++ splits
// many operations into single numbers.
constexpr int32_t kLanes = 16;
using Words = Words16;
using Shorts = int16_t __attribute__((vector_size(32)));
using LaneBytes = uint8_t __attribute__((vector_size(32)));
using Unsigned8 = uint32_t __attribute__((vector_size(32)));
using Chars16 = char __attribute__((vector_size(16)));

// Result i is bytes[indices[i]]; indices are below 16.
inline Bytes16 lookUp(Bytes16 bytes, Bytes16 indices) {
    return reinterpret_cast<Bytes16>(
        __builtin_ia32_pshufb128(reinterpret_cast<Chars16>(bytes), reinterpret_cast<Chars16>(indices)));
}

// Shuffles the bytes of each eight lanes.
template <int32_t... kIndices>
[[gnu::always_inline]] inline Words shuffled(Words words) {
    const auto bytes = reinterpret_cast<LaneBytes>(words);
    return reinterpret_cast<Words>(__builtin_shufflevector(bytes, bytes, kIndices..., (kIndices + 16)...));
}

// The same byte everywhere.
[[gnu::always_inline]] inline Words bytesOf(uint8_t value) {
    return reinterpret_cast<Words>(Unsigned8{} + uint32_t{value} * 0x01010101);
}

// A number for the first eight lanes, and one for the others, if there are any.
[[gnu::always_inline]] inline Words eights(uint16_t first, uint16_t second) {
    const auto both =
        reinterpret_cast<LaneBytes>(Unsigned8{} + (first | static_cast<uint32_t>(second) << 16));
    return reinterpret_cast<Words>(__builtin_shufflevector(both, both, 0, 1, 0, 1, 0, 1, 0, 1, 0, 1, 0, 1, 0,
                                                           1, 0, 1, 18, 19, 18, 19, 18, 19, 18, 19, 18, 19,
                                                           18, 19, 18, 19, 18, 19));
}

// Numbers of 32 bits for all lanes: `first`, and `step` more for each further one.
class LongLanes {
  public:
    [[gnu::always_inline]] LongLanes(int32_t first, int32_t step)
        : even_(kLaneNumbers<Unsigned8> * (2 * static_cast<uint32_t>(step)) + static_cast<uint32_t>(first)),
          odd_(even_ + static_cast<uint32_t>(step)) {}
    [[gnu::always_inline]] void operator+=(const LongLanes& other) {
        even_ += other.even_;
        odd_ += other.odd_;
    }

    // Sixteen of their bits, from bit kBit on.
    template <int32_t kBit>
    [[gnu::always_inline]] Words words() const {
        return __builtin_shufflevector(reinterpret_cast<Words>(even_ >> kBit),
                                       reinterpret_cast<Words>(odd_ << (16 - kBit)), 0, 17, 2, 19, 4, 21, 6,
                                       23, 8, 25, 10, 27, 12, 29, 14, 31);
    }

  private:
    Unsigned8 even_, odd_;
};

// As many bytes as there are lanes, as numbers.
using PackedBytes = Bytes16;
[[gnu::always_inline]] inline Words numbersOf(PackedBytes bytes) {
    const Bytes16 zero = {};
    return joined(reinterpret_cast<Words8>(__builtin_shufflevector(bytes, zero, 0, 16, 1, 17, 2, 18, 3, 19, 4,
                                                                   20, 5, 21, 6, 22, 7, 23)),
                  reinterpret_cast<Words8>(__builtin_shufflevector(bytes, zero, 8, 24, 9, 25, 10, 26, 11, 27,
                                                                   12, 28, 13, 29, 14, 30, 15, 31)));
}
// The first half of the bytes in all lanes, or the second.
template <int32_t kHalf>
[[gnu::always_inline]] inline PackedBytes halfOfBytes(Words words) {
    return reinterpret_cast<PackedBytes>(halfOf<kHalf>(words));
}

// left * (128 - weight) + right * weight, for the two bytes of each lane.
[[gnu::always_inline]] inline Words mixedPairs(Words pairs, Words weights) {
    const Words both = 128 - weights * 255;  // negative, because a signed byte can be -128, but not 128
    const auto mix = [](Words8 bytes, Words8 signedBytes) __attribute__((always_inline)) {
        return reinterpret_cast<Words8>(__builtin_ia32_pmaddubsw128(reinterpret_cast<Chars16>(bytes),
                                                                    reinterpret_cast<Chars16>(signedBytes)));
    };
    return -joined(mix(halfOf<0>(pairs), halfOf<0>(both)), mix(halfOf<1>(pairs), halfOf<1>(both)));
}

#else  // the same with NEON

constexpr int32_t kLanes = 8;
using Words = Words8;
using Shorts = Shorts8;
using LaneBytes = Bytes16;

inline Bytes16 lookUp(Bytes16 bytes, Bytes16 indices) {
    const auto table = reinterpret_cast<uint8x16_t>(bytes), places = reinterpret_cast<uint8x16_t>(indices);
    const uint8x8x2_t halves = {{vget_low_u8(table), vget_high_u8(table)}};
    return reinterpret_cast<Bytes16>(
        vcombine_u8(vtbl2_u8(halves, vget_low_u8(places)), vtbl2_u8(halves, vget_high_u8(places))));
}

template <int32_t... kIndices>
inline Words shuffled(Words words) {
    const auto bytes = reinterpret_cast<LaneBytes>(words);
    return reinterpret_cast<Words>(__builtin_shufflevector(bytes, bytes, kIndices...));
}

inline Words bytesOf(uint8_t value) {
    return reinterpret_cast<Words>(vdupq_n_u8(value));
}

inline Words eights(uint16_t first, uint16_t) {
    return Words{} + first;
}

class LongLanes {
  public:
    LongLanes(int32_t first, int32_t step)
        : low_(kLaneNumbers<Unsigned4> * static_cast<uint32_t>(step) + static_cast<uint32_t>(first)),
          high_(low_ + 4 * static_cast<uint32_t>(step)) {}
    void operator+=(const LongLanes& other) {
        low_ += other.low_;
        high_ += other.high_;
    }

    template <int32_t kBit>
    Words words() const {
        const auto low = reinterpret_cast<uint32x4_t>(low_ >> kBit),
                   high = reinterpret_cast<uint32x4_t>(high_ >> kBit);
        return reinterpret_cast<Words>(vcombine_u16(vmovn_u32(low), vmovn_u32(high)));
    }

  private:
    Unsigned4 low_, high_;
};

using PackedBytes = Bytes8;
inline Words numbersOf(PackedBytes bytes) {
    return reinterpret_cast<Words>(vmovl_u8(reinterpret_cast<uint8x8_t>(bytes)));
}
template <int32_t kHalf>
inline PackedBytes halfOfBytes(Words words) {
    const auto bytes = reinterpret_cast<uint8x16_t>(words);
    return reinterpret_cast<PackedBytes>(kHalf == 0 ? vget_low_u8(bytes) : vget_high_u8(bytes));
}

inline Words mixedPairs(Words pairs, Words weights) {
    return (pairs & 255) * (128 - weights) + (pairs >> 8) * weights;
}

#endif

[[gnu::always_inline]] inline Words8 firstEight(Words8 words) {
    return words;
}
[[gnu::always_inline]] inline Words8 firstEight(Words16 words) {
    return halfOf<0>(words);
}

// function(eight, i) for each eight lanes.
template <class Function>
[[gnu::always_inline]] inline Words8 forEights(Words8 words, const Function& function) {
    return function(words, 0);
}
template <class Function>
[[gnu::always_inline]] inline Words16 forEights(Words16 words, const Function& function) {
    return joined(function(halfOf<0>(words), 0), function(halfOf<1>(words), 1));
}

// Looks bytes up in a window of sixteen.
inline Words8 lookUp(const uint8_t* window, Words8 indices) {
    return reinterpret_cast<Words8>(lookUp(loadBytes(window), reinterpret_cast<Bytes16>(indices)));
}

// As many bytes as there are lanes. With a smaller `count` the rest is 0 and not read.
[[gnu::always_inline]] inline Words loadNumbers(const uint8_t* from, int32_t count = kLanes) {
    PackedBytes bytes;
    if (count >= kLanes) [[likely]] {
        std::memcpy(&bytes, from, sizeof bytes);
    } else {
        uint8_t some[kLanes] = {};
        std::memcpy(some, from, count);
        std::memcpy(&bytes, some, sizeof bytes);
    }
    return numbersOf(bytes);
}

// Stores numbers up to 255 as bytes.
inline void storeBytes(uint8_t* out, Words8 values) {
    const Bytes8 bytes = __builtin_convertvector(values, Bytes8);
    std::memcpy(out, &bytes, sizeof bytes);
}
[[gnu::always_inline]] inline void storeBytes(uint8_t* out, Words16 values) {
#if defined(__x86_64__) || defined(__i386__)
    const auto bytes = __builtin_ia32_packuswb128(reinterpret_cast<Shorts8>(halfOf<0>(values)),
                                                  reinterpret_cast<Shorts8>(halfOf<1>(values)));
    std::memcpy(out, &bytes, sizeof bytes);
#else
    storeBytes(out, halfOf<0>(values));
    storeBytes(out + 8, halfOf<1>(values));
#endif
}

// The same for the first `count`.
[[gnu::always_inline]] inline void storeBytes(uint8_t* out, Words values, int32_t count) {
    if (count >= kLanes) [[likely]]
        return storeBytes(out, values);
    uint8_t bytes[kLanes];
    storeBytes(bytes, values);
    std::memcpy(out, bytes, count);
}

// function(a, b) for each lane, as numbers of type Number. As a loop, because for loops compilers find
// instructions that vectors have no operator for.
template <class Number, class Numbers, class Function>
[[gnu::always_inline]] inline Numbers forLanes(Numbers a, Numbers b, const Function& function) {
    constexpr int32_t kCount = sizeof(Numbers) / sizeof(Number);
    Number first[kCount], second[kCount], results[kCount];
    std::memcpy(first, &a, sizeof first);
    std::memcpy(second, &b, sizeof second);
#pragma GCC unroll 1  // else g++ may take the lanes one by one
    for (int32_t i = 0; i < kCount; ++i) results[i] = function(first[i], second[i]);
    std::memcpy(&a, results, sizeof a);
    return a;
}

// a * b in Q15, rounded, of signed numbers.
template <class Numbers>
[[gnu::always_inline]] inline Numbers roundedProducts(Numbers a, Numbers b) {
    return forLanes<int16_t>(a, b, roundedProduct);
}

// The upper half of a * b, of numbers of type Number.
template <class Number>
[[gnu::always_inline]] inline Words highProducts(Words a, Words b) {
    return forLanes<Number>(a, b, highProduct<Number>);
}

}  // namespace KAV_ENGINE
