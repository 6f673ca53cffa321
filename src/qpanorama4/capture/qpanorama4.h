// The capture engine of a panorama: takes one frame after the other and turns it into a rotation of the
// camera, a decision whether to draw it, and a place on the canvas.
//
// construct_QPanorama4, the settings, QPanorama4_init, then the frames (control.h) with their sensor
// data (sensors.h), QPanorama4_end.
#pragma once

#include "core/env.h"
#include "image/image.h"
#include "image_proc/image_proc.h"
#include "kavori/zelvan3.h"
#include "motion/motion_matrix.h"
#include "qpanorama4/camera/rotation_estimator.h"
#include "qpanorama4/stitch/stitcher.h"
#include "qpanorama4/stitch/sweep.h"

namespace KAV_ENGINE {

struct ParallelExecutor;
struct Pel;
struct FlowPath;

constexpr char kCaptureFile[] = "qpanorama4/kav_zlv3_qpanorama4";  // as timing lines name it
constexpr int32_t kDrawnRotations = 8;
constexpr int32_t kNoCenter = -0x40000000;

struct QPanorama4 {
    int32_t inputWidth, inputHeight;
    ImageFormat workFormat;
    Image workFrame;  // the current frame, made smaller
    Image undistortedFrame;
    Mvec8Real drawnRotations[kDrawnRotations];  // the first drawn frame's, then the latest ones' in turn
    int32_t nextDrawn;
    int32_t workWidth, workHeight;
    int32_t processedFrames;
    Image* preview;
    int32_t motionDetectionMode;  // 1: motion is measured on the full frame
    double shrinkRatio;
    int32_t seamPixnum;
    double focal;  // in frame pixels
    double aov;    // over the diagonal, in degrees
    int32_t outputRotation;
    Mvec8Real currentRotation;  // of the last frame, from baseRotation on
    int32_t sweepAxis;
    int32_t sweepSense;
    double shiftRatio;  // the part of the diagonal that the scene moves before the sweep is decided
    double zrotationCoeff;
    int32_t prevCenterX, prevCenterY;  // on the canvas; kNoCenter at first
    QPanorama4Engine engine;
    QPanorama4Image imageStage;
    const double* lens3;  // lens3Params while that lens model is on
    double lens3Params[4];
    int32_t sensorPending;
    Mvec8Real relativeSensor;  // since the last frame that came with samples
    Mvec8Real sensorBase, sensorLatest;
    Mvec8Real gyroRotation;  // summed up since the last frame
    int64_t gyroTime;        // of the last sample, in nanoseconds; -1 without one
    Mvec8Real gravityRotation;
    Mvec8Real baseRotation;  // of the frame that decided the sweep
    ImageProc proc;
    int32_t stitched;  // whether the last frame was
    Pel* pel;
    ParallelExecutor* executor;
    Env* env;
    double maxDrawAngle, sumDrawAngle, sumAngle;  // degrees
    int32_t drawCount, angleCount;
    FlowPath* flowPath;
    int32_t hasSensed;         // whether a frame has come with samples
    Mvec8Real sensedRotation;  // of the last one that did
};

Status construct_QPanorama4(QPanorama4* panorama, Env* env) KAV_SYMBOL(construct_QPanorama4);
// Gives back all memory; the statistics, the sweep and the canvas size stay.
Status destruct_QPanorama4(QPanorama4* panorama) KAV_SYMBOL(destruct_QPanorama4);
// `pel`, `executor`, `outputRotation`, the sweep and the stitcher's maxSweep are set. `aov` goes over the
// diagonal, in degrees.
Status QPanorama4_init(QPanorama4* panorama, int32_t width, int32_t height, double aov, ImageFormat format)
    KAV_SYMBOL(QPanorama4_init);
// Draws the frames that still wait.
Status QPanorama4_end(QPanorama4* panorama) KAV_SYMBOL(QPanorama4_end);

// The canvas must stay until the end or the next one.
Status QPanorama4_setOutputImage(QPanorama4* panorama, Image* canvas) KAV_SYMBOL(QPanorama4_setOutputImage);
// The size of a canvas for this sweep; kInvalidState while its axis is open.
Status QPanorama4_getRecommendedOutputSize(QPanorama4* panorama, int32_t* width, int32_t* height)
    KAV_SYMBOL(QPanorama4_getRecommendedOutputSize);
// Where the last frame's centre lies on the canvas; kFailure while the sweep is open.
Status QPanorama4_getCurrentCenter(QPanorama4* panorama, double* x, double* y)
    KAV_SYMBOL(QPanorama4_getCurrentCenter);
Status QPanorama4_getClippingRect(QPanorama4* panorama, int32_t* rect, Image* canvas)
    KAV_SYMBOL(QPanorama4_getClippingRect);

// The preview is cleared here; rendPreviewImage then adds the last frame if it was stitched.
Status QPanorama4_setPreviewImage(QPanorama4* panorama, Image* preview)
    KAV_SYMBOL(QPanorama4_setPreviewImage);
Status QPanorama4_rendPreviewImage(QPanorama4* panorama) KAV_SYMBOL(QPanorama4_rendPreviewImage);
Status QPanorama4_getPreviewImage(QPanorama4* panorama, Image* dst)
    KAV_SYMBOL(QPanorama4_getPreviewImage);                                        // kUnsupported
Status QPanorama4_getImage(QPanorama4* panorama) KAV_SYMBOL(QPanorama4_getImage);  // does nothing

constexpr bool isDrawnByFlow(const QPanorama4* panorama) {
    return panorama->sweepSense != kSenseOpen && isFlowAxis(panorama->sweepAxis);
}

// The canvas axis of a sweep over the frame; the other way round it is the same.
constexpr int32_t canvasAxis(int32_t sweepAxis, int32_t outputRotation) {
    if (!isTurned(outputRotation)) return sweepAxis;
    switch (sweepAxis) {
        case kAxisX:
            return kAxisY;
        case kAxisY:
            return kAxisX;
        case kAxisXFlow:
            return kAxisYFlow;
        case kAxisYFlow:
            return kAxisXFlow;
        default:
            return sweepAxis;
    }
}

// The KAVORI_SWEEP_ code of a sweep in the upright picture; without a sense that of its axis. An output
// rotation of 0 gives the direction in the frames.
constexpr int32_t sweepDirection(int32_t sweepAxis, int32_t sweepSense, int32_t outputRotation) {
    constexpr int32_t kDirections[4][4] = {
        {KAVORI_SWEEP_UP, KAVORI_SWEEP_RIGHT, KAVORI_SWEEP_DOWN, KAVORI_SWEEP_LEFT},
        {KAVORI_SWEEP_DOWN, KAVORI_SWEEP_LEFT, KAVORI_SWEEP_UP, KAVORI_SWEEP_RIGHT},
        {KAVORI_SWEEP_LEFT, KAVORI_SWEEP_UP, KAVORI_SWEEP_RIGHT, KAVORI_SWEEP_DOWN},
        {KAVORI_SWEEP_RIGHT, KAVORI_SWEEP_DOWN, KAVORI_SWEEP_LEFT, KAVORI_SWEEP_UP}};
    const int32_t turns = isTurned(outputRotation) || outputRotation == 180 ? outputRotation / 90 : 0;
    if (isKnownSense(sweepSense)) return kDirections[sweepSense - kSceneDown][turns];
    if (!isStitcherAxis(sweepAxis)) return KAVORI_SWEEP_ANY;
    return canvasAxis(sweepAxis, outputRotation) == kAxisX ? KAVORI_SWEEP_HORIZONTAL : KAVORI_SWEEP_VERTICAL;
}

}  // namespace KAV_ENGINE
