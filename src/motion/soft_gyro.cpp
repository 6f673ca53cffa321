/*
 * Measures the motion from a base image to later frames and manages the memory this takes.
 * SoftGyro_init sizes and allocates the levels, SoftGyro_setBaseImage fills the base pyramid and
 * its point lists, and SoftGyro_addImage is refused until that has happened. A frame's estimate
 * starts at the coarsest level and is rescaled from level to level, each result serving as the
 * prediction for the next finer one. The level 0 result stays in gyro->model, where the next frame
 * starts and the output functions read. Doubts about a result gather in failureBits, apart from
 * the returned status.
 */
#include "motion/soft_gyro.h"

#include <algorithm>

#include "core/heap.h"
#include "core/numbers.h"
#include "math/raw_double.h"
#include "motion/feature_points.h"
#include "motion/gyro_fit.h"
#include "motion/gyro_models.h"
#include "motion/gyro_pyramid.h"
#include "motion/gyro_shift.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kDetectorWindow = 7, kDetectorScale = 16384, kDetectorType = 4;
// The first limit only flags a base level as unreliable; the second also stops a level from being
// fitted at all.
constexpr int32_t kFewestBasePoints = 50, kFewestTrackedPoints = 16;
// The least mean strength of the tracked points, and the least share of inliers among the points
// within the frame before inlierRatioScale is applied.
constexpr double kLeastReliability = 3.0, kLeastInliers = 0.2;

// ---- Levels

void chooseSizes(SoftGyro* gyro) {
    const int32_t* region = gyro->region;
    // A region without width or height, such as the zeros left by construct_SoftGyro, stands for
    // the whole frame.
    const bool wholeFrame = region[kLeft] >= region[kRight] || region[kTop] >= region[kBottom];
    const int32_t frame[4] = {0, 0, gyro->width, gyro->height};
    std::copy_n(wholeFrame ? frame : region, 4, gyro->source);
    const int32_t w = gyro->source[kRight] - gyro->source[kLeft];
    const int32_t h = gyro->source[kBottom] - gyro->source[kTop];

    gyro->ratio = gyro->shrinkRatio;
    // A ratio set by the owner wins; only values below 1 are replaced by one derived from
    // targetPixels.
    if (gyro->ratio < 1) SoftGyroUtil_calcShrinkRatio(&gyro->ratio, gyro->targetPixels, w, h);
}

int32_t chooseLevels(const SoftGyro* gyro, int32_t w, int32_t h) {
    int32_t levels = gyro->levelCount;
    if (levels < 1) SoftGyroUtil_calcResoNum(&levels, gyro->stopPixels, w, h);
    // At least one level is needed, as level 0 is used without a test elsewhere.
    return std::max(levels, 1);
}

Status initLevel(SoftGyro* gyro, int32_t level, int32_t w, int32_t h) {
    Status status = Image_init(&gyro->basePyramid[level], w, h, nullptr, kUint8);
    status |= Image_init(&gyro->currentPyramid[level], w, h, nullptr, kUint8);
    status |= MILsm_init(&gyro->solvers[level], gyro->modelType, 2);
    // The camera is set only once both images and the solver have been initialised.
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
    // gyro->levels is still 0 here, so SoftGyro_memClear releases the arrays without destructing
    // elements that were never constructed.
    if (!enough) return kOutOfMemory;

    gyro->levels = levels;
    // Every element is constructed before the first one is initialised. If an initialisation
    // fails, SoftGyro_memClear can then destruct all levels alike.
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
        // Each level is slightly less than half the one before: 320 x 240 is followed by 159 x 119
        // and 78 x 58.
        w = (w - 2) >> 1;
        h = (h - 2) >> 1;
    }
    return status;
}

// ---- Base points

// Moves points of level 0 to frame pixels; without a strength they are tracked by block matching.
void moveToFrame(FeatPntList* points, int32_t ratio) {
    for (int32_t i = 0; i < points->count; ++i) {
        FeatPnt& point = points->points[i];
        // Takes the middle of the block of frame pixels that one level 0 pixel covers: with a
        // ratio of 4, x = 10 becomes 2 + 40 = 42.
        point.x = ratio / 2 + point.x * ratio;
        point.y = ratio / 2 + point.y * ratio;
        point.strength = -1;
    }
}

// Detects points on each 8-bit level and stores them in that level's list. One buffer serves all
// levels in turn.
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
        // The coarsest level may have few points without being flagged.
        if (l != coarsest && points.count < kFewestBasePoints) gyro->failureBits |= kGyroUnreliable;
        status |= SoftGyroFPList_set(&gyro->lists[l], &points, level, gyro->trackerType);
        if (l == 0 && gyro->fullResolution) {
            // Must follow the filling of lists[0], since it changes the shared buffer from level 0
            // pixels to frame pixels.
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

// ---- Tracking

Status trackList(SoftGyro* gyro, SoftGyroFPList* list, const Image* image, const Mvec8Real* model,
                 const int32_t params[2]) {
    // Patch tracking takes the gyro's brightness statistics and runs without the executor.
    if (gyro->patchTracking) {
        return SoftGyroFPList_updatePos2(list, image, model, params, gyro->brightnessMean,
                                         gyro->brightnessDeviation, gyro->brightnessTable);
    }
    return SoftGyroFPList_updatePos(list, image, model, params, gyro->executor);
}

struct PointCounts {
    // `reliability` is the sum of the tracked points' strengths, not yet their mean.
    int32_t tracked, inFrame, reliability;
};

PointCounts countPoints(const SoftGyroFPList* list) {
    PointCounts counts = {};
    for (int32_t i = 0; i < list->count; ++i) {
        const bool tracked = list->curX[i] >= 0;
        counts.tracked += tracked;
        // A point that was lost still counts as within the frame, while other negative marks do
        // not. Points that left the view thus do not lower the inlier share.
        counts.inFrame += tracked || list->curX[i] == kPointLost;
        if (tracked) counts.reliability += list->strength[i];
    }
    return counts;
}

// Tracks one level's points from the prediction in `model` and replaces it by the fitted motion.
// With too few tracked points the prediction stays, so finer levels can still go on from it.
Status trackLevel(SoftGyro* gyro, int32_t level, Mvec8Real* model) {
    const Image* image = &gyro->currentPyramid[level];
    SoftGyroFPList* list = &gyro->lists[level];
    // Copied for each frame, so a lens model changed after SoftGyro_init takes effect at the next
    // one.
    list->lensContext = gyro->lensContext;
    list->lensForward = gyro->lensForward;
    list->lensBackward = gyro->lensBackward;
    Status status = trackList(gyro, list, image, model, gyro->trackerParams);

    const PointCounts counts = countPoints(list);
    // Raised to 1 so that a level without points does not divide by zero.
    const int32_t tracked = std::max(counts.tracked, 1), inFrame = std::max(counts.inFrame, 1);
    SoftGyroLevelStats& stats = gyro->stats[level];
    stats.tracked = (counts.tracked << 15) / std::max(list->count, 1);
    // A provisional value from all tracked points, which stands if the fit below is skipped. With
    // 128 tracked of 160 in frame it is 26214, or 0.8 in Q15.
    stats.inliers = (counts.tracked << 15) / inFrame;
    // The clamp to 2^22 keeps the product with 128 at 2^29, within int32_t. A sum of 600 over 100
    // points gives 768, a mean of 6 in Q7.
    stats.reliability = std::clamp(counts.reliability, 0, 1 << 22) * 128 / tracked;
    if (counts.tracked < kFewestTrackedPoints) {
        gyro->failureBits |= kGyroUnreliable;
        return status;
    }

    // The fourth argument counts from the coarsest level, which is 0, towards the finer ones.
    status |= fitTrackedPoints(gyro, model, list, gyro->levels - 1 - level, &gyro->solvers[level],
                               image->width, image->height);
    const auto inliers = static_cast<int32_t>(
        std::count_if(list->inlier, list->inlier + list->count, [](int32_t flag) { return flag != 0; }));
    stats.inliers = (inliers << 15) / inFrame;
    const bool weak = static_cast<double>(counts.reliability) / tracked < kLeastReliability;
    // With 200 points in frame and a scale of 1, fewer than 40 inliers count as scattered.
    const bool scattered = static_cast<double>(inliers) / inFrame < kLeastInliers * gyro->inlierRatioScale;
    // Bits are only added here, so a doubt raised at a coarse level remains even if the finer
    // levels fit well.
    if (weak || scattered) gyro->failureBits |= kGyroUnreliable;
    if (stats.reliability < gyro->reliabilityThreshold) gyro->failureBits |= kGyroBelowThreshold;
    return status;
}

// Rescales in place, from the pixels of one level to those of another.
Status scaleModel(const SoftGyro* gyro, Mvec8Real* model, int32_t fromLevel, int32_t toLevel) {
    const Image &from = gyro->currentPyramid[fromLevel], &to = gyro->currentPyramid[toLevel];
    return SoftGyroUtil_scaleMvec(model, model, from.width, from.height, fromLevel, to.width, to.height,
                                  toLevel, gyro->cameraAngle, gyro->modelType);
}

Status trackFrame(SoftGyro* gyro, const Image* frame) {
    const Image& level0 = gyro->currentPyramid[0];
    // Holds the prediction first and the result afterwards. gyro->model is only read, so the next
    // frame still starts from the level 0 result.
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

// Sets the defaults, so the owner's settings must be written after it. Those left at 0, such as
// shrinkRatio and levelCount, are chosen by SoftGyro_init.
Status construct_SoftGyro(SoftGyro* gyro, Heap2* heap) {
    if (!gyro) return kInvalidArgument;
    *gyro = {};
    gyro->targetPixels = 76800;
    gyro->stopPixels = 600;
    gyro->pointsPerLevel = 256;
    gyro->preSearch = 1;
    gyro->trackerType = kTrackHybridReliability;
    gyro->preSearchFromPrevious = 1;
    // A quarter of the smaller side in Q15.
    gyro->searchRadius = 8192;
    gyro->trackerParams[0] = gyro->trackerParams[1] = 3;
    gyro->cameraAngle = 61.0;
    // In Q15 this is 32768, far above the 255 by which two 8-bit pixels can differ.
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

// Returns to state 0 but keeps the settings, so that SoftGyro_init can run again. It also cleans
// up after an initialisation that stopped halfway.
Status SoftGyro_memClear(SoftGyro* gyro) {
    if (!gyro) return kInvalidArgument;
    // The elements go first, as they are reached through the arrays released below and counted by
    // gyro->levels.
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
    // Emptied rather than destructed, as this list belongs to the gyro itself and is used again by
    // the next SoftGyro_init.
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
    // Releases what an earlier call allocated, so a gyro can be sized anew.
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
    // Clears kGyroNotInitialized, which therefore stays readable as long as no initialisation has
    // succeeded.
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
        // A null base skips this and uses what the pyramid holds, for example after the owner
        // swapped in the last frame's images.
        status = buildPyramid(gyro, gyro->basePyramid, base);
    } else if (gyro->rebuildBase) {
        status = rebuildPyramid(gyro, gyro->basePyramid);
    }
    status |= detectPoints(gyro, base);
    // The base image is its own reference, so the first frame is predicted not to have moved.
    Mvec8Real_setIdentity(&gyro->model);
    // Stands in as the previous frame's coarsest level until there has been a frame.
    status |= Image_copy(&gyro->keptCoarsest, coarsestOf(gyro, gyro->basePyramid));

    const Image& level0 = gyro->basePyramid[0];
    // Tested before signatureOf reads pixels. On failure the state is not raised to 2.
    if (!level0.plane0 || level0.width < 1 || level0.height < 1) return status | kInvalidState;
    gyro->seed = signatureOf(&level0);
    gyro->state = 2;
    return status;
}

Status SoftGyro_addImage(SoftGyro* gyro, const Image* frame) {
    if (!gyro) return kInvalidArgument;
    if (gyro->state != 2) return kInvalidState;
    gyro->failureBits = 0;
    // Worked on as a copy in level 0 pixels; gyro->model changes only once all levels are done.
    Mvec8Real model = gyro->model;
    if (gyro->dropPrediction) Mvec8Real_setIdentity(&model);
    Status status = frame ? buildPyramid(gyro, gyro->currentPyramid, frame) : kOk;

    const int32_t coarsest = gyro->levels - 1;
    status |= scaleModel(gyro, &model, 0, coarsest);
    gyro->predictions[coarsest] = model;
    if (gyro->preSearch > 0) status |= preSearch(gyro, &model);
    gyro->results[coarsest] = model;

    // With three levels, a positive preSearch searches level 2 and tracks 1 and 0; zero tracks 1
    // and 0 from the prediction alone; a negative one tracks 2, 1 and 0 without a search. A single
    // level is tracked only if preSearch is negative.
    for (int32_t l = gyro->preSearch < 0 ? coarsest : coarsest - 1; l >= 0; --l) {
        // At the coarsest level the model already has the right scale.
        if (l != coarsest) status |= scaleModel(gyro, &model, l + 1, l);
        gyro->predictions[l] = model;
        status |= trackLevel(gyro, l, &model);
        gyro->results[l] = model;
    }
    gyro->model = model;
    // Cleared first, so that without a pass over the frame the output comes from this pyramid
    // result and not from an older full one.
    gyro->fullValid = 0;
    return gyro->fullResolution && frame ? status | trackFrame(gyro, frame) : status;
}

// Bits are gathered even if reportFailures is off; only the answer is then 0.
Status SoftGyro_getFailureCode(SoftGyro* gyro, int32_t* code) {
    if (!gyro || !code) return kInvalidArgument;
    *code = gyro->reportFailures ? gyro->failureBits : 0;
    return kOk;
}

Status SoftGyro_outputMvecReal(SoftGyro* gyro, Mvec8Real* out) {
    if (!gyro || !out) return kInvalidArgument;
    if (gyro->state == 0) return kInvalidState;
    // The full-resolution model is already in frame pixels and needs no conversion.
    if (gyro->fullValid) {
        *out = gyro->fullModel;
        return kOk;
    }
    if (gyro->modelType == kCameraRotation || gyro->modelType == kFixedCameraRotation) {
        // Angles do not depend on the pixel scale or the region's offset, so they are copied as
        // they are.
        std::copy_n(gyro->model.angle, 3, out->angle);
    }
    // The last argument gives the direction: 0 goes from level 0 to the frame, 1 in
    // SoftGyro_setState goes back.
    return SoftGyroUtil_similarTransform(out, &gyro->model, gyro->source, gyro->ratio, 0);
}

// Unlike the version in doubles, this needs a base image. Entries become Q15, so 1.25 gives 40960.
Status SoftGyro_outputMvec(SoftGyro* gyro, int32_t out[9]) {
    if (!gyro || !out) return kInvalidArgument;
    if (gyro->state != 2) return kInvalidState;
    Mvec8Real model;
    const Status status = SoftGyro_outputMvecReal(gyro, &model);
    for (int32_t i = 0; i < 9; ++i) out[i] = toInt32(RawDouble_round(model.m[i] * 32768.0));
    return status;
}

// Call it after SoftGyro_setBaseImage, which resets the model and replaces the kept coarsest
// level. The state is left alone, so this does not make a gyro ready for frames.
Status SoftGyro_setState(SoftGyro* gyro, const Image* coarsest, const Mvec8Real* model) {
    if (!gyro || !model) return kInvalidArgument;
    if (gyro->state == 0) return kInvalidState;
    const Status status = coarsest ? Image_copy(&gyro->keptCoarsest, coarsest) : kOk;
    return status | SoftGyroUtil_similarTransform(&gyro->model, model, gyro->source, gyro->ratio, 1);
}

}  // namespace KAV_ENGINE
