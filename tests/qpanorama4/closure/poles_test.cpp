#include "qpanorama4/closure/poles.h"

#include <cmath>

#include "image_proc/image_proc.h"
#include "support/test_env.h"
#include "support/test_image.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kWidth = 200, kHeight = 160, kTop = 40, kBottom = 100;

// Waves that go round, between empty rows.
TestImage bandOfWaves() {
    TestImage image(kYuv420Semiplanar, kWidth, kHeight);
    const auto wave = [](int32_t x, double height) {
        return 130 + height * std::sin(x * 6.2831853 / kWidth);
    };
    image.fill([&](int32_t x, int32_t y) { return y < kTop || y >= kBottom ? 0 : wave(x, 50); });
    image.fill(
        [&](int32_t x, int32_t y) { return y < kTop / 2 || y >= kBottom / 2 ? 128 : wave(x & ~1, 20); }, 1);
    return image;
}

TEST(Poles, BlankRowsContinueThePictureAndBecomeEven) {
    TestEnv env;
    constexpr int32_t kContent[] = {0, kTop, kWidth, kBottom};
    for (const int32_t* content : {kContent, static_cast<const int32_t*>(nullptr)}) {
        TestImage image = bandOfWaves(), before = image;
        ASSERT_EQ(QPanorama4Util_panorama360fillBlank2(nullptr, nullptr, env, content, image), kOk);
        for (int32_t x = 0; x < kWidth; ++x) {
            for (int32_t y = kTop; y < kBottom; ++y) ASSERT_EQ(image.at(x, y), before.at(x, y));
            for (const int32_t pole : {0, kHeight - 1}) {
                EXPECT_NEAR(image.at(x, pole), 130, 2) << x;
                EXPECT_NEAR(image.at(x, pole / 2, 1), 130, 2) << x;
            }
            for (const int32_t beside : {kTop - 1, kBottom}) {
                EXPECT_NEAR(image.at(x, beside), before.at(x, kTop), 25) << x;
            }
        }
        EXPECT_GT(image.at(kWidth / 4, kBottom) - image.at(3 * kWidth / 4, kBottom), 50);
    }
}

TEST(Poles, ContentIsCutToTheImage) {
    TestEnv env;
    constexpr int32_t kTooLarge[] = {-5, -5, kWidth + 99, kHeight + 99}, kBelow[] = {0, 900, kWidth, 999};
    for (const int32_t* content : {kTooLarge, kBelow}) {
        TestImage image = bandOfWaves(), before = image;
        EXPECT_EQ(QPanorama4Util_panorama360fillBlank2(nullptr, nullptr, env, content, image), kOk);
        EXPECT_TRUE(image == before);
    }
    TestImage empty(kYuv420Semiplanar, kWidth, kHeight), before = empty;
    EXPECT_EQ(QPanorama4Util_panorama360fillBlank2(nullptr, nullptr, env, nullptr, empty), kOk);
    EXPECT_TRUE(empty == before);
}

TEST(Poles, BlursTheBordersMore) {
    TestEnv env;
    TestImage source(kYuv420Semiplanar, 128, 128), blurred = source, even = source, expected = source;
    source.noise();
    const auto roughness = [&](int32_t x0, int32_t y) {
        int32_t sum = 0;
        for (int32_t x = x0; x < x0 + 30; ++x) sum += std::abs(blurred.at(x, y) - blurred.at(x + 1, y));
        return sum;
    };
    for (const auto blur : {poleblur, poleblur2}) {
        ASSERT_EQ(blur(nullptr, nullptr, env, blurred, source, 8.0f, 0.8f), kOk);
        EXPECT_GT(roughness(49, 64), 4 * roughness(2, 2));
    }
    ImageProc proc = {env.heap(), nullptr};
    ASSERT_EQ(poleblur(nullptr, nullptr, env, even, source, 2.0f, 2.0f), kOk);
    ASSERT_EQ(ImageProc_pgaussBlur(&proc, expected, source, 2.0), kOk);
    EXPECT_TRUE(even == expected);
}

}  // namespace
}  // namespace KAV_ENGINE
