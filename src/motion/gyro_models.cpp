#include "motion/gyro_models.h"

#include <algorithm>

#include "math/raw_double.h"
#include "motion/lsm/lsm.h"
#include "motion/motion_matrix.h"
#include "motion/rotation.h"

namespace KAV_ENGINE {
namespace {

// Rz(roll) Rx(pitch) Ry(yaw)
Rot3DR rotationOf(double yaw, double pitch, double roll) {
    Rot3DR rotation;
    Rot3DR_setZXY(&rotation, -roll, -pitch, -yaw);
    return rotation;
}

// Finds the rotation by where the centre and its right neighbour go.
Status scaleRotation(Mvec8Real* dst, const Mvec8Real* src, int32_t wFrom, int32_t hFrom, int32_t wTo,
                     int32_t hTo, double aov) {
    const Camera camera = cameraOf(wTo, hTo, aov);
    const double f = camera.focal;
    const double cx = wFrom / 2, cy = hFrom / 2;  // whole pixels

    Mvec8Real inverse;
    double x1, y1, x2, y2;
    Status status = Mvec8Real_inv(&inverse, src);
    status |= Mvec8Real_trans2DReal(&inverse, &x1, &y1, cx, cy);
    status |= Mvec8Real_trans2DReal(&inverse, &x2, &y2, cx + 1, cy);
    x1 = wTo * (x1 - cx) / wFrom;
    y1 = hTo * (y1 - cy) / hFrom;
    x2 = wTo * (x2 - cx) / wFrom;
    y2 = hTo * (y2 - cy) / hFrom;

    const double yaw = RawDouble_atan2(-x1, f);
    const double pitch = RawDouble_atan2(y1, RawDouble_cos(yaw) * f - RawDouble_sin(yaw) * x1);
    const Rot3DR level = rotationOf(yaw, pitch, 0.0);
    const double u = level.r[0] * x2 + level.r[1] * y2 + level.r[2] * f;
    const double v = level.r[3] * x2 + level.r[4] * y2 + level.r[5] * f;
    homographyOfRotation(dst->m, rotationOf(yaw, pitch, RawDouble_atan2(-v, u)).r, camera);
    return status;
}

}  // namespace

Status SoftGyroUtil_calcShrinkRatio(int32_t* ratio, int32_t targetPixels, int32_t w, int32_t h) {
    if (!ratio) return kInvalidArgument;
    *ratio = 1;
    if (targetPixels < 0) return kInvalidArgument;
    const int32_t largest = std::min(w, h);  // leaves one pixel
    for (int32_t r = 2; r <= largest && targetPixels <= int64_t{w / r} * (h / r); ++r) *ratio = r;
    return kOk;
}

Status SoftGyroUtil_calcResoNum(int32_t* levels, int32_t stopPixels, int32_t w, int32_t h) {
    if (!levels || stopPixels <= 0 || w < 0 || h < 0) return kInvalidArgument;
    int32_t count = 0;
    while (int64_t{h >> count} * (w >> count) >= stopPixels) ++count;
    *levels = count;
    return kOk;
}

Status SoftGyroUtil_similarTransform(Mvec8Real* dst, const Mvec8Real* src, const int32_t offset[2],
                                     double scale, int32_t toWorking) {
    if (!dst || !src) return kInvalidArgument;
    const double x = offset ? offset[0] : 0, y = offset ? offset[1] : 0;
    const Mvec8Real toFull = {{scale, 0, x, 0, scale, y, 0, 0, 1}, {}};
    const Mvec8Real toWork = {{1 / scale, 0, -x / scale, 0, 1 / scale, -y / scale, 0, 0, 1}, {}};
    Mvec8Real inner;
    Status status = Mvec8Real_mult(&inner, src, toWorking ? &toFull : &toWork);
    status |= Mvec8Real_mult(dst, toWorking ? &toWork : &toFull, &inner);
    Mvec8Real_normalize(dst, dst);
    return status;
}

Status SoftGyroUtil_shift8R(Mvec8Real* dst, const Mvec8Real* src, double dx, double dy, int32_t w, int32_t h,
                            double aov) {
    if (!dst || !src) return kInvalidArgument;
    const Camera camera = cameraOf(w, h, aov);
    double yaw, pitch, roll;
    const Status status = Mvec8Real_estimateRotationAngle(&yaw, &pitch, &roll, src, w, h, aov);
    const Rot3DR rotation = rotationOf(yaw + dx / camera.focal, pitch - dy / camera.focal, roll);
    homographyOfRotation(dst->m, rotation.r, camera);
    std::fill_n(dst->angle, 3, 0.0);
    return status;
}

Status SoftGyroUtil_scaleMvec(Mvec8Real* dst, const Mvec8Real* src, int32_t wFrom, int32_t hFrom,
                              int32_t levelFrom, int32_t wTo, int32_t hTo, int32_t levelTo, double aov,
                              int32_t modelType) {
    if (!dst || !src) return kInvalidArgument;
    *dst = *src;
    if (modelType == kCameraRotation) return scaleRotation(dst, src, wFrom, hFrom, wTo, hTo, aov);

    const bool bySizes = levelFrom < 0 || levelTo < 0;
    const int32_t finer = std::clamp(levelFrom - levelTo, -30, 30);
    const double scale = bySizes     ? static_cast<double>(wTo) / wFrom
                         : finer > 0 ? 1 << finer
                                     : 1.0 / (1 << -finer);
    dst->m[2] *= scale;
    dst->m[5] *= scale;
    dst->m[6] /= scale;
    dst->m[7] /= scale;
    return kOk;
}

}  // namespace KAV_ENGINE
