#include "motion/gyro_pyramid.h"

#include <algorithm>
#include <iterator>
#include <numeric>
#include <utility>

#include "core/numbers.h"
#include "math/raw_double.h"
#include "motion/gyro_images.h"
#include "motion/soft_gyro.h"

namespace KAV_ENGINE {
namespace {

// Normalised weights of a Gaussian, exp(-i^2 / spread) for i = -reach..reach.
template <int32_t reach>
struct GaussianTaps {
    explicit GaussianTaps(double spread) {
        for (int32_t i = -reach; i <= reach; ++i) at(i) = RawDouble_exp(-i * i / spread);
        const double sum = total();
        for (double& tap : taps) tap /= sum;
        at(0) += 1.0 - total();
    }
    double& at(int32_t i) { return taps[i + reach]; }
    double total() const { return std::accumulate(std::begin(taps), std::end(taps), 0.0); }

    double taps[2 * reach + 1];
};

// Makes the coarsest level anew from the one before it: blurred, less its own blur, as 32-bit samples. A
// failure leaves the level as it was.
Status bandPass(Image* coarsest, const Image* finer) {
    const int32_t w = coarsest->width, h = coarsest->height;
    if (w < 1 || h < 1) return kOk;
    const int32_t ratio = finer->width / w;
    ScopedImage blurred(coarsest->heap), result(coarsest->heap);
    const Status status = blurred.init(kInt32, w, h) | result.init(kInt32, w, h);
    if (status != kOk) return status;

    GaussianTaps<4> wide(8.0);
    GaussianTaps<3> narrow(4.5);
    const auto sampleAt = [](const Image* image, int32_t x, int32_t y) -> int32_t& {
        return reinterpret_cast<int32_t*>(rowOf(image, y))[x];
    };
    for (int32_t y = 0; y < h; ++y) {
        for (int32_t x = 0; x < w; ++x) {
            double sum = 0.0;
            for (int32_t i = -4; i <= 4; ++i) {
                const uint8_t* row = rowOf(finer, std::clamp(ratio * y + i, 0, finer->height - 1));
                for (int32_t j = -4; j <= 4; ++j) {
                    sum += wide.at(i) * wide.at(j) * row[std::clamp(ratio * x + j, 0, finer->width - 1)];
                }
            }
            sampleAt(blurred, x, y) = toInt32(81.0 * sum + 0.5);
        }
    }
    for (int32_t y = 0; y < h; ++y) {
        for (int32_t x = 0; x < w; ++x) {
            double sum = 0.0, weights = 0.0;
            for (int32_t v = std::max(y - 3, 0); v < std::min(y + 4, h); ++v) {
                for (int32_t u = std::max(x - 3, 0); u < std::min(x + 4, w); ++u) {
                    const double weight = narrow.at(v - y) * narrow.at(u - x);
                    sum += weight * sampleAt(blurred, u, v);
                    weights += weight;
                }
            }
            sampleAt(result, x, y) = sampleAt(blurred, x, y) - toInt32(sum / weights);
        }
    }
    std::swap(*coarsest, *static_cast<Image*>(result));
    return kOk;
}

void mapBrightness(Image* image, const int32_t table[256]) {
    for (int32_t y = 0; y < image->height; ++y) {
        uint8_t* row = rowOf(image, y);
        for (int32_t x = 0; x < image->width; ++x) row[x] = static_cast<uint8_t>(table[row[x]]);
    }
}

}  // namespace

Image* coarsestOf(const SoftGyro* gyro, Image* pyramid) {
    return &pyramid[gyro->levels - 1];
}

Status buildPyramid(SoftGyro* gyro, Image* pyramid, const Image* image) {
    const int32_t* source = gyro->source;
    int64_t ratio = int64_t{gyro->ratio} * 32768;
    int32_t rect[4] = {source[kLeft], source[kTop], source[kRight], source[kBottom]};
    if (image->width != gyro->width || image->height != gyro->height) {
        ratio = int64_t{image->width} * 32768 / std::max(gyro->width / gyro->ratio, 1);
        rect[kLeft] = static_cast<int32_t>(int64_t{rect[kLeft]} * image->width / gyro->width);
        rect[kTop] = static_cast<int32_t>(int64_t{rect[kTop]} * image->width / gyro->width);
        rect[kRight] = rect[kLeft] + static_cast<int32_t>(pyramid[0].width * ratio >> 15);
        rect[kBottom] = rect[kTop] + static_cast<int32_t>(pyramid[0].height * ratio >> 15);
    }
    const Status status =
        SoftGyroUtil_shrinkImage(&pyramid[0], image, rect, static_cast<int32_t>(ratio), gyro->executor);
    return status | rebuildPyramid(gyro, pyramid);
}

Status rebuildPyramid(SoftGyro* gyro, Image* pyramid) {
    Status status = kOk;
    Image* coarsest = coarsestOf(gyro, pyramid);
    if (gyro->patchTracking) {
        const LumaStatistics luma = measureLuma(&pyramid[0]);
        gyro->brightnessMean = luma.mean;
        gyro->brightnessDeviation = luma.deviation;
        makeContrastTable(gyro->brightnessTable, luma);
    } else if (gyro->normalizeLevel0) {
        status = SoftGyroUtil_normalizeImage(&pyramid[0], &pyramid[0], nullptr, nullptr, 16, gyro->executor);
    }
    for (int32_t l = 1; l < gyro->levels; ++l) {
        status |= SoftGyroUtil_shrink2ForMvecDetect(&pyramid[l], &pyramid[l - 1], gyro->executor);
    }
    if (gyro->patchTracking) mapBrightness(coarsest, gyro->brightnessTable);
    if (gyro->bandPassCoarsest) {
        if (gyro->levels > 1) status |= bandPass(coarsest, &pyramid[gyro->levels - 2]);
    } else if (gyro->preSearch) {
        status |= ImageUint8_calcLocalY(coarsest, coarsest);
    }
    return status;
}

}  // namespace KAV_ENGINE
