// Every converter runs over the MCU's 8x8 luma blocks. What differs between the formats is how a row's pixels
// are read: RGB and 4:4:4 pixels are averaged in squares of four for the chroma, the other YUV formats bring
// chroma samples for pairs of pixels, which are copied.
#include "jpeg/encoder/input.h"

#include <algorithm>
#include <cstring>

#include "image/image.h"

namespace KAV_ENGINE {

namespace {

// The valid pixels of an 8x8 block, or of two that are whole and stand side by side, and where their samples
// go.
struct Area {
    const Image* image;
    int32_t left, top;
    int32_t columns, rows;
    uint8_t* luma[2];
    uint8_t *cb, *cr;        // the chroma sample of the first pixel
    int32_t shiftX, shiftY;  // pixels to a chroma sample

    bool isWhole() const { return columns % 8 == 0 && rows == 8; }
    int32_t chromaIndex(int32_t column, int32_t row) const {
        return 8 * (row >> shiftY) + (column >> shiftX);
    }
};

template <class Fill>
Status forAreas(uint8_t* const* luma, uint8_t* cb, uint8_t* cr, const Image* image, int32_t xEnd,
                int32_t yEnd, int32_t x, int32_t y, int32_t blocksX, int32_t blocksY, Fill fill) {
    for (int32_t row = 0; row < blocksY; ++row) {
        Area area;
        area.image = image;
        area.top = y + 8 * row;
        area.rows = std::min(8, yEnd - area.top);
        area.shiftX = blocksX - 1;
        area.shiftY = blocksY - 1;
        if (area.rows <= 0) break;
        const bool together = blocksX == 2 && area.rows == 8 && x + 16 <= xEnd;
        for (int32_t column = 0; column < (together ? 1 : blocksX); ++column) {
            area.left = x + 8 * column;
            area.columns = std::min(together ? 16 : 8, xEnd - area.left);
            if (area.columns <= 0) break;
            area.luma[0] = luma[2 * row + column];
            area.luma[1] = together ? luma[2 * row + 1] : nullptr;
            const int32_t chroma = area.chromaIndex(8 * column, 8 * row);
            area.cb = cb + chroma;
            area.cr = cr + chroma;
            fill(area);
        }
    }
    return kOk;
}

// One chroma sample for each pair of pixels, given to the samples that the two belong to.
void spreadPairs(uint8_t* out, const uint8_t* chroma, int32_t columns, int32_t shiftX) {
    if (shiftX == 1) {
        std::memcpy(out, chroma, (columns + 1) / 2);
    } else {
        for (int32_t x = 0; x < columns; ++x) out[x] = chroma[x / 2];
    }
}

// --------------------------------------------------------------------------------------- RGB and 4:4:4

// Three channels of up to 16 neighbouring pixels. Loops run over all 16, which makes them vector code; what
// lies beyond the valid pixels is not used.
struct Pixels {
    int16_t a[16], b[16], c[16];
};

struct RgbPixels {
    static constexpr int32_t kRounding = 2;  // of the average of four
    static constexpr uint8_t luma(int32_t r, int32_t g, int32_t b) {
        return static_cast<uint8_t>((9798 * r + 19235 * g + 3735 * b) >> 15);
    }
    static constexpr uint8_t cb(int32_t r, int32_t g, int32_t b) {
        return static_cast<uint8_t>(((-5538 * r - 10846 * g + 16384 * b) >> 15) + 128);
    }
    static constexpr uint8_t cr(int32_t r, int32_t g, int32_t b) {
        return static_cast<uint8_t>(((16384 * r - 13730 * g - 2654 * b) >> 15) + 128);
    }
};

struct YuvPixels {
    static constexpr int32_t kRounding = 0;
    static constexpr uint8_t luma(int32_t y, int32_t, int32_t) { return static_cast<uint8_t>(y); }
    static constexpr uint8_t cb(int32_t, int32_t u, int32_t) { return static_cast<uint8_t>(u); }
    static constexpr uint8_t cr(int32_t, int32_t, int32_t v) { return static_cast<uint8_t>(v); }
};

// Three bytes a pixel, the first channel at byte `first` and the third at the other end.
template <class Base, int32_t first>
struct Packed888 : Base {
    static constexpr int32_t kBytes = 3;

    void read(Pixels& __restrict out, const uint8_t* __restrict pixels, int32_t count) const {
        for (int32_t i = 0; i < count; ++i) {
            out.a[i] = pixels[3 * i + first];
            out.b[i] = pixels[3 * i + 1];
            out.c[i] = pixels[3 * i + 2 - first];
        }
    }
};

struct Packed8888 : RgbPixels {
    static constexpr int32_t kBytes = 4;
    int32_t r, g, b;  // bits below the channel, in a little-endian word

    void read(Pixels& __restrict out, const uint8_t* __restrict pixels, int32_t count) const {
        for (int32_t i = 0; i < count; ++i) {
            uint32_t pixel;
            std::memcpy(&pixel, pixels + 4 * i, sizeof pixel);
            out.a[i] = static_cast<int16_t>(pixel >> r & 255);
            out.b[i] = static_cast<int16_t>(pixel >> g & 255);
            out.c[i] = static_cast<int16_t>(pixel >> b & 255);
        }
    }
};

// Channels stand in the middle of the interval that their five or six bits cover, or at its lower end.
template <bool centred>
struct Packed565 : RgbPixels {
    static constexpr int32_t kBytes = 2;

    void read(Pixels& __restrict out, const uint8_t* __restrict pixels, int32_t count) const {
        for (int32_t i = 0; i < count; ++i) {
            const int32_t pixel = pixels[2 * i] | pixels[2 * i + 1] << 8;
            out.a[i] = static_cast<int16_t>((pixel >> 11) * 8 + (centred ? 4 : 0));
            out.b[i] = static_cast<int16_t>((pixel >> 5 & 63) * 4 + (centred ? 2 : 0));
            out.c[i] = static_cast<int16_t>((pixel & 31) * 8 + (centred ? 4 : 0));
        }
    }
};

// An MCU takes a few bytes from each of many rows, too many for the processor to foresee the next ones.
constexpr int32_t kAhead = 512;

// Reads one row of the area and writes its luma. kColumns is 0 where the number is not known before.
template <int32_t kColumns, class Format>
void fillLuma(const Area& area, const Format& format, int32_t row, Pixels& line) {
    const int32_t columns = kColumns ? kColumns : area.columns;
    const uint8_t* pixels = rowOf(area.image, area.top + row) + Format::kBytes * area.left;
    __builtin_prefetch(pixels + kAhead);
    format.read(line, pixels, columns);
    uint8_t luma[16];
    for (int32_t x = 0; x < 16; ++x) luma[x] = Format::luma(line.a[x], line.b[x], line.c[x]);
    std::memcpy(area.luma[0] + 8 * row, luma, std::min(columns, 8));
    if (columns == 16) std::memcpy(area.luma[1] + 8 * row, luma + 8, 8);
}

// Averages of squares of 2x2 pixels: eight for each pair of rows of an area.
struct Squares {
    int16_t a[32], b[32], c[32];
};

void averageSquares(int16_t* __restrict out, const int16_t* __restrict above, const int16_t* __restrict below,
                    int32_t rounding) {
    uint16_t columns[16];
    for (int32_t i = 0; i < 16; ++i) columns[i] = static_cast<uint16_t>(above[i] + below[i]);
    for (int32_t i = 0; i < 8; ++i) {
        const auto sum = static_cast<uint16_t>(columns[2 * i] + columns[2 * i + 1] + rounding);
        out[i] = static_cast<int16_t>(sum >> 2);
    }
}

// Each square shares the chroma of its average, whatever the resolution of the chroma block.
template <int32_t kColumns, class Format>
void fillSquares(const Area& area, const Format& format) {
    const int32_t columns = kColumns ? kColumns : area.columns;
    Squares squares = {};
    Pixels upper = {}, lower = {};
    for (int32_t row = 0; row < area.rows; row += 2) {
        fillLuma<kColumns>(area, format, row, upper);
        fillLuma<kColumns>(area, format, row + 1, lower);
        averageSquares(squares.a + 4 * row, upper.a, lower.a, Format::kRounding);
        averageSquares(squares.b + 4 * row, upper.b, lower.b, Format::kRounding);
        averageSquares(squares.c + 4 * row, upper.c, lower.c, Format::kRounding);
    }
    uint8_t cb[32], cr[32];
    for (int32_t i = 0; i < 32; ++i) cb[i] = Format::cb(squares.a[i], squares.b[i], squares.c[i]);
    for (int32_t i = 0; i < 32; ++i) cr[i] = Format::cr(squares.a[i], squares.b[i], squares.c[i]);
    for (int32_t row = 0; row < area.rows; row += 1 + area.shiftY) {
        const int32_t sample = area.chromaIndex(0, row), square = 8 * (row / 2);
        spreadPairs(area.cb + sample, cb + square, columns, area.shiftX);
        spreadPairs(area.cr + sample, cr + square, columns, area.shiftX);
    }
}

// Each pixel gives its own chroma; of those that share a sample the last one stays.
template <class Format>
void fillSingle(const Area& area, const Format& format) {
    Pixels line = {};
    for (int32_t row = 0; row < area.rows; ++row) {
        fillLuma<0>(area, format, row, line);
        for (int32_t x = 0; x < area.columns; ++x) {
            const int32_t sample = area.chromaIndex(x, row);
            area.cb[sample] = Format::cb(line.a[x], line.b[x], line.c[x]);
            area.cr[sample] = Format::cr(line.a[x], line.b[x], line.c[x]);
        }
    }
}

template <class Format>
void fillPixels(const Area& area, const Format& format) {
    if (area.isWhole()) {
        area.columns == 16 ? fillSquares<16>(area, format) : fillSquares<8>(area, format);
    } else if (area.columns % 2 == 0 && area.rows % 2 == 0) {
        fillSquares<0>(area, format);
    } else {
        fillSingle(area, format);
    }
}

// A whole block with chroma for each pixel of every (1 << chromaShiftY)th row of the image.
void fillWhole565(uint8_t* luma, uint8_t* cb, uint8_t* cr, const Image* image, int32_t left, int32_t top,
                  int32_t right, int32_t bottom, int32_t chromaShiftY) {
    using Format = Packed565<false>;
    Pixels line = {};
    for (int32_t y = top; y < bottom; ++y, luma += 8) {
        Format().read(line, rowOf(image, y) + Format::kBytes * left, right - left);
        for (int32_t x = 0; x < 8; ++x) luma[x] = Format::luma(line.a[x], line.b[x], line.c[x]);
        if ((y & chromaShiftY) != 0) continue;
        for (int32_t x = 0; x < 8; ++x) {
            cb[x] = Format::cb(line.a[x], line.b[x], line.c[x]);
            cr[x] = Format::cr(line.a[x], line.b[x], line.c[x]);
        }
        cb += 8;
        cr += 8;
    }
}

// --------------------------------------------------------------------------------- YUV 4:2:0 and 4:2:2

// Copies every kStep-th byte, one for each pair of pixels.
template <int32_t kStep>
void copyChroma(uint8_t* out, const uint8_t* chroma, const Area& area) {
    uint8_t samples[8];
    if (area.columns == 16) {
        for (int32_t i = 0; i < 8; ++i) samples[i] = chroma[kStep * i];
    } else {
        for (int32_t i = 0; i < (area.columns + 1) / 2; ++i) samples[i] = chroma[kStep * i];
    }
    spreadPairs(out, samples, area.columns, area.shiftX);
}

// One colour of the image's chroma, from the area's first pixel on.
struct ChromaPlane {
    const uint8_t* samples;
    int32_t pitch;
};

// Where two rows share a row of the MCU's chroma, the second one counts.
template <int32_t kStep>
void fillChroma(const Area& area, int32_t row, const uint8_t* u, const uint8_t* v) {
    if (area.shiftY == 1 && row % 2 == 0 && row + 1 < area.rows) return;
    const int32_t sample = area.chromaIndex(0, row);
    copyChroma<kStep>(area.cb + sample, u, area);
    copyChroma<kStep>(area.cr + sample, v, area);
}

// `rowShift` takes image rows to the image's chroma rows.
template <int32_t kStep>
void fillPlanes(const Area& area, const ChromaPlane& u, const ChromaPlane& v, int32_t rowShift) {
    for (int32_t row = 0; row < area.rows; ++row) {
        const uint8_t* luma = rowOf(area.image, area.top + row) + area.left;
        std::memcpy(area.luma[0] + 8 * row, luma, std::min(area.columns, 8));
        if (area.columns == 16) std::memcpy(area.luma[1] + 8 * row, luma + 8, 8);
        fillChroma<kStep>(area, row, u.samples + (row >> rowShift) * u.pitch,
                          v.samples + (row >> rowShift) * v.pitch);
    }
}

void fillPlanar(const Area& area, int32_t rowShift) {
    const Image* image = area.image;
    const int32_t row = area.top >> rowShift, column = area.left / 2;
    fillPlanes<1>(area, {rowOf(image, row, 1) + column, image->pitch1},
                  {rowOf(image, row, 2) + column, image->pitch2}, rowShift);
}

void fillSemiplanar(const Area& area, int32_t rowShift) {
    const Image* image = area.image;
    const int32_t u = image->format == kYvu420Semiplanar || image->format == kYvu422Semiplanar ? 1 : 0;
    const uint8_t* pairs = rowOf(image, area.top >> rowShift, 1) + area.left;
    fillPlanes<2>(area, {pairs + u, image->pitch1}, {pairs + 1 - u, image->pitch1}, rowShift);
}

struct GroupPositions {
    int32_t y0, y1, u, v;
};

void fillGroups(const Area& area, const GroupPositions& at) {
    for (int32_t row = 0; row < area.rows; ++row) {
        const uint8_t* groups = rowOf(area.image, area.top + row) + 2 * area.left;
        for (int32_t x = 0; x < area.columns; ++x) {
            area.luma[x / 8][8 * row + x % 8] = groups[4 * (x / 2) + (x % 2 ? at.y1 : at.y0)];
        }
        fillChroma<4>(area, row, groups + at.u, groups + at.v);
    }
}

}  // namespace

#define KAV_CONVERTER(name)                                                                       \
    Status name(uint8_t* const* luma, uint8_t* cb, uint8_t* cr, const Image* image, int32_t xEnd, \
                int32_t yEnd, int32_t x, int32_t y, int32_t blocksX, int32_t blocksY)
#define KAV_FOR_AREAS(...) forAreas(luma, cb, cr, image, xEnd, yEnd, x, y, blocksX, blocksY, __VA_ARGS__)

KAV_CONVERTER(JpegEncFunc_fromImageRgb565) {
    return KAV_FOR_AREAS([=](const Area& area) {
        if (!area.isWhole() || area.shiftX == 1) return fillPixels(area, Packed565<true>());
        fillWhole565(area.luma[0], area.cb, area.cr, image, area.left, area.top, area.left + 8, area.top + 8,
                     area.shiftY);
    });
}

KAV_CONVERTER(JpegEncFunc_fromImageRgb888) {
    if (image->format == kBgr888) {
        return KAV_FOR_AREAS([](const Area& area) { fillPixels(area, Packed888<RgbPixels, 2>()); });
    }
    return KAV_FOR_AREAS([](const Area& area) { fillPixels(area, Packed888<RgbPixels, 0>()); });
}

KAV_CONVERTER(JpegEncFunc_fromImageUint8888) {
    Packed8888 format;
    format.r = 8 * channel(image->format, 'R');
    format.g = 8 * channel(image->format, 'G');
    format.b = 8 * channel(image->format, 'B');
    return KAV_FOR_AREAS([=](const Area& area) { fillPixels(area, format); });
}

KAV_CONVERTER(JpegEncFunc_fromImageYuv444Yuv) {
    return KAV_FOR_AREAS([](const Area& area) { fillPixels(area, Packed888<YuvPixels, 0>()); });
}

KAV_CONVERTER(JpegEncFunc_fromImageYuv422Interleaved) {
    GroupPositions at = {};
    ImageYuv422Interleaved_getYuvIndex(&at.y0, &at.y1, &at.u, &at.v, image->format);
    return KAV_FOR_AREAS([=](const Area& area) { fillGroups(area, at); });
}

KAV_CONVERTER(JpegEncFunc_fromImageYuv422Planar) {
    return KAV_FOR_AREAS([](const Area& area) { fillPlanar(area, 0); });
}

KAV_CONVERTER(JpegEncFunc_fromImageYuv422Semiplanar) {
    return KAV_FOR_AREAS([](const Area& area) { fillSemiplanar(area, 0); });
}

KAV_CONVERTER(JpegEncFunc_fromImageYuv420Planar) {
    return KAV_FOR_AREAS([](const Area& area) { fillPlanar(area, 1); });
}

KAV_CONVERTER(JpegEncFunc_fromImageYuv420Semiplanar) {
    return KAV_FOR_AREAS([](const Area& area) { fillSemiplanar(area, 1); });
}

Status JpegEncFunc_Rgb565toImageYuv444_NEON(uint8_t* luma, uint8_t* cb, uint8_t* cr, const Image* image,
                                            int32_t left, int32_t top, int32_t right, int32_t bottom) {
    fillWhole565(luma, cb, cr, image, left, top, right, bottom, 0);
    return kOk;
}

Status JpegEncFunc_Rgb565toImageYuv422_NEON(uint8_t* luma, uint8_t* cb, uint8_t* cr, const Image* image,
                                            int32_t left, int32_t top, int32_t right, int32_t bottom) {
    fillWhole565(luma, cb, cr, image, left, top, right, bottom, 1);
    return kOk;
}

#undef KAV_FOR_AREAS
#undef KAV_CONVERTER

JpegEncInput* encoderInput(ImageFormat format) {
    if (format == kRgb565) return JpegEncFunc_fromImageRgb565;
    if (format == kRgb888 || format == kBgr888) return JpegEncFunc_fromImageRgb888;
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
    return nullptr;
}

}  // namespace KAV_ENGINE
