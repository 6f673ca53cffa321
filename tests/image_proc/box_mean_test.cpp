#include "image_proc/box_mean.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "support/test_env.h"
#include "support/test_image.h"

namespace KAV_ENGINE {
namespace {

int32_t roundedMean(int32_t sum, int32_t radius) {
    return (sum * (32768 / (2 * radius + 1)) + 16384) >> 15;
}

int32_t exactMean(int32_t sum, int32_t radius) {
    return (sum + radius) / (2 * radius + 1);
}

// Every window summed by itself.
TestImage slowBoxMean(TestImage& src, int32_t radius, int32_t (*mean)(int32_t, int32_t)) {
    const int32_t channels = src->format == kUint88 ? 2 : 1;
    TestImage rows(src), result(src);
    const int32_t width = src->width, height = src->height;
    rows.fill([&](int32_t i, int32_t y) {
        int32_t sum = 0;
        for (int32_t k = -radius; k <= radius; ++k) {
            sum += src.at(std::clamp(i / channels + k, 0, width - 1) * channels + i % channels, y);
        }
        return mean(sum, radius);
    });
    result.fill([&](int32_t i, int32_t y) {
        int32_t sum = 0;
        for (int32_t k = -radius; k <= radius; ++k) sum += rows.at(i, std::clamp(y + k, 0, height - 1));
        return mean(sum, radius);
    });
    return result;
}

TEST(BoxMean, AveragesEveryWindowAlsoInPlace) {
    TestEnv env;
    const struct {
        ImageFormat format;
        int32_t width, height, radius;
    } cases[] = {
        {kUint8, 324, 20, 3},   {kUint8, 5, 4, 3},    {kUint8, 1, 9, 2},   {kUint8, 33, 7, 0},
        {kUint8, 150, 140, 63}, {kUint88, 45, 12, 3}, {kUint88, 2, 2, 15}, {kUint88, 40, 30, 134},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.width << "x" << c.height << " radius " << c.radius);
        TestImage image(c.format, c.width, c.height);
        image.noise();
        TestImage exact(image);
        ASSERT_EQ(kOk, exactBoxMean(nullptr, env.heap(), exact, image, c.radius));
        EXPECT_TRUE(exact == slowBoxMean(image, c.radius, exactMean));
        const TestImage expected = slowBoxMean(image, c.radius, roundedMean);
        ASSERT_EQ(kOk, boxMean(nullptr, env.heap(), image, image, c.radius));
        EXPECT_TRUE(image == expected);
    }
}

TEST(BoxMean, ReportsAnExhaustedHeap) {
    TestEnv env(4096);
    TestImage image(kUint8, 100, 100);
    EXPECT_EQ(kOutOfMemory, boxMean(nullptr, env.heap(), image, image, 3));
}

}  // namespace
}  // namespace KAV_ENGINE
