#include "image_proc/box_mean.h"

#include <algorithm>

#include "concurrent/bands.h"
#include "core/heap.h"
#include "core/numbers.h"

namespace KAV_ENGINE {

namespace {

// Q15, truncated: a large window can darken a flat area by one. A window of one sample is still exact with
// the largest factor of 16 bits.
int16_t weightOf(int32_t radius) {
    return static_cast<int16_t>(std::min(32768 / (2 * radius + 1), 32767));
}

int32_t channelsOf(const Image* image) {
    return image->format == kUint88 ? 2 : 1;
}

template <int kChannels>
void meanOfRow(uint8_t* __restrict out, const uint8_t* __restrict in, int32_t width, int32_t radius) {
    const int32_t weight = weightOf(radius);
    for (int32_t c = 0; c < kChannels; ++c) {
        const auto sample = [&](int32_t x) -> int32_t {
            return in[std::clamp(x, 0, width - 1) * kChannels + c];
        };
        int32_t sum = 0;
        for (int32_t x = -radius - 1; x < radius; ++x) sum += sample(x);
        for (int32_t x = 0; x < width; ++x) {
            sum += sample(x + radius) - sample(x - radius - 1);
            out[x * kChannels + c] = static_cast<uint8_t>((sum * weight + 16384) >> 15);
        }
    }
}

void slideDown(uint16_t* __restrict sums, const uint8_t* __restrict entering,
               const uint8_t* __restrict leaving, int32_t count) {
    for (int32_t i = 0; i < count; ++i) sums[i] = static_cast<uint16_t>(sums[i] + entering[i] - leaving[i]);
}

void writeMeans(uint8_t* __restrict out, const uint16_t* __restrict sums, int32_t count, int16_t weight) {
    for (int32_t i = 0; i < count; ++i) {
        out[i] = static_cast<uint8_t>(roundedProduct(static_cast<int16_t>(sums[i]), weight));
    }
}

}  // namespace

Status boxMeanOfRows(Pel* pel, Image* dst, const Image* src, int32_t radius) {
    const auto meanOf = channelsOf(src) == 2 ? meanOfRow<2> : meanOfRow<1>;
    return forItems(pel, src->height, [&](int32_t y) {
        meanOf(rowOf(dst, y), rowOf(src, y), src->width, radius);
        return kOk;
    });
}

Status boxMeanOfColumns(Pel* pel, Image* dst, const Image* src, uint16_t* sums, int32_t radius) {
    constexpr int32_t kStripes = 8, kStripeAlignment = 16;
    const Bands stripes = {src->width * channelsOf(src), kStripes, kStripeAlignment};
    return forBands(pel, stripes, [&](Band stripe) {
        const int32_t count = stripe.end - stripe.begin;
        uint16_t* stripeSums = sums + stripe.begin;
        const auto row = [&](int32_t y) {
            return rowOf(src, std::clamp(y, 0, src->height - 1)) + stripe.begin;
        };
        std::fill_n(stripeSums, count, uint16_t{0});
        for (int32_t y = -radius - 1; y < radius; ++y) {
            const uint8_t* in = row(y);
            for (int32_t i = 0; i < count; ++i) stripeSums[i] = static_cast<uint16_t>(stripeSums[i] + in[i]);
        }
        for (int32_t y = 0; y < src->height; ++y) {
            slideDown(stripeSums, row(y + radius), row(y - radius - 1), count);
            writeMeans(rowOf(dst, y) + stripe.begin, stripeSums, count, weightOf(radius));
        }
        return kOk;
    });
}

Status boxMean(Pel* pel, Heap2* heap, Image* dst, const Image* src, int32_t radius) {
    ScopedImage rowMeans(heap);
    HeapBlock<uint16_t> sums(heap, int64_t{src->width} * channelsOf(src));
    const Status status = rowMeans.init(src->format, src->width, src->height);
    if (status != kOk) return status;
    if (!sums) return kOutOfMemory;
    boxMeanOfRows(pel, rowMeans, src, radius);
    return boxMeanOfColumns(pel, dst, rowMeans, sums.get(), radius);
}

}  // namespace KAV_ENGINE
