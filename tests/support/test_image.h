// Images over memory of their own. Behind each row lies a gap that nothing may touch, and each plane ends
// with its last row's last byte.
#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "image/image.h"

namespace KAV_ENGINE {

class TestImage {
  public:
    // Chroma starts as 128, everything else as 0. With a gap that is no multiple of 4, 16- and 32-bit samples
    // stand at odd addresses.
    TestImage(ImageFormat format, int32_t width, int32_t height, int32_t gap = 4) : gap_(gap) {
        const ImageFormatLayout& layout = formatLayout(format);
        const int32_t count = planeCount(layout);
        void* slots[6] = {};
        for (int32_t p = 0; p < count; ++p) {
            const PlaneLayout& plane = layout.planes[p];
            const int32_t bytes = ((width + (1 << plane.xShift) - 1) >> plane.xShift) * plane.bytes;
            const int32_t rows = (height + (1 << plane.yShift) - 1) >> plane.yShift;
            planes_[p] = {bytes, rows, std::vector<uint8_t>(rows * (bytes + gap), kUntouched)};
            if (rows > 0) planes_[p].memory.resize(rows * (bytes + gap) - gap);
            planes_[p].memory.shrink_to_fit();
            slots[p] = planes_[p].memory.data();
            slots[count + p] = pitchSlot(bytes + gap);
        }
        construct_Image(&image_, nullptr);
        EXPECT_EQ(kOk, Image_initWithPitch(&image_, width, height, slots, format));
        for (int32_t p = 0; p < count; ++p) set(p == 0 ? 0 : 128, p);
    }
    TestImage(const TestImage& other)
        : TestImage(other.image_.format, other.image_.width, other.image_.height, other.gap_) {
        *this = other;
    }
    // From an image of the same size and format.
    TestImage& operator=(const TestImage& other) {
        for (int32_t p = 0; p < 3; ++p) set(other.plane(p), p);
        return *this;
    }
    ~TestImage() {
        for (const Plane& plane : planes_) {
            for (int32_t y = 1; y < plane.rows; ++y) {
                const uint8_t* next = plane.memory.data() + y * (plane.bytes + gap_);
                for (int32_t x = 1; x <= gap_; ++x) EXPECT_EQ(kUntouched, next[-x]) << "before row " << y;
            }
        }
    }

    operator Image*() { return &image_; }
    operator const Image*() const { return &image_; }
    Image* operator->() { return &image_; }

    // A byte of a plane.
    uint8_t& at(int32_t x, int32_t y, int32_t plane = 0) {
        return planes_[plane].memory[y * (planes_[plane].bytes + gap_) + x];
    }

    template <class Value>
    requires std::is_invocable_v<Value, int32_t, int32_t> TestImage& fill(const Value& value,
                                                                          int32_t plane = 0) {
        for (int32_t y = 0; y < planes_[plane].rows; ++y)
            for (int32_t x = 0; x < planes_[plane].bytes; ++x)
                at(x, y, plane) = static_cast<uint8_t>(value(x, y));
        return *this;
    }
    TestImage& set(uint8_t value, int32_t plane = 0) {
        return fill([=](int32_t, int32_t) { return value; }, plane);
    }
    template <class Sample>
    TestImage& set(const std::vector<Sample>& samples, int32_t plane = 0) {
        const auto* bytes = reinterpret_cast<const uint8_t*>(samples.data());
        const int32_t width = planes_[plane].bytes;
        return fill([=](int32_t x, int32_t y) { return bytes[y * width + x]; }, plane);
    }
    // In all planes, the same on every machine and for any gap. Bytes stay below `limit`.
    TestImage& noise(uint32_t seed = 1, uint32_t limit = 256) {
        for (int32_t plane = 0; plane < 3; ++plane)
            fill([&](int32_t, int32_t) { return ((seed = seed * 1664525 + 1013904223) >> 16) % limit; },
                 plane);
        return *this;
    }

    template <class Sample = uint8_t>
    std::vector<Sample> plane(int32_t plane = 0) const {
        const Plane& from = planes_[plane];
        std::vector<Sample> samples(from.bytes / sizeof(Sample) * from.rows);
        for (int32_t y = 0; y < from.rows; ++y) {
            std::memcpy(reinterpret_cast<uint8_t*>(samples.data()) + y * from.bytes,
                        from.memory.data() + y * (from.bytes + gap_), from.bytes);
        }
        return samples;
    }
    std::vector<int32_t> row(int32_t y, int32_t plane = 0) {
        const uint8_t* first = &at(0, y, plane);
        return {first, first + planes_[plane].bytes};
    }
    // Of all planes.
    std::vector<uint8_t> bytes() const {
        std::vector<uint8_t> all;
        for (int32_t p = 0; p < 3; ++p) {
            const std::vector<uint8_t> samples = plane(p);
            all.insert(all.end(), samples.begin(), samples.end());
        }
        return all;
    }
    uint32_t hash(uint32_t value = 2166136261) const {
        for (const uint8_t byte : bytes()) value = (value ^ byte) * 16777619;
        return value;
    }
    bool operator==(const TestImage& other) const { return bytes() == other.bytes(); }

  private:
    static constexpr uint8_t kUntouched = 0xA5;

    struct Plane {
        int32_t bytes = 0, rows = 0;
        std::vector<uint8_t> memory;
    };

    const int32_t gap_;
    Plane planes_[3];
    Image image_;
};

}  // namespace KAV_ENGINE
