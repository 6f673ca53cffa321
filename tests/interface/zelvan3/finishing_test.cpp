#include "interface/zelvan3/finishing.h"

#include <cmath>

#include "support/test_env.h"
#include "support/test_image.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kSize = 160, kRect[] = {32, 16, 144, 128};

bool isInside(int32_t x, int32_t y) {
    return x >= kRect[0] && y >= kRect[1] && x < kRect[2] && y < kRect[3];
}

// Noise around an even grey.
TestImage grainyPicture(int32_t strength = 5) {
    TestImage image(kYuv420Semiplanar, kSize, kSize);
    image.noise();
    for (int32_t plane = 0; plane < 2; ++plane) {
        image.fill([&](int32_t x, int32_t y) { return 100 + image.at(x, y, plane) % strength; }, plane);
    }
    return image;
}

double roughness(TestImage& image, int32_t plane) {
    double sum = 0;
    for (int32_t y = 40; y < 60; ++y) {
        for (int32_t x = 60; x < 100; ++x) sum += std::abs(image.at(x, y, plane) - image.at(x + 2, y, plane));
    }
    return sum / 800;
}

void expectSameOutside(TestImage& image, TestImage& before) {
    for (int32_t y = 0; y < kSize; ++y) {
        for (int32_t x = 0; x < kSize; ++x) {
            if (isInside(x, y)) continue;
            EXPECT_EQ(image.at(x, y), before.at(x, y));
            EXPECT_EQ(image.at(x, y / 2, 1), before.at(x, y / 2, 1));
        }
    }
}

TEST(Finishing, DenoisesTheRectangleAlone) {
    TestEnv env;
    TestImage before = grainyPicture(), apart = before, together = before;
    ASSERT_EQ(QPanorama4Util_denoise(nullptr, nullptr, env, kRect, apart, 10, 41), kOk);
    ASSERT_EQ(QPanorama4Util_denoise_unsharp(nullptr, nullptr, env, kRect, together, 50, 1), kOk);
    for (TestImage* image : {&apart, &together}) {
        expectSameOutside(*image, before);
        for (int32_t plane = 0; plane < 2; ++plane) {
            EXPECT_LT(roughness(*image, plane), 0.6 * roughness(before, plane)) << plane;
        }
    }
}

TEST(Finishing, SharpensTheLumaOfTheRectangleAlone) {
    TestEnv env;
    TestImage image = grainyPicture(50), before = image;
    ASSERT_EQ(QPanorama4Util_unsharp(nullptr, env, kRect, image, 1.8, 1.2, 1), kOk);
    EXPECT_TRUE(image == before);  // half of 1 is nothing
    ASSERT_EQ(QPanorama4Util_unsharp(nullptr, env, kRect, image, 1.8, 1.2, 1024), kOk);
    expectSameOutside(image, before);
    EXPECT_GT(roughness(image, 0), 1.1 * roughness(before, 0));
    EXPECT_EQ(roughness(image, 1), roughness(before, 1));
}

TEST(Finishing, AnEmptyRectangleIsDone) {
    constexpr int32_t kEmpty[] = {50, 50, 50, 80};
    TestEnv env;
    TestImage image = grainyPicture(), before = image;
    EXPECT_EQ(QPanorama4Util_unsharp(nullptr, env, kEmpty, image, 1.8, 1.2, 512), kOk);
    EXPECT_EQ(QPanorama4Util_denoise(nullptr, nullptr, env, kEmpty, image, 10, 41), kOk);
    EXPECT_EQ(QPanorama4Util_denoise_unsharp(nullptr, nullptr, env, kEmpty, image, 10, 512), kOk);
    EXPECT_TRUE(image == before);
}

TEST(Finishing, TellsThatMemoryIsExhausted) {
    TestEnv env(1000);
    TestImage image = grainyPicture();
    EXPECT_EQ(QPanorama4Util_unsharp(nullptr, env, kRect, image, 1.8, 1.2, 512), kOutOfMemory);
    EXPECT_EQ(QPanorama4Util_denoise(nullptr, nullptr, env, kRect, image, 10, 41), kOutOfMemory);
}

}  // namespace
}  // namespace KAV_ENGINE
