// Filling images with one value.
#include <algorithm>

#include "concurrent/bands.h"
#include "image/pixel_fill.h"
#include "image_proc/image_proc.h"
#include "image_proc/planes.h"

namespace KAV_ENGINE {

namespace {

template <class T>
Status fillRows(ImageProc* proc, const Image* image, T value) {
    return forBands(proc->executor, image->height, [&](Band band) {
        for (int32_t y = band.begin; y < band.end; ++y) {
            std::fill_n(samplesOf<T>(image, y), std::max(image->width, 0), value);
        }
        return kOk;
    });
}

// Refuses formats of several planes and all that are not scalar.
Status fillScalar(ImageProc* proc, const Image* image, int32_t value) {
    switch (image->format) {
        case kUint8:
            return fillRows(proc, image, static_cast<uint8_t>(value));
        case kUint16:
            return fillRows(proc, image, static_cast<uint16_t>(value));
        case kInt32:
            return fillRows(proc, image, value);
        case kFloat:
            return fillRows(proc, image, static_cast<float>(value));
        default:
            return kInvalidArgument;
    }
}

// Luma 0 and neutral chroma: the state that canvases are reset to, so it is worth bands.
Status fillNeutral(ImageProc* proc, const Image* image) {
    Status status = fillRows<uint8_t>(proc, image, 0);
    const ImageFormatLayout& layout = formatLayout(image->format);
    for (int32_t p = 1; p < planeCount(layout); ++p) {
        Image chroma = planeView(image, p);
        chroma.width = (image->width + 1) / 2 * layout.planes[p].bytes;
        chroma.height = (image->height + 1) / 2;
        status |= fillRows<uint8_t>(proc, &chroma, 128);
    }
    return status;
}

}  // namespace

Status ImageProc_clear(ImageProc* proc, Image* image, int32_t y, int32_t u, int32_t v) {
    const bool isPlanar = image->format == kYuv420Planar;
    if (isPlanar || isSemiplanar420(image->format)) {
        if (y == 0 && u == 128 && v == 128) return fillNeutral(proc, image);
        return isPlanar ? ImageYuv420Planar_clear(image, y, u, v)
                        : ImageYuv420Semiplanar_clear(image, y, u, v);
    }
    return fillScalar(proc, image, y);
}

Status ImageProc_clearY(ImageProc* proc, Image* image, int32_t value) {
    if (isSemiplanar420(image->format)) return ImageYuv420Semiplanar_clear(image, value, 128, 128);
    return fillScalar(proc, image, value);
}

Status ImageProc_ImageFloat_clearY(ImageProc* proc, Image* image, float value) {
    if (!isEmpty(*image) && !hasPixelsOf(image, kFloat)) return kInvalidArgument;
    return fillRows(proc, image, value);
}

}  // namespace KAV_ENGINE
