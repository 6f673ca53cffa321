#include <algorithm>
#include <type_traits>

#include "concurrent/bands.h"
#include "image_proc/image_proc.h"
#include "image_proc/planes.h"

namespace KAV_ENGINE {

namespace {

// From this many source pixels a result pixel on, a reciprocal is too coarse.
constexpr int64_t kLargeArea = 100;

// Source samples from `first` to `last` and their weights, of 256 for a whole sample. Where both ends lie in
// one sample it counts twice, once with the weight of each end.
struct Footprint {
    int32_t first, last, firstWeight, lastWeight;

    // Between two Q15 positions on a line of `size` samples.
    Footprint(int64_t begin, int64_t end, int32_t size)
        : first(static_cast<int32_t>(std::min<int64_t>(begin >> 15, size - 1))),
          last(static_cast<int32_t>(std::min<int64_t>(end >> 15, size - 1))),
          firstWeight(256 - static_cast<int32_t>(begin >> 7 & 255)),
          lastWeight(static_cast<int32_t>(end >> 7 & 255)) {}

    int64_t total() const { return firstWeight + lastWeight + 256 * std::max<int64_t>(last - first - 1, 0); }

    // Calls add(position, weight) for every sample.
    template <class Add>
    void forEach(const Add& add) const {
        add(first, firstWeight);
        for (int32_t i = first + 1; i < last; ++i) add(i, 256);
        add(last, lastWeight);
    }
};

// Samples times their weights, and their mean, given the total of the weights.
template <class Sample>
struct WeightedSum {
    std::conditional_t<std::is_floating_point_v<Sample>, double, int64_t> sum = 0;

    void add(Sample sample, int32_t weight) { sum += static_cast<decltype(sum)>(sample) * weight; }
    Sample mean(int64_t total) const {
        if constexpr (std::is_floating_point_v<Sample>) {
            return static_cast<Sample>(sum / static_cast<double>(total));
        } else {
            if (sizeof(Sample) > 1 || total >= kLargeArea << 16)
                return static_cast<Sample>((sum + total / 2) / total);
            const int64_t reciprocal = (int64_t{1} << 30) / total;
            return static_cast<Sample>((sum * reciprocal + (1 << 29)) >> 30);
        }
    }
};

// A large area of these needs more than 64 bits. Their halves are added apart, counted from the least
// sample, so that halves of a unit are rounded up below 0 too.
template <>
struct WeightedSum<int32_t> {
    int64_t high = 0, low = 0;

    void add(int32_t sample, int32_t weight) {
        const int64_t distance = int64_t{sample} - INT32_MIN;
        high += (distance >> 16) * weight;
        low += (distance & 65535) * weight;
    }
    int32_t mean(int64_t total) const {
        const int64_t rest = (high % total << 16) + low;
        return static_cast<int32_t>(INT32_MIN + (high / total << 16) + (rest + total / 2) / total);
    }
};

template <class Sample, int kChannels>
Status shrinkPlane(ImageProc* proc, const Image& dst, const Image& src) {
    const int64_t step = ((int64_t{src.width} << 15) - 1) / dst.width;
    return forBands(proc->executor, dst.height, [&](Band band) {
        for (int32_t y = band.begin; y < band.end; ++y) {
            const auto edge = [&](int64_t row) {
                return std::max<int64_t>(row * src.height * 32768 - 1, 0) / dst.height;
            };
            const Footprint rows(edge(y), edge(y + 1), src.height);
            Stored<Sample>* out = samplesOf<Sample>(&dst, y);
            for (int32_t x = 0; x < dst.width; ++x) {
                const Footprint columns(x * step, (x + 1) * step, src.width);
                WeightedSum<Sample> sums[kChannels];
                rows.forEach([&](int32_t row, int32_t rowWeight) {
                    const Stored<Sample>* samples = samplesOf<Sample>(&src, row);
                    columns.forEach([&](int32_t column, int32_t weight) {
                        for (int32_t c = 0; c < kChannels; ++c) {
                            sums[c].add(samples[column * kChannels + c], rowWeight * weight);
                        }
                    });
                });
                for (int32_t c = 0; c < kChannels; ++c) {
                    out[x * kChannels + c] = sums[c].mean(rows.total() * columns.total());
                }
            }
        }
        return kOk;
    });
}

// Averages boxes of whole pixels; source columns and rows that fill no box are left out.
Status shrinkRgb(ImageProc* proc, const Image& dst, const Image& src) {
    const int32_t across = src.width / dst.width, down = src.height / dst.height;
    const int64_t area = int64_t{across} * down;
    return forBands(proc->executor, dst.height, [&](Band band) {
        for (int32_t y = band.begin; y < band.end; ++y) {
            uint8_t* out = rowOf(&dst, y);
            for (int32_t i = 0; i < 3 * dst.width; ++i) {
                int64_t sum = 0;
                for (int32_t row = y * down; row < (y + 1) * down; ++row) {
                    const uint8_t* box = rowOf(&src, row) + i / 3 * across * 3 + i % 3;
                    for (int32_t x = 0; x < across; ++x) sum += box[3 * x];
                }
                out[i] = static_cast<uint8_t>(area >= kLargeArea ? (sum + area / 2) / area
                                                                 : (sum * (32768 / area) + 16384) >> 15);
            }
        }
        return kOk;
    });
}

}  // namespace

Status ImageProc_shrinkImage(ImageProc* proc, Image* dst, const Image* src) {
    const ImageFormat format = dst->format;
    const bool isRgb = format == kRgb888 || format == kBgr888;
    const bool isSupported = isRgb || isSemiplanar420(format) || format == kUint8 || format == kUint16 ||
                             format == kInt32 || format == kFloat;
    const bool takesLuma = format == kUint8 && isSemiplanar420(src->format);
    if (!isSupported || (src->format != format && !takesLuma)) return kFailure;
    if (dst->width < 1 || dst->height < 1 || dst->width > src->width || dst->height > src->height) {
        return kInvalidArgument;
    }
    if (isRgb) return shrinkRgb(proc, *dst, *src);
    if (format == kUint16) return shrinkPlane<uint16_t, 1>(proc, *dst, *src);
    if (format == kInt32) return shrinkPlane<int32_t, 1>(proc, *dst, *src);
    if (format == kFloat) return shrinkPlane<float, 1>(proc, *dst, *src);
    Status status = shrinkPlane<uint8_t, 1>(proc, *dst, *src);
    if (isSemiplanar420(format)) {
        status |= shrinkPlane<uint8_t, 2>(proc, planeView(dst, 1), planeView(src, 1));
        repeatLastChroma(dst);
    }
    return status;
}

}  // namespace KAV_ENGINE
