// Fills the sample blocks of one MCU from an image of any input format.
#pragma once

#include <cstdint>

#include "core/engine.h"
#include "core/status.h"

namespace KAV_ENGINE {

struct Image;

// `luma` holds four blocks: top left, top right, bottom left, bottom right. The MCU's first pixel is (x, y);
// it is blocksX by blocksY blocks large, and pixels at or beyond xEnd and yEnd are left out.
using JpegEncInput = Status(uint8_t* const* luma, uint8_t* cb, uint8_t* cr, const Image* image, int32_t xEnd,
                            int32_t yEnd, int32_t x, int32_t y, int32_t blocksX, int32_t blocksY);

JpegEncInput JpegEncFunc_fromImageRgb565 KAV_SYMBOL(JpegEncFunc_fromImageRgb565);
JpegEncInput JpegEncFunc_fromImageRgb888 KAV_SYMBOL(JpegEncFunc_fromImageRgb888);
JpegEncInput JpegEncFunc_fromImageUint8888 KAV_SYMBOL(JpegEncFunc_fromImageUint8888);
JpegEncInput JpegEncFunc_fromImageYuv422Interleaved KAV_SYMBOL(JpegEncFunc_fromImageYuv422Interleaved);
JpegEncInput JpegEncFunc_fromImageYuv422Planar KAV_SYMBOL(JpegEncFunc_fromImageYuv422Planar);
JpegEncInput JpegEncFunc_fromImageYuv422Semiplanar KAV_SYMBOL(JpegEncFunc_fromImageYuv422Semiplanar);
JpegEncInput JpegEncFunc_fromImageYuv420Planar KAV_SYMBOL(JpegEncFunc_fromImageYuv420Planar);
JpegEncInput JpegEncFunc_fromImageYuv420Semiplanar KAV_SYMBOL(JpegEncFunc_fromImageYuv420Semiplanar);
JpegEncInput JpegEncFunc_fromImageYuv444Yuv KAV_SYMBOL(JpegEncFunc_fromImageYuv444Yuv);

// Whole 8x8 blocks of "RGB565", with chroma for every pixel, or for every pixel of the even rows. cb and cr
// point at the sample of the block's first pixel.
Status JpegEncFunc_Rgb565toImageYuv444_NEON(uint8_t* luma, uint8_t* cb, uint8_t* cr, const Image* image,
                                            int32_t left, int32_t top, int32_t right, int32_t bottom)
    KAV_SYMBOL(JpegEncFunc_Rgb565toImageYuv444_NEON);
Status JpegEncFunc_Rgb565toImageYuv422_NEON(uint8_t* luma, uint8_t* cb, uint8_t* cr, const Image* image,
                                            int32_t left, int32_t top, int32_t right, int32_t bottom)
    KAV_SYMBOL(JpegEncFunc_Rgb565toImageYuv422_NEON);

// Null for a format that cannot be encoded.
JpegEncInput* encoderInput(int32_t format);

}  // namespace KAV_ENGINE
