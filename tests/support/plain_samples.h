// For tests that hold a kernel in lanes against plain loops: the ways to sample a plane, one byte at a time.
// Positions are Q15.
#pragma once

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>

#include "image_proc/line_path.h"
#include "support/random_cases.h"

namespace KAV_ENGINE {

// A copy of an image without gaps, whose planes end where memory begins that cannot be read.
class FencedImage {
  public:
    explicit FencedImage(const TestImage& original) : image_(*static_cast<const Image*>(original)) {
        const auto page = static_cast<size_t>(sysconf(_SC_PAGESIZE));
        const size_t room = alignUp(original.plane().size(), page);
        size_ = 2 * (room + page);
        memory_ = static_cast<uint8_t*>(
            mmap(nullptr, size_, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
        const auto place = [&](int32_t plane) {
            const std::vector<uint8_t> bytes = original.plane(plane);
            uint8_t* fence = memory_ + plane * (room + page) + room;
            EXPECT_EQ(mprotect(fence, page, PROT_NONE), 0);
            return std::copy_backward(bytes.begin(), bytes.end(), fence);
        };
        image_.plane0 = place(0);
        image_.pitch0 = image_.width * formatLayout(image_.format).planes[0].bytes;
        if (!image_.plane1) return;
        image_.plane1 = place(1);
        image_.pitch1 = alignUp(image_.width, 2);
    }
    ~FencedImage() { munmap(memory_, size_); }
    FencedImage(const FencedImage&) = delete;

    operator const Image*() const { return &image_; }

  private:
    Image image_;
    uint8_t* memory_;
    size_t size_;
};

// A plane of bytes, or of pairs, of which `channel` is sampled.
struct PlainPlane {
    const uint8_t* bytes;
    ptrdiff_t pitch;
    int32_t width, height, channels, channel;

    static PlainPlane first(const Image* image, int32_t channel = 0) {
        return {image->plane0, image->pitch0, image->width, image->height, image->format == kUint88 ? 2 : 1,
                channel};
    }
    static PlainPlane chroma(const Image* image, int32_t channel) {
        return {image->plane1, image->pitch1, image->width / 2, image->height / 2, 2, channel};
    }

    // Whether the position lies inside, with so many columns and rows behind it.
    bool holds(const LinePath& p, int32_t columns = 0, int32_t rows = 0) const {
        return p.x >= 0 && p.y >= 0 && p.x >> 15 < width - columns && p.y >> 15 < height - rows;
    }
    int32_t at(int32_t x, int32_t y) const {
        return bytes[y * pitch + std::clamp(x, 0, width - 1) * channels + channel];
    }
    int32_t under(const LinePath& p) const { return at(p.x >> 15, p.y >> 15); }
    bool isEmptyAround(const LinePath& p) const {
        return across(p.x >> 15, p.y >> 15, 1, 2) + across(p.x >> 15, (p.y >> 15) + 1, 1, 2) == 0;
    }

    // With 7-bit weights, rounded.
    int32_t coarse(const LinePath& p) const {
        const int32_t x = p.x >> 15, y = p.y >> 15, wx = p.x >> 8 & 127, wy = p.y >> 8 & 127;
        return (across(x, y, wx, 128) * (128 - wy) + across(x, y + 1, wx, 128) * wy + 8192) >> 14;
    }
    // With 15-bit weights, truncated unless there is a rounding.
    int32_t fine(const LinePath& p, int32_t rounding = 0) const {
        const int32_t x = p.x >> 15, y = p.y >> 15, wx = p.x & 32767, wy = p.y & 32767;
        const int32_t top = across(x, y, wx, 32768) >> 10, bottom = across(x, y + 1, wx, 32768) >> 10;
        return (top * (32768 - wy) + bottom * wy + rounding) >> 20;
    }

    // Whether a group that starts here stays between two rows, and its sample number `n`.
    bool keepsRows(const LinePath& p) const {
        const int64_t end = (p.y & 32767) + int64_t{8 / channels} * p.dy;
        return end >= 0 && end < 32768;
    }
    int32_t inGroup(const LinePath& p, int32_t n, int32_t rounding = 128) const {
        const int32_t u = (((p.x & 32767) + rounding) >> 8) + ((128 + n * p.dx) >> 8);
        const int32_t v = std::max((((p.y & 32767) + rounding) >> 8) + ((128 + n * p.dy) >> 8), 0);
        const auto row = [&](int32_t y) { return across((p.x >> 15) + (u >> 7), y, u & 127, 128) >> 7; };
        return (row(p.y >> 15) * (128 - v) + row((p.y >> 15) + 1) * v + 64) >> 7;
    }

    // Sample `n` of a line whose first `grouped` samples come in groups, or -1 if it is in none.
    int32_t ifGrouped(const LinePath& line, int32_t n, int32_t grouped, int32_t rounding = 128) const {
        const int32_t size = 8 / channels, start = n / size * size;
        if (start + size > grouped || !keepsRows(line.from(start))) return -1;
        return inGroup(line.from(start), n - start, rounding);
    }

  private:
    int32_t across(int32_t x, int32_t y, int32_t weight, int32_t one) const {
        return at(x, y) * (one - weight) + at(x + 1, y) * weight;
    }
};

// `share` of 128 of the first.
constexpr uint8_t mixed(int32_t first, int32_t second, int32_t share) {
    return static_cast<uint8_t>((first * share + second * (128 - share) + 64) >> 7);
}

}  // namespace KAV_ENGINE
