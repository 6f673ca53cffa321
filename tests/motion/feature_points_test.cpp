#include "motion/feature_points.h"

#include <gtest/gtest.h>

#include "motion/gyro_scene.h"
#include "support/test_env.h"

namespace KAV_ENGINE {
namespace {

class FeaturePoints : public testing::Test {
  protected:
    FeaturePoints() { EXPECT_EQ(construct_FeatPntList(&list, 64, env.heap()), kOk); }
    ~FeaturePoints() override { EXPECT_EQ(destruct_FeatPntList(&list), kOk); }

    TestEnv env;
    FeatPntList list;
};

TEST_F(FeaturePoints, FindsTheCornersOfASquare) {
    for (const int32_t contrast : {20, 190, 255}) {
        GreyImage image(64, 64, [=](int32_t x, int32_t y) {
            return x >= 20 && x < 44 && y >= 20 && y < 44 ? contrast : 0;
        });
        ASSERT_EQ(calcFeatPntList(&list, image, 16, 7, 0, 16384, 4), kOk);
        ASSERT_EQ(list.count, 4) << contrast;
        for (int32_t i = 0; i < 4; ++i) {
            const FeatPnt& point = list.points[i];
            EXPECT_NEAR(std::abs(point.x - 31.5), 12, 4);
            EXPECT_NEAR(std::abs(point.y - 31.5), 12, 4);
            EXPECT_GE(point.strength, contrast / 4);
        }
    }
}

TEST_F(FeaturePoints, FindsNothingWithoutCorners) {
    GreyImage ramp(64, 64, [](int32_t x, int32_t y) { return x + 2 * y; });
    GreyImage narrow(23, 100, [](int32_t x, int32_t y) { return x * y; });
    for (Image* image : {static_cast<Image*>(ramp), static_cast<Image*>(narrow)}) {
        EXPECT_EQ(calcFeatPntList(&list, image, 16, 7, 1, 16384, 4), kOk);
        EXPECT_EQ(list.count, 0);
    }
    ramp->format = kInt16;
    EXPECT_EQ(calcFeatPntList(&list, ramp, 16, 7, 0, 16384, 4), kInvalidArgument);
}

TEST_F(FeaturePoints, DividesCellsUntilTheListIsFull) {
    GreyImage image(96, 96, [](int32_t x, int32_t y) { return texture(x / 4.0, y / 4.0, 0); });
    for (const int32_t maxPoints : {10, 40}) {
        ASSERT_EQ(calcFeatPntList(&list, image, maxPoints, 7, 0, 16384, 4), kOk);
        const int32_t whole = list.count;
        ASSERT_EQ(calcFeatPntList(&list, image, maxPoints, 7, 1, 16384, 4), kOk);
        EXPECT_GE(list.count, whole);
        EXPECT_LE(list.count, maxPoints);
        for (int32_t i = 1; i < list.count; ++i)
            EXPECT_GE(list.points[i - 1].strength, list.points[i].strength);
    }
}

TEST_F(FeaturePoints, SortsByStrengthAndKeepsTheOrderOfEqualOnes) {
    for (const int32_t strength : {5, 9, 5, 9}) {
        FeatPnt point = {};
        point.strength = strength;
        point.x = list.count;
        EXPECT_EQ(FeatPntList_add(&list, &point), point.x + 1);
    }
    ASSERT_EQ(FeatPntList_strip(&list, 3), kOk);
    ASSERT_EQ(list.count, 3);
    EXPECT_EQ(list.points[0].x, 1);
    EXPECT_EQ(list.points[1].x, 3);
    EXPECT_EQ(list.points[2].x, 0);
    EXPECT_EQ(FeatPntList_strip(&list, 0), kInvalidArgument);
}

TEST_F(FeaturePoints, TakeTheLastOfEqualSamples) {
    ScopedImage feat(env);
    ASSERT_EQ(feat.init(kInt32, 8, 8), kOk);
    auto* samples = reinterpret_cast<int32_t*>(feat->plane0);
    std::fill_n(samples, 64, 0);
    samples[8 + 2] = samples[2 * 8 + 1] = 65536;
    const int32_t cell[4] = {0, 0, 8, 8}, flat[4] = {8, 8, 16, 16};
    ASSERT_EQ(FeatPntList_addFeatPnt(&list, cell, feat, 2, 0, 16384), 1);
    EXPECT_EQ(list.points[0].x, 2);
    EXPECT_EQ(list.points[0].y, 4);
    EXPECT_EQ(list.points[0].strength, 8);
    EXPECT_EQ(FeatPntList_addFeatPnt(&list, flat, feat, 2, 0, 16384), kInvalidState);
    const int32_t beyond[] = {0, 0, 2 * feat->width + 2, 2};
    EXPECT_EQ(FeatPntList_addFeatPnt(&list, beyond, feat, 2, 0, 16384), kInvalidArgument);

    // The cell's quadrants hold one sample each way: upper right and lower left.
    ASSERT_EQ(FeatPntList_div(&list, 0, feat, 2, 16384), kOk);
    ASSERT_EQ(list.count, 2);
    EXPECT_EQ(FeatPntList_div(&list, 1, feat, 4, 16384), kInvalidState);
}

}  // namespace
}  // namespace KAV_ENGINE
