// Mixing two images under an image of weights.
#include "concurrent/bands.h"
#include "core/wide_vectors.h"
#include "image_proc/image_proc.h"
#include "image_proc/planes.h"

namespace KAV_ENGINE {

namespace {

// Weights are 0 to 128. kRounding is 64 to round, 0 to truncate.
template <int32_t kRounding>
void blendBytes(uint8_t* dst, const uint8_t* a, const uint8_t* b, const uint8_t* weights, int32_t count) {
    // dst may be a or b, never shifted against them.
    KAV_INDEPENDENT_STEPS
    for (int32_t i = 0; i < count; ++i) {
        // The largest sum is 255 * 128 + 64 = 32704, so 16 bits hold it and the cast loses
        // nothing. With a = 200, b = 100 and w = 33 the products add up to 16100, which gives 125
        // truncated and 126 with the 64 added.
        const auto w = static_cast<uint16_t>(weights[i]);
        dst[i] = static_cast<uint8_t>(static_cast<uint16_t>(a[i] * w + b[i] * (128 - w) + kRounding) >> 7);
    }
}

// One weight serves the three bytes of a pixel, so their order does not matter and kRgb888 and
// kBgr888 share this. Truncates like blendBytes<0>.
void blendRgb(uint8_t* dst, const uint8_t* a, const uint8_t* b, const uint8_t* weights, int32_t width) {
    for (int32_t x = 0; x < width; ++x) {
        const int32_t w = weights[x];
        for (int32_t i = 3 * x; i < 3 * x + 3; ++i) {
            dst[i] = static_cast<uint8_t>((a[i] * w + b[i] * (128 - w)) >> 7);
        }
    }
}

// Both images have the destination's pixels, and a weight stands wherever one is read.
bool canBlend(const ImageProcBlendArgs& args) {
    const Image* dst = args.dst;
    return args.a->format == dst->format && args.b->format == dst->format && covers(args.a, dst) &&
           covers(args.b, dst) && covers(args.alpha, dst);
}

// Calls blend(dst, a, b, weights, width) for every row.
template <class Blend>
Status blendRows(const ImageProcBlendArgs& args, const Blend& blend) {
    // A row is made from the same row of the inputs alone, so no band needs a result of another.
    return forBands(args.proc->executor, args.dst->height, [&](Band band) {
        for (int32_t y = band.begin; y < band.end; ++y) {
            blend(rowOf(args.dst, y), rowOf(args.a, y), rowOf(args.b, y), rowOf(args.alpha, y),
                  args.dst->width);
        }
        return kOk;
    });
}

// Each chroma byte takes the weight above it in the even row.
void blendChroma(const ImageProcBlendArgs& args, int32_t y) {
    const int32_t width = args.dst->width;
    uint8_t* dst = rowOf(args.dst, y / 2, 1);
    const uint8_t *a = rowOf(args.a, y / 2, 1), *b = rowOf(args.b, y / 2, 1), *weights = rowOf(args.alpha, y);
    // Weights are taken byte for byte, so the two halves of a pair use those of neighbouring
    // columns.
    blendBytes<64>(dst, a, b, weights, width);
    // An odd width leaves half a pair over: 5 columns have 3 pairs, or 6 bytes, and the last byte
    // reuses the weight of column 4 because there is no column 5.
    if (width % 2) blendBytes<64>(dst + width, a + width, b + width, weights + width - 1, 1);
}

}  // namespace

Status ImageProc_blend(ImageProc* proc, Image* dst, const Image* a, const Image* b, const Image* alpha) {
    ImageProcBlendArgs args = {proc, dst, a, b, alpha};
    if (!canBlend(args)) return kInvalidArgument;
    // Semi-planar images are rounded there, while the formats below are truncated. kRgb888 stays
    // here with one weight for each pixel; the wrapper, called directly, wants three.
    if (isSemiplanar420(dst->format)) return ImageProc_blendImageWrapper(&args);
    if (dst->format == kRgb888 || dst->format == kBgr888) return blendRows(args, blendRgb);
    if (dst->format == kUint8) return blendRows(args, blendBytes<0>);
    return kInvalidArgument;
}

Status ImageProc_blendImageWrapper(ImageProcBlendArgs* args) {
    const Image* dst = args->dst;
    if (!canBlend(*args)) return kInvalidArgument;
    if (dst->format == kRgb888) {
        // Each byte of a pixel has a weight of its own here, so 100 pixels need 300 bytes of
        // weights in a row. Counting in 64 bits keeps large widths from overflowing.
        const int64_t weightsInRow = int64_t{args->alpha->width} * pixelBytes(args->alpha->format);
        if (weightsInRow < 3 * int64_t{dst->width}) return kInvalidArgument;
        return blendRows(*args, [](uint8_t* out, const uint8_t* a, const uint8_t* b, const uint8_t* weights,
                                   int32_t width) { blendBytes<64>(out, a, b, weights, 3 * width); });
    }
    if (!isSemiplanar420(dst->format)) return kInvalidArgument;
    return forBands(args->proc->executor, dst->height, [&](Band band) {
        for (int32_t y = band.begin; y < band.end; ++y) {
            blendBytes<64>(rowOf(dst, y), rowOf(args->a, y), rowOf(args->b, y), rowOf(args->alpha, y),
                           dst->width);
            // Only even rows write chroma, so each chroma row is written once wherever the bands
            // are cut. A height of 5 fills chroma rows 0, 1 and 2.
            if (y % 2 == 0) blendChroma(*args, y);
        }
        return kOk;
    });
}

}  // namespace KAV_ENGINE
