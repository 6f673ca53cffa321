// Raw sensor images: every pixel holds one colour of a mosaic of 2 x 2 quads.
#pragma once

#include "image/image.h"

namespace KAV_ENGINE {

// Luma shrinks as in luma_shrink.h, made of the green samples alone.
Status ImageBayer8_toYUint8Shrink(Image* destination, const Image* source, const int32_t rect[4],
                                  int32_t factor) KAV_SYMBOL(ImageBayer8_toYUint8Shrink);
Status ImageBayer10M8L2Packed_toYUint8Shrink(Image* destination, const Image* source, const int32_t rect[4],
                                             int32_t factor)
    KAV_SYMBOL(ImageBayer10M8L2Packed_toYUint8Shrink);
Status ImageBayer10Unpacked_toYUint8Shrink(Image* destination, const Image* source, const int32_t rect[4],
                                           int32_t factor) KAV_SYMBOL(ImageBayer10Unpacked_toYUint8Shrink);
Status ImageBayer12Unpacked_toYUint8Shrink(Image* destination, const Image* source, const int32_t rect[4],
                                           int32_t factor) KAV_SYMBOL(ImageBayer12Unpacked_toYUint8Shrink);
Status ImageBayer16_toYUint8Shrink(Image* destination, const Image* source, const int32_t rect[4],
                                   int32_t factor) KAV_SYMBOL(ImageBayer16_toYUint8Shrink);

// For samples of 16-bit words: `orderFlag` is 0 when the pixel at (0, 0) is green, else 1; `shift` brings a
// sample to 8 bits.
Status ImageBayerUnpacked_toYUint8Shrink(Image* destination, const Image* source, const int32_t rect[4],
                                         int32_t factor, int32_t orderFlag, int32_t shift)
    KAV_SYMBOL(ImageBayerUnpacked_toYUint8Shrink);

// How raw samples become colours. Everything in Q15; the first three groups are red, green and blue.
struct ImageBayer16ConvParam {
    int32_t blackLevel[3];  // in raw sample units
    int32_t gain[3];
    int32_t reserved[3];
    int32_t matrix[9];  // rows: red, green and blue out of (red, green, blue)
};

Status ImageBayer16ConvParam_init(ImageBayer16ConvParam* param) KAV_SYMBOL(ImageBayer16ConvParam_init);

// Demosaic into a kRgb888 destination, initialised with the source's size. A null `param` is neutral.
Status ImageBayer16_toRgb888WithParam(Image* destination, const Image* source,
                                      const ImageBayer16ConvParam* param)
    KAV_SYMBOL(ImageBayer16_toRgb888WithParam);
Status ImageBayer16_toRgb888(Image* destination, const Image* source) KAV_SYMBOL(ImageBayer16_toRgb888);
Status ImageBayer8_toRgb888(Image* destination, const Image* source) KAV_SYMBOL(ImageBayer8_toRgb888);

// Mosaics of a picture in the destination's colour order, without an odd last row or column.
Status ImageRgb888_toBayer8(Image* destination, const Image* source) KAV_SYMBOL(ImageRgb888_toBayer8);
Status ImageRgb888_toBayer16(Image* destination, const Image* source) KAV_SYMBOL(ImageRgb888_toBayer16);
Status ImageYuv444Interleaved_toBayer8(Image* destination, const Image* source)
    KAV_SYMBOL(ImageYuv444Interleaved_toBayer8);
Status Image_conv_Rgb888ToBayer16(Image* destination, const Image* source)
    KAV_SYMBOL(Image_conv_Rgb888ToBayer16);

}  // namespace KAV_ENGINE
