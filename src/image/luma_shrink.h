// Reduce a rectangle of an image by a whole factor to its luma: the luma channel, green, or the nearest that
// the format has. The destination is initialised as a kUint8 image of its own heap. A factor below 1, a
// destination that owns the source's pixels and a rectangle that leaves the source give kInvalidArgument; a
// rectangle smaller than the factor gives kOutOfMemory.
#pragma once

#include "image/image.h"

namespace KAV_ENGINE {

// For the formats from kRgb565 to kUint8, except kBgr888; kUnsupported for the others.
Status Image_toYUint8Shrink(Image* destination, const Image* source, const int32_t rect[4], int32_t factor)
    KAV_SYMBOL(Image_toYUint8Shrink);

Status ImageUint8_toYUint8Shrink(Image* destination, const Image* source, const int32_t rect[4],
                                 int32_t factor) KAV_SYMBOL(ImageUint8_toYUint8Shrink);
Status ImageRgb565_toYUint8Shrink(Image* destination, const Image* source, const int32_t rect[4],
                                  int32_t factor) KAV_SYMBOL(ImageRgb565_toYUint8Shrink);
Status ImageRgb888_toYUint8Shrink(Image* destination, const Image* source, const int32_t rect[4],
                                  int32_t factor) KAV_SYMBOL(ImageRgb888_toYUint8Shrink);
Status ImageUint8888_toYUint8Shrink(Image* destination, const Image* source, const int32_t rect[4],
                                    int32_t factor) KAV_SYMBOL(ImageUint8888_toYUint8Shrink);
Status ImageYuv422Interleaved_toYUint8Shrink(Image* destination, const Image* source, const int32_t rect[4],
                                             int32_t factor)
    KAV_SYMBOL(ImageYuv422Interleaved_toYUint8Shrink);
Status ImageYuv444Interleaved_toYUint8Shrink(Image* destination, const Image* source, const int32_t rect[4],
                                             int32_t factor)
    KAV_SYMBOL(ImageYuv444Interleaved_toYUint8Shrink);
Status ImageYuvPlanarSemiplanar_toYUint8Shrink(Image* destination, const Image* source, const int32_t rect[4],
                                               int32_t factor)
    KAV_SYMBOL(ImageYuvPlanarSemiplanar_toYUint8Shrink);

}  // namespace KAV_ENGINE
