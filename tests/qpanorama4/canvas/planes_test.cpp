/*
 * Checks the functions that work on whole planes: copying, raising zeros to 1, merging two planes
 * into pairs, resizing, and the difference of two images. Where two functions do the same job,
 * they run through the same cases and have to give the same values. Sizes that do not match are
 * cut to the common area by the copies but refused by the difference.
 */
#include "qpanorama4/canvas/planes.h"

#include "support/test_env.h"
#include "support/test_image.h"

namespace KAV_ENGINE {
namespace {

using Bytes = std::vector<int32_t>;

TEST(CanvasPlanes, CopiesCoverTheCommonArea) {
    TestImage src(kUint8, 5, 3), dst(kUint8, 4, 4), pairs(kUint88, 3, 1), pairsOut(kUint88, 2, 2);
    src.fill([](int32_t x, int32_t y) { return x + 10 * y; });
    pairs.fill([](int32_t x, int32_t) { return x + 1; });
    dst.set(9);
    EXPECT_EQ(QPanorama4ImageFunc_cpy_uint8(nullptr, dst, src), kOk);
    // The source has three rows and the copy four columns, so 4 x 3 pixels are written and row 3
    // keeps its 9.
    EXPECT_EQ(dst.row(2), (Bytes{20, 21, 22, 23}));
    EXPECT_EQ(dst.row(3), (Bytes{9, 9, 9, 9}));
    EXPECT_EQ(QPanorama4ImageFunc_cpy_uint88(nullptr, pairsOut, pairs), kOk);
    EXPECT_EQ(pairsOut.row(0), (Bytes{1, 2, 3, 4}));
    EXPECT_EQ(pairsOut.row(1), (Bytes{0, 0, 0, 0}));
    EXPECT_EQ(QP4_max1(nullptr, src, src), kOk);
    EXPECT_EQ(src.row(0), (Bytes{1, 1, 2, 3, 4}));
    EXPECT_EQ(QPanorama4ImageFunc_mergeUV(nullptr, pairsOut, dst, src), kOk);
    // One byte of each plane in turn, from row 1 of both: 10 and 11 of the copy between 10 and 11
    // of its source.
    EXPECT_EQ(pairsOut.row(1), (Bytes{10, 10, 11, 11}));
}

TEST(CanvasPlanes, ResizesAroundPixelCentres) {
    TestEnv env;
    const auto resize = [&](bool twoPasses, TestImage& dst, TestImage& src) {
        return twoPasses ? QPanorama4ImageFunc_resizeImage_uint8(nullptr, env.heap(), dst, src)
                         : QPanorama4ImageFunc_resizeImage(nullptr, dst, src);
    };
    for (bool twoPasses : {false, true}) {
        TestImage noise(kUint8, 21, 5), same(kUint8, 21, 5);
        noise.noise();
        EXPECT_EQ(resize(twoPasses, same, noise), kOk);
        EXPECT_TRUE(same == noise);

        TestImage small(kUint8, 3, 2), large(kUint8, 6, 4), tall(kUint8, 1, 4), none(kUint8, 0, 4);
        small.fill([](int32_t x, int32_t y) { return 40 * x + 100 * y; });
        EXPECT_EQ(resize(twoPasses, large, small), kOk);
        // Pixel x reads the source at (x + 0.5) * 3 / 6 - 0.5. Pixel 1 lies at 0.25 and gives 40 /
        // 4 = 10; pixels 0 and 5 lie at -0.25 and 2.25 and are held to the edge columns.
        EXPECT_EQ(large.row(0), (Bytes{0, 10, 30, 50, 70, 80}));
        EXPECT_EQ(large.row(1), (Bytes{25, 35, 55, 75, 95, 105}));
        EXPECT_EQ(large.row(3), (Bytes{100, 110, 130, 150, 170, 180}));
        EXPECT_EQ(resize(twoPasses, tall, small), kOk);
        // A single column lies over the centre of the three, at 0.5 * 3 - 0.5 = 1.
        EXPECT_EQ(tall.at(0, 0), 40);
        EXPECT_EQ(resize(twoPasses, large, tall), kOk);
        EXPECT_EQ(large.row(2), Bytes(6, tall.at(0, 2)));
        // An empty image is no error, neither as the target nor as the source.
        EXPECT_EQ(resize(twoPasses, none, small), kOk);
        EXPECT_EQ(resize(twoPasses, large, none), kOk);
    }
    TestEnv full(64);
    TestImage src(kUint8, 40, 40), dst(kUint8, 50, 50);
    EXPECT_EQ(QPanorama4ImageFunc_resizeImage_uint8(nullptr, full.heap(), dst, src), kOutOfMemory);
}

TEST(CanvasPlanes, DifferenceIsThatOfTheFarthestChannel) {
    struct Case {
        // The first three are how far `a` lies above `b`. The result is the largest change in red,
        // green or blue, at most 255. A u of 10 moves blue by 1.772 * 10, about 18; luma 90 with u
        // 100 moves it by 90 + 177 = 267, which is cut to 255.
        int32_t luma, u, v, expected;
    };
    for (ImageFormat format : {kYuv420Semiplanar, kYvu420Semiplanar}) {
        for (const Case& c :
             {Case{0, 0, 0, 0}, {-9, 0, 0, 9}, {0, 10, 0, 18}, {0, 0, -20, 28}, {90, 100, 0, 255}}) {
            for (int32_t width : {1, 9, 11, 14}) {
                TestImage a(format, width, 5), b(format, width, 5), dst(kUint8, width, 5), other = dst;
                a.set(100);
                b.set(static_cast<uint8_t>(100 - c.luma));
                b.fill(
                    [&](int32_t x, int32_t) {
                        // U comes first in the pairs of kYuv420Semiplanar and V in those of
                        // kYvu420Semiplanar, so even bytes take u in the one and v in the other.
                        return 128 - ((x % 2 == 0) == (format == kYuv420Semiplanar) ? c.u : c.v);
                    },
                    1);
                EXPECT_EQ(QPanorama4ImageFunc_diff(nullptr, dst, a, b, nullptr), kOk);
                EXPECT_EQ(QPanorama4ImageFunc_diff_pel(nullptr, other, a, b, nullptr), kOk);
                // Five rows leave the last one without a partner on its chroma row, as odd widths
                // do with the last column.
                EXPECT_EQ(dst.row(4), Bytes(width, c.expected));
                EXPECT_TRUE(dst == other);
            }
        }
    }
    TestImage grey(kUint8, 4, 4), yuv(kYuv420Semiplanar, 4, 4), yvu(kYvu420Semiplanar, 4, 4),
        low(kYuv420Semiplanar, 4, 2);
    EXPECT_EQ(QPanorama4ImageFunc_diff(nullptr, grey, grey, grey, nullptr), kUnsupported);
    for (TestImage* other : {&grey, &yvu, &low}) {
        EXPECT_EQ(QPanorama4ImageFunc_diff(nullptr, grey, yuv, *other, nullptr), kInvalidArgument);
    }
    EXPECT_EQ(QPanorama4ImageFunc_diff_pel(nullptr, grey, low, yuv, nullptr), kInvalidArgument);
}

}  // namespace
}  // namespace KAV_ENGINE
