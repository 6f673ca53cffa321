#include "image_stab4/resample.h"

#include "motion/motion_matrix.h"
#include "support/test_env.h"
#include "support/test_image.h"

namespace KAV_ENGINE {
namespace {

constexpr Mvec8Real kIdentity = {{1, 0, 0, 0, 1, 0, 0, 0, 1}, {}};
constexpr Mvec8Real kTenToTheRight = {{1, 0, -10, 0, 1, 0, 0, 0, 1}, {}};
constexpr Mvec8Real kTilted = {{0.98, 0.05, 3, -0.04, 1.01, 8, 1e-5, -2e-5, 1}, {}};
constexpr Mvec8Real kMirrored = {{-1, 0, 500, 0, 1, 2, 0, 0, 1}, {}};
constexpr Mvec8Real kSkipping = {{2.5, 0, 3, 0.001, 1, 0.3, 0, 0, 1}, {}};

TEST(ShrinkChain, ReducesToAnySize) {
    TestEnv env;
    for (const ImageFormat format : {kUint8, kYuv420Semiplanar}) {
        TestImage src(format, 96, 64);
        src.fill([](int32_t x, int32_t) { return 2 * x; });
        const int32_t sizes[][2] = {{48, 32}, {32, 20}, {20, 13}, {12, 8}, {5, 3}, {1, 1}, {96, 64}};
        for (const auto& [width, height] : sizes) {
            TestImage dst(format, width, height);
            dst->heap = env.heap();
            ASSERT_EQ(ImageStab4ImageFunc_shrinkImage(nullptr, nullptr, dst, src), kOk) << width;
            for (int32_t x = 0; x < width; ++x) {
                EXPECT_NEAR(dst.at(x, height / 2), (x + 0.5) * 192 / width, 4) << width << ' ' << x;
            }
        }
    }
    TestImage src(kYuv420Semiplanar, 96, 64), dst(kYuv420Semiplanar, 12, 8), none(kUint8, 0, 0);
    TestEnv full(256);
    dst->heap = full.heap();
    EXPECT_EQ(ImageStab4ImageFunc_shrinkImage(nullptr, nullptr, dst, src), kOutOfMemory);
    EXPECT_EQ(ImageStab4ImageFunc_shrinkImage(nullptr, nullptr, none, src), kInvalidArgument);
}

TEST(ShrinkChain, LeavesTheLastRowOfAnOddHeight) {
    TestImage src(kYvu420Semiplanar, 36, 36);
    src.set(50).set(60, 1);
    TestImage half(kYvu420Semiplanar, 9, 9), quarter(kYvu420Semiplanar, 9, 9), onPel(kYvu420Semiplanar, 9, 9);
    EXPECT_EQ(ImageStab4ImageFunc_shrink2(nullptr, half, src), kOk);
    EXPECT_EQ(ImageStab4ImageFunc_shrink4(nullptr, quarter, src), kOk);
    EXPECT_EQ(ImageStab4ImageFunc_shrink2_PEL(nullptr, onPel, src), kOk);
    for (TestImage* image : {&half, &quarter, &onPel}) {
        EXPECT_EQ(image->row(7), std::vector<int32_t>(9, 50));
        EXPECT_EQ(image->row(8), std::vector<int32_t>(9, 0));
        EXPECT_EQ(image->row(3, 1), std::vector<int32_t>(10, 60));
        EXPECT_EQ(image->row(4, 1), std::vector<int32_t>(10, 128));
    }

    // Not so the chain, whichever way it takes.
    src->width = src->height = 18;
    EXPECT_EQ(ImageStab4ImageFunc_shrinkImage(nullptr, nullptr, half, src), kOk);
    EXPECT_EQ(half.row(8), std::vector<int32_t>(9, 50));
    EXPECT_EQ(half.row(4, 1), std::vector<int32_t>(10, 60));
}

// Chunks inside the source and at its border, groups of eight and single pixels, steps of any length.
TEST(ImageWarp, GivesTheSameBytesEverywhere) {
    TestEnv env;
    TestImage src(kYuv420Semiplanar, 613, 31), old(kYuv420Semiplanar, 613, 31), map(kUint8, 40, 9);
    src.noise();
    old.noise(2);
    map.noise(3).fill([&](int32_t x, int32_t y) { return map.at(x, y) / 2; });
    struct Case {
        const Mvec8Real& matrix;
        uint32_t inBands, onPel, blended, blendedFinely;
    };
    for (const Case& c : {Case{kTilted, 507034559u, 4259685693u, 1207249302u, 1105044694u},
                          Case{kMirrored, 1282070186u, 1343267807u, 2002681208u, 2002681208u},
                          Case{kSkipping, 175503579u, 4185955920u, 1902131320u, 1902131320u}}) {
        TestImage dst = old;
        EXPECT_EQ(
            ImageStab4ImageFunc_accumWithLuminanceCorrection(nullptr, nullptr, dst, src, 0, 0, &c.matrix),
            kOk);
        EXPECT_EQ(dst.hash(), c.inBands) << c.matrix.m[0];
        dst = old;
        EXPECT_EQ(ImageStab4ImageFunc_render(nullptr, nullptr, dst, src, &c.matrix), kOk);
        EXPECT_EQ(dst.hash(), c.onPel) << c.matrix.m[0];
        dst = old;
        EXPECT_EQ(ImageStab4ImageFunc_renderAccum(nullptr, env.heap(), dst, src, &c.matrix, map), kOk);
        EXPECT_EQ(dst.hash(), c.blended) << c.matrix.m[0];
        dst = old;
        EXPECT_EQ(ImageStab4ImageFunc_renderAccum2(nullptr, env.heap(), dst, src, &c.matrix, map), kOk);
        EXPECT_EQ(dst.hash(), c.blendedFinely) << c.matrix.m[0];
    }
}

TEST(ImageBlend, FollowsTheMap) {
    TestEnv env;
    TestImage src(kYuv420Semiplanar, 40, 20), old(kYuv420Semiplanar, 40, 20), map(kUint8, 1, 1);
    src.noise();
    old.noise(2);
    const auto blend = [&](uint8_t share, const Mvec8Real& m) {
        TestImage dst = old;
        map.set(share);
        EXPECT_EQ(ImageStab4ImageFunc_renderAccum(nullptr, env.heap(), dst, src, &m, map), kOk);
        return dst;
    };
    EXPECT_TRUE(blend(128, kIdentity) == old);
    EXPECT_EQ(blend(0, kIdentity).row(19), src.row(19));
    TestImage moved = blend(64, kTenToTheRight);
    for (int32_t y : {0, 13}) {
        EXPECT_EQ(moved.at(9, y), old.at(9, y));
        EXPECT_EQ(moved.at(10, y), (old.at(10, y) + src.at(0, y) + 1) / 2);
        EXPECT_EQ(moved.at(9, y / 2, 1), old.at(9, y / 2, 1));
    }
    TestImage luma(kUint8, 40, 20);  // without chroma to write
    EXPECT_EQ(ImageStab4ImageFunc_renderAccum2(nullptr, env.heap(), luma, src, &kIdentity, map), kOk);

    TestEnv full(256);
    EXPECT_EQ(ImageStab4ImageFunc_renderAccum(nullptr, full.heap(), moved, src, &kIdentity, src),
              kOutOfMemory);
    EXPECT_EQ(ImageStab4ImageFunc_updateImage(nullptr, full.heap(), moved, src, src, nullptr), kOutOfMemory);
}

TEST(ImageBlend, UpdatesWithShiftedLuma) {
    TestEnv env;
    struct Case {
        int32_t share, offset, luma, chroma;
    };
    for (const Case& c : {Case{128, 255, 100, 90}, Case{0, 128, 200, 30}, Case{0, 255, 255, 30},
                          Case{0, 0, 72, 30}, Case{64, 118, 145, 60}}) {
        TestImage dst(kYuv420Semiplanar, 13, 5), src(kYuv420Semiplanar, 13, 5);
        TestImage map(kUint8, 3, 2), offsets(kUint8, 2, 7);
        dst.set(100).set(90, 1);
        src.set(200).set(30, 1);
        map.set(static_cast<uint8_t>(c.share));
        offsets.set(static_cast<uint8_t>(c.offset));
        EXPECT_EQ(ImageStab4ImageFunc_updateImage(nullptr, env.heap(), dst, src, map,
                                                  c.offset == 128 ? nullptr : static_cast<Image*>(offsets)),
                  kOk);
        EXPECT_EQ(dst.row(3), std::vector<int32_t>(13, c.luma));
        EXPECT_EQ(dst.row(1, 1), std::vector<int32_t>(14, c.chroma));
        EXPECT_EQ(dst.row(4), std::vector<int32_t>(13, 100));
    }
}

}  // namespace
}  // namespace KAV_ENGINE
