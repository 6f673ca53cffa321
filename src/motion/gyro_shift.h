// The search for a frame's shift on the coarsest level, from which the software gyro starts to track points.
#pragma once

#include "core/engine.h"
#include "core/status.h"

namespace KAV_ENGINE {

struct Mvec8Real;
struct SoftGyro;

// Composes onto `model` the whole-pixel shift from the base image or the last frame to the present one. Where
// no shift matches well enough, the model stays and the gyro's failure bits tell.
Status preSearch(SoftGyro* gyro, Mvec8Real* model);

}  // namespace KAV_ENGINE
