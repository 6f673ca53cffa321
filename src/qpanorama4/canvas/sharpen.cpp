#include "qpanorama4/canvas/sharpen.h"

#include <algorithm>
#include <cstdlib>

#include "core/numbers.h"
#include "core/wide_vectors.h"
#include "image/image.h"
#include "image_proc/gauss_pairs.h"
#include "image_proc/planes.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kNoise = 8;      // differences up to a quarter of a grey level do not count
constexpr double kRoundsUp = 1.0;  // so that no tap is 0
constexpr int32_t kChunk = 64;     // pixels at a time

// Wider in one direction than in the other.
Gaussian ovalGaussian(double sigma, bool isHorizontal) {
    const GaussTaps wide = makeGaussTaps(5, sigma * 1.2, kRoundsUp);
    const GaussTaps narrow = makeGaussTaps(5, sigma / 1.2, kRoundsUp);
    return isHorizontal ? Gaussian{wide, narrow} : Gaussian{narrow, wide};
}

// Groups of eight columns drop small differences before the gain, the rest after it. `out` may be `in`.
KAV_WIDE_VECTORS void sharpenRun(uint8_t* out, const uint8_t* in, const Run& __restrict run, int16_t gain) {
    const int32_t count = run.count;
    if (run.isGrouped) {
        KAV_INDEPENDENT_STEPS
        for (int32_t i = 0; i < count; ++i) {
            const int32_t detail =
                std::clamp(32 * core(run.gauss2[i] - run.gauss1[i], kNoise), -32768, 32767);
            out[i] = toByte((8 * in[i] + ((detail * gain + 16384) >> 15) + 4) >> 3);
        }
    } else {
        for (int32_t i = 0; i < count; ++i) {
            const int32_t detail = core(((run.gauss2[i] - run.gauss1[i]) * gain + 128) >> 8, kNoise);
            out[i] = toByte((32 * in[i] + detail + 16) >> 5);
        }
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
    const auto gain = static_cast<int16_t>(std::clamp(toInt32(amount), -32768, 32767));
    return forGaussPairs<2, Columns::kGrouped>(
        executor, heap, src, ovalGaussian(sigmaA, horizontal != 0), ovalGaussian(sigmaB, horizontal != 0),
        gaussRow<2, 1, false, const uint8_t*>,
        [&](const Run& run) { sharpenRun(rowOf(dst, run.y) + run.x, rowOf(src, run.y) + run.x, run, gain); });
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
