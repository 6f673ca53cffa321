// A capture: start, one frame after the other, and the questions between them.
#include "image/pixel_fill.h"
#include "interface/zelvan3/context.h"
#include "qpanorama4/capture/control.h"
#include "qpanorama4/capture/sensors.h"

using namespace KAV_ENGINE;

namespace {

void handOver(Zelvan3Context& context) {
    QPanorama4* qpanorama = &context.qpanorama;
    qpanorama->pel = &context.pel;
    qpanorama->executor = &context.executor;
    qpanorama->outputRotation = context.outputRotation;
    qpanorama->imageStage.maxSweep = context.goalAngle;
}

Status prepareCapture(Zelvan3Context& context) {
    QPanorama4* qpanorama = &context.qpanorama;
    const double* k = context.lens;
    const Status status = QPanorama4_init(qpanorama, context.inputWidth, context.inputHeight,
                                          context.aovDiagonal, context.outputFormat);
    if (status != kOk) return status;
    return QPanorama4_setDistortionCorrectionParam4(qpanorama, k[0], k[1], k[2], k[3]);
}

// Makes the preview's camera look at the frame where the sweep begins.
void turnPreviewCamera(Zelvan3Context& context, int32_t sense) {
    const int32_t rotation = context.outputRotation;
    if (sense == kSenseOpen || (rotation != 0 && rotation != 180 && !isTurned(rotation))) return;
    const bool alongY = movesAlongY(sense);
    const bool isForward = rotation == 90 || rotation == (alongY ? 0 : 180);
    const double turn = 180.0 - (alongY ? context.aovy : context.aovx) / 2.0;
    const bool isPositive = isForward == entersAtOrigin(sense);
    const float upright = alongY ? (isForward ? 90.0f : 270.0f) : isForward ? 180.0f : 0.0f;
    QPanorama4RenderParam_rotateZ(&context.previewCamera, upright);
    QPanorama4RenderParam_rotateY(&context.previewCamera, static_cast<float>(isPositive ? turn : -turn));
}

// Wide lenses stretch the sides of the frames of horizontal sweeps.
void setTranslationCancel(Zelvan3Context& context) {
    constexpr float kWideAngle = 80.0f, kWideCancel = 0.15f;
    float& cancel = context.qpanorama.imageStage.queue.lens.translationCancel;
    const auto across = static_cast<float>(isTurned(context.outputRotation) ? context.aovx : context.aovy);
    if (context.translationCancel >= 0.0) {
        cancel = static_cast<float>(context.translationCancel);
    } else if (across > kWideAngle) {
        cancel = kWideCancel;
    }
}

template <class Record>
Status attach(kavori_Zelvan3* panorama, const Record* frame, int32_t* stop) {
    return withContext(panorama, kDuringCapture, {frame, stop}, [&](Zelvan3Context& context) -> Status {
        Image image;
        const Status status = describe(&image, frame, context.inputFormat);
        if (status != kOk) return status;
        if (image.width != context.inputWidth || image.height != context.inputHeight) return kInvalidArgument;
        return _kavori_Zelvan3_attach(&context, &image, stop);
    });
}

}  // namespace

int32_t kavori_Zelvan3_start_internal(Zelvan3Context* context) {
    const Status status = kBeforeStart.check(context->state);
    if (status != kOk) return status;
    context->attachCount = context->stopStatus = context->lastSense = 0;
    context->sweptAngle = 0.0;
    return startPools(&context->pel, &context->executor);
}

int32_t kavori_Zelvan3_start(kavori_Zelvan3* panorama) {
    return withContext(panorama, kBeforeStart, {}, [](Zelvan3Context& context) {
        Status status = kavori_Zelvan3_start_internal(&context);
        if (status != kOk) return status;
        handOver(context);
        status = prepareCapture(context);
        if (status == kOk) {
            context.state |= kStarted | kPrepared;
        } else {
            stopPools(&context.pel, &context.executor);
        }
        return status;
    });
}

int32_t kavori_Zelvan3_startForUtil(kavori_Zelvan3* panorama) {
    return withContext(panorama, kBeforeStart, {}, [](Zelvan3Context& context) {
        const Status status = kavori_Zelvan3_start_internal(&context);
        if (status != kOk) return status;
        handOver(context);
        context.state |= kStarted;
        return kOk;
    });
}

int32_t kavori_Zelvan3_attach(kavori_Zelvan3* panorama, const kavori_ImageData* frame, int32_t* stop) {
    return attach(panorama, frame, stop);
}

int32_t kavori_Zelvan3_attachEx(kavori_Zelvan3* panorama, const kavori_ImageDataEx* frame, int32_t* stop) {
    return attach(panorama, frame, stop);
}

int32_t _kavori_Zelvan3_attach(Zelvan3Context* context, Image* frame, int32_t* stop) {
    if (kDuringCapture.check(context->state) != kOk || context->stopStatus != 0) return kInvalidState;
    int32_t stopStatus = 0;
    const Status status =
        QPanorama4_addImage(&context->qpanorama, &stopStatus, frame, context->drawThreshold);
    *stop = context->stopStatus = stopStatus;

    const int32_t sense = context->qpanorama.sweepSense;
    if (sense != context->lastSense) {
        turnPreviewCamera(*context, sense);
        int32_t direction = KAVORI_SWEEP_ANY;
        _kavori_Zelvan3_getCurrentDirection2(context, &direction);
        if (direction == KAVORI_SWEEP_LEFT || direction == KAVORI_SWEEP_RIGHT) setTranslationCancel(*context);
        context->lastSense = sense;
    }
    ++context->attachCount;
    if (status == kOk) context->state |= kAttached;
    return status;
}

int32_t kavori_Zelvan3_getCurrentDirection(kavori_Zelvan3* panorama, int32_t* direction) {
    return withContext(panorama, kWithCapture, {direction}, [&](const Zelvan3Context& context) {
        *direction = sweepDirection(context.qpanorama.sweepAxis, context.qpanorama.sweepSense, 0);
        return kOk;
    });
}

int32_t kavori_Zelvan3_getCurrentDirection2(kavori_Zelvan3* panorama, int32_t* direction) {
    return withContext(panorama, kWithCapture, {direction}, [&](Zelvan3Context& context) {
        return _kavori_Zelvan3_getCurrentDirection2(&context, direction);
    });
}

int32_t _kavori_Zelvan3_getCurrentDirection2(Zelvan3Context* context, int32_t* direction) {
    const QPanorama4& qpanorama = context->qpanorama;
    const Status status = kWithCapture.check(context->state);
    if (status != kOk) return status;
    *direction = sweepDirection(qpanorama.sweepAxis, qpanorama.sweepSense, context->outputRotation);
    return kOk;
}

int32_t kavori_Zelvan3_getCurrentCenter(kavori_Zelvan3* panorama, double* x, double* y) {
    return withContext(panorama, kBetweenFrames, {x, y}, [&](Zelvan3Context& context) {
        return QPanorama4_getCurrentCenter(&context.qpanorama, x, y);
    });
}

int32_t kavori_Zelvan3_getRecommendedOutputSize(kavori_Zelvan3* panorama, int32_t* width, int32_t* height) {
    return withContext(panorama, kWithCapture, {width, height}, [&](Zelvan3Context& context) {
        return QPanorama4_getRecommendedOutputSize(&context.qpanorama, width, height);
    });
}

int32_t kavori_Zelvan3_setOutputImage(kavori_Zelvan3* panorama, const kavori_ImageData* canvas) {
    return withContext(panorama, kBeforeEnd, {canvas}, [&](Zelvan3Context& context) {
        Image image;
        const Status status = describe(&image, canvas, context.outputFormat);
        if (status != kOk) return status;
        QPanorama4_setOutputImage(&context.qpanorama, nullptr);  // ends the draw into the last canvas
        context.outputImage = image;
        ImageYuv420Semiplanar_clear(&context.outputImage, 0, 128, 128);
        return QPanorama4_setOutputImage(&context.qpanorama, &context.outputImage);
    });
}

int32_t kavori_Zelvan3_setPreviewImage(kavori_Zelvan3* panorama, const kavori_ImageData* preview) {
    return withContext(panorama, kBeforeEnd, {preview}, [&](Zelvan3Context& context) {
        Image image;
        const Status status = describe(&image, preview, context.previewFormat);
        if (status != kOk) return status;
        context.previewImage = image;
        return QPanorama4_setPreviewImage(&context.qpanorama, &context.previewImage);
    });
}

int32_t kavori_Zelvan3_updatePreviewImage(kavori_Zelvan3* panorama) {
    return withContext(panorama, kBetweenFrames, {}, [](Zelvan3Context& context) {
        return QPanorama4_rendPreviewImage(&context.qpanorama);
    });
}

int32_t kavori_Zelvan3_getPreviewImage(kavori_Zelvan3* panorama, kavori_ImageData* preview) {
    return withContext(panorama, kBetweenFrames, {preview}, [](Zelvan3Context& context) {
        return QPanorama4_getPreviewImage(&context.qpanorama, nullptr);
    });
}
