/*
 * Checks the Gaussian blur from its filter taps up to whole images. The taps are pinned as numbers
 * first, then a single lit pixel shows them at work in both directions, and flat images show that
 * the borders bring in no foreign level. After that the blur with an executor, the blur without
 * one and the _pel function have to agree, and a heap that is too small must be reported with the
 * image left as it was.
 */
#include "qpanorama4/canvas/blur.h"

#include "qpanorama4/canvas/sharpen.h"
#include "support/test_env.h"
#include "support/test_executor.h"
#include "support/test_image.h"

namespace KAV_ENGINE {
namespace {

TEST(CanvasBlur, MakesItsTapsAndThoseOfTheSharpening) {
    constexpr auto kBlur = QPanorama4ImageFunc_makeGaussianKernel, kSharpen = QP4_makeUnsharpKernel;
    const struct {
        decltype(kBlur) make;
        double sigma;
        // The taps are fractions of 32768 and add up to it, so an even area keeps its level: 2 *
        // (1785 + 8002) + 13194 = 32768. With sigma 0 the whole 32768 falls on the middle tap,
        // where int16_t can hold it as INT16_MIN at best.
        std::vector<int16_t> taps;
    } cases[] = {
        {kBlur, 1.0, {145, 1770, 7931, 13076, 7931, 1770, 145}},
        {kBlur, 1.0, {1785, 8002, 13194, 8002, 1785}},
        {kBlur, 0.0, {0, INT16_MIN, 0}},
        {kSharpen, 1.0, {1786, 8002, 13192, 8002, 1786}},
        {kSharpen, 0.01, {1, 1, 32764, 1, 1}},
    };
    for (const auto& c : cases) {
        std::vector<int16_t> taps(c.taps.size());
        const auto count = static_cast<int32_t>(taps.size());
        EXPECT_EQ(c.make(taps.data(), &count, c.sigma), kOk);
        EXPECT_EQ(taps, c.taps);
    }
    for (const int32_t count : {-1, 4, 9}) EXPECT_EQ(kBlur(nullptr, &count, 1.0), kInvalidArgument);
}

TEST(CanvasBlur, SpreadsOnePixel) {
    TestEnv env;
    TestImage image(kUint8, 15, 9);
    image.at(7, 4) = 255;
    EXPECT_EQ(QPanorama4ImageFunc_blur_uint8(nullptr, env.heap(), image, image, 1.0), kOk);
    // Indexed by the distance from the lit pixel, down and across. The middle tap is about 0.4 in
    // both directions, so the centre keeps 255 * 0.4 * 0.4, about 41.
    const int32_t expected[4][4] = {{41, 25, 6, 0}, {25, 15, 3, 0}, {6, 3, 1, 0}, {0, 0, 0, 0}};
    for (int32_t y = 0; y < 9; ++y)
        for (int32_t x = 0; x < 15; ++x)
            EXPECT_EQ(image.at(x, y), expected[std::min(std::abs(y - 4), 3)][std::min(std::abs(x - 7), 3)]);
}

TEST(CanvasBlur, KeepsFlatImagesAndTinySigmas) {
    TestEnv env;
    for (int32_t width : {1, 2, 6, 7, 16, 17, 40}) {
        TestImage pairs(kUint88, width, 3);
        // Two different levels, so that a mix-up of the channels shows. At width 1 the left and
        // the right border meet in the same pair.
        pairs.fill([](int32_t x, int32_t) { return x % 2 ? 255 : 90; });
        const TestImage flat = pairs;
        EXPECT_EQ(QPanorama4ImageFunc_blur_uint88(nullptr, env.heap(), pairs, pairs, 1.5), kOk);
        EXPECT_TRUE(pairs == flat) << width;
        TestImage noise(kUint8, width, 3);
        const TestImage before = noise.noise();
        for (double sigma : {0.0, 0.2}) {
            EXPECT_EQ(QPanorama4ImageFunc_blur_uint8(nullptr, env.heap(), noise, noise, sigma), kOk);
            EXPECT_TRUE(noise == before) << width;
        }
    }
}

TEST(CanvasBlur, ExecutorsGiveTheSameImage) {
    TestEnv env(8 << 20);
    TestExecutor executor(env);
    TestImage src(kYuv420Semiplanar, 70, 90);
    TestImage alone = src.noise(), forked = src, rows = src;
    EXPECT_EQ(QPanorama4ImageFunc_blur(nullptr, env.heap(), alone, src, 1.8), kOk);
    EXPECT_EQ(QPanorama4ImageFunc_blur(executor, env.heap(), forked, forked, 1.8), kOk);
    EXPECT_TRUE(forked == alone);
    EXPECT_EQ(QPanorama4ImageFunc_blur_uint8_pel(nullptr, env.heap(), rows, rows, 1.8), kOk);
    EXPECT_EQ(rows.row(33), alone.row(33));
    EXPECT_EQ(alone.hash(), 2168387837u);  // on every machine
}

TEST(CanvasBlur, ReportsAFullHeap) {
    TestEnv env(1 << 10);
    TestImage image(kUint8, 64, 64), before = image.noise();
    EXPECT_EQ(QPanorama4ImageFunc_blur_uint8(nullptr, env.heap(), image, image, 1.0), kOutOfMemory);
    EXPECT_EQ(QPanorama4ImageFunc_blur_uint8_pel(nullptr, env.heap(), image, image, 1.0), kOutOfMemory);
    EXPECT_TRUE(image == before);
}

}  // namespace
}  // namespace KAV_ENGINE
