// The scaled transform of Arai, Agui and Nakajima: five multiplications for eight values, each result k
// carrying a factor a(k) that the divisors take out again. Both passes work on eight columns at once, in
// 16-bit lanes.
#include "jpeg/encoder/forward_dct.h"

#include "core/numbers.h"
#include "jpeg/dct_tables.h"

namespace KAV_ENGINE {

namespace {

// In Q14: cos(3 pi / 8), cos(pi / 8) minus and plus it, cos(pi / 4).
constexpr int16_t kCos3Pi8 = 6270, kCosDifference = 8867, kCosSum = 21407, kCosPi4 = 11585;
constexpr int16_t kLevelShift = 256;  // 128 for each of two samples

// value * multiplier / 16384, rounded down. Both operands are doubled so that the result is the upper half of
// their product, which 16-bit lanes can form; a doubled multiplier beyond 16 bits wraps, and one more `value`
// makes up for it.
template <int16_t multiplier>
int16_t scaled(int16_t value) {
    constexpr auto doubled = static_cast<int16_t>(2 * multiplier);
    const auto operand = static_cast<int16_t>(2 * value);
    const auto product = static_cast<int16_t>((operand * doubled) >> 16);
    return doubled > 0 ? product : static_cast<int16_t>(product + operand);
}

// Transforms each column of an 8x8 block: row k of `out` holds frequency k. `levelShift` is taken off each
// sum of two samples.
template <int16_t levelShift>
void transform(int16_t* __restrict out, const int16_t* __restrict in) {
    for (int32_t lane = 0; lane < 8; ++lane) {
        const int16_t e0 = in[lane], e1 = in[8 + lane], e2 = in[16 + lane], e3 = in[24 + lane];
        const int16_t e4 = in[32 + lane], e5 = in[40 + lane], e6 = in[48 + lane], e7 = in[56 + lane];
        const int16_t t0 = e0 + e7 - levelShift, t7 = e0 - e7;
        const int16_t t1 = e1 + e6 - levelShift, t6 = e1 - e6;
        const int16_t t2 = e2 + e5 - levelShift, t5 = e2 - e5;
        const int16_t t3 = e3 + e4 - levelShift, t4 = e3 - e4;

        const int16_t s10 = t0 + t3, s13 = t0 - t3, s11 = t1 + t2, s12 = t1 - t2;
        const int16_t z1 = scaled<kCosPi4>(s12 + s13);
        out[lane] = s10 + s11;
        out[32 + lane] = s10 - s11;
        out[16 + lane] = s13 + z1;
        out[48 + lane] = s13 - z1;

        const int16_t p10 = t4 + t5, p11 = t5 + t6, p12 = t6 + t7;
        const int16_t z5 = scaled<kCos3Pi8>(p10 - p12);
        const int16_t z2 = scaled<kCosDifference>(p10) + z5;
        const int16_t z4 = scaled<kCosSum>(p12) + z5;
        const int16_t z3 = scaled<kCosPi4>(p11);
        const int16_t z11 = t7 + z3, z13 = t7 - z3;
        out[40 + lane] = z13 + z2;
        out[24 + lane] = z13 - z2;
        out[8 + lane] = z11 + z4;
        out[56 + lane] = z11 - z4;
    }
}

void transpose(int16_t* __restrict out, const int16_t* __restrict in) {
    for (int32_t row = 0; row < 8; ++row) {
        for (int32_t column = 0; column < 8; ++column) out[8 * column + row] = in[8 * row + column];
    }
}

}  // namespace

void makeDivisors(int32_t divisors[64], const int32_t quantisation[64]) {
    for (int32_t i = 0; i < 64; ++i) divisors[i] = (1 << 29) / (kDctScales[i] * quantisation[i]);
}

Status JpegEncFunc_forwardDCT_SIMD(int16_t* coefficients, const uint8_t* samples, const int32_t* divisors,
                                   const int16_t*) {
    alignas(16) int16_t a[64], b[64];
    for (int32_t i = 0; i < 64; ++i) a[i] = samples[i];
    transform<kLevelShift>(b, a);
    transpose(a, b);
    transform<0>(b, a);
    for (int32_t i = 0; i < 64; ++i) {
        // Q2 with the fraction rounded up from 3/4.
        const int32_t quotient = (((b[i] * divisors[i]) >> 16) + 1) >> 2;
        coefficients[i] = toInt16(quotient);
    }
    return kOk;
}

}  // namespace KAV_ENGINE
