// 8-bit planes from the colours of an image, and from a range of wider samples.
//
// A destination may be the source. Nothing is allocated, and `proc` may be null.
#pragma once

#include "image_proc/image_proc.h"

namespace KAV_ENGINE {

// Fills three 8-bit images, which must cover the source, with its red, green and blue. The source is
// kYuv420Semiplanar: the first function gives kUnsupported for another format, the second takes any with
// as many chroma pairs.
Status ImageProc_split2rgb888(ImageProc* proc, Image* red, Image* green, Image* blue, const Image* src)
    KAV_SYMBOL(ImageProc_split2rgb888);
Status ImageProc_split2rgb888_yuv420semiplanar(ImageProc* proc, Image* red, Image* green, Image* blue,
                                               const Image* src)
    KAV_SYMBOL(ImageProc_split2rgb888_yuv420semiplanar);

// Map low to high onto 0 to 255, clamped; when high is not above low, the source's least to its greatest
// sample. On the calling thread, and from any source of four bytes a pixel or more that covers `dst`.
Status ImageProc_ImageInt32_toUint8(ImageProc* proc, Image* dst, const Image* src, int32_t low, int32_t high)
    KAV_SYMBOL(ImageProc_ImageInt32_toUint8);
Status ImageProc_ImageFloat_toUint8(ImageProc* proc, Image* dst, const Image* src, int32_t low, int32_t high)
    KAV_SYMBOL(ImageProc_ImageFloat_toUint8);

}  // namespace KAV_ENGINE
