// Fits the software gyro's motion model to the points that a pyramid level has tracked.
#pragma once

#include <cstdint>

#include "core/engine.h"
#include "core/status.h"

namespace KAV_ENGINE {

struct MILsm;
struct Mvec8Real;
struct SoftGyro;
struct SoftGyroFPList;

// Refines `model` by the gyro's estimator, and marks the points that it kept. `lists` starts with the points
// tracked on an image of w x h pixels; listCount counts it and the coarser levels behind it that may help.
Status fitTrackedPoints(SoftGyro* gyro, Mvec8Real* model, SoftGyroFPList* lists, int32_t listCount,
                        MILsm* solver, int32_t w, int32_t h);

// Fits a model of another type to the inliers of the finest level; `out` is in frame pixels.
Status SoftGyro_recalcMvec(SoftGyro* gyro, Mvec8Real* out, int32_t modelType) KAV_SYMBOL(SoftGyro_recalcMvec);

// The mean squared grey-level difference between a level of the base image, mapped by `model`, and of the
// last frame, after each cell's mean difference is taken away. cellSize is 1 << cellShift. Not for a
// band-pass level: its samples have 32 bits.
Status SoftGyro_calcYDiff(SoftGyro* gyro, int32_t* energy, const Mvec8Real* model, int32_t level,
                          int32_t cellSize, int32_t cellShift) KAV_SYMBOL(SoftGyro_calcYDiff);

}  // namespace KAV_ENGINE
