#include "motion/gyro_images.h"

#include <gtest/gtest.h>

#include "core/numbers.h"
#include "motion/gyro_scene.h"
#include "support/test_env.h"
#include "support/test_executor.h"

namespace KAV_ENGINE {
namespace {

int32_t noise(int32_t x, int32_t y) {
    return (x * 37 + y * 101 + x * y * 7) & 255;
}

class GyroImages : public testing::Test {
  protected:
    TestEnv env;
    TestExecutor executor{env};
};

TEST_F(GyroImages, ShrinksARectangle) {
    GreyImage source(200, 180, noise);
    constexpr int32_t kLeftEdge = 3, kTopEdge = 5, kWidth = 24, kHeight = 33;
    const auto at = [&](int32_t x, int32_t y) { return int32_t{rowOf(source, kTopEdge + y)[kLeftEdge + x]}; };
    const auto average = [&](int32_t x, int32_t y, int32_t n) {
        int32_t sum = 0;
        for (int32_t i = 0; i < n * n; ++i) sum += at(x + i % n, y + i / n);
        return static_cast<int32_t>(4194304u / (n * n) * sum >> 22);
    };
    for (const double ratio : {1.0, 1.5, 2.0, 3.0, 4.0, 5.0}) {
        const auto n = static_cast<int32_t>(ratio);
        const int32_t rect[4] = {kLeftEdge, kTopEdge, kLeftEdge + n * kWidth, kTopEdge + n * kHeight};
        for (ParallelExecutor* workers : {executor.get(), static_cast<ParallelExecutor*>(nullptr)}) {
            if (ratio == 5.0 && !workers) continue;  // without workers, one pixel of each large block
            ScopedImage shrunk(env);
            ASSERT_EQ(shrunk.init(kUint8, kWidth, kHeight), kOk);
            ASSERT_EQ(SoftGyroUtil_shrinkImage(shrunk, source, rect, toInt32(ratio * 32768), workers), kOk);
            for (int32_t i = 0; i < kWidth * kHeight; ++i) {
                const int32_t x = i % kWidth, y = i / kWidth, u = n * x, v = n * y;
                const int32_t expected =
                    ratio == 1.5 ? at(3 * x / 2, 3 * y / 2)
                    : n == 1     ? at(x, y)
                    : n == 2     ? (at(u, v) + at(u + 1, v + 1)) >> 1
                    : n == 5     ? average(u, v, n)
                                 : (at(u, v) + at(u + 2, v) + at(u, v + 2) + at(u + 2, v + 2)) >> 2;
                ASSERT_EQ(rowOf(shrunk, y)[x], expected) << ratio << " at " << x << ", " << y;
            }
        }
    }
}

TEST_F(GyroImages, RepeatsTheEdgeBeyondTheSource) {
    GreyImage source(40, 20, noise);
    const int32_t rect[4] = {0, 0, 40, 40};
    for (const int32_t ratio : {32768, 49152, 65536}) {
        ScopedImage shrunk(env);
        ASSERT_EQ(shrunk.init(kUint8, 20, 40), kOk);
        ASSERT_EQ(SoftGyroUtil_shrinkImage(shrunk, source, rect, ratio, executor), kOk);
        EXPECT_EQ(rowOf(shrunk, 39)[1], noise(ratio >> 15, 19));
    }
}

TEST_F(GyroImages, ReadsTheLumaOfInterleavedPairs) {
    ScopedImage source(env), shrunk(env);
    ASSERT_EQ(source.init(kYuv422Uyvy, 24, 1), kOk);
    for (int32_t i = 0; i < 48; ++i) source->plane0[i] = static_cast<uint8_t>(i & 1 ? i / 2 : 255);
    ASSERT_EQ(shrunk.init(kUint8, 10, 1), kOk);
    const int32_t rect[4] = {0, 0, 15, 1};
    ASSERT_EQ(SoftGyroUtil_shrinkImage(shrunk, source, rect, 49152, nullptr), kOk);
    constexpr uint8_t kExpected[] = {0, 1, 2, 3, 6, 7, 8, 10, 12, 12};
    for (int32_t x = 0; x < 10; ++x) EXPECT_EQ(shrunk->plane0[x], kExpected[x]) << x;

    source->format = kRgb888;
    EXPECT_EQ(SoftGyroUtil_shrinkImage(shrunk, source, rect, 49152, nullptr), kUnsupported);
    EXPECT_EQ(SoftGyroUtil_shrinkImage(shrunk, source, rect, 0, nullptr), kInvalidArgument);
}

TEST_F(GyroImages, NormalizesContrast) {
    // Half the pixels 8 above, half 8 below 100; the larger image is measured row by row.
    for (const int32_t width : {64, 512}) {
        GreyImage image(width, 64, [](int32_t x, int32_t) { return x & 1 ? 108 : 92; });
        ScopedImage normal(env);
        int32_t mean = 0, deviation = 0;
        ASSERT_EQ(SoftGyroUtil_normalizeImage(normal, image, &mean, &deviation, 16, nullptr), kOk);
        EXPECT_EQ(mean, 100);
        EXPECT_EQ(deviation, 16);
        EXPECT_EQ(normal->plane0[0], 128 - 32);
        EXPECT_EQ(normal->plane0[1], 128 + 32);
        ASSERT_EQ(ImageUint8_normForMvecDetect(image, image), kOk);
        EXPECT_EQ(image->plane0[0], 128 - 64);
        EXPECT_EQ(image->plane0[1], 128 + 64);
    }
    GreyImage empty(0, 0, noise);
    int32_t mean = -1, deviation = -1;
    EXPECT_EQ(SoftGyroUtil_normalizeImage(empty, empty, &mean, &deviation, 1, nullptr), kOk);
    EXPECT_EQ(mean, 0);
    EXPECT_EQ(deviation, 1);
}

TEST_F(GyroImages, HalvesWithMirroredWeights) {
    constexpr int32_t kEven[4][4] = {{0, 0, 1, 0}, {0, 2, 0, 1}, {1, 0, 2, 0}, {0, 1, 0, 0}};
    GreyImage source(83, 81, noise);
    for (ParallelExecutor* workers : {executor.get(), static_cast<ParallelExecutor*>(nullptr)}) {
        ScopedImage half(env);
        ASSERT_EQ(SoftGyroUtil_shrink2ForMvecDetect(half, source, workers), kOk);
        ASSERT_EQ(half->width, 40);
        ASSERT_EQ(half->height, 39);
        for (int32_t i = 0; i < 40 * 39; ++i) {
            const int32_t x = i % 40, y = i / 40;
            int32_t sum = 0;
            for (int32_t j = 0; j < 16; ++j) {
                const int32_t u = j % 4, v = j / 4;
                sum += kEven[v][x & 1 ? 3 - u : u] * rowOf(source, 2 * y + v)[2 * x + u];
            }
            ASSERT_EQ(rowOf(half, y)[x], sum >> 3) << x << ", " << y;
        }
    }
    GreyImage line(1, 9, noise);
    ScopedImage half(env);
    EXPECT_EQ(ImageUint8_shrink2ForMvecDetect(half, line), kInvalidArgument);
}

TEST_F(GyroImages, RemovesTheLocalMean) {
    ScopedImage image(env);
    ASSERT_EQ(image.init(kUint8, 9, 7), kOk);
    for (int32_t i = 0; i < 63; ++i) image->plane0[i] = 255;
    rowOf(image, 3)[4] = 0;
    ASSERT_EQ(ImageUint8_calcLocalY(image, image), kOk);
    EXPECT_EQ(rowOf(image, 0)[0], 128);
    EXPECT_EQ(rowOf(image, 3)[4], 0);                // far below the mean of 244
    EXPECT_EQ(rowOf(image, 3)[3], 255 - 244 + 128);  // 2621 * 6120 >> 16 = 244
}

}  // namespace
}  // namespace KAV_ENGINE
