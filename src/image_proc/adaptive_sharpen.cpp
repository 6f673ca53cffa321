/*
 * Sharpens luma by taking the difference of two Gaussian blurs, scaling it by a gain, passing it
 * through a threshold and adding it to the first blur. The entry points choose how luma lies in a
 * row, and sharpenLuma hands forGaussPairs one callback that filters a source row into 16-bit sums
 * and another that turns finished runs into destination bytes.
 */
#include <algorithm>
#include <cstdlib>

#include "image_proc/filters.h"
#include "image_proc/gauss_pairs.h"

namespace KAV_ENGINE {
namespace {

struct Sharpening {
    Gaussian base, fine;
    Gain gain;
    int32_t threshold;  // with five fraction bits

    // Clamping before std::abs keeps the most negative int32_t away from it and bounds the
    // threshold at 32 * 1023 = 32736. A threshold of 4 grey levels becomes 128.
    Sharpening(double baseSigma, double detailSigma, double factor, int32_t greyLevels)
        : base(roundGaussian(3, baseSigma)),
          fine(roundGaussian(3, detailSigma)),
          gain(factor * 256),
          threshold(32 * std::abs(std::clamp(greyLevels, -1023, 1023))) {}
};

template <class Luma>
KAV_WIDE_VECTORS void sharpenRun(Luma out, const Run& __restrict run, Sharpening sharpening) {
    const bool isGrouped = run.isGrouped;
    for (int32_t i = 0, count = run.count; i < count; ++i) {
        const int32_t detail = sharpening.gain.times(run.gauss2[i] - run.gauss1[i], isGrouped);
        // Blurs and threshold share five fraction bits; adding 16 rounds them away, so 3220
        // (100.6) becomes 3236 >> 5 = 101.
        out[i] = toByte((run.gauss1[i] + core(detail, sharpening.threshold) + 16) >> 5);
    }
}

// `first` is the byte of a row at which its luma begins.
template <class Luma>
Status sharpenLuma(ImageProc* proc, Image* dst, const Image* src, int32_t first,
                   const Sharpening& sharpening) {
    // Comes before the size check, so an empty source succeeds whatever the destination's size.
    if (isEmpty(*src)) return kOk;
    if (!haveOneSize(dst, src)) return kInvalidArgument;
    constexpr Columns kColumns = Luma::kHasGroups ? Columns::kGrouped : Columns::kExact;
    // The second callback captures by reference and so relies on all runs being finished when
    // forGaussPairs returns.
    return forGaussPairs<3, kColumns>(
        proc->executor, proc->heap, src, sharpening.base, sharpening.fine,
        [=](uint16_t* out, uint8_t* row, int32_t width, const GaussTaps& taps) {
            gaussRow<3, 1, Luma::kHasGroups>(out, Luma{row + first}, width, taps);
        },
        [&](const Run& run) { sharpenRun(Luma{rowOf(dst, run.y) + first}.from(run.x), run, sharpening); });
}

}  // namespace

Status ImageProc_filterAdaSharp7x7_uint8(ImageProc* proc, Image* dst, const Image* src, double sigma1,
                                         double sigma2, double gain, int32_t threshold) {
    const ImageFormat format = src->format;
    // Depends on the order of the enumerators: formats in this range are treated as a luma plane
    // starting at byte 0.
    const bool isPlane = format == kUint8 || (format >= kYuv422Planar && format <= kYvu420Semiplanar);
    if (!isPlane && !Image_isYuv422Interleaved(format)) return kUnsupported;
    if (dst->format != format) return kInvalidArgument;

    const Sharpening sharpening(sigma1, sigma2, gain, threshold);
    if (isPlane) return sharpenLuma<PlaneLuma<uint8_t>>(proc, dst, src, 0, sharpening);
    // If the second luma directly follows the first, lumas lie in pairs; otherwise they alternate
    // with chroma.
    const int32_t first = channel(format, 'Y', 0);
    return channel(format, 'Y', 1) == first + 1
               ? sharpenLuma<PairedLuma<uint8_t>>(proc, dst, src, first, sharpening)
               : sharpenLuma<AlternateLuma<uint8_t>>(proc, dst, src, first, sharpening);
}

// Treats the source as a luma plane from byte 0 whatever its format, with a threshold of 0.
Status ImageProc_filterAdaSharp7x7_uint8Ycyc(ImageProc* proc, Image* dst, const Image* src, double sigma1,
                                             double sigma2, double gain) {
    return sharpenLuma<PlaneLuma<uint8_t>>(proc, dst, src, 0, Sharpening(sigma1, sigma2, gain, 0));
}

}  // namespace KAV_ENGINE
