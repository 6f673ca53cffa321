#include "image/luma_shrink.h"

#include "image/bayer.h"
#include "image/pixel_access.h"
#include "image/shrink_frame.h"

namespace KAV_ENGINE {
namespace {

// Samples give the luma of pixel x of a row.
template <int32_t kBytes>
struct ByteOf {
    int32_t position;
    int32_t operator()(const uint8_t* row, int32_t x) const { return row[ptrdiff_t{x} * kBytes + position]; }
};

struct GreenOf565 {
    int32_t operator()(const uint8_t* row, int32_t x) const { return Rgb565Reader()(row, x).g; }
};

struct LumaOfGroup {
    int32_t y0, y1;
    int32_t operator()(const uint8_t* row, int32_t x) const {
        return row[ptrdiff_t{x / 2} * 4 + (x % 2 ? y1 : y0)];
    }
};

// The mean of the pixels at offsets 0 and 2 of a block, both ways.
template <int32_t kFactor, class Sample>
void meanOfFour(uint8_t* __restrict to, int32_t width, const uint8_t* upper, const uint8_t* lower,
                int32_t left, Sample luma) {
    for (int32_t x = 0; x < width; ++x) {
        const int32_t a = left + kFactor * x, b = a + 2;
        to[x] =
            static_cast<uint8_t>((luma(upper, a) + luma(upper, b) + luma(lower, a) + luma(lower, b)) >> 2);
    }
}

// The destination is ready; `left` and `top` are the first pixel.
template <class Sample>
Status shrinkLuma(Image* destination, const Image* source, int32_t left, int32_t top, int32_t factor,
                  Sample luma) {
    const int32_t width = destination->width;
    for (int32_t y = 0; y < destination->height; ++y) {
        uint8_t* __restrict to = rowOf(destination, y);
        const int32_t first = top + y * factor;
        const uint8_t* row = rowOf(source, first);
        if (factor == 1) {
            for (int32_t x = 0; x < width; ++x) to[x] = static_cast<uint8_t>(luma(row, left + x));
        } else if (factor == 2) {
            const uint8_t* next = rowOf(source, first + 1);
            for (int32_t x = 0; x < width; ++x) {
                to[x] = static_cast<uint8_t>((luma(row, left + 2 * x) + luma(next, left + 2 * x + 1)) >> 1);
            }
        } else if (factor == 3) {
            meanOfFour<3>(to, width, row, rowOf(source, first + 2), left, luma);
        } else if (factor == 4) {
            meanOfFour<4>(to, width, row, rowOf(source, first + 2), left, luma);
        } else {
            for (int32_t x = 0; x < width; ++x) to[x] = static_cast<uint8_t>(luma(row, left + factor * x));
        }
    }
    return kOk;
}

template <class Sample>
Status shrink(Image* destination, const Image* source, const int32_t rect[4], int32_t factor, Sample luma) {
    const Status status = initShrunk(destination, source, rect, factor);
    return failed(status) ? status : shrinkLuma(destination, source, rect[kLeft], rect[kTop], factor, luma);
}

using Shrink = Status(Image*, const Image*, const int32_t[4], int32_t);

constexpr struct {
    ImageFormat first, last;
    Shrink* shrink;
} kFamilies[] = {
    {kRgb565, kRgb565, ImageRgb565_toYUint8Shrink},
    {kRgb888, kRgb888, ImageRgb888_toYUint8Shrink},
    {kBgra8888, kArgb8888, ImageUint8888_toYUint8Shrink},
    {kYuv422Yuyv, kYuv422Uvyy, ImageYuv422Interleaved_toYUint8Shrink},
    {kYuv422Planar, kYvu420Semiplanar, ImageYuvPlanarSemiplanar_toYUint8Shrink},
    {kYuv444Yuv, kYuv444Vuy, ImageYuv444Interleaved_toYUint8Shrink},
    {kYuv444Planar, kYuv444Planar, ImageYuvPlanarSemiplanar_toYUint8Shrink},
    {kBayer8Rggb, kBayer8Rggb + 3, ImageBayer8_toYUint8Shrink},
    {kBayer10UnpackedRggb, kBayer10UnpackedRggb + 3, ImageBayer10Unpacked_toYUint8Shrink},
    {kBayer10M8L2PackedRggb, kBayer10M8L2PackedRggb + 3, ImageBayer10M8L2Packed_toYUint8Shrink},
    {kBayer12UnpackedRggb, kBayer12UnpackedRggb + 3, ImageBayer12Unpacked_toYUint8Shrink},
    {kBayer16Rggb, kBayer16Rggb + 3, ImageBayer16_toYUint8Shrink},
    {kUint8, kUint8, ImageUint8_toYUint8Shrink},
};

}  // namespace

Status Image_toYUint8Shrink(Image* destination, const Image* source, const int32_t rect[4], int32_t factor) {
    if (factor < 1) return kInvalidArgument;
    for (const auto& family : kFamilies) {
        if (family.first <= source->format && source->format <= family.last) {
            return family.shrink(destination, source, rect, factor);
        }
    }
    return kUnsupported;
}

Status ImageUint8_toYUint8Shrink(Image* destination, const Image* source, const int32_t rect[4],
                                 int32_t factor) {
    return shrink(destination, source, rect, factor, ByteOf<1>{0});
}

Status ImageYuvPlanarSemiplanar_toYUint8Shrink(Image* destination, const Image* source, const int32_t rect[4],
                                               int32_t factor) {
    return shrink(destination, source, rect, factor, ByteOf<1>{0});
}

Status ImageRgb565_toYUint8Shrink(Image* destination, const Image* source, const int32_t rect[4],
                                  int32_t factor) {
    return shrink(destination, source, rect, factor, GreenOf565());
}

Status ImageRgb888_toYUint8Shrink(Image* destination, const Image* source, const int32_t rect[4],
                                  int32_t factor) {
    return shrink(destination, source, rect, factor, ByteOf<3>{1});
}

Status ImageUint8888_toYUint8Shrink(Image* destination, const Image* source, const int32_t rect[4],
                                    int32_t factor) {
    if (!source) return kInvalidArgument;
    return shrink(destination, source, rect, factor, ByteOf<4>{RgbaOrder(source->format).g});
}

// A wrong format is found when the destination is initialised already, here and in the next.
Status ImageYuv422Interleaved_toYUint8Shrink(Image* destination, const Image* source, const int32_t rect[4],
                                             int32_t factor) {
    const Status status = initShrunk(destination, source, rect, factor);
    if (failed(status)) return status;
    if (!Image_isYuv422Interleaved(source->format)) return kInvalidArgument;
    const LumaOfGroup luma = {channel(source->format, 'Y', 0), channel(source->format, 'Y', 1)};
    return shrinkLuma(destination, source, rect[kLeft] & ~1, rect[kTop], factor, luma);
}

Status ImageYuv444Interleaved_toYUint8Shrink(Image* destination, const Image* source, const int32_t rect[4],
                                             int32_t factor) {
    const Status status = initShrunk(destination, source, rect, factor);
    if (failed(status)) return status;
    if (!Image_isYuv444Interleaved(source->format)) return kInvalidArgument;
    return shrinkLuma(destination, source, rect[kLeft], rect[kTop], factor,
                      ByteOf<3>{channel(source->format, 'Y')});
}

}  // namespace KAV_ENGINE
