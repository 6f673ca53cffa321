// The pixel formats that the bridge knows, and how their planes lie in one block of memory.
#pragma once

#include "jni/heap_array.h"
#include "jni/status.h"
#include "kavori/image_data.h"
#include "kavori/zelvan3.h"

namespace bridge {

enum NativeFormatCode : int32_t {
    kNoFormat = 0,
    kYuv420Semiplanar = 1,
    kYuv422Yuyv = 2,
    kYvu420Semiplanar = 3,
    kYuv420Planar = 4,
    kRgba8888 = 5,
};

// kNoFormat goes with a null name, and with every name that is not known.
NativeFormatCode getNativeFormatCode(const char* name);
const char* nameOf(NativeFormatCode format);

// As the engines read a plane: in whole blocks of the format, so that 4:2:0 sizes are rounded up to even. A
// plane that the format does not have has no rows.
struct PlaneSize {
    int64_t rowBytes, rows;
};
PlaneSize planeSize(NativeFormatCode format, int32_t plane, int32_t width, int32_t height);

// Of all planes; more than INT32_MAX, but not exact, for sizes that no memory holds.
int64_t imageBytes(NativeFormatCode format, int32_t width, int32_t height);

// Describes a block of imageBytes() that holds one plane after the other.
Status setNativeImageData(kavori_ImageData* image, NativeFormatCode format, int32_t width, int32_t height,
                          void* block);

// An image that owns its planes.
struct NativeImage : kavori_ImageData {
    HeapArray<uint8_t> block;

    NativeImage() : kavori_ImageData{} {}
    explicit operator bool() const { return block != nullptr; }
};

// The pixels are zeros. A failure leaves the image as it was.
Status allocNativeImageData(NativeImage* image, NativeFormatCode format, int32_t width, int32_t height);

// ------------------------------------------------------------------------------ semi-planar pictures

using Rect = kavori_Zelvan3_Rect;

constexpr int32_t widthOf(const Rect& rect) {
    return rect.right - rect.left;
}

constexpr int32_t heightOf(const Rect& rect) {
    return rect.bottom - rect.top;
}

constexpr Rect wholeOf(const kavori_ImageData& image) {
    return {0, 0, image.width, image.height};
}

// The largest rectangle inside that splits no chroma sample.
constexpr Rect evenPartOf(const Rect& rect) {
    return {(rect.left + 1) & ~1, (rect.top + 1) & ~1, rect.right & ~1, rect.bottom & ~1};
}

void clearToBlack(const kavori_ImageData& image);

// The rectangles have one size, lie inside their images and begin at even columns.
Status copyRect(const kavori_ImageData& destination, const Rect& to, const kavori_ImageData& source,
                const Rect& from, NativeFormatCode format);

}  // namespace bridge
