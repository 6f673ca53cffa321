/*
 * Answers questions about image formats from one constant table: plane layouts, buffer sizes,
 * names, families and the positions of channels. Sizes follow from the blocks of a layout, while
 * channel() reads the order of the components out of the format's name, so the names are data and
 * not just labels. Most family tests compare a format with a range and so rest on the order of the
 * enumerators. Names and layouts handed out belong to the table and are not to be freed.
 */
#include "image/format.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <limits>

namespace KAV_ENGINE {
namespace {

struct FormatRecord {
    const char* name;
    ImageFormatLayout layout;
};

// One plane in which a unit of `bytes` covers 1 << xShift pixels: packed(4, 1) is 4 bytes for 2
// pixels, packed(5, 2) is 5 bytes for 4.
constexpr ImageFormatLayout packed(uint8_t bytes, uint8_t xShift = 0) {
    return {{{bytes, xShift, 1, 0}, {}, {}}, 0, xShift, 0, 0};
}
// Luma at full size and two chroma planes, halved once for each step of a shift: planar(1, 0)
// halves only their width.
constexpr ImageFormatLayout planar(uint8_t xShift, uint8_t yShift) {
    const PlaneLayout chroma = {1, xShift, 1, yShift};
    return {{{1, 0, 1, 0}, chroma, chroma}, 0, xShift, 0, yShift};
}
// Both chroma components share the second plane in units of 2 bytes; the third is empty and gets
// size 0.
constexpr ImageFormatLayout semiplanar(uint8_t xShift, uint8_t yShift) {
    return {{{1, 0, 1, 0}, {2, xShift, 1, yShift}, {}}, 0, xShift, 0, yShift};
}

// A format's number is its index here, so entries must follow the enumerators. Where a name ends
// in a component order, its letters must match the order in memory, since channel() derives
// positions from them.
constexpr FormatRecord kFormats[] = {
    {"NONE", {}},
    {"RGB565", packed(2)},
    {"RGB888", packed(3)},
    {"BGR888", packed(3)},
    {"BGRA8888", packed(4)},
    {"BRGA8888", packed(4)},
    {"GBRA8888", packed(4)},
    {"GRBA8888", packed(4)},
    {"RBGA8888", packed(4)},
    {"RGBA8888", packed(4)},
    {"ABGR8888", packed(4)},
    {"ABRG8888", packed(4)},
    {"AGBR8888", packed(4)},
    {"AGRB8888", packed(4)},
    {"ARBG8888", packed(4)},
    {"ARGB8888", packed(4)},
    {"YUV422_YUYV", packed(4, 1)},
    {"YUV422_YVYU", packed(4, 1)},
    {"YUV422_YYUV", packed(4, 1)},
    {"YUV422_YYVU", packed(4, 1)},
    {"YUV422_VYUY", packed(4, 1)},
    {"YUV422_UYVY", packed(4, 1)},
    {"YUV422_VUYY", packed(4, 1)},
    {"YUV422_UVYY", packed(4, 1)},
    {"YUV422_PLANAR", planar(1, 0)},
    {"YUV422_SEMIPLANAR", semiplanar(1, 0)},
    {"YUV420_PLANAR", planar(1, 1)},
    {"YUV420_SEMIPLANAR", semiplanar(1, 1)},
    {"YVU422_SEMIPLANAR", semiplanar(1, 0)},
    {"YVU420_SEMIPLANAR", semiplanar(1, 1)},
    {"YUV444_YUV", packed(3)},
    {"YUV444_YVU", packed(3)},
    {"YUV444_UYV", packed(3)},
    {"YUV444_VYU", packed(3)},
    {"YUV444_UVY", packed(3)},
    {"YUV444_VUY", packed(3)},
    {"YUV444_PLANAR", planar(0, 0)},
    {"BAYER8_RGGB", packed(1)},
    {"BAYER8_GRBG", packed(1)},
    {"BAYER8_GBRG", packed(1)},
    {"BAYER8_BGGR", packed(1)},
    {"BAYER10_UNPACKED_RGGB", packed(2)},
    {"BAYER10_UNPACKED_GRBG", packed(2)},
    {"BAYER10_UNPACKED_GBRG", packed(2)},
    {"BAYER10_UNPACKED_BGGR", packed(2)},
    {"BAYER10_M8L2PACKED_RGGB", packed(5, 2)},
    {"BAYER10_M8L2PACKED_GRBG", packed(5, 2)},
    {"BAYER10_M8L2PACKED_GBRG", packed(5, 2)},
    {"BAYER10_M8L2PACKED_BGGR", packed(5, 2)},
    {"BAYER12_UNPACKED_RGGB", packed(2)},
    {"BAYER12_UNPACKED_GRBG", packed(2)},
    {"BAYER12_UNPACKED_GBRG", packed(2)},
    {"BAYER12_UNPACKED_BGGR", packed(2)},
    {"BAYER16_RGGB", packed(2)},
    {"BAYER16_GRBG", packed(2)},
    {"BAYER16_GBRG", packed(2)},
    {"BAYER16_BGGR", packed(2)},
    {"UINT8", packed(1)},
    {"INT32", packed(4)},
    {"HSV", packed(3)},
    {"LAB", packed(12)},
    {"UINT16", packed(2)},
    {"RGB161616", packed(6)},
    {"FLOAT", packed(4)},
    {"UINT88", packed(2)},
    {"INT16", packed(2)},
    {"YUV9_44_UV", semiplanar(2, 2)},
    {"YUV9_44_VU", semiplanar(2, 2)},
};
// Catches a missing or extra entry, but not two that have changed places.
static_assert(std::size(kFormats) == kYuv9Vu + 1 && std::size(kFormats) >= kImageFormats);

constexpr uint64_t kMostBytes = std::numeric_limits<int32_t>::max();

// Includes both ends. It suits only families numbered without gaps, so a new enumerator must not
// split one.
bool isAmong(ImageFormat format, ImageFormat first, ImageFormat last) {
    return first <= format && format <= last;
}

}  // namespace

// The number is not checked and must be a valid index; Image_getSize tests it with isKnownFormat
// first.
const ImageFormatLayout& formatLayout(ImageFormat format) {
    return kFormats[format].layout;
}

// Counts whole blocks, then scales them to each plane by the difference of the shifts.
// YUV420_PLANAR at 6 x 4 has 3 x 2 blocks: luma takes 6 bytes by 4 rows, each chroma plane 3 by 2,
// together 24 + 6 + 6 = 36 bytes.
ImageSizes imageSizes(int32_t width, int32_t height, ImageFormat format) {
    const ImageFormatLayout& layout = formatLayout(format);
    const uint64_t blocksAcross = unitsOver(width, layout.blockXShift);
    const uint64_t blocksDown = unitsOver(height, layout.blockYShift);
    ImageSizes sizes = {};
    for (int32_t p = 0; p < 3; ++p) {
        const PlaneLayout& plane = layout.planes[p];
        sizes.pitch[p] = (blocksAcross * plane.bytes) << (layout.blockXShift - plane.xShift);
        sizes.rows[p] = (blocksDown * plane.rows) << (layout.blockYShift - plane.yShift);
        // A pitch cut to one above the limit still gives more than the limit with any row at all,
        // so Image_getSize notices the excess.
        sizes.bytes[p] = std::min(sizes.pitch[p], kMostBytes + 1) * sizes.rows[p];  // stays within 64 bits
        sizes.total += sizes.bytes[p];
    }
    return sizes;
}

int32_t Image_getSize(int32_t width, int32_t height, ImageFormat format, int32_t what) {
    if (width < 0 || height < 0 || !isKnownFormat(format) || what < 0 || what > 13) return 0;
    const ImageSizes sizes = imageSizes(width, height, format);
    // Codes after kPitch2 lead back to plane 1, where semiplanar formats keep both chroma
    // components.
    const int32_t plane = what < kBytes1 ? 0 : what < kBytes2 ? 1 : what <= kPitch2 ? 2 : 1;
    const uint64_t values[] = {sizes.bytes[plane], sizes.rows[plane], sizes.pitch[plane]};
    // From 2 on the codes repeat in threes of bytes, rows and pitch: 4 gives (4 - 2) % 3 = 2, the
    // pitch.
    const uint64_t size = what == kTotalBytes ? sizes.total
                          : what == 1         ? sizes.rows[0]
                                              : values[(what - 2) % 3];
    // 0 stands for a size beyond int32_t as well as for bad arguments, an empty image or a plane
    // that the format lacks.
    return size > kMostBytes ? 0 : static_cast<int32_t>(size);
}

ImageFormat Image_getImageFormat(const char* name) {
    // A null name ends the loop at once and gives kNoFormat, as does a name that is not found.
    // Upper and lower case differ.
    for (ImageFormat format = 0; name && format < kImageFormats; ++format) {
        if (std::strcmp(name, kFormats[format].name) == 0) return format;
    }
    return kNoFormat;
}

const char* Image_getImageFormatStr(ImageFormat format) {
    return isKnownFormat(format) ? kFormats[format].name : "(unknown)";
}

int32_t Image_isRgb(ImageFormat format) {
    return isAmong(format, kRgb565, kBgr888);
}
int32_t Image_isUint8888(ImageFormat format) {
    return isAmong(format, kBgra8888, kArgb8888);
}
int32_t Image_isYuv(ImageFormat format) {
    // The range takes in the YVU formats between its ends, but not the YUV9_44 pair at the table's
    // end.
    return isAmong(format, kYuv422Yuyv, kYuv444Planar);
}
int32_t Image_isYuv422Interleaved(ImageFormat format) {
    return isAmong(format, kYuv422Yuyv, kYuv422Uvyy);
}
int32_t Image_isYuv422(ImageFormat format) {
    return isAmong(format, kYuv422Yuyv, kYuv422Semiplanar);
}
int32_t Image_isYvu422(ImageFormat format) {
    return format == kYvu422Semiplanar;
}
int32_t Image_isYuv420(ImageFormat format) {
    return format == kYuv420Planar || format == kYuv420Semiplanar;
}
int32_t Image_isYvu420(ImageFormat format) {
    return format == kYvu420Semiplanar;
}
int32_t Image_isYuv444Interleaved(ImageFormat format) {
    return isAmong(format, kYuv444Yuv, kYuv444Vuy);
}
int32_t Image_isYuv444(ImageFormat format) {
    return isAmong(format, kYuv444Yuv, kYuv444Planar);
}
int32_t Image_isYuvPlanar(ImageFormat format) {
    return format == kYuv422Planar || format == kYuv420Planar || format == kYuv444Planar;
}
int32_t Image_isYuvSemiplanar(ImageFormat format) {
    return format == kYuv422Semiplanar || format == kYuv420Semiplanar;
}
int32_t Image_isYvuSemiplanar(ImageFormat format) {
    return format == kYvu422Semiplanar || format == kYvu420Semiplanar;
}
int32_t Image_isBayer8(ImageFormat format) {
    // Relies on the four orders RGGB, GRBG, GBRG and BGGR being numbered in a row, as do the other
    // Bayer tests.
    return isAmong(format, kBayer8Rggb, kBayer8Rggb + 3);
}
int32_t Image_isBayer10Unpacked(ImageFormat format) {
    return isAmong(format, kBayer10UnpackedRggb, kBayer10UnpackedRggb + 3);
}
int32_t Image_isBayer10M8L2Packed(ImageFormat format) {
    return isAmong(format, kBayer10M8L2PackedRggb, kBayer10M8L2PackedRggb + 3);
}
int32_t Image_isBayer12Unpacked(ImageFormat format) {
    return isAmong(format, kBayer12UnpackedRggb, kBayer12UnpackedRggb + 3);
}
int32_t Image_isBayer16(ImageFormat format) {
    return isAmong(format, kBayer16Rggb, kBayer16Rggb + 3);
}
int32_t Image_isBayerUnpacked(ImageFormat format) {
    return Image_isBayer10Unpacked(format) || Image_isBayer12Unpacked(format) || Image_isBayer16(format);
}

bool hasLumaPlane(ImageFormat format) {
    // True where the first plane alone can serve as an 8-bit grey image, with chroma in other
    // planes or absent.
    return Image_isYuvPlanar(format) || Image_isYuvSemiplanar(format) || Image_isYvuSemiplanar(format) ||
           format == kUint8;
}

int32_t channel(ImageFormat format, char letter, int32_t nth) {
    const char* name = Image_getImageFormatStr(format);
    const char* underscore = std::strrchr(name, '_');
    const char* order = underscore ? underscore + 1 : name;
    // Stops at the first character below 'A', a digit or the end: BGRA8888 is read as BGRA, and
    // "(unknown)" gives -1 at once. Names that end in a word have no order to read: in PLANAR an
    // 'R' would be found at 5.
    for (int32_t position = 0; order[position] >= 'A'; ++position) {
        // nth goes down only on a match: in YUYV, 'Y' with nth 1 passes position 0 and gives 2.
        if (order[position] == letter && nth-- == 0) return position;
    }
    return -1;
}

Status ImageUint8888_getUint8888Index(int32_t* b, int32_t* g, int32_t* r, int32_t* a, ImageFormat format) {
    // The outputs stay untouched on failure. Each letter stands for one byte, so positions are
    // byte offsets: BGRA8888 gives b = 0, g = 1, r = 2 and a = 3.
    if (!Image_isUint8888(format)) return kUnsupported;
    *b = channel(format, 'B');
    *g = channel(format, 'G');
    *r = channel(format, 'R');
    *a = channel(format, 'A');
    return kOk;
}

Status ImageYuv422Interleaved_getYuvIndex(int32_t* y0, int32_t* y1, int32_t* u, int32_t* v,
                                          ImageFormat format) {
    // The two lumas of a pixel pair are told apart by their turn: UYVY gives y0 = 1, y1 = 3, u = 0
    // and v = 2.
    if (!Image_isYuv422Interleaved(format)) return kUnsupported;
    *y0 = channel(format, 'Y', 0);
    *y1 = channel(format, 'Y', 1);
    *u = channel(format, 'U');
    *v = channel(format, 'V');
    return kOk;
}

Status ImageYuv444Interleaved_getYuvIndex(int32_t* y, int32_t* u, int32_t* v, ImageFormat format) {
    if (!Image_isYuv444Interleaved(format)) return kUnsupported;
    *y = channel(format, 'Y');
    *u = channel(format, 'U');
    *v = channel(format, 'V');
    return kOk;
}

}  // namespace KAV_ENGINE
