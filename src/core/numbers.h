// Conversions and roundings that are defined for every value.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>
#include <type_traits>

#include "core/engine.h"

namespace KAV_ENGINE {

// Truncates towards zero; saturates, and gives 0 for not-a-number.
constexpr int32_t toInt32(double value) {
    if (value != value) return 0;
    if (value >= 2147483647.0) return std::numeric_limits<int32_t>::max();
    if (value <= -2147483648.0) return std::numeric_limits<int32_t>::min();
    return static_cast<int32_t>(value);
}

// Rounds to the nearest integer, halves away from zero; saturates, and gives 0 for not-a-number.
constexpr int32_t roundToInt32(double value) {
    return toInt32(value < 0.0 ? value - 0.5 : value + 0.5);
}

// The upper half of a * b. Compilers turn this form, too, into a single instruction for 16-bit lanes.
template <class Number>
constexpr Number highProduct(Number a, Number b) {
    using Product = std::conditional_t<std::is_signed_v<Number>, int32_t, uint32_t>;
    return static_cast<Number>(Product{a} * b >> 16);
}

constexpr uint8_t toByte(int32_t value) {
    return static_cast<uint8_t>(std::clamp<int32_t>(value, 0, 255));
}

constexpr int16_t toInt16(int32_t value) {
    return static_cast<int16_t>(std::clamp<int32_t>(value, -32768, 32767));
}

// a * b in Q15, rounded. Compilers turn this form into a single instruction for 16-bit lanes.
constexpr int16_t roundedProduct(int16_t a, int16_t b) {
    return static_cast<int16_t>(((int32_t{a} * b >> 14) + 1) >> 1);
}

// a / b, for a positive b. Seldom needs 64 bits, which take long to divide, on 32-bit machines above all.
constexpr int64_t quotient(int64_t a, int32_t b) {
    const auto small = static_cast<int32_t>(a);
    return small == a ? small / b : a / b;
}

// A position some steps on. Positions far outside an image wrap.
constexpr int32_t advance(int32_t position, int32_t step, int32_t count = 1) {
    return static_cast<int32_t>(static_cast<uint32_t>(position) +
                                static_cast<uint32_t>(step) * static_cast<uint32_t>(count));
}

// `alignment` is a power of two.
template <class T>
constexpr T alignUp(T value, T alignment) {
    return (value + alignment - 1) & ~(alignment - 1);
}

}  // namespace KAV_ENGINE
