// Conversions between pixel formats. The destination is initialised already, with its format; what both
// images hold of the rectangle is converted. A null rectangle, where a const one is taken, is the whole
// source. A format that an operation cannot place gives kUnsupported.
//
// Interleaved YUV is written without gaps between rows, whatever the destination's pitch. Only conversions to
// it know that kBgr888 begins with blue: all others take that for kRgb888.
#pragma once

#include "image/image.h"

namespace KAV_ENGINE {

// The byte positions of the channels of kRgb888 and kBgr888; any other format gives kUnsupported and zeros.
Status ImageRgb888_getRgbIndex(const Image* image, int32_t* r, int32_t* g, int32_t* b)
    KAV_SYMBOL(ImageRgb888_getRgbIndex);

// YUV to RGB. A rectangle that can be written is moved to whole chroma samples, and the caller sees where to.
Status ImageYuv422Interleaved_toRgb888(Image* destination, const Image* source)
    KAV_SYMBOL(ImageYuv422Interleaved_toRgb888);
Status ImageYuv422Interleaved_toUint8888(Image* destination, const Image* source)
    KAV_SYMBOL(ImageYuv422Interleaved_toUint8888);
Status ImageYuv422Semiplanar_toRgb888(Image* destination, const Image* source)
    KAV_SYMBOL(ImageYuv422Semiplanar_toRgb888);
Status ImageYuv422Semiplanar_toUint8888(Image* destination, const Image* source)
    KAV_SYMBOL(ImageYuv422Semiplanar_toUint8888);
Status ImageYuv420Semiplanar_toRgb888(Image* destination, const Image* source)
    KAV_SYMBOL(ImageYuv420Semiplanar_toRgb888);
Status ImageYuv420Semiplanar_toRgb888_withRect(Image* destination, const Image* source, int32_t rect[4])
    KAV_SYMBOL(ImageYuv420Semiplanar_toRgb888_withRect);
Status ImageYuv420Semiplanar_toUint8888(Image* destination, const Image* source)
    KAV_SYMBOL(ImageYuv420Semiplanar_toUint8888);
Status ImageYuv420Semiplanar_toUint8888_withRect(Image* destination, const Image* source, int32_t rect[4])
    KAV_SYMBOL(ImageYuv420Semiplanar_toUint8888_withRect);
Status ImageYuv420Planar_toRgb888(Image* destination, const Image* source)
    KAV_SYMBOL(ImageYuv420Planar_toRgb888);
Status ImageYuv420Planar_toRgb888_withRect(Image* destination, const Image* source, int32_t rect[4])
    KAV_SYMBOL(ImageYuv420Planar_toRgb888_withRect);
Status ImageYuv420Planar_toUint8888(Image* destination, const Image* source)
    KAV_SYMBOL(ImageYuv420Planar_toUint8888);
Status ImageYuv444Interleaved_toRgb888(Image* destination, const Image* source)
    KAV_SYMBOL(ImageYuv444Interleaved_toRgb888);
Status ImageYuv444Interleaved_toRgb888_withRect(Image* destination, const Image* source, const int32_t* rect)
    KAV_SYMBOL(ImageYuv444Interleaved_toRgb888_withRect);

// RGB to YUV.
Status ImageRgb888_toYuv422Interleaved(Image* destination, const Image* source)
    KAV_SYMBOL(ImageRgb888_toYuv422Interleaved);
Status ImageRgb888_toYuv422Interleaved_withRect(Image* destination, const Image* source, const int32_t* rect)
    KAV_SYMBOL(ImageRgb888_toYuv422Interleaved_withRect);
Status ImageRgb888_toYuv422Planar(Image* destination, const Image* source)
    KAV_SYMBOL(ImageRgb888_toYuv422Planar);
Status ImageRgb888_toYuv422Planar_withRect(Image* destination, const Image* source, int32_t rect[4])
    KAV_SYMBOL(ImageRgb888_toYuv422Planar_withRect);
Status ImageRgb888_toYuv422Semiplanar(Image* destination, const Image* source)
    KAV_SYMBOL(ImageRgb888_toYuv422Semiplanar);
Status ImageRgb888_toYuv422Semiplanar_withRect(Image* destination, const Image* source, int32_t rect[4])
    KAV_SYMBOL(ImageRgb888_toYuv422Semiplanar_withRect);
Status ImageRgb888_toYvu422Semiplanar(Image* destination, const Image* source)
    KAV_SYMBOL(ImageRgb888_toYvu422Semiplanar);
Status ImageRgb888_toYvu422Semiplanar_withRect(Image* destination, const Image* source, int32_t rect[4])
    KAV_SYMBOL(ImageRgb888_toYvu422Semiplanar_withRect);
Status ImageRgb888_toYuv420Planar(Image* destination, const Image* source)
    KAV_SYMBOL(ImageRgb888_toYuv420Planar);
Status ImageRgb888_toYuv420Planar_withRect(Image* destination, const Image* source, int32_t rect[4])
    KAV_SYMBOL(ImageRgb888_toYuv420Planar_withRect);
Status ImageRgb888_toYuv420Semiplanar(Image* destination, const Image* source)
    KAV_SYMBOL(ImageRgb888_toYuv420Semiplanar);
Status ImageRgb888_toYuv420Semiplanar_withRect(Image* destination, const Image* source, int32_t rect[4])
    KAV_SYMBOL(ImageRgb888_toYuv420Semiplanar_withRect);
Status ImageRgb888_toYvu420Semiplanar(Image* destination, const Image* source)
    KAV_SYMBOL(ImageRgb888_toYvu420Semiplanar);
Status ImageRgb888_toYvu420Semiplanar_withRect(Image* destination, const Image* source, int32_t rect[4])
    KAV_SYMBOL(ImageRgb888_toYvu420Semiplanar_withRect);
Status ImageRgb888_toYuv444Interleaved(Image* destination, const Image* source)
    KAV_SYMBOL(ImageRgb888_toYuv444Interleaved);
Status ImageRgb888_toYuv444Planar(Image* destination, const Image* source)
    KAV_SYMBOL(ImageRgb888_toYuv444Planar);
Status ImageUint8888_toYuv422Interleaved(Image* destination, const Image* source, const int32_t* rect)
    KAV_SYMBOL(ImageUint8888_toYuv422Interleaved);
Status ImageUint8888_toYuv422Planar(Image* destination, const Image* source)
    KAV_SYMBOL(ImageUint8888_toYuv422Planar);
Status ImageUint8888_toYuv422Semiplanar(Image* destination, const Image* source)
    KAV_SYMBOL(ImageUint8888_toYuv422Semiplanar);
Status ImageUint8888_toYvu422Semiplanar(Image* destination, const Image* source)
    KAV_SYMBOL(ImageUint8888_toYvu422Semiplanar);
Status ImageUint8888_toYuv420Planar(Image* destination, const Image* source)
    KAV_SYMBOL(ImageUint8888_toYuv420Planar);
Status ImageUint8888_toYuv420Semiplanar(Image* destination, const Image* source)
    KAV_SYMBOL(ImageUint8888_toYuv420Semiplanar);
Status ImageUint8888_toYvu420Semiplanar(Image* destination, const Image* source)
    KAV_SYMBOL(ImageUint8888_toYvu420Semiplanar);
Status ImageUint8888_toYuv444Interleaved(Image* destination, const Image* source)
    KAV_SYMBOL(ImageUint8888_toYuv444Interleaved);
Status ImageUint8888_toYuv444Planar(Image* destination, const Image* source)
    KAV_SYMBOL(ImageUint8888_toYuv444Planar);
Status ImageRgb565_toYuv422Interleaved(Image* destination, const Image* source, const int32_t* rect)
    KAV_SYMBOL(ImageRgb565_toYuv422Interleaved);

// RGB to RGB.
Status ImageRgb888_toUint8888(Image* destination, const Image* source) KAV_SYMBOL(ImageRgb888_toUint8888);
Status ImageRgb888_toUint8888_withRect(Image* destination, const Image* source, const int32_t* rect)
    KAV_SYMBOL(ImageRgb888_toUint8888_withRect);
Status ImageRgb888_toRgb565(Image* destination, const Image* source) KAV_SYMBOL(ImageRgb888_toRgb565);
Status ImageRgb888_toRgb565_withRect(Image* destination, const Image* source, const int32_t* rect)
    KAV_SYMBOL(ImageRgb888_toRgb565_withRect);
Status ImageRgb888_toRgb161616(Image* destination, const Image* source) KAV_SYMBOL(ImageRgb888_toRgb161616);
Status ImageUint8888_toRgb888(Image* destination, const Image* source) KAV_SYMBOL(ImageUint8888_toRgb888);
Status ImageUint8888_toRgb565(Image* destination, const Image* source) KAV_SYMBOL(ImageUint8888_toRgb565);
Status ImageRgb565_toRgb888(Image* destination, const Image* source) KAV_SYMBOL(ImageRgb565_toRgb888);
Status ImageRgb565_toUint8888(Image* destination, const Image* source) KAV_SYMBOL(ImageRgb565_toUint8888);

// Between bytes and words: the byte is the word's high one.
Status ImageUint8_toUint16(Image* destination, const Image* source) KAV_SYMBOL(ImageUint8_toUint16);
Status ImageUint16_toUint8(Image* destination, const Image* source) KAV_SYMBOL(ImageUint16_toUint8);

}  // namespace KAV_ENGINE
