// The image formats: their codes, names and memory layouts, and the sizes that follow from them.
#pragma once

#include <cstdint>

#include "core/engine.h"
#include "core/status.h"

namespace KAV_ENGINE {

// The letters of a format's name are the memory order of its channels. Codes from kImageFormats on are
// unknown to the engine.
using ImageFormat = int32_t;

constexpr ImageFormat kNoFormat = 0;
constexpr ImageFormat kRgb565 = 1, kRgb888 = 2, kBgr888 = 3;
constexpr ImageFormat kBgra8888 = 4, kBrga8888 = 5, kGbra8888 = 6, kGrba8888 = 7;
constexpr ImageFormat kRbga8888 = 8, kRgba8888 = 9, kAbgr8888 = 10, kAbrg8888 = 11;
constexpr ImageFormat kAgbr8888 = 12, kAgrb8888 = 13, kArbg8888 = 14, kArgb8888 = 15;
constexpr ImageFormat kYuv422Yuyv = 16, kYuv422Yvyu = 17, kYuv422Yyuv = 18, kYuv422Yyvu = 19;
constexpr ImageFormat kYuv422Vyuy = 20, kYuv422Uyvy = 21, kYuv422Vuyy = 22, kYuv422Uvyy = 23;
constexpr ImageFormat kYuv422Planar = 24, kYuv422Semiplanar = 25, kYuv420Planar = 26, kYuv420Semiplanar = 27;
constexpr ImageFormat kYvu422Semiplanar = 28, kYvu420Semiplanar = 29;
constexpr ImageFormat kYuv444Yuv = 30, kYuv444Yvu = 31, kYuv444Uyv = 32, kYuv444Vyu = 33, kYuv444Uvy = 34;
constexpr ImageFormat kYuv444Vuy = 35, kYuv444Planar = 36;

// Each Bayer encoding has four codes, for the orders RGGB, GRBG, GBRG and BGGR. M8L2 packs four samples into
// their high bytes and one byte with their low bits.
constexpr ImageFormat kBayer8Rggb = 37, kBayer10UnpackedRggb = 41, kBayer10M8L2PackedRggb = 45;
constexpr ImageFormat kBayer12UnpackedRggb = 49, kBayer16Rggb = 53;

constexpr ImageFormat kUint8 = 57, kInt32 = 58, kHsv = 59, kLab = 60, kUint16 = 61;
constexpr ImageFormat kRgb161616 = 62, kFloat = 63, kUint88 = 64, kInt16 = 65;
constexpr ImageFormat kYuv9Uv = 66, kYuv9Vu = 67;  // chroma for blocks of 4 x 4 pixels; panorama engine only

// A unit covers 2^xShift by 2^yShift pixels and takes `bytes` bytes in each of `rows` rows of its plane. A
// plane of 0 bytes does not exist.
struct PlaneLayout {
    uint8_t bytes, xShift, rows, yShift;
};

// Images are laid out in whole blocks of 2^blockXShift by 2^blockYShift pixels.
struct ImageFormatLayout {
    PlaneLayout planes[3];
    uint8_t reserved0, blockXShift, reserved1, blockYShift;
};

// `format` must be a known code.
const ImageFormatLayout& formatLayout(ImageFormat format);

constexpr bool isKnownFormat(ImageFormat format) {
    return format >= 0 && format < kImageFormats;
}

inline int32_t planeCount(const ImageFormatLayout& layout) {
    return layout.planes[2].bytes ? 3 : layout.planes[1].bytes ? 2 : 1;
}

// How many units of 2^shift pixels hold this many pixels.
constexpr int64_t unitsOver(int64_t pixels, int32_t shift) {
    return (pixels + (1 << shift) - 1) >> shift;
}

// Of an image without gaps between its rows, for a known format and a size that is not negative.
struct ImageSizes {
    uint64_t pitch[3], rows[3], bytes[3], total;
};
ImageSizes imageSizes(int32_t width, int32_t height, ImageFormat format);

// What Image_getSize can be asked for; other selectors repeat these.
enum ImageSize : int32_t {
    kTotalBytes = 0,
    kBytes0 = 2,
    kRows0 = 3,
    kPitch0 = 4,
    kBytes1 = 5,
    kRows1 = 6,
    kPitch1 = 7,
    kBytes2 = 8,
    kRows2 = 9,
    kPitch2 = 10,
};

// One size of an image without gaps; 0 for bad arguments and for sizes beyond 31 bits.
int32_t Image_getSize(int32_t width, int32_t height, ImageFormat format, int32_t what)
    KAV_SYMBOL(Image_getSize);

// kNoFormat when no format has this name; "(unknown)" when no format has this code.
ImageFormat Image_getImageFormat(const char* name) KAV_SYMBOL(Image_getImageFormat);
const char* Image_getImageFormatStr(ImageFormat format) KAV_SYMBOL(Image_getImageFormatStr);

// The families of formats, 1 or 0. Each name covers exactly the codes that its definition lists:
// Image_isYuv422 and Image_isYuv420 leave out the formats that store V first.
int32_t Image_isRgb(ImageFormat format) KAV_SYMBOL(Image_isRgb);
int32_t Image_isUint8888(ImageFormat format) KAV_SYMBOL(Image_isUint8888);
int32_t Image_isYuv(ImageFormat format) KAV_SYMBOL(Image_isYuv);
int32_t Image_isYuv422Interleaved(ImageFormat format) KAV_SYMBOL(Image_isYuv422Interleaved);
int32_t Image_isYuv422(ImageFormat format) KAV_SYMBOL(Image_isYuv422);
int32_t Image_isYvu422(ImageFormat format) KAV_SYMBOL(Image_isYvu422);
int32_t Image_isYuv420(ImageFormat format) KAV_SYMBOL(Image_isYuv420);
int32_t Image_isYvu420(ImageFormat format) KAV_SYMBOL(Image_isYvu420);
int32_t Image_isYuv444Interleaved(ImageFormat format) KAV_SYMBOL(Image_isYuv444Interleaved);
int32_t Image_isYuv444(ImageFormat format) KAV_SYMBOL(Image_isYuv444);
int32_t Image_isYuvPlanar(ImageFormat format) KAV_SYMBOL(Image_isYuvPlanar);
int32_t Image_isYuvSemiplanar(ImageFormat format) KAV_SYMBOL(Image_isYuvSemiplanar);
int32_t Image_isYvuSemiplanar(ImageFormat format) KAV_SYMBOL(Image_isYvuSemiplanar);
int32_t Image_isBayer8(ImageFormat format) KAV_SYMBOL(Image_isBayer8);
int32_t Image_isBayer10Unpacked(ImageFormat format) KAV_SYMBOL(Image_isBayer10Unpacked);
int32_t Image_isBayer10M8L2Packed(ImageFormat format) KAV_SYMBOL(Image_isBayer10M8L2Packed);
int32_t Image_isBayer12Unpacked(ImageFormat format) KAV_SYMBOL(Image_isBayer12Unpacked);
int32_t Image_isBayer16(ImageFormat format) KAV_SYMBOL(Image_isBayer16);
int32_t Image_isBayerUnpacked(ImageFormat format) KAV_SYMBOL(Image_isBayerUnpacked);

// Whether the first plane holds luma alone, a byte for each pixel.
bool hasLumaPlane(ImageFormat format);

// The position of the nth `letter` in the channel order of a packed format's name ("YUYV" of YUV422_YUYV,
// "BGRA" of BGRA8888): the channel's byte in a pixel or group, or the colour's place in a Bayer quad. -1 when
// it has none.
int32_t channel(ImageFormat format, char letter, int32_t nth = 0);

// The byte positions of each channel. Any other format gives kUnsupported and leaves the outputs alone.
Status ImageUint8888_getUint8888Index(int32_t* b, int32_t* g, int32_t* r, int32_t* a, ImageFormat format)
    KAV_SYMBOL(ImageUint8888_getUint8888Index);
Status ImageYuv422Interleaved_getYuvIndex(int32_t* y0, int32_t* y1, int32_t* u, int32_t* v,
                                          ImageFormat format) KAV_SYMBOL(ImageYuv422Interleaved_getYuvIndex);
Status ImageYuv444Interleaved_getYuvIndex(int32_t* y, int32_t* u, int32_t* v, ImageFormat format)
    KAV_SYMBOL(ImageYuv444Interleaved_getYuvIndex);

}  // namespace KAV_ENGINE
