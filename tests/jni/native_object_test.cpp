#include "jni/native_object.h"

#include <gtest/gtest.h>

#include <thread>

extern "C" {
jlong Java_kavori_KavoriZelvan3_createNativeObject(JNIEnv*, jclass);
jlong Java_kavori_KavoriZelvan3_createNativeOutputInfoObject(JNIEnv*, jclass);
void Java_kavori_KavoriZelvan3_deleteNativeObject(JNIEnv*, jclass, jlong);
void Java_kavori_KavoriZelvan3_deleteNativeOutputInfoObject(JNIEnv*, jclass, jlong);
}

namespace bridge {
namespace {

// As nativeFinish leaves them: without an engine, and still linked.
struct FinishedCapture {
    FinishedCapture() {
        captureAt(obj)->output = outputAt(outInfo);
        outputAt(outInfo)->capture = captureAt(obj);
    }
    void deleteCapture() const { Java_kavori_KavoriZelvan3_deleteNativeObject(nullptr, nullptr, obj); }
    void deleteResult() const {
        Java_kavori_KavoriZelvan3_deleteNativeOutputInfoObject(nullptr, nullptr, outInfo);
    }

    const jlong obj = Java_kavori_KavoriZelvan3_createNativeObject(nullptr, nullptr);
    const jlong outInfo = Java_kavori_KavoriZelvan3_createNativeOutputInfoObject(nullptr, nullptr);
};

TEST(NativeObjects, GoInEitherOrderOrOnTwoThreadsAtOnce) {
    const FinishedCapture first, second, both;
    first.deleteCapture();
    EXPECT_EQ(nullptr, outputAt(first.outInfo)->capture);
    first.deleteResult();

    second.deleteResult();
    EXPECT_EQ(nullptr, captureAt(second.obj)->output);
    second.deleteCapture();

    // The thread sanitizer sees a missing lock, whichever is faster.
    std::thread saver([&] { both.deleteResult(); });
    both.deleteCapture();
    saver.join();
}

}  // namespace
}  // namespace bridge
