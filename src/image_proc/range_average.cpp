// Means over square windows in which each pixel is weighed by its grey level. A window is held as a histogram
// of 17 bins: one for each column slides down the image, and their sum slides along the row. So the time for
// a pixel does not depend on the radius.
#include <algorithm>
#include <cmath>

#include "concurrent/bands.h"
#include "core/heap.h"
#include "core/numbers.h"
#include "core/wide_vectors.h"
#include "image_proc/filters.h"
#include "image_proc/planes.h"
#include "math/raw_double.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kBins = 17;
constexpr int32_t kBinWidth = 16;  // grey levels; a pixel shares as many parts between the two nearest bins
constexpr int32_t kLargestRadius = 1 << 20;  // the sums of such a window still fit 63 bits

// The weights of the differences of grey levels from -kReach to kReach.
template <class Real>
class RangeTable {
  public:
    // 256 at the centre, and 256 / e at a difference of `spread`.
    static RangeTable gaussian(double spread) {
        RangeTable table;
        for (int32_t d = -kReach; d <= kReach; ++d) {
            const double distance = d / spread;
            table.weights_[kReach + d] = static_cast<Real>(RawDouble_exp(-(distance * distance)) * 256);
        }
        return table;
    }

    // Each weight becomes the sum of the whole parts of those within a bin's width.
    RangeTable widened() const {
        RangeTable table;
        for (int32_t d = -kReach; d <= kReach; ++d) {
            int32_t sum = 0;
            for (int32_t j = d - kBinWidth; j <= d + kBinWidth; ++j) {
                sum += toInt32(centre()[std::clamp(j, -kReach, kReach)]);
            }
            table.weights_[kReach + d] = static_cast<Real>(sum);
        }
        return table;
    }

    const Real* centre() const { return weights_ + kReach; }

  private:
    static constexpr int32_t kReach = 256;

    Real weights_[2 * kReach + 1];
};

// The members of the family. Each has
//   tableFor(sigma)        its weights
//   kHasValues             whether bins sum up the source's values; without, a bin stands for its own level
//   kWindows               2: a window of half the radius is added
//   kWeightShift           the bits that a weight image loses
//   binWeight(weight)      what it makes of a weight from the table
//   ownWeight(table)       what the centre weighs besides, so that no window is empty
//   mean(total, weight)    the result, before it is truncated
struct WeightedAveraging {
    using Real = float;
    static constexpr bool kHasValues = true;
    static constexpr int32_t kWindows = 1, kWeightShift = 0;

    static RangeTable<float> tableFor(int32_t sigma) {
        constexpr double kSpreadPerSigma = 4.315837280273438e-5;  // the root of 2, over 32768
        return RangeTable<float>::gaussian(sigma * kSpreadPerSigma);
    }
    static float binWeight(float weight) { return weight; }
    static float ownWeight(const float*) { return 1e-9f; }
    static double mean(float total, float weight) { return total / weight + 0.5; }
};

struct WeightedRefAveraging : WeightedAveraging {
    static float binWeight(float weight) { return weight > 1e-9 ? weight : 0; }
    static double mean(float total, float weight) { return total / weight; }
};

struct NoiseReduction : WeightedAveraging {
    static constexpr bool kHasValues = false;

    static RangeTable<float> tableFor(int32_t sigma) { return WeightedAveraging::tableFor(sigma).widened(); }
    static float ownWeight(const float* table) { return table[0]; }
    static double mean(float total, float weight) { return total / weight; }
};

struct TwoWindowAverage {
    using Real = double;
    static constexpr bool kHasValues = true;
    static constexpr int32_t kWindows = 2, kWeightShift = 3;

    static RangeTable<double> tableFor(int32_t sigma) {
        return RangeTable<double>::gaussian(sigma / 32768.0).widened();
    }
    static double binWeight(double weight) { return weight; }
    static double ownWeight(const double*) { return 0.001; }
    static double mean(double total, double weight) { return (total + 0.5 * weight) / weight; }
};

struct Inputs {
    const Image *src, *ref;
    const Image* weight = nullptr;  // null: every pixel weighs 1
};

template <class Member>
struct Job {
    Image* dst;
    Inputs inputs;
    const int32_t* rect;
    int32_t radius;
    const typename Member::Real* table;
};

template <class Member, class Sum>
struct Histogram {
    static constexpr int32_t kSums = Member::kHasValues ? 2 * kBins : kBins;

    Sum sums[kSums];  // the counts of the bins, then their values

    void addPixel(int32_t level, int32_t value, Sum weight) {
        const int32_t bin = level / kBinWidth;
        const Sum upper = level % kBinWidth * weight, lower = kBinWidth * weight - upper;
        sums[bin] += lower;
        sums[bin + 1] += upper;
        if constexpr (Member::kHasValues) {
            sums[kBins + bin] += lower * value;
            sums[kBins + bin + 1] += upper * value;
        }
    }
    void operator+=(const Histogram& __restrict other) {
        for (int32_t i = 0; i < kSums; ++i) sums[i] += other.sums[i];
    }
    void operator-=(const Histogram& __restrict other) {
        for (int32_t i = 0; i < kSums; ++i) sums[i] -= other.sums[i];
    }

    // For a centre of this value, and of this level in the reference. The order of the sums is part of the
    // result.
    uint8_t meanFor(int32_t level, int32_t value, const typename Member::Real* table) const {
        using Real = typename Member::Real;
        constexpr int32_t kLastLevel = Member::kHasValues ? 255 : 256;
        Real weight = Member::ownWeight(table), total = weight * static_cast<Real>(value);
#pragma GCC unroll kBins
        for (int32_t bin = 0; bin < kBins; ++bin) {
            const int32_t binLevel = kLastLevel * bin / (kBins - 1);
            const Real each = Member::binWeight(table[binLevel - level]);
            const Real all = each * static_cast<Real>(sums[bin]);
            weight += all;
            if constexpr (Member::kHasValues) {
                total += each * static_cast<Real>(sums[kBins + bin]);
            } else {
                total += all * static_cast<Real>(binLevel);
            }
        }
        return toByte(toInt32(Member::mean(total, weight)));
    }
};

// The histograms of the columns that the windows of a stripe reach. Rows and columns are named by the
// window's centre: to enter one adds the last that its window holds, to leave it takes away the first.
template <class Member, class Sum>
class WindowColumns {
  public:
    using Bins = Histogram<Member, Sum>;

    // Ready to enter row `top`.
    void start(Bins* columns, const Inputs& inputs, int32_t radius, int32_t left, int32_t right,
               int32_t top) {
        columns_ = columns;
        inputs_ = inputs;
        radius_ = radius;
        first_ = std::max(left - radius, 0);
        count_ = right - first_ + std::min(radius, inputs.src->width - right);
        std::fill_n(columns, count_, Bins{});
        const int32_t inside = std::min(radius, inputs.src->height - top);
        for (int32_t y = std::max(top - radius, 0); y < top + inside; ++y) addRow(y, 1);
        if (inside < radius) addRow(inputs.src->height - 1, radius - inside);
    }

    void enterRow(int32_t y) { addRow(y + std::min(radius_, inputs_.src->height - 1 - y), 1); }
    void leaveRow(int32_t y) {
        if (y >= radius_) addRow(y - radius_, -1);
    }

    // Makes `window` ready to enter column `left`.
    void beginRow(Bins& window, int32_t left) const {
        for (int32_t i = 0; i < std::min(left - first_ + radius_, count_); ++i) window += columns_[i];
    }
    void enterColumn(Bins& window, int32_t x) const {
        if (x - first_ < count_ - radius_) window += columns_[x - first_ + radius_];
    }
    void leaveColumn(Bins& window, int32_t x) const {
        if (x >= radius_) window -= columns_[x - first_ - radius_];
    }

  private:
    void addRow(int32_t y, Sum times) {
        const uint8_t *values = rowOf(inputs_.src, y) + first_, *levels = rowOf(inputs_.ref, y) + first_;
        const uint8_t* weights = inputs_.weight ? rowOf(inputs_.weight, y) + first_ : nullptr;
        for (int32_t i = 0, count = count_; i < count; ++i) {
            columns_[i].addPixel(levels[i], values[i],
                                 weights ? times * (weights[i] >> Member::kWeightShift) : times);
        }
    }

    Bins* columns_;
    Inputs inputs_;
    int32_t radius_, first_, count_;
};

// `scratch` has `room` histograms for each window.
template <class Member, class Sum>
KAV_WIDE_VECTORS void averageStripe(const Job<Member>& job, int32_t left, int32_t right,
                                    Histogram<Member, Sum>* scratch, int64_t room) {
    WindowColumns<Member, Sum> windows[Member::kWindows];
    for (int32_t i = 0; i < Member::kWindows; ++i) {
        windows[i].start(scratch + i * room, job.inputs, job.radius >> i, left, right, job.rect[kTop]);
    }
    for (int32_t y = job.rect[kTop]; y < job.rect[kBottom]; ++y) {
        const uint8_t *values = rowOf(job.inputs.src, y), *levels = rowOf(job.inputs.ref, y);
        uint8_t* out = rowOf(job.dst, y);
        Histogram<Member, Sum> sum = {};
        for (auto& window : windows) {
            window.enterRow(y);
            window.beginRow(sum, left);
        }
        for (int32_t x = left; x < right; ++x) {
            for (const auto& window : windows) window.enterColumn(sum, x);
            out[x] = sum.meanFor(levels[x], values[x], job.table);
            for (const auto& window : windows) window.leaveColumn(sum, x);
        }
        for (auto& window : windows) window.leaveRow(y);
    }
}

// No stripe is narrower than a window, so that all together hold at most twice the image's columns.
template <class Member, class Sum>
Status averageStripes(Heap2* heap, ParallelExecutor* executor, const Job<Member>& job) {
    const int32_t left = job.rect[kLeft], width = job.rect[kRight] - left;
    const Bands stripes =
        cutRows(executor, width, {.alignment = 1, .smallest = std::max(2 * job.radius, 16)});
    const int64_t widest = (int64_t{width} + stripes.count - 1) / stripes.count;
    const int64_t room = std::min<int64_t>(widest + 2 * job.radius, job.inputs.src->width);
    const HeapBlock<Histogram<Member, Sum>> scratch(heap, stripes.count * Member::kWindows * room);
    if (!scratch) return kOutOfMemory;
    return forBands(executor, stripes, [&](Band stripe) {
        averageStripe(job, left + stripe.begin, left + stripe.end,
                      &scratch[stripe.index * Member::kWindows * room], room);
        return kOk;
    });
}

// The most that a sum of a histogram can come to.
template <class Member>
int64_t largestSum(const Job<Member>& job) {
    const int64_t side = 2 * job.radius + 1;
    const int64_t pixels = Member::kWindows * side * std::min<int64_t>(side, job.inputs.src->width);
    const int32_t weight = job.inputs.weight ? 255 >> Member::kWeightShift : 1;
    return pixels * kBinWidth * weight * (Member::kHasValues ? 255 : 1);
}

// Windows reach back to pixels that are written already: inputs that are `dst` give way to a copy.
Status detachInputs(Inputs* inputs, const Image* dst, ScopedImage& copy) {
    const int32_t width = inputs->src->width, height = inputs->src->height;
    for (const Image** input : {&inputs->src, &inputs->ref, &inputs->weight}) {
        if (!*input || (*input)->plane0 != dst->plane0) continue;
        if (!copy->plane0) {
            const Status status = copy.init(kUint8, width, height);
            if (failed(status)) return status;
            for (int32_t y = 0; y < height; ++y) std::memcpy(rowOf(copy, y), rowOf(*input, y), width);
        }
        *input = copy;
    }
    return kOk;
}

template <class Member>
Status averageRect(Heap2* heap, ParallelExecutor* executor, Job<Member> job) {
    const Image* src = job.inputs.src;
    const int32_t* rect = job.rect;
    if (job.radius < 0 || job.radius > kLargestRadius) return kInvalidArgument;
    if (rect[kLeft] >= rect[kRight] || rect[kTop] >= rect[kBottom]) return kOk;
    if (rect[kLeft] < 0 || rect[kTop] < 0 || rect[kRight] > src->width || rect[kBottom] > src->height) {
        return kInvalidArgument;
    }
    for (const Image* image : {static_cast<const Image*>(job.dst), job.inputs.ref, job.inputs.weight}) {
        if (image && !covers(image, src)) return kInvalidArgument;
    }
    ScopedImage copy(heap);
    const Status status = detachInputs(&job.inputs, job.dst, copy);
    if (failed(status)) return status;
    // Sums of 64 bits take twice the memory, and 32-bit machines are slow to convert them.
    return largestSum(job) <= std::numeric_limits<int32_t>::max()
               ? averageStripes<Member, int32_t>(heap, executor, job)
               : averageStripes<Member, int64_t>(heap, executor, job);
}

int32_t radiusFor(int32_t strength, const Image* image) {
    const double width = image->width, height = image->height;
    const double diagonal = toInt32(std::sqrt(width * width + height * height));
    return toInt32(strength * diagonal / 1024);
}

template <class Member>
Status averageImage(Heap2* heap, ParallelExecutor* executor, Image* dst, const Inputs& inputs, int32_t sigma,
                    int32_t strength) {
    if (sigma <= 0 || strength < 0) return kInvalidArgument;
    const auto table = Member::tableFor(sigma);
    const int32_t rect[4] = {0, 0, inputs.src->width, inputs.src->height};
    return averageRect<Member>(heap, executor,
                               {dst, inputs, rect, radiusFor(strength, inputs.src), table.centre()});
}

}  // namespace

Status ImageProc_ImageUint8_noiseReduction(ImageProc* proc, Image* dst, const Image* src, int32_t sigma,
                                           int32_t strength) {
    return averageImage<NoiseReduction>(proc->heap, proc->executor, dst, {src, src}, sigma, strength);
}

Status ImageProc_ImageUint8_weightedAveraging(ImageProc* proc, Image* dst, const Image* src, const Image* ref,
                                              int32_t sigma, int32_t strength) {
    return averageImage<WeightedAveraging>(proc->heap, proc->executor, dst, {src, ref}, sigma, strength);
}

Status ImageProc_ImageUint8_weightedRefAveraging(ImageProc* proc, Image* dst, const Image* src,
                                                 const Image* ref, const Image* weight, int32_t sigma,
                                                 int32_t strength) {
    return averageImage<WeightedRefAveraging>(proc->heap, proc->executor, dst, {src, ref, weight}, sigma,
                                              strength);
}

Status ImageProc_ImageUint8_noiseReduction_withRect(ImageProc* proc, Image* dst, const int32_t rect[4],
                                                    const Image* src, int32_t radius, const float* table) {
    return averageRect<NoiseReduction>(proc->heap, nullptr, {dst, {src, src}, rect, radius, table});
}

Status ImageProc_ImageUint8_weightedAveraging_withRect(ImageProc* proc, Image* dst, const int32_t rect[4],
                                                       const Image* src, const Image* ref, int32_t radius,
                                                       const float* table) {
    return averageRect<WeightedAveraging>(proc->heap, nullptr, {dst, {src, ref}, rect, radius, table});
}

Status ImageProc_ImageUint8_weightedRefAveraging_withRect(ImageProc* proc, Image* dst, const int32_t rect[4],
                                                          const Image* src, const Image* ref,
                                                          const Image* weight, int32_t radius,
                                                          const float* table) {
    return averageRect<WeightedRefAveraging>(proc->heap, nullptr,
                                             {dst, {src, ref, weight}, rect, radius, table});
}

Status ImageUint8_weightedAverage(Image* dst, const Image* src, const Image* ref, Heap2* heap, int32_t sigma,
                                  int32_t strength) {
    return averageImage<TwoWindowAverage>(heap, nullptr, dst, {src, ref}, sigma, strength);
}

Status ImageUint8_weightedAverage2(Image* dst, const Image* src, const Image* ref, const Image* weight,
                                   Heap2* heap, int32_t sigma, int32_t strength) {
    return averageImage<TwoWindowAverage>(heap, nullptr, dst, {src, ref, weight}, sigma, strength);
}

}  // namespace KAV_ENGINE
