#include "qpanorama4/sharpen.h"

#include <cstdlib>

#include "core/numbers.h"
#include "image/image.h"
#include "image_proc/gauss_rows.h"
#include "image_proc/row_window.h"

namespace KAV_ENGINE {
namespace {

// Small differences are noise: up to a quarter of a grey level (five fraction bits) they do not count.
constexpr int32_t core(int32_t difference) {
    return difference - std::clamp(difference, -8, 8);
}

// Five rows filtered along the rows, blurred down the columns.
struct ColumnBlur {
    const uint16_t* rows[5];
    GaussTaps taps;

    ColumnBlur(const uint16_t* const* window, int32_t offset, const GaussTaps& taps) : taps(taps) {
        for (int32_t i = 0; i < 5; ++i) rows[i] = window[i] + offset;
    }

    // As groups of eight columns take it: each product by itself.
    int32_t grouped(int32_t x) const {
        const auto tap = [&](int32_t i) { return static_cast<int16_t>(taps.at[i]); };
        const auto pair = [&](int32_t i) { return static_cast<int16_t>(rows[2 - i][x] + rows[2 + i][x]); };
        return roundedProduct(pair(1), tap(1)) + (rows[2][x] * taps.at[0] >> 15) +
               roundedProduct(pair(2), tap(2));
    }

    int32_t exact(int32_t x) const {
        return (taps.at[2] * (rows[0][x] + rows[4][x]) + taps.at[1] * (rows[1][x] + rows[3][x]) +
                taps.at[0] * rows[2][x] + 16384) >>
               15;
    }
};

// Groups of eight columns drop small differences before the gain, the rest after it.
void sharpenRow(uint8_t* out, const uint8_t* in, int32_t width, const ColumnBlur& a, const ColumnBlur& b,
                int32_t gain) {
    int32_t x = 0;
    for (; x < (width & ~7); ++x) {
        const int32_t detail = std::clamp(32 * core(b.grouped(x) - a.grouped(x)), -32768, 32767);
        out[x] = toByte((8 * in[x] + ((detail * gain + 16384) >> 15) + 4) >> 3);
    }
    for (; x < width; ++x) {
        const int32_t detail = core(((b.exact(x) - a.exact(x)) * gain + 128) >> 8);
        out[x] = toByte((32 * in[x] + detail + 16) >> 5);
    }
}

// The pixels on both sides of one along a direction, as offsets into the plane.
struct Direction {
    int32_t radius, count;
    ptrdiff_t offsets[62];

    Direction(int32_t dx, int32_t dy, ptrdiff_t pitch) : count(0) {
        constexpr int32_t kLongest = 32;
        dx = std::clamp(dx, -kLongest, kLongest);
        dy = std::clamp(dy, -kLongest, kLongest);
        radius = std::max(std::abs(dx), std::abs(dy));
        for (int32_t k = 1; k < radius; ++k) {
            const ptrdiff_t offset = k * dy / radius * pitch + k * dx / radius;
            offsets[count++] = offset;
            offsets[count++] = -offset;
        }
    }
};

void sharpenAlong(uint8_t* out, const uint8_t* in, int32_t count, const Direction& direction) {
    constexpr int32_t kChunk = 64;
    const int32_t share = 32768 / (direction.count + 1);
    for (int32_t done = 0; done < count; done += kChunk) {
        const int32_t length = std::min(kChunk, count - done);
        int32_t sums[kChunk] = {};
        for (int32_t k = 0; k < direction.count; ++k) {
            const uint8_t* sample = in + done + direction.offsets[k];
            for (int32_t i = 0; i < length; ++i) sums[i] += sample[i];
        }
        for (int32_t i = 0; i < length; ++i) {
            const int32_t pixel = in[done + i];
            const int32_t detail = (32 * (direction.count * pixel - sums[i]) * share + 16384) >> 15;
            out[done + i] = static_cast<uint8_t>(std::clamp((8 * pixel + detail + 4) >> 3, 1, 255));
        }
    }
}

}  // namespace

Status QP4_unsharp(ParallelExecutor* executor, Heap2* heap, Image* dst, const Image* src, double sigmaA,
                   double sigmaB, double amount, int32_t horizontal) {
    const auto wide = [](double sigma) { return makeGaussTaps(5, sigma * 1.2, 1.0); };
    const auto narrow = [](double sigma) { return makeGaussTaps(5, sigma / 1.2, 1.0); };
    const GaussTaps rowsA = horizontal ? wide(sigmaA) : narrow(sigmaA);
    const GaussTaps rowsB = horizontal ? wide(sigmaB) : narrow(sigmaB);
    const GaussTaps columnsA = horizontal ? narrow(sigmaA) : wide(sigmaA);
    const GaussTaps columnsB = horizontal ? narrow(sigmaB) : wide(sigmaB);
    const int32_t gain = std::clamp(toInt32(amount), -32768, 32767);
    const int32_t width = src->width;
    return slideRows<2, uint16_t>(
        heap, executor, src->height, 2 * width,
        [&](uint16_t* out, int32_t y) {
            gaussRow<2, 1, false>(out, rowOf(src, y), width, rowsA);
            gaussRow<2, 1, false>(out + width, rowOf(src, y), width, rowsB);
        },
        [&](int32_t y, const uint16_t* const* window) {
            sharpenRow(rowOf(dst, y), rowOf(src, y), width, ColumnBlur(window, 0, columnsA),
                       ColumnBlur(window, width, columnsB), gain);
        });
}

Status QPanorama4ImageFunc_unsharp_dir_pel(Pel* pel, Image* dst, const Image* src, int32_t dx, int32_t dy) {
    const Direction direction(dx, dy, src->pitch0);
    const int32_t border = direction.radius, inner = dst->width - 2 * border;
    return forBands(pel, dst->height, [&](Band band) {
        for (int32_t y = band.begin; y < band.end; ++y) {
            const uint8_t* in = rowOf(src, y);
            uint8_t* out = rowOf(dst, y);
            for (int32_t x = 0; x < dst->width; ++x) out[x] = std::max<uint8_t>(in[x], 1);
            if (direction.count > 1 && y > border && y < src->height - border)
                sharpenAlong(out + border, in + border, inner, direction);
        }
        return kOk;
    });
}

}  // namespace KAV_ENGINE
