#include "image/pixel_fill.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "image/pixel_access.h"

namespace KAV_ENGINE {
namespace {

// Fills a plane whose unit of these bytes covers 2^xShift by 2^yShift pixels. The first row is doubled until
// it is full, and the others are copies of it.
template <class... Bytes>
void fillPlane(const Image* image, int32_t plane, int32_t xShift, int32_t yShift, Bytes... bytes) {
    const uint8_t unit[] = {static_cast<uint8_t>(bytes)...};
    if (image->width < 1 || image->height < 1) return;
    uint8_t* const first = rowOf(image, 0, plane);
    const size_t rowBytes = static_cast<size_t>(unitsOver(image->width, xShift)) * sizeof unit;
    std::memcpy(first, unit, sizeof unit);
    for (size_t filled = sizeof unit; filled < rowBytes; filled *= 2) {
        std::memcpy(first + filled, first, std::min(filled, rowBytes - filled));
    }
    for (int32_t row = 1; row < unitsOver(image->height, yShift); ++row) {
        std::memcpy(rowOf(image, row, plane), first, rowBytes);
    }
}

}  // namespace

Status ImageUint8_clear(Image* image, int32_t value) {
    fillPlane(image, 0, 0, 0, value);
    return kOk;
}

Status ImageUint88_clear(Image* image, int32_t first, int32_t second) {
    fillPlane(image, 0, 0, 0, first, second);
    return kOk;
}

Status ImageUint16_clear(Image* image, int32_t value) {
    return ImageUint88_clear(image, value, value >> 8);
}

Status ImageInt32_clear(Image* image, int32_t value) {
    fillPlane(image, 0, 0, 0, value, value >> 8, value >> 16, value >> 24);
    return kOk;
}

Status ImageFloat_clear(Image* image, float value) {
    return ImageInt32_clear(image, std::bit_cast<int32_t>(value));
}

Status ImageRgb565_clear(Image* image, uint32_t value) {
    return ImageUint16_clear(image, static_cast<int32_t>(value));
}

Status ImageBayerUnpacked_clear(Image* image, uint32_t value) {
    return ImageUint16_clear(image, static_cast<int32_t>(value));
}

Status ImageRgb888_clear(Image* image, int32_t r, int32_t g, int32_t b) {
    const bool blueFirst = image->format == kBgr888;
    fillPlane(image, 0, 0, 0, blueFirst ? b : r, g, blueFirst ? r : b);
    return kOk;
}

Status ImageUint8888_clear(Image* image, int32_t b, int32_t g, int32_t r, int32_t a) {
    const RgbaOrder order(image->format);
    int32_t bytes[4];
    bytes[order.b] = b;
    bytes[order.g] = g;
    bytes[order.r] = r;
    bytes[order.a] = a;
    fillPlane(image, 0, 0, 0, bytes[0], bytes[1], bytes[2], bytes[3]);
    return kOk;
}

Status ImageYuv420Planar_clear(Image* image, int32_t y, int32_t u, int32_t v) {
    fillPlane(image, 0, 0, 0, y);
    fillPlane(image, 1, 1, 1, u);
    fillPlane(image, 2, 1, 1, v);
    return kOk;
}

Status ImageYuv420Semiplanar_clear(Image* image, int32_t y, int32_t first, int32_t second) {
    fillPlane(image, 0, 0, 0, y);
    fillPlane(image, 1, 1, 1, first, second);
    return kOk;
}

Status ImageYuv422Semiplanar_clear(Image* image, int32_t y, int32_t first, int32_t second) {
    fillPlane(image, 0, 0, 0, y);
    fillPlane(image, 1, 1, 0, first, second);
    return kOk;
}

Status ImageYuv422Interleaved_clear_sub(Image* image, int32_t b0, int32_t b1, int32_t b2, int32_t b3) {
    fillPlane(image, 0, 1, 0, b0, b1, b2, b3);
    return kOk;
}

Status ImageYuv444Interleaved_clear_sub(Image* image, int32_t b0, int32_t b1, int32_t b2) {
    fillPlane(image, 0, 0, 0, b0, b1, b2);
    return kOk;
}

}  // namespace KAV_ENGINE
