// Small separable Gaussians: the taps, the pass along rows and the pass across them. Between the passes,
// 8-bit samples carry five fraction bits. Groups of eight columns may round otherwise than the rest of a row;
// which form a sample gets follows from its column alone.
#pragma once

#include <algorithm>
#include <type_traits>

#include "core/numbers.h"
#include "core/wide_vectors.h"
#include "image_proc/planes.h"

namespace KAV_ENGINE {

// A symmetric kernel in Q15: at[k] weighs each of the two samples at distance k. The whole kernel adds up to
// 32768, the centre taking what rounding leaves.
struct GaussTaps {
    uint16_t at[4];
};

// `count` is odd and at most 7. A tap is its weight plus `rounding`, truncated.
GaussTaps makeGaussTaps(int32_t count, double sigma, double rounding = 0.5);

// The same as `count` signed taps from end to end, in which a centre of 32768 is 0x8000. Refuses other
// counts.
Status writeGaussTaps(int16_t* out, int32_t count, double sigma, double rounding = 0.5);

// The luma of a row that has kRun bytes of it in every kStep.
template <class Byte, int kRun, int kStep>
struct LumaRow {
    static constexpr bool kHasGroups = kRun == 1;  // luma in pairs takes exact sums in all columns

    Byte* first;

    Byte& operator[](int32_t x) const { return first[x / kRun * kStep + x % kRun]; }
    LumaRow from(int32_t x) const { return {&(*this)[x]}; }  // at the start of a run
};
template <class Byte>
using PlaneLuma = LumaRow<Byte, 1, 1>;
template <class Byte>
using AlternateLuma = LumaRow<Byte, 1, 2>;  // YUYV, UYVY
template <class Byte>
using PairedLuma = LumaRow<Byte, 2, 4>;  // YYUV, UVYY

namespace gauss {

template <class Row>
using SampleOf = std::remove_cvref_t<decltype(std::declval<Row>()[0])>;

// A pair of mirrored samples; that of two 8-bit samples leaves room for the fast 16-bit products.
template <class Sample>
using Pair = std::conditional_t<sizeof(Sample) == 1, uint16_t, uint32_t>;

// (pair * tap) with the row's fraction bits, truncated.
template <class Sample>
constexpr uint16_t truncatedTerm(Pair<Sample> pair, uint16_t tap) {
    if constexpr (sizeof(Sample) == 1) {
        // The high half of a 16-bit product, for which processors have an instruction.
        return static_cast<uint16_t>(uint32_t{static_cast<uint16_t>(pair << 6)} * tap >> 16);
    } else {
        return static_cast<uint16_t>(pair * tap >> 15);
    }
}

template <class Sample>
constexpr int32_t kRowShift = sizeof(Sample) == 1 ? 10 : 15;

// Columns whose neighbours may lie beyond the row.
template <int kRadius, int kChannels, class Row>
void filterEdge(uint16_t* out, Row in, int32_t begin, int32_t end, int32_t width, const GaussTaps& taps) {
    using Sample = SampleOf<Row>;
    for (int32_t x = begin; x < end; ++x) {
        for (int32_t c = 0; c < kChannels; ++c) {
            const auto at = [&](int32_t column) {
                return uint32_t{in[std::clamp(column, 0, width - 1) * kChannels + c]};
            };
            uint32_t sum = at(x) * taps.at[0] + (1 << (kRowShift<Sample> - 1));
            for (int32_t k = 1; k <= kRadius; ++k) sum += (at(x - k) + at(x + k)) * taps.at[k];
            out[x * kChannels + c] = static_cast<uint16_t>(sum >> kRowShift<Sample>);
        }
    }
}

}  // namespace gauss

// Filters a row of `width` pixels of interleaved channels; samples beyond its ends repeat the last ones. Sums
// are rounded, but with kTruncates the columns in groups of eight take truncated terms. `in` is a pointer or
// a LumaRow.
template <int kRadius, int kChannels, bool kTruncates, class Row>
KAV_WIDE_VECTORS void gaussRow(uint16_t* __restrict out, Row in, int32_t width, const GaussTaps& taps) {
    using Sample = gauss::SampleOf<Row>;
    using Pair = gauss::Pair<Sample>;
    constexpr int32_t kShift = gauss::kRowShift<Sample>, kHalf = 1 << (kShift - 1);
    const uint16_t t0 = taps.at[0], t1 = taps.at[1], t2 = taps.at[2], t3 = taps.at[3];
    const auto pair = [in](int32_t i, int32_t k) {
        return static_cast<Pair>(in[i - k * kChannels] + in[i + k * kChannels]);
    };
    // The groups begin at column kFirst and leave at least the last five.
    constexpr int32_t kFirst = kRadius + 1;
    const int32_t groups = kFirst + (kTruncates ? std::max(width - kFirst - 5, 0) & ~7 : 0);
    const int32_t inner = std::max(kFirst, width - kRadius);

    gauss::filterEdge<kRadius, kChannels>(out, in, 0, std::min(kFirst, width), width, taps);
    int32_t i = kFirst * kChannels;
    for (; i < groups * kChannels; ++i) {
        uint16_t sum = gauss::truncatedTerm<Sample>(in[i], t0);
        if constexpr (kRadius >= 1) sum += gauss::truncatedTerm<Sample>(pair(i, 1), t1);
        if constexpr (kRadius >= 2) sum += gauss::truncatedTerm<Sample>(pair(i, 2), t2);
        if constexpr (kRadius >= 3) sum += gauss::truncatedTerm<Sample>(pair(i, 3), t3);
        out[i] = sum;
    }
    for (; i < inner * kChannels; ++i) {
        uint32_t sum = uint32_t{in[i]} * t0 + kHalf;
        if constexpr (kRadius >= 1) sum += uint32_t{pair(i, 1)} * t1;
        if constexpr (kRadius >= 2) sum += uint32_t{pair(i, 2)} * t2;
        if constexpr (kRadius >= 3) sum += uint32_t{pair(i, 3)} * t3;
        out[i] = static_cast<uint16_t>(sum >> kShift);
    }
    gauss::filterEdge<kRadius, kChannels>(out, in, inner, width, width, taps);
}

// Combines seven filtered rows into one of `count` 8-bit samples. In groups of eight each product is rounded;
// the rest takes one exact sum (kExactTail) or seven rounded products.
template <bool kExactTail>
KAV_WIDE_VECTORS void gaussColumn(uint8_t* __restrict out, const uint16_t* const* rows, int32_t count,
                                  const GaussTaps& taps) {
    // As signed numbers, which the values fit and the fast products need.
    const auto row = [rows](int32_t i) { return reinterpret_cast<const int16_t*>(rows[i]); };
    const int16_t *r0 = row(0), *r1 = row(1), *r2 = row(2), *r3 = row(3), *r4 = row(4), *r5 = row(5),
                  *r6 = row(6);
    // The centre can be 32768, which 16 bits do not hold. For values up to 16384 one less gives the same.
    const auto centre = static_cast<uint16_t>(taps.at[0] - taps.at[0] / 32768);
    const auto t0 = static_cast<int16_t>(centre);
    const auto t1 = static_cast<int16_t>(taps.at[1]), t2 = static_cast<int16_t>(taps.at[2]),
               t3 = static_cast<int16_t>(taps.at[3]);
    int32_t x = 0;
    for (; x < (count & ~7); ++x) {
        const auto sum = static_cast<int16_t>(roundedProduct(r3[x], t0) +
                                              roundedProduct(static_cast<int16_t>(r2[x] + r4[x]), t1) +
                                              roundedProduct(static_cast<int16_t>(r1[x] + r5[x]), t2) +
                                              roundedProduct(static_cast<int16_t>(r0[x] + r6[x]), t3));
        const auto rounded = static_cast<int16_t>(static_cast<int16_t>(sum + 16) >> 5);
        out[x] = static_cast<uint8_t>(std::clamp<int16_t>(rounded, 0, 255));
    }
    for (; x < count; ++x) {
        if constexpr (kExactTail) {
            const int32_t sum = r3[x] * taps.at[0] + (r2[x] + r4[x]) * taps.at[1] +
                                (r1[x] + r5[x]) * taps.at[2] + (r0[x] + r6[x]) * taps.at[3];
            out[x] = static_cast<uint8_t>((sum + 524288) >> 20);
        } else {
            int32_t sum = 0;
            for (int32_t k = 0; k < 7; ++k) sum += (rows[k][x] * taps.at[std::abs(k - 3)] + 16384) >> 15;
            out[x] = toByte((sum + 16) >> 5);
        }
    }
}

// The same for 2 * kRadius + 1 rows of 16-bit samples: truncated terms in groups of eight, one rounded sum
// after them.
template <int kRadius>
KAV_WIDE_VECTORS void gaussColumn16(Stored<uint16_t>* __restrict out, const uint16_t* const* rows,
                                    int32_t count, GaussTaps taps) {
    const auto term = [=](int32_t k, int32_t x) {
        const uint32_t pair = rows[kRadius - k][x] + (k > 0 ? rows[kRadius + k][x] : 0);
        return pair * taps.at[k];
    };
    int32_t x = 0;
    for (; x < (count & ~7); ++x) {
        uint32_t sum = 0;
        for (int32_t k = 0; k <= kRadius; ++k) sum += term(k, x) >> 15;
        out[x] = static_cast<uint16_t>(sum);
    }
    for (; x < count; ++x) {
        uint32_t sum = 16384;
        for (int32_t k = 0; k <= kRadius; ++k) sum += term(k, x);
        out[x] = static_cast<uint16_t>(sum >> 15);
    }
}

// The next two blur `count` columns from `first` on down 2 * kRadius + 1 filtered rows of 8-bit samples, and
// keep the fraction bits. Here each product is rounded by itself, or the centre's is truncated.
template <int kRadius, bool kTruncatesCentre>
KAV_WIDE_VECTORS void gaussColumnTerms(int16_t* __restrict out, const uint16_t* const* rows, int32_t first,
                                       int32_t count, const GaussTaps& taps) {
    const auto pairTerm = [=](int32_t k, int32_t x) {
        return roundedProduct(static_cast<int16_t>(rows[kRadius - k][x] + rows[kRadius + k][x]),
                              static_cast<int16_t>(taps.at[k]));
    };
    const uint16_t t0 = taps.at[0];
    for (int32_t i = 0; i < count; ++i) {
        const int32_t x = first + i;
        const uint16_t centre = rows[kRadius][x];
        int32_t sum = kTruncatesCentre ? uint32_t{static_cast<uint16_t>(centre << 1)} * t0 >> 16
                                       : (uint32_t{centre} * t0 + 16384) >> 15;
        if constexpr (kRadius >= 1) sum += pairTerm(1, x);
        if constexpr (kRadius >= 2) sum += pairTerm(2, x);
        if constexpr (kRadius >= 3) sum += pairTerm(3, x);
        out[i] = static_cast<int16_t>(sum);
    }
}

// Here the exact sum is rounded.
template <int kRadius>
void gaussColumnSum(int16_t* __restrict out, const uint16_t* const* rows, int32_t first, int32_t count,
                    const GaussTaps& taps) {
    for (int32_t x = first; x < first + count; ++x) {
        int32_t sum = rows[kRadius][x] * taps.at[0] + 16384;
        for (int32_t k = 1; k <= kRadius; ++k) {
            sum += (rows[kRadius - k][x] + rows[kRadius + k][x]) * taps.at[k];
        }
        out[x - first] = static_cast<int16_t>(sum >> 15);
    }
}

}  // namespace KAV_ENGINE
