#include "motion/lsm/fixed_trig.h"

#include <algorithm>
#include <bit>

#include "core/numbers.h"
#include "math/raw_double.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kPi = 102944, kHalfPi = 51472, kQuarterPi = 25736;
constexpr int64_t kTurnQ25 = 210828714, kPiQ25 = 105414357, kHalfPiQ25 = 52707179;

// The tables are computed by the compiler, from series that hold over the ranges needed.
constexpr double seriesExp(double x) {
    double term = 1.0, sum = 1.0;
    for (int32_t n = 1; n < 60; ++n) sum += term *= x / n;
    return sum;
}
constexpr double seriesSin(double x) {
    double term = x, sum = x;
    for (int32_t n = 2; n < 40; n += 2) sum += term *= -x * x / (n * (n + 1));
    return sum;
}
constexpr double seriesCos(double x) {
    return seriesSin(x + 1.57079632679489661923);
}

constexpr double seriesAsin(double x) {
    double low = 0.0, high = 1.57079632679489661923;
    for (int32_t n = 0; n < 40; ++n) {
        const double middle = (low + high) / 2.0;
        (seriesSin(middle) < x ? low : high) = middle;
    }
    return high;
}

template <int32_t Size>
struct Table {
    int32_t values[Size];

    template <class Rule>
    constexpr explicit Table(Rule rule) : values() {
        for (int32_t k = 0; k < Size; ++k) values[k] = roundToInt32(rule(k));
    }
    constexpr int32_t operator[](int64_t k) const { return values[k]; }

    // Between the entries around x, which are 2^shift apart.
    constexpr int32_t at(int32_t x, int32_t shift) const {
        const int32_t k = x >> shift, part = x & ((1 << shift) - 1);
        return static_cast<int32_t>(
            (int64_t{values[k + 1]} * part + int64_t{values[k]} * ((1 << shift) - part)) >> shift);
    }
};

constexpr Table<805> kSin([](int32_t k) { return 1048576.0 * seriesSin(k / 256.0); });
constexpr Table<403> kTan([](int32_t k) { return 32768.0 * seriesSin(k / 256.0) / seriesCos(k / 256.0); });
constexpr Table<257> kTanh([](int32_t k) { return 32768.0 * (1.0 - 2.0 / (seriesExp(k / 32.0) + 1.0)); });
constexpr Table<257> kAsin([](int32_t k) { return 32768.0 * seriesAsin(k / 256.0); });
constexpr Table<97> kAsinNearOne([](int32_t k) { return 32768.0 * seriesAsin((32000 + 8 * k) / 32768.0); });
constexpr Table<19> kAsinLast([](int32_t k) { return 32768.0 * seriesAsin((32750 + k) / 32768.0); });
constexpr Table<1280> kLog([sum = -5.54517744447956247534](int32_t k) mutable {
    if (k < 2) return 32768.0 * sum;
    const double x = 1.0 / (2 * k - 1);  // ln(k / (k - 1)) = 2 atanh(x)
    double term = 2.0 * x;
    for (int32_t n = 1; n < 60; n += 2, term *= x * x) sum += term / n;
    return 32768.0 * sum;
});
// By the number of bits of x: 1 / sqrt at the lower end of its range.
constexpr Table<32> kInverseRoot([](int32_t k) {
    const int32_t exponent = 46 - std::max(k, 1);
    return static_cast<double>(1 << exponent / 2) * (exponent % 2 ? 1.41421356237309504880 : 1.0);
});

constexpr int64_t magnitude(int64_t x) {
    return x < 0 ? -x : x;
}

int32_t rounded(double value) {
    return roundToInt32(value * 32768.0);
}

// A first-order step from the table's entry, whose derivative stands a quarter turn further on.
int32_t sineOf(int64_t x) {
    int64_t phase = x * 1024 % kTurnQ25;
    if (phase < 0) phase += kTurnQ25;
    const bool negative = phase > kPiQ25;
    if (negative) phase = kTurnQ25 - phase;
    if (phase > kHalfPiQ25) phase = kPiQ25 - phase;
    const auto part = static_cast<int32_t>(phase >> 10 & 127);
    const int32_t slope = kSin[(phase + kHalfPiQ25) >> 17];
    const int32_t value = std::min((kSin[phase >> 17] + ((slope * part) >> 15) + 16) >> 5, 32768);
    return negative ? -value : value;
}

// The angle of (x, y), neither negative.
int32_t angleInQuadrant(int64_t y, int64_t x) {
    while (y > 32767 || x > 32767) {
        y >>= 1;
        x >>= 1;
    }
    if (y == 0) return 0;
    if (x == 0) return kHalfPi;
    int64_t angle = kQuarterPi - ((kQuarterPi * ((x - y) * 32768 / (x + y))) >> 15);
    for (int32_t step = 0; step < 3; ++step) {  // Newton's, on tan(angle) = y / x
        const int64_t cosine = sineOf(angle + kHalfPi);
        int64_t rest = y * 32768 - x * mi_lsm_tan(static_cast<int32_t>(angle));
        rest = (cosine * rest) >> 15;
        rest = (cosine * rest) >> 15;
        angle += rest / x;
    }
    return static_cast<int32_t>(angle);
}

}  // namespace

int32_t mi_lsm_sin(int32_t x) {
    return sineOf(x);
}

int32_t mi_lsm_sincos(int32_t* sinOut, int32_t* cosOut, int32_t x) {
    *sinOut = sineOf(x);
    *cosOut = sineOf(int64_t{x} + kHalfPi);
    return *cosOut;
}

int32_t mi_lsm_tan(int32_t x) {
    const auto folded = static_cast<int32_t>((magnitude(x) + kHalfPi) % kPi - kHalfPi);
    const auto a = static_cast<int32_t>(magnitude(folded));
    const int32_t value = a <= 44917 ? kTan.at(a, 7) : rounded(RawDouble_tan(a / 32768.0));
    return (x < 0) != (folded < 0) ? -value : value;
}

int32_t mi_lsm_tanh(int32_t x) {
    const int64_t a = magnitude(x);
    const int32_t value = a < 131072 ? kTanh.at(static_cast<int32_t>(a), 9)
                                     : rounded(RawDouble_tanh(static_cast<double>(a) / 32768.0));
    return x < 0 ? -value : value;
}

int32_t mi_lsm_asin(int32_t x) {
    const auto a = static_cast<int32_t>(std::min<int64_t>(magnitude(x), 32768));
    const int32_t value = a < 32000   ? kAsin.at(a, 7)
                          : a < 32750 ? kAsinNearOne.at(a - 32000, 3)
                                      : kAsinLast[a - 32750];
    return x < 0 ? -value : value;
}

int32_t mi_lsm_atan2(int32_t y, int32_t x) {
    int32_t angle = angleInQuadrant(magnitude(y), magnitude(x));
    if (x < 0) angle = kPi - angle;
    return y < 0 ? -angle : angle;
}

int32_t mi_lsm_log(int32_t x) {
    return x >= 256 && x >> 7 <= 1278 ? kLog.at(x, 7) : rounded(RawDouble_log(x / 32768.0));
}

int32_t mi_lsm_sqrt(uint32_t v) {
    if (v == 0) return 0;
    uint32_t root = 1u << (std::bit_width(v) + 1) / 2;  // not below the result
    for (;;) {
        const uint32_t next = (v / root + root) >> 1;
        if (next >= root) return static_cast<int32_t>(root);
        root = next;
    }
}

// Refines the table's g twice by the series of (1 - h)^(-1/2), where h = 1 - g^2 x.
int32_t mi_lsm_invsqrt(uint32_t x) {
    const int32_t bits = std::max<int32_t>(std::bit_width(x), 1);
    if (bits == 32) return 0;
    int64_t g = kInverseRoot[bits];
    const auto rest = [&] { return 32768 - ((g * g * x) >> 30); };
    int64_t h = rest();
    g = (g * (32768 + ((((3 * h + 131072) >> 3) * h) >> 15))) >> 15;
    h = rest();
    int64_t factor = 8064;  // 63/256, then the coefficients below it
    for (const int32_t coefficient : {8960, 10240, 12288, 16384, 32768})
        factor = coefficient + ((factor * h) >> 15);
    return static_cast<int32_t>((g * factor) >> 15);
}

}  // namespace KAV_ENGINE
