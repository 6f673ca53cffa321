// Stands in for Android, so that the library loads in any virtual machine. The log is the error stream, and a
// bitmap is any object with the fields
//
//   int width, height;
//   int stride;                  // bytes a row
//   java.nio.ByteBuffer pixels;  // direct
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "jni/android.h"
#include "jni/java_access.h"

using namespace bridge;

namespace {

Status describeBitmap(JNIEnv* env, jobject bitmap, AndroidBitmapInfo* info, void** pixels) {
    JavaFields fields(env, bitmap);
    const jint width = fields.getInt("width"), height = fields.getInt("height");
    const jint stride = fields.getInt("stride");
    const DirectBuffer buffer = directBuffer(env, fields.getObject("pixels", "Ljava/nio/ByteBuffer;"));
    if (!fields || !buffer.data || width < 1 || height < 1 || stride < 1) return kInvalidArgument;
    if (int64_t{stride} * (height - 1) + int64_t{width} * 4 > buffer.capacity) return kInvalidArgument;

    *info = {static_cast<uint32_t>(width), static_cast<uint32_t>(height), static_cast<uint32_t>(stride),
             kBitmapRgba8888, 0};
    *pixels = buffer.data;
    return kOk;
}

}  // namespace

int AndroidBitmap_getInfo(JNIEnv* env, jobject bitmap, AndroidBitmapInfo* info) {
    void* pixels;
    return describeBitmap(env, bitmap, info, &pixels);
}

int AndroidBitmap_lockPixels(JNIEnv* env, jobject bitmap, void** pixels) {
    AndroidBitmapInfo info;
    return describeBitmap(env, bitmap, &info, pixels);
}

// A direct buffer never moves.
int AndroidBitmap_unlockPixels(JNIEnv*, jobject) {
    return kOk;
}

int __android_log_print(int, const char* tag, const char* format, ...) {
    char line[256];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(line, sizeof line, format, arguments);
    va_end(arguments);
    // A message is one line, whether it brings a line end or not.
    return std::fprintf(stderr, "%s: %.*s\n", tag, static_cast<int>(std::strcspn(line, "\n")), line);
}
