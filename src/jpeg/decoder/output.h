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
ClearImage JpegDecImageFuncRgb565_clearImage KAV_SYMBOL(JpegDecImageFuncRgb565_clearImage);
ToImage JpegDecImageFuncRgb565_toImageAll KAV_SYMBOL(JpegDecImageFuncRgb565_toImageAll);
ToImage JpegDecImageFuncRgb565_toImageFast KAV_SYMBOL(JpegDecImageFuncRgb565_toImageFast);
ClearImage JpegDecImageFuncRgb565WithDither_clearImage
    KAV_SYMBOL(JpegDecImageFuncRgb565WithDither_clearImage);
ToImage JpegDecImageFuncRgb565WithDither_toImageAll KAV_SYMBOL(JpegDecImageFuncRgb565WithDither_toImageAll);
ToImage JpegDecImageFuncRgb565WithDither_toImageFast KAV_SYMBOL(JpegDecImageFuncRgb565WithDither_toImageFast);
ClearImage JpegDecImageFuncRgb888_clearImage KAV_SYMBOL(JpegDecImageFuncRgb888_clearImage);
ToImage JpegDecImageFuncRgb888_toImageAll KAV_SYMBOL(JpegDecImageFuncRgb888_toImageAll);
ToImage JpegDecImageFuncRgb888_toImageFast KAV_SYMBOL(JpegDecImageFuncRgb888_toImageFast);
ClearImage JpegDecImageFuncUint8888_clearImage KAV_SYMBOL(JpegDecImageFuncUint8888_clearImage);
ToImage JpegDecImageFuncUint8888_toImageAll KAV_SYMBOL(JpegDecImageFuncUint8888_toImageAll);
ToImage JpegDecImageFuncUint8888_toImageFast KAV_SYMBOL(JpegDecImageFuncUint8888_toImageFast);
ClearImage JpegDecImageFuncYuv420Planar_clearImage KAV_SYMBOL(JpegDecImageFuncYuv420Planar_clearImage);
ToImage JpegDecImageFuncYuv420Planar_toImageAll KAV_SYMBOL(JpegDecImageFuncYuv420Planar_toImageAll);
ToImage JpegDecImageFuncYuv420Planar_toImageFast KAV_SYMBOL(JpegDecImageFuncYuv420Planar_toImageFast);
ClearImage JpegDecImageFuncYuv420Semiplanar_clearImage
    KAV_SYMBOL(JpegDecImageFuncYuv420Semiplanar_clearImage);
ToImage JpegDecImageFuncYuv420Semiplanar_toImageAll KAV_SYMBOL(JpegDecImageFuncYuv420Semiplanar_toImageAll);
ToImage JpegDecImageFuncYuv420Semiplanar_toImageFast KAV_SYMBOL(JpegDecImageFuncYuv420Semiplanar_toImageFast);
ClearImage JpegDecImageFuncYuv422Interleaved_clearImage
    KAV_SYMBOL(JpegDecImageFuncYuv422Interleaved_clearImage);
ToImage JpegDecImageFuncYuv422Interleaved_toImageAll KAV_SYMBOL(JpegDecImageFuncYuv422Interleaved_toImageAll);
ToImage JpegDecImageFuncYuv422Interleaved_toImageFast
    KAV_SYMBOL(JpegDecImageFuncYuv422Interleaved_toImageFast);
ClearImage JpegDecImageFuncYuv422Planar_clearImage KAV_SYMBOL(JpegDecImageFuncYuv422Planar_clearImage);
ToImage JpegDecImageFuncYuv422Planar_toImageAll KAV_SYMBOL(JpegDecImageFuncYuv422Planar_toImageAll);
ToImage JpegDecImageFuncYuv422Planar_toImageFast KAV_SYMBOL(JpegDecImageFuncYuv422Planar_toImageFast);
ClearImage JpegDecImageFuncYuv422Semiplanar_clearImage
    KAV_SYMBOL(JpegDecImageFuncYuv422Semiplanar_clearImage);
ToImage JpegDecImageFuncYuv422Semiplanar_toImageAll KAV_SYMBOL(JpegDecImageFuncYuv422Semiplanar_toImageAll);
ToImage JpegDecImageFuncYuv422Semiplanar_toImageFast KAV_SYMBOL(JpegDecImageFuncYuv422Semiplanar_toImageFast);
ClearImage JpegDecImageFuncYuv444Yuv_clearImage KAV_SYMBOL(JpegDecImageFuncYuv444Yuv_clearImage);
ToImage JpegDecImageFuncYuv444Yuv_toImageAll KAV_SYMBOL(JpegDecImageFuncYuv444Yuv_toImageAll);
ToImage JpegDecImageFuncYuv444Yuv_toImageFast KAV_SYMBOL(JpegDecImageFuncYuv444Yuv_toImageFast);

ClearImage JpegDecFunc_clearImageRgb565_NEON KAV_SYMBOL(JpegDecFunc_clearImageRgb565_NEON);
ClearImage JpegDecFunc_clearImageUint8888_NEON KAV_SYMBOL(JpegDecFunc_clearImageUint8888_NEON);

// Convert one whole block of 8 x 8 luma samples at (x, y), which must lie inside the image. `cb` and `cr`
// point at the chroma samples of its top left pixel; both are shared by two columns (422H), two rows (422V)
// or both (420). `curve` gives the luma in Q15; r, g, b and a are the channels' bytes in a pixel.
using BlockToRgb565 = Status(Image* image, const uint8_t* luma, const uint8_t* cb, const uint8_t* cr,
                             int32_t x, int32_t y, const int32_t* curve);
using BlockToRgb565WithDither = Status(Image* image, const uint8_t* luma, const uint8_t* cb,
                                       const uint8_t* cr, int32_t x, int32_t y, const int32_t* curve,
                                       int32_t ditherScale, uint32_t ditherSeeds[4]);
using BlockToRgb888 = Status(Image* image, const uint8_t* luma, const uint8_t* cb, const uint8_t* cr,
                             int32_t x, int32_t y, uint32_t r, uint32_t g, uint32_t b, const int32_t* curve);
using BlockToUint8888 = Status(Image* image, const uint8_t* luma, const uint8_t* cb, const uint8_t* cr,
                               int32_t x, int32_t y, uint32_t r, uint32_t g, uint32_t b, uint32_t a,
                               const int32_t* curve);

BlockToRgb565 JpegDecFunc_Yuv444toImageRgb565_NEON KAV_SYMBOL(JpegDecFunc_Yuv444toImageRgb565_NEON);
BlockToRgb565WithDither JpegDecFunc_Yuv444toImageRgb565WithDither_NEON
    KAV_SYMBOL(JpegDecFunc_Yuv444toImageRgb565WithDither_NEON);
BlockToRgb888 JpegDecFunc_Yuv444toImageRgb888_NEON KAV_SYMBOL(JpegDecFunc_Yuv444toImageRgb888_NEON);
BlockToUint8888 JpegDecFunc_Yuv444toImageUint8888_NEON KAV_SYMBOL(JpegDecFunc_Yuv444toImageUint8888_NEON);
BlockToRgb565 JpegDecFunc_Yuv422HtoImageRgb565_NEON KAV_SYMBOL(JpegDecFunc_Yuv422HtoImageRgb565_NEON);
BlockToRgb565WithDither JpegDecFunc_Yuv422HtoImageRgb565WithDither_NEON
    KAV_SYMBOL(JpegDecFunc_Yuv422HtoImageRgb565WithDither_NEON);
BlockToRgb888 JpegDecFunc_Yuv422HtoImageRgb888_NEON KAV_SYMBOL(JpegDecFunc_Yuv422HtoImageRgb888_NEON);
BlockToUint8888 JpegDecFunc_Yuv422HtoImageUint8888_NEON KAV_SYMBOL(JpegDecFunc_Yuv422HtoImageUint8888_NEON);
BlockToRgb565 JpegDecFunc_Yuv422VtoImageRgb565_NEON KAV_SYMBOL(JpegDecFunc_Yuv422VtoImageRgb565_NEON);
BlockToRgb565WithDither JpegDecFunc_Yuv422VtoImageRgb565WithDither_NEON
    KAV_SYMBOL(JpegDecFunc_Yuv422VtoImageRgb565WithDither_NEON);
BlockToRgb888 JpegDecFunc_Yuv422VtoImageRgb888_NEON KAV_SYMBOL(JpegDecFunc_Yuv422VtoImageRgb888_NEON);
BlockToUint8888 JpegDecFunc_Yuv422VtoImageUint8888_NEON KAV_SYMBOL(JpegDecFunc_Yuv422VtoImageUint8888_NEON);
BlockToRgb565 JpegDecFunc_Yuv420toImageRgb565_NEON KAV_SYMBOL(JpegDecFunc_Yuv420toImageRgb565_NEON);
BlockToRgb565WithDither JpegDecFunc_Yuv420toImageRgb565WithDither_NEON
    KAV_SYMBOL(JpegDecFunc_Yuv420toImageRgb565WithDither_NEON);
BlockToRgb888 JpegDecFunc_Yuv420toImageRgb888_NEON KAV_SYMBOL(JpegDecFunc_Yuv420toImageRgb888_NEON);
BlockToUint8888 JpegDecFunc_Yuv420toImageUint8888_NEON KAV_SYMBOL(JpegDecFunc_Yuv420toImageUint8888_NEON);

}  // namespace KAV_ENGINE
