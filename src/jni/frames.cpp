// Frames on their way into the engine, and the canvas that it needs once it knows where the sweep goes.
#include "jni/camera_frame.h"
#include "jni/native_object.h"

namespace bridge {

namespace {

// Frames go on arriving for a while after the engine has asked to stop, and after the end. Nothing is lost
// with them. A capture that was never started shows in the direction query.
constexpr Status lossOf(Status attached) {
    return attached == kInvalidState ? kOk : attached;
}

// After a failure the next frame tries again.
Status provideCanvas(NativeObject* capture) {
    NativeOutputInfoObject* output = capture->output;
    const bool isKnown = capture->currentDirection >= KAVORI_SWEEP_UP;
    if (!isKnown || (output->canvas && capture->currentDirection == capture->lastDirection)) return kOk;

    int32_t width, height;
    NativeImage canvas;
    Status status = kavori_Zelvan3_getRecommendedOutputSize(&capture->panorama, &width, &height);
    if (status == kOk) status = allocNativeImageData(&canvas, output->format, width, height);
    if (status == kOk) status = kavori_Zelvan3_setOutputImage(&capture->panorama, &canvas);
    if (status != kOk) return status;
    output->canvas = std::move(canvas);
    capture->lastDirection = capture->currentDirection;
    return kOk;
}

Status followDirection(NativeObject* capture) {
    const Status status = kavori_Zelvan3_getCurrentDirection(&capture->panorama, &capture->currentDirection);
    return status == kOk ? provideCanvas(capture) : status;
}

Status tellCentre(JNIEnv* env, NativeObject* capture, jdoubleArray centre) {
    double x = 0.0, y = 0.0;
    const Status status = kavori_Zelvan3_getCurrentCenter(&capture->panorama, &x, &y);
    store(env, centre, {x, y});
    return status;
}

}  // namespace

KAV_NATIVE jint Java_kavori_KavoriZelvan3_nativeAttachYuv(JNIEnv* env, jclass, jlong obj, jobject luma,
                                                          jobject chroma1, jobject chroma2, jint lumaStride,
                                                          jint chroma1Stride, jint chroma2Stride, jint, jint,
                                                          jint, jstring dumpPath, jdoubleArray centre) {
    NativeObject* capture = captureAt(obj);
    if (!capture || (centre && !hasLength(env, centre, 2))) return kInvalidArgument;
    if (!isCameraFormat(capture->inputFormat)) return kInvalidState;
    const CameraFrame frame = frameOf(
        *capture, cameraBuffers(env, luma, chroma1, chroma2, lumaStride, chroma1Stride, chroma2Stride));
    const JavaString path(env, dumpPath, JavaString::kOptional);
    if (path.status() == kInvalidArgument || !isReadableAs(frame, frame.format) ||
        !isReadableAs(frame, getNativeFormatCode(capture->param.inputFormat))) {
        return kInvalidArgument;
    }

    const kavori_ImageDataEx record = recordOf(frame);
    int32_t stop = 0;
    const Status attached = kavori_Zelvan3_attachEx(&capture->panorama, &record, &stop);
    if (stop != 0) return kStopCapturing;
    if (path.get()) dump(frame, path.get());
    const Status followed = followDirection(capture);
    const Status told = centre && followed == kOk ? tellCentre(env, capture, centre) : kOk;
    return firstFailure({lossOf(attached), followed, told});
}

KAV_NATIVE jint Java_kavori_KavoriZelvan3_nativeAttach(JNIEnv* env, jclass, jlong obj, jbyteArray frame) {
    NativeObject* capture = captureAt(obj);
    if (!capture) return kInvalidArgument;
    // No format takes fewer bytes than those that the engine reads, so the length holds for its format too.
    const NativeFormatCode format = capture->inputFormat;
    const int32_t width = capture->frameWidth, height = capture->frameHeight;
    const JavaBytes bytes(env, frame, imageBytes(format, width, height), JavaBytes::kRead);
    kavori_ImageData record;
    Status status = bytes.status();
    if (status == kOk) status = setNativeImageData(&record, format, width, height, bytes.data());
    if (status != kOk) return status;

    int32_t stop = 0;
    const Status attached = kavori_Zelvan3_attach(&capture->panorama, &record, &stop);
    return firstFailure({lossOf(attached), followDirection(capture)});
}

}  // namespace bridge
