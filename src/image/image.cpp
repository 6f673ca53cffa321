#include "image/image.h"

#include <cstring>
#include <limits>

#include "core/heap.h"

namespace KAV_ENGINE {
namespace {

bool ownsPlanes(const Image* image) {
    return image->plane0 && !image->external;
}

Status releasePlanes(Image* image) {
    if (ownsPlanes(image)) {
        const Status status = Heap2_free(image->heap, image->plane0);
        if (failed(status)) return status;
    }
    image->plane0 = image->plane1 = image->plane2 = nullptr;
    return kOk;
}

int32_t pitchIn(void* slot) {
    return static_cast<int32_t>(reinterpret_cast<intptr_t>(slot));
}

Status describePlanes(Image* image, void* const* planes, int32_t count) {
    const Status status = releasePlanes(image);
    if (failed(status)) return status;
    image->plane0 = static_cast<uint8_t*>(planes[0]);
    image->plane1 = count > 1 ? static_cast<uint8_t*>(planes[1]) : nullptr;
    image->plane2 = count > 2 ? static_cast<uint8_t*>(planes[2]) : nullptr;
    image->pitch0 = pitchIn(planes[count]);
    image->pitch1 = count > 1 ? pitchIn(planes[count + 1]) : 0;
    image->pitch2 = count > 2 ? pitchIn(planes[count + 2]) : 0;
    image->external = 1;
    return kOk;
}

Status ownPlanes(Image* image, const ImageSizes& sizes) {
    const uint64_t held =
        ownsPlanes(image) ? imageSizes(image->width, image->height, image->format).total : 0;
    if (sizes.total != held || held == 0) {
        const Status status = releasePlanes(image);
        if (failed(status)) return status;
        if (sizes.total > std::numeric_limits<int32_t>::max()) return kOutOfMemory;
        if (sizes.total > 0) {
            image->plane0 =
                static_cast<uint8_t*>(Heap2_malloc(image->heap, static_cast<uint32_t>(sizes.total)));
            if (!image->plane0) return kOutOfMemory;
        }
    }
    uint8_t* const block = image->plane0;
    image->plane1 = block && sizes.bytes[1] ? block + sizes.bytes[0] : nullptr;
    image->plane2 = block && sizes.bytes[2] ? block + sizes.bytes[0] + sizes.bytes[1] : nullptr;
    image->pitch0 = static_cast<int32_t>(sizes.pitch[0]);
    image->pitch1 = static_cast<int32_t>(sizes.pitch[1]);
    image->pitch2 = static_cast<int32_t>(sizes.pitch[2]);
    image->external = 0;
    return kOk;
}

bool canInit(const Image* image, int32_t width, int32_t height, ImageFormat format) {
    return image && width >= 0 && height >= 0 && isKnownFormat(format);
}

// Whether every plane of the format is there, with a pitch where that matters.
bool hasPlanes(const Image* image, int32_t leastPitch) {
    const ImageFormatLayout& layout = formatLayout(image->format);
    for (int32_t p = 0; p < planeCount(layout); ++p) {
        if (!planeOf(image, p) || pitchOf(image, p) < leastPitch) return false;
    }
    return true;
}

// Whether initialising `view` anew would give back the pixels of `source`: its own, or those that it
// describes.
bool ownsPixelsOf(const Image* view, const Image* source) {
    if (!ownsPlanes(view)) return false;
    const uint64_t size = imageSizes(view->width, view->height, view->format).total;
    return reinterpret_cast<uintptr_t>(source->plane0) - reinterpret_cast<uintptr_t>(view->plane0) < size;
}

bool canView(const Image* view, const Image* source, int32_t x, int32_t y, int32_t width, int32_t height) {
    return view && source && width >= 0 && width <= source->width && height >= 0 &&
           height <= source->height && x >= 0 && x <= source->width - width && y >= 0 &&
           y <= source->height - height && source->plane0 && source->pitch0 > 0 &&
           !ownsPixelsOf(view, source);
}

uint8_t* pixelIn(const Image* image, int32_t plane, int32_t x, int32_t y) {
    const PlaneLayout& layout = formatLayout(image->format).planes[plane];
    uint8_t* unit = rowOf(image, y >> layout.yShift, plane) + ptrdiff_t{x >> layout.xShift} * layout.bytes;
    return Image_isBayer10M8L2Packed(image->format) ? unit + x % 4 : unit;  // its samples' high bytes lead
}

// A packed row is read in whole groups, counted from the view's first pixel.
bool groupsEndInRow(const Image* source, int32_t x, int32_t width) {
    if (!Image_isBayer10M8L2Packed(source->format)) return true;
    const PlaneLayout& layout = formatLayout(source->format).planes[0];
    const auto bytesOf = [&](int32_t pixels) { return unitsOver(pixels, layout.xShift) * layout.bytes; };
    return pixelIn(source, 0, x, 0) - source->plane0 + bytesOf(width) <= bytesOf(source->width);
}

Status viewPlane(Image* view, const Image* source, int32_t x, int32_t y, int32_t width, int32_t height,
                 int32_t plane, bool hasPlane, ImageFormat viewFormat) {
    if (!canView(view, source, x, y, width, height)) return kInvalidArgument;
    void* planes[] = {nullptr, pitchSlot(pitchOf(source, plane))};
    if (kEmptyViewIsNull && (width == 0 || height == 0)) {
        return Image_initWithPitch(view, width, height, planes, viewFormat);
    }
    if (!hasPlane) return kUnsupported;
    if (!planeOf(source, plane) || pitchOf(source, plane) < 1) return kInvalidArgument;
    const PlaneLayout& layout = formatLayout(source->format).planes[plane];
    planes[0] = pixelIn(source, plane, x, y);
    return Image_initWithPitch(view, width >> layout.xShift, height >> layout.yShift, planes, viewFormat);
}

}  // namespace

Status construct_Image(Image* image, Heap2* heap) {
    if (!image) return kInvalidArgument;
    *image = {};
    image->heap = heap;
    return kOk;
}

Status destruct_Image(Image* image) {
    if (!image) return kInvalidArgument;
    const Status status = releasePlanes(image);
    if (failed(status)) return status;
    *image = {};
    return kOk;
}

Status Image_initWithPitch(Image* image, int32_t width, int32_t height, void* const* planes,
                           ImageFormat format) {
    if (!canInit(image, width, height, format)) return kInvalidArgument;
    const Status status = planes ? describePlanes(image, planes, planeCount(formatLayout(format)))
                                 : ownPlanes(image, imageSizes(width, height, format));
    if (failed(status)) return status;
    image->width = width;
    image->height = height;
    image->format = format;
    return kOk;
}

Status Image_init(Image* image, int32_t width, int32_t height, void* data, ImageFormat format) {
    if (!canInit(image, width, height, format)) return kInvalidArgument;
    if (!data) return Image_initWithPitch(image, width, height, nullptr, format);
    const int32_t count = planeCount(formatLayout(format));
    const ImageSizes sizes = imageSizes(width, height, format);
    if (sizes.total > std::numeric_limits<int32_t>::max()) return kOutOfMemory;
    void* planes[6];
    for (int32_t p = 0; p < count; ++p) {
        planes[p] = count == 1 ? data : static_cast<void**>(data)[p];
        planes[count + p] = pitchSlot(static_cast<int32_t>(sizes.pitch[p]));
    }
    return Image_initWithPitch(image, width, height, planes, format);
}

Status initResult(Image* result, const Image* source, int32_t width, int32_t height, ImageFormat format) {
    if (result == source || ownsPixelsOf(result, source)) return kInvalidArgument;
    return Image_init(result, width, height, nullptr, format);
}

Status Image_initSubImage(Image* view, const Image* source, int32_t x, int32_t y, int32_t width,
                          int32_t height) {
    if (!canView(view, source, x, y, width, height)) return kInvalidArgument;
    const bool known = isKnownFormat(source->format);
    if (known && !(hasPlanes(source, 1) && groupsEndInRow(source, x, width))) return kInvalidArgument;
    const bool isEmpty = kEmptyViewIsNull && (width == 0 || height == 0);
    if (!isEmpty && (!known || source->format == kNoFormat || source->format >= kYuv9Uv)) return kUnsupported;
    const int32_t count = known ? planeCount(formatLayout(source->format)) : 1;
    void* planes[6];
    for (int32_t p = 0; p < count; ++p) {
        planes[p] = isEmpty ? nullptr : pixelIn(source, p, x, y);
        planes[count + p] = pitchSlot(pitchOf(source, p));
    }
    return Image_initWithPitch(view, width, height, planes, source->format);
}

Status Image_initSubImageY(Image* view, const Image* source, int32_t x, int32_t y, int32_t width,
                           int32_t height) {
    return viewPlane(view, source, x, y, width, height, 0, source && hasLumaPlane(source->format), kUint8);
}

Status Image_initSubImageU(Image* view, const Image* source, int32_t x, int32_t y, int32_t width,
                           int32_t height) {
    return viewPlane(view, source, x, y, width, height, 1, source && Image_isYuvPlanar(source->format),
                     kUint8);
}

Status Image_initSubImageV(Image* view, const Image* source, int32_t x, int32_t y, int32_t width,
                           int32_t height) {
    return viewPlane(view, source, x, y, width, height, 2, source && Image_isYuvPlanar(source->format),
                     kUint8);
}

Status Image_initSubImageUV(Image* view, const Image* source, int32_t x, int32_t y, int32_t width,
                            int32_t height) {
    const bool hasPairs =
        source && (Image_isYuvSemiplanar(source->format) || Image_isYvuSemiplanar(source->format));
    return viewPlane(view, source, x, y, width, height, 1, hasPairs, kUint88);
}

Status Image_copy(Image* destination, const Image* source) {
    if (!destination || !source) return kInvalidArgument;
    if (destination == source || destination->plane0 == source->plane0) return kOk;
    if (source->width < 1 || source->height < 1 || !isKnownFormat(source->format) ||
        source->format == kNoFormat || !hasPlanes(source, std::numeric_limits<int32_t>::min())) {
        return kInvalidArgument;
    }
    if (!destination->external) {
        const Status status = initResult(destination, source, source->width, source->height, source->format);
        if (failed(status)) return status;
    } else if (destination->width != source->width || destination->height != source->height ||
               destination->format != source->format ||
               !hasPlanes(destination, std::numeric_limits<int32_t>::min())) {
        return kInvalidArgument;
    }
    const ImageFormatLayout& layout = formatLayout(source->format);
    for (int32_t p = 0; p < planeCount(layout); ++p) {
        const PlaneLayout& plane = layout.planes[p];
        const int64_t rows = unitsOver(source->height, plane.yShift) * plane.rows;
        const size_t bytes = static_cast<size_t>(unitsOver(source->width, plane.xShift) * plane.bytes);
        for (int32_t row = 0; row < rows; ++row) {
            std::memmove(rowOf(destination, row, p), rowOf(source, row, p), bytes);
        }
    }
    return kOk;
}

Status Image_partialCopy(Image* destination, const Image* source, int32_t x, int32_t y,
                         const int32_t rect[4]) {
    if (!destination || !source || !rect) return kInvalidArgument;
    if (destination == source || destination->plane0 == source->plane0) return kOk;
    if (rect[kRight] <= rect[kLeft] || rect[kBottom] <= rect[kTop]) return kOk;
    if (!isKnownFormat(destination->format) || rect[kLeft] < 0 || rect[kTop] < 0) return kInvalidArgument;
    const ImageFormatLayout& layout = formatLayout(destination->format);
    const int32_t offGridX = (1 << layout.blockXShift) - 1, offGridY = (1 << layout.blockYShift) - 1;
    if (((x | rect[kLeft]) & offGridX) || ((y | rect[kTop]) & offGridY)) return kInvalidArgument;

    const int32_t width = rect[kRight] - rect[kLeft], height = rect[kBottom] - rect[kTop];
    Image to = {}, from = {};
    Status status = Image_initSubImage(&to, destination, x, y, width, height);
    if (!failed(status)) status = viewRect(&from, source, rect);
    return failed(status) ? status : Image_copy(&to, &from);
}

}  // namespace KAV_ENGINE
