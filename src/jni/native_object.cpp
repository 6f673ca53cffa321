/*
 * Creates, links and deletes the two records that Java holds by address. Each points to the other,
 * and one mutex guards both pointers, so capture and result can be deleted in either order and
 * from different threads. Parting them stops the engine first, because it draws into the canvas
 * that the result owns.
 */
#include "jni/native_object.h"

#include <mutex>
#include <new>

#include "jni/java_access.h"

namespace bridge {

namespace {

// 0 without memory.
template <class Record>
jlong newRecord() {
    // The parentheses matter: they zero the members that have no initializer, such as the pointers
    // between the records.
    return static_cast<jlong>(reinterpret_cast<uintptr_t>(new (std::nothrow) Record()));
}

// Guards the pointers between every capture and its result. It can be a part of neither: either may go first.
std::mutex linkLock;

// With the lock held.
void finishAndUnlink(NativeObject* capture) {
    if (!capture) return;
    // Before the pointers are cleared: once they are, the result can be deleted, and its canvas
    // with it.
    finish(capture);
    if (capture->output) capture->output->capture = nullptr;
    capture->output = nullptr;
}

void detachFromCapture(NativeOutputInfoObject* output) {
    // Taken before `output->capture` is read, since another thread may be clearing it.
    const std::lock_guard held(linkLock);
    finishAndUnlink(output->capture);
}

}  // namespace

Status finish(NativeObject* capture) {
    // The threads have stopped whatever it answers.
    const Status status = kavori_Zelvan3_finalize(&capture->panorama);
    capture->panorama = nullptr;
    capture->workSize = 0;
    // Freed after finalize, as the engine's threads work in it until then.
    capture->work = nullptr;
    capture->preview = {};
    capture->frameWidth = capture->frameHeight = 0;
    capture->inputFormat = kNoFormat;
    return status;
}

void detach(NativeObject* capture) {
    const std::lock_guard held(linkLock);
    finishAndUnlink(capture);
}

void link(NativeObject* capture, NativeOutputInfoObject* output) {
    const std::lock_guard held(linkLock);
    // An earlier capture may still be drawing into the canvas that the next line empties.
    finishAndUnlink(output->capture);
    *output = {};
    // Read from `param`, which has to be filled in before the link.
    output->format = getNativeFormatCode(capture->param.outputFormat);
    output->capture = capture;
    capture->output = output;
}

KAV_NATIVE jlong Java_kavori_KavoriZelvan3_createNativeObject(JNIEnv*, jclass) {
    return newRecord<NativeObject>();
}

KAV_NATIVE void Java_kavori_KavoriZelvan3_deleteNativeObject(JNIEnv*, jclass, jlong obj) {
    detach(captureAt(obj));
    delete captureAt(obj);
}

KAV_NATIVE jlong Java_kavori_KavoriZelvan3_createNativeOutputInfoObject(JNIEnv*, jclass) {
    return newRecord<NativeOutputInfoObject>();
}

KAV_NATIVE void Java_kavori_KavoriZelvan3_deleteNativeOutputInfoObject(JNIEnv*, jclass, jlong outInfo) {
    NativeOutputInfoObject* output = outputAt(outInfo);
    if (output) detachFromCapture(output);
    delete output;
}

}  // namespace bridge
