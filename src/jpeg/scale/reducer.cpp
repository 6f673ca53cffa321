#include "jpeg/scale/reducer.h"

#include <algorithm>
#include <cstring>

#include "core/env.h"
#include "jpeg/rgb565.h"
#include "jpeg/scale/reduce_job.h"

namespace KAV_ENGINE {

namespace {

// How each kind of pixel is read, and written from its sums.
template <int32_t bytes>
struct BytePixel {
    static constexpr int32_t kSourceBytes = bytes;
    static constexpr int32_t kBytes = bytes;
    static constexpr int32_t kChannels = bytes;

    static void load(const uint8_t* in, uint32_t values[bytes]) {
        for (int32_t i = 0; i < bytes; ++i) values[i] = in[i];
    }
    static void store(uint8_t* out, const uint32_t sums[bytes], const ReduceJob&) {
        for (int32_t i = 0; i < bytes; ++i) out[i] = static_cast<uint8_t>(sums[i] >> 24);
    }
};

struct Rgb565Pixel {
    static constexpr int32_t kSourceBytes = 2;
    static constexpr int32_t kBytes = 2;
    static constexpr int32_t kChannels = 3;

    static void load(const uint8_t* in, uint32_t values[3]) {
        uint16_t word;
        std::memcpy(&word, in, 2);
        values[0] = word >> 11;
        values[1] = word >> 5 & 63;
        values[2] = word & 31;
    }
    static void store(uint8_t* out, const uint32_t sums[3], const ReduceJob&) {
        const uint16_t word = static_cast<uint16_t>(sums[0] >> 24 << 11 | sums[1] >> 24 << 5 | sums[2] >> 24);
        std::memcpy(out, &word, 2);
    }
};

// From kRgb888 to kRgb565. Green, which loses fewer bits, gets half the noise.
struct DitheredPixel : BytePixel<3> {
    static constexpr int32_t kBytes = 2;

    static void store(uint8_t* out, const uint32_t sums[3], const ReduceJob& job) {
        const uint32_t noise = nextNoise(*job.ditherState) * job.ditherLevel * 1024;
        const auto channel = [&](int32_t i, uint32_t extra) {
            return std::min(((sums[i] >> 1) + extra) >> 23, 255u);
        };
        const uint16_t word = packRgb565(channel(0, noise), channel(1, noise >> 1), channel(2, noise));
        std::memcpy(out, &word, 2);
    }
};

// A turned grey run begins one row higher at some positions.
int32_t greyRunStart(const ReduceJob& job) {
    const int32_t left = job.rect[kLeft];
    const int32_t count = job.rect[kRight] - left;
    if (job.rotation == 1) return left + (count % 2 == 0 && (job.destination->height - 1 - left) % 2 == 0);
    if (job.rotation == 3) return left & ~1;
    return left;
}

template <class Pixel>
Status reducePacked(const ReduceJob& job) {
    const Turn turn(job.rotation, job.destination->width, job.destination->height);
    const ptrdiff_t step = turn.step(job.destination, Pixel::kBytes);
    const int32_t count = job.rect[kRight] - job.rect[kLeft];
    const int32_t start = Pixel::kBytes == 1 ? greyRunStart(job) : job.rect[kLeft];
    const Coverage columns(job.rect[kLeft], job.originX, job.sizeX, job.lastColumn);
    const auto fetch = [&](int32_t row, int32_t column, uint32_t* values) {
        Pixel::load(rowOf(job.source, row) + column * Pixel::kSourceBytes, values);
    };
    for (int32_t y = job.rect[kTop]; y < job.rect[kBottom]; ++y) {
        const Coverage rows(y, job.originY, job.sizeY, job.lastRow);
        sumUp<Pixel::kChannels>(job.sums, count, columns, rows, fetch);
        uint8_t* out = turn.pixel(job.destination, Pixel::kBytes, start, y);
        for (int32_t i = 0; i < count; ++i) {
            Pixel::store(out, job.sums + i * Pixel::kChannels, job);
            out += step;
        }
    }
    return kOk;
}

struct Member {
    Status (*reduce)(const ReduceJob&);
    int32_t channels;
};

template <class Pixel>
constexpr Member packedMember() {
    return {reducePacked<Pixel>, Pixel::kChannels};
}

Member memberFor(ImageFormat format, bool dithered) {
    if (format == kUint8) return packedMember<BytePixel<1>>();
    if (format == kRgb565) return packedMember<Rgb565Pixel>();
    if (format == kRgb888 && dithered) return packedMember<DitheredPixel>();
    if (format == kRgb888 || format == kBgr888) return packedMember<BytePixel<3>>();
    if (format >= kBgra8888 && format <= kArgb8888) return packedMember<BytePixel<4>>();
    if (format >= kYuv422Yuyv && format <= kYvu420Semiplanar) return {reduceYuv, 2};
    if (format >= kYuv444Yuv && format <= kYuv444Vuy) return packedMember<BytePixel<3>>();
    return {};
}

// A Q12 position in whole pixels.
int32_t ceilQ12(int64_t position) {
    return static_cast<int32_t>((position + 4095) >> 12);
}

// Q15 to Q12.
int32_t toQ12(int32_t value) {
    return static_cast<int32_t>((int64_t{value} + 4) >> 3);
}

}  // namespace

Status construct_ImageSizeReducer(ImageSizeReducer* reducer, Env* env) {
    *reducer = {};
    reducer->env = env;
    return kOk;
}

Status ImageSizeReducer_init(ImageSizeReducer* reducer, ImageFormat format, int32_t width,
                             int32_t minExtentMode) {
    if (format == reducer->format && width == reducer->capacity && minExtentMode == reducer->minExtentMode)
        return kOk;
    const Member member = memberFor(format, reducer->ditherLevel > 0);
    Heap2* heap = &reducer->env->heap;
    releaseArray(&reducer->accumulators, heap);
    reducer->capacity = 0;
    reducer->format = format;
    reducer->minExtentMode = minExtentMode;
    if (format == kNoFormat || width <= 0) return kOk;
    if (!member.reduce) return kUnsupported;
    reducer->reduceFunc = member.reduce;
    // Shared chroma takes runs of an even length.
    const int64_t words = int64_t{member.channels} * (width + 1) + 4;
    if (!allocateArray(&reducer->accumulators, heap, words)) return kOutOfMemory;
    reducer->capacity = width;
    return kOk;
}

Status destruct_ImageSizeReducer(ImageSizeReducer* reducer) {
    return ImageSizeReducer_init(reducer, kNoFormat, 0, 0);
}

Status ImageSizeReducer_reduce2(ImageSizeReducer* reducer, Image* destination, const Image* source,
                                const int32_t rect[4], int32_t scaleX, int32_t scaleY, int32_t offsetX,
                                int32_t offsetY, int32_t) {
    if (scaleX > 32768 || scaleY > 32768 || scaleX < 4 || scaleY < 4) return kInvalidArgument;
    const bool dithered = reducer->reduceFunc == reducePacked<DitheredPixel>;
    const ImageFormat written = dithered ? kRgb565 : reducer->format;
    if (source->format != reducer->format || destination->format != written) return kInvalidArgument;
    const int32_t rotation = reducer->rotation;
    if (rotation < 0 || rotation > 3 || source->width < 1 || source->height < 1) return kInvalidArgument;

    ReduceJob job = {
        .destination = destination,
        .source = source,
        .rect = {},
        .sizeX = toQ12(scaleX),
        .sizeY = toQ12(scaleY),
        .originX = toQ12(offsetX),
        .originY = toQ12(offsetY),
        .lastColumn = std::clamp(reducer->validWidth, 1, source->width) - 1,
        .lastRow = std::clamp(reducer->validHeight, 1, source->height) - 1,
        .rotation = rotation,
        .ditherLevel = reducer->ditherLevel,
        .ditherState = reducer->ditherState,
        .sums = reducer->accumulators,
    };
    int32_t width = destination->width;
    int32_t height = destination->height;
    if (isQuarterTurn(rotation)) std::swap(width, height);
    job.rect[kLeft] = std::max({rect[kLeft], 0, ceilQ12(job.originX)});
    job.rect[kTop] = std::max({rect[kTop], 0, ceilQ12(job.originY)});
    const int64_t endX = job.originX + int64_t{source->width} * job.sizeX;
    const int64_t endY = job.originY + int64_t{source->height} * job.sizeY;
    job.rect[kRight] = std::min({rect[kRight], width, ceilQ12(endX)});
    job.rect[kBottom] = std::min({rect[kBottom], height, ceilQ12(endY)});
    widenRect(job.rect, destination->width, destination->height, rotation, reducer->minExtentMode);
    const int64_t runWidth = int64_t{job.rect[kRight]} - job.rect[kLeft];
    if (reducer->capacity < runWidth) return kInvalidArgument;
    if (runWidth <= 0 || job.rect[kBottom] <= job.rect[kTop]) return kOk;
    return reducer->reduceFunc(job);
}

Status ImageSizeReducer_reduce(ImageSizeReducer* reducer, Image* destination, const Image* source,
                               const int32_t rect[4], int32_t scale, int32_t offsetX, int32_t offsetY,
                               int32_t reserved) {
    if (destination->format != reducer->format) return kInvalidArgument;
    return ImageSizeReducer_reduce2(reducer, destination, source, rect, scale, scale, offsetX, offsetY,
                                    reserved);
}

Status ImageSizeReducer_adjustDrawRect(int32_t rect[4], const Image* destination, int32_t rotation,
                                       int32_t minExtentMode) {
    widenRect(rect, destination->width, destination->height, rotation, minExtentMode);
    return kOk;
}

}  // namespace KAV_ENGINE
