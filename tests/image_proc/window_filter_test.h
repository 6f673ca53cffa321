// Holds a filter against a model that works out one pixel at a time.
#pragma once

#include <algorithm>
#include <functional>

#include "image_proc/filters.h"
#include "image_proc/image_proc_test.h"

namespace KAV_ENGINE {

// The samples of plane 0; beyond the image its edge repeats.
template <class Sample>
struct Samples {
    explicit Samples(TestImage& image)
        : all(image.plane<Sample>()),
          height(image->height),
          width(static_cast<int32_t>(all.size()) / height) {}

    Sample operator()(int32_t x, int32_t y) const {
        return all[std::clamp(y, 0, height - 1) * width + std::clamp(x, 0, width - 1)];
    }

    std::vector<Sample> all;
    int32_t height, width;
};

// A plane of value(x, y).
template <class Sample, class Value>
std::vector<Sample> planeFrom(int32_t width, int32_t height, const Value& value) {
    std::vector<Sample> samples;
    for (int32_t y = 0; y < height; ++y)
        for (int32_t x = 0; x < width; ++x) samples.push_back(static_cast<Sample>(value(x, y)));
    return samples;
}

class WindowFilterTest : public ImageProcTest {
  protected:
    using Filter = std::function<Status(ImageProc*, Image* dst, const Image* src)>;
    // Writes into `dst` what the filter must, and nothing else.
    using Model = std::function<void(TestImage& dst, TestImage& src)>;

    // On the calling thread, in bands at odd addresses, and in place.
    void expectAsModel(ImageFormat to, ImageFormat from, const Filter& filter, const Model& model) {
        constexpr int32_t kSizes[][2] = {{1, 1},  {2, 3},  {5, 1},  {1, 6},  {8, 2},
                                         {15, 4}, {16, 5}, {17, 9}, {24, 7}, {83, 50}};
        for (const auto& [width, height] : kSizes) {
            SCOPED_TRACE(testing::Message()
                         << Image_getImageFormatStr(from) << " " << width << "x" << height);
            TestImage src(from, width, height, 11), expected(to, width, height);
            fillWithDetail(src);
            expected.noise(7);
            TestImage plain = expected, banded(to, width, height, 5);
            banded = expected;
            model(expected, src);
            ASSERT_EQ(kOk, filter(&proc_, plain, src));
            ASSERT_EQ(expected.bytes(), plain.bytes());
            ASSERT_EQ(kOk, filter(&parallel_, banded, src));
            ASSERT_EQ(expected.bytes(), banded.bytes()) << "in bands";
            if (to != from) continue;
            expected = src;
            model(expected, src);
            ASSERT_EQ(kOk, filter(&parallel_, src, src));
            ASSERT_EQ(expected.bytes(), src.bytes()) << "in place";
        }
    }

    // No image, a destination that is too small or too large, no memory, an executor that never started.
    void expectSoundAtLimits(ImageFormat format, const Filter& filter, bool takesLarger) {
        TestImage src(format, 40, 40), dst(format, 40, 40), none(format, 0, 40), narrow(format, 38, 40),
            low(format, 40, 38), large(format, 42, 42);
        fillWithDetail(src);
        const TestImage before = dst.noise(3);
        EXPECT_EQ(kOk, filter(&parallel_, dst, none));
        EXPECT_EQ(kInvalidArgument, filter(&proc_, narrow, src));
        EXPECT_EQ(kInvalidArgument, filter(&proc_, low, src));
        EXPECT_EQ(takesLarger ? kOk : kInvalidArgument, filter(&proc_, large, src));
        EXPECT_EQ(0, large.at(40, 41));

        TestEnv full(64);
        ImageProc starved = {full.heap(), nullptr};
        EXPECT_EQ(kOutOfMemory, filter(&starved, dst, src));
        EXPECT_EQ(kOutOfMemory, filter(&starved, dst, dst));
        EXPECT_TRUE(dst == before);

        ParallelExecutor idle;
        construct_ParallelExecutor(&idle, env_);
        ImageProc alone = {env_.heap(), &idle};
        TestImage expected = dst;
        EXPECT_EQ(kOk, filter(&proc_, expected, src));
        EXPECT_EQ(kOk, filter(&alone, dst, src));
        EXPECT_TRUE(dst == expected);
        destruct_ParallelExecutor(&idle);
    }

    // Full noise drives most filters into their limits, so every other stretch of rows is faint.
    static void fillWithDetail(TestImage& image) {
        const Samples<uint8_t> noise(image.noise(image->width));
        if (image->format == kFloat) {
            image.set(planeFrom<float>(image->width, image->height,
                                       [&](int32_t x, int32_t y) { return (noise(x, y) - 150) / 7.0f; }));
        } else {
            image.fill(
                [&](int32_t x, int32_t y) { return y % 12 < 6 ? noise(x, y) : 100 + noise(x, y) / 16; });
        }
    }
};

}  // namespace KAV_ENGINE
