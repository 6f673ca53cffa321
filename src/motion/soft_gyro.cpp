#include "motion/soft_gyro.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <numeric>
#include <type_traits>

#include "core/heap.h"
#include "core/numbers.h"
#include "math/raw_double.h"
#include "motion/feature_points.h"
#include "motion/gyro_fit.h"
#include "motion/gyro_images.h"
#include "motion/gyro_models.h"
#include "motion/square_spiral.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kDetectorWindow = 7, kDetectorScale = 16384, kDetectorType = 4;
constexpr int32_t kFewestBasePoints = 50, kFewestTrackedPoints = 16;
constexpr double kLeastReliability = 3.0, kLeastInliers = 0.2;

// ---- Pyramid

Image* coarsestOf(const SoftGyro* gyro, Image* pyramid) {
    return &pyramid[gyro->levels - 1];
}

void chooseSizes(SoftGyro* gyro) {
    const int32_t* region = gyro->region;
    const bool wholeFrame = region[kLeft] >= region[kRight] || region[kTop] >= region[kBottom];
    const int32_t frame[4] = {0, 0, gyro->width, gyro->height};
    std::copy_n(wholeFrame ? frame : region, 4, gyro->source);
    const int32_t w = gyro->source[kRight] - gyro->source[kLeft];
    const int32_t h = gyro->source[kBottom] - gyro->source[kTop];

    gyro->ratio = gyro->shrinkRatio;
    if (gyro->ratio < 1) SoftGyroUtil_calcShrinkRatio(&gyro->ratio, gyro->targetPixels, w, h);
}

int32_t chooseLevels(const SoftGyro* gyro, int32_t w, int32_t h) {
    int32_t levels = gyro->levelCount;
    if (levels < 1) SoftGyroUtil_calcResoNum(&levels, gyro->stopPixels, w, h);
    return std::max(levels, 1);
}

Status initLevel(SoftGyro* gyro, int32_t level, int32_t w, int32_t h) {
    Status status = Image_init(&gyro->basePyramid[level], w, h, nullptr, kUint8);
    status |= Image_init(&gyro->currentPyramid[level], w, h, nullptr, kUint8);
    status |= MILsm_init(&gyro->solvers[level], gyro->modelType, 2);
    return status != kOk ? status : MILsm_setCameraParam(&gyro->solvers[level], w, h, gyro->cameraAngle);
}

Status initLevels(SoftGyro* gyro) {
    int32_t w = (gyro->source[kRight] - gyro->source[kLeft]) / gyro->ratio;
    int32_t h = (gyro->source[kBottom] - gyro->source[kTop]) / gyro->ratio;
    const int32_t levels = chooseLevels(gyro, w, h);
    Heap2* heap = gyro->heap;
    const bool enough =
        allocateArray(&gyro->basePyramid, heap, levels) &&
        allocateArray(&gyro->currentPyramid, heap, levels) && allocateArray(&gyro->lists, heap, levels) &&
        allocateArray(&gyro->solvers, heap, levels) && allocateArray(&gyro->stats, heap, levels) &&
        allocateArray(&gyro->predictions, heap, levels) && allocateArray(&gyro->results, heap, levels);
    if (!enough) return kOutOfMemory;

    gyro->levels = levels;
    for (int32_t l = 0; l < levels; ++l) {
        construct_Image(&gyro->basePyramid[l], heap);
        construct_Image(&gyro->currentPyramid[l], heap);
        construct_SoftGyroFPList(&gyro->lists[l], heap);
        construct_MILsm(&gyro->solvers[l], heap);
        gyro->stats[l] = {};
        Mvec8Real_setIdentity(&gyro->predictions[l]);
        Mvec8Real_setIdentity(&gyro->results[l]);
    }
    Status status = kOk;
    for (int32_t l = 0; l < levels; ++l) {
        status |= initLevel(gyro, l, w, h);
        w = (w - 2) >> 1;
        h = (h - 2) >> 1;
    }
    return status;
}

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

// Level 0 holds the shrunk image.
Status buildPyramid(SoftGyro* gyro, Image* pyramid) {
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

// An image of another size than the gyro's frames is shrunk to the same level 0.
Status shrinkAndBuild(SoftGyro* gyro, Image* pyramid, const Image* image) {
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
    return status | buildPyramid(gyro, pyramid);
}

// ---- Base points

// Moves points of level 0 to frame pixels; without a strength they are tracked by block matching.
void moveToFrame(FeatPntList* points, int32_t ratio) {
    for (int32_t i = 0; i < points->count; ++i) {
        FeatPnt& point = points->points[i];
        point.x = ratio / 2 + point.x * ratio;
        point.y = ratio / 2 + point.y * ratio;
        point.strength = -1;
    }
}

Status detectPoints(SoftGyro* gyro, const Image* base) {
    FeatPntList points;
    Status status = construct_FeatPntList(&points, gyro->pointsPerLevel, gyro->heap);
    if (status != kOk) return status;
    const int32_t coarsest = gyro->levels - 1;
    for (int32_t l = 0; l < gyro->levels; ++l) {
        const Image* level = &gyro->basePyramid[l];
        if (level->format != kUint8) continue;  // a band-pass level serves the shift search only
        status |= SoftGyroFeatPntList_calc(&points, level, gyro->pointsPerLevel, kDetectorWindow, 0,
                                           kDetectorScale, kDetectorType, gyro->executor);
        if (l != coarsest && points.count < kFewestBasePoints) gyro->failureBits |= kGyroUnreliable;
        status |= SoftGyroFPList_set(&gyro->lists[l], &points, level, gyro->trackerType);
        if (l == 0 && gyro->fullResolution) {
            moveToFrame(&points, gyro->ratio);
            status |= SoftGyroFPList_set(&gyro->fullList, &points, base, gyro->trackerType);
        }
    }
    destruct_FeatPntList(&points);
    return status;
}

// Random sampling starts from the image itself, so that equal images give equal results.
uint32_t signatureOf(const Image* image) {
    const int32_t x = image->width / 2, y = image->height / 2;
    const uint8_t *top = rowOf(image, 0), *middle = rowOf(image, y);
    return static_cast<uint32_t>(top[0]) << 24 | top[x] << 16 | middle[0] << 8 | middle[x];
}

// ---- Shift search

template <class Sample>
int64_t compareRows(const Sample* __restrict a, const Sample* __restrict b, int32_t count) {
    using Sum = std::conditional_t<sizeof(Sample) == 1, int32_t, int64_t>;
    Sum sum = 0;
    for (int32_t i = 0; i < count; ++i) sum += std::abs(static_cast<Sum>(a[i]) - b[i]);
    return sum;
}

// A shift and the sum of absolute differences over the `pixels` that overlap under it.
struct Shift {
    int32_t dx, dy;
    int64_t difference, pixels;
};

template <class Sample>
Shift searchShift(const Image* a, const Image* b, int32_t dx0, int32_t dy0, int32_t radius, int32_t worst) {
    const int64_t all = int64_t{a->width} * a->height;
    Shift best = {dx0, dy0, all * worst, all};
    forSquareSpiral(radius, [&](int32_t stepX, int32_t stepY) {
        const int32_t dx = dx0 + stepX, dy = dy0 + stepY;
        const int32_t left = std::max(0, -dx), right = std::min(a->width, b->width - dx);
        const int32_t top = std::max(0, -dy), bottom = std::min(a->height, b->height - dy);
        if (left >= right || top >= bottom) return;
        const int64_t pixels = int64_t{right - left} * (bottom - top);
        int64_t difference = 0;
        for (int32_t y = top; y < bottom; ++y) {
            difference +=
                compareRows(reinterpret_cast<const Sample*>(rowOf(a, y)) + left,
                            reinterpret_cast<const Sample*>(rowOf(b, y + dy)) + left + dx, right - left);
            if (difference * best.pixels >= best.difference * pixels) return;
        }
        best = {dx, dy, difference, pixels};
    });
    return best;
}

// Composes onto `model` the whole-pixel shift that carries image `a` best onto `b` near the model's own.
void addShift(SoftGyro* gyro, Mvec8Real* model, const Image* a, const Image* b) {
    const int32_t cx = a->width / 2, cy = a->height / 2;
    int32_t x, y;
    Mvec8Real_trans2D(model, &x, &y, cx, cy);
    if (x < 0 || x >= a->width || y < 0 || y >= a->height) return;

    const auto radius =
        static_cast<int32_t>(int64_t{std::min(a->width, a->height)} * gyro->searchRadius >> 15);
    Shift best = {x - cx, y - cy, 0, 1};
    int32_t fractionBits = 0;  // of the mean difference, which is compared in Q15 grey levels
    if (a->format == kUint8 && b->format == kUint8) {
        best = searchShift<uint8_t>(a, b, x - cx, y - cy, radius, 256);
        fractionBits = 15;
    } else if (a->format == kInt32 && b->format == kInt32) {
        best = searchShift<int32_t>(a, b, x - cx, y - cy, radius, 65536);
        fractionBits = 8;
    }
    if ((best.difference << fractionBits) / best.pixels >= gyro->shiftFailThreshold) {
        gyro->failureBits |= kGyroNoShift;
        return;
    }
    const double dx = best.dx - (x - cx), dy = best.dy - (y - cy);
    if (gyro->modelType == kCameraRotation) {
        SoftGyroUtil_shift8R(model, model, dx, dy, b->width, b->height, gyro->cameraAngle);
    } else {
        model->m[2] += dx;
        model->m[5] += dy;
    }
    gyro->lastShift[0] = dx;
    gyro->lastShift[1] = dy;
}

Status preSearch(SoftGyro* gyro, Mvec8Real* model) {
    const Image* current = coarsestOf(gyro, gyro->currentPyramid);
    if (!gyro->preSearchFromPrevious) {
        addShift(gyro, model, coarsestOf(gyro, gyro->basePyramid), current);
        return kOk;
    }
    Mvec8Real shift;
    Mvec8Real_setIdentity(&shift);
    if (gyro->keptCoarsest.plane0)
        addShift(gyro, &shift, &gyro->keptCoarsest, current);  // if there was room for it
    return Image_copy(&gyro->keptCoarsest, current) | Mvec8Real_mult(model, model, &shift);
}

// ---- Tracking

Status trackList(SoftGyro* gyro, SoftGyroFPList* list, const Image* image, const Mvec8Real* model,
                 const int32_t params[2]) {
    if (gyro->patchTracking) {
        return SoftGyroFPList_updatePos2(list, image, model, params, gyro->brightnessMean,
                                         gyro->brightnessDeviation, gyro->brightnessTable);
    }
    return SoftGyroFPList_updatePos(list, image, model, params, gyro->executor);
}

struct PointCounts {
    int32_t tracked, inFrame, reliability;
};

PointCounts countPoints(const SoftGyroFPList* list) {
    PointCounts counts = {};
    for (int32_t i = 0; i < list->count; ++i) {
        const bool tracked = list->curX[i] >= 0;
        counts.tracked += tracked;
        counts.inFrame += tracked || list->curX[i] == kPointLost;
        if (tracked) counts.reliability += list->strength[i];
    }
    return counts;
}

Status trackLevel(SoftGyro* gyro, int32_t level, Mvec8Real* model) {
    const Image* image = &gyro->currentPyramid[level];
    SoftGyroFPList* list = &gyro->lists[level];
    list->lensContext = gyro->lensContext;
    list->lensForward = gyro->lensForward;
    list->lensBackward = gyro->lensBackward;
    Status status = trackList(gyro, list, image, model, gyro->trackerParams);

    const PointCounts counts = countPoints(list);
    const int32_t tracked = std::max(counts.tracked, 1), inFrame = std::max(counts.inFrame, 1);
    SoftGyroLevelStats& stats = gyro->stats[level];
    stats.tracked = (counts.tracked << 15) / std::max(list->count, 1);
    stats.inliers = (counts.tracked << 15) / inFrame;
    stats.reliability = std::clamp(counts.reliability, 0, 1 << 22) * 128 / tracked;
    if (counts.tracked < kFewestTrackedPoints) {
        gyro->failureBits |= kGyroUnreliable;
        return status;
    }

    status |= fitTrackedPoints(gyro, model, list, gyro->levels - 1 - level, &gyro->solvers[level],
                               image->width, image->height);
    const auto inliers = static_cast<int32_t>(
        std::count_if(list->inlier, list->inlier + list->count, [](int32_t flag) { return flag != 0; }));
    stats.inliers = (inliers << 15) / inFrame;
    const bool weak = static_cast<double>(counts.reliability) / tracked < kLeastReliability;
    const bool scattered = static_cast<double>(inliers) / inFrame < kLeastInliers * gyro->inlierRatioScale;
    if (weak || scattered) gyro->failureBits |= kGyroUnreliable;
    if (stats.reliability < gyro->reliabilityThreshold) gyro->failureBits |= kGyroBelowThreshold;
    return status;
}

Status scaleModel(const SoftGyro* gyro, Mvec8Real* model, int32_t fromLevel, int32_t toLevel) {
    const Image &from = gyro->currentPyramid[fromLevel], &to = gyro->currentPyramid[toLevel];
    return SoftGyroUtil_scaleMvec(model, model, from.width, from.height, fromLevel, to.width, to.height,
                                  toLevel, gyro->cameraAngle, gyro->modelType);
}

Status trackFrame(SoftGyro* gyro, const Image* frame) {
    const Image& level0 = gyro->currentPyramid[0];
    Mvec8Real* model = &gyro->fullModel;
    Status status = SoftGyroUtil_scaleMvec(model, &gyro->model, level0.width, level0.height, -1, frame->width,
                                           frame->height, -1, gyro->cameraAngle, gyro->fullResolutionType);
    status |= trackList(gyro, &gyro->fullList, frame, model, gyro->fullResolutionParams);
    status |=
        fitTrackedPoints(gyro, model, &gyro->fullList, 1, &gyro->fullSolver, frame->width, frame->height);
    gyro->fullValid = 1;
    return status;
}

}  // namespace

Status construct_SoftGyro(SoftGyro* gyro, Heap2* heap) {
    if (!gyro) return kInvalidArgument;
    *gyro = {};
    gyro->targetPixels = 76800;
    gyro->stopPixels = 600;
    gyro->pointsPerLevel = 256;
    gyro->preSearch = 1;
    gyro->trackerType = kTrackHybridReliability;
    gyro->preSearchFromPrevious = 1;
    gyro->searchRadius = 8192;
    gyro->trackerParams[0] = gyro->trackerParams[1] = 3;
    gyro->cameraAngle = 61.0;
    gyro->shiftFailThreshold = 0x40000000;
    gyro->reportFailures = 1;
    gyro->fullResolutionType = kCameraRotation;
    gyro->fullResolutionParams[0] = 3;
    gyro->fullResolutionParams[1] = 1;
    gyro->normalizeLevel0 = 1;
    gyro->inlierRatioScale = 1.0;
    gyro->outlierLimit = 3;
    gyro->heap = heap;
    gyro->failureBits = kGyroNotInitialized;
    construct_Image(&gyro->keptCoarsest, heap);
    construct_SoftGyroFPList(&gyro->fullList, heap);
    construct_MILsm(&gyro->fullSolver, heap);
    return kOk;
}

Status SoftGyro_memClear(SoftGyro* gyro) {
    if (!gyro) return kInvalidArgument;
    for (int32_t l = 0; l < gyro->levels; ++l) {
        destruct_Image(&gyro->basePyramid[l]);
        destruct_Image(&gyro->currentPyramid[l]);
        destruct_SoftGyroFPList(&gyro->lists[l]);
        destruct_MILsm(&gyro->solvers[l]);
    }
    gyro->levels = 0;
    gyro->state = 0;
    releaseArray(&gyro->basePyramid, gyro->heap);
    releaseArray(&gyro->currentPyramid, gyro->heap);
    releaseArray(&gyro->lists, gyro->heap);
    releaseArray(&gyro->solvers, gyro->heap);
    releaseArray(&gyro->stats, gyro->heap);
    releaseArray(&gyro->predictions, gyro->heap);
    releaseArray(&gyro->results, gyro->heap);
    SoftGyroFPList_clear(&gyro->fullList);
    return Image_init(&gyro->keptCoarsest, 0, 0, nullptr, kUint8);
}

Status destruct_SoftGyro(SoftGyro* gyro) {
    if (!gyro) return kInvalidArgument;
    Status status = SoftGyro_memClear(gyro);
    status |= destruct_Image(&gyro->keptCoarsest);
    destruct_SoftGyroFPList(&gyro->fullList);
    destruct_MILsm(&gyro->fullSolver);
    return status;
}

Status SoftGyro_init(SoftGyro* gyro, int32_t w, int32_t h) {
    if (!gyro || w < 1 || h < 1) return kInvalidArgument;
    SoftGyro_memClear(gyro);
    gyro->width = w;
    gyro->height = h;
    chooseSizes(gyro);
    Status status = initLevels(gyro);
    if (status == kOk && gyro->fullResolution) {
        status |= MILsm_init(&gyro->fullSolver, gyro->fullResolutionType, 2);
        status |= MILsm_setCameraParam(&gyro->fullSolver, w, h, gyro->cameraAngle);
    }
    if (status != kOk) {
        SoftGyro_memClear(gyro);
        return status;
    }
    Mvec8Real_setIdentity(&gyro->model);
    gyro->fullValid = 0;
    gyro->seed = 12345678;
    gyro->failureBits = 0;
    gyro->state = 1;
    return kOk;
}

Status SoftGyro_setBaseImage(SoftGyro* gyro, const Image* base) {
    if (!gyro) return kInvalidArgument;
    if (gyro->state == 0) return kInvalidState;
    gyro->failureBits = 0;
    Status status = kOk;
    if (base) {
        status = shrinkAndBuild(gyro, gyro->basePyramid, base);
    } else if (gyro->rebuildBase) {
        status = buildPyramid(gyro, gyro->basePyramid);
    }
    status |= detectPoints(gyro, base);
    Mvec8Real_setIdentity(&gyro->model);
    status |= Image_copy(&gyro->keptCoarsest, coarsestOf(gyro, gyro->basePyramid));

    const Image& level0 = gyro->basePyramid[0];
    if (!level0.plane0 || level0.width < 1 || level0.height < 1) return status | kInvalidState;
    gyro->seed = signatureOf(&level0);
    gyro->state = 2;
    return status;
}

Status SoftGyro_addImage(SoftGyro* gyro, const Image* frame) {
    if (!gyro) return kInvalidArgument;
    if (gyro->state != 2) return kInvalidState;
    gyro->failureBits = 0;
    Mvec8Real model = gyro->model;
    if (gyro->dropPrediction) Mvec8Real_setIdentity(&model);
    Status status = frame ? shrinkAndBuild(gyro, gyro->currentPyramid, frame) : kOk;

    const int32_t coarsest = gyro->levels - 1;
    status |= scaleModel(gyro, &model, 0, coarsest);
    gyro->predictions[coarsest] = model;
    if (gyro->preSearch > 0) status |= preSearch(gyro, &model);
    gyro->results[coarsest] = model;

    for (int32_t l = gyro->preSearch < 0 ? coarsest : coarsest - 1; l >= 0; --l) {
        if (l != coarsest) status |= scaleModel(gyro, &model, l + 1, l);
        gyro->predictions[l] = model;
        status |= trackLevel(gyro, l, &model);
        gyro->results[l] = model;
    }
    gyro->model = model;
    gyro->fullValid = 0;
    return gyro->fullResolution && frame ? status | trackFrame(gyro, frame) : status;
}

Status SoftGyro_getFailureCode(SoftGyro* gyro, int32_t* code) {
    if (!gyro || !code) return kInvalidArgument;
    *code = gyro->reportFailures ? gyro->failureBits : 0;
    return kOk;
}

Status SoftGyro_outputMvecReal(SoftGyro* gyro, Mvec8Real* out) {
    if (!gyro || !out) return kInvalidArgument;
    if (gyro->state == 0) return kInvalidState;
    if (gyro->fullValid) {
        *out = gyro->fullModel;
        return kOk;
    }
    if (gyro->modelType == kCameraRotation || gyro->modelType == kFixedCameraRotation) {
        std::copy_n(gyro->model.angle, 3, out->angle);
    }
    return SoftGyroUtil_similarTransform(out, &gyro->model, gyro->source, gyro->ratio, 0);
}

Status SoftGyro_outputMvec(SoftGyro* gyro, int32_t out[9]) {
    if (!gyro || !out) return kInvalidArgument;
    if (gyro->state != 2) return kInvalidState;
    Mvec8Real model;
    const Status status = SoftGyro_outputMvecReal(gyro, &model);
    for (int32_t i = 0; i < 9; ++i) out[i] = toInt32(RawDouble_round(model.m[i] * 32768.0));
    return status;
}

Status SoftGyro_setState(SoftGyro* gyro, const Image* coarsest, const Mvec8Real* model) {
    if (!gyro || !model) return kInvalidArgument;
    if (gyro->state == 0) return kInvalidState;
    const Status status = coarsest ? Image_copy(&gyro->keptCoarsest, coarsest) : kOk;
    return status | SoftGyroUtil_similarTransform(&gyro->model, model, gyro->source, gyro->ratio, 1);
}

}  // namespace KAV_ENGINE
