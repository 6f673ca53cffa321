#include "image_stab4/sharpen.h"

#include <algorithm>
#include <cstdlib>

#include "image/image.h"
#include "image_proc/gauss_pairs.h"
#include "qpanorama4/canvas/blur.h"

namespace KAV_ENGINE {
namespace {

// All sums along the rows are exact here.
template <int kRadius, Columns kColumns, class Workers, class UseRun>
Status forRuns(Workers* workers, Heap2* heap, const Image* src, double sigma1, double sigma2,
               const UseRun& useRun) {
    if (src->width < kNarrowestPlane) return kInvalidArgument;
    return forGaussPairs<kRadius, kColumns>(workers, heap, src, roundGaussian(kRadius, sigma1),
                                            roundGaussian(kRadius, sigma2),
                                            gaussRow<kRadius, 1, false, const uint8_t*>, useRun);
}

// Groups of eight drop small differences before the gain, the rest of the row after it.
struct Sharpening {
    int32_t amount;     // 256: once
    int32_t threshold;  // with five fraction bits

    Sharpening(double callersAmount, double callersThreshold)
        : amount(std::clamp(toInt32(callersAmount), -8192, 8191)),
          threshold(std::clamp(toInt32(callersThreshold * 32.0), -8192, 8192)) {}

    int32_t ofGroups(int32_t difference, int32_t gain) const {
        return (toInt16(32 * core(difference, threshold)) * gain + 16384) >> 15;
    }
    int32_t ofRest(int32_t difference, int32_t gain) const {
        return core((difference * gain + 128) >> 8, threshold);
    }
};

constexpr uint8_t addDetail(uint8_t pixel, int32_t detail) {
    return toByte((detail + 32 * pixel + 16) >> 5);
}

// `out` may be `in`.
KAV_WIDE_VECTORS void sharpenRun(uint8_t* out, const uint8_t* in, const Run& __restrict run,
                                 Sharpening sharpening) {
    const int32_t amount = sharpening.amount, count = run.count;
    if (run.isGrouped) {
        KAV_INDEPENDENT_STEPS
        for (int32_t i = 0; i < count; ++i) {
            out[i] = addDetail(in[i], sharpening.ofGroups(run.gauss2[i] - run.gauss1[i], 4 * amount));
        }
    } else {
        for (int32_t i = 0; i < count; ++i) {
            out[i] = addDetail(in[i], sharpening.ofRest(run.gauss2[i] - run.gauss1[i], amount));
        }
    }
}

KAV_WIDE_VECTORS void sharpenRunByMap(uint8_t* out, const uint8_t* in, const uint8_t* map,
                                      const Run& __restrict run, Sharpening sharpening) {
    const int32_t amount = sharpening.amount, count = run.count;
    const bool isGrouped = run.isGrouped;
    KAV_INDEPENDENT_STEPS
    for (int32_t i = 0; i < count; ++i) {
        const int32_t difference = run.gauss2[i] - run.gauss1[i];
        const int32_t detail =
            isGrouped ? sharpening.ofGroups(difference, toInt16((256 * map[i] * 4 * amount + 16384) >> 15))
                      : sharpening.ofRest(difference, (map[i] * amount) >> 7);
        out[i] = addDetail(in[i], detail);
    }
}

template <int kRadius, Columns kColumns, class Workers>
Status sharpenWithMap(Workers* workers, Heap2* heap, Image* dst, const Image* src, const Image* map,
                      double sigma1, double sigma2, double amount, double threshold) {
    if (!haveOneSize(dst, src) || !covers(map, src)) return kInvalidArgument;
    const Sharpening sharpening(amount, threshold);
    return forRuns<kRadius, kColumns>(workers, heap, src, sigma1, sigma2, [&](const Run& run) {
        sharpenRunByMap(rowOf(dst, run.y) + run.x, rowOf(src, run.y) + run.x, rowOf(map, run.y) + run.x, run,
                        sharpening);
    });
}

}  // namespace

Status ImageStab4ImageFunc_adaSharp5x5_uint8(ParallelExecutor* executor, Heap2* heap, Image* dst,
                                             const Image* src, double sigma1, double sigma2, double amount,
                                             double threshold) {
    if (!haveOneSize(dst, src)) return kInvalidArgument;
    const Sharpening sharpening(amount, threshold);
    return forRuns<2, Columns::kGrouped>(executor, heap, src, sigma1, sigma2, [&](const Run& run) {
        sharpenRun(rowOf(dst, run.y) + run.x, rowOf(src, run.y) + run.x, run, sharpening);
    });
}

Status ImageStab4ImageFunc_adaSharp5x5_uint8_withmap(ParallelExecutor* executor, Heap2* heap, Image* dst,
                                                     const Image* src, const Image* map, double sigma1,
                                                     double sigma2, double amount, double threshold) {
    return sharpenWithMap<2, Columns::kGrouped>(executor, heap, dst, src, map, sigma1, sigma2, amount,
                                                threshold);
}

Status ImageStab4ImageFunc_adaSharp7x7_uint8_withmap(ParallelExecutor* executor, Heap2* heap, Image* dst,
                                                     const Image* src, const Image* map, double sigma1,
                                                     double sigma2, double amount, double threshold) {
    return sharpenWithMap<3, Columns::kExact>(executor, heap, dst, src, map, sigma1, sigma2, amount,
                                              threshold);
}

Status ImageStab4ImageFunc_deconv_withmap(Pel* pel, Heap2* heap, Image* dst, const Image* src,
                                          const Image* map, double sigma1, double sigma2, double amount,
                                          double threshold) {
    return sharpenWithMap<3, Columns::kGrouped>(pel, heap, dst, src, map, sigma1, sigma2, amount, threshold);
}

Status ImageStab4ImageFunc_adaSharp7x7_uint8(ParallelExecutor* executor, Heap2* heap, Image* dst,
                                             const Image* src, double sigma1, double sigma2, double amount) {
    if (!haveOneSize(dst, src)) return kInvalidArgument;
    const Gain gain(amount);
    return forRuns<3, Columns::kGrouped>(executor, heap, src, sigma1, sigma2, [&](const Run& run) {
        uint8_t* out = rowOf(dst, run.y) + run.x;
        for (int32_t i = 0; i < run.count; ++i) {
            const int32_t detail = gain.times(run.gauss2[i] - run.gauss1[i], run.isGrouped);
            out[i] = toByte((detail + run.gauss2[i] + 16) >> 5);
        }
    });
}

Status ImageStab4ImageFunc_blur_uint8(ParallelExecutor* executor, Heap2* heap, Image* dst, const Image* src,
                                      double sigma) {
    if (src->width < kNarrowestPlane) return kInvalidArgument;
    return QPanorama4ImageFunc_blur_uint8(executor, heap, dst, src, sigma);
}

Status ImageStab4ImageFunc_blur_uint88(ParallelExecutor* executor, Heap2* heap, Image* dst, const Image* src,
                                       double sigma) {
    if (src->width < kNarrowestPlane) return kInvalidArgument;
    return QPanorama4ImageFunc_blur_uint88(executor, heap, dst, src, sigma);
}

Status ImageStab4ImageFunc_evalBlur(ParallelExecutor* executor, Heap2* heap, uint32_t* result,
                                    const Image* image, int32_t, int32_t, double sigma1, double sigma2) {
    uint32_t total = 0;
    *result = 0;
    const Status status =
        forRuns<3, Columns::kRoundedTerms>(executor, heap, image, sigma1, sigma2, [&](const Run& run) {
            uint32_t sum = 0;
            for (int32_t i = 0; i < run.count; ++i) sum += std::abs(run.gauss2[i] - run.gauss1[i]);
            __atomic_fetch_add(&total, sum, __ATOMIC_RELAXED);
        });
    if (status == kOk) *result = total;
    return status;
}

}  // namespace KAV_ENGINE
