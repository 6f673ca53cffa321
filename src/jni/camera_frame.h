// A frame as a camera hands it out: three buffers, whose rows may be padded.
#pragma once

#include <array>

#include "jni/java_access.h"
#include "jni/native_object.h"

namespace bridge {

struct CameraPlane : DirectBuffer {
    int32_t stride = 0;

    // A camera's buffer ends with the last sample of its last row, without the padding.
    bool holds(PlaneSize size) const;
    const uint8_t* row(int64_t index) const { return data + index * stride; }
};

// Luma, U and V as they come from Java; or the planes of a format, after planesOf.
using CameraPlanes = std::array<CameraPlane, 3>;

CameraPlanes cameraBuffers(JNIEnv* env, jobject luma, jobject u, jobject v, jint lumaStride, jint uStride,
                           jint vStride);

// What a format reads of the camera's buffers. A semi-planar one has its pairs in the buffer that begins
// first; formats that no camera delivers have the luma only.
CameraPlanes planesOf(NativeFormatCode format, const CameraPlanes& buffers);

constexpr bool isCameraFormat(NativeFormatCode format) {
    return format == kYuv420Semiplanar || format == kYvu420Semiplanar || format == kYuv420Planar;
}

struct CameraFrame {
    NativeFormatCode format;
    int32_t width, height;
    CameraPlanes planes;  // of the format
};

// In the size and format that the capture was told.
inline CameraFrame frameOf(const NativeObject& capture, const CameraPlanes& buffers) {
    return {capture.inputFormat, capture.frameWidth, capture.frameHeight,
            planesOf(capture.inputFormat, buffers)};
}

// Whether an engine that takes the frame to be in `format` stays inside the buffers.
bool isReadableAs(const CameraFrame& frame, NativeFormatCode format);
kavori_ImageDataEx recordOf(const CameraFrame& frame);

// The raw file has the frame's planes without their padding. It is a help in finding faults, and no capture
// fails for it: a file that cannot be written is passed over in silence.
bool canBeDumped(const CameraFrame& frame);
void dump(const CameraFrame& frame, const char* path);

}  // namespace bridge
