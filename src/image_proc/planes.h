// The planes of images, as samples and as images of their own.
#pragma once

#include <algorithm>
#include <cstring>
#include <type_traits>

#include "image/image.h"

namespace KAV_ENGINE {

// A sample of a plane of the caller's, which may stand at any address.
template <class T>
struct [[gnu::packed, gnu::may_alias]] Unaligned {
    T value;

    operator T() const {
        return value;
    }
    void operator=(T newValue) {
        value = newValue;
    }
};
template <class T>
using Stored = std::conditional_t<sizeof(T) == 1, T, Unaligned<T>>;

template <class T>
Stored<T>* samplesOf(const Image* image, int32_t row) {
    return reinterpret_cast<Stored<T>*>(rowOf(image, row));
}

inline bool isEmpty(const Image& image) {
    return image.width < 1 || image.height < 1;
}

inline bool haveOneSize(const Image* a, const Image* b) {
    return a->width == b->width && a->height == b->height;
}

// Whether `image` has every pixel that `area` has.
inline bool covers(const Image* image, const Image* area) {
    return image->width >= area->width && image->height >= area->height;
}

// Bytes of a pixel in the first plane; 0 for unknown formats.
inline int32_t pixelBytes(ImageFormat format) {
    if (!isKnownFormat(format)) return 0;
    const PlaneLayout& plane = formatLayout(format).planes[0];
    return plane.bytes >> plane.xShift;
}

// Whether `image`, whatever its own format, has the bytes to be taken for one of `format`: pixels at least as
// wide, and in each further plane samples at least as wide and as many.
inline bool hasPixelsOf(const Image* image, ImageFormat format) {
    if (pixelBytes(image->format) < pixelBytes(format)) return false;
    const ImageFormatLayout &own = formatLayout(image->format), &needed = formatLayout(format);
    for (int32_t p = 1; p < planeCount(needed); ++p) {
        const PlaneLayout &has = own.planes[p], &needs = needed.planes[p];
        if (!planeOf(image, p) || has.bytes < needs.bytes || has.xShift > needs.xShift ||
            has.yShift > needs.yShift) {
            return false;
        }
    }
    return true;
}

// Samplers read windows that reach over the end of a row into the rows below, so they cannot take an image
// that lies upside down in memory.
inline bool isUpsideDown(const Image* image) {
    return image && (image->pitch0 < 0 || image->pitch1 < 0);
}

constexpr bool isSemiplanar420(ImageFormat format) {
    return format == kYuv420Semiplanar || format == kYvu420Semiplanar;
}

// Luma is kUint8, interleaved chroma kUint88. Of an odd size, the half column and row are left out: they
// repeat their neighbours, see repeatLastChroma.
inline Image planeView(const Image* image, int32_t plane) {
    const PlaneLayout& layout = formatLayout(image->format).planes[plane];
    Image view = *image;
    if (image->width > 0) view.width = std::max(image->width >> layout.xShift, 1);
    if (image->height > 0) view.height = std::max(image->height >> layout.yShift, 1);
    view.format = layout.bytes == 2 ? kUint88 : kUint8;
    view.external = 1;
    view.plane0 = planeOf(image, plane);
    view.pitch0 = pitchOf(image, plane);
    return view;
}

// Completes the chroma of an image whose planeViews were written.
inline void repeatLastChroma(const Image* image) {
    const ImageFormatLayout& layout = formatLayout(image->format);
    for (int32_t p = 1; p < planeCount(layout); ++p) {
        const Image view = planeView(image, p);
        const int32_t bytes = layout.planes[p].bytes;
        const int32_t width = (image->width + (1 << layout.planes[p].xShift) - 1) >> layout.planes[p].xShift;
        const int32_t height =
            (image->height + (1 << layout.planes[p].yShift) - 1) >> layout.planes[p].yShift;
        if (width > view.width) {
            for (int32_t y = 0; y < view.height; ++y) {
                uint8_t* last = rowOf(&view, y) + view.width * bytes;
                std::memcpy(last, last - bytes, bytes);
            }
        }
        if (height > view.height) {
            std::memcpy(rowOf(&view, height - 1), rowOf(&view, height - 2), width * bytes);
        }
    }
}

}  // namespace KAV_ENGINE
