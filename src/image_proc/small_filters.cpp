// Sharpening, Laplacian, averaging and rank filters. Nearly all are a fold (a sum, a maximum or a minimum)
// along the rows, the same fold across them, and a step that makes the result of it.
#include <algorithm>
#include <cstdlib>
#include <functional>

#include "core/numbers.h"
#include "core/wide_vectors.h"
#include "image_proc/filters.h"
#include "image_proc/planes.h"
#include "image_proc/row_window.h"

namespace KAV_ENGINE {
namespace {

constexpr std::plus<> kSum;
constexpr auto kLarger = [](auto a, auto b) { return std::max(a, b); };
constexpr auto kSmaller = [](auto a, auto b) { return std::min(a, b); };

// Folds at(-kRadius) to at(kRadius).
template <int kRadius, class Value, class Fold, class At>
Value folded(Fold fold, const At& at) {
    Value value = at(-kRadius);
    for (int32_t k = 1 - kRadius; k <= kRadius; ++k) value = static_cast<Value>(fold(value, Value{at(k)}));
    return value;
}

template <int kRadius, class Sample, class Value, class Fold>
KAV_WIDE_VECTORS void foldRow(Value* __restrict out, const Stored<Sample>* in, int32_t width, Fold fold) {
    const auto nearEdge = [&](int32_t x) {
        return folded<kRadius, Value>(
            fold, [&](int32_t k) -> Sample { return in[std::clamp(x + k, 0, width - 1)]; });
    };
    int32_t x = 0;
    for (; x < std::min(kRadius, width); ++x) out[x] = nearEdge(x);
    for (; x < width - kRadius; ++x) {
        out[x] = folded<kRadius, Value>(fold, [&](int32_t k) -> Sample { return in[x + k]; });
    }
    for (; x < width; ++x) out[x] = nearEdge(x);
}

// `out` may be `centres`.
template <int kRadius, class Sample, class Value, class Fold, class Finish>
KAV_WIDE_VECTORS void foldColumns(Stored<Sample>* out, const Stored<Sample>* centres,
                                  const Value* const* rows, int32_t width, Fold fold, Finish finish) {
    // Bytes may be part of anything: only a copy of the pointers is known to stay as it is.
    const Value* own[2 * kRadius + 1];
    std::copy_n(rows, 2 * kRadius + 1, own);
    KAV_INDEPENDENT_STEPS
    for (int32_t x = 0; x < width; ++x) {
        const Value window = folded<kRadius, Value>(fold, [&](int32_t k) { return own[kRadius + k][x]; });
        out[x] = finish(window, Sample{centres[x]});
    }
}

// Each pixel becomes finish(the fold of its window, the pixel). `Value` holds such a fold.
template <int kRadius, class Sample, class Value, class Fold, class Finish>
Status foldWindows(const ImageProc& proc, Image* dst, const Image* src, Fold fold, Finish finish) {
    const int32_t width = src->width;
    return slideRows<kRadius, Value>(
        proc.heap, proc.executor, src->height, width,
        [&](Value* out, int32_t y) { foldRow<kRadius, Sample>(out, samplesOf<Sample>(src, y), width, fold); },
        [&](int32_t y, const Value* const* rows) {
            foldColumns<kRadius, Sample>(samplesOf<Sample>(dst, y), samplesOf<Sample>(src, y), rows, width,
                                         fold, finish);
        });
}

// Times 3640 in Q15, rounded: a little less than a ninth, but flat areas keep their value. By a constant,
// compilers multiply faster in this form than in roundedProduct's.
constexpr int16_t ninthOf(int16_t sum) {
    return static_cast<int16_t>(highProduct<int16_t>(sum, 4 * 3640) + 1) >> 1;
}

// Adds (9 * centre - sum) * strength / 1024, rounded, to nine times the centre. All steps fit 16 bits.
class Sharpen {
  public:
    explicit Sharpen(int16_t strength)
        : whole_(static_cast<int16_t>(strength >> 10)),
          fraction_(static_cast<int16_t>((strength & 1023) << 5)),
          limit_(toInt16(kAmpleDetail * 1024 / (std::abs(strength) + 1))) {}

    uint8_t operator()(int16_t sum, int16_t centre) const {
        const int16_t difference = std::min(std::max<int16_t>(9 * centre - sum, -limit_), limit_);
        const int16_t detail = difference * whole_ + roundedProduct(difference, fraction_);
        const int16_t value = ninthOf(static_cast<int16_t>(9 * centre + detail));
        return static_cast<uint8_t>(std::min<int16_t>(std::max<int16_t>(value, 0), 255));
    }

  private:
    static constexpr int32_t kAmpleDetail = 4096;  // turns any pixel black or white

    int16_t whole_, fraction_;  // of the strength; the fraction in Q15
    int16_t limit_;             // differences beyond it change the result no more
};

constexpr auto kMean = [](int16_t sum, uint8_t) { return static_cast<uint8_t>(ninthOf(sum)); };

constexpr auto kByteLaplacian = [](int16_t sum, int16_t centre) {
    const auto difference = static_cast<int16_t>(9 * centre - sum);
    return static_cast<uint8_t>(std::min(static_cast<int16_t>(std::abs(difference)), int16_t{255}));
};

constexpr auto kWordLaplacian = [](int32_t sum, int32_t centre) {
    return static_cast<uint16_t>(std::abs(9 * centre - sum));
};

// The rows begin with column -1. Each difference is rounded, so their order is part of the result: no fold.
KAV_WIDE_VECTORS void floatLaplacianRow(Stored<float>* __restrict out, const float* const* rows,
                                        int32_t width) {
    const float *above = rows[0] + 1, *row = rows[1] + 1, *below = rows[2] + 1;
    for (int32_t x = 0; x < width; ++x) {
        out[x] = 8 * row[x] - row[x - 1] - row[x + 1] - above[x - 1] - above[x] - above[x + 1] -
                 below[x - 1] - below[x] - below[x + 1];
    }
}

Status floatLaplacian(const ImageProc& proc, Image* dst, const Image* src) {
    const int32_t width = src->width;
    return slideRows<1, float>(
        proc.heap, proc.executor, src->height, int64_t{width} + 2,
        [&](float* out, int32_t y) {
            std::memcpy(out + 1, rowOf(src, y), width * sizeof(float));
            out[0] = out[1];
            out[width + 1] = out[width];
        },
        [&](int32_t y, const float* const* rows) {
            floatLaplacianRow(samplesOf<float>(dst, y), rows, width);
        });
}

bool areBoth(ImageFormat format, const Image* dst, const Image* src) {
    return dst->format == format && src->format == format;
}

// The pairs of formats that every filter here takes.
bool isLumaToBytes(const Image* dst, const Image* src) {
    return dst->format == kUint8 && (src->format == kUint8 || isSemiplanar420(src->format));
}

bool areOneSemiplanarFormat(const Image* dst, const Image* src) {
    return dst->format == src->format && isSemiplanar420(src->format);
}

template <int kRadius, class Fold>
Status filterRank(const ImageProc& proc, Image* dst, const Image* src, Fold fold) {
    const bool isFloat = areBoth(kFloat, dst, src);
    if (!isFloat && !isLumaToBytes(dst, src)) return kInvalidArgument;
    if (isEmpty(*src)) return kOk;
    if (!haveOneSize(dst, src)) return kInvalidArgument;
    const auto asItIs = [](auto window, auto) { return window; };
    return isFloat ? foldWindows<kRadius, float, float>(proc, dst, src, fold, asItIs)
                   : foldWindows<kRadius, uint8_t, uint8_t>(proc, dst, src, fold, asItIs);
}

}  // namespace

Status ImageProc_filterSharpen(ImageProc* proc, Image* dst, const Image* src, int32_t strength) {
    if (!isLumaToBytes(dst, src) && !areOneSemiplanarFormat(dst, src) && !areBoth(kYuv420Planar, dst, src)) {
        return kInvalidArgument;
    }
    if (isEmpty(*src)) return kOk;
    if (!covers(dst, src)) return kInvalidArgument;
    return foldWindows<1, uint8_t, int16_t>({proc->heap, ifSeveralWorkers(proc->executor)}, dst, src, kSum,
                                            Sharpen(toInt16(strength)));
}

Status ImageProc_filterLaplacian(ImageProc* proc, Image* dst, const Image* src) {
    const bool isBytes = isLumaToBytes(dst, src) || areBoth(kYvu420Semiplanar, dst, src);
    const bool isFloat = areBoth(kFloat, dst, src);
    if (!isBytes && !isFloat && !areBoth(kUint16, dst, src)) return kInvalidArgument;
    if (isEmpty(*src)) return kOk;
    if (!covers(dst, src)) return kInvalidArgument;
    const ImageProc alone = {proc->heap, nullptr};
    if (isFloat) return floatLaplacian(alone, dst, src);
    return isBytes ? foldWindows<1, uint8_t, int16_t>(alone, dst, src, kSum, kByteLaplacian)
                   : foldWindows<1, uint16_t, int32_t>(alone, dst, src, kSum, kWordLaplacian);
}

Status ImageProc_filterAveraging3x3(ImageProc* proc, Image* dst, const Image* src) {
    if (!isLumaToBytes(dst, src) && !areOneSemiplanarFormat(dst, src)) return kUnsupported;
    if (isEmpty(*src)) return kOk;
    if (!haveOneSize(dst, src)) return kInvalidArgument;
    return foldWindows<1, uint8_t, int16_t>({proc->heap, ifSeveralWorkers(proc->executor)}, dst, src, kSum,
                                            kMean);
}

Status ImageProc_filterRankMax3x3(ImageProc* proc, Image* dst, const Image* src) {
    return filterRank<1>(*proc, dst, src, kLarger);
}

Status ImageProc_filterRankMin3x3(ImageProc* proc, Image* dst, const Image* src) {
    return filterRank<1>(*proc, dst, src, kSmaller);
}

Status ImageProc_filterRankMax5x5(ImageProc* proc, Image* dst, const Image* src) {
    return filterRank<2>({proc->heap, nullptr}, dst, src, kLarger);
}

}  // namespace KAV_ENGINE
