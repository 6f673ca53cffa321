// Finds what bilinear samples of 8-bit planes are mixed from, for eight or sixteen pixels of a straight path
// at a time. Positions are Q15.
#pragma once

#include "image_proc/byte_window.h"

namespace KAV_ENGINE {

// An 8-bit plane or, for chroma, a plane of byte pairs with its size in pairs.
struct WarpSource {
    const uint8_t* plane;
    ptrdiff_t pitch;
    int32_t width, height;
};

// The two neighbours of each pixel in the row above and in the one below it, left in the low and right in the
// high byte, and the weights of the right and the lower ones in 1/128. For eight pixels (Words8) or sixteen.
template <class Words>
struct Neighbours {
    Words top, bottom, wx, wy;
};

[[gnu::always_inline]] inline Neighbours<Words16> joined(const Neighbours<Words8>& first,
                                                         const Neighbours<Words8>& second) {
    return {joined(first.top, second.top), joined(first.bottom, second.bottom), joined(first.wx, second.wx),
            joined(first.wy, second.wy)};
}

// All pixels with their neighbours lie inside the plane.
class NeighbourFinder {
  public:
    NeighbourFinder(const WarpSource& source, int32_t dx, int32_t dy)
        : plane_(source.plane),
          pitch_(source.pitch),
          dx_(dx),
          dy_(dy),
          lastWindow_(plane_ + (source.height - 1) * pitch_ + source.width - 16),
          columns_(dx) {
        const bool hasSmallSteps = dx >= 0 && dx < 2 * 32768 && dy > -4096 && dy < 4096;
        if (!hasSmallSteps) lastWindow_ = nullptr;
    }

    // Of the pixel at (x, y) and those behind it.
    [[gnu::always_inline]] Neighbours<Words8> findEight(int32_t x, int32_t y) const {
        const Pairs found = pairsOfEight(x, y);
        return {found.top, found.bottom, weights<Words8>(x, dx_), weights<Words8>(y, dy_)};
    }
    [[gnu::always_inline]] Neighbours<Words16> findSixteen(int32_t x, int32_t y) const {
        const Pairs first = pairsOfEight(x, y), second = pairsOfEight(advance(x, dx_, 8), advance(y, dy_, 8));
        return {joined(first.top, second.top), joined(first.bottom, second.bottom), weights<Words16>(x, dx_),
                weights<Words16>(y, dy_)};
    }

    // Of fewer than eight pixels.
    [[gnu::always_inline]] Neighbours<Words8> find(int32_t x, int32_t y, int32_t count) const {
        const Pairs found = pairsOfEach(plane_, pitch_, x, y, dx_, dy_, count);
        return {found.top, found.bottom, weights<Words8>(x, dx_), weights<Words8>(y, dy_)};
    }

  private:
    static constexpr int32_t kAhead = 64;  // bytes to what the next block of a canvas will read

    struct Pairs {
        Words8 top, bottom;
    };

    template <class Words>
    [[gnu::always_inline]] static Words weights(int32_t start, int32_t step) {
        return (kLaneNumbers<Words> * static_cast<uint16_t>(step) + static_cast<uint16_t>(start)) >> 8 & 127;
    }

    // With small steps the pixels lie in windows of sixteen bytes, in the row of the first one or in the next
    // one on the way.
    [[gnu::always_inline]] Pairs pairsOfEight(int32_t x, int32_t y) const {
        const int32_t fraction = y & 32767;
        const bool changesRow = fraction + 7 * static_cast<uint32_t>(dy_) > 32767;
        const uint8_t* top = plane_ + (y >> 15) * pitch_ + (x >> 15);
        const ptrdiff_t onward = dy_ > 0 ? pitch_ : -pitch_;
        if (top + pitch_ + (changesRow && dy_ > 0 ? pitch_ : 0) > lastWindow_) {
            return pairsOfEach(plane_, pitch_, x, y, dx_, dy_, 8);
        }
        __builtin_prefetch(top + kAhead);
        const Bytes16 indices = columns_.pairIndices(x);
        const auto pairsIn = [&](const uint8_t* window) {
            return reinterpret_cast<Words8>(lookUp(loadBytes(window), indices));
        };
        Pairs found = {pairsIn(top), pairsIn(top + pitch_)};
        if (changesRow) {
            const Words8 rows =
                kLaneNumbers<Words8> * static_cast<uint16_t>(dy_) + static_cast<uint16_t>(fraction);
            const Words8 isOnward = rows > 32767;
            found.top = isOnward ? pairsIn(top + onward) : found.top;
            found.bottom = isOnward ? pairsIn(top + pitch_ + onward) : found.bottom;
        }
        return found;
    }

    // Not inline, and without the object: the common case needs the registers.
    [[gnu::noinline]] static Pairs pairsOfEach(const uint8_t* plane, ptrdiff_t pitch, int32_t x, int32_t y,
                                               int32_t dx, int32_t dy, int32_t count) {
        uint16_t top[8] = {}, bottom[8] = {};
        for (int32_t i = 0; i < count; ++i, x = advance(x, dx), y = advance(y, dy)) {
            const uint8_t* pixel = plane + (y >> 15) * pitch + (x >> 15);
            std::memcpy(&top[i], pixel, 2);
            std::memcpy(&bottom[i], pixel + pitch, 2);
        }
        return {loadWords(top), loadWords(bottom)};
    }

    const uint8_t* plane_;
    ptrdiff_t pitch_;
    int32_t dx_, dy_;
    // Where the plane's last sixteen bytes begin; null when the steps are too large.
    const uint8_t* lastWindow_;
    WindowColumns columns_;
};

// Finds pairs of a chroma plane for pixels of a straight path.
class PairFinder {
  public:
    // `reach` is how many bytes further on than the pairs themselves is read.
    PairFinder(const WarpSource& source, int32_t dx, int32_t dy, ptrdiff_t reach = 0)
        : plane_(source.plane),
          pitch_(source.pitch),
          dy_(dy),
          lastWindow_(plane_ + (source.height - 1) * pitch_ + 2 * source.width - 16 - reach),
          holdsEight_(dx <= 32768),
          columns_(dx) {
        if (dx < 0 || dx >= 2 * 32768) lastWindow_ = nullptr;
    }

    const uint8_t* at(int32_t x, int32_t y) const { return plane_ + (y >> 15) * pitch_ + 2 * (x >> 15); }

    // How many of the next `left` pairs to take together, because the sixteen bytes from at(x, y) on hold
    // them: 8, 4 or 1.
    int32_t pairsInWindow(int32_t x, int32_t y, int32_t left) const {
        const auto keepsRow = [&](int32_t count) { return y >> 15 == advance(y, dy_, count - 1) >> 15; };
        if (left < 4 || at(x, y) > lastWindow_) return 1;
        if (left >= 8 && holdsEight_ && keepsRow(8)) return 8;
        return keepsRow(4) ? 4 : 1;
    }
    // Where these bytes hold them.
    Bytes16 indices(int32_t x) const {
        return reinterpret_cast<Bytes16>(reinterpret_cast<Words8>(columns_.pairIndices(x)) * 2 - 0x0100);
    }

  private:
    const uint8_t* plane_;
    ptrdiff_t pitch_;
    int32_t dy_;
    const uint8_t* lastWindow_;  // null when the steps are too large
    bool holdsEight_;
    WindowColumns columns_;
};

// Copies 8, 4 or 1 pairs out of a window.
[[gnu::always_inline]] inline void copyPairs(uint8_t* to, const uint8_t* window, Bytes16 indices,
                                             int32_t count) {
    if (count == 1) {
        std::memcpy(to, window, 2);
        return;
    }
    const Bytes16 pairs = lookUp(loadBytes(window), indices);
    std::memcpy(to, &pairs, count == 8 ? 16 : 8);
}

// ((128 - wy) * above + wy * below + 8192) >> 14, without leaving 16 bits.
template <class Words>
[[gnu::always_inline]] inline Words mixNeighbours(const Neighbours<Words>& at) {
    using Signed = decltype(at.top < at.top);
    const Words above = (at.top & 255) * (128 - at.wx) + (at.top >> 8) * at.wx;
    const Words below = (at.bottom & 255) * (128 - at.wx) + (at.bottom >> 8) * at.wx;
    const Words step = below - above;  // may be negative
    const auto wholeStep = reinterpret_cast<Words>(reinterpret_cast<Signed>(step) >> 7);
    return (above + wholeStep * at.wy + ((step & 127) * at.wy >> 7) + 64) >> 7;
}

}  // namespace KAV_ENGINE
