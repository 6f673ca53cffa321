// Images over memory of their own, with a few bytes behind each row that nothing may touch.
#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "image/image.h"

namespace KAV_ENGINE {

class TestImage {
  public:
    static constexpr int32_t kPadding = 3;
    static constexpr uint8_t kUntouched = 0xA5;

    // kUint8, kUint88 or 4:2:0 semi-planar; luma (and pairs) 0, chroma 128.
    TestImage(ImageFormat format, int32_t width, int32_t height) : image_{} {
        const int32_t bytes = format == kUint88 ? 2 * width : width;
        const bool hasChroma = format != kUint8 && format != kUint88;
        planes_[0] = {bytes, height, 0};
        if (hasChroma) planes_[1] = {(width + 1) & ~1, (height + 1) / 2, 128};
        image_.width = width;
        image_.height = height;
        image_.format = format;
        image_.external = 1;
        image_.plane0 = planes_[0].memory.data();
        image_.pitch0 = bytes + kPadding;
        image_.plane1 = hasChroma ? planes_[1].memory.data() : nullptr;
        image_.pitch1 = hasChroma ? planes_[1].bytes + kPadding : 0;
    }
    TestImage(const TestImage& other)
        : TestImage(other.image_.format, other.image_.width, other.image_.height) {
        *this = other;
    }
    // From an image of the same size and format.
    TestImage& operator=(const TestImage& other) {
        for (int32_t i = 0; i < 2; ++i)
            std::copy(other.planes_[i].memory.begin(), other.planes_[i].memory.end(),
                      planes_[i].memory.begin());
        return *this;
    }
    ~TestImage() {
        for (const Plane& plane : planes_)
            for (int32_t y = 0; y < plane.rows; ++y)
                for (int32_t x = 0; x < kPadding; ++x)
                    EXPECT_EQ(plane.memory[y * (plane.bytes + kPadding) + plane.bytes + x], kUntouched);
    }

    operator Image*() { return &image_; }
    operator const Image*() const { return &image_; }
    Image* operator->() { return &image_; }

    // A byte of a plane, without its padding.
    uint8_t& at(int32_t x, int32_t y, int32_t plane = 0) { return rowOf(&image_, y, plane)[x]; }

    template <class Value>
    TestImage& fill(const Value& value, int32_t plane = 0) {
        for (int32_t y = 0; y < planes_[plane].rows; ++y)
            for (int32_t x = 0; x < planes_[plane].bytes; ++x)
                at(x, y, plane) = static_cast<uint8_t>(value(x, y));
        return *this;
    }
    TestImage& set(uint8_t value, int32_t plane = 0) {
        return fill([=](int32_t, int32_t) { return value; }, plane);
    }
    // The same noise on every machine.
    TestImage& noise(uint32_t seed = 1) {
        for (int32_t plane = 0; plane < 2; ++plane)
            fill([&](int32_t, int32_t) { return (seed = seed * 1664525 + 1013904223) >> 24; }, plane);
        return *this;
    }

    std::vector<int32_t> row(int32_t y, int32_t plane = 0) {
        const uint8_t* first = rowOf(&image_, y, plane);
        return {first, first + planes_[plane].bytes};
    }
    bool operator==(const TestImage& other) const {
        return planes_[0].memory == other.planes_[0].memory && planes_[1].memory == other.planes_[1].memory;
    }
    uint32_t hash() const {
        uint32_t value = 2166136261;
        for (const Plane& plane : planes_)
            for (uint8_t byte : plane.memory) value = (value ^ byte) * 16777619;
        return value;
    }

  private:
    struct Plane {
        int32_t bytes = 0, rows = 0;
        std::vector<uint8_t> memory;

        Plane() = default;
        Plane(int32_t bytes, int32_t rows, uint8_t value) : bytes(bytes), rows(rows) {
            memory.assign(rows * (bytes + kPadding), kUntouched);
            for (int32_t y = 0; y < rows; ++y)
                std::memset(memory.data() + y * (bytes + kPadding), value, bytes);
        }
    };
    Plane planes_[2];
    Image image_;
};

}  // namespace KAV_ENGINE
