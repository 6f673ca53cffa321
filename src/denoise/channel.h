// A channel of an image, eight samples at a time: all bytes of a plane, every second or every fourth.
#pragma once

#include "image/image.h"
#include "image_proc/lanes.h"

namespace KAV_ENGINE {

// a * b in Q15, rounded.
inline Shorts8 roundedProducts(Shorts8 a, Shorts8 b) {
    return reinterpret_cast<Shorts8>(
        roundedProducts(reinterpret_cast<Words8>(a), reinterpret_cast<Words8>(b)));
}

// Reads and writes `count` neighbouring samples of a row, 8 or 1. Of a single one, the rest is 0.
template <int kStride>
class Channel {
  public:
    // `offset` is the place of the channel in a group of kStride bytes.
    Channel(uint8_t* plane, int32_t pitch, int32_t offset = 0)
        : plane_(plane), pitch_(pitch), offset_(offset) {}

    uint8_t& at(int32_t x, int32_t y) const { return groupAt(x, y)[offset_]; }

    Shorts8 load(int32_t x, int32_t y, int32_t count) const {
        Words8 samples = {};
        if (count == 8 && kStride == 1) {
            Bytes16 bytes = {};
            std::memcpy(&bytes, groupAt(x, y), 8);
            samples = reinterpret_cast<Words8>(__builtin_shufflevector(bytes, Bytes16{}, 0, 16, 1, 16, 2, 16,
                                                                       3, 16, 4, 16, 5, 16, 6, 16, 7, 16));
        } else if (count == 8 && kStride == 2) {
            const Words8 pairs = loadPairs(x, y);
            samples = offset_ ? pairs >> 8 : pairs & 0xFF;
        } else {
            for (int32_t i = 0; i < count; ++i) samples[i] = at(x + i, y);
        }
        return reinterpret_cast<Shorts8>(samples);
    }

    // Of the values 0 to 255.
    void store(int32_t x, int32_t y, int32_t count, Shorts8 values) const {
        const auto samples = reinterpret_cast<Words8>(values);
        if (count == 8 && kStride == 1) {
            storeBytes(groupAt(x, y), samples);
        } else if (count == 8 && kStride == 2) {
            const Words8 before = loadPairs(x, y);
            const Words8 pairs = offset_ ? (before & 0xFF) | samples << 8 : (before & 0xFF00) | samples;
            std::memcpy(groupAt(x, y), &pairs, sizeof pairs);
        } else {
            for (int32_t i = 0; i < count; ++i) at(x + i, y) = static_cast<uint8_t>(samples[i]);
        }
    }

  private:
    uint8_t* groupAt(int32_t x, int32_t y) const {
        return plane_ + static_cast<ptrdiff_t>(y) * pitch_ + x * kStride;
    }
    Words8 loadPairs(int32_t x, int32_t y) const {
        return reinterpret_cast<Words8>(loadBytes(groupAt(x, y)));
    }

    uint8_t* plane_;
    ptrdiff_t pitch_;
    int32_t offset_;
};

// Calls filter(x, y, count) for a whole rectangle: in groups of eight, then one by one.
template <class Filter>
void filterRect(int32_t x0, int32_t y0, int32_t x1, int32_t y1, const Filter& filter) {
    for (int32_t y = y0; y < y1; ++y) {
        int32_t x = x0;
        for (; x1 - x >= 8; x += 8) filter(x, y, 8);
        for (; x < x1; ++x) filter(x, y, 1);
    }
}

}  // namespace KAV_ENGINE
