// What the conversions between pixel formats share: readers and writers of packed pixels, the places of YUV
// samples, and the part of two images that a conversion covers.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstring>

#include "core/numbers.h"
#include "image/image.h"

namespace KAV_ENGINE {

struct Rgb {
    int32_t r, g, b;
};
constexpr Rgb operator+(Rgb p, Rgb q) {
    return {p.r + q.r, p.g + q.g, p.b + q.b};
}

// The byte positions in a 4-byte pixel; a format outside the twelve orders is taken as kBgra8888.
struct RgbaOrder {
    explicit RgbaOrder(ImageFormat format) { ImageUint8888_getUint8888Index(&b, &g, &r, &a, format); }
    int32_t b = 0, g = 1, r = 2, a = 3;
};

// Readers give pixel x of a row.
template <int32_t kBytes>
struct PixelReader {
    int32_t r, g, b;  // byte positions
    Rgb operator()(const uint8_t* row, int32_t x) const {
        const uint8_t* pixel = row + ptrdiff_t{x} * kBytes;
        return {pixel[r], pixel[g], pixel[b]};
    }
};

constexpr PixelReader<3> kRedFirst = {0, 1, 2};

inline PixelReader<3> rgb888Reader(const Image* image) {
    return image->format == kBgr888 ? PixelReader<3>{2, 1, 0} : kRedFirst;
}

inline PixelReader<4> rgbaReader(const Image* image) {
    const RgbaOrder order(image->format);
    return {order.r, order.g, order.b};
}

struct Rgb565Reader {
    Rgb operator()(const uint8_t* row, int32_t x) const {
        uint16_t word;
        std::memcpy(&word, row + ptrdiff_t{x} * 2, sizeof word);
        return {(word >> 11) << 3, ((word >> 5) & 63) << 2, (word & 31) << 3};
    }
};

// Writers put a colour of 0 to 255 into pixel x of a row.
struct Rgb888Writer {
    static constexpr int32_t kBytes = 3;
    void operator()(uint8_t* row, int32_t x, Rgb colour) const {
        uint8_t* pixel = row + ptrdiff_t{x} * kBytes;
        pixel[0] = static_cast<uint8_t>(colour.r);
        pixel[1] = static_cast<uint8_t>(colour.g);
        pixel[2] = static_cast<uint8_t>(colour.b);
    }
};

struct Rgb565Writer {
    static constexpr int32_t kBytes = 2;
    void operator()(uint8_t* row, int32_t x, Rgb colour) const {
        const uint16_t word =
            static_cast<uint16_t>((colour.r >> 3) << 11 | (colour.g >> 2) << 5 | colour.b >> 3);
        std::memcpy(row + ptrdiff_t{x} * kBytes, &word, sizeof word);
    }
};

// Builds the pixel as one word: the same shifts for a whole row, which the compiler turns into vector code.
class RgbaWriter {
  public:
    static constexpr int32_t kBytes = 4;
    explicit RgbaWriter(ImageFormat format) {
        const RgbaOrder order(format);
        r_ = 8 * order.r;
        g_ = 8 * order.g;
        b_ = 8 * order.b;
        opaque_ = 255u << (8 * order.a);
    }
    void operator()(uint8_t* row, int32_t x, Rgb colour) const {
        const uint32_t word = static_cast<uint32_t>(colour.r) << r_ | static_cast<uint32_t>(colour.g) << g_ |
                              static_cast<uint32_t>(colour.b) << b_ | opaque_;
        std::memcpy(row + ptrdiff_t{x} * kBytes, &word, sizeof word);
    }

  private:
    int32_t r_, g_, b_;
    uint32_t opaque_;
};

// How the samples of two neighbouring pixels lie in a format: the bytes from one pair's luma and chroma to
// the next, and whether two rows share their chroma. kYuv422Yuyv stands for all interleaved orders.
struct PairLayout {
    int32_t lumaStep, chromaStep, rowShift;
};
constexpr PairLayout pairLayout(ImageFormat format) {
    const bool sharesRows =
        format == kYuv420Planar || format == kYuv420Semiplanar || format == kYvu420Semiplanar;
    if (format == kYuv422Yuyv) return {4, 4, 0};
    return {2, format == kYuv422Planar || format == kYuv420Planar ? 1 : 2, sharesRows};
}

// The samples of a row's first pair.
struct YuvRow {
    uint8_t *y0, *y1, *u, *v;
};

inline YuvRow interleavedRow(uint8_t* row, ImageFormat format) {
    return {row + channel(format, 'Y', 0), row + channel(format, 'Y', 1), row + channel(format, 'U'),
            row + channel(format, 'V')};
}

// For the planar and semi-planar formats, from an even column on. The image's own format is not asked.
template <ImageFormat kFormat>
YuvRow planarRow(const Image* image, int32_t x, int32_t y) {
    constexpr PairLayout layout = pairLayout(kFormat);
    uint8_t* luma = rowOf(image, y) + x;
    uint8_t* chroma = rowOf(image, y >> layout.rowShift, 1) + x / 2 * layout.chromaStep;
    if constexpr (layout.chromaStep == 1) {
        return {luma, luma + 1, chroma, rowOf(image, y >> layout.rowShift, 2) + x / 2};
    }
    constexpr bool vFirst = kFormat == kYvu422Semiplanar || kFormat == kYvu420Semiplanar;
    return {luma, luma + 1, chroma + vFirst, chroma + !vFirst};
}

struct Area {
    int32_t left, top, right, bottom;
};

// What both images hold of a rectangle, or of everything. All zeros when that is nothing.
inline Area commonArea(const Image* a, const Image* b, const int32_t* rect = nullptr) {
    Area area = {0, 0, std::min(a->width, b->width), std::min(a->height, b->height)};
    if (rect) {
        area = {std::max(rect[kLeft], 0), std::max(rect[kTop], 0), std::min(rect[kRight], area.right),
                std::min(rect[kBottom], area.bottom)};
    }
    return area.left < area.right && area.top < area.bottom ? area : Area{};
}

// Moves a rectangle to whole chroma samples; an edge on the destination's own border stays.
inline void alignToChroma(int32_t rect[4], const Image* destination, ImageFormat format) {
    rect[kLeft] &= ~1;
    if (rect[kRight] != destination->width) rect[kRight] &= ~1;
    if (pairLayout(format).rowShift == 0) return;
    rect[kTop] &= ~1;
    if (rect[kBottom] != destination->height) rect[kBottom] &= ~1;
}

}  // namespace KAV_ENGINE
