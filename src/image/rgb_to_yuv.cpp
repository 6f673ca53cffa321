#include "image/pixel_access.h"
#include "image/pixel_convert.h"

namespace KAV_ENGINE {
namespace {

// Factors of 15 bits, cut off. They sum to 1 for luma and to 0 for chroma, so no result leaves a byte.
uint8_t lumaOf(Rgb p) {
    return static_cast<uint8_t>((9798 * p.r + 19235 * p.g + 3735 * p.b) >> 15);
}

// Of the sum of two pixels.
uint8_t uOfPair(Rgb sum) {
    return static_cast<uint8_t>(((-5538 * sum.r - 10846 * sum.g + 16384 * sum.b) >> 16) + 128);
}
uint8_t vOfPair(Rgb sum) {
    return static_cast<uint8_t>(((16384 * sum.r - 13730 * sum.g - 2654 * sum.b) >> 16) + 128);
}

// A last odd pixel is its own pair; an interleaved group has room for its luma twice.
template <ImageFormat kFormat, class Reader>
void encodeRow(const YuvRow& to, const uint8_t* from, int32_t left, int32_t width, Reader read,
               bool writesChroma) {
    constexpr PairLayout layout = pairLayout(kFormat);
    for (int32_t x = 0; x < width; x += 2) {
        const bool isPair = x + 1 < width;
        const Rgb first = read(from, left + x), second = isPair ? read(from, left + x + 1) : first;
        const ptrdiff_t luma = ptrdiff_t{x / 2} * layout.lumaStep;
        const ptrdiff_t chroma = ptrdiff_t{x / 2} * layout.chromaStep;
        to.y0[luma] = lumaOf(first);
        if (isPair || kFormat == kYuv422Yuyv) to.y1[luma] = lumaOf(second);
        if (writesChroma) {
            to.u[chroma] = uOfPair(first + second);
            to.v[chroma] = vOfPair(first + second);
        }
    }
}

// 4:2:0 takes its chroma from the even rows.
template <ImageFormat kFormat, class Reader>
Status encode(Image* destination, const Image* source, Reader read, const int32_t* rect = nullptr) {
    const Area area = commonArea(destination, source, rect);
    for (int32_t y = area.top; y < area.bottom; ++y) {
        encodeRow<kFormat>(planarRow<kFormat>(destination, area.left, y), rowOf(source, y), area.left,
                           area.right - area.left, read, pairLayout(kFormat).rowShift == 0 || y % 2 == 0);
    }
    return kOk;
}

template <ImageFormat kFormat>
Status encodeAligned(Image* destination, const Image* source, int32_t rect[4]) {
    alignToChroma(rect, destination, kFormat);
    return encode<kFormat>(destination, source, kRedFirst, rect);
}

// Writes the rectangle to the start of the destination's plane, its rows without gaps whatever the pitch. The
// last group of an odd width takes in the next column, where there is one, or repeats the group before.
template <class Reader>
Status encodeInterleaved(Image* destination, const Image* source, const int32_t* rect, Reader read,
                         bool repeatsLastGroup = false) {
    if (!Image_isYuv422Interleaved(destination->format)) return kUnsupported;
    const Area area = commonArea(source, source, rect);
    const int32_t width = std::min(area.right - area.left, destination->width);
    const int32_t height = std::min(area.bottom - area.top, destination->height);
    const int32_t groups = (width + 1) / 2;
    const bool hasNextColumn = width % 2 && area.left + width < source->width;
    for (int32_t row = 0; row < height; ++row) {
        uint8_t* const to = destination->plane0 + ptrdiff_t{row} * groups * 4;
        encodeRow<kYuv422Yuyv>(interleavedRow(to, destination->format), rowOf(source, area.top + row),
                               area.left, width + hasNextColumn, read, true);
        if (repeatsLastGroup && width % 2 && groups > 1) {
            std::memcpy(to + groups * 4 - 4, to + groups * 4 - 8, 4);
        }
    }
    return kOk;
}

template <class Reader>
void encode444Row(uint8_t* y, uint8_t* u, uint8_t* v, int32_t step, const uint8_t* from, int32_t width,
                  Reader read) {
    for (int32_t x = 0; x < width; ++x) {
        const Rgb pixel = read(from, x);
        y[ptrdiff_t{x} * step] = lumaOf(pixel);
        u[ptrdiff_t{x} * step] = uOfPair(pixel + pixel);
        v[ptrdiff_t{x} * step] = vOfPair(pixel + pixel);
    }
}

// Without gaps between rows, like encodeInterleaved.
template <class Reader>
Status encode444Interleaved(Image* destination, const Image* source, Reader read) {
    int32_t y, u, v;
    const Status status = ImageYuv444Interleaved_getYuvIndex(&y, &u, &v, destination->format);
    if (failed(status)) return status;
    const Area area = commonArea(destination, source);
    for (int32_t row = 0; row < area.bottom; ++row) {
        uint8_t* const to = destination->plane0 + ptrdiff_t{row} * area.right * 3;
        encode444Row(to + y, to + u, to + v, 3, rowOf(source, row), area.right, read);
    }
    return kOk;
}

template <class Reader>
Status encode444Planar(Image* destination, const Image* source, Reader read) {
    const Area area = commonArea(destination, source);
    for (int32_t row = 0; row < area.bottom; ++row) {
        encode444Row(rowOf(destination, row, 0), rowOf(destination, row, 1), rowOf(destination, row, 2), 1,
                     rowOf(source, row), area.right, read);
    }
    return kOk;
}

// One chroma sample and the luma of the 1, 2 or 4 pixels that share it. RGB888 becomes 4:2:0 with factors of
// 8 bits, rounded, and the chroma of the rounded mean of the block.
void encodeBlock(const YuvRow (&to)[2], const uint8_t* const (&from)[2], int32_t pair, int32_t chromaStep,
                 int32_t columns, int32_t rows) {
    Rgb sum = {};
    for (int32_t row = 0; row < rows; ++row) {
        for (int32_t column = 0; column < columns; ++column) {
            const Rgb p = kRedFirst(from[row], 2 * pair + column);
            to[row].y0[2 * pair + column] =
                static_cast<uint8_t>((77 * p.r + 150 * p.g + 29 * p.b + 128) >> 8);
            sum = sum + p;
        }
    }
    const int32_t shift = rows + columns - 2, half = (1 << shift) >> 1;
    const int32_t r = (sum.r + half) >> shift, g = (sum.g + half) >> shift, b = (sum.b + half) >> shift;
    to[0].u[pair * chromaStep] = toByte(((-43 * r - 85 * g + 128 * b + 128) >> 8) + 128);
    to[0].v[pair * chromaStep] = toByte(((128 * r - 107 * g - 21 * b + 128) >> 8) + 128);
}

template <ImageFormat kFormat>
Status encodeBlocks(Image* destination, const Image* source, const int32_t* rect = nullptr) {
    constexpr int32_t chromaStep = pairLayout(kFormat).chromaStep;
    const Area area = commonArea(destination, source, rect);
    const int32_t width = area.right - area.left;
    for (int32_t y = area.top; y < area.bottom; y += 2) {
        const int32_t below = std::min(y + 1, area.bottom - 1);
        const YuvRow to[] = {planarRow<kFormat>(destination, area.left, y),
                             planarRow<kFormat>(destination, area.left, below)};
        const uint8_t* const from[] = {rowOf(source, y) + ptrdiff_t{area.left} * 3,
                                       rowOf(source, below) + ptrdiff_t{area.left} * 3};
        const int32_t rows = below - y + 1;
        for (int32_t pair = 0; pair < width / 2; ++pair) encodeBlock(to, from, pair, chromaStep, 2, rows);
        if (width % 2) encodeBlock(to, from, width / 2, chromaStep, 1, rows);
    }
    return kOk;
}

template <ImageFormat kFormat>
Status encodeBlocksAligned(Image* destination, const Image* source, int32_t rect[4]) {
    alignToChroma(rect, destination, kFormat);
    return encodeBlocks<kFormat>(destination, source, rect);
}

}  // namespace

Status ImageRgb888_toYuv422Interleaved(Image* destination, const Image* source) {
    return encodeInterleaved(destination, source, nullptr, rgb888Reader(source));
}

Status ImageRgb888_toYuv422Interleaved_withRect(Image* destination, const Image* source,
                                                const int32_t* rect) {
    return encodeInterleaved(destination, source, rect, rgb888Reader(source));
}

Status ImageRgb888_toYuv422Planar(Image* destination, const Image* source) {
    return encode<kYuv422Planar>(destination, source, kRedFirst);
}

Status ImageRgb888_toYuv422Planar_withRect(Image* destination, const Image* source, int32_t rect[4]) {
    return encodeAligned<kYuv422Planar>(destination, source, rect);
}

Status ImageRgb888_toYuv422Semiplanar(Image* destination, const Image* source) {
    return encode<kYuv422Semiplanar>(destination, source, kRedFirst);
}

Status ImageRgb888_toYuv422Semiplanar_withRect(Image* destination, const Image* source, int32_t rect[4]) {
    return encodeAligned<kYuv422Semiplanar>(destination, source, rect);
}

Status ImageRgb888_toYvu422Semiplanar(Image* destination, const Image* source) {
    return encode<kYvu422Semiplanar>(destination, source, kRedFirst);
}

Status ImageRgb888_toYvu422Semiplanar_withRect(Image* destination, const Image* source, int32_t rect[4]) {
    return encodeAligned<kYvu422Semiplanar>(destination, source, rect);
}

Status ImageRgb888_toYuv420Planar(Image* destination, const Image* source) {
    return encodeBlocks<kYuv420Planar>(destination, source);
}

Status ImageRgb888_toYuv420Planar_withRect(Image* destination, const Image* source, int32_t rect[4]) {
    return encodeBlocksAligned<kYuv420Planar>(destination, source, rect);
}

Status ImageRgb888_toYuv420Semiplanar(Image* destination, const Image* source) {
    return encodeBlocks<kYuv420Semiplanar>(destination, source);
}

Status ImageRgb888_toYuv420Semiplanar_withRect(Image* destination, const Image* source, int32_t rect[4]) {
    return encodeBlocksAligned<kYuv420Semiplanar>(destination, source, rect);
}

Status ImageRgb888_toYvu420Semiplanar(Image* destination, const Image* source) {
    return encodeBlocks<kYvu420Semiplanar>(destination, source);
}

Status ImageRgb888_toYvu420Semiplanar_withRect(Image* destination, const Image* source, int32_t rect[4]) {
    return encodeBlocksAligned<kYvu420Semiplanar>(destination, source, rect);
}

Status ImageRgb888_toYuv444Interleaved(Image* destination, const Image* source) {
    return encode444Interleaved(destination, source, rgb888Reader(source));
}

Status ImageRgb888_toYuv444Planar(Image* destination, const Image* source) {
    return encode444Planar(destination, source, kRedFirst);
}

Status ImageUint8888_toYuv422Interleaved(Image* destination, const Image* source, const int32_t* rect) {
    return encodeInterleaved(destination, source, rect, rgbaReader(source));
}

Status ImageUint8888_toYuv422Planar(Image* destination, const Image* source) {
    return encode<kYuv422Planar>(destination, source, rgbaReader(source));
}

Status ImageUint8888_toYuv422Semiplanar(Image* destination, const Image* source) {
    return encode<kYuv422Semiplanar>(destination, source, rgbaReader(source));
}

Status ImageUint8888_toYvu422Semiplanar(Image* destination, const Image* source) {
    return encode<kYvu422Semiplanar>(destination, source, rgbaReader(source));
}

Status ImageUint8888_toYuv420Planar(Image* destination, const Image* source) {
    return encode<kYuv420Planar>(destination, source, rgbaReader(source));
}

Status ImageUint8888_toYuv420Semiplanar(Image* destination, const Image* source) {
    return encode<kYuv420Semiplanar>(destination, source, rgbaReader(source));
}

Status ImageUint8888_toYvu420Semiplanar(Image* destination, const Image* source) {
    return encode<kYvu420Semiplanar>(destination, source, rgbaReader(source));
}

Status ImageUint8888_toYuv444Interleaved(Image* destination, const Image* source) {
    return encode444Interleaved(destination, source, rgbaReader(source));
}

Status ImageUint8888_toYuv444Planar(Image* destination, const Image* source) {
    return encode444Planar(destination, source, rgbaReader(source));
}

Status ImageRgb565_toYuv422Interleaved(Image* destination, const Image* source, const int32_t* rect) {
    return encodeInterleaved(destination, source, rect, Rgb565Reader(), !rect);
}

}  // namespace KAV_ENGINE
