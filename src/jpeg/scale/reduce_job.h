// One call of the reducer, as its members get it, and the averaging that they share.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>

#include "jpeg/scale/common.h"

namespace KAV_ENGINE {

// Sizes and positions are Q12 destination pixels.
struct ReduceJob {
    Image* destination;
    const Image* source;
    int32_t rect[4];              // clipped, in the picture before it is turned
    int32_t sizeX, sizeY;         // of a source pixel, at most 4096
    int32_t originX, originY;     // of the source
    int32_t lastColumn, lastRow;  // of the source that may be read
    int32_t rotation;
    int32_t ditherLevel;
    uint32_t* ditherState;
    uint32_t* sums;
};

// The source pixels under a run of destination pixels, along one axis.
struct Coverage {
    int32_t first;    // the source pixel at the start of the run
    int32_t covered;  // how much of it lies in the run
    int32_t size;     // of every other source pixel
    int32_t last;     // repeated where the source ends

    Coverage(int32_t start, int32_t origin, int32_t size, int32_t last) : size(size), last(last) {
        const int32_t pixel = (start * 4096 - origin) / size;
        covered = size * (pixel + 1) + origin - start * 4096;
        first = std::min(pixel, last);
    }

    // Calls add(source pixel, weight) for what lies under `count` destination pixels; next() follows each of
    // them. The weights of a destination pixel sum up to 4096.
    template <class Add, class Next>
    void walk(int32_t count, Add add, Next next) const {
        int32_t pixel = first;
        int32_t part = covered;
        for (int32_t i = 0; i < count; ++i) {
            int32_t open = 4096;
            do {
                add(pixel, part);
                pixel = std::min(pixel + 1, last);
                open -= part;
                part = size;
            } while (size < open);
            if (open > 0) add(pixel, open);
            part = size - open;
            if (part == 0) {
                pixel = std::min(pixel + 1, last);
                part = size;
            }
            next();
        }
    }
};

// Sums up one destination row: 2^24 times the mean of each channel. fetch(source row, source column,
// channels) reads a pixel.
template <int32_t channels, class Fetch>
void sumUp(uint32_t* sums, int32_t count, const Coverage& columns, const Coverage& rows, Fetch fetch) {
    std::memset(sums, 0, sizeof(uint32_t) * channels * count);
    const auto addRow = [&](int32_t row, uint32_t rowWeight) {
        uint32_t* sum = sums;
        uint32_t pixel[channels] = {};
        const auto add = [&](int32_t column, uint32_t weight) {
            uint32_t values[channels];
            fetch(row, column, values);
            for (int32_t c = 0; c < channels; ++c) pixel[c] += values[c] * (rowWeight * weight);
        };
        const auto next = [&] {
            for (int32_t c = 0; c < channels; ++c) {
                *sum++ += pixel[c];
                pixel[c] = 0;
            }
        };
        columns.walk(count, add, next);
    };
    rows.walk(1, addRow, [] {});
}

// The member for the formats that share chroma between pixels.
Status reduceYuv(const ReduceJob& job);

}  // namespace KAV_ENGINE
