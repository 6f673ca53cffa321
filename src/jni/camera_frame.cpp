#include "jni/camera_frame.h"

#include <algorithm>
#include <cstdio>

namespace bridge {

namespace {

// The two chroma buffers of a semi-planar frame are views of the same pairs, and each lacks the other's outer
// byte. The first one's can be read only where the second one is seen to hold it.
CameraPlane pairsOf(const CameraPlane& first, const CameraPlane& second) {
    CameraPlane pairs = first;
    if (first.data && second.data == first.data + 1) {
        pairs.capacity = std::max(first.capacity, second.capacity + 1);
    }
    return pairs;
}

// Odd sizes are rounded down in the file's chroma.
PlaneSize dumpedSize(const CameraFrame& frame, int32_t plane) {
    if (plane == 0) return {frame.width, frame.height};
    if (frame.format == kYuv420Planar) return {frame.width / 2, frame.height / 2};
    if (isCameraFormat(frame.format) && plane == 1) return {frame.width, frame.height / 2};
    return {0, 0};
}

template <class SizeOfPlane>
bool holdsAll(const CameraPlanes& planes, const SizeOfPlane& sizeOf) {
    return planes[0].holds(sizeOf(0)) && planes[1].holds(sizeOf(1)) && planes[2].holds(sizeOf(2));
}

}  // namespace

bool CameraPlane::holds(PlaneSize size) const {
    if (size.rows == 0) return true;
    return data && stride >= size.rowBytes && (size.rows - 1) * stride + size.rowBytes <= capacity;
}

CameraPlanes cameraBuffers(JNIEnv* env, jobject luma, jobject u, jobject v, jint lumaStride, jint uStride,
                           jint vStride) {
    return {CameraPlane{directBuffer(env, luma), lumaStride}, CameraPlane{directBuffer(env, u), uStride},
            CameraPlane{directBuffer(env, v), vStride}};
}

CameraPlanes planesOf(NativeFormatCode format, const CameraPlanes& buffers) {
    const auto& [luma, u, v] = buffers;
    switch (format) {
        case kYuv420Semiplanar:
            return {luma, pairsOf(u, v)};
        case kYvu420Semiplanar:
            return {luma, pairsOf(v, u)};
        case kYuv420Planar:
            return buffers;
        default:
            return {luma};
    }
}

bool isReadableAs(const CameraFrame& frame, NativeFormatCode format) {
    return holdsAll(frame.planes,
                    [&](int32_t plane) { return planeSize(format, plane, frame.width, frame.height); });
}

kavori_ImageDataEx recordOf(const CameraFrame& frame) {
    const auto& [first, second, third] = frame.planes;
    return {frame.width,
            frame.height,
            {first.data, second.data, third.data},
            {first.stride, second.stride, third.stride}};
}

bool canBeDumped(const CameraFrame& frame) {
    return holdsAll(frame.planes, [&](int32_t plane) { return dumpedSize(frame, plane); });
}

void dump(const CameraFrame& frame, const char* path) {
    FILE* file = std::fopen(path, "wb");
    if (!file) return;
    for (int32_t plane = 0; plane < 3; ++plane) {
        const PlaneSize size = dumpedSize(frame, plane);
        for (int64_t y = 0; y < size.rows; ++y) {
            std::fwrite(frame.planes[plane].row(y), 1, static_cast<size_t>(size.rowBytes), file);
        }
    }
    std::fclose(file);
}

}  // namespace bridge
