#include "image_proc/filters.h"
#include "image_proc/gauss_rows.h"
#include "image_proc/planes.h"
#include "image_proc/row_window.h"
#include "math/raw_double.h"

namespace KAV_ENGINE {

GaussTaps makeGaussTaps(int32_t count, double sigma, double rounding) {
    const int32_t radius = count / 2;
    const double divisor = sigma * (sigma + sigma);
    double weights[4] = {1, 0, 0, 0};
    for (int32_t k = 1; k <= radius; ++k) weights[k] = RawDouble_exp(-(k * k) / divisor);
    double sum = 0;
    for (int32_t k = -radius; k <= radius; ++k) sum += weights[k < 0 ? -k : k];

    GaussTaps taps = {};
    int32_t centre = 32768;
    for (int32_t k = 1; k <= radius; ++k) {
        taps.at[k] = static_cast<uint16_t>(toInt32(weights[k] * 32768.0 / sum + rounding));
        centre -= 2 * taps.at[k];
    }
    taps.at[0] = static_cast<uint16_t>(centre);
    return taps;
}

Status writeGaussTaps(int16_t* out, int32_t count, double sigma, double rounding) {
    if (count < 1 || count > 7 || count % 2 == 0) return kInvalidArgument;
    const GaussTaps taps = makeGaussTaps(count, sigma, rounding);
    const int32_t radius = count / 2;
    for (int32_t k = 0; k <= radius; ++k)
        out[radius - k] = out[radius + k] = static_cast<int16_t>(taps.at[k]);
    return kOk;
}

namespace {

// Filters plane 0. `combine` is the pass across rows, over all values of a row.
template <int kRadius, int kChannels, class Sample, class Combine>
Status blurPlane(const ImageProc& proc, Image* dst, const Image* src, double sigma, const Combine& combine) {
    if (isEmpty(*src)) return kOk;
    if (!haveOneSize(dst, src)) return kInvalidArgument;
    if constexpr (kChannels * sizeof(Sample) == sizeof(uint16_t)) {
        if (!hasPixelsOf(dst, kUint16) || !hasPixelsOf(src, kUint16)) return kInvalidArgument;
    }
    const GaussTaps taps = makeGaussTaps(2 * kRadius + 1, sigma);
    const int32_t width = src->width, values = width * kChannels;
    return slideRows<kRadius, uint16_t>(
        proc.heap, proc.executor, src->height, values,
        [&](uint16_t* out, int32_t y) {
            gaussRow<kRadius, kChannels, true>(out, samplesOf<Sample>(src, y), width, taps);
        },
        [&](int32_t y, const uint16_t* const* rows) {
            combine(samplesOf<Sample>(dst, y), rows, values, taps);
        });
}

GaussTaps tapsAround(const int16_t* centre, int32_t radius) {
    GaussTaps taps = {};
    std::copy_n(centre, radius + 1, taps.at);
    return taps;
}

template <int kRadius>
void filterWords(uint16_t* dst, const uint16_t* src, int32_t width, const int16_t* centre) {
    gaussRow<kRadius, 1, true>(dst, reinterpret_cast<const Stored<uint16_t>*>(src), width,
                               tapsAround(centre, kRadius));
}

template <class Luma>
void filterLuma(uint16_t* dst, Luma src, int32_t width, const int16_t* centre) {
    gaussRow<3, 1, Luma::kHasGroups>(dst, src, width, tapsAround(centre, 3));
}

}  // namespace

Status ImageProc_filterGaussianBlur3x3_uint16(ImageProc* proc, Image* dst, const Image* src, double sigma) {
    return blurPlane<1, 1, uint16_t>({proc->heap, ifSeveralWorkers(proc->executor)}, dst, src, sigma,
                                     gaussColumn16<1>);
}

Status ImageProc_filterGaussianBlur5x5_uint16(ImageProc* proc, Image* dst, const Image* src, double sigma) {
    return blurPlane<2, 1, uint16_t>({proc->heap, ifSeveralWorkers(proc->executor)}, dst, src, sigma,
                                     gaussColumn16<2>);
}

Status ImageProc_filterGaussianBlur7x7_uint8(ImageProc* proc, Image* dst, const Image* src, double sigma) {
    return blurPlane<3, 1, uint8_t>(*proc, dst, src, sigma, gaussColumn<true>);
}

Status ImageProc_filterGaussianBlur7x7_uint16(ImageProc* proc, Image* dst, const Image* src, double sigma) {
    return blurPlane<3, 1, uint16_t>(*proc, dst, src, sigma, gaussColumn16<3>);
}

Status ImageProc_filterGaussianBlur7x7_uint88(ImageProc* proc, Image* dst, const Image* src, double sigma) {
    return blurPlane<3, 2, uint8_t>(*proc, dst, src, sigma, gaussColumn<true>);
}

Status ImageProc_makeGaussianKernel(int16_t* taps, const int32_t* count, double sigma) {
    return writeGaussTaps(taps, *count, sigma);
}

void ImageProc_filterGaussianRow3_uint16(uint16_t* dst, const uint16_t* src, int32_t width,
                                         const int16_t* centre) {
    filterWords<1>(dst, src, width, centre);
}

void ImageProc_filterGaussianRow5_uint16(uint16_t* dst, const uint16_t* src, int32_t width,
                                         const int16_t* centre) {
    filterWords<2>(dst, src, width, centre);
}

void ImageProc_filterGaussianRow7_uint16(uint16_t* dst, const uint16_t* src, int32_t width,
                                         const int16_t* centre) {
    filterWords<3>(dst, src, width, centre);
}

void ImageProc_filterGaussianRow7_uint8(uint16_t* dst, const uint8_t* src, int32_t width,
                                        const int16_t* centre) {
    gaussRow<3, 1, true>(dst, src, width, tapsAround(centre, 3));
}

void ImageProc_filterGaussianRow7_uint88(uint16_t* dst, const uint8_t* src, int32_t width,
                                         const int16_t* centre) {
    gaussRow<3, 2, true>(dst, src, width, tapsAround(centre, 3));
}

void ImageProc_filterGaussianRow7_yuyv(uint16_t* dst, const uint8_t* src, int32_t width,
                                       const int16_t* centre) {
    filterLuma(dst, AlternateLuma<const uint8_t>{src}, width, centre);
}

void ImageProc_filterGaussianRow7_uyvy(uint16_t* dst, const uint8_t* src, int32_t width,
                                       const int16_t* centre) {
    filterLuma(dst, AlternateLuma<const uint8_t>{src + 1}, width, centre);
}

void ImageProc_filterGaussianRow7_yyuv(uint16_t* dst, const uint8_t* src, int32_t width,
                                       const int16_t* centre) {
    filterLuma(dst, PairedLuma<const uint8_t>{src}, width, centre);
}

void ImageProc_filterGaussianRow7_uvyy(uint16_t* dst, const uint8_t* src, int32_t width,
                                       const int16_t* centre) {
    filterLuma(dst, PairedLuma<const uint8_t>{src + 2}, width, centre);
}

}  // namespace KAV_ENGINE
