#include "qpanorama4/camera/rotation_estimator.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "math/raw_double.h"
#include "qpanorama4/camera/angles.h"

namespace KAV_ENGINE {

namespace {

double determinantOf(const double* m) {
    return m[0] * (m[4] * m[8] - m[5] * m[7]) - m[1] * (m[3] * m[8] - m[5] * m[6]) +
           m[2] * (m[3] * m[7] - m[4] * m[6]);
}

// Scales the matrix to determinant 1, which a rotation has. One that is no scaled rotation stays as it is.
void normalizeDeterminant(Mvec8Real* rotation) {
    const double determinant = determinantOf(rotation->m);
    if (!(determinant > 0.0)) return;
    const double scale = RawDouble_incomplete_pow(determinant, -1.0 / 3.0);
    for (double& entry : rotation->m) entry *= scale;
}

// Turns about the axes of a camera: first y, then x, then z.
struct Angles {
    double x, y, z;

    Angles operator*(double factor) const { return {x * factor, y * factor, z * factor}; }
};

Angles anglesOf(const Mvec8Real& rotation) {
    const double* m = rotation.m;
    const double sine = -m[7], cosine = RawDouble_sqrt(std::max(1.0 - sine * sine, 0.0));
    const double divisor = cosine + 1e-16;
    return {RawDouble_atan2(sine, cosine), RawDouble_atan2(-m[6] / divisor, m[8] / divisor),
            -RawDouble_atan2(-m[1] / divisor, m[4] / divisor)};
}

Mvec8Real rotationBy(const Angles& angles) {
    const double cx = RawDouble_cos(angles.x), sx = RawDouble_sin(angles.x);
    const double cy = RawDouble_cos(angles.y), sy = RawDouble_sin(angles.y);
    const double cz = RawDouble_cos(angles.z), sz = RawDouble_sin(angles.z);
    const Mvec8Real x = {{1, 0, 0, 0, cx, sx, 0, -sx, cx}, {}};
    const Mvec8Real y = {{cy, 0, sy, 0, 1, 0, -sy, 0, cy}, {}};
    const Mvec8Real z = {{cz, sz, 0, -sz, cz, 0, 0, 0, 1}, {}};
    return z * (x * y);
}

// Lets the gyro start from what the sensors measured, and trust fewer points the further the view has moved.
void predictMotion(QPanorama4Engine* engine) {
    constexpr double kLowestScale = 0.7;
    const double centreX = engine->width * 0.5, centreY = engine->height * 0.5;
    const double focal = cameraOf(engine->width, engine->height, engine->aovDeg).focal;
    const Mvec8Real motion = translation(centreX, centreY) * rotationInPixels(*engine->sensor, focal) *
                             translation(-centreX, -centreY);
    SoftGyro* gyro = &engine->gyro;
    SoftGyro_setState(gyro, nullptr, &motion);
    gyro->dropPrediction = 0;
    gyro->preSearch = 0;
    double x, y;
    Mvec8Real_trans2DReal(&motion, &x, &y, centreX, centreY);
    const double moved = RawDouble_hypot(x - centreX, y - centreY) / RawDouble_hypot(centreX, centreY);
    gyro->inlierRatioScale = 1.0 - moved > kLowestScale ? 1.0 - moved : kLowestScale;
}

// The camera's turn since the keyframe, as the pixels show it.
Mvec8Real rotationOfPixels(const QPanorama4Engine* engine, const Mvec8Real& motion) {
    Mvec8Real rotation = {};
    rotationOfHomography(rotation.m, motion.m, cameraOf(engine->width, engine->height, engine->aovDeg));
    normalizeDeterminant(&rotation);
    return rotation;
}

// The gyro also calls a result unreliable when its points are weak, and Lucas-Kanade leaves them the strength
// of their corners: at dusk or under clouds that would be every frame. Points that nearly all agree on one
// motion have mostly found it, however faint they are. But they also agree on what stands still in the frame,
// such as shaded corners or the pixels' own pattern before a bare wall: sensors know better.
bool pointsAgree(const SoftGyro& gyro) {
    constexpr int32_t kLeastShare = 32768 * 4 / 5;
    if (gyro.levels < 2) return false;  // the coarsest level is not tracked
    const SoftGyroFPList& finest = gyro.lists[0];
    const bool isFitted = std::any_of(finest.inlier, finest.inlier + finest.count, std::identity());
    return isFitted && gyro.stats[0].inliers >= kLeastShare;
}

// Adds up what the sensors measure beyond the pixels.
void followSensors(QPanorama4Engine* engine, const Mvec8Real& fromPixels) {
    constexpr double kKept = 0.95;  // of the sums, from frame to frame
    double &turn = engine->recentTurn, &x = engine->sensorLeadX, &y = engine->sensorLeadY;
    turn = kKept * turn + RawDouble_hypot(fromPixels.m[2], fromPixels.m[5]);
    x *= kKept;
    y *= kKept;
    if (!engine->sensor) return;
    x += engine->sensor->m[2] - fromPixels.m[2];
    y += engine->sensor->m[5] - fromPixels.m[5];
}

// Whether the sensors, if there are any, have measured the same turn of late. Their samples run ahead of the
// frames or lag behind, by another time for each frame. So a single frame does not tell, and pixels that have
// found the motion fit the picture better.
bool sensorsConfirm(const QPanorama4Engine* engine) {
    constexpr double kSlack = kPi / 180, kShare = 0.1;  // the latter of the turn
    return !engine->sensor ||
           RawDouble_hypot(engine->sensorLeadX, engine->sensorLeadY) <= kSlack + kShare * engine->recentTurn;
}

bool sensorsContradict(const QPanorama4Engine* engine, const Mvec8Real& fromPixels) {
    constexpr double kLargestDifference = 4.0;  // degrees
    return engine->sensor && angleBetween(fromPixels, *engine->sensor) > kLargestDifference;
}

enum class Source { kPixels, kSensor, kDecay };

// A gyro that fails otherwise has found no motion, and the sensors or the last motion stand in for it.
Status lackOfMemoryIn(Status status) {
    return (status & kOutOfMemory) == kOutOfMemory ? kOutOfMemory : kOk;
}

Status startGyro(SoftGyro* gyro, const Image* frame) {
    const Status status = SoftGyro_init(gyro, frame->width, frame->height);
    return status == kOk ? SoftGyro_setBaseImage(gyro, frame) : status;
}

}  // namespace

Status construct_QPanorama4Engine(QPanorama4Engine* engine, Heap2* heap) {
    *engine = {};
    engine->heap = heap;
    engine->aovGain = 1.0;
    engine->rotationRatio = 1.0;
    return construct_SoftGyro(&engine->gyro, heap);
}

Status destruct_QPanorama4Engine(QPanorama4Engine* engine) {
    return destruct_SoftGyro(&engine->gyro);
}

Status QPanorama4Engine_init(QPanorama4Engine* engine, int32_t width, int32_t height, double aovDeg) {
    engine->width = width;
    engine->height = height;
    engine->aovDeg = aovDeg;

    SoftGyro* gyro = &engine->gyro;
    gyro->targetPixels = width * height;
    gyro->pointsPerLevel = 256;
    gyro->modelType = kCameraRotation;
    // Block matching finds whole pixels. In a slow sweep all points round the same way, frame after frame,
    // and the errors add up to waves and to a wrong angle.
    gyro->trackerType = kTrackGradient;
    // Lucas-Kanade leaves each point the strength of its corner. Weighed by that, the few points of a passing
    // object would take the sweep with them.
    gyro->weighsByClearness = 1;
    gyro->estimator = kFitTwoPass;
    gyro->outlierLimit = 6;
    gyro->normalizeLevel0 = 0;
    gyro->executor = nullptr;
    gyro->cameraAngle = aovDeg * engine->aovGain;

    engine->firstFrame = 1;
    Mvec8Real_setIdentity(&engine->lastRotation);
    Mvec8Real_setIdentity(&engine->keyframeBase);
    engine->recentTurn = engine->sensorLeadX = engine->sensorLeadY = 0.0;
    engine->gyroFailures = 0;
    engine->sensorOverrides = 0;
    return kOk;
}

Status QPanorama4Engine_addImage(QPanorama4Engine* engine, const Image* frame,
                                 const Mvec8Real* sensorRotation) {
    engine->sensor = nullptr;
    if (sensorRotation) {
        engine->sensorCopy = *sensorRotation;
        engine->sensor = &engine->sensorCopy;
    }
    const bool usesPixels = engine->sensorMode != kSensorOnly;
    SoftGyro* gyro = &engine->gyro;
    if (engine->firstFrame) {
        if (usesPixels && lackOfMemoryIn(startGyro(gyro, frame)) != kOk) return kOutOfMemory;
        engine->firstFrame = 0;
        engine->width = frame->width;
        engine->height = frame->height;
    } else if (engine->sensorMode == kImageWithSensor && engine->sensor) {
        predictMotion(engine);
    }
    return usesPixels ? lackOfMemoryIn(SoftGyro_addImage(gyro, frame)) : kOk;
}

Status QPanorama4Engine_outputMvecReal(QPanorama4Engine* engine, Mvec8Real* out) {
    return SoftGyro_outputMvecReal(&engine->gyro, out);
}

Status QPanorama4Engine_outputRotMvecReal(QPanorama4Engine* engine, Mvec8Real* out) {
    Status status = kOk;
    Source source = engine->sensor ? Source::kSensor : Source::kDecay;
    Mvec8Real fromPixels = {};
    if (engine->sensorMode != kSensorOnly) {
        Mvec8Real motion;
        Mvec8Real_setIdentity(&motion);
        status = SoftGyro_outputMvecReal(&engine->gyro, &motion) |
                 SoftGyro_getFailureCode(&engine->gyro, &engine->failureCode);
        fromPixels = rotationOfPixels(engine, motion);
        const bool isFaint = engine->failureCode == kGyroUnreliable && pointsAgree(engine->gyro);
        if (engine->failureCode == 0 || isFaint) followSensors(engine, fromPixels);
        if (isFaint && sensorsConfirm(engine)) engine->failureCode = 0;

        const bool hasFailed = engine->failureCode != 0;
        const bool isContradicted = sensorsContradict(engine, fromPixels);
        engine->gyroFailures += hasFailed;
        engine->sensorOverrides += isContradicted;
        if (!hasFailed && !isContradicted) source = Source::kPixels;
    }

    constexpr double kDecay = 0.95;
    Mvec8Real turn = {};
    if (source == Source::kSensor) {
        turn = *engine->sensor;
    } else {
        turn = source == Source::kPixels ? rotationBy(anglesOf(fromPixels) * engine->rotationRatio)
                                         : rotationBy(anglesOf(engine->lastRotation) * kDecay);
        engine->lastRotation = turn;
    }
    return status | Mvec8Real_mult(out, &turn, &engine->keyframeBase);
}

Status QPanorama4Engine_addKeyframe(QPanorama4Engine* engine, const Image*, const Mvec8Real* rotation) {
    engine->keyframeBase = *rotation;
    normalizeDeterminant(&engine->keyframeBase);
    if (engine->sensorMode == kSensorOnly) return kOk;
    std::swap(engine->gyro.basePyramid, engine->gyro.currentPyramid);
    return lackOfMemoryIn(SoftGyro_setBaseImage(&engine->gyro, nullptr));
}

}  // namespace KAV_ENGINE
