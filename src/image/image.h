// The image descriptor: an image owns one heap block with all its planes, or describes foreign memory.
#pragma once

#include <cstddef>
#include <cstdint>

#include "image/format.h"

namespace KAV_ENGINE {

struct Env;
struct Heap2;

struct Image {
    int32_t width, height;
    ImageFormat format;
    int32_t external;                   // 1: the planes belong to a caller or to another image
    uint8_t *plane0, *plane1, *plane2;  // null where the format has no such plane
    int32_t pitch0, pitch1, pitch2;     // bytes from one row to the next
    Heap2* heap;                        // where an owned block comes from
};

// Left, top, right and bottom, the last two exclusive, as functions take them in an array.
enum RectEdge { kLeft, kTop, kRight, kBottom };

inline uint8_t* planeOf(const Image* image, int32_t plane) {
    return plane == 0 ? image->plane0 : plane == 1 ? image->plane1 : image->plane2;
}

inline int32_t pitchOf(const Image* image, int32_t plane) {
    return plane == 0 ? image->pitch0 : plane == 1 ? image->pitch1 : image->pitch2;
}

// The first byte of a row of a plane, counted in rows of that plane.
inline uint8_t* rowOf(const Image* image, int32_t row, int32_t plane = 0) {
    return planeOf(image, plane) + static_cast<ptrdiff_t>(row) * pitchOf(image, plane);
}

Status construct_Image(Image* image, Heap2* heap) KAV_SYMBOL(construct_Image);
Status destruct_Image(Image* image) KAV_SYMBOL(destruct_Image);

// Without `data` the image owns a block of its heap; one that it holds already stays when the total size is
// the same. With `data` it describes the caller's planes, without gaps between rows: the pixels themselves
// for a format of one plane, an array of the plane pointers for the others.
Status Image_init(Image* image, int32_t width, int32_t height, void* data, ImageFormat format)
    KAV_SYMBOL(Image_init);

// The same, where `planes` holds the format's plane pointers and then as many pitches, each in a slot of
// pointer size (see pitchSlot).
Status Image_initWithPitch(Image* image, int32_t width, int32_t height, void* const* planes,
                           ImageFormat format) KAV_SYMBOL(Image_initWithPitch);

inline void* pitchSlot(int32_t pitch) {
    return reinterpret_cast<void*>(static_cast<intptr_t>(pitch));
}

// Gives `result` a block of its own for what is about to be made from `source`. Refuses if the source's
// pixels would be gone by that.
Status initResult(Image* result, const Image* source, int32_t width, int32_t height, ImageFormat format);

// Make `view` show a rectangle of `source` without owning it: the pixels in the source's format, or one plane
// as kUint8 (Y, U, V) or kUint88 (UV). The rectangle is always given in pixels of the source; chroma views
// have the size of whole chroma samples, rounded down.
Status Image_initSubImage(Image* view, const Image* source, int32_t x, int32_t y, int32_t width,
                          int32_t height) KAV_SYMBOL(Image_initSubImage);
Status Image_initSubImageY(Image* view, const Image* source, int32_t x, int32_t y, int32_t width,
                           int32_t height) KAV_SYMBOL(Image_initSubImageY);
Status Image_initSubImageU(Image* view, const Image* source, int32_t x, int32_t y, int32_t width,
                           int32_t height) KAV_SYMBOL(Image_initSubImageU);
Status Image_initSubImageV(Image* view, const Image* source, int32_t x, int32_t y, int32_t width,
                           int32_t height) KAV_SYMBOL(Image_initSubImageV);
Status Image_initSubImageUV(Image* view, const Image* source, int32_t x, int32_t y, int32_t width,
                            int32_t height) KAV_SYMBOL(Image_initSubImageUV);

// The same for a rectangle in an array (see RectEdge): all planes of it, or its luma.
inline Status viewRect(Image* view, const Image* source, const int32_t rect[4]) {
    return Image_initSubImage(view, source, rect[kLeft], rect[kTop], rect[kRight] - rect[kLeft],
                              rect[kBottom] - rect[kTop]);
}
inline Status viewLuma(Image* view, const Image* source, const int32_t rect[4]) {
    return Image_initSubImageY(view, source, rect[kLeft], rect[kTop], rect[kRight] - rect[kLeft],
                               rect[kBottom] - rect[kTop]);
}

// A destination that describes foreign memory must have the source's size and format already; one that owns
// its pixels cannot take a view of them. This and Image_partialCopy do nothing where both images begin at the
// same pixel; other views of one image must not overlap.
Status Image_copy(Image* destination, const Image* source) KAV_SYMBOL(Image_copy);

// Copies a rectangle of `source` to (x, y). Both positions must lie on the format's block grid.
Status Image_partialCopy(Image* destination, const Image* source, int32_t x, int32_t y, const int32_t rect[4])
    KAV_SYMBOL(Image_partialCopy);

// An image for the length of a scope.
class ScopedImage {
  public:
    explicit ScopedImage(Heap2* heap) { construct_Image(&image_, heap); }
    explicit ScopedImage(Env* env)
        : ScopedImage(reinterpret_cast<Heap2*>(env)) {}  // an Env begins with its heap
    ~ScopedImage() { destruct_Image(&image_); }
    ScopedImage(const ScopedImage&) = delete;
    ScopedImage& operator=(const ScopedImage&) = delete;

    Status init(ImageFormat format, int32_t width, int32_t height) {
        return Image_init(&image_, width, height, nullptr, format);
    }
    operator Image*() { return &image_; }
    Image* operator->() { return &image_; }

  private:
    Image image_;
};

}  // namespace KAV_ENGINE
