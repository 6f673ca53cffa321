// All arithmetic is 16-bit and runs on the eight lanes of a row of coefficients at once. The full transform
// is the one of Arai, Agui and Nakajima, whose scaling the dequantisation carries; the smaller ones
// approximate the means of its samples.
#include "jpeg/decoder/idct.h"

#include <algorithm>
#include <cstring>

#include "core/wide_vectors.h"
#include "jpeg/dct_tables.h"

namespace KAV_ENGINE {

namespace {

// This is also the number of 16-bit lanes in the 16-byte Vector, so transpose() can copy one row
// into one vector.
constexpr int32_t kLanes = 8;

using Vector = int16_t __attribute__((vector_size(16)));

// Keeps the low 16 bits, as a vector lane does: 32767 + 1 becomes -32768. A chain of sums may
// overflow on the way and still end right if its final value fits, but an overflowed value that
// enters times() or twice() does not recover.
constexpr int16_t wrap(int32_t value) {
    return static_cast<int16_t>(value);
}

// Q15 factors.
constexpr int32_t kSqrtHalf = 23170;
constexpr int32_t kCosPi8 = 30274;
constexpr int32_t kSqrt2SinPi8 = 17734;
constexpr int32_t kHalfSqrt2CosPi8 = 21407;

// value * factor / 32768, rounded down, for factors of 1/2 to 1: the high half of a 16-bit product with
// 2 * factor - 65536, which vector units have an instruction for, is short by `value`.
template <int32_t factor>
inline int16_t times(int16_t value) {
    // With kSqrtHalf, `rest` is -19196. For a value of 100 the product -1919600 >> 16 is -30, and
    // adding 100 gives 70, which is 70.71 rounded down.
    constexpr int32_t rest = 2 * factor - 65536;
    static_assert(rest >= -32768 && rest < 0);
    return wrap((value * rest >> 16) + value);
}

// The same for a negative factor, which rounds down too.
template <int32_t factor>
inline int16_t timesMinus(int16_t value) {
    // With kHalfSqrt2CosPi8, `rest` is 22722. For 100 the shifted product is 34, and 34 - 100 =
    // -66 is -65.33 rounded down.
    constexpr int32_t rest = 65536 - 2 * factor;
    static_assert(rest > 0 && rest <= 32767);
    return wrap((value * rest >> 16) - value);
}

// Twice the value, held in 16 bits.
inline int16_t twice(int16_t value) {
    // Clamping first makes the doubling saturate: -20000 gives -32768. The added 1 lets values
    // from 16384 up reach 32767, while 16383 gives 32766.
    const int16_t held = std::min<int16_t>(std::max<int16_t>(value, -16384), 16383);
    return wrap(held + held + (value > 16383));
}

// Each pass transforms the eight columns of `rows` in place.
void pass8(int16_t (*rows)[kLanes]) {
    for (int32_t lane = 0; lane < kLanes; ++lane) {
        const int16_t x0 = rows[0][lane], x1 = rows[1][lane], x2 = rows[2][lane], x3 = rows[3][lane];
        const int16_t x4 = rows[4][lane], x5 = rows[5][lane], x6 = rows[6][lane], x7 = rows[7][lane];

        // The even part: e0 to e3 are the halves that row y shares with row 7 - y.
        const int16_t t10 = wrap(x0 + x4);
        const int16_t t11 = wrap(x0 - x4);
        const int16_t t13 = wrap(x2 + x6);
        // times() takes no factor of 1 or more, so the square root of 2 is made by doubling the
        // value and then multiplying by its half, 0.7071.
        const int16_t t12 = wrap(times<kSqrtHalf>(twice(wrap(x2 - x6))) - t13);
        const int16_t e0 = wrap(t10 + t13);
        const int16_t e3 = wrap(t10 - t13);
        const int16_t e1 = wrap(t11 + t12);
        const int16_t e2 = wrap(t11 - t12);

        // The odd part: o7 to o4 are each added to one row and subtracted from its mirror. They
        // build on one another, so their order is fixed.
        const int16_t z13 = wrap(x5 + x3);
        const int16_t z10 = wrap(x5 - x3);
        const int16_t z11 = wrap(x1 + x7);
        const int16_t z12 = wrap(x1 - x7);
        const int16_t o7 = wrap(z11 + z13);
        const int16_t w11 = times<kSqrtHalf>(twice(wrap(z11 - z13)));
        // z5 is the product shared by w10 and w12, which saves a multiplication. Its effective
        // factor is 2 * 0.9239 = 1.8478.
        const int16_t z5 = times<kCosPi8>(twice(wrap(z10 + z12)));
        const int16_t w10 = wrap(times<kSqrt2SinPi8>(twice(z12)) - z5);
        // The factor here is -2.6131, that is 4 * 0.6533. One doubling comes before the product
        // and one after it, and both saturate.
        const int16_t w12 = wrap(twice(timesMinus<kHalfSqrt2CosPi8>(twice(z10))) + z5);
        const int16_t o6 = wrap(w12 - o7);
        const int16_t o5 = wrap(w11 - o6);
        const int16_t o4 = wrap(w10 + o5);

        rows[0][lane] = wrap(e0 + o7);
        rows[7][lane] = wrap(e0 - o7);
        rows[1][lane] = wrap(e1 + o6);
        rows[6][lane] = wrap(e1 - o6);
        rows[2][lane] = wrap(e2 + o5);
        rows[5][lane] = wrap(e2 - o5);
        // Here the sum belongs to the lower row, unlike in the three pairs above, because o4 comes
        // out with the opposite sign.
        rows[4][lane] = wrap(e3 + o4);
        rows[3][lane] = wrap(e3 - o4);
    }
}

// A four-point transform: rows 0 and 3 are ea plus and minus oa, rows 1 and 2 are eb minus and
// plus ob. Sharing t gives oa = 0.9239 * x1 + 0.3827 * x3 and ob = 0.9239 * x3 - 0.3827 * x1 with
// three products in place of four.
void pass4(int16_t (*rows)[kLanes]) {
    for (int32_t lane = 0; lane < kLanes; ++lane) {
        const int16_t x0 = rows[0][lane], x1 = rows[1][lane], x2 = rows[2][lane], x3 = rows[3][lane];
        const int16_t h = times<kSqrtHalf>(x2);
        const int16_t ea = wrap(x0 + h);
        const int16_t eb = wrap(x0 - h);
        const int16_t t = times<kCosPi8>(wrap(x1 - x3));
        const int16_t oa = wrap(times<kHalfSqrt2CosPi8>(twice(x3)) + t);
        const int16_t ob = wrap(times<kSqrt2SinPi8>(x1) - t);
        rows[0][lane] = wrap(ea + oa);
        rows[1][lane] = wrap(eb - ob);
        rows[2][lane] = wrap(eb + ob);
        rows[3][lane] = wrap(ea - oa);
    }
}

void pass2(int16_t (*rows)[kLanes]) {
    for (int32_t lane = 0; lane < kLanes; ++lane) {
        const int16_t x0 = rows[0][lane];
        const int16_t odd = times<kHalfSqrt2CosPi8>(rows[1][lane]);
        rows[0][lane] = wrap(x0 + odd);
        rows[1][lane] = wrap(x0 - odd);
    }
}

// A round moves the element at index 8 * row + lane to the index whose six bits are rotated left
// by one. Three rounds therefore swap the row bits with the lane bits: row 1, lane 2 goes through
// indices 10, 20, 40 and 17, which is row 2, lane 1.
void transpose(int16_t (*rows)[kLanes]) {
    Vector a[8], b[8];
    std::memcpy(a, rows, sizeof(a));
    // Three rounds of interleaving row i with row i + 4.
    for (int32_t round = 0; round < 3; ++round) {
        for (int32_t i = 0; i < 4; ++i) {
            b[2 * i] = __builtin_shufflevector(a[i], a[i + 4], 0, 8, 1, 9, 2, 10, 3, 11);
            b[2 * i + 1] = __builtin_shufflevector(a[i], a[i + 4], 4, 12, 5, 13, 6, 14, 7, 15);
        }
        std::memcpy(a, b, sizeof(a));
    }
    std::memcpy(rows, a, sizeof(a));
}

// Of the five bits dropped, two are the fraction bits of dequantiser() and three are the division
// by 8 of the two-dimensional transform. A dequantised DC of 80 arrives as 320, and 320 >> 5 = 10
// gives sample 138.
constexpr uint8_t toSample(int16_t value) {
    return static_cast<uint8_t>(std::clamp(value >> 5, -128, 127) + 128);
}

// Both passes work on the first `points` rows and columns.
template <void (*pass)(int16_t (*)[kLanes]), int32_t points>
void transform(uint8_t* samples, const int16_t* block, const uint16_t* quant) {
    // The rows beyond `points` have to be zero: the transposition turns them into the right-hand
    // lanes, which the second pass also transforms. With 4 points, bytes 4 to 7 of each written
    // row thus become 128.
    alignas(16) int16_t rows[8][kLanes] = {};
    for (int32_t u = 0; u < points; ++u) {
        for (int32_t lane = 0; lane < kLanes; ++lane) {
            // The widest product, -32768 * 65535, still fits in 32 bits before it is cut to 16.
            rows[u][lane] = wrap(block[kLanes * u + lane] * quant[kLanes * u + lane]);
        }
    }
    pass(rows);
    // The first pass turns u into x along the rows. Transposed, x lies along the lanes and v along
    // the rows, so the second pass leaves the samples in raster order and no second transposition
    // is needed.
    transpose(rows);
    pass(rows);
    for (int32_t y = 0; y < points; ++y) {
        for (int32_t lane = 0; lane < kLanes; ++lane) {
            samples[kLanes * y + lane] = toSample(rows[y][lane]);
        }
    }
}

// Blocks of one grey are common, and their transform is known.
bool isFlat(const int16_t* block) {
    int16_t any = 0;
    // Position 0, the DC, is left out. The values are ORed without an early exit, which suits
    // vector code.
    for (int32_t k = 8; k < 64; ++k) any |= block[k];
    for (int32_t k = 1; k < 8; ++k) any |= block[k];
    return any == 0;
}

// A coefficient that takes a gain, with its partner of swapped frequencies, and the gain's slope in Q15.
struct Sharpened {
    int32_t u, v, slope;
};

constexpr Sharpened kSharpened8[] = {{2, 7, 52429},  {3, 7, 58982}, {4, 7, 75367}, {5, 7, 91750},
                                     {6, 7, 114688}, {5, 6, 62260}, {6, 6, 96027}, {7, 7, 114688}};
constexpr Sharpened kSharpened4[] = {
    {0, 3, 45875}, {1, 3, 58982}, {2, 2, 32768}, {2, 3, 91750}, {3, 3, 114688}};
constexpr Sharpened kSharpened2[] = {{0, 1, 49152}, {1, 1, 90112}};
constexpr Sharpened kSharpened1[] = {{0, 1, 26214}};

template <size_t count>
Status setGains(int32_t* gains, int32_t sharpness, int32_t base, const Sharpened (&table)[count]) {
    // Positions outside the table, the DC among them, keep a gain of 1.0, so sharpening leaves a
    // flat block as it is.
    std::fill_n(gains, 64, 256);
    for (const Sharpened& entry : table) {
        // At sharpness 255 a slope of 114688 (3.5) adds 892, so with a base of 256 the gain is
        // 1148, about 4.5 times.
        const int32_t gain = base + (entry.slope * sharpness >> 15);
        gains[8 * entry.u + entry.v] = gains[8 * entry.v + entry.u] = gain;
    }
    return kOk;
}

template <size_t count>
void sharpen(int16_t* block, const int32_t* gains, const Sharpened (&table)[count]) {
    const Sharpened& strongest = table[count - 1];
    // The last entry of each table has its largest slope. If that gain is still 256, so are the
    // others, and the block can stay untouched.
    if (gains[8 * strongest.u + strongest.v] == 256) return;
    const auto apply = [&](int32_t position) {
        block[position] = wrap((gains[position] * block[position] + 128) >> 8);
    };
    for (const Sharpened& entry : table) {
        apply(8 * entry.u + entry.v);
        // An entry on the diagonal is its own partner and must take its gain only once.
        if (entry.u != entry.v) apply(8 * entry.v + entry.u);
    }
}

}  // namespace

Status JpegDecFunc_inverseDCT8x8NEON(uint8_t samples[64], int16_t block[64], const uint16_t quant[64],
                                     const void*, const int32_t gains[64]) {
    if (isFlat(block)) {
        // With the DC alone, both passes would copy it to all 64 places, so one conversion is
        // enough.
        std::memset(samples, toSample(wrap(block[0] * quant[0])), 64);
        return kOk;
    }
    sharpen(block, gains, kSharpened8);
    transform<pass8, 8>(samples, block, quant);
    return kOk;
}

Status JpegDecFunc_inverseDCT4x4NEON(uint8_t samples[64], int16_t block[64], const uint16_t quant[64],
                                     const void*, const int32_t gains[64]) {
    sharpen(block, gains, kSharpened4);
    transform<pass4, 4>(samples, block, quant);
    return kOk;
}

Status JpegDecFunc_inverseDCT2x2NEON(uint8_t samples[64], int16_t block[64], const uint16_t quant[64],
                                     const void*, const int32_t gains[64]) {
    sharpen(block, gains, kSharpened2);
    transform<pass2, 2>(samples, block, quant);
    return kOk;
}

// One sample stands for the block: without sharpness its mean.
Status JpegDecFunc_inverseDCT1x1NEON(uint8_t samples[64], int16_t block[64], const uint16_t quant[64],
                                     const void*, const int32_t gains[64]) {
    sharpen(block, gains, kSharpened1);
    // The diagonal coefficient would otherwise reach sample 0 too. Of the AC coefficients only (0,
    // 1) and (1, 0) are left, weighted by their gains.
    block[8 + 1] = 0;
    transform<pass2, 2>(samples, block, quant);
    return kOk;
}

Status JpegDecIDCTFunc8x8_initSharpnessGain(int32_t gains[64], int32_t sharpness) {
    return setGains(gains, sharpness, 256, kSharpened8);
}

Status JpegDecIDCTFunc4x4_initSharpnessGain(int32_t gains[64], int32_t sharpness) {
    return setGains(gains, sharpness, 256, kSharpened4);
}

Status JpegDecIDCTFunc2x2_initSharpnessGain(int32_t gains[64], int32_t sharpness) {
    return setGains(gains, sharpness, 256, kSharpened2);
}

Status JpegDecIDCTFunc1x1_initSharpnessGain(int32_t gains[64], int32_t sharpness) {
    // With a base of 0 the two coefficients vanish at sharpness 0, which leaves the mean. At 255
    // the gain is 203, so it never reaches the 256 at which sharpen() would skip the block.
    return setGains(gains, sharpness, 0, kSharpened1);
}

// Adding 2048, half the divisor, rounds the scaled step to the nearest integer. The result must
// fit in 16 bits.
uint16_t dequantiser(int32_t position, uint32_t step) {
    return static_cast<uint16_t>((kDctScales[position] * step + 2048) >> 12);
}

}  // namespace KAV_ENGINE
