/*
 * Checks two sharpening functions on small grey images: QP4_unsharp, which blurs and amplifies the
 * difference, and QPanorama4ImageFunc_unsharp_dir_pel, which works along one line. Flat areas and
 * zero gain must change nothing, edges must overshoot, and working in place or with an executor
 * must give the same bytes as a plain run. Failed calls must leave the destination alone.
 */
#include "qpanorama4/canvas/sharpen.h"

#include "support/test_env.h"
#include "support/test_executor.h"
#include "support/test_image.h"

namespace KAV_ENGINE {
namespace {

TEST(Sharpen, WithoutDetailOrGainNothingChanges) {
    TestEnv env;
    for (int32_t width : {1, 3, 7, 8, 30}) {
        TestImage flat(kUint8, width, 5), noise(kUint8, width, 5);
        flat.set(200);
        noise.noise();
        const TestImage flatBefore = flat, noiseBefore = noise;
        // A large gain on a flat image and a gain of 0 on noise are the two ways to have nothing
        // to add. Source and destination are the same image.
        EXPECT_EQ(QP4_unsharp(nullptr, env.heap(), flat, flat, 1.8, 1.2, 5000, 1), kOk);
        EXPECT_EQ(QP4_unsharp(nullptr, env.heap(), noise, noise, 1.8, 1.2, 0, 0), kOk);
        EXPECT_TRUE(flat == flatBefore && noise == noiseBefore) << width;
    }
}

// An edge overshoots on both sides, most across the direction in which the blurs are narrow.
TEST(Sharpen, RaisesEdges) {
    TestEnv env;
    for (int32_t width : {16, 7}) {  // whole groups of eight, and none
        TestImage edge(kUint8, width, 16);
        edge.fill([](int32_t, int32_t y) { return y < 8 ? 100 : 140; });
        EXPECT_EQ(QP4_unsharp(nullptr, env.heap(), edge, edge, 1.8, 1.2, 256, 1), kOk);
        // Rows 4 and 11 are the fourth from the edge on either side. They must not move, so the
        // blurs may reach three rows at most.
        EXPECT_EQ(edge.at(3, 4), 100);
        EXPECT_LT(edge.at(3, 7), 99);
        EXPECT_GT(edge.at(3, 8), 141);
        EXPECT_EQ(edge.at(3, 11), 140);
    }
}

TEST(Sharpen, InPlaceAndInBandsGiveTheSameImage) {
    TestEnv env(8 << 20);
    TestExecutor executor(env);
    TestImage src(kUint8, 45, 150), apart(kUint8, 45, 150);
    // noise() fills src and hands it back, so inPlace starts as a copy of the same noise.
    TestImage inPlace = src.noise();
    EXPECT_EQ(QP4_unsharp(nullptr, env.heap(), apart, src, 1.8, 1.2, 256, 0), kOk);
    EXPECT_EQ(QP4_unsharp(executor, env.heap(), inPlace, inPlace, 1.8, 1.2, 256, 2), kOk);
    EXPECT_FALSE(inPlace == apart);
    // The run before used another last argument and overwrote its own source, so the image has to
    // be restored first.
    inPlace = src;
    EXPECT_EQ(QP4_unsharp(executor, env.heap(), inPlace, inPlace, 1.8, 1.2, 256, 0), kOk);
    EXPECT_TRUE(inPlace == apart);
    EXPECT_EQ(apart.hash(), 1150775975u);  // on every machine

    EXPECT_EQ(QP4_unsharp(nullptr, env.heap(), TestImage(kUint8, 45, 149), src, 1.8, 1.2, 256, 0),
              kInvalidArgument);
    TestEnv full(256);
    EXPECT_EQ(QP4_unsharp(nullptr, full.heap(), inPlace, src, 1.8, 1.2, 256, 0), kOutOfMemory);
    // Running out of memory must be noticed before the first pixel is written.
    EXPECT_TRUE(inPlace == apart);
}

TEST(Sharpen, DirectionTakesTheLineThroughThePixel) {
    TestImage src(kUint8, 12, 9), dst(kUint8, 12, 9);
    src.set(90);
    src.at(5, 4) = 100;
    src.at(5, 1) = 0;
    EXPECT_EQ(QPanorama4ImageFunc_unsharp_dir_pel(nullptr, dst, src, 2, 0), kOk);
    // The pixel stands 10 above its neighbours on the line. It gains 27, and each neighbour loses
    // 13.
    EXPECT_EQ(dst.row(4), (std::vector<int32_t>{90, 90, 90, 90, 77, 127, 77, 90, 90, 90, 90, 90}));
    EXPECT_EQ(dst.row(3), std::vector<int32_t>(12, 90));
    // A black pixel between pixels of 90 would fall below 0. The result stops at 1.
    EXPECT_EQ(dst.at(5, 1), 1);
    EXPECT_EQ(QPanorama4ImageFunc_unsharp_dir_pel(nullptr, dst, src, 0, -2), kOk);
    EXPECT_EQ(dst.at(4, 4), 90);
    // With the line turned upright, the pixel below changes and the one beside it does not. The
    // negative sign makes no difference, since the line runs both ways.
    EXPECT_EQ(dst.at(5, 5), 77);
    EXPECT_EQ(QPanorama4ImageFunc_unsharp_dir_pel(nullptr, dst, TestImage(kUint8, 11, 9), 2, 0),
              kInvalidArgument);
    for (int32_t reach : {0, 1, 40}) {  // too short, and wider than the image
        EXPECT_EQ(QPanorama4ImageFunc_unsharp_dir_pel(nullptr, dst, src, reach, -reach), kOk);
        // The call must still write: a plain copy of the source replaces the sharpened row left in
        // dst.
        EXPECT_EQ(dst.row(4), src.row(4));
    }
}

}  // namespace
}  // namespace KAV_ENGINE
