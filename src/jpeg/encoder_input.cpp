// Every converter runs over the MCU's 8x8 luma blocks. What differs between the formats is how a row's pixels
// are read: RGB and 4:4:4 pixels are averaged in squares of four for the chroma, the other YUV formats bring
// chroma samples for pairs of pixels, which are copied.
#include "jpeg/encoder_input.h"

#include <algorithm>
#include <cstring>

#include "image/image.h"

namespace KAV_ENGINE {

namespace {

// The valid pixels of an 8x8 block, and where their samples go.
struct Block {
    const Image* image;
    int32_t left, top;
    // Both lie between 1 and 8 by the time a fill function sees the block, since forBlocks passes
    // over blocks without valid pixels.
    int32_t columns, rows;
    uint8_t* luma;
    uint8_t *cb, *cr;        // the chroma sample of the block's first pixel
    // As powers of two: 0 gives each pixel its own sample, 1 lets two neighbours share one.
    int32_t shiftX, shiftY;  // pixels to a chroma sample

    bool isWhole() const { return columns == 8 && rows == 8; }
    // Column and row count from the block's first pixel, because cb and cr already point at that
    // pixel's sample. With both shifts 1, column 5 of row 3 gives 8 * 1 + 2 = 10; with both 0 it
    // gives 29.
    int32_t chromaIndex(int32_t column, int32_t row) const {
        return 8 * (row >> shiftY) + (column >> shiftX);
    }
};

// Cuts the MCU into 8x8 blocks, clips each to the image and hands it to fillBlock. Samples without
// a valid pixel may keep what the buffers held before, so padding is left to the caller.
template <class FillBlock>
Status forBlocks(uint8_t* const* luma, uint8_t* cb, uint8_t* cr, const Image* image, int32_t xEnd,
                 int32_t yEnd, int32_t x, int32_t y, int32_t blocksX, int32_t blocksY, FillBlock fillBlock) {
    for (int32_t row = 0; row < blocksY; ++row) {
        for (int32_t column = 0; column < blocksX; ++column) {
            Block block;
            block.image = image;
            block.left = x + 8 * column;
            block.top = y + 8 * row;
            // With x = 16 and xEnd = 21 the first block gets 5 columns, and a second one would get
            // 21 - 24 = -3 and be skipped.
            block.columns = std::min(8, xEnd - block.left);
            block.rows = std::min(8, yEnd - block.top);
            if (block.columns <= 0 || block.rows <= 0) continue;
            // The stride is 2 even if the MCU is one block wide: one by two blocks use luma[0] and
            // luma[2].
            block.luma = luma[2 * row + column];
            // Turns 1 or 2 blocks into a shift of 0 or 1; other block counts would not give the
            // right shift.
            block.shiftX = blocksX - 1;
            block.shiftY = blocksY - 1;
            // Luma blocks of one MCU share a single chroma block. In an MCU of 2x2 blocks the
            // lower right one starts at 8 * 4 + 4 = 36, the first sample of the chroma block's
            // lower right quarter.
            const int32_t chroma = block.chromaIndex(8 * column, 8 * row);
            block.cb = cb + chroma;
            block.cr = cr + chroma;
            fillBlock(block);
        }
    }
    return kOk;
}

// ---------------------------------------------------------------------------------------------- RGB and
// 4:4:4

// Three channels of up to eight neighbouring pixels.
struct Pixels {
    // The channels are r, g, b or y, u, v, depending on the format that read them. Entries from
    // the read count on stay unset.
    int16_t a[8], b[8], c[8];
};

// Fixed point with 15 fraction bits. The weights add up to 32768, so a grey pixel keeps its value
// and 255 cannot overflow the byte. Pure red gives 9798 * 255 >> 15 = 76.
constexpr uint8_t lumaOf(int32_t r, int32_t g, int32_t b) {
    return static_cast<uint8_t>((9798 * r + 19235 * g + 3735 * b) >> 15);
}
// The weights add up to 0, so greys give 128. The extremes are 127 and -128 before the offset, as
// the shift rounds negative values down, so the result fits a byte without clamping.
constexpr uint8_t cbOf(int32_t r, int32_t g, int32_t b) {
    return static_cast<uint8_t>(((-5538 * r - 10846 * g + 16384 * b) >> 15) + 128);
}
constexpr uint8_t crOf(int32_t r, int32_t g, int32_t b) {
    return static_cast<uint8_t>(((16384 * r - 13730 * g - 2654 * b) >> 15) + 128);
}

// The conversion half of a format. A derived type adds kBytes and read(), and the fill templates
// take both halves from one Format argument.
struct RgbPixels {
    static constexpr int32_t kRounding = 2;  // of the average of four
    static constexpr auto luma = lumaOf;
    static constexpr auto cb = cbOf;
    static constexpr auto cr = crOf;
};

struct Rgb565Pixels : RgbPixels {
    static constexpr int32_t kBytes = 2;

    // Channels stand in the middle of the interval that their five or six bits cover.
    void read(Pixels& out, const uint8_t* pixels, int32_t count) const {
        for (int32_t i = 0; i < count; ++i) {
            // The word is put together from bytes, low byte first, so neither alignment nor the
            // host's byte order matters. Bytes 00 F8 give 0xF800, which reads as 252, 2, 4.
            const int32_t pixel = pixels[2 * i] | pixels[2 * i + 1] << 8;
            out.a[i] = static_cast<int16_t>((pixel >> 11) * 8 + 4);
            out.b[i] = static_cast<int16_t>((pixel >> 5 & 63) * 4 + 2);
            out.c[i] = static_cast<int16_t>((pixel & 31) * 8 + 4);
        }
    }
};

template <int32_t Bytes, class Base>
struct BytePixels : Base {
    static constexpr int32_t kBytes = Bytes;
    // Set before the format is copied into a converter's lambda. With four bytes a pixel, the byte
    // that no position names is not read.
    int32_t a = 0, b = 1, c = 2;  // byte positions of the channels

    void read(Pixels& out, const uint8_t* pixels, int32_t count) const {
        for (int32_t i = 0; i < count; ++i) {
            out.a[i] = pixels[Bytes * i + a];
            out.b[i] = pixels[Bytes * i + b];
            out.c[i] = pixels[Bytes * i + c];
        }
    }
};

// The samples are already luma and chroma and pass through unchanged. Without rounding, the
// average of 10, 11, 11 and 11 is 43 >> 2 = 10, where RgbPixels would give 11.
struct YuvPixels {
    static constexpr int32_t kRounding = 0;
    static constexpr uint8_t luma(int32_t y, int32_t, int32_t) { return static_cast<uint8_t>(y); }
    static constexpr uint8_t cb(int32_t, int32_t u, int32_t) { return static_cast<uint8_t>(u); }
    static constexpr uint8_t cr(int32_t, int32_t, int32_t v) { return static_cast<uint8_t>(v); }
};

// Squares of 2x2 pixels share the chroma of their average, whatever the resolution of the chroma block.
template <bool Whole, class Format>
void fillSquares(const Block& block, const Format& format) {
    // Whole makes the loop bounds compile-time constants and may be set only if isWhole() holds.
    // Otherwise columns and rows must both be even, because the loops below step by two and read
    // the second row and column unchecked.
    const int32_t columns = Whole ? 8 : block.columns, rows = Whole ? 8 : block.rows;
    for (int32_t row = 0; row < rows; row += 2) {
        Pixels lines[2];
        // Both rows are read before any chroma is computed, since an average needs two pixels from
        // each.
        for (int32_t i = 0; i < 2; ++i) {
            Pixels& line = lines[i];
            format.read(line, rowOf(block.image, block.top + row + i) + Format::kBytes * block.left, columns);
            uint8_t* luma = block.luma + 8 * (row + i);
            for (int32_t x = 0; x < columns; ++x) luma[x] = Format::luma(line.a[x], line.b[x], line.c[x]);
        }
        const auto average = [&](const int16_t* upper, const int16_t* lower, int32_t x) {
            return (upper[x] + upper[x + 1] + lower[x] + lower[x + 1] + Format::kRounding) >> 2;
        };
        for (int32_t x = 0; x < columns; x += 2) {
            const int32_t a = average(lines[0].a, lines[1].a, x);
            const int32_t b = average(lines[0].b, lines[1].b, x);
            const int32_t c = average(lines[0].c, lines[1].c, x);
            const uint8_t cb = Format::cb(a, b, c), cr = Format::cr(a, b, c);
            // Writes the sample of each of the four pixels. For x = 2 and row = 4 these are 34,
            // 35, 42 and 43 at full chroma resolution; with both shifts 1 all four are sample 17,
            // which just gets the same value again.
            for (int32_t i = 0; i < 4; ++i) {
                const int32_t sample = block.chromaIndex(x + i % 2, row + i / 2);
                block.cb[sample] = cb;
                block.cr[sample] = cr;
            }
        }
    }
}

// Each pixel gives its own chroma; of those that share a sample the last one stays.
template <class Format>
void fillSingle(const Block& block, const Format& format) {
    // Needs no neighbours, so it copes with odd widths and heights. In a block 5 columns wide with
    // shiftX 1, column 4 sets sample 2 of its row alone.
    for (int32_t row = 0; row < block.rows; ++row) {
        Pixels line;
        format.read(line, rowOf(block.image, block.top + row) + Format::kBytes * block.left, block.columns);
        for (int32_t x = 0; x < block.columns; ++x) {
            const int32_t a = line.a[x], b = line.b[x], c = line.c[x];
            const int32_t sample = block.chromaIndex(x, row);
            block.luma[8 * row + x] = Format::luma(a, b, c);
            block.cb[sample] = Format::cb(a, b, c);
            block.cr[sample] = Format::cr(a, b, c);
        }
    }
}

// A 6x8 block still splits into squares, but a 5x8 one would leave a column without a partner and
// goes pixel by pixel.
template <class Format>
void fillPixels(const Block& block, const Format& format) {
    if (block.isWhole()) {
        fillSquares<true>(block, format);
    } else if (block.columns % 2 == 0 && block.rows % 2 == 0) {
        fillSquares<false>(block, format);
    } else {
        fillSingle(block, format);
    }
}

// Channels without the offset to the middle of their interval, and chroma for each pixel of every
// (1 << chromaShiftY)th row of the image.
void fillWhole565(uint8_t* luma, uint8_t* cb, uint8_t* cr, const Image* image, int32_t left, int32_t top,
                  int32_t right, int32_t bottom, int32_t chromaShiftY) {
    // luma moves on with each image row, cb and cr only after a row that gave chroma, so the
    // chroma rows lie packed one below the other.
    for (int32_t y = top; y < bottom; ++y, luma += 8) {
        const uint8_t* pixels = rowOf(image, y) + 2 * left;
        // Tests the row of the image, not of the block. With a shift of 1 and top = 16, rows 16,
        // 18, 20 and 22 give the four chroma rows; with 0 every row passes.
        const bool hasChroma = (y & chromaShiftY) == 0;
        for (int32_t x = 0; x < right - left; ++x) {
            const int32_t pixel = pixels[2 * x] | pixels[2 * x + 1] << 8;
            // White comes out as 248, 252, 248 and luma 250, whereas Rgb565Pixels reads it as 252,
            // 254, 252 with luma 253.
            const int32_t r = (pixel >> 11) * 8, g = (pixel >> 5 & 63) * 4, b = (pixel & 31) * 8;
            luma[x] = lumaOf(r, g, b);
            if (!hasChroma) continue;
            cb[x] = cbOf(r, g, b);
            cr[x] = crOf(r, g, b);
        }
        if (hasChroma) {
            cb += 8;
            cr += 8;
        }
    }
}

// -------------------------------------------------------------------------------------- YUV 4:2:0 and 4:2:2

// One colour of an image's chroma, from the block's first pixel on; `step` bytes lie between neighbours.
struct Chroma {
    const uint8_t* samples;
    int32_t pitch;
    // 1 for separate planes, 2 where u and v alternate.
    int32_t step;
};

// Copies a row of chroma samples, each to the samples of its two pixels.
void copyChroma(uint8_t* out, const uint8_t* chroma, int32_t step, const Block& block) {
    // Rounds up, so that the last pixel of an odd width gets its chroma too: 5 columns take 3
    // samples.
    for (int32_t i = 0; i < (block.columns + 1) / 2; ++i) {
        const uint8_t sample = chroma[step * i];
        if (block.shiftX == 1) {
            out[i] = sample;
        } else {
            // An odd width also writes the sample after the last valid pixel. With 7 columns that
            // is out[7], still within the row of eight.
            out[2 * i] = out[2 * i + 1] = sample;
        }
    }
}

// `rowShift` takes image rows to the image's chroma rows. Where two rows share a row of the MCU's chroma, the
// second one stays.
void fillPlanes(const Block& block, const Chroma& u, const Chroma& v, int32_t rowShift) {
    // The chroma row is counted from the block's first row: with rowShift 1, rows 0 and 1 both
    // read the first one. This matches the image's own pairing of rows as long as block.top is
    // even.
    for (int32_t row = 0; row < block.rows; ++row) {
        std::memcpy(block.luma + 8 * row, rowOf(block.image, block.top + row) + block.left, block.columns);
        const int32_t sample = block.chromaIndex(0, row);
        copyChroma(block.cb + sample, u.samples + (row >> rowShift) * u.pitch, u.step, block);
        copyChroma(block.cr + sample, v.samples + (row >> rowShift) * v.pitch, v.step, block);
    }
}

void fillPlanar(const Block& block, int32_t rowShift) {
    // Chroma has half the columns in both layouts; rows are halved only with rowShift 1. A block
    // at left = 40, top = 24 of a 4:2:0 image starts at column 20, row 12.
    const int32_t row = block.top >> rowShift, column = block.left / 2;
    fillPlanes(block, {rowOf(block.image, row, 1) + column, block.image->pitch1, 1},
               {rowOf(block.image, row, 2) + column, block.image->pitch2, 1}, rowShift);
}

void fillSemiplanar(const Block& block, int32_t rowShift) {
    const ImageFormat format = block.image->format;
    // The byte of u within a pair: 1 where v comes first. The other byte, 1 - u, is v.
    const int32_t u = format == kYvu420Semiplanar || format == kYvu422Semiplanar ? 1 : 0;
    // A pair of bytes serves two pixels, so an even left is also the byte offset: pixel 24 belongs
    // to pair 12, which starts at byte 24.
    const uint8_t* pairs = rowOf(block.image, block.top >> rowShift, 1) + block.left;
    const int32_t pitch = block.image->pitch1;
    fillPlanes(block, {pairs + u, pitch, 2}, {pairs + 1 - u, pitch, 2}, rowShift);
}

// Byte offsets within a group of four bytes, which holds two pixels and the chroma they share.
struct GroupPositions {
    int32_t y0, y1, u, v;
};

void fillGroups(const Block& block, const GroupPositions& at) {
    for (int32_t row = 0; row < block.rows; ++row) {
        // Four bytes for two pixels make two a pixel. The pointer meets the start of a group only
        // if block.left is even.
        const uint8_t* groups = rowOf(block.image, block.top + row) + 2 * block.left;
        uint8_t* luma = block.luma + 8 * row;
        // Pixel 5 is the second of group 2, so its luma is at byte 8 + y1.
        for (int32_t x = 0; x < block.columns; ++x) luma[x] = groups[4 * (x / 2) + (x % 2 ? at.y1 : at.y0)];
        const int32_t sample = block.chromaIndex(0, row);
        copyChroma(block.cb + sample, groups + at.u, 4, block);
        copyChroma(block.cr + sample, groups + at.v, 4, block);
    }
}

}  // namespace

// Gives the converters one signature, whose parameter names KAV_FOR_BLOCKS picks up; renaming one
// here means renaming it there.
#define KAV_CONVERTER(name)                                                                       \
    Status name(uint8_t* const* luma, uint8_t* cb, uint8_t* cr, const Image* image, int32_t xEnd, \
                int32_t yEnd, int32_t x, int32_t y, int32_t blocksX, int32_t blocksY)
// Variadic because braces do not shield commas from the preprocessor: a comma in a lambda's body
// would otherwise split the argument.
#define KAV_FOR_BLOCKS(...) forBlocks(luma, cb, cr, image, xEnd, yEnd, x, y, blocksX, blocksY, __VA_ARGS__)

KAV_CONVERTER(JpegEncFunc_fromImageRgb565) {
    return KAV_FOR_BLOCKS([&](const Block& block) {
        // Only whole blocks with full horizontal chroma take the direct route below, as it writes
        // a chroma sample for each pixel of a row. The others go through fillPixels.
        if (!block.isWhole() || block.shiftX == 1) return fillPixels(block, Rgb565Pixels());
        const auto fill =
            block.shiftY == 0 ? JpegEncFunc_Rgb565toImageYuv444_NEON : JpegEncFunc_Rgb565toImageYuv422_NEON;
        fill(block.luma, block.cb, block.cr, image, block.left, block.top, block.left + 8, block.top + 8);
    });
}

KAV_CONVERTER(JpegEncFunc_fromImageRgb888) {
    BytePixels<3, RgbPixels> format;
    // Channel a must be red, which is byte 2 here, and c blue, which is byte 0.
    if (image->format == kBgr888) std::swap(format.a, format.c);
    return KAV_FOR_BLOCKS([=](const Block& block) { fillPixels(block, format); });
}

KAV_CONVERTER(JpegEncFunc_fromImageUint8888) {
    BytePixels<4, RgbPixels> format;
    int32_t alpha;
    // Passed as c, b, a because a feeds the conversion's r and c its b. The alpha position is
    // taken but not used.
    ImageUint8888_getUint8888Index(&format.c, &format.b, &format.a, &alpha, image->format);
    return KAV_FOR_BLOCKS([=](const Block& block) { fillPixels(block, format); });
}

KAV_CONVERTER(JpegEncFunc_fromImageYuv444Yuv) {
    // The default positions 0, 1, 2 are y, u and v here.
    return KAV_FOR_BLOCKS([](const Block& block) { fillPixels(block, BytePixels<3, YuvPixels>()); });
}

KAV_CONVERTER(JpegEncFunc_fromImageYuv422Interleaved) {
    GroupPositions at = {};
    // Looked up once per MCU; the blocks share the result through the lambda's copy.
    ImageYuv422Interleaved_getYuvIndex(&at.y0, &at.y1, &at.u, &at.v, image->format);
    return KAV_FOR_BLOCKS([=](const Block& block) { fillGroups(block, at); });
}

KAV_CONVERTER(JpegEncFunc_fromImageYuv422Planar) {
    // A shift of 0, as 4:2:2 has a chroma row for each image row.
    return KAV_FOR_BLOCKS([](const Block& block) { fillPlanar(block, 0); });
}

KAV_CONVERTER(JpegEncFunc_fromImageYuv422Semiplanar) {
    return KAV_FOR_BLOCKS([](const Block& block) { fillSemiplanar(block, 0); });
}

KAV_CONVERTER(JpegEncFunc_fromImageYuv420Planar) {
    // A shift of 1, as two image rows share a chroma row in 4:2:0.
    return KAV_FOR_BLOCKS([](const Block& block) { fillPlanar(block, 1); });
}

KAV_CONVERTER(JpegEncFunc_fromImageYuv420Semiplanar) {
    return KAV_FOR_BLOCKS([](const Block& block) { fillSemiplanar(block, 1); });
}

Status JpegEncFunc_Rgb565toImageYuv444_NEON(uint8_t* luma, uint8_t* cb, uint8_t* cr, const Image* image,
                                            int32_t left, int32_t top, int32_t right, int32_t bottom) {
    // Mask 0 takes chroma from all rows, so a block of eight rows fills 64 samples each of cb and
    // cr.
    fillWhole565(luma, cb, cr, image, left, top, right, bottom, 0);
    return kOk;
}

Status JpegEncFunc_Rgb565toImageYuv422_NEON(uint8_t* luma, uint8_t* cb, uint8_t* cr, const Image* image,
                                            int32_t left, int32_t top, int32_t right, int32_t bottom) {
    // Mask 1 takes chroma from even image rows, so a block of eight rows fills 32 samples each of
    // cb and cr, half a chroma block.
    fillWhole565(luma, cb, cr, image, left, top, right, bottom, 1);
    return kOk;
}

#undef KAV_FOR_BLOCKS
#undef KAV_CONVERTER

JpegEncInput encoderInput(ImageFormat format) {
    if (format == kRgb565) return JpegEncFunc_fromImageRgb565;
    if (format == kRgb888 || format == kBgr888) return JpegEncFunc_fromImageRgb888;
    // This test and the next each cover a family of formats, which therefore have no case in the
    // switch.
    if (Image_isUint8888(format)) return JpegEncFunc_fromImageUint8888;
    if (Image_isYuv422Interleaved(format)) return JpegEncFunc_fromImageYuv422Interleaved;
    switch (format) {
        case kYuv422Planar:
            return JpegEncFunc_fromImageYuv422Planar;
        case kYuv422Semiplanar:
        case kYvu422Semiplanar:
            return JpegEncFunc_fromImageYuv422Semiplanar;
        case kYuv420Planar:
            return JpegEncFunc_fromImageYuv420Planar;
        case kYuv420Semiplanar:
        case kYvu420Semiplanar:
            return JpegEncFunc_fromImageYuv420Semiplanar;
        case kYuv444Yuv:
            return JpegEncFunc_fromImageYuv444Yuv;
    }
    // Reached by formats that no test or case above names, so the result has to be checked before
    // it is called.
    return nullptr;
}

}  // namespace KAV_ENGINE
