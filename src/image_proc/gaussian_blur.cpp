/*
 * Blurs images with a Gaussian of any sigma, choosing the method by format and size.
 * ImageProc_gaussBlur2 works at full size: a small sigma goes to the 7x7 filters, a larger one to
 * a separable kernel that blurPlane runs along the rows into an intermediate image and then across
 * them. ImageProc_pgaussBlur treats each plane of a planar or semi-planar image separately and,
 * while sigma and plane are large, blurs a copy of half the size by calling itself, enlarges it
 * and finishes with a small blur. Integer samples use Q15 taps, float samples float taps.
 */
#include <algorithm>
#include <limits>
#include <type_traits>

#include "concurrent/bands.h"
#include "core/heap.h"
#include "core/numbers.h"
#include "image_proc/image_proc.h"
#include "image_proc/planes.h"
#include "math/raw_double.h"

namespace KAV_ENGINE {

namespace {

// The buffer in blurAlongRow has this size, so no radius may exceed it. Wider Gaussians are cut
// here and scaled up to make good the loss.
constexpr int32_t kMaxRadius = 101;

// Up to this sigma the 7x7 filters serve.
constexpr double kSmallSigma = 1.8;

// Half of a symmetric kernel, from the centre on.
template <class Tap>
struct Kernel {
    int32_t radius;
    Tap taps[kMaxRadius + 1];
};

// Sums all entries on both sides, not just those within the radius, so unused taps must be 0 by
// the last call.
void normalise(Kernel<float>& kernel) {
    float sum = 0;
    for (int32_t i = -kMaxRadius; i <= kMaxRadius; ++i) sum += kernel.taps[i < 0 ? -i : i];
    const auto factor = static_cast<float>(1.0 / (sum + 1e-9));
    for (float& tap : kernel.taps) tap *= factor;
}

// The kernel ends where taps fall to 1/4096 and at `limit`, if that is not 0.
Kernel<float> makeKernel(double sigma, int32_t limit) {
    Kernel<float> kernel;
    const double divisor = sigma * (sigma + sigma);
    for (int32_t i = 0; i <= kMaxRadius; ++i) {
        // With a sigma of 0 the centre would be 0 / 0, so callers must pass one above 0.
        kernel.taps[i] = static_cast<float>(RawDouble_exp(-(i * i) / divisor));
    }
    // Scaled once before the cut, so that 1/4096 means a share of the whole kernel, and again
    // after it, so that the remaining taps add up to 1. For sigma 2 the tap at 7 is about 0.00044
    // and stays, that at 8 is about 0.00007 and goes: the radius is 7.
    normalise(kernel);
    kernel.radius = 0;
    for (int32_t i = 1; i <= kMaxRadius; ++i) {
        if (kernel.taps[i] > 1.0f / 4096 && (limit == 0 || i <= limit)) {
            kernel.radius = i;
        } else {
            kernel.taps[i] = 0;
        }
    }
    normalise(kernel);
    return kernel;
}

// Each tap is rounded by itself, so their sum can miss 32768 by a few units; store() catches what
// that adds to the brightest samples.
Kernel<uint32_t> toQ15(const Kernel<float>& kernel) {
    Kernel<uint32_t> result = {kernel.radius, {}};
    for (int32_t i = 0; i <= kernel.radius; ++i) {
        result.taps[i] = static_cast<uint32_t>(0.5 + kernel.taps[i] * 32768.0);
    }
    return result;
}

// The same Gaussian on samples that lie two pixels apart.
Kernel<uint32_t> toChromaQ15(const Kernel<float>& kernel) {
    // Takes every second tap: a radius of 7 becomes 3, with the taps at 0, 2, 4 and 6. These add
    // up to only about half, hence the division by their own sum. Truncation keeps the total from
    // passing 32768.
    Kernel<uint32_t> result = {kernel.radius / 2, {}};
    double sum = kernel.taps[0];
    for (int32_t i = 1; i <= result.radius; ++i) sum += 2.0 * kernel.taps[2 * i];
    for (int32_t i = 0; i <= result.radius; ++i) {
        result.taps[i] = static_cast<uint32_t>(kernel.taps[2 * i] * 32768.0 / sum);
    }
    return result;
}

// Sums of floats depend on their order: at the start of a line taps are added forwards, at its end backwards,
// and between them by pairs from the centre.
enum class Order { forwards, paired, backwards };

constexpr int32_t kChunk = 64;  // values that are summed at a time

// sums[i] is the weighted sum of samplesAt(j)[i] for j from -radius to radius.
template <class Tap, class SamplesAt>
void weigh(Tap* __restrict sums, int32_t count, const Kernel<Tap>& kernel, Order order,
           const SamplesAt& samplesAt) {
    // Integer sums come out the same in all three orders; only floats can differ in their last
    // bits.
    const int32_t radius = kernel.radius;
    if (order == Order::paired) {
        const auto* centre = samplesAt(0);
        for (int32_t i = 0; i < count; ++i) sums[i] = centre[i] * kernel.taps[0];
        for (int32_t j = 1; j <= radius; ++j) {
            const auto *before = samplesAt(-j), *after = samplesAt(j);
            const Tap tap = kernel.taps[j];
            for (int32_t i = 0; i < count; ++i) {
                sums[i] += (static_cast<Tap>(after[i]) + static_cast<Tap>(before[i])) * tap;
            }
        }
        return;
    }
    std::fill_n(sums, count, Tap{0});
    for (int32_t n = -radius; n <= radius; ++n) {
        const int32_t j = order == Order::forwards ? n : -n;
        const auto* samples = samplesAt(j);
        const Tap tap = kernel.taps[std::abs(j)];
        for (int32_t i = 0; i < count; ++i) sums[i] += samples[i] * tap;
    }
}

// For a length of 20 and a radius of 3, positions 0 to 3 go forwards, 4 to 15 by pairs and 16 to
// 19 backwards. In lines too short for pairs, forwards wins.
Order orderAt(int32_t position, int32_t length, int32_t radius) {
    if (position <= radius) return Order::forwards;
    return position < length - radius - 1 ? Order::paired : Order::backwards;
}

template <class Sample, int kShift, class Out, class Tap>
void store(Out* out, const Tap* sums, int32_t count) {
    for (int32_t i = 0; i < count; ++i) {
        if constexpr (std::is_same_v<Tap, float>) {
            out[i] = sums[i];
        } else {
            // The limit is needed because rounded taps may add up to more than 32768, and a
            // full-scale sample would then wrap to a dark one. 32 bits hold the sums: 65535 *
            // 32768 is just below 2^31.
            constexpr Tap kMost = std::numeric_limits<Sample>::max();
            out[i] = static_cast<Sample>(std::min((sums[i] + (Tap{1} << (kShift - 1))) >> kShift, kMost));
        }
    }
}

template <int kChannels, class Sample, int kShift, class Middle, class Tap>
void blurAlongRow(Middle* out, const Stored<Sample>* row, int32_t width, const Kernel<Tap>& kernel) {
    const int32_t radius = kernel.radius;
    // A copy of the chunk with `radius` pixels on either side. Clamping happens while it is
    // filled, so weigh() can read at every offset without looking for the edges.
    Sample window[(kChunk + 2 * kMaxRadius) * kChannels];
    Tap sums[kChunk * kChannels];
    for (int32_t begin = 0, end; begin < width; begin = end) {
        const Order order = orderAt(begin, width, radius);
        const int32_t orderEnd = order == Order::forwards ? radius + 1
                                 : order == Order::paired ? width - radius - 1
                                                          : width;
        // A chunk also ends where the order changes, since weigh() takes one order per call; these
        // bounds must agree with orderAt(). A width of 200 and a radius of 10 give chunks from 0,
        // 11, 75, 139 and 189.
        end = std::min({begin + kChunk, orderEnd, width});
        for (int32_t x = begin - radius, i = 0; x < end + radius; ++x) {
            const Stored<Sample>* pixel = row + std::clamp(x, 0, width - 1) * kChannels;
            for (int32_t c = 0; c < kChannels; ++c) window[i++] = pixel[c];
        }
        const int32_t count = (end - begin) * kChannels;
        weigh(sums, count, kernel, order, [&](int32_t j) { return window + (radius + j) * kChannels; });
        store<Middle, kShift>(out + begin * kChannels, sums, count);
    }
}

// Blurs plane 0 along its rows into an intermediate image, then across them. The shifts remove the fraction
// bits of each pass.
template <int kChannels, class Sample, class Middle, int kRowShift, int kColumnShift, class Tap>
Status blurPlane(ImageProc* proc, const Image& dst, const Image& src, const Kernel<Tap>& kernel) {
    const int32_t width = src.width, height = src.height;
    const int64_t values = int64_t{width} * kChannels;
    // Only the second pass writes `dst`, and it reads nothing from `src`, so both may be one
    // image. The passes cannot be merged: a band of the second reads rows that other bands of the
    // first have filled.
    HeapBlock<Middle> middle(proc->heap, values * height);
    if (!middle) return kOutOfMemory;

    const Status status = forBands(proc->executor, height, [&](Band band) {
        for (int32_t y = band.begin; y < band.end; ++y) {
            blurAlongRow<kChannels, Sample, kRowShift>(&middle[y * values], samplesOf<Sample>(&src, y), width,
                                                       kernel);
        }
        return kOk;
    });
    if (status != kOk) return status;

    return forBands(proc->executor, height, [&](Band band) {
        Tap sums[kChunk];
        for (int32_t y = band.begin; y < band.end; ++y) {
            // Down the columns the order depends on y alone, so a whole row shares it and chunks
            // need no other bounds. Neighbours are the same values in other rows, which makes
            // channels irrelevant here.
            const Order order = orderAt(y, height, kernel.radius);
            Stored<Sample>* out = samplesOf<Sample>(&dst, y);
            for (int32_t i = 0; i < values; i += kChunk) {
                const int32_t count = std::min<int32_t>(kChunk, values - i);
                weigh(sums, count, kernel, order,
                      [&](int32_t j) { return &middle[std::clamp(y + j, 0, height - 1) * values + i]; });
                store<Sample, kColumnShift>(out + i, sums, count);
            }
        }
        return kOk;
    });
}

template <int kChannels>
Status blurBytes(ImageProc* proc, const Image& dst, const Image& src, const Kernel<uint32_t>& kernel) {
    // The rows keep five of the 15 fraction bits and the columns remove the other 20. A flat area
    // of 100 becomes 100 * 32768 >> 10 = 3200, then 3200 * 32768 >> 20 = 100.
    return blurPlane<kChannels, uint8_t, uint16_t, 10, 20>(proc, dst, src, kernel);
}

Status blurPairs(ImageProc* proc, const Image& dst, const Image& src, const Kernel<uint32_t>& kernel) {
    // Unlike blurBytes, this rounds to whole grey levels between the passes.
    return blurPlane<2, uint8_t, uint16_t, 15, 15>(proc, dst, src, kernel);
}

Status blurSmall(ImageProc* proc, Image* dst, const Image* src, double sigma) {
    if (dst->format == kUint16) return ImageProc_filterGaussianBlur7x7_uint16(proc, dst, src, sigma);
    if (dst->format == kUint88) return ImageProc_filterGaussianBlur7x7_uint88(proc, dst, src, sigma);
    const Status status = ImageProc_filterGaussianBlur7x7_uint8(proc, dst, src, sigma);
    // A kUint8 destination may come with a semi-planar source; its luma is then done and there is
    // no chroma to write.
    if (dst->format == kUint8) return status;
    Image dstChroma = planeView(dst, 1);
    const Image srcChroma = planeView(src, 1);
    // Chroma has half the width and height, so the same blur spans half as many of its pixels.
    return status | ImageProc_filterGaussianBlur7x7_uint88(proc, &dstChroma, &srcChroma, sigma * 0.5);
}

Status blurLarge(ImageProc* proc, Image* dst, const Image* src, double sigma) {
    // An image of 20 x 12 pixels limits the radius to 6. One that is a single pixel wide or high
    // gives 0, which makeKernel takes as no limit.
    const Kernel<float> kernel = makeKernel(sigma, std::min(dst->width, dst->height) / 2);
    const Kernel<uint32_t> taps = toQ15(kernel);
    switch (dst->format) {
        case kRgb888:
            return blurBytes<3>(proc, *dst, *src, taps);
        case kUint8:
            return blurBytes<1>(proc, *dst, *src, taps);
        case kUint16:
            return blurPlane<1, uint16_t, uint16_t, 15, 15>(proc, *dst, *src, taps);
        case kFloat:
            return blurPlane<1, float, float, 0, 0>(proc, *dst, *src, kernel);
        case kUint88:
            return blurPairs(proc, *dst, *src, taps);
        default:
            // Chroma taps come from the luma kernel, not from a Gaussian of half the sigma, so
            // they inherit its cut and its limit.
            return blurBytes<1>(proc, *dst, *src, taps) |
                   blurPairs(proc, planeView(dst, 1), planeView(src, 1), toChromaQ15(kernel));
    }
}

}  // namespace

Status ImageProc_gaussBlur2(ImageProc* proc, Image* dst, const Image* src, double sigma) {
    const ImageFormat format = dst->format;
    const bool isSemiplanar = isSemiplanar420(format);
    const bool hasSmallFilter = isSemiplanar || format == kUint8 || format == kUint16 || format == kUint88;
    if (!hasSmallFilter && format != kRgb888 && format != kFloat) return kInvalidArgument;
    if (src->format != format && !(format == kUint8 && isSemiplanar420(src->format))) return kInvalidArgument;
    if (!haveOneSize(dst, src)) return kInvalidArgument;
    // Comes after the checks, so that wrong formats or sizes are refused for empty images too.
    if (dst->width < 1 || dst->height < 1) return kOk;

    // The negated test also catches NaN. At this floor all taps but the centre vanish, and the
    // kernel copies the image.
    if (!(sigma >= 1e-16)) sigma = 1e-16;
    const Status status = hasSmallFilter && sigma <= kSmallSigma ? blurSmall(proc, dst, src, sigma)
                                                                 : blurLarge(proc, dst, src, sigma);
    if (isSemiplanar && status == kOk) repeatLastChroma(dst);
    return status;
}

namespace {

// What half the size leaves of the variance after the last blur at full size is blurred there.
Status blurAtHalfSize(ImageProc* proc, Image* dst, const Image* src, double sigma) {
    ScopedImage half(proc->heap);
    Status status = half.init(src->format, src->width / 2, src->height / 2);
    if (status == kOk) status = ImageProc_resizeImage(proc, half, src);
    if (status == kOk) {
        // Variances add up, and half the size halves the sigma. For 5 this leaves 0.5 * sqrt(25 -
        // 3.24), about 2.33, which is halved once more if the small image is still large enough,
        // leaving about 0.74. The root needs a sigma above kSmallSigma, which the caller has
        // checked.
        const double rest = 0.5 * RawDouble_sqrt(sigma * sigma - kSmallSigma * kSmallSigma);
        status = ImageProc_pgaussBlur(proc, half, half, rest);
    }
    if (status == kOk) status = ImageProc_resizeImage(proc, dst, half);
    // Supplies the variance left out above and smooths the steps of the enlargement, in place.
    return status == kOk ? ImageProc_gaussBlur2(proc, dst, dst, kSmallSigma) : status;
}

}  // namespace

Status ImageProc_pgaussBlur(ImageProc* proc, Image* dst, const Image* src, double sigma) {
    if (!haveOneSize(dst, src)) return kInvalidArgument;
    const ImageFormat format = src->format;
    const bool isPlanar = kPlanarYuvRoutes && (format == kYuv420Planar || format == kYuv422Planar);
    if (!isPlanar && !isSemiplanar420(format)) {
        // These tests end the recursion: each level halves the sides and more than halves sigma.
        if (sigma <= kSmallSigma || src->width <= 32 || src->height <= 32) {
            return ImageProc_gaussBlur2(proc, dst, src, sigma);
        }
        return blurAtHalfSize(proc, dst, src, sigma);
    }
    if (dst->format != format) return kInvalidArgument;
    Status status = kOk;
    for (int32_t p = 0; p < planeCount(formatLayout(format)); ++p) {
        Image dstPlane = planeView(dst, p);
        const Image srcPlane = planeView(src, p);
        // Each plane decides for itself whether to shrink: at sigma 3, luma of 64 x 64 goes
        // through half size, while its 32 x 32 chroma is blurred directly with 1.5.
        status |= ImageProc_pgaussBlur(proc, &dstPlane, &srcPlane, p == 0 ? sigma : sigma * 0.5);
    }
    if (status == kOk) repeatLastChroma(dst);
    return status;
}

}  // namespace KAV_ENGINE
