// Settings and sensor data: each native passes its values on to the engine, which judges them.
#include "jni/java_access.h"
#include "jni/native_object.h"

namespace bridge {

namespace {

// Both the length that readAxes demands of a Java array and the size of the buffers it fills, so
// the copy stays within the two.
constexpr jsize kAxes = 3;

// The engine refuses the null that the address 0 gives.
kavori_Zelvan3* panoramaAt(jlong obj) {
    // The test comes before the member is addressed: taken from a null capture, the address of its
    // panorama could be a small offset instead of null, which a check for null would miss.
    return captureAt(obj) ? &captureAt(obj)->panorama : nullptr;
}

// Leaves `values` unset when it returns false, so callers must return before reading them. The
// length is tested first because GetDoubleArrayRegion throws a Java exception for a range outside
// the array.
bool readAxes(JNIEnv* env, jdoubleArray array, double (&values)[kAxes]) {
    if (!hasLength(env, array, kAxes)) return false;
    env->GetDoubleArrayRegion(array, 0, kAxes, values);
    return true;
}

// Fills `sample` only after the three rates have arrived; on false it stays as it was. The rates
// keep the order of the Java array.
bool readEvent(JNIEnv* env, jobject event, kavori_Zelvan3_GyroscopeData* sample) {
    JavaFields fields(env, event);
    const jlong timestamp = fields.getLong("mTimeStamp");
    double rates[kAxes];
    if (!readAxes(env, fields.getObject<jdoubleArray>("mValues", "[D"), rates)) return false;
    *sample = {timestamp, rates[0], rates[1], rates[2]};
    return true;
}

}  // namespace

// -------------------------------------------------------------------------------------------- settings

#define KAV_SETTER(native, Type, setter)                                                         \
    KAV_NATIVE jint Java_kavori_KavoriZelvan3_##native(JNIEnv*, jclass, jlong obj, Type value) { \
        return kavori_Zelvan3_##setter(panoramaAt(obj), value);                                  \
    }

// The engine's status comes back as it is. Two Java names differ from the engine's:
// nativeSetSensorUseMode leads to setSensorMode, and nativeSetUnsharpStrength to setUnsharpParam.
KAV_SETTER(nativeSetShrinkRatio, jdouble, setShrinkRatio)
KAV_SETTER(nativeSetCalcseamPixnum, jint, setCalcseamPixnum)
KAV_SETTER(nativeSetUseDeform, jint, setUseDeform)
KAV_SETTER(nativeSetUseLuminanceCorrection, jint, setUseLuminanceCorrection)
KAV_SETTER(nativeSetSeamsearchRatio, jdouble, setSeamsearchRatio)
KAV_SETTER(nativeSetZrotationCoeff, jdouble, setZrotationCoeff)
KAV_SETTER(nativeSetDrawThreshold, jdouble, setDrawThreshold)
KAV_SETTER(nativeSetAovGain, jdouble, setAovGain)
KAV_SETTER(nativeSetRotationRatio, jdouble, setRotationRatio)
KAV_SETTER(nativeSetSensorUseMode, jint, setSensorMode)
KAV_SETTER(nativeSetNoiseReductionParam, jint, setNoiseReductionParam)
KAV_SETTER(nativeSetUnsharpStrength, jint, setUnsharpParam)
KAV_SETTER(nativeSetProjectionMode, jint, setProjectionMode)
KAV_SETTER(nativeSetMotionDetectionMode, jint, setMotionDetectionMode)

#undef KAV_SETTER

KAV_NATIVE jint Java_kavori_KavoriZelvan3_nativeSetDistortionCorrectionParam(JNIEnv*, jclass, jlong obj,
                                                                             jdouble k1, jdouble k2,
                                                                             jdouble k3, jdouble k4) {
    return kavori_Zelvan3_setDistortionCorrectionParam(panoramaAt(obj), k1, k2, k3, k4);
}

// --------------------------------------------------------------------------------------------- sensors

KAV_NATIVE jint Java_kavori_KavoriZelvan3_nativeSetGyroscopeData(JNIEnv* env, jclass, jlong obj,
                                                                 jobjectArray events) {
    // GetArrayLength must not be given null, so this check has to come first.
    if (!captureAt(obj) || !events) return kInvalidArgument;
    const jsize count = env->GetArrayLength(events);
    // An empty array counts as success without a call to the engine.
    if (count < 1) return kOk;
    const auto samples = allocate<kavori_Zelvan3_GyroscopeData>(count);
    if (!samples) return kOutOfMemory;
    for (jsize i = 0; i < count; ++i) {
        // A JNI local reference otherwise lasts until the native returns, so each event is held
        // for one pass only and a long array does not pile them up.
        const LocalRef<> event(env, env->GetObjectArrayElement(events, i));
        // One unreadable event gives up the whole batch, so the engine gets either every sample or
        // none.
        if (!readEvent(env, event, &samples[i])) return kInvalidArgument;
    }
    return kavori_Zelvan3_setGyroscopeData(panoramaAt(obj), samples.get(), count);
}

KAV_NATIVE jint Java_kavori_KavoriZelvan3_nativeSetRotationVector(JNIEnv* env, jclass, jlong obj,
                                                                  jdoubleArray v) {
    double vector[kAxes];
    // A bad array is answered here, before the address is looked at; a zero address is left to the
    // engine.
    if (!readAxes(env, v, vector)) return kInvalidArgument;
    return kavori_Zelvan3_setRotationVector(panoramaAt(obj), vector, kAxes);
}

KAV_NATIVE jint Java_kavori_KavoriZelvan3_nativeSetInitialRotationByGravity(JNIEnv*, jclass, jlong obj,
                                                                            jdouble gx, jdouble gy,
                                                                            jdouble gz) {
    return kavori_Zelvan3_setInitialRotationByGravity(panoramaAt(obj), gx, gy, gz);
}

}  // namespace bridge
