#include "qpanorama4/capture/control.h"

#include <algorithm>
#include <cmath>

#include "core/numbers.h"
#include "core/step_timer.h"
#include "image_proc/planes.h"
#include "math/raw_double.h"
#include "qpanorama4/camera/angles.h"
#include "qpanorama4/canvas/box_shrink.h"
#include "qpanorama4/canvas/planes.h"
#include "qpanorama4/capture/flow_path.h"
#include "qpanorama4/capture/qpanorama4.h"
#include "qpanorama4/capture/sensors.h"

namespace KAV_ENGINE {

namespace {

// Full frames are not corrected: the estimator corrects the points that it tracks.
void setLensOfEstimator(QPanorama4* panorama) {
    QPanorama4DistortionCorrection* lens = &panorama->imageStage.queue.lens;
    const bool isUsed = panorama->motionDetectionMode != 0 && lens->tableSize != 0;
    SoftGyro* gyro = &panorama->engine.gyro;
    gyro->lensContext = isUsed ? lens : nullptr;
    gyro->lensForward = isUsed ? QPanorama4DistortionCorrection_dcforward : nullptr;
    gyro->lensBackward = isUsed ? QPanorama4DistortionCorrection_dcbackward : nullptr;
}

Status makeWorkFrames(QPanorama4* panorama) {
    if (panorama->workFrame.plane0 && panorama->undistortedFrame.plane0) return kOk;
    for (Image* image : {&panorama->workFrame, &panorama->undistortedFrame}) {
        const Status status =
            Image_init(image, panorama->workWidth, panorama->workHeight, nullptr, panorama->workFormat);
        if (status != kOk) return status;
        ImageProc_clear(&panorama->proc, image, 0, 128, 128);
    }
    return kOk;
}

Status shrinkPlanar(QPanorama4* panorama, const Image* frame) {
    Image luma = planeView(&panorama->workFrame, 0), chroma = planeView(&panorama->workFrame, 1);
    ScopedImage u(panorama->env), v(panorama->env);
    Status status = u.init(kUint8, chroma.width, chroma.height);
    if (status == kOk) status = v.init(kUint8, chroma.width, chroma.height);
    if (status != kOk) return status;
    Image* const planes[] = {&luma, u, v};
    for (int32_t i = 0; i < 3; ++i) {
        const Image plane = planeView(frame, i);
        status |= QPanorama4ImageFunc_shrinkImage(panorama->executor, panorama->pel, planes[i], &plane);
    }
    const bool isUFirst = panorama->workFormat == kYuv420Semiplanar;
    return status | QPanorama4ImageFunc_mergeUV(panorama->pel, &chroma, isUFirst ? u : v, isUFirst ? v : u);
}

// Makes the frame smaller and takes the lens distortion out. Planar frames are not corrected. Pixels are
// averaged, not picked: fine patterns would flicker, and mislead the estimator.
Status prepare(QPanorama4* panorama, const Image* frame, Image** prepared, StepTimer* timer) {
    Image* work = *prepared = &panorama->workFrame;
    if (frame->format == kYuv420Planar) return shrinkPlanar(panorama, frame);
    const Status status = QPanorama4ImageFunc_shrinkImage(panorama->executor, panorama->pel, work, frame);
    QPanorama4DistortionCorrection* lens = &panorama->imageStage.queue.lens;
    const bool isCorrected = panorama->motionDetectionMode == 0 && (panorama->lens3 || lens->tableSize != 0);
    timer->print(isCorrected ? 1435 : 1476);
    if (status != kOk || !isCorrected) return status;

    Image* corrected = *prepared = &panorama->undistortedFrame;
    lens->pel = panorama->pel;
    const Status correction = panorama->lens3 ? undistort3(panorama->pel, corrected, work, panorama->lens3)
                                              : QPanorama4DistortionCorrection_process(lens, corrected, work);
    timer->print(1461);
    return correction;
}

// The camera's rotation at the last frame. Rolls about the optical axis are damped: they add up otherwise.
Mvec8Real estimatedRotation(QPanorama4* panorama) {
    Mvec8Real rotation = {};
    QPanorama4Engine_outputRotMvecReal(&panorama->engine, &rotation);
    const int32_t sense = panorama->sweepSense;
    const double coefficient = panorama->zrotationCoeff;
    const bool isScaled = entersAtOrigin(sense) || (sense != kSenseOpen && coefficient < 1.0);
    if (!isScaled) return rotation;

    const Mvec8Real& gravity = panorama->gravityRotation;
    const Mvec8Real level = rotation * gravity;
    const auto scale =
        movesAlongY(sense) ? QPanorama4_ScaleRotationMvec_vertical : QPanorama4_ScaleRotationMvec_horizontal;
    scale(panorama, &rotation, &level, 1.0, 1.0, coefficient);
    return rotation * inverse(gravity);
}

// In degrees, from the frame to the nearest one that was drawn.
double angleToDrawn(const QPanorama4* panorama, const Mvec8Real& rotation) {
    double angle = angleBetween(rotation, panorama->drawnRotations[0]);
    for (const Mvec8Real& drawn : panorama->drawnRotations) {
        angle = std::min(angle, angleBetween(rotation, drawn));
    }
    return angle;
}

void countFrame(QPanorama4* panorama, double angle, bool isWorthy) {
    ++panorama->angleCount;
    panorama->sumAngle += angle;
    if (!isWorthy) return;
    ++panorama->drawCount;
    panorama->sumDrawAngle += angle;
    panorama->maxDrawAngle = std::max(panorama->maxDrawAngle, angle);
}

// While the sweep is open: settles it as soon as the scene has moved far enough along one of the axes. True
// for the frame that does so.
bool decideSweep(QPanorama4* panorama, const Mvec8Real& rotation) {
    int32_t& axis = panorama->sweepAxis;
    if (axis != kAxisOpen && axis != kAxisOpenFlow && panorama->sweepSense != kSenseOpen) return false;
    constexpr double kWindow = 15.0 * kPi / 180.0;
    const Mvec8Real inPixels = rotationInPixels(rotation, panorama->focal / panorama->imageStage.shrinkRatio);
    double dx, dy;
    Mvec8Real_trans2DReal(&inPixels, &dx, &dy, 0.0, 0.0);
    const double least = panorama->shiftRatio * RawDouble_hypot(panorama->workWidth, panorama->workHeight);
    if (!(RawDouble_hypot(dx, dy) > least)) return false;

    const double fromY = std::fabs(RawDouble_atan2(dx, dy));
    const bool wasOpen = panorama->sweepSense == kSenseOpen;
    if (std::fabs(fromY - kPi / 2.0) < kWindow) {
        if (axis == kAxisOpen) axis = kAxisX;
        if (axis == kAxisOpenFlow) axis = kAxisXFlow;
        panorama->sweepSense = dx > 0.0 ? kSceneRight : kSceneLeft;
        QPanorama4_setInitialRotationByGravity(panorama, 0.0, 9.8, 0.0);
    } else if (fromY < kWindow || fromY > kPi - kWindow) {
        if (axis == kAxisOpen) axis = kAxisY;
        if (axis == kAxisOpenFlow) axis = kAxisYFlow;
        panorama->sweepSense = dy > 0.0 ? kSceneDown : kSceneUp;
    } else {
        return false;
    }
    if (wasOpen) panorama->baseRotation = rotation;
    return wasOpen;
}

constexpr bool isAcross(int32_t axis, int32_t sense) {
    return (axis == kAxisY && movesAlongX(sense)) || (axis == kAxisX && movesAlongY(sense));
}

void passSweepOn(QPanorama4* panorama) {
    QPanorama4Image* stage = &panorama->imageStage;
    if (panorama->sweepAxis != kAxisOpenFlow) {
        stage->axis = canvasAxis(panorama->sweepAxis, panorama->outputRotation);
    }
    stage->sense = panorama->sweepSense;
    stage->queue.axis = stage->axis;
    stage->queue.sense = stage->sense;
}

// Whether the frame lies behind the one before on the canvas.
bool wentBack(const QPanorama4* panorama, double x, double y) {
    const int32_t axis = panorama->imageStage.axis;
    const bool isFirst = panorama->prevCenterX == kNoCenter || panorama->prevCenterY == kNoCenter;
    if (isFirst || !isStitcherAxis(axis)) return false;
    const double advance = axis == kAxisX ? x - panorama->prevCenterX : y - panorama->prevCenterY;
    const int32_t direction =
        sweepDirection(panorama->sweepAxis, panorama->sweepSense, panorama->outputRotation);
    const bool runsBackwards = direction == (axis == kAxisX ? KAVORI_SWEEP_LEFT : KAVORI_SWEEP_UP);
    return runsBackwards ? advance > 0.0 : advance < 0.0;
}

Status stitch(QPanorama4* panorama, Image* frame, Image* prepared, const Mvec8Real& fromBase,
              StepTimer* timer) {
    QPanorama4Image* stage = &panorama->imageStage;
    const Mvec8Real rotation = fromBase * panorama->gravityRotation;
    timer->print(1889);
    double x, y;
    QPanorama4Image_getCenter(stage, &x, &y, &rotation);
    const bool isSkipped = wentBack(panorama, x, y);
    panorama->prevCenterX = toInt32(x);
    panorama->prevCenterY = toInt32(y);
    if (isSkipped) return kOk;
    timer->print(1925);
    const Status status = QPanorama4Image_addImage(stage, frame, prepared, &rotation);
    stage->queue.prevCenterX = panorama->prevCenterX;
    stage->queue.prevCenterY = panorama->prevCenterY;
    panorama->stitched = 1;
    timer->print({1935, 1957});
    return status;
}

void rememberDrawn(QPanorama4* panorama, const Mvec8Real& rotation) {
    panorama->drawnRotations[panorama->nextDrawn] = rotation;
    panorama->nextDrawn = panorama->nextDrawn % (kDrawnRotations - 1) + 1;  // the first one stays
}

}  // namespace

Status QPanorama4_addImage(QPanorama4* panorama, int32_t* stop, Image* frame, double drawThreshold) {
    StepTimer timer(kCaptureFile, "kav_zlv3_QPanorama4_addImage");
    panorama->stitched = 0;
    timer.print(1361);
    setLensOfEstimator(panorama);
    if (isDrawnByFlow(panorama)) return QPanorama4_addImageDOF2(panorama, frame);
    Status status = makeWorkFrames(panorama);
    timer.print(1394);
    if (status != kOk) return status;
    Image* prepared;
    status = prepare(panorama, frame, &prepared, &timer);
    timer.print(1484);
    if (status != kOk) return status;

    const Image* measured = panorama->motionDetectionMode != 0 ? frame : prepared;
    Mvec8Real turn;
    const bool isSensed = findSensedTurn(panorama, &turn);
    status = QPanorama4Engine_addImage(&panorama->engine, measured, isSensed ? &turn : nullptr);
    if (status != kOk) return status;
    timer.print(1501);
    const Mvec8Real rotation = estimatedRotation(panorama);
    timer.print(1562);

    const double angle = angleToDrawn(panorama, rotation);
    const bool isWorthy = !(drawThreshold > angle);  // shows enough that is new
    countFrame(panorama, angle, isWorthy);
    timer.print(1606);
    const bool isDecisive = decideSweep(panorama, rotation);
    if (isAcross(panorama->sweepAxis, panorama->sweepSense)) {
        *stop = 1;
        return kOk;
    }
    passSweepOn(panorama);
    timer.print(1774);

    const bool isOpen = panorama->sweepSense == kSenseOpen;
    const Mvec8Real fromBase = isOpen ? rotation : rotation * inverse(panorama->baseRotation);
    const bool isDrawn = isWorthy || isDecisive || panorama->processedFrames == 0;
    if (isDrawn) {
        timer.print({1794, 1868});
        if (!isOpen) status = stitch(panorama, frame, prepared, fromBase, &timer);
        timer.print(1960);
    }

    status |= QPanorama4Engine_addKeyframe(&panorama->engine, measured, &rotation);
    restartSensors(panorama);
    timer.print(1979);
    panorama->currentRotation = fromBase;
    if (isDrawn) rememberDrawn(panorama, rotation);
    ++panorama->processedFrames;
    timer.print(2005);
    return status;
}

}  // namespace KAV_ENGINE
