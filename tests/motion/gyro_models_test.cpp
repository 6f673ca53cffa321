#include "motion/gyro_models.h"

#include <gtest/gtest.h>

#include "motion/gyro_scene.h"
#include "motion/lsm/lsm.h"

namespace KAV_ENGINE {
namespace {

constexpr double kAov = 61.0;

TEST(GyroModels, SizeThePyramid) {
    const struct {
        int32_t target, w, h, ratio, levels;  // levels down to 600 pixels
    } cases[] = {{76800, 640, 480, 2, 5},   {76800, 1920, 1080, 5, 6}, {76800, 320, 240, 1, 4},
                 {1000000, 320, 240, 1, 4}, {0, 20, 30, 20, 1},        {100, 0, 0, 1, 0}};
    for (const auto& c : cases) {
        int32_t ratio = 0, levels = -1;
        EXPECT_EQ(SoftGyroUtil_calcShrinkRatio(&ratio, c.target, c.w, c.h), kOk);
        EXPECT_EQ(ratio, c.ratio) << c.w;
        EXPECT_EQ(SoftGyroUtil_calcResoNum(&levels, 600, c.w, c.h), kOk);
        EXPECT_EQ(levels, c.levels) << c.w;
    }
    int32_t ratio = 0;
    EXPECT_EQ(SoftGyroUtil_calcShrinkRatio(&ratio, -1, 640, 480), kInvalidArgument);
    EXPECT_EQ(ratio, 1);
    EXPECT_EQ(SoftGyroUtil_calcResoNum(&ratio, 0, 640, 480), kInvalidArgument);
    EXPECT_EQ(SoftGyroUtil_calcResoNum(&ratio, 1, -4, -3), kInvalidArgument);
}

TEST(GyroModels, ChangeBetweenFullAndWorkingPixels) {
    const int32_t offset[2] = {8, 16};
    const Mvec8Real work = {{1, 0, 3, 0, 1, -2, 0, 0, 1}, {}};
    Mvec8Real full, back;
    ASSERT_EQ(SoftGyroUtil_similarTransform(&full, &work, offset, 4, 0), kOk);
    EXPECT_NEAR(full.m[2] / full.m[8], 12, 1e-12);
    EXPECT_NEAR(full.m[5] / full.m[8], -8, 1e-12);
    ASSERT_EQ(SoftGyroUtil_similarTransform(&back, &full, offset, 4, 1), kOk);
    EXPECT_LT(distanceOf(back, work, 100, 100), 1e-9);
}

// A level-by-level model of a camera's turn is the turn of that level's camera.
TEST(GyroModels, ScaleRotationsAndHomographies) {
    const GyroCamera from = {80, 60, kAov}, to = {320, 240, kAov};
    const Turn turn = {3, -2, 4};
    const Mvec8Real small = from.motion(turn), large = to.motion(turn);
    Mvec8Real scaled;
    ASSERT_EQ(SoftGyroUtil_scaleMvec(&scaled, &small, 80, 60, 2, 320, 240, 0, kAov, kCameraRotation), kOk);
    EXPECT_LT(distanceOf(scaled, large, 320, 240), 1e-6);
    for (const int32_t level : {2, -1}) {
        ASSERT_EQ(SoftGyroUtil_scaleMvec(&scaled, &small, 80, 60, level, 320, 240, 0, kAov, kHomography),
                  kOk);
        EXPECT_LT(distanceOf(scaled, large, 320, 240), 1e-6);
        ASSERT_EQ(SoftGyroUtil_scaleMvec(&scaled, &large, 320, 240, 0, 80, 60, level, kAov, kHomography),
                  kOk);
        EXPECT_LT(distanceOf(scaled, small, 80, 60), 1e-6);
    }
}

TEST(GyroModels, TurnByAShift) {
    const GyroCamera camera = {320, 240, kAov};
    const double focal = cameraOf(320, 240, kAov).focal;
    const Mvec8Real start = camera.motion({1, 2, 3});
    Mvec8Real turned;
    ASSERT_EQ(SoftGyroUtil_shift8R(&turned, &start, focal * 0.01, -focal * 0.02, 320, 240, kAov), kOk);
    constexpr double kDegrees = 180 / M_PI;
    EXPECT_LT(distanceOf(turned, camera.motion({1 + 0.01 * kDegrees, 2 + 0.02 * kDegrees, 3}), 320, 240),
              1e-6);
}

}  // namespace
}  // namespace KAV_ENGINE
