// A capture from initialize to finish, its preview, and what can be asked about it.
#include <algorithm>
#include <cstring>

#include "jni/android.h"
#include "jni/java_access.h"
#include "jni/native_object.h"

namespace bridge {

namespace {

// The names that the engine gets are the bridge's own constants, or null for one that is not known.
Status readFormatName(JNIEnv* env, JavaFields* fields, const char* field, const char** name) {
    const JavaString text(env, fields->getObject<jstring>(field, "Ljava/lang/String;"));
    *name = nameOf(getNativeFormatCode(text.get()));
    return text.status();
}

Status readInitParam(JNIEnv* env, jobject object, kavori_Zelvan3_InitParam* param) {
    JavaFields fields(env, object);
    param->previewFormat = nameOf(kRgba8888);
    param->direction = fields.getInt("direction");
    param->inputWidth = fields.getInt("input_width");
    param->inputHeight = fields.getInt("input_height");
    param->aovx = fields.getDouble("aovx");
    param->aovy = fields.getDouble("aovy");
    param->outputRotation = fields.getInt("output_rotation");
    param->goalAngle = fields.getDouble("goal_angle");
    if (!fields || param->inputWidth < 1 || param->inputHeight < 1) return kInvalidArgument;
    return firstFailure({readFormatName(env, &fields, "input_format", &param->inputFormat),
                         readFormatName(env, &fields, "output_format", &param->outputFormat)});
}

void logInitParam(const kavori_Zelvan3_InitParam& param) {
    for (const char* name : {param.inputFormat, param.outputFormat}) {
        KAV_LOG("p_format_str         [%s]", name ? name : "(null)");
    }
    KAV_LOG("p_preview_format_str [%s]", param.previewFormat);
    KAV_LOG("direction            [%d]", param.direction);
    KAV_LOG("input_width          [%d]", param.inputWidth);
    KAV_LOG("input_height         [%d]", param.inputHeight);
    KAV_LOG("aovx                 [%lf]", param.aovx);
    KAV_LOG("aovy                 [%lf]", param.aovy);
    KAV_LOG("output_rotation      [%d]", param.outputRotation);
    KAV_LOG("goal_angle           [%lf]", param.goalAngle);
}

Status initialize(NativeObject* capture, const kavori_Zelvan3_InitParam& param,
                  NativeOutputInfoObject* output) {
    detach(capture);
    capture->param = param;
    capture->hasEnded = false;
    capture->inputFormat = getNativeFormatCode(param.inputFormat);
    // No buffer is right for frames of an unknown format.
    capture->workSize = capture->inputFormat == kNoFormat ? 0 : kavori_Zelvan3_getBufferSize(&param);
    if (capture->workSize < 1) return kOutOfMemory;

    link(capture, output);
    capture->work = allocate<uint8_t>(capture->workSize);
    if (!capture->work) return kOutOfMemory;
    return kavori_Zelvan3_initialize(&capture->panorama, capture->work.get(), capture->workSize, &param);
}

// As far as both reach.
void copyPreview(const Pixels& bitmap, const NativeImage& preview) {
    const size_t rowBytes = size_t{4} * std::min(bitmap.width, preview.width);
    for (int32_t y = 0; y < std::min(bitmap.height, preview.height); ++y) {
        std::memcpy(bitmap.data + y * bitmap.stride, &preview.block[size_t{4} * y * preview.width], rowBytes);
    }
}

constexpr bool isEndMode(int32_t mode) {
    return mode >= KAVORI_END_CLOSE_LOOP && mode <= KAVORI_END_ABANDON;
}

// The engine keeps no picture of its own to hand out.
Status getNoImage(jlong obj, jbyteArray buffer) {
    const NativeObject* capture = captureAt(obj);
    if (!capture || !buffer) return kInvalidArgument;
    return capture->inputFormat == kNoFormat ? kUnsupported : kOk;
}

}  // namespace

// ------------------------------------------------------------------------------------ beginning and end

KAV_NATIVE jstring Java_kavori_KavoriZelvan3_nativeGetVersion(JNIEnv* env, jclass) {
    return env->NewStringUTF(kavori_Zelvan3_getVersion());
}

KAV_NATIVE jint Java_kavori_KavoriZelvan3_nativeInitialize(JNIEnv* env, jclass, jlong obj, jobject initParam,
                                                           jlong outInfo) {
    if (!captureAt(obj) || !outputAt(outInfo)) return kInvalidArgument;
    kavori_Zelvan3_InitParam param = {};
    const Status status = readInitParam(env, initParam, &param);
    if (status != kOk) return status;
    logInitParam(param);
    return initialize(captureAt(obj), param, outputAt(outInfo));
}

KAV_NATIVE jint Java_kavori_KavoriZelvan3_nativeSetImageFormat(JNIEnv* env, jclass, jlong obj,
                                                               jstring format) {
    NativeObject* capture = captureAt(obj);
    const JavaString name(env, format);
    if (!capture) return kInvalidArgument;
    if (name.status() != kOk) return name.status();
    capture->inputFormat = getNativeFormatCode(name.get());
    return capture->inputFormat == kNoFormat ? kUnsupported : kOk;
}

KAV_NATIVE jint Java_kavori_KavoriZelvan3_nativeStart(JNIEnv*, jclass, jlong obj, jint width, jint height) {
    NativeObject* capture = captureAt(obj);
    if (!capture || width < 1 || height < 1) return kInvalidArgument;
    const Status status = kavori_Zelvan3_start(&capture->panorama);
    // A capture that runs already would take its direction for new, and trade its picture for a blank canvas.
    if (status == kInvalidState) return status;
    capture->frameWidth = width;
    capture->frameHeight = height;
    capture->lastDirection = capture->currentDirection = capture->param.direction;
    return status;
}

KAV_NATIVE jint Java_kavori_KavoriZelvan3_nativeEnd(JNIEnv*, jclass, jlong obj, jint mode, jdouble angleHw) {
    NativeObject* capture = captureAt(obj);
    if (!capture) return kInvalidArgument;
    // A second end would not reach the picture, but change what it is saved by.
    if (capture->hasEnded) return capture->panorama ? kInvalidState : kInvalidArgument;
    if (isEndMode(mode)) capture->endMode = capture->endStatus = mode;
    const Status told = kavori_Zelvan3_setOutputAngleHw(&capture->panorama, angleHw);
    const Status ended = kavori_Zelvan3_end(&capture->panorama, capture->endMode, &capture->endStatus);
    Rect clean;  // known from the end on, however that went
    capture->hasEnded = kavori_Zelvan3_getClippingRect(&capture->panorama, &clean) == kOk;
    return told | ended;
}

KAV_NATIVE jint Java_kavori_KavoriZelvan3_nativeFinish(JNIEnv*, jclass, jlong obj) {
    return captureAt(obj) ? finish(captureAt(obj)) : kInvalidArgument;
}

// ----------------------------------------------------------------------------------------- the preview

KAV_NATIVE jint Java_kavori_KavoriZelvan3_nativeSetPreviewImage(JNIEnv*, jclass, jlong obj, jint width,
                                                                jint height) {
    NativeObject* capture = captureAt(obj);
    if (!capture) return kInvalidArgument;
    NativeImage preview;
    const Status status = allocNativeImageData(&preview, kRgba8888, width, height);
    if (status != kOk) return status;
    // An engine that refuses goes on painting into the one that it has.
    if (kavori_Zelvan3_setPreviewImage(&capture->panorama, &preview) == kOk) {
        capture->preview = std::move(preview);
    }
    return kavori_Zelvan3_updatePreviewImage(&capture->panorama);
}

KAV_NATIVE jint Java_kavori_KavoriZelvan3_nativeUpdatePreviewImage(JNIEnv* env, jclass, jlong obj,
                                                                   jobject bitmap) {
    NativeObject* capture = captureAt(obj);
    if (!capture) return kInvalidArgument;
    const LockedBitmap locked(env, bitmap);
    if (locked.status() != kOk) return locked.status();
    const Pixels& pixels = locked.pixels();
    if (!capture->preview) {
        kavori_ImageData image = {pixels.width, pixels.height, {pixels.data}};
        return kavori_Zelvan3_getPreviewImage(&capture->panorama, &image);
    }
    const Status status = kavori_Zelvan3_updatePreviewImage(&capture->panorama);
    copyPreview(pixels, capture->preview);
    return status;
}

// ------------------------------------------------------------------------------------------- questions

KAV_NATIVE jint Java_kavori_KavoriZelvan3_nativeGetDirection(JNIEnv* env, jclass, jlong obj, jintArray dir) {
    const NativeObject* capture = captureAt(obj);
    if (!capture || !hasLength(env, dir, 1)) return kInvalidArgument;
    store(env, dir, {capture->currentDirection});
    return kOk;
}

KAV_NATIVE jint Java_kavori_KavoriZelvan3_nativeGetOutputSize(JNIEnv* env, jclass, jlong obj,
                                                              jintArray size) {
    const NativeObject* capture = captureAt(obj);
    if (!capture || !hasLength(env, size, 2)) return kInvalidArgument;
    const Rect canvas = capture->output ? wholeOf(capture->output->canvas) : Rect{};
    store(env, size, {widthOf(canvas), heightOf(canvas)});
    return kOk;
}

KAV_NATIVE jint Java_kavori_KavoriZelvan3_nativeGetEndStatus(JNIEnv*, jclass, jlong obj) {
    const NativeObject* capture = captureAt(obj);
    if (!capture) return kInvalidArgument;
    return isEndMode(capture->endStatus) ? capture->endStatus : -1;
}

KAV_NATIVE jint Java_kavori_KavoriZelvan3_nativeGetClippingRect(JNIEnv* env, jclass, jlong obj,
                                                                jintArray rect) {
    NativeObject* capture = captureAt(obj);
    if (!capture || !hasLength(env, rect, 4)) return kInvalidArgument;
    Rect clean = {};
    const Status status = kavori_Zelvan3_getClippingRect(&capture->panorama, &clean);
    const Rect even = evenPartOf(clean);
    store(env, rect, {even.left, even.top, even.right, even.bottom});
    return status;
}

KAV_NATIVE jint Java_kavori_KavoriZelvan3_nativeGetImage(JNIEnv*, jclass, jlong obj, jbyteArray buf) {
    return getNoImage(obj, buf);
}

KAV_NATIVE jint Java_kavori_KavoriZelvan3_nativeGetRotatedSmallImage(JNIEnv*, jclass, jlong obj,
                                                                     jbyteArray buf) {
    return getNoImage(obj, buf);
}

}  // namespace bridge
