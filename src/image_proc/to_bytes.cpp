/*
 * Makes 8-bit planes in two ways: it splits a semiplanar YUV 4:2:0 picture into red, green and
 * blue, and it stretches a range of 32-bit integers or floats to 0 to 255. The split runs in
 * bands; for two rows that share their chroma, it finds the chroma offsets of a piece of columns
 * once and then adds them to the luma of both rows. The stretch takes its range from the caller if
 * that is not empty, and otherwise scans the source for its least and greatest sample before it
 * maps anything.
 */
#include "image_proc/to_bytes.h"

#include <algorithm>

#include "concurrent/bands.h"
#include "core/wide_vectors.h"
#include "image_proc/planes.h"

namespace KAV_ENGINE {

namespace {

// Must be a multiple of 8: pieces then start on a whole chroma pair, and just the last piece of a
// row can have columns outside the groups of eight.
constexpr int32_t kPiece = 512;  // columns at a time

// What chroma adds to the luma of each column of a piece, for red, green and blue.
using Offsets = int16_t[3][kPiece];

// Groups of eight columns round in Q6. The rest truncates, and has finer factors for green.
KAV_WIDE_VECTORS void findOffsets(Offsets& offsets, const uint8_t* __restrict pairs, int32_t count) {
    // Fills both columns of a pair. For an odd count the last pair writes one column past it,
    // which still fits because kPiece is even.
    const auto set = [&](int32_t pair, int32_t red, int32_t green, int32_t blue) {
        offsets[0][2 * pair] = offsets[0][2 * pair + 1] = static_cast<int16_t>(red);
        offsets[1][2 * pair] = offsets[1][2 * pair + 1] = static_cast<int16_t>(green);
        offsets[2][2 * pair] = offsets[2][2 * pair + 1] = static_cast<int16_t>(blue);
    };
    // The Q6 values stay between -14516 and 14299, so 16 bits hold them even after the 32 is
    // added.
    const auto rounded = [](int32_t q6) { return static_cast<int16_t>(q6 + 32) >> 6; };
    // In pairs, not columns: a count of 13 gives 4 grouped pairs, and the loop after them handles
    // pairs 4 to 6.
    const int32_t grouped = (count & ~7) / 2;
    for (int32_t i = 0; i < grouped; ++i) {
        const int32_t u = pairs[2 * i], v = pairs[2 * i + 1];
        set(i, rounded(89 * v - 11485), rounded(8669 - 22 * u - 45 * v), rounded(113 * u - 14516));
    }
    // Not interchangeable with the loop above: for u = v = 128 red gets -2 here but -1 there.
    for (int32_t i = grouped; 2 * i < count; ++i) {
        const int32_t u = pairs[2 * i], v = pairs[2 * i + 1];
        set(i, (89 * v - 11485) >> 6, -((((23396 * v + 11272 * u) >> 9) - 8669) >> 6),
            (113 * u - 14516) >> 6);
    }
}

KAV_WIDE_VECTORS void addOffsets(uint8_t* __restrict out, const uint8_t* __restrict luma,
                                 const int16_t* __restrict offsets, int32_t count) {
    // Offsets lie within -227 and 223, so the 16-bit sum cannot wrap before it is clamped.
    for (int32_t x = 0; x < count; ++x) {
        out[x] =
            static_cast<uint8_t>(std::clamp<int16_t>(static_cast<int16_t>(luma[x] + offsets[x]), 0, 255));
    }
}

// The band begins on an even row.
void splitBand(Image* const (&channels)[3], const Image* src, Band band) {
    Offsets offsets;
    uint8_t luma[kPiece];  // a copy, since a channel may be written over it
    for (int32_t top = band.begin; top < band.end; top += 2) {
        for (int32_t x = 0; x < src->width; x += kPiece) {
            const int32_t count = std::min(kPiece, src->width - x);
            // Chroma has half as many pairs as there are columns but two bytes in each, so column
            // x, which is even here, finds its pair at byte x.
            findOffsets(offsets, rowOf(src, top / 2, 1) + x, count);
            // The bound matters for an odd height, where the last chroma row serves a single luma
            // row.
            for (int32_t y = top; y < std::min(top + 2, band.end); ++y) {
                std::memcpy(luma, rowOf(src, y) + x, count);
                for (int32_t c = 0; c < 3; ++c)
                    addOffsets(rowOf(channels[c], y) + x, luma, offsets[c], count);
            }
        }
    }
}

template <class Sample>
struct Range {
    Sample low, high;
};

// From the first sample on, so a float that is not a number counts only there.
template <class Sample>
KAV_WIDE_VECTORS Range<Sample> rangeOf(const Image* src, const Image* area) {
    // Reads a sample before any check of the size, so the area must not be empty; toBytes returns
    // early for that. Bounds come from `area`, since the source may be larger.
    Sample low = samplesOf<Sample>(src, 0)[0], high = low;
    for (int32_t y = 0; y < area->height; ++y) {
        const Stored<Sample>* samples = samplesOf<Sample>(src, y);
        for (int32_t x = 0; x < area->width; ++x) {
            const Sample sample = samples[x];
            low = sample < low ? sample : low;
            high = sample > high ? sample : high;
        }
    }
    return {low, high};
}

// The result of `map` is cut to a byte without clamping, so it has to lie within 0 to 255 already.
template <class Sample, class Map>
KAV_WIDE_VECTORS void mapSamples(Image* dst, const Image* src, Map map) {
    for (int32_t y = 0; y < dst->height; ++y) {
        uint8_t* out = rowOf(dst, y);
        const Stored<Sample>* in = samplesOf<Sample>(src, y);
        for (int32_t x = 0, width = dst->width; x < width; ++x) out[x] = static_cast<uint8_t>(map(in[x]));
    }
}

void mapRange(Image* dst, const Image* src, Range<int32_t> range) {
    // Beyond this, the Q20 reciprocal has too few bits left.
    constexpr uint32_t kOne = 1 << 20, kWidestByReciprocal = 1 << 16;
    // Samples below the range count as its low end. The subtraction is unsigned because the
    // distance between two int32_t can need all 32 bits.
    const auto aboveLow = [low = range.low](int32_t sample) {
        return static_cast<uint32_t>(std::max(sample, low)) - static_cast<uint32_t>(low);
    };
    const uint32_t span = aboveLow(range.high);
    if (span > kWidestByReciprocal) {
        mapSamples<int32_t>(dst, src,
                            [=](int32_t sample) { return std::min(aboveLow(sample) * 256.0 / span, 255.0); });
        return;
    }
    // Twice the span is well beyond white, and its product is far from wrapping.
    const uint32_t reciprocal = span ? kOne / span : 0;
    // With a span of 255 the reciprocal is 4112, and a distance of 128 gives 526336 >> 12 = 128.
    // The top of a range can reach 256, hence the last minimum. A span of 0 makes everything 0.
    mapSamples<int32_t>(dst, src, [=](int32_t sample) {
        return std::min(std::min(aboveLow(sample), 2 * span) * reciprocal >> 12, 255u);
    });
}

void mapRange(Image* dst, const Image* src, Range<float> range) {
    constexpr double kNarrowest = 1e-9;
    float span = range.high - range.low;
    // Keeps flat images from dividing by 0 where the float can resolve the step. Near 1 it cannot,
    // so the scale becomes infinite; samples equal to `low` then give NaN, which ends as 0.
    if (span < kNarrowest) span = static_cast<float>(range.low + kNarrowest) - range.low;
    mapSamples<float>(dst, src, [low = range.low, scale = 255 / span](float sample) {
        const float level = (sample - low) * scale;
        return static_cast<int32_t>(std::min(255.0f, std::max(0.0f, level)));  // in this order, NaN gives 0
    });
}

template <class Sample>
Status toBytes(Image* dst, const Image* src, int32_t low, int32_t high) {
    // Float images pass the same kInt32 pixel check below, so both sample types must have that
    // size.
    static_assert(sizeof(Sample) == sizeof(int32_t));
    if (!dst || !src) return kInvalidArgument;
    // Comes before the other checks, so an empty destination succeeds whatever the source holds.
    if (isEmpty(*dst)) return kOk;
    if (!covers(src, dst) || !hasPixelsOf(src, kInt32) || !hasPixelsOf(dst, kUint8)) return kInvalidArgument;
    const Range<Sample> given = {static_cast<Sample>(low), static_cast<Sample>(high)};
    // Equal or reversed limits, such as 0 and 0, ask for the range of the part of the source that
    // `dst` covers.
    mapRange(dst, src, high > low ? given : rangeOf<Sample>(src, dst));
    return kOk;
}

}  // namespace

Status ImageProc_split2rgb888(ImageProc* proc, Image* red, Image* green, Image* blue, const Image* src) {
    // A null source passes on to the function below, which answers kInvalidArgument instead of
    // kUnsupported.
    if (src && src->format != kYuv420Semiplanar) return kUnsupported;
    return ImageProc_split2rgb888_yuv420semiplanar(proc, red, green, blue, src);
}

Status ImageProc_split2rgb888_yuv420semiplanar(ImageProc* proc, Image* red, Image* green, Image* blue,
                                               const Image* src) {
    if (!red || !green || !blue || !src) return kInvalidArgument;
    if (isEmpty(*src)) return kOk;
    if (!hasPixelsOf(src, kYuv420Semiplanar)) return kInvalidArgument;
    // All three channels are checked before the first write, so a bad one leaves the others
    // untouched.
    for (const Image* channel : {red, green, blue}) {
        if (!covers(channel, src) || !hasPixelsOf(channel, kUint8)) return kInvalidArgument;
    }
    return forBands(proc ? proc->executor : nullptr, src->height, [&](Band band) {
        splitBand({red, green, blue}, src, band);
        return kOk;
    });
}

Status ImageProc_ImageInt32_toUint8(ImageProc*, Image* dst, const Image* src, int32_t low, int32_t high) {
    return toBytes<int32_t>(dst, src, low, high);
}

// The limits are whole numbers here too, and become floats, which above 2^24 can round two
// neighbours to one value.
Status ImageProc_ImageFloat_toUint8(ImageProc*, Image* dst, const Image* src, int32_t low, int32_t high) {
    return toBytes<float>(dst, src, low, high);
}

}  // namespace KAV_ENGINE
