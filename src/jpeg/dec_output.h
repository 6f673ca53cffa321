// The converters that write decoded MCUs into an image: one member for each group of output formats.
#pragma once

#include <cstdint>

#include "image/image.h"

namespace KAV_ENGINE {

struct JpegDecRect {
    int32_t x0, y0, x1, y1;  // the last two exclusive
};

// Blackens a rectangle that lies inside the image.
using ClearImage = Status(Image* image, const JpegDecRect* rect);

// Writes the part of an MCU that lies in the image. The samples of each component stand in blocks of 8 rows
// of 8 bytes, of which a reduced `scale` (0 to 3 for 1/1 to 1/8) uses the top left corner. `rect` is the
// MCU's place and may begin outside the image; a component that the picture lacks has sampling factors of 0.
// `clampTable` takes indices from -512 to 511.
using ToImage = Status(Image* image, uint8_t* const luma[4], uint8_t* const cb[4], uint8_t* const cr[4],
                       const JpegDecRect* rect, int32_t h0, int32_t v0, int32_t h1, int32_t v1, int32_t h2,
                       int32_t v2, int32_t scale, const uint8_t* clampTable, const int32_t* enhanceCurve,
                       int32_t ditherLevel, uint32_t* ditherSeeds);

// Each member clears, converts MCUs of any sampling, and converts those with one block of Cb and of Cr.
#define KAV_IMAGE_FUNC(member)                                                                          \
    ClearImage JpegDecImageFunc##member##_clearImage KAV_SYMBOL(JpegDecImageFunc##member##_clearImage); \
    ToImage JpegDecImageFunc##member##_toImageAll KAV_SYMBOL(JpegDecImageFunc##member##_toImageAll);    \
    ToImage JpegDecImageFunc##member##_toImageFast KAV_SYMBOL(JpegDecImageFunc##member##_toImageFast);

KAV_IMAGE_FUNC(Rgb565)
KAV_IMAGE_FUNC(Rgb565WithDither)
KAV_IMAGE_FUNC(Rgb888)
KAV_IMAGE_FUNC(Uint8888)
KAV_IMAGE_FUNC(Yuv420Planar)
KAV_IMAGE_FUNC(Yuv420Semiplanar)
KAV_IMAGE_FUNC(Yuv422Interleaved)
KAV_IMAGE_FUNC(Yuv422Planar)
KAV_IMAGE_FUNC(Yuv422Semiplanar)
KAV_IMAGE_FUNC(Yuv444Yuv)
#undef KAV_IMAGE_FUNC

ClearImage JpegDecFunc_clearImageRgb565_NEON KAV_SYMBOL(JpegDecFunc_clearImageRgb565_NEON);
ClearImage JpegDecFunc_clearImageUint8888_NEON KAV_SYMBOL(JpegDecFunc_clearImageUint8888_NEON);

// Convert one whole block of 8 x 8 luma samples at (x, y), which must lie inside the image. `cb` and `cr`
// point at the chroma samples of its top left pixel; both are shared by two columns, two rows or both, as the
// name says. `curve` gives the luma in Q15, r, g, b and a are the channels' bytes in a pixel.
#define KAV_BLOCK_CONVERTERS(sampling)                                                                      \
    Status JpegDecFunc_##sampling##toImageRgb565_NEON(                                                      \
        Image* image, const uint8_t* luma, const uint8_t* cb, const uint8_t* cr, int32_t x, int32_t y,      \
        const int32_t* curve) KAV_SYMBOL(JpegDecFunc_##sampling##toImageRgb565_NEON);                       \
    Status JpegDecFunc_##sampling##toImageRgb565WithDither_NEON(                                            \
        Image* image, const uint8_t* luma, const uint8_t* cb, const uint8_t* cr, int32_t x, int32_t y,      \
        const int32_t* curve, int32_t ditherScale, uint32_t ditherSeeds[4])                                 \
        KAV_SYMBOL(JpegDecFunc_##sampling##toImageRgb565WithDither_NEON);                                   \
    Status JpegDecFunc_##sampling##toImageRgb888_NEON(Image* image, const uint8_t* luma, const uint8_t* cb, \
                                                      const uint8_t* cr, int32_t x, int32_t y, uint32_t r,  \
                                                      uint32_t g, uint32_t b, const int32_t* curve)         \
        KAV_SYMBOL(JpegDecFunc_##sampling##toImageRgb888_NEON);                                             \
    Status JpegDecFunc_##sampling##toImageUint8888_NEON(                                                    \
        Image* image, const uint8_t* luma, const uint8_t* cb, const uint8_t* cr, int32_t x, int32_t y,      \
        uint32_t r, uint32_t g, uint32_t b, uint32_t a, const int32_t* curve)                               \
        KAV_SYMBOL(JpegDecFunc_##sampling##toImageUint8888_NEON);

KAV_BLOCK_CONVERTERS(Yuv444)
KAV_BLOCK_CONVERTERS(Yuv422H)
KAV_BLOCK_CONVERTERS(Yuv422V)
KAV_BLOCK_CONVERTERS(Yuv420)
#undef KAV_BLOCK_CONVERTERS

}  // namespace KAV_ENGINE
