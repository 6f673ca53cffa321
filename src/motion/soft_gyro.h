// The software gyro: measures the camera's motion between a base image and later frames from the pixels
// alone. Points of a pyramid of the base image are tracked and a motion model is fitted to them, from coarse
// to fine.
#pragma once

#include <cstdint>

#include "core/engine.h"
#include "core/status.h"
#include "image/image.h"
#include "motion/lsm/lsm.h"
#include "motion/motion_matrix.h"
#include "motion/tracked_points.h"

namespace KAV_ENGINE {

struct Heap2;
struct ParallelExecutor;

enum SoftGyroFailureCode : int32_t {
    kGyroUnreliable = 1,  // too few points, matches too weak, or too many outliers
    kGyroBelowThreshold = 2,
    kGyroSolverFailed = 4,
    kGyroNoShift = 8,  // the search for a shift found no match that is good enough
    kGyroNotInitialized = 0x40000000,
};

enum SoftGyroEstimator : int32_t {
    kFitPlain = 0,
    kFitWeighted = 1,
    kFitSampled = 2,
    kFitTwoPass = 3,
    kFitResidualWeighted = 4,
    kFitLevelsTwoPass = 5,
};

struct SoftGyroLevelStats {
    int32_t tracked;      // share of the points, Q15
    int32_t inliers;      // share of the points within the frame, Q15
    int32_t reliability;  // mean, Q7
};

struct SoftGyro {
    // Settings: written between construct_SoftGyro and SoftGyro_init.
    int32_t shrinkRatio;  // from the frame to level 0; 0: chosen by targetPixels
    int32_t levelCount;   // 0: chosen by stopPixels
    int32_t targetPixels;
    int32_t stopPixels;
    int32_t pointsPerLevel;
    int32_t modelType;       // MILsmType
    int32_t dropPrediction;  // start each frame from the identity instead of the last result
    int32_t estimator;
    int32_t preSearch;  // > 0: find a shift on the coarsest level first; < 0: track that level as well
    int32_t trackerType;
    int32_t preSearchFromPrevious;  // search between this frame and the last one, not the base
    int32_t region[4];              // {x0, y0, x1, y1} of the frame; empty: all of it
    int32_t searchRadius;           // Q15 fraction of the coarsest level's smaller side
    int32_t trackerParams[2];
    double cameraAngle;            // degrees over the diagonal
    int32_t shiftFailThreshold;    // mean absolute difference, Q15
    int32_t reliabilityThreshold;  // Q7
    int32_t reportFailures;
    int32_t fullResolution;  // end with a pass over the frame itself
    int32_t fullResolutionType;
    int32_t fullResolutionParams[2];
    int32_t normalizeLevel0;
    int32_t patchTracking;
    int32_t rebuildBase;  // SoftGyro_setBaseImage without an image rebuilds the pyramid from its level 0
    ParallelExecutor* executor;
    double inlierRatioScale;  // may change before each frame
    int32_t bandPassCoarsest;
    int32_t outlierLimit;  // pixels^2
    void* lensContext;     // null: no lens model
    SoftGyroLensMap lensForward;
    SoftGyroLensMap lensBackward;
    int32_t weighsByClearness;  // kFitTwoPass: clear points count alike, not each by its strength

    // State.
    Heap2* heap;
    int32_t width, height;
    int32_t source[4];  // the region, shrink ratio and number of pyramid levels in use
    int32_t ratio;
    int32_t levels;
    int32_t state;  // 0 constructed, 1 initialised, 2 base image set
    int32_t failureBits;
    Image* basePyramid;  // one image for each level; the owner may swap the two, then set a null base image
    Image* currentPyramid;
    Image keptCoarsest;
    MILsm* solvers;
    SoftGyroFPList* lists;
    SoftGyroLevelStats* stats;
    uint32_t seed;
    Mvec8Real model;  // the last result at the scale of level 0, and the prediction for the next frame
    Mvec8Real* predictions;
    Mvec8Real* results;
    double lastShift[2];
    int32_t fullValid;
    SoftGyroFPList fullList;
    MILsm fullSolver;
    Mvec8Real fullModel;
    int32_t brightnessMean, brightnessDeviation;
    int32_t brightnessTable[256];
};

Status construct_SoftGyro(SoftGyro* gyro, Heap2* heap) KAV_SYMBOL(construct_SoftGyro);
Status destruct_SoftGyro(SoftGyro* gyro) KAV_SYMBOL(destruct_SoftGyro);
Status SoftGyro_memClear(SoftGyro* gyro) KAV_SYMBOL(SoftGyro_memClear);

// Sizes the gyro for frames of w x h pixels.
Status SoftGyro_init(SoftGyro* gyro, int32_t w, int32_t h) KAV_SYMBOL(SoftGyro_init);

// Motion is measured from `base` on; null takes the base pyramid as it stands.
Status SoftGyro_setBaseImage(SoftGyro* gyro, const Image* base) KAV_SYMBOL(SoftGyro_setBaseImage);

// Measures the motion from the base image to `frame`; null tracks the last frame's pyramid again. What makes
// the result doubtful shows in the failure code, not in the status.
Status SoftGyro_addImage(SoftGyro* gyro, const Image* frame) KAV_SYMBOL(SoftGyro_addImage);
Status SoftGyro_getFailureCode(SoftGyro* gyro, int32_t* code) KAV_SYMBOL(SoftGyro_getFailureCode);

// The last result, mapping pixels of the base image to pixels of the frame.
Status SoftGyro_outputMvecReal(SoftGyro* gyro, Mvec8Real* out) KAV_SYMBOL(SoftGyro_outputMvecReal);
Status SoftGyro_outputMvec(SoftGyro* gyro, int32_t out[9]) KAV_SYMBOL(SoftGyro_outputMvec);

// Sets the prediction for the next frame, in frame pixels, and the coarsest level of the last one if given.
Status SoftGyro_setState(SoftGyro* gyro, const Image* coarsest, const Mvec8Real* model)
    KAV_SYMBOL(SoftGyro_setState);

// The base image's points as bytes: a gyro initialised alike can load them and track on without the base
// image. `out` holds the size that getFeatDataSize gives. Damaged data is refused and leaves the gyro as it
// was.
Status SoftGyro_getFeatDataSize(SoftGyro* gyro, int32_t* size, int32_t withImage)
    KAV_SYMBOL(SoftGyro_getFeatDataSize);
Status SoftGyro_dumpFeatData(SoftGyro* gyro, uint8_t* out, int32_t withImage)
    KAV_SYMBOL(SoftGyro_dumpFeatData);
Status SoftGyro_loadFeatData(SoftGyro* gyro, const uint8_t* in) KAV_SYMBOL(SoftGyro_loadFeatData);

}  // namespace KAV_ENGINE
