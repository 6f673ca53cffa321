/*
 * Converts luma-chroma images to RGB pixels of 3 or 4 bytes. The 4:2:0 and 4:2:2 entry points fix
 * a format and a writer at compile time and go through decode, which clips to the common area,
 * finds the samples of each row and hands them to decodeRow. There one chroma sample is turned
 * into colour terms once and added to the lumas of two pixels. The 4:4:4 path stands apart: it has
 * chroma for each pixel and also scales to the destination's size, so it runs its own loop over
 * the same arithmetic.
 */
#include <algorithm>

#include "image/pixel_access.h"
#include "image/pixel_convert.h"

namespace KAV_ENGINE {
namespace {

// What a chroma sample adds to the luma of its pixels. The 4:2:0 formats round, with factors of 7 bits; the
// others cut off, with factors of 15 bits.
template <bool kIs420>
inline Rgb chromaTerms(int32_t u, int32_t v) {
    // Chroma is stored around 128, so a grey pixel has u = v = 128 and all its terms come out as
    // 0.
    u -= 128;
    v -= 128;
    // Adding 64, half of 128, rounds to nearest: v = 138 gives red (1790 + 64) >> 7 = 14, where
    // the bare shift would give 13.
    if constexpr (kIs420) return {(179 * v + 64) >> 7, (-44 * u - 91 * v + 64) >> 7, (227 * u + 64) >> 7};
    // A right shift rounds down, so v = 127 gives red -45941 >> 15 = -2. Green is negated after
    // its shift and so rounds up: v = 129 gives -(23396 >> 15) = 0, while negating first would
    // give -1. Moving the sign changes output values.
    return {(45941 * v) >> 15, -((11272 * u + 23396 * v) >> 15), (58065 * u) >> 15};
}

// A sum can leave the range of a byte, as luma 250 with a red term of 14 gives 264, so each goes
// through toByte. The terms are left as they are and can serve the second pixel of a pair.
inline Rgb withLuma(Rgb terms, int32_t luma) {
    return {toByte(luma + terms.r), toByte(luma + terms.g), toByte(luma + terms.b)};
}

// Walks the row by pairs: y0 holds the left lumas, y1 the right ones, and both advance by lumaStep
// per pair, so one loop serves planar and interleaved rows. The output must not overlap the
// source, as __restrict promises the compiler.
template <ImageFormat kFormat, class Writer>
void decodeRow(uint8_t* __restrict to, const YuvRow& from, int32_t width, Writer write) {
    constexpr PairLayout layout = pairLayout(kFormat);
    // Chroma rows at half height mark a 4:2:0 format, which selects the rounding arithmetic.
    constexpr bool is420 = layout.rowShift == 1;
    const uint8_t *y0 = from.y0, *y1 = from.y1, *u = from.u, *v = from.v;
    const int32_t pairs = width / 2;
    for (int32_t pair = 0; pair < pairs; ++pair) {
        const Rgb terms = chromaTerms<is420>(u[pair * layout.chromaStep], v[pair * layout.chromaStep]);
        write(to, 2 * pair, withLuma(terms, y0[pair * layout.lumaStep]));
        write(to, 2 * pair + 1, withLuma(terms, y1[pair * layout.lumaStep]));
    }
    // An odd width leaves a left pixel without its partner. Width 5 makes 2 pairs, and pixel 4
    // takes chroma sample 2 and a luma from y0, so the chroma row must hold (width + 1) / 2
    // samples.
    if (width % 2) {
        const Rgb terms = chromaTerms<is420>(u[pairs * layout.chromaStep], v[pairs * layout.chromaStep]);
        write(to, width - 1, withLuma(terms, y0[pairs * layout.lumaStep]));
    }
}

// Pixels of 3 bytes defeat the vectoriser beside this arithmetic: they take a detour over pixels of 4.
template <ImageFormat kFormat>
void decodeRow(uint8_t* __restrict to, YuvRow from, int32_t width, Rgb888Writer) {
    constexpr PairLayout layout = pairLayout(kFormat);
    // Must stay even: each strip has to begin on a whole pair, or the chroma of all later strips
    // would be shifted by a pixel.
    constexpr int32_t kStrip = 256;
    const RgbaWriter rgba(kRgba8888);
    uint8_t strip[kStrip * 4];
    // A width of 600 is done in strips of 256, 256 and 88 pixels.
    for (int32_t left = 0; left < width; left += kStrip, to += kStrip * 3) {
        const int32_t count = std::min(kStrip, width - left);
        // The writer's type selects the general overload here, so this does not call itself.
        decodeRow<kFormat>(strip, from, count, rgba);
        for (int32_t x = 0; x < count; ++x) {
            // Drops the fourth byte of each pixel. The first three must already be in the order
            // Rgb888Writer would give them.
            for (int32_t i = 0; i < 3; ++i) to[3 * x + i] = strip[4 * x + i];
        }
        // The steps are per pair, so a strip of 256 pixels moves each pointer by 128 steps. `from`
        // is a copy, which leaves the caller's pointers alone.
        from.y0 += kStrip / 2 * layout.lumaStep;
        from.y1 += kStrip / 2 * layout.lumaStep;
        from.u += kStrip / 2 * layout.chromaStep;
        from.v += kStrip / 2 * layout.chromaStep;
    }
}

// Source and destination share coordinates: pixel (x, y) is decoded to (x, y), and a rectangle
// limits the area without moving it. An area without rows writes nothing and still returns kOk.
template <ImageFormat kFormat, class Writer>
Status decode(Image* destination, const Image* source, Writer write, const int32_t* rect = nullptr) {
    const Area area = commonArea(destination, source, rect);
    for (int32_t y = area.top; y < area.bottom; ++y) {
        YuvRow from;
        // kYuv422Yuyv stands for the interleaved formats as a group, and the actual byte order
        // comes from source->format. This branch ignores area.left, which suits its callers
        // because they pass no rectangle.
        if constexpr (kFormat == kYuv422Yuyv) {
            from = interleavedRow(rowOf(source, y), source->format);
        } else {
            from = planarRow<kFormat>(source, area.left, y);
        }
        uint8_t* const to = rowOf(destination, y) + ptrdiff_t{area.left} * Writer::kBytes;
        decodeRow<kFormat>(to, from, area.right - area.left, write);
    }
    return kOk;
}

// The format is checked first because the writer is built from it.
template <ImageFormat kFormat>
Status decodeToRgba(Image* destination, const Image* source) {
    if (!Image_isUint8888(destination->format)) return kUnsupported;
    return decode<kFormat>(destination, source, RgbaWriter(destination->format));
}

// decodeRow begins with a whole pair, so the rectangle has to be brought into line with the chroma
// grid before decoding. It is handed over as writable, so callers should not count on getting
// theirs back unchanged.
template <ImageFormat kFormat, class Writer>
Status decodeAligned(Image* destination, const Image* source, int32_t rect[4], Writer write) {
    alignToChroma(rect, destination, kFormat);
    return decode<kFormat>(destination, source, write, rect);
}

}  // namespace

Status ImageYuv422Interleaved_toRgb888(Image* destination, const Image* source) {
    if (!Image_isYuv422Interleaved(source->format)) return kUnsupported;
    return decode<kYuv422Yuyv>(destination, source, Rgb888Writer());
}

Status ImageYuv422Interleaved_toUint8888(Image* destination, const Image* source) {
    if (!Image_isYuv422Interleaved(source->format)) return kUnsupported;
    return decodeToRgba<kYuv422Yuyv>(destination, source);
}

Status ImageYuv422Semiplanar_toRgb888(Image* destination, const Image* source) {
    return decode<kYuv422Semiplanar>(destination, source, Rgb888Writer());
}

Status ImageYuv422Semiplanar_toUint8888(Image* destination, const Image* source) {
    return decodeToRgba<kYuv422Semiplanar>(destination, source);
}

Status ImageYuv420Semiplanar_toRgb888(Image* destination, const Image* source) {
    return decode<kYuv420Semiplanar>(destination, source, Rgb888Writer());
}

Status ImageYuv420Semiplanar_toRgb888_withRect(Image* destination, const Image* source, int32_t rect[4]) {
    return decodeAligned<kYuv420Semiplanar>(destination, source, rect, Rgb888Writer());
}

Status ImageYuv420Semiplanar_toUint8888(Image* destination, const Image* source) {
    return decodeToRgba<kYuv420Semiplanar>(destination, source);
}

Status ImageYuv420Semiplanar_toUint8888_withRect(Image* destination, const Image* source, int32_t rect[4]) {
    if (!Image_isUint8888(destination->format)) return kUnsupported;
    return decodeAligned<kYuv420Semiplanar>(destination, source, rect, RgbaWriter(destination->format));
}

Status ImageYuv420Planar_toRgb888(Image* destination, const Image* source) {
    return decode<kYuv420Planar>(destination, source, Rgb888Writer());
}

Status ImageYuv420Planar_toRgb888_withRect(Image* destination, const Image* source, int32_t rect[4]) {
    return decodeAligned<kYuv420Planar>(destination, source, rect, Rgb888Writer());
}

Status ImageYuv420Planar_toUint8888(Image* destination, const Image* source) {
    return decodeToRgba<kYuv420Planar>(destination, source);
}

// A null rectangle stands for the whole source.
Status ImageYuv444Interleaved_toRgb888(Image* destination, const Image* source) {
    return ImageYuv444Interleaved_toRgb888_withRect(destination, source, nullptr);
}

// The source is stretched over the destination's size, and the rectangle is a window of that picture which
// starts at the destination's first pixel.
Status ImageYuv444Interleaved_toRgb888_withRect(Image* destination, const Image* source,
                                                const int32_t* rect) {
    int32_t luma, u, v;
    const Status status = ImageYuv444Interleaved_getYuvIndex(&luma, &u, &v, source->format);
    if (failed(status)) return status;
    const int32_t whole[] = {0, 0, source->width, source->height};
    if (!rect) rect = whole;
    // A destination size of 0 borrows the rectangle's extent to pass the check below, but no pixel
    // is then written, since the loop bounds still use the real size. The differences are taken in
    // 64 bits and cannot overflow.
    const int64_t width = destination->width ? destination->width : int64_t{rect[kRight]} - rect[kLeft];
    const int64_t height = destination->height ? destination->height : int64_t{rect[kBottom]} - rect[kTop];
    if (width < 1 || height < 1) return kFailure;
    if (source->width < 1 || source->height < 1) return kInvalidArgument;

    // Stops at the rectangle, the stretched picture or the destination's edge, whichever comes
    // first. With a destination 100 wide and a rectangle from 30 to 200, that is min(200, 100,
    // 130) = 100, so columns 30 to 99 land in 0 to 69.
    const int64_t right = std::min({int64_t{rect[kRight]}, width, int64_t{rect[kLeft]} + destination->width});
    const int64_t bottom =
        std::min({int64_t{rect[kBottom]}, height, int64_t{rect[kTop]} + destination->height});
    // A negative top or left skips that many destination rows or columns: with left = -10, x = 0
    // is written to column 10.
    for (int64_t y = std::max(rect[kTop], 0); y < bottom; ++y) {
        const uint8_t* from = rowOf(source, static_cast<int32_t>(source->height * y / height));
        uint8_t* to = rowOf(destination, static_cast<int32_t>(y - rect[kTop]));
        for (int64_t x = std::max(rect[kLeft], 0); x < right; ++x) {
            // The division has to come before the factor 3, to give a whole pixel. For a source 50
            // wide stretched to 100, x = 7 gives 350 / 100 = 3 and byte 9; multiplying first would
            // give byte 10, inside the pixel.
            const uint8_t* pixel = from + source->width * x / width * 3;
            const Rgb terms = chromaTerms<false>(pixel[u], pixel[v]);
            Rgb888Writer()(to, static_cast<int32_t>(x - rect[kLeft]), withLuma(terms, pixel[luma]));
        }
    }
    return kOk;
}

}  // namespace KAV_ENGINE
