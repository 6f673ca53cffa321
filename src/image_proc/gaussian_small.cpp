#include "image_proc/gauss_rows.h"
#include "image_proc/image_proc.h"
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
template <int kChannels, class Sample, class Combine>
Status blur7x7(ImageProc* proc, Image* dst, const Image* src, double sigma, const Combine& combine) {
    if (!haveOneSize(dst, src)) return kInvalidArgument;
    const GaussTaps taps = makeGaussTaps(7, sigma);
    const int32_t width = src->width, values = width * kChannels;
    return slideRows<3, uint16_t>(
        proc->heap, proc->executor, src->height, values,
        [&](uint16_t* out, int32_t y) {
            gaussRow<3, kChannels, true>(out, samplesOf<Sample>(src, y), width, taps);
        },
        [&](int32_t y, const uint16_t* const* rows) {
            combine(samplesOf<Sample>(dst, y), rows, values, taps);
        });
}

}  // namespace

Status ImageProc_filterGaussianBlur7x7_uint8(ImageProc* proc, Image* dst, const Image* src, double sigma) {
    return blur7x7<1, uint8_t>(proc, dst, src, sigma, gaussColumn<true>);
}

Status ImageProc_filterGaussianBlur7x7_uint16(ImageProc* proc, Image* dst, const Image* src, double sigma) {
    return blur7x7<1, uint16_t>(proc, dst, src, sigma, gaussColumn16);
}

Status ImageProc_filterGaussianBlur7x7_uint88(ImageProc* proc, Image* dst, const Image* src, double sigma) {
    return blur7x7<2, uint8_t>(proc, dst, src, sigma, gaussColumn<true>);
}

}  // namespace KAV_ENGINE
