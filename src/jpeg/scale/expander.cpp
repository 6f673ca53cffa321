#include "jpeg/scale/expander.h"

#include <algorithm>
#include <cstring>

#include "jpeg/rgb565.h"
#include "jpeg/scale/expand_job.h"

namespace KAV_ENGINE {

namespace {

// How each kind of pixel is copied and blended. The neighbours come as upper left, upper right, lower left,
// lower right.
template <int32_t bytes>
struct BytePixel {
    static constexpr int32_t kSourceBytes = bytes;
    static constexpr int32_t kBytes = bytes;
    static constexpr bool kLastWeightIsRest = bytes == 1;

    static void copy(uint8_t* out, const uint8_t* in, const ExpandJob&) { std::memcpy(out, in, bytes); }
    static void blend(uint8_t* out, const uint8_t* const in[4], const Weights& weights, const ExpandJob&) {
        for (int32_t i = 0; i < bytes; ++i) {
            out[i] = static_cast<uint8_t>(weights.sum(in[0][i], in[1][i], in[2][i], in[3][i]) >> 22);
        }
    }
};

// Alpha is not blended.
template <int32_t alpha>
struct AlphaPixel : BytePixel<4> {
    static void blend(uint8_t* out, const uint8_t* const in[4], const Weights& weights,
                      const ExpandJob& job) {
        const uint8_t opacity = in[0][alpha];
        BytePixel<4>::blend(out, in, weights, job);
        out[alpha] = opacity;
    }
};

struct Rgb565Pixel : BytePixel<2> {
    static constexpr bool kLastWeightIsRest = false;

    static void blend(uint8_t* out, const uint8_t* const in[4], const Weights& weights, const ExpandJob&) {
        uint16_t pixels[4];
        for (int32_t i = 0; i < 4; ++i) std::memcpy(&pixels[i], in[i], 2);
        uint32_t blended = 0;
        for (const int32_t mask : {0xF800, 0x07E0, 0x001F}) {
            const int32_t shift = __builtin_ctz(mask);
            const auto field = [&](int32_t i) { return (pixels[i] & mask) >> shift; };
            blended |= weights.sum(field(0), field(1), field(2), field(3)) >> 22 << shift;
        }
        const uint16_t word = static_cast<uint16_t>(blended);
        std::memcpy(out, &word, 2);
    }
};

// From kRgb888 to kRgb565. Green, which loses fewer bits, gets half the noise.
struct DitheredPixel {
    static constexpr int32_t kSourceBytes = 3;
    static constexpr int32_t kBytes = 2;
    static constexpr bool kLastWeightIsRest = false;

    static void copy(uint8_t* out, const uint8_t* in, const ExpandJob& job) {
        const uint32_t noise = nextNoise(*job.ditherState) * job.ditherLevel << 9;
        store(out, in[0] + (noise >> 22), in[1] + (noise >> 23), in[2] + (noise >> 22));
    }
    static void blend(uint8_t* out, const uint8_t* const in[4], const Weights& weights,
                      const ExpandJob& job) {
        const uint32_t noise = nextNoise(*job.ditherState) * job.ditherLevel << 9;
        const auto channel = [&](int32_t i, uint32_t extra) {
            return (weights.sum(in[0][i], in[1][i], in[2][i], in[3][i]) + extra) >> 22;
        };
        store(out, channel(0, noise), channel(1, noise >> 1), channel(2, noise));
    }

  private:
    static void store(uint8_t* out, uint32_t r, uint32_t g, uint32_t b) {
        const uint16_t word = packRgb565(std::min(r, 255u), std::min(g, 255u), std::min(b, 255u));
        std::memcpy(out, &word, 2);
    }
};

template <class Pixel, bool bilinear>
Status expandPacked(const ExpandJob& job) {
    const Turn turn(job.rotation, job.destination->width, job.destination->height);
    const ptrdiff_t step = turn.step(job.destination, Pixel::kBytes);
    const int32_t startX = sourceStart(job.x0, job.rect[kLeft], job.scaleX);
    for (int32_t y = job.rect[kTop]; y < job.rect[kBottom]; ++y) {
        const int32_t startY = sourceStart(job.y0, y, job.scaleY);
        const int32_t fy = startY & 0x7FFF;
        const uint8_t* upper = rowOf(job.source, std::min(startY >> 15, job.lastRow));
        const uint8_t* lower = rowOf(job.source, std::min((startY >> 15) + 1, job.lastRow));
        uint8_t* out = turn.pixel(job.destination, Pixel::kBytes, job.rect[kLeft], y);
        SourceWalk walk(startX, job.scaleX);
        for (int32_t x = job.rect[kLeft]; x < job.rect[kRight]; ++x) {
            const SourcePoint point = walk.point();
            const int32_t left = std::min(point.index, job.lastColumn) * Pixel::kSourceBytes;
            if constexpr (bilinear) {
                const int32_t right = std::min(point.index + 1, job.lastColumn) * Pixel::kSourceBytes;
                const uint8_t* const neighbours[4] = {upper + left, upper + right, lower + left,
                                                      lower + right};
                const Weights weights(point.fraction, fy, Pixel::kLastWeightIsRest);
                Pixel::blend(out, neighbours, weights, job);
            } else {
                Pixel::copy(out, upper + left, job);
            }
            out += step;
            walk.next();
        }
    }
    return kOk;
}

using Member = Status(const ExpandJob&);

template <class Pixel>
Member* packedMember(bool bilinear) {
    return bilinear ? expandPacked<Pixel, true> : expandPacked<Pixel, false>;
}

Member* memberFor(ImageFormat format, bool bilinear, bool dithered) {
    if (format == kUint8) return packedMember<BytePixel<1>>(bilinear);
    if (format == kRgb565) return packedMember<Rgb565Pixel>(bilinear);
    if (format == kRgb888 && dithered) return packedMember<DitheredPixel>(bilinear);
    if (format == kRgb888 || format == kBgr888) return packedMember<BytePixel<3>>(bilinear);
    if (format >= kBgra8888 && format <= kRgba8888) return packedMember<AlphaPixel<3>>(bilinear);
    if (format >= kAbgr8888 && format <= kArgb8888) return packedMember<AlphaPixel<0>>(bilinear);
    if (format >= kYuv422Yuyv && format <= kYvu420Semiplanar)
        return bilinear ? expandYuv<true> : expandYuv<false>;
    if (format >= kYuv444Yuv && format <= kYuv444Vuy) return packedMember<BytePixel<3>>(bilinear);
    return nullptr;
}

}  // namespace

int32_t sourceStart(int64_t origin, int32_t pixel, int32_t scale) {
    const int64_t offset = int64_t{pixel} * 32768 - origin;
    return static_cast<int32_t>(std::clamp<int64_t>(offset * 32768 / scale, 0, INT32_MAX));
}

Status construct_ImageSizeExpander(ImageSizeExpander* expander, Env* env) {
    *expander = {};
    expander->env = env;
    return kOk;
}

Status destruct_ImageSizeExpander(ImageSizeExpander*) {
    return kOk;
}

Status ImageSizeExpander_init(ImageSizeExpander* expander, ImageFormat format, int32_t algorithm,
                              int32_t minExtentMode) {
    expander->format = format;
    expander->minExtentMode = minExtentMode;
    expander->expandFunc = memberFor(format, algorithm == 1, expander->ditherLevel > 0);
    return expander->expandFunc ? kOk : kUnsupported;
}

Status ImageSizeExpander_expand2(ImageSizeExpander* expander, Image* destination, const Image* source,
                                 const int32_t rect[4], int32_t scaleH, int32_t scaleV, int64_t x0,
                                 int64_t y0) {
    const int32_t rotation = expander->rotation;
    if (!expander->expandFunc || rotation < 0 || rotation > 3 || scaleH < 1 || scaleV < 1)
        return kInvalidArgument;
    if (source->width < 1 || source->height < 1) return kInvalidArgument;
    const bool dithered = expander->expandFunc == expandPacked<DitheredPixel, false> ||
                          expander->expandFunc == expandPacked<DitheredPixel, true>;
    const ImageFormat written = dithered ? kRgb565 : expander->format;
    if (source->format != expander->format || destination->format != written) return kInvalidArgument;

    int32_t limitX = destination->width;
    int32_t limitY = destination->height;
    if (isQuarterTurn(rotation)) {
        std::swap(limitX, limitY);
        std::swap(scaleH, scaleV);
    }
    ExpandJob job = {
        .destination = destination,
        .source = source,
        .rect = {},
        .scaleX = scaleH,
        .scaleY = scaleV,
        .lastColumn = std::clamp(expander->validWidth, 1, source->width) - 1,
        .lastRow = std::clamp(expander->validHeight, 1, source->height) - 1,
        .rotation = rotation,
        .ditherLevel = expander->ditherLevel,
        .ditherState = expander->ditherState,
        .x0 = x0,
        .y0 = y0,
    };
    const int64_t endX = ceilPixel(x0 + int64_t{scaleH} * source->width);
    const int64_t endY = ceilPixel(y0 + int64_t{scaleV} * source->height);
    const int64_t left = std::max<int64_t>({rect[kLeft], 0, x0 >> 15});
    const int64_t top = std::max<int64_t>({rect[kTop], 0, y0 >> 15});
    if (left >= limitX || top >= limitY) return kOk;
    job.rect[kLeft] = static_cast<int32_t>(left);
    job.rect[kTop] = static_cast<int32_t>(top);
    job.rect[kRight] =
        static_cast<int32_t>(std::max<int64_t>(std::min<int64_t>({rect[kRight], limitX, endX}), left));
    job.rect[kBottom] =
        static_cast<int32_t>(std::max<int64_t>(std::min<int64_t>({rect[kBottom], limitY, endY}), top));
    widenRect(job.rect, destination->width, destination->height, rotation, expander->minExtentMode);
    return expander->expandFunc(job);
}

Status ImageSizeExpander_expand(ImageSizeExpander* expander, Image* destination, const Image* source,
                                const int32_t rect[4], int32_t scale, int64_t x0, int64_t y0) {
    return ImageSizeExpander_expand2(expander, destination, source, rect, scale, scale, x0, y0);
}

Status ImageSizeExpander_calcSrcXBeg(int32_t* position, int64_t offset, int32_t scale) {
    *position = sourceStart(-offset, 0, scale);
    return kOk;
}

Status ImageSizeExpander_calcSrcYBeg(int32_t* position, int64_t offset, int32_t scale) {
    return ImageSizeExpander_calcSrcXBeg(position, offset, scale);
}

Status ImageSizeExpander_getUint8888Index(int32_t* b, int32_t* g, int32_t* r, int32_t* a,
                                          ImageFormat format) {
    return ImageUint8888_getUint8888Index(b, g, r, a, format);
}

Status ImageSizeExpander_adjustDrawRect(int32_t rect[4], int32_t width, int32_t height, int32_t rotation,
                                        int32_t minExtentMode) {
    widenRect(rect, width, height, rotation, minExtentMode);
    return kOk;
}

}  // namespace KAV_ENGINE
