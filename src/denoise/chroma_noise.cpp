#include <algorithm>
#include <cstdlib>

#include "denoise/channel.h"
#include "denoise/noise_kernels.h"

namespace KAV_ENGINE {

namespace {

// An image as chroma samples, with the luma of the first pixel of each: one for two pixels of a row, in every
// row of the image or in every second.
template <int kChromaStride, int kLumaStride, int kYShift>
struct ChromaSamples {
    static constexpr int32_t kRowShift = kYShift;
    Channel<kChromaStride> u, v;
    Channel<kLumaStride> luma;
};

ChromaSamples<1, 2, 1> planarSamples(const Image* image) {
    return {{image->plane1, image->pitch1}, {image->plane2, image->pitch2}, {image->plane0, image->pitch0}};
}

ChromaSamples<2, 2, 1> semiplanarSamples(const Image* image) {
    return {
        {image->plane1, image->pitch1, 0}, {image->plane1, image->pitch1, 1}, {image->plane0, image->pitch0}};
}

ChromaSamples<4, 4, 0> interleavedSamples(const Image* image) {
    const auto channelOf = [=](char letter) {
        return Channel<4>(image->plane0, image->pitch0, channel(image->format, letter));
    };
    return {channelOf('U'), channelOf('V'), channelOf('Y')};
}

// 1 / n for the 5 to 12 samples of a mean, in Q15 and truncated.
Shorts8 reciprocalOf(Shorts8 extraSamples) {
    constexpr Words8 kReciprocals = {32768 / 5, 32768 / 6,  32768 / 7,  32768 / 8,
                                     32768 / 9, 32768 / 10, 32768 / 11, 32768 / 12};
    const Shorts8 bytePairs = extraSamples * 0x0202 + 0x0100;
    return reinterpret_cast<Shorts8>(
        lookUp(reinterpret_cast<Bytes16>(kReciprocals), reinterpret_cast<Bytes16>(bytePairs)));
}

// Makes each sample the mean of itself, its four neighbours, and those of the pattern's samples that resemble
// it.
template <class Samples>
void smooth(const Samples& samples, const NeighbourOffsets& pattern, int32_t strength, int32_t x0, int32_t y0,
            int32_t x1, int32_t y1) {
    constexpr int32_t kRowShift = Samples::kRowShift;
    const auto limit = static_cast<int16_t>(std::clamp(strength, 0, 256));
    const auto areClose = [=](Shorts8 a, Shorts8 b) { return (a - b < limit) & (b - a < limit); };

    filterRect(x0 >> 1, y0 >> kRowShift, x1 >> 1, y1 >> kRowShift, [&](int32_t x, int32_t y, int32_t count) {
        const Shorts8 u = samples.u.load(x, y, count), v = samples.v.load(x, y, count);
        const Shorts8 luma = samples.luma.load(x, y << kRowShift, count);
        Shorts8 sumU = u, sumV = v, similar = {};
        for (int32_t i = 1; i < 8; ++i) {
            const int32_t dx = pattern[i][0], dy = pattern[i][1];
            const int32_t farX = x + dx / 2, farY = y + dy / (1 << kRowShift);
            const Shorts8 farU = samples.u.load(farX, farY, count), farV = samples.v.load(farX, farY, count);
            const Shorts8 farLuma = samples.luma.load(farX, (y << kRowShift) + dy, count);
            const Shorts8 counts = areClose(farU, u) & areClose(farV, v) & areClose(farLuma, luma);
            sumU += farU & counts;
            sumV += farV & counts;
            similar -= counts;
        }
        const auto neighbours = [=](const auto& channel) {
            return channel.load(x - 1, y, count) + channel.load(x + 1, y, count) +
                   channel.load(x, y - 1, count) + channel.load(x, y + 1, count);
        };
        const Shorts8 reciprocal = reciprocalOf(similar);
        sumU += neighbours(samples.u);
        sumV += neighbours(samples.v);
        samples.u.store(x, y, count, roundedProducts(sumU, reciprocal));
        samples.v.store(x, y, count, roundedProducts(sumV, reciprocal));
    });
}

// The outermost samples: means of four along the edge and from inside.
template <class Channel>
void smoothRing(const Channel& channel, int32_t width, int32_t height) {
    const int32_t right = width - 1, bottom = height - 1;
    const auto soften = [&](int32_t x, int32_t y, int32_t sumOfThree) {
        uint8_t& sample = channel.at(x, y);
        sample = static_cast<uint8_t>((sample + sumOfThree + 2) >> 2);
    };
    for (int32_t x = 0; x < width; ++x) {
        const int32_t before = std::max(x - 1, 0), after = std::min(x + 1, right);
        soften(x, 0, channel.at(before, 0) + channel.at(after, 0) + channel.at(x, 1));
        soften(x, bottom, channel.at(before, bottom) + channel.at(after, bottom) + channel.at(x, bottom - 1));
    }
    for (int32_t y = 1; y < bottom; ++y) {
        soften(0, y, channel.at(0, y - 1) + channel.at(0, y + 1) + channel.at(1, y));
        soften(right, y, channel.at(right, y - 1) + channel.at(right, y + 1) + channel.at(right - 1, y));
    }
}

template <class Samples>
Status smoothFrame(const Samples& samples, const DenoiserChromaArgs* args) {
    constexpr int32_t kRow = 1 << Samples::kRowShift;
    const int32_t width = args->src->width & ~1, height = args->src->height & -kRow;
    const int32_t left = kChromaReach, right = width - kChromaReach;
    const int32_t *rect = args->rect, top = rect[kTop], bottom = rect[kBottom];
    const auto strip = [&](const NeighbourOffsets& pattern, int32_t x0, int32_t y0, int32_t x1, int32_t y1) {
        smooth(samples, pattern, args->strength, x0, y0, x1, y1);
    };
    strip(*args->topPattern, left, kRow, right, top);
    strip(*args->bottomPattern, left, bottom, right, height - kRow);
    strip(*args->leftPattern, 2, top, rect[kLeft], bottom);
    strip(*args->rightPattern, rect[kRight], top, width - 2, bottom);

    const auto corner = [&](const NeighbourOffsets& pattern, int32_t inwards, int32_t x0, int32_t y0,
                            int32_t x1, int32_t y1) {
        NeighbourOffsets turned;
        for (int32_t i = 0; i < 8; ++i) {
            turned[i][0] = inwards * std::abs(pattern[i][0]);
            turned[i][1] = pattern[i][1];
        }
        strip(turned, x0, y0, x1, y1);
    };
    corner(*args->topPattern, 1, 2, kRow, left, top);
    corner(*args->topPattern, -1, right, kRow, width - 2, top);
    corner(*args->bottomPattern, 1, 2, bottom, left, height - kRow);
    corner(*args->bottomPattern, -1, right, bottom, width - 2, height - kRow);

    smoothRing(samples.u, width / 2, height / kRow);
    smoothRing(samples.v, width / 2, height / kRow);
    return kOk;
}

template <class Samples>
Status smoothInside(const Samples& samples, const DenoiserChromaArgs* args, int32_t x0, int32_t y0,
                    int32_t x1, int32_t y1) {
    smooth(samples, *args->pattern, args->strength, x0, y0, x1, y1);
    return kOk;
}

}  // namespace

Status DenoiserYcc420P_process(const DenoiserChromaArgs* args, int32_t x0, int32_t y0, int32_t x1,
                               int32_t y1) {
    return smoothInside(planarSamples(args->src), args, x0, y0, x1, y1);
}

Status DenoiserYcc420P_processPadding(const DenoiserChromaArgs* args) {
    return smoothFrame(planarSamples(args->src), args);
}

Status DenoiserYcc420Sp_process(const DenoiserChromaArgs* args, int32_t x0, int32_t y0, int32_t x1,
                                int32_t y1) {
    return smoothInside(semiplanarSamples(args->src), args, x0, y0, x1, y1);
}

Status DenoiserYcc420Sp_processPadding(const DenoiserChromaArgs* args) {
    return smoothFrame(semiplanarSamples(args->src), args);
}

Status DenoiserYuv422I_process(const DenoiserChromaArgs* args, int32_t x0, int32_t y0, int32_t x1,
                               int32_t y1) {
    if (!alternatesLuma(args->src->format)) return kInvalidArgument;
    return smoothInside(interleavedSamples(args->src), args, x0, y0, x1, y1);
}

Status DenoiserYuv422I_processPadding(const DenoiserChromaArgs* args) {
    if (!alternatesLuma(args->src->format)) return kInvalidArgument;
    return smoothFrame(interleavedSamples(args->src), args);
}

}  // namespace KAV_ENGINE
