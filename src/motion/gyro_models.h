// Carries motion models between the coordinate systems of the software gyro, and sizes its pyramid.
#pragma once

#include <cstdint>

#include "core/engine.h"
#include "core/status.h"

namespace KAV_ENGINE {

struct Mvec8Real;

// The largest whole ratio that leaves at least targetPixels of a w x h frame.
Status SoftGyroUtil_calcShrinkRatio(int32_t* ratio, int32_t targetPixels, int32_t w, int32_t h)
    KAV_SYMBOL(SoftGyroUtil_calcShrinkRatio);

// How often a w x h image can be halved before it has fewer than stopPixels.
Status SoftGyroUtil_calcResoNum(int32_t* levels, int32_t stopPixels, int32_t w, int32_t h)
    KAV_SYMBOL(SoftGyroUtil_calcResoNum);

// Changes between full and working pixels, x_full = scale * x_working + offset (null: 0). dst may be src.
Status SoftGyroUtil_similarTransform(Mvec8Real* dst, const Mvec8Real* src, const int32_t offset[2],
                                     double scale, int32_t toWorking)
    KAV_SYMBOL(SoftGyroUtil_similarTransform);

// The camera rotation of src, turned further by a shift of (dx, dy) pixels.
Status SoftGyroUtil_shift8R(Mvec8Real* dst, const Mvec8Real* src, double dx, double dy, int32_t w, int32_t h,
                            double aov) KAV_SYMBOL(SoftGyroUtil_shift8R);

// Carries a model from one pyramid level to another, or, with levels of -1, between images of any two sizes.
Status SoftGyroUtil_scaleMvec(Mvec8Real* dst, const Mvec8Real* src, int32_t wFrom, int32_t hFrom,
                              int32_t levelFrom, int32_t wTo, int32_t hTo, int32_t levelTo, double aov,
                              int32_t modelType) KAV_SYMBOL(SoftGyroUtil_scaleMvec);

}  // namespace KAV_ENGINE
