// Settings and sensor data.
#include <algorithm>
#include <cmath>

#include "interface/zelvan3/context.h"
#include "qpanorama4/capture/sensors.h"
#include "qpanorama4/stitch/frame_draw.h"

using namespace KAV_ENGINE;

namespace {

// Anything else would stay in the camera's rotation until the end.
bool areFinite(std::initializer_list<double> values) {
    return std::all_of(values.begin(), values.end(), [](double value) { return std::isfinite(value); });
}

}  // namespace

#define KAV_SETTING(Name, Type, member)                                                      \
    int32_t kavori_Zelvan3_set##Name(kavori_Zelvan3* panorama, Type value) {                 \
        return withContext(panorama, kAnyTime, {}, [&](Zelvan3Context& context) {            \
            context.member = value;                                                          \
            return kOk;                                                                      \
        });                                                                                  \
    }                                                                                        \
    int32_t kavori_Zelvan3_get##Name(kavori_Zelvan3* panorama, Type* value) {                \
        return withContext(panorama, kAnyTime, {value}, [&](const Zelvan3Context& context) { \
            *value = context.member;                                                         \
            return kOk;                                                                      \
        });                                                                                  \
    }

KAV_SETTING(ShrinkRatio, double, qpanorama.shrinkRatio)
KAV_SETTING(ZrotationCoeff, double, qpanorama.zrotationCoeff)
KAV_SETTING(CalcseamPixnum, int32_t, qpanorama.seamPixnum)
KAV_SETTING(AovGain, double, qpanorama.engine.aovGain)
KAV_SETTING(RotationRatio, double, qpanorama.engine.rotationRatio)
KAV_SETTING(SeamsearchRatio, double, qpanorama.imageStage.seamsearchRatio)
KAV_SETTING(AspectRatioGain, double, qpanorama.imageStage.aspectRatioGain)
KAV_SETTING(UseLuminanceCorrection, int32_t, qpanorama.imageStage.useLuminanceCorrection)
KAV_SETTING(UseDeform, int32_t, qpanorama.imageStage.queue.useDeform)
KAV_SETTING(DrawThreshold, double, drawThreshold)
KAV_SETTING(UnsharpParam, int32_t, unsharpStrength)
KAV_SETTING(NoiseReductionParam, int32_t, noiseLevel)

#undef KAV_SETTING

int32_t kavori_Zelvan3_setProjectionMode(kavori_Zelvan3* panorama, int32_t mode) {
    return withContext(panorama, kAnyTime, {}, [&](Zelvan3Context& context) {
        QPanorama4ImageQueue* queue = &context.qpanorama.imageStage.queue;
        const Status drawn = finishDraw(queue);  // its workers read the mode
        queue->projectionMode = mode;
        return drawn;
    });
}

int32_t kavori_Zelvan3_getProjectionMode(kavori_Zelvan3* panorama, int32_t* mode) {
    return withContext(panorama, kAnyTime, {mode}, [&](const Zelvan3Context& context) {
        *mode = context.qpanorama.imageStage.queue.projectionMode;
        return kOk;
    });
}

int32_t kavori_Zelvan3_setMotionDetectionMode(kavori_Zelvan3* panorama, int32_t mode) {
    return withContext(panorama, kAnyTime, {}, [&](Zelvan3Context& context) {
        context.qpanorama.motionDetectionMode = mode == 1;
        return kOk;
    });
}

int32_t kavori_Zelvan3_getMotionDetectionMode(kavori_Zelvan3* panorama, int32_t* mode) {
    return withContext(panorama, kAnyTime, {mode}, [&](const Zelvan3Context& context) {
        *mode = context.qpanorama.motionDetectionMode;
        return kOk;
    });
}

int32_t kavori_Zelvan3_setDistortionCorrectionParam(kavori_Zelvan3* panorama, double k1, double k2, double k3,
                                                    double k4) {
    return withContext(panorama, kAnyTime, {}, [&](Zelvan3Context& context) {
        const double lens[] = {k1, k2, k3, k4};
        std::copy_n(lens, 4, context.lens);
        return kOk;
    });
}

int32_t kavori_Zelvan3_getDistortionCorrectionParam(kavori_Zelvan3* panorama, double* k1, double* k2,
                                                    double* k3, double* k4) {
    return withContext(panorama, kAnyTime, {k1, k2, k3, k4}, [&](const Zelvan3Context& context) {
        double* const out[] = {k1, k2, k3, k4};
        for (int32_t i = 0; i < 4; ++i) *out[i] = context.lens[i];
        return kOk;
    });
}

int32_t kavori_Zelvan3_settranslationCancelParam(kavori_Zelvan3* panorama, double value) {
    return withContext(panorama, kAnyTime, {}, [&](Zelvan3Context& context) {
        context.translationCancel = value;
        return kOk;
    });
}

int32_t kavori_Zelvan3_setOutputAngleHw(kavori_Zelvan3* panorama, double angle) {
    return withContext(panorama, kAfterFrame, {}, [&](Zelvan3Context& context) {
        context.sweptAngle = angle;
        return kOk;
    });
}

int32_t kavori_Zelvan3_setSensorMode(kavori_Zelvan3* panorama, int32_t mode) {
    return withContext(panorama, kAnyTime, {}, [&](Zelvan3Context& context) {
        if (mode < KAVORI_SENSOR_UNUSED || mode > KAVORI_SENSOR_ONLY) return kInvalidArgument;
        context.qpanorama.engine.sensorMode = mode;
        return kOk;
    });
}

int32_t kavori_Zelvan3_setGyroscopeData(kavori_Zelvan3* panorama, const kavori_Zelvan3_GyroscopeData* samples,
                                        int32_t count) {
    if (count <= 0) return kInvalidArgument;
    return withContext(panorama, kDuringCapture, {samples}, [&](Zelvan3Context& context) {
        const bool isSound = std::all_of(samples, samples + count, [](const auto& sample) {
            return areFinite({sample.x, sample.y, sample.z});
        });
        if (!isSound) return kInvalidArgument;
        return QPanorama4_setGyroscopeData(&context.qpanorama, samples, count);
    });
}

int32_t kavori_Zelvan3_setRotationVector(kavori_Zelvan3* panorama, const double* vector, int32_t count) {
    if (count < 3) return kInvalidArgument;
    return withContext(panorama, kDuringCapture, {vector}, [&](Zelvan3Context& context) {
        if (!areFinite({vector[0], vector[1], vector[2]})) return kInvalidArgument;
        return QPanorama4_setRotationVector(&context.qpanorama, vector);
    });
}

int32_t kavori_Zelvan3_setInitialRotationByGravity(kavori_Zelvan3* panorama, double x, double y, double z) {
    return withContext(panorama, kDuringCapture, {}, [&](Zelvan3Context& context) {
        if (!areFinite({x, y, z})) return kInvalidArgument;
        return QPanorama4_setInitialRotationByGravity(&context.qpanorama, x, y, z);
    });
}
