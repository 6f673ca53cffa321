#include "qpanorama4/capture/qpanorama4.h"

#include <cmath>

#include "core/numbers.h"
#include "image/pixel_fill.h"
#include "qpanorama4/camera/angles.h"
#include "qpanorama4/capture/flow_path.h"

namespace KAV_ENGINE {

namespace {

constexpr int32_t kLargestSide = 32767;  // positions in frames are Q15

// Whether angles of view and a canvas can be laid out.
bool isUsable(const QPanorama4* panorama) {
    constexpr double kLongestCanvas = 3600.0;  // degrees
    const QPanorama4Image* stage = &panorama->imageStage;
    const double aov = panorama->aov, trackedAov = aov * panorama->engine.aovGain;
    return aov > 0.0 && aov < 180.0 && trackedAov > 0.0 && trackedAov < 180.0 && stage->maxSweep > 0.0 &&
           stage->aspectRatioGain > 0.0 && stage->maxSweep * stage->aspectRatioGain <= kLongestCanvas;
}

// The frame made smaller, of even size; 0 for a ratio that leaves nothing or makes it larger than frames can
// be.
int32_t workSide(int32_t side, double shrinkRatio) {
    const double size = side / shrinkRatio;
    return size >= 2.0 && size <= kLargestSide ? toInt32(size) & ~1 : 0;
}

}  // namespace

Status construct_QPanorama4(QPanorama4* panorama, Env* env) {
    Heap2* heap = &env->heap;
    *panorama = {};
    panorama->env = env;
    panorama->shrinkRatio = 8.0;
    panorama->seamPixnum = 32400;
    panorama->zrotationCoeff = 0.95;
    panorama->shiftRatio = 0.02;
    panorama->gyroTime = -1;
    panorama->prevCenterX = panorama->prevCenterY = kNoCenter;
    for (Mvec8Real* rotation : {&panorama->relativeSensor, &panorama->sensedRotation, &panorama->sensorBase,
                                &panorama->sensorLatest, &panorama->gyroRotation, &panorama->gravityRotation,
                                &panorama->baseRotation, &panorama->currentRotation}) {
        Mvec8Real_setIdentity(rotation);
    }
    construct_Image(&panorama->workFrame, heap);
    construct_Image(&panorama->undistortedFrame, heap);
    construct_ImageProc(&panorama->proc, heap);
    const Status status = construct_QPanorama4Engine(&panorama->engine, heap);
    return status | construct_QPanorama4Image(&panorama->imageStage, heap);
}

Status destruct_QPanorama4(QPanorama4* panorama) {
    destruct_QPanorama4Image(&panorama->imageStage);
    destruct_QPanorama4Engine(&panorama->engine);
    releaseFlowPath(panorama);
    destruct_Image(&panorama->workFrame);
    destruct_Image(&panorama->undistortedFrame);
    return destruct_ImageProc(&panorama->proc);
}

Status QPanorama4_init(QPanorama4* panorama, int32_t width, int32_t height, double aov, ImageFormat format) {
    panorama->inputWidth = width;
    panorama->inputHeight = height;
    panorama->aov = aov;
    panorama->workFormat = format;
    panorama->focal = focalLength(width, height, aov);
    panorama->workWidth = workSide(width, panorama->shrinkRatio);
    panorama->workHeight = workSide(height, panorama->shrinkRatio);
    if (width > kLargestSide || height > kLargestSide || !isUsable(panorama) || panorama->workWidth == 0 ||
        panorama->workHeight == 0) {
        return kInvalidArgument;
    }

    panorama->nextDrawn = panorama->processedFrames = 0;
    ImageProc_setParallelExecutor(&panorama->proc, panorama->executor);
    for (Mvec8Real& rotation : panorama->drawnRotations) Mvec8Real_setIdentity(&rotation);
    Mvec8Real_setIdentity(&panorama->currentRotation);
    panorama->maxDrawAngle = panorama->sumDrawAngle = panorama->sumAngle = 0.0;
    panorama->drawCount = panorama->angleCount = 0;

    const bool onFullFrame = panorama->motionDetectionMode != 0;
    Status status = QPanorama4Engine_init(&panorama->engine, onFullFrame ? width : panorama->workWidth,
                                          onFullFrame ? height : panorama->workHeight, aov);
    if (status != kOk) return status;
    if (onFullFrame) panorama->engine.gyro.targetPixels = width * height >> 4;

    QPanorama4Image* stage = &panorama->imageStage;
    stage->proc = &panorama->proc;
    stage->pel = panorama->pel;
    stage->executor = panorama->executor;
    stage->shrinkRatio = panorama->shrinkRatio;
    stage->calcseamPixnum = panorama->seamPixnum & ~1;
    stage->format = format;
    stage->rotation = panorama->outputRotation;
    if (isStitcherAxis(panorama->sweepAxis)) {
        stage->axis = canvasAxis(panorama->sweepAxis, panorama->outputRotation);
    }
    return QPanorama4Image_init(stage, width, height, aov);
}

Status QPanorama4_end(QPanorama4* panorama) {
    return QPanorama4Image_end(&panorama->imageStage);
}

Status QPanorama4_setOutputImage(QPanorama4* panorama, Image* canvas) {
    panorama->imageStage.canvas = canvas;
    panorama->imageStage.outputAttached = 1;
    return QPanorama4ImageQueue_setOutput(&panorama->imageStage.queue, canvas);
}

Status QPanorama4_getRecommendedOutputSize(QPanorama4* panorama, int32_t* width, int32_t* height) {
    *width = *height = 0;
    const QPanorama4Image* stage = &panorama->imageStage;
    if (!isDrawnByFlow(panorama) && !isStitcherAxis(stage->axis)) return kInvalidState;
    const CanvasSize stitched = stage->axis == kAxisX ? stage->canvasSize.alongX : stage->canvasSize.alongY;
    const CanvasSize size = isDrawnByFlow(panorama) ? cylinderCanvas(panorama) : stitched;
    *width = size.width;
    *height = size.height;
    return kOk;
}

Status QPanorama4_getCurrentCenter(QPanorama4* panorama, double* x, double* y) {
    *x = *y = 0.0;
    const bool isKnown = panorama->sweepSense != kSenseOpen && isStitcherAxis(panorama->sweepAxis);
    if (!isKnown) return kFailure;
    const Mvec8Real rotation = panorama->currentRotation * panorama->gravityRotation;
    return QPanorama4Image_getCenter(&panorama->imageStage, x, y, &rotation);
}

Status QPanorama4_getClippingRect(QPanorama4* panorama, int32_t* rect, Image* canvas) {
    return QPanorama4Image_getClippingRect(&panorama->imageStage, rect, canvas);
}

Status QPanorama4_setPreviewImage(QPanorama4* panorama, Image* preview) {
    panorama->preview = preview;
    return ImageUint8888_clear(preview, 0, 0, 0, 0);
}

Status QPanorama4_rendPreviewImage(QPanorama4* panorama) {
    if (!panorama->preview || !panorama->stitched) return kOk;
    if (isDrawnByFlow(panorama)) return kOk;  // the stitcher does not know where its frames lie
    const Mvec8Real rotation = panorama->currentRotation * panorama->gravityRotation;
    QPanorama4Image* stage = &panorama->imageStage;
    double x = 0.0, y = 0.0;
    QPanorama4Image_getCenter(stage, &x, &y, &rotation);
    return QPanorama4Image_rendPreview(stage, panorama->preview, panorama->inputWidth, panorama->inputHeight,
                                       x, y, &panorama->workFrame, &stage->blendMap, &rotation);
}

Status QPanorama4_getPreviewImage(QPanorama4*, Image*) {
    return kUnsupported;
}

Status QPanorama4_getImage(QPanorama4*) {
    return kOk;
}

}  // namespace KAV_ENGINE
