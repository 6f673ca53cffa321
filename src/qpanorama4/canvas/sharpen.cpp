#include "qpanorama4/canvas/sharpen.h"

#include <cstdlib>
#include <cstring>

#include "core/numbers.h"
#include "core/wide_vectors.h"
#include "image/image.h"
#include "image_proc/gauss_rows.h"
#include "image_proc/planes.h"
#include "image_proc/row_window.h"

namespace KAV_ENGINE {
namespace {

// Small differences are noise: up to a quarter of a grey level (five fraction bits) they do not count.
constexpr int32_t core(int32_t difference) {
    return difference - std::clamp(difference, -8, 8);
}

constexpr double kRoundsUp = 1.0;  // so that no tap is 0
constexpr int32_t kChunk = 64;     // pixels at a time

// The rows hold `width` values for blur A, then as many for blur B. Groups of eight columns drop small
// differences before the gain, the rest after it.
KAV_WIDE_VECTORS void sharpenRow(uint8_t* out, const uint8_t* in, int32_t width, const uint16_t* const* rows,
                                 const GaussTaps& tapsA, const GaussTaps& tapsB, int32_t gain) {
    const int32_t grouped = width & ~7;
    for (int32_t x = 0; x < grouped; x += kChunk) {
        const int32_t count = std::min(kChunk, grouped - x);
        int16_t a[kChunk], b[kChunk];
        gaussColumnTerms<2, true>(a, rows, x, count, tapsA);
        gaussColumnTerms<2, true>(b, rows, width + x, count, tapsB);
        uint8_t pixels[kChunk];  // `out` may be `in`
        std::memcpy(pixels, in + x, count);
        for (int32_t i = 0; i < count; ++i) {
            const int32_t detail = std::clamp(32 * core(b[i] - a[i]), -32768, 32767);
            out[x + i] = toByte((8 * pixels[i] + ((detail * gain + 16384) >> 15) + 4) >> 3);
        }
    }
    int16_t a[8], b[8];
    gaussColumnSum<2>(a, rows, grouped, width - grouped, tapsA);
    gaussColumnSum<2>(b, rows, width + grouped, width - grouped, tapsB);
    for (int32_t x = grouped; x < width; ++x) {
        const int32_t difference = b[x - grouped] - a[x - grouped];
        out[x] = toByte((32 * in[x] + core((difference * gain + 128) >> 8) + 16) >> 5);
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
    if (!covers(dst, src)) return kInvalidArgument;
    const auto wide = [](double sigma) { return makeGaussTaps(5, sigma * 1.2, kRoundsUp); };
    const auto narrow = [](double sigma) { return makeGaussTaps(5, sigma / 1.2, kRoundsUp); };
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
            sharpenRow(rowOf(dst, y), rowOf(src, y), width, window, columnsA, columnsB, gain);
        });
}

Status QP4_makeUnsharpKernel(int16_t* taps, const int32_t* count, double sigma) {
    return writeGaussTaps(taps, *count, sigma, kRoundsUp);
}

Status QPanorama4ImageFunc_unsharp_dir_pel(Pel* pel, Image* dst, const Image* src, int32_t dx, int32_t dy) {
    if (!covers(src, dst)) return kInvalidArgument;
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
