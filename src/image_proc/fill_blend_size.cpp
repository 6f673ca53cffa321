#include <algorithm>
#include <cstring>

#include "concurrent/bands.h"
#include "image/pixel_fill.h"
#include "image_proc/image_proc.h"
#include "image_proc/planes.h"

namespace KAV_ENGINE {

namespace {

template <class T>
Status fillRows(ImageProc* proc, const Image* image, T value) {
    return forBands(proc->executor, image->height, [&](Band band) {
        for (int32_t y = band.begin; y < band.end; ++y) {
            std::fill_n(samplesOf<T>(image, y), std::max(image->width, 0), value);
        }
        return kOk;
    });
}

// kUnsupported for formats of several planes and all that are not scalar.
Status fillScalar(ImageProc* proc, const Image* image, int32_t value) {
    switch (image->format) {
        case kUint8:
            return fillRows(proc, image, static_cast<uint8_t>(value));
        case kUint16:
            return fillRows(proc, image, static_cast<uint16_t>(value));
        case kInt32:
            return fillRows(proc, image, value);
        case kFloat:
            return fillRows(proc, image, static_cast<float>(value));
        default:
            return kUnsupported;
    }
}

// Luma 0 and neutral chroma: the state that canvases are reset to, so it is worth bands.
Status fillNeutral(ImageProc* proc, const Image* image) {
    Status status = fillRows<uint8_t>(proc, image, 0);
    const ImageFormatLayout& layout = formatLayout(image->format);
    for (int32_t p = 1; p < planeCount(layout); ++p) {
        Image chroma = planeView(image, p);
        chroma.width = (image->width + 1) / 2 * layout.planes[p].bytes;
        chroma.height = (image->height + 1) / 2;
        status |= fillRows<uint8_t>(proc, &chroma, 128);
    }
    return status;
}

// Weights are 0 to 128. kRounding is 64 to round, 0 to truncate.
template <int32_t kRounding>
void blendBytes(uint8_t* dst, const uint8_t* a, const uint8_t* b, const uint8_t* weights, int32_t count) {
#pragma GCC ivdep  // dst may be a or b, never shifted against them
    for (int32_t i = 0; i < count; ++i) {
        const auto w = static_cast<uint16_t>(weights[i]);
        dst[i] = static_cast<uint8_t>(static_cast<uint16_t>(a[i] * w + b[i] * (128 - w) + kRounding) >> 7);
    }
}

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
    blendBytes<64>(dst, a, b, weights, width);
    if (width % 2) blendBytes<64>(dst + width, a + width, b + width, weights + width - 1, 1);
}

// One side is that of the box, and the other follows from the shape.
Status scaleToBox(int32_t* outWidth, int32_t* outHeight, int32_t width, int32_t height, int32_t boxWidth,
                  int32_t boxHeight, bool covers) {
    if (!width || !height || !boxWidth || !boxHeight) return kFailure;
    const int64_t across = int64_t{width} * boxHeight, down = int64_t{height} * boxWidth;
    const bool takesHeight = covers ? across > down : across < down;
    *outWidth = takesHeight ? static_cast<int32_t>(across / height) : boxWidth;
    *outHeight = takesHeight ? boxHeight : static_cast<int32_t>(down / width);
    return kOk;
}

}  // namespace

Status ImageProc_clear(ImageProc* proc, Image* image, int32_t y, int32_t u, int32_t v) {
    const bool isPlanar = image->format == kYuv420Planar;
    if (isPlanar || isSemiplanar420(image->format)) {
        if (y == 0 && u == 128 && v == 128) return fillNeutral(proc, image);
        return isPlanar ? ImageYuv420Planar_clear(image, y, u, v)
                        : ImageYuv420Semiplanar_clear(image, y, u, v);
    }
    const Status status = fillScalar(proc, image, y);
    return status == kUnsupported ? kInvalidArgument : status;
}

Status ImageProc_clearY(ImageProc* proc, Image* image, int32_t value) {
    if (isSemiplanar420(image->format)) return ImageYuv420Semiplanar_clear(image, value, 128, 128);
    const Status status = fillScalar(proc, image, value);
    return status == kUnsupported ? kInvalidArgument : status;
}

Status ImageProc_ImageFloat_clearY(ImageProc* proc, Image* image, float value) {
    return fillRows(proc, image, value);
}

Status ImageProc_blend(ImageProc* proc, Image* dst, const Image* a, const Image* b, const Image* alpha) {
    ImageProcBlendArgs args = {proc, dst, a, b, alpha};
    if (!canBlend(args)) return kInvalidArgument;
    if (isSemiplanar420(dst->format)) return ImageProc_blendImageWrapper(&args);
    if (dst->format == kRgb888 || dst->format == kBgr888) return blendRows(args, blendRgb);
    if (dst->format == kUint8) return blendRows(args, blendBytes<0>);
    return kInvalidArgument;
}

Status ImageProc_blendImageWrapper(ImageProcBlendArgs* args) {
    const Image* dst = args->dst;
    if (!canBlend(*args)) return kInvalidArgument;
    if (dst->format == kRgb888) {
        if (args->alpha->width < 3 * int64_t{dst->width}) return kInvalidArgument;
        return blendRows(*args, [](uint8_t* out, const uint8_t* a, const uint8_t* b, const uint8_t* weights,
                                   int32_t width) { blendBytes<64>(out, a, b, weights, 3 * width); });
    }
    if (!isSemiplanar420(dst->format)) return kInvalidArgument;
    return forBands(args->proc->executor, dst->height, [&](Band band) {
        for (int32_t y = band.begin; y < band.end; ++y) {
            blendBytes<64>(rowOf(dst, y), rowOf(args->a, y), rowOf(args->b, y), rowOf(args->alpha, y),
                           dst->width);
            if (y % 2 == 0) blendChroma(*args, y);
        }
        return kOk;
    });
}

Status ImageProc_getSizeFit(int32_t* outWidth, int32_t* outHeight, int32_t width, int32_t height,
                            int32_t boxWidth, int32_t boxHeight) {
    return scaleToBox(outWidth, outHeight, width, height, boxWidth, boxHeight, false);
}

Status ImageProc_getSizeMax(int32_t* outWidth, int32_t* outHeight, int32_t width, int32_t height,
                            int32_t boxWidth, int32_t boxHeight) {
    return scaleToBox(outWidth, outHeight, width, height, boxWidth, boxHeight, true);
}

Status ImageProc_getSizeArea(int32_t* outWidth, int32_t* outHeight, int32_t width, int32_t height,
                             int32_t area) {
    if (!width || !height || !area) return kFailure;
    const auto scaled = [](int32_t side, int32_t scale) { return (int64_t{side} * scale + 32767) >> 15; };
    int32_t low = 0, high = 32 << 15;  // `high` reaches the area, or is the largest scale
    while (high - low > 1) {
        const int32_t middle = (low + high) / 2;
        (scaled(width, middle) * scaled(height, middle) >= area ? high : low) = middle;
    }
    *outWidth = static_cast<int32_t>(scaled(width, high));
    *outHeight = static_cast<int32_t>(scaled(height, high));
    return kOk;
}

void ImageProc_debugDumpImage() {}

}  // namespace KAV_ENGINE
