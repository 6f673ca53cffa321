// Reduction by 2, 4 or 8: every result is the rounded mean of a box of source samples.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "core/engine.h"
#include "core/wide_vectors.h"

namespace KAV_ENGINE {

// A plane of interleaved 8-bit channels; the size counts pixels, or pairs for chroma.
struct BoxSource {
    const uint8_t* plane;
    ptrdiff_t pitch;
    int32_t width, height;
};

// Writes `count` pixels of row `y` of the reduced plane. Boxes that reach beyond the source repeat its last
// column or row.
template <int kFactor, int kChannels>
KAV_WIDE_VECTORS void boxRow(uint8_t* __restrict out, int32_t count, const BoxSource& source, int32_t y) {
    constexpr int32_t kShift = kFactor == 2 ? 2 : kFactor == 4 ? 4 : 6;
    constexpr int32_t kHalf = 1 << (kShift - 1);
    constexpr int32_t kChunk = 64;  // results at a time
    static_assert(kFactor == 2 || kFactor == 4 || kFactor == 8);

    const uint8_t* rows[kFactor];
    for (int32_t r = 0; r < kFactor; ++r) {
        rows[r] = source.plane + std::min(y * kFactor + r, source.height - 1) * source.pitch;
    }
    const int32_t whole = std::min(count, source.width / kFactor);
    for (int32_t begin = 0; begin < whole; begin += kChunk) {
        const int32_t n = std::min(kChunk, whole - begin) * kChannels;
        const ptrdiff_t first = static_cast<ptrdiff_t>(begin) * kFactor * kChannels;
        // Down the columns first. Of one channel, two neighbours are added at once: as the bytes of a word.
        constexpr int32_t kLeft = kChannels == 1 ? kFactor / 2 : kFactor;  // sums for each result
        uint16_t sums[kChunk * kLeft * kChannels];
        for (int32_t i = 0; i < n * kLeft; ++i) {
            uint16_t sum = 0;
            for (int32_t r = 0; r < kFactor; ++r) {
                if constexpr (kChannels == 1) {
                    uint16_t pair;
                    std::memcpy(&pair, rows[r] + first + 2 * i, sizeof pair);
                    sum = static_cast<uint16_t>(sum + (pair & 255) + (pair >> 8));
                } else {
                    sum = static_cast<uint16_t>(sum + rows[r][first + i]);
                }
            }
            sums[i] = sum;
        }
        for (int32_t i = 0; i < n / kChannels; ++i) {
            for (int32_t c = 0; c < kChannels; ++c) {
                const uint16_t* box = sums + i * kLeft * kChannels + c;
                uint16_t sum = kHalf;
                for (int32_t k = 0; k < kLeft; ++k) sum = static_cast<uint16_t>(sum + box[k * kChannels]);
                out[(begin + i) * kChannels + c] = static_cast<uint8_t>(sum >> kShift);
            }
        }
    }
    for (int32_t x = whole; x < count; ++x) {
        for (int32_t c = 0; c < kChannels; ++c) {
            int32_t sum = kHalf;
            for (int32_t i = x * kFactor; i < (x + 1) * kFactor; ++i) {
                const int32_t column = std::min(i, source.width - 1);
                for (int32_t r = 0; r < kFactor; ++r) sum += rows[r][column * kChannels + c];
            }
            out[x * kChannels + c] = static_cast<uint8_t>(sum >> kShift);
        }
    }
}

}  // namespace KAV_ENGINE
