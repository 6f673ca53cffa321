// Between 4:2:0 semi-planar images and RGB, with full-range YCbCr in Q15. A chroma pair belongs to a block of
// 2 x 2 pixels: it serves all four, and is made from the top left one.
#include <algorithm>

#include "concurrent/bands.h"
#include "core/numbers.h"
#include "image_proc/image_proc.h"
#include "image_proc/planes.h"

namespace KAV_ENGINE {

namespace {

// Byte positions in an RGB pixel; alpha is -1 where there is none.
struct PixelOrder {
    int32_t bytes, red, green, blue, alpha;
};
// These are template arguments below, so the byte positions are constants inside the pixel loops.
constexpr PixelOrder kRgb = {3, 0, 1, 2, -1}, kBgr = {3, 2, 1, 0, -1};
constexpr PixelOrder kBgra = {4, 2, 1, 0, 3}, kRgba = {4, 0, 1, 2, 3}, kArgb = {4, 1, 2, 3, 0};

// Has to be even: a chunk then starts on a whole chroma pair, and column x of the luma lies at
// byte x of the chroma row.
constexpr int32_t kChunk = 256;  // columns at a time

// What chroma adds to the luma of each column.
struct ColourOffsets {
    int16_t red[kChunk], green[kChunk], blue[kChunk];

    // `u` is the position of U in a pair.
    void set(const uint8_t* __restrict pairs, int32_t count, int32_t u) {
        // With u = 0 the pair is U, V; with u = 1 it is V, U.
        const uint8_t *us = pairs + u, *vs = pairs + (1 - u);
        for (int32_t i = 0; i < count; ++i) {
            // The constants for red and blue combine the centre of 128 with half a unit for
            // rounding: 128 * 45941 - 16384 = 5864064. A neutral 128 leaves 16384, which shifts to
            // 0, so greys keep their luma. Red offsets run from -179 to 178 and blue ones from
            // -227 to 225.
            const int32_t r = (45941 * vs[2 * i] - 5864064) >> 15;
            const int32_t g = (4455168 - 23396 * vs[2 * i] - 11272 * us[2 * i]) >> 15;
            const int32_t b = (58065 * us[2 * i] - 7415936) >> 15;
            // Both columns of the block get the value. For an odd number of columns this fills one
            // entry more than is used, still inside the array because kChunk is even.
            red[2 * i] = red[2 * i + 1] = static_cast<int16_t>(r);
            green[2 * i] = green[2 * i + 1] = static_cast<int16_t>(g);
            blue[2 * i] = blue[2 * i + 1] = static_cast<int16_t>(b);
        }
    }
};

template <PixelOrder kOrder>
void decodeRow(uint8_t* __restrict out, const uint8_t* __restrict luma, const ColourOffsets& offsets,
               int32_t width) {
    const auto sum = [](uint8_t value, int16_t offset) {  // in 16 bits
        // Luma plus offset lies between -227 and 480, so 16 bits are enough, but it must be
        // clamped before it becomes a byte: 200 + 178 = 378 gives 255 instead of wrapping to 122.
        return static_cast<uint8_t>(std::clamp<int16_t>(static_cast<int16_t>(value + offset), 0, 255));
    };
    for (int32_t x = 0; x < width; ++x) {
        uint8_t* pixel = out + x * kOrder.bytes;
        pixel[kOrder.red] = sum(luma[x], offsets.red[x]);
        pixel[kOrder.green] = sum(luma[x], offsets.green[x]);
        pixel[kOrder.blue] = sum(luma[x], offsets.blue[x]);
        // Orders without alpha have to skip this at compile time, as their position of -1 would
        // point into the pixel before.
        if constexpr (kOrder.alpha >= 0) pixel[kOrder.alpha] = 255;
    }
}

template <PixelOrder kOrder>
Status decode(ImageProc* proc, Image* dst, const Image* src, int32_t u) {
    return forBands(proc->executor, dst->height, [&](Band band) {
        // Each band has its own offsets, so bands can run side by side.
        ColourOffsets offsets;
        // Relies on bands that begin on even rows: starting at row 3, rows 3 and 4 would both use
        // chroma row 1, though row 4 belongs to chroma row 2.
        for (int32_t y = band.begin; y < band.end; y += 2) {
            for (int32_t x = 0; x < dst->width; x += kChunk) {
                const int32_t count = std::min(kChunk, dst->width - x);
                // The offsets are computed once for each chunk and serve both rows of the block.
                // An odd count is rounded up so that the last column has its pair.
                offsets.set(rowOf(src, y / 2, 1) + x, (count + 1) / 2, u);
                // The inner limit covers an odd height, where the last chroma row serves a single
                // row.
                for (int32_t row = y; row < std::min(y + 2, band.end); ++row) {
                    decodeRow<kOrder>(rowOf(dst, row) + x * kOrder.bytes, rowOf(src, row) + x, offsets,
                                      count);
                }
            }
        }
        return kOk;
    });
}

template <PixelOrder kOrder>
void encodeLuma(uint8_t* __restrict luma, const uint8_t* __restrict pixels, int32_t width) {
    for (int32_t x = 0; x < width; ++x) {
        const uint8_t* pixel = pixels + x * kOrder.bytes;
        // The factors add up to 32768, so white gives exactly 255 and nothing has to be clamped.
        luma[x] = static_cast<uint8_t>(
            (9798 * pixel[kOrder.red] + 19235 * pixel[kOrder.green] + 3735 * pixel[kOrder.blue] + 16384) >>
            15);
    }
}

template <PixelOrder kOrder>
void encodeChroma(uint8_t* __restrict pairs, const uint8_t* __restrict pixels, int32_t count, int32_t u) {
    // The centre of 128 in Q15, plus half a unit for rounding.
    constexpr int32_t kNeutral = (128 << 15) + 16384;
    for (int32_t i = 0; i < count; ++i) {
        // Takes the left column of each block. With a width of 5 there are 3 pairs, and the last
        // reads column 4, still inside the row.
        const uint8_t* pixel = pixels + 2 * i * kOrder.bytes;
        const int32_t r = pixel[kOrder.red], g = pixel[kOrder.green], b = pixel[kOrder.blue];
        // In both lines the negative factors add up to 16384 and cancel the positive one, so greys
        // give exactly 128. Pure blue gives 256 in the first line, as pure red does in the second,
        // one more than a byte holds, hence toByte.
        pairs[2 * i + u] = toByte((16384 * b - 5538 * r - 10846 * g + kNeutral) >> 15);
        pairs[2 * i + 1 - u] = toByte((16384 * r - 13730 * g - 2654 * b + kNeutral) >> 15);
    }
}

template <PixelOrder kOrder>
Status encode(ImageProc* proc, Image* dst, const Image* src, int32_t u) {
    return forBands(proc->executor, dst->height, [&](Band band) {
        for (int32_t y = band.begin; y < band.end; ++y) {
            encodeLuma<kOrder>(rowOf(dst, y), rowOf(src, y), dst->width);
            // Chroma comes from the even rows only, so each chroma row has one writer and, unlike
            // in decode, a band may begin on any row.
            if (y % 2 == 0) {
                encodeChroma<kOrder>(rowOf(dst, y / 2, 1), rowOf(src, y), (dst->width + 1) / 2, u);
            }
        }
        return kOk;
    });
}

}  // namespace

Status ImageProc_cvtImageYuv420(ImageProc* proc, Image* dst, const Image* src) {
    switch (dst->format) {
        case kRgb888:
            return decode<kRgb>(proc, dst, src, 0);
        case kBgr888:
            return decode<kBgr>(proc, dst, src, 0);
        case kBgra8888:
            return decode<kBgra>(proc, dst, src, 0);
        case kRgba8888:
            return decode<kRgba>(proc, dst, src, 0);
        case kArgb8888:
            return decode<kArgb>(proc, dst, src, 0);
        default:
            return kUnsupported;
    }
}

// Differs from the function above in the order of the chroma bytes, and takes fewer destinations:
// kBgra8888 and kArgb8888 are unsupported here.
Status ImageProc_cvtImageYvu420(ImageProc* proc, Image* dst, const Image* src) {
    switch (dst->format) {
        case kRgb888:
            return decode<kRgb>(proc, dst, src, 1);
        case kBgr888:
            return decode<kBgr>(proc, dst, src, 1);
        case kRgba8888:
            return decode<kRgba>(proc, dst, src, 1);
        default:
            return kUnsupported;
    }
}

Status ImageProc_cvtImageRgb888(ImageProc* proc, Image* dst, const Image* src) {
    if (dst->format != kYuv420Semiplanar && dst->format != kYvu420Semiplanar) return kUnsupported;
    // An empty destination skips the check of the source, as there are no rows to read.
    if (!isEmpty(*dst) && !hasPixelsOf(src, kRgb888)) return kInvalidArgument;
    const int32_t u = dst->format == kYuv420Semiplanar ? 0 : 1;
    // A source that passed the check without being kRgb888 is read in the order of kBgr.
    return src->format == kRgb888 ? encode<kRgb>(proc, dst, src, u) : encode<kBgr>(proc, dst, src, u);
}

}  // namespace KAV_ENGINE
