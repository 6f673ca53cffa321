// All that the bridge needs of Android: its log, and the pixels of a bitmap. On a device the functions come
// from liblog and libjnigraphics, everywhere else from android_desktop.cpp.
#pragma once

#include <jni.h>

#include <cstdint>

extern "C" {

struct AndroidBitmapInfo {
    uint32_t width, height;
    uint32_t stride;  // bytes from one row to the next
    int32_t format;
    uint32_t flags;
};

// A negative result is a failure.
int AndroidBitmap_getInfo(JNIEnv* env, jobject bitmap, AndroidBitmapInfo* info);
int AndroidBitmap_lockPixels(JNIEnv* env, jobject bitmap, void** pixels);
int AndroidBitmap_unlockPixels(JNIEnv* env, jobject bitmap);

[[gnu::format(printf, 3, 4)]] int __android_log_print(int priority, const char* tag, const char* format, ...);
}

namespace bridge {

constexpr int32_t kBitmapRgba8888 = 1;
constexpr int kLogInformation = 4;

}  // namespace bridge

// Takes what printf takes.
#define KAV_LOG(...) __android_log_print(bridge::kLogInformation, "KavoriZelvan3 JNI", __VA_ARGS__)
