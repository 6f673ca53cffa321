#include "image/pixel_access.h"
#include "image/pixel_convert.h"

namespace KAV_ENGINE {
namespace {

template <class Reader, class Writer>
Status convert(Image* destination, const Image* source, Reader read, Writer write,
               const int32_t* rect = nullptr) {
    const Area area = commonArea(destination, source, rect);
    for (int32_t y = area.top; y < area.bottom; ++y) {
        const uint8_t* from = rowOf(source, y);
        uint8_t* __restrict to = rowOf(destination, y);
        for (int32_t x = area.left; x < area.right; ++x) write(to, x, read(from, x));
    }
    return kOk;
}

// Bytes become the high bytes of words.
Status widen(Image* destination, const Image* source, int32_t samplesPerPixel) {
    const Area area = commonArea(destination, source);
    for (int32_t y = 0; y < area.bottom; ++y) {
        const uint8_t* from = rowOf(source, y);
        uint8_t* __restrict to = rowOf(destination, y);
        for (int64_t i = 0; i < int64_t{area.right} * samplesPerPixel; ++i) {
            to[2 * i] = 0;
            to[2 * i + 1] = from[i];
        }
    }
    return kOk;
}

}  // namespace

Status ImageRgb888_getRgbIndex(const Image* image, int32_t* r, int32_t* g, int32_t* b) {
    *r = *g = *b = 0;
    if (image->format != kRgb888 && image->format != kBgr888) return kUnsupported;
    *r = channel(image->format, 'R');
    *g = channel(image->format, 'G');
    *b = channel(image->format, 'B');
    return kOk;
}

Status ImageRgb888_toUint8888(Image* destination, const Image* source) {
    return ImageRgb888_toUint8888_withRect(destination, source, nullptr);
}

Status ImageRgb888_toUint8888_withRect(Image* destination, const Image* source, const int32_t* rect) {
    if (!Image_isUint8888(destination->format)) return kUnsupported;
    return convert(destination, source, kRedFirst, RgbaWriter(destination->format), rect);
}

Status ImageRgb888_toRgb565(Image* destination, const Image* source) {
    return convert(destination, source, kRedFirst, Rgb565Writer());
}

Status ImageRgb888_toRgb565_withRect(Image* destination, const Image* source, const int32_t* rect) {
    return convert(destination, source, kRedFirst, Rgb565Writer(), rect);
}

Status ImageRgb888_toRgb161616(Image* destination, const Image* source) {
    return widen(destination, source, 3);
}

Status ImageUint8888_toRgb888(Image* destination, const Image* source) {
    return convert(destination, source, rgbaReader(source), Rgb888Writer());
}

Status ImageUint8888_toRgb565(Image* destination, const Image* source) {
    return convert(destination, source, rgbaReader(source), Rgb565Writer());
}

Status ImageRgb565_toRgb888(Image* destination, const Image* source) {
    return convert(destination, source, Rgb565Reader(), Rgb888Writer());
}

Status ImageRgb565_toUint8888(Image* destination, const Image* source) {
    if (!Image_isUint8888(destination->format)) return kUnsupported;
    return convert(destination, source, Rgb565Reader(), RgbaWriter(destination->format));
}

Status ImageUint8_toUint16(Image* destination, const Image* source) {
    return widen(destination, source, 1);
}

Status ImageUint16_toUint8(Image* destination, const Image* source) {
    const Area area = commonArea(destination, source);
    for (int32_t y = 0; y < area.bottom; ++y) {
        const uint8_t* from = rowOf(source, y);
        uint8_t* __restrict to = rowOf(destination, y);
        for (int64_t x = 0; x < area.right; ++x) to[x] = from[2 * x + 1];
    }
    return kOk;
}

}  // namespace KAV_ENGINE
