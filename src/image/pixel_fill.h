// Fill images with one value. All return 0; bytes between the end of a row and the next stay as they are.
#pragma once

#include "image/image.h"

namespace KAV_ENGINE {

// The low bits of the value that fit the element.
Status ImageUint8_clear(Image* image, int32_t value) KAV_SYMBOL(ImageUint8_clear);
Status ImageUint88_clear(Image* image, int32_t first, int32_t second) KAV_SYMBOL(ImageUint88_clear);
Status ImageUint16_clear(Image* image, int32_t value) KAV_SYMBOL(ImageUint16_clear);
Status ImageInt32_clear(Image* image, int32_t value) KAV_SYMBOL(ImageInt32_clear);
Status ImageFloat_clear(Image* image, float value) KAV_SYMBOL(ImageFloat_clear);
Status ImageRgb565_clear(Image* image, uint32_t value) KAV_SYMBOL(ImageRgb565_clear);
Status ImageBayerUnpacked_clear(Image* image, uint32_t value) KAV_SYMBOL(ImageBayerUnpacked_clear);

// By channel, wherever the image's format stores it.
Status ImageRgb888_clear(Image* image, int32_t r, int32_t g, int32_t b) KAV_SYMBOL(ImageRgb888_clear);
Status ImageUint8888_clear(Image* image, int32_t b, int32_t g, int32_t r, int32_t a)
    KAV_SYMBOL(ImageUint8888_clear);
Status ImageYuv420Planar_clear(Image* image, int32_t y, int32_t u, int32_t v)
    KAV_SYMBOL(ImageYuv420Planar_clear);

// Luma, then the chroma bytes in memory order.
Status ImageYuv420Semiplanar_clear(Image* image, int32_t y, int32_t first, int32_t second)
    KAV_SYMBOL(ImageYuv420Semiplanar_clear);
Status ImageYuv422Semiplanar_clear(Image* image, int32_t y, int32_t first, int32_t second)
    KAV_SYMBOL(ImageYuv422Semiplanar_clear);

// The bytes of a group of two pixels, or of a pixel, in memory order.
Status ImageYuv422Interleaved_clear_sub(Image* image, int32_t b0, int32_t b1, int32_t b2, int32_t b3)
    KAV_SYMBOL(ImageYuv422Interleaved_clear_sub);
Status ImageYuv444Interleaved_clear_sub(Image* image, int32_t b0, int32_t b1, int32_t b2)
    KAV_SYMBOL(ImageYuv444Interleaved_clear_sub);

}  // namespace KAV_ENGINE
