/*
 * Checks the aligner from the choice of its pyramid levels to the motions it fits, and two of its
 * block kernels directly. The usual path is to initialise the aligner, hand over each image with
 * QPanorama4Align_setImage, call QPanorama4Align_solve and read one motion for each image. The
 * expected motions are known because the pictures are drawn through their inverses. The order of
 * the work is checked through the lines of the timing log.
 */
#include "qpanorama4/camera/align.h"

#include <gtest/gtest.h>

#include "qpanorama4/camera/align_scene.h"
#include "support/test_env.h"
#include "support/timing_log.h"

namespace KAV_ENGINE {
namespace {

TEST(Align, ChoosesItsLevels) {
    TestEnv env(4096);
    // The sizes fit a rule that halves the shorter side as long as it stays at 16 or more: 480,
    // 240, 120, 60, 30 makes five levels, while 31 would drop to 15 and keeps one. There is at
    // least one level and there are at most ten; 20000 would otherwise reach an eleventh with 19
    // pixels.
    const int32_t cases[][3] = {{640, 480, 5}, {32, 32, 2},     {31, 31, 1},
                                {1, 1, 1},     {4000, 4000, 8}, {20000, 20000, 10}};
    for (const auto& [width, height, levels] : cases) {
        Align align(env, width, height, 2);
        EXPECT_EQ(levels, align->levelCount) << width << " x " << height;
        EXPECT_EQ(width, align->rect[kRight]);
        // The 11 here is the number of images, which is more than the aligner takes.
        EXPECT_EQ(kInvalidArgument, QPanorama4Align_init(align, width, height, nullptr, 11));
    }
}

TEST(Align, PrintsALineForEachStepOfEachLevel) {
    constexpr int32_t kSide = 64;  // three levels, of which the coarsest is fitted twice
    TestEnv env;
    ScopedImage image(env);
    ASSERT_EQ(kOk, image.init(kUint8, kSide, kSide));
    draw(image, [](double x, double y) { return Point{x, y}; });
    Align align(env, kSide, kSide, 2);
    const TimingLog log([&] {
        for (int32_t i = 0; i < 2; ++i) EXPECT_EQ(kOk, QPanorama4Align_setImage(align, image, i));
        EXPECT_EQ(kOk, QPanorama4Align_solve(align));
    });
    // Both pyramids are built from fine to coarse when the images are set.
    EXPECT_EQ(log.tagsOf("kav_zlv3_QPanorama4AlignImage_createPyramid"), "0000 0001 0002 0000 0001 0002");
    EXPECT_EQ(log.tagsOf("calc_basefeat"), "- - -");
    // Solving runs the other way, from level 2 down to level 0. The coarsest level prints eight
    // lines before its summary, the finer ones five each.
    EXPECT_EQ(log.tagsOf("kav_zlv3_QPanorama4Align_solve"),
              "- - - "
              "0002 0002 0002 0002 0002 0002 0002 0002 2 "
              "0001 0001 0001 0001 0001 1 "
              "0000 0000 0000 0000 0000 0 -");
    EXPECT_EQ(log.tagsOf("kav_zlv3_QPanorama4Align_calcMvec"),
              "- 0002 0002 0002 0002 0002 0002 - "  // nothing to warp yet
              "- 0002 0002 0002 0002 0002 0002 0002 - "
              "- 0001 0001 0001 0001 0001 0001 0001 - "
              "- 0000 0000 0000 0000 0000 0000 0000 -");
}

TEST(Align, FitsOneMotionForEachImage) {
    constexpr int32_t kWidth = 320, kHeight = 240;
    TestEnv env(4 << 20);
    // The second motion takes (40, 40) to (40.4 - 0.8 + 4, 0.8 + 40.4 - 3) = (43.6, 38.2). The
    // first image does not move and serves as the reference for the others.
    const Mvec8Real motions[] = {
        kIdentity, {{1.01, -0.02, 4, 0.02, 1.01, -3, 0, 0, 1}, {}}, {{1, 0, -5.5, 0, 1, 2.25, 0, 0, 1}, {}}};
    ScopedImage images[] = {ScopedImage(env), ScopedImage(env), ScopedImage(env)};
    Align align(env, kWidth, kHeight, 3);
    align->solverType = kSimilarity;
    for (int32_t i = 0; i < 3; ++i) {
        ASSERT_EQ(kOk, images[i].init(kUint8, kWidth, kHeight));
        Mvec8Real back;
        // A pixel at (x, y) shows the texture at the point that the motion brings there, hence the
        // inverse.
        Mvec8Real_inv(&back, &motions[i]);
        draw(images[i], [&](double x, double y) {
            Point p;
            Mvec8Real_trans2DReal(&back, &p.x, &p.y, x, y);
            return p;
        });
        ASSERT_EQ(kOk, QPanorama4Align_setImage(align, images[i], i));
    }
    ASSERT_EQ(kOk, QPanorama4Align_solve(align));
    for (int32_t i = 0; i < 3; ++i) {
        // Compares where four points near the corners land, not the matrix entries: an error of
        // 0.001 in the scale already moves x = 280 by 0.28 pixels.
        for (const auto& [x, y] : {std::pair{40, 40}, {280, 40}, {40, 200}, {280, 200}}) {
            Point expected, found;
            Mvec8Real_trans2DReal(&motions[i], &expected.x, &expected.y, x, y);
            Mvec8Real_trans2DReal(&align->motions[i], &found.x, &found.y, x, y);
            EXPECT_NEAR(expected.x, found.x, 0.25) << "image " << i;
            EXPECT_NEAR(expected.y, found.y, 0.25) << "image " << i;
        }
    }
    for (const MILsmType type : {kCameraRotation, kFixedCameraRotation}) {
        align->solverType = type;
        EXPECT_EQ(kUnsupported, QPanorama4Align_solve(align));
    }
}

TEST(AlignKernels, AFlatBaseHasNoStructure) {
    TestEnv env;
    ScopedImage base(env), target(env), tensorInv(env), strength(env);
    ASSERT_EQ(kOk, base.init(kUint8, 24, 16));
    ASSERT_EQ(kOk, target.init(kUint8, 24, 16));
    for (int32_t y = 0; y < 16; ++y) {
        std::fill_n(rowOf(base, y), 24, 90);
        std::fill_n(rowOf(target, y), 24, 94);
    }
    const AlignWorkers workers = {env.heap(), nullptr, nullptr};
    const ResidualWeights weights;
    EXPECT_EQ(1025.0f, weights.of[0]);
    EXPECT_EQ(1.0f, weights.of[255]);
    // Has to come before measureBlocks, which reads the tensors and strengths written here.
    ASSERT_EQ(kOk, analyseBlocks(workers, tensorInv, strength, base, nullptr));
    // The counts fit blocks of 8 pixels at steps of 4: (24 - 8) / 4 + 1 = 5 across and (16 - 8) /
    // 4 + 1 = 3 down.
    EXPECT_EQ(5, strength->width);
    EXPECT_EQ(3, strength->height);
    EXPECT_EQ(1, rowOf(strength, 2)[4]);
    const auto* inverse = reinterpret_cast<const float*>(rowOf(tensorInv, 1));
    EXPECT_FLOAT_EQ(128.0f / 186624.0f, inverse[0]);
    EXPECT_EQ(0.0f, inverse[1]);
    BlockMotion motion(env.heap());
    ASSERT_EQ(kOk, measureBlocks(workers, &motion, tensorInv, strength, base, target, nullptr, weights.of));
    // A flow of 128 stands for no motion, which is all that two flat images can give.
    EXPECT_EQ(128, rowOf(motion.flow, 1)[3]);
    // The images differ by 4 levels, which gives 16 * (32 - 16) / 8 = 32. With a difference of 2
    // the bracket would be 0.
    EXPECT_EQ(16 * (128 * 4 / 16 - 16) / 8, rowOf(motion.residual, 1)[3]);  // two levels cost nothing
}

}  // namespace
}  // namespace KAV_ENGINE
