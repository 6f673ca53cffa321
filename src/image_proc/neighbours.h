// Finds what bilinear samples of 8-bit planes are mixed from, for eight pixels of a straight path at a time.
// Positions are Q15.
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
// high byte, and the weights of the right and the lower ones in 1/128.
struct Neighbours {
    Words8 top, bottom, wx, wy;
};

// All pixels with their neighbours lie inside the plane.
class NeighbourFinder {
  public:
    NeighbourFinder(const WarpSource& source, int32_t dx, int32_t dy)
        : plane_(source.plane),
          pitch_(source.pitch),
          dx_(dx),
          dy_(dy),
          lastWindow_(plane_ + (source.height - 1) * pitch_ + source.width - 16),
          stepsX_(dx),
          stepsY_(Words8{0, 1, 2, 3, 4, 5, 6, 7} * static_cast<uint16_t>(dy)) {
        const bool hasSmallSteps = dx >= 0 && dx < 2 * 32768 && dy > -4096 && dy < 4096;
        if (!hasSmallSteps) lastWindow_ = nullptr;
    }

    // Of the pixel at (x, y) and the seven behind it. With small steps they lie in windows of sixteen bytes,
    // in the row of the first pixel or in the next one on the way.
    Neighbours findEight(int32_t x, int32_t y) const {
        const int32_t fraction = y & 32767;
        const bool changesRow = fraction + 7 * static_cast<uint32_t>(dy_) > 32767;
        const uint8_t* top = plane_ + (y >> 15) * pitch_ + (x >> 15);
        const ptrdiff_t onward = dy_ > 0 ? pitch_ : -pitch_;
        if (top + pitch_ + (changesRow && dy_ > 0 ? pitch_ : 0) > lastWindow_) {
            return findEach(plane_, pitch_, x, y, dx_, dy_, 8);
        }
        __builtin_prefetch(top + kAhead);
        const Words8 columns = stepsX_.from(x & 32767), rows = stepsY_ + static_cast<uint16_t>(fraction);
        const Bytes16 indices = pairIndices<1>(columns);
        const auto pairsIn = [&](const uint8_t* window) {
            return reinterpret_cast<Words8>(lookUp(loadBytes(window), indices));
        };
        Neighbours found = {pairsIn(top), pairsIn(top + pitch_), columns & 127, (rows & 32767) >> 8};
        if (changesRow) {
            const Words8 isOnward = rows > 32767;
            found.top = isOnward ? pairsIn(top + onward) : found.top;
            found.bottom = isOnward ? pairsIn(top + pitch_ + onward) : found.bottom;
        }
        return found;
    }

    // Of fewer than eight pixels.
    Neighbours find(int32_t x, int32_t y, int32_t count) const {
        return findEach(plane_, pitch_, x, y, dx_, dy_, count);
    }

  private:
    static constexpr int32_t kAhead = 64;  // bytes to what the next block of a canvas will read

    // Not inline, and without the object: the common case needs the registers.
    [[gnu::noinline]] static Neighbours findEach(const uint8_t* plane, ptrdiff_t pitch, int32_t x, int32_t y,
                                                 int32_t dx, int32_t dy, int32_t count) {
        uint16_t top[8] = {}, bottom[8] = {}, wx[8] = {}, wy[8] = {};
        for (int32_t i = 0; i < count; ++i) {
            const uint8_t* pixel = plane + (y >> 15) * pitch + (x >> 15);
            std::memcpy(&top[i], pixel, 2);
            std::memcpy(&bottom[i], pixel + pitch, 2);
            wx[i] = (x >> 8) & 127;
            wy[i] = (y >> 8) & 127;
            x = static_cast<int32_t>(static_cast<uint32_t>(x) + static_cast<uint32_t>(dx));
            y = static_cast<int32_t>(static_cast<uint32_t>(y) + static_cast<uint32_t>(dy));
        }
        return {loadWords(top), loadWords(bottom), loadWords(wx), loadWords(wy)};
    }

    const uint8_t* plane_;
    ptrdiff_t pitch_;
    int32_t dx_, dy_;
    const uint8_t*
        lastWindow_;  // where the plane's last sixteen bytes begin; null when the steps are too large
    PixelSteps<1> stepsX_;
    Words8 stepsY_;
};

// ((128 - wy) * above + wy * below + 8192) >> 14, without leaving 16 bits.
inline Words8 mixNeighbours(const Neighbours& at) {
    const Words8 above = (at.top & 255) * (128 - at.wx) + (at.top >> 8) * at.wx;
    const Words8 below = (at.bottom & 255) * (128 - at.wx) + (at.bottom >> 8) * at.wx;
    const Words8 step = below - above;  // may be negative
    const auto wholeStep = reinterpret_cast<Words8>(reinterpret_cast<Shorts8>(step) >> 7);
    return (above + wholeStep * at.wy + ((step & 127) * at.wy >> 7) + 64) >> 7;
}

}  // namespace KAV_ENGINE
