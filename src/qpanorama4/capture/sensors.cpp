#include "qpanorama4/capture/sensors.h"

#include <algorithm>
#include <cmath>

#include "math/raw_double.h"
#include "motion/rotation.h"
#include "qpanorama4/camera/angles.h"
#include "qpanorama4/canvas/block_warp.h"
#include "qpanorama4/capture/qpanorama4.h"
#include "qpanorama4/stitch/frame_draw.h"

namespace KAV_ENGINE {

namespace {

// The viewing direction straight ahead, before the rotation.
Ray aheadOf(const Mvec8Real& rotation) {
    Ray ray;
    const Mvec8Real back = inverse(rotation);
    Mvec8Real_trans3DReal(&back, &ray.x, &ray.y, &ray.z, 0.0, 0.0, 1.0);
    return ray;
}

// `rotation` is a turn about the optical axis after `straight`: scales that turn.
Mvec8Real scaleRoll(const Mvec8Real& rotation, const Mvec8Real& straight, double factor) {
    const Mvec8Real roll = rotation * inverse(straight);
    return aboutZ(-RawDouble_atan2(roll.m[1], roll.m[0]) * factor) * straight;
}

void takeSample(QPanorama4* panorama, const Mvec8Real& rotation) {
    panorama->sensorPending = 1;
    panorama->sensorLatest = rotation;
    panorama->relativeSensor = inverse(rotation) * panorama->sensorBase;
}

void resetLens(QPanorama4* panorama) {
    QPanorama4DistortionCorrection* lens = &panorama->imageStage.queue.lens;
    destruct_QPanorama4DistortionCorrection(lens);
    construct_QPanorama4DistortionCorrection(lens, &panorama->env->heap);
}

bool isZero(double coefficient) {
    return std::fabs(coefficient) < 1e-9;
}

}  // namespace

Status QPanorama4_setGyroscopeData(QPanorama4* panorama, const kavori_Zelvan3_GyroscopeData* samples,
                                   int32_t count) {
    panorama->sensorPending = 1;
    for (int32_t i = 0; i < count; ++i) {
        const kavori_Zelvan3_GyroscopeData& sample = samples[i];
        if (panorama->gyroTime >= 0) {
            const uint64_t passed =
                static_cast<uint64_t>(sample.timestamp) - static_cast<uint64_t>(panorama->gyroTime);
            const double seconds = static_cast<double>(static_cast<int64_t>(passed)) * 1e-9;
            // The device's x and y axes are the frame's Y and X axes.
            panorama->gyroRotation = panorama->gyroRotation * aboutZ(-sample.z * seconds) *
                                     aboutX(-sample.y * seconds) * aboutY(-sample.x * seconds);
        } else {
            panorama->sensedRotation = panorama->engine.keyframeBase;  // nothing is known of earlier turns
        }
        panorama->gyroTime = sample.timestamp;
    }
    panorama->relativeSensor = inverse(panorama->gyroRotation);
    return kOk;
}

Status QPanorama4_setRotationVector(QPanorama4* panorama, const double* vector) {
    if (panorama->gyroTime >= 0) return kOk;  // the gyroscope tells the same turn
    const double x = vector[0], y = vector[1], z = vector[2];
    const double w = RawDouble_sqrt(std::max(1.0 - x * x - y * y - z * z, 0.0));
    const Rot3DQ quaternion = {x, y, z, w};
    Rot3DR rotation;
    Rot3D_convQ2R(&rotation, &quaternion);
    Mvec8Real device = {};
    std::copy_n(rotation.r, 9, device.m);
    constexpr Mvec8Real kSwapYZ = {{1, 0, 0, 0, 0, 1, 0, 1, 0}, {}};
    constexpr Mvec8Real kSwapXY = {{0, 1, 0, 1, 0, 0, 0, 0, 1}, {}};
    const Mvec8Real camera = kSwapYZ * device * kSwapXY;
    if (panorama->processedFrames == 0) panorama->sensorBase = camera;
    takeSample(panorama, camera);
    return kOk;
}

Status QPanorama4_setFailsafeMatrix(QPanorama4* panorama, const Mvec8Real* rotation) {
    takeSample(panorama, *rotation);
    return kOk;
}

bool findSensedTurn(const QPanorama4* panorama, Mvec8Real* turn) {
    // What the gyroscope told before the first frame is how the camera was aimed. A rotation vector tells a
    // turn by comparison with that of an earlier frame.
    const bool isKnown = panorama->gyroTime >= 0 ? panorama->processedFrames > 0 : panorama->hasSensed != 0;
    // Where frames came without samples since, their pixels have told a part of the turn already.
    *turn = panorama->relativeSensor * panorama->sensedRotation * inverse(panorama->engine.keyframeBase);
    return panorama->sensorPending != 0 && isKnown;
}

void restartSensors(QPanorama4* panorama) {
    if (panorama->sensorPending) panorama->sensedRotation = panorama->engine.keyframeBase;
    panorama->hasSensed |= panorama->sensorPending;
    panorama->sensorPending = 0;
    Mvec8Real_setIdentity(&panorama->gyroRotation);
    panorama->sensorBase = panorama->sensorLatest;
}

Status QPanorama4_setInitialRotationByGravity(QPanorama4* panorama, double, double y, double z) {
    if (panorama->outputRotation != 90) return kOk;
    QPanorama4ImageQueue* queue = &panorama->imageStage.queue;
    const Status drawn = finishDraw(queue);  // its workers read the offset
    // Along the frame's x axis, the user sweeps up or down: that begins where the camera looks.
    const double roll = movesAlongX(panorama->sweepSense) ? 0.0 : RawDouble_atan2(z, y);
    panorama->gravityRotation = aboutY(-roll);
    queue->pitchOffset = -roll;
    return drawn;
}

Status QPanorama4_ScaleRotationMvec_vertical(QPanorama4*, Mvec8Real* out, const Mvec8Real* in, double sx,
                                             double sy, double sz) {
    const Ray ahead = aheadOf(*in);
    const double a = angleOfSine(ahead.x), b = RawDouble_atan2(ahead.y, ahead.z);
    const Mvec8Real straight = aboutY(-(a * sy)) * aboutX(b * sx);
    *out = scaleRoll(*in, straight, sz);
    return kOk;
}

Status QPanorama4_ScaleRotationMvec_horizontal(QPanorama4*, Mvec8Real* out, const Mvec8Real* in, double,
                                               double, double sz) {
    const Ray ahead = aheadOf(*in);
    const Mvec8Real straight = aboutX(angleOfSine(ahead.y)) * aboutY(-RawDouble_atan2(ahead.x, ahead.z));
    *out = scaleRoll(*in, straight, sz);
    return kOk;
}

Status QPanorama4_setDistortionCorrectionParam4(QPanorama4* panorama, double k1, double k2, double k3,
                                                double k4) {
    resetLens(panorama);
    panorama->lens3 = nullptr;
    if (isZero(k1) && isZero(k2) && isZero(k3) && isZero(k4)) return kOk;
    const float k[] = {static_cast<float>(k1), static_cast<float>(k2), static_cast<float>(k3),
                       static_cast<float>(k4)};
    return QPanorama4DistortionCorrection_setParam4(&panorama->imageStage.queue.lens, k);
}

Status QPanorama4_setDistortionCorrectionParam3(QPanorama4* panorama, double k1, double k2, double k3) {
    resetLens(panorama);
    const double k[] = {k1, k2, k3, 0.0};
    std::copy_n(k, 4, panorama->lens3Params);
    panorama->lens3 = isZero(k1) && isZero(k2) && isZero(k3) ? nullptr : panorama->lens3Params;
    return kOk;
}

Status undistort3(Pel* pel, Image* dst, const Image* src, const double* k) {
    constexpr CellSize kCell = {64, 64};
    const int32_t dstX = dst->width / 2, dstY = dst->height / 2, srcX = src->width / 2,
                  srcY = src->height / 2;
    const double halfDiagonal = RawDouble_hypot(dstX, dstY);
    // Brings the corners to the corners.
    const double zoom = RawDouble_hypot(srcX, srcY) / halfDiagonal * (1.0 + k[0] + k[1] + k[2]);
    const int32_t all[] = {0, 0, dst->width, dst->height};
    return warpCells<ClearOutside>(pel, dst, src, all, kCell, [&](int32_t x, int32_t y) -> CanvasPoint {
        const double dx = x - dstX, dy = y - dstY;
        const double radius = RawDouble_hypot(dx, dy) / halfDiagonal, r2 = radius * radius;
        const double scale = zoom / (1.0 + r2 * (k[0] + r2 * (k[1] + r2 * k[2])));
        return {srcX + dx * scale + 0.5, srcY + dy * scale + 0.5};
    });
}

}  // namespace KAV_ENGINE
