/*
 * Checks the shrinking of images by box means and by steps to sizes that are no whole fraction.
 * Factors of 2, 4 and 8 must give the exact rounded mean that boxMean works out sample by sample,
 * on the first plane as well as on the interleaved chroma. Other sizes are held to a smooth ramp
 * with some tolerance, since several steps may round. The rest covers agreement with and without
 * an executor, the errors, and which ratios write timing lines.
 */
#include "qpanorama4/canvas/box_shrink.h"

#include "support/test_env.h"
#include "support/test_executor.h"
#include "support/test_image.h"
#include "support/timing_log.h"

namespace KAV_ENGINE {
namespace {

// The mean of the box that a byte covers, among those of its samples that exist.
int32_t boxMean(TestImage& src, int32_t plane, int32_t factor, int32_t x, int32_t y) {
    // Plane 1 holds interleaved pairs at half the size, rounded up, so x is a byte index there: x
    // / channels is the pair and x % channels the channel within it.
    const int32_t channels = plane == 0 ? 1 : 2, width = (src->width + channels - 1) / channels;
    const int32_t height = (src->height + channels - 1) / channels;
    // Starting from half the divisor rounds to the nearest value: samples 1, 2, 2, 2 give (2 + 7)
    // / 4 = 2, where 7 / 4 alone would give 1.
    int32_t sum = factor * factor / 2;
    // Coordinates behind the last sample fall back on it, so an edge sample can count more than
    // once. With factor 4 and a result 17 wide, the source has 34 chroma columns, and the last box
    // covers 32 to 35: column 33 is taken three times.
    for (int32_t j = 0; j < factor; ++j)
        for (int32_t i = 0; i < factor; ++i)
            sum += src.at(std::min(x / channels * factor + i, width - 1) * channels + x % channels,
                          std::min(y * factor + j, height - 1), plane);
    return sum / (factor * factor);
}

TEST(BoxShrink, GivesTheMeanOfEveryBox) {
    struct Case {
        int32_t factor, width, height;
    };
    for (const Case& c :
         {Case{2, 18, 6}, {2, 5, 3}, {4, 17, 5}, {4, 8, 2}, {8, 33, 4}, {8, 3, 3}, {2, 1, 1}}) {
        TestImage src(kYvu420Semiplanar, c.width * c.factor, c.height * c.factor);
        TestImage dst(kYvu420Semiplanar, c.width, c.height), grey(kUint8, c.width, c.height);
        src.noise();
        EXPECT_EQ(QPanorama4ImageFunc_shrinkImage(nullptr, nullptr, dst, src), kOk);
        EXPECT_EQ(QPanorama4ImageFunc_shrinkImage(nullptr, nullptr, grey, src), kOk);
        // Chroma has (height + 1) / 2 rows and a whole number of pairs: a 5 x 3 image has two
        // chroma rows of 6 bytes.
        for (int32_t plane = 0; plane < 2; ++plane)
            for (int32_t y = 0; y < (c.height + plane) >> plane; ++y)
                for (int32_t x = 0; x < (plane ? (c.width + 1) & ~1 : c.width); ++x)
                    ASSERT_EQ(dst.at(x, y, plane), boxMean(src, plane, c.factor, x, y))
                        << c.factor << ": " << x << " " << y << " in plane " << plane;
        for (int32_t y = 0; y < c.height; ++y) EXPECT_EQ(grey.row(y), dst.row(y));
    }
}

TEST(BoxShrink, ExecutorsGiveTheSameImage) {
    TestEnv env(8 << 20);
    TestExecutor executor(env);
    for (int32_t factor : {2, 4}) {
        TestImage src(kYuv420Semiplanar, 40 * factor, 102 * factor), forked(kYuv420Semiplanar, 40, 102);
        src.noise();
        TestImage alone = forked;
        const bool half = factor == 2;
        EXPECT_EQ((half ? QPanorama4ImageFunc_shrink2 : QPanorama4ImageFunc_shrink4)(executor, forked, src),
                  kOk);
        EXPECT_EQ(
            (half ? QPanorama4ImageFunc_shrink2_PEL : QPanorama4ImageFunc_shrink4_PEL)(nullptr, alone, src),
            kOk);
        EXPECT_TRUE(forked == alone);
    }
}

TEST(BoxShrink, ReachesOtherSizesInSteps) {
    struct Case {
        int32_t srcWidth, srcHeight, width, height;
    };
    TestEnv env;
    for (const Case& c :
         {Case{242, 180, 40, 30}, {100, 80, 40, 30}, {100, 100, 30, 90}, {64, 32, 8, 8}, {20, 20, 30, 30}}) {
        TestImage src(kYuv420Semiplanar, c.srcWidth, c.srcHeight), dst(kYuv420Semiplanar, c.width, c.height);
        // The steps in between need working memory, which is taken from the heap of the
        // destination.
        dst->heap = env.heap();
        src.fill([&](int32_t x, int32_t y) { return 200 * x / c.srcWidth + 50 * y / c.srcHeight; })
            .set(77, 1);
        EXPECT_EQ(QPanorama4ImageFunc_shrinkImage(nullptr, nullptr, dst, src), kOk);
        // The ramp is expected at the pixel's centre, hence the 0.5. The tolerance has to allow
        // for coarse sources: at 20 columns the ramp climbs 200 / 20 = 10 from one pixel to the
        // next.
        for (int32_t y = 0; y < c.height; ++y)
            for (int32_t x = 0; x < c.width; ++x)
                ASSERT_NEAR(dst.at(x, y), 200 * (x + 0.5) / c.width + 50 * (y + 0.5) / c.height, 10)
                    << x << " " << y;
        EXPECT_EQ(dst.row(c.height / 2 - 1, 1), std::vector<int32_t>(c.width, 77));
    }
}

TEST(BoxShrink, ReachesTinySizes) {
    TestEnv env;
    for (const auto& [from, to] : {std::pair{15, 3}, {13, 2}, {3, 1}}) {
        TestImage src(kYuv420Semiplanar, from, from), dst(kYuv420Semiplanar, to, to);
        dst->heap = env.heap();
        src.set(50).set(77, 1);
        EXPECT_EQ(QPanorama4ImageFunc_shrinkImage(nullptr, nullptr, dst, src), kOk);
        EXPECT_EQ(dst.row(to - 1), std::vector<int32_t>(to, 50)) << from;
        // For 3 x 3 this is chroma row 1 with 4 bytes, for 1 x 1 it is row 0 with a single pair.
        EXPECT_EQ(dst.row((to - 1) / 2, 1), std::vector<int32_t>((to + 1) & ~1, 77)) << from;
    }
}

TEST(BoxShrink, ReportsWhatItCannotDo) {
    TestEnv env(1 << 10);
    TestImage src(kYuv420Semiplanar, 100, 100), dst(kYuv420Semiplanar, 45, 45);
    dst->heap = env.heap();
    EXPECT_EQ(QPanorama4ImageFunc_shrinkImage(nullptr, nullptr, dst, src), kOutOfMemory);
    TestImage half(kYuv420Semiplanar, 50, 50), before = half;
    EXPECT_EQ(QPanorama4ImageFunc_shrink2(nullptr, half, TestImage(kYuv420Semiplanar, 0, 0)),
              kInvalidArgument);
    for (const auto& [to, from] : {std::pair{kUint8, kRgb888}, {kUint16, kUint8}})
        EXPECT_EQ(
            QPanorama4ImageFunc_shrinkImage(nullptr, nullptr, TestImage(to, 4, 4), TestImage(from, 8, 8)),
            kUnsupported);
    // The sizes stay an exact 2 to 1, so the format alone decides. The _PEL function reports it,
    // while shrink2 answers kOk and leaves the image as it was.
    src->format = half->format = kRgb888;
    EXPECT_EQ(QPanorama4ImageFunc_shrink2_PEL(nullptr, half, src), kUnsupported);
    EXPECT_EQ(QPanorama4ImageFunc_shrink2(nullptr, half, src), kOk);
    EXPECT_TRUE(half == before);
}

TEST(BoxShrink, TimesEighthsAndStepsOfAQuarter) {
    TestEnv env;
    const TestImage src(kUint8, 96, 96);
    // Ratios above 4 write timing lines: 96 / 12 = 8 gives four and 96 / 20 = 4.8 gives five.
    // Ratios of 4, 2.4 and 2 give none.
    for (const auto& [side, lines] : {std::pair{12, 4}, {20, 5}, {24, 0}, {40, 0}, {48, 0}}) {
        ScopedImage dst(env);
        ASSERT_EQ(dst.init(kUint8, side, side), kOk);
        const TimingLog log(
            [&] { EXPECT_EQ(QPanorama4ImageFunc_shrinkImage(nullptr, nullptr, dst, src), kOk); });
        EXPECT_EQ(log.countOf("kav_zlv3_QPanorama4ImageFunc_shrinkImage"), lines) << side;
    }
}

}  // namespace
}  // namespace KAV_ENGINE
