/*
 * Checks a list of tracked points against small pictures whose texture is shifted by a known
 * amount. Points go from a plain feature list into the tracked list through SoftGyroFPList_set. An
 * update then follows them into a shifted picture, starting where a given motion predicts them, or
 * adds up how far they stray from a motion. The fixture takes the memory of both lists from one
 * test heap, and the tests compare positions as fixed point numbers with 15 fractional bits.
 */
#include "motion/tracked_points.h"

#include <gtest/gtest.h>

#include "motion/feature_points.h"
#include "motion/gyro_scene.h"
#include "support/test_env.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kSize = 48;
constexpr int32_t kRadii[] = {3, 3};

GreyImage scene(double dx, double dy) {
    return movedTexture(kSize, dx, dy);
}

Mvec8Real shiftBy(double dx, double dy) {
    return {{1, 0, dx, 0, 1, dy, 0, 0, 1}, {}};
}

class TrackedPoints : public testing::Test {
  protected:
    TrackedPoints() {
        construct_SoftGyroFPList(&list, env.heap());
        construct_FeatPntList(&points, 16, env.heap());
    }
    ~TrackedPoints() override {
        // The body runs before the members are destroyed, so the heap behind both lists still
        // exists here.
        destruct_SoftGyroFPList(&list);
        destruct_FeatPntList(&points);
    }

    void addPoint(int32_t x, int32_t y) {
        FeatPnt point = {};
        point.x = x;
        point.y = y;
        point.strength = 40;
        FeatPntList_add(&points, &point);
    }

    TestEnv env;
    SoftGyroFPList list;
    FeatPntList points;
    GreyImage base = scene(0, 0);
};

TEST_F(TrackedPoints, DropsWhatCannotBeTracked) {
    // The picture is 48 wide, so the candidates are 3, 4, 20, 43 and 44. The two that lie only 3
    // pixels from the first or last column are dropped; 4, 20 and 43 stay in their order.
    for (const int32_t x : {3, 4, 20, kSize - 5, kSize - 4}) addPoint(x, 20);
    ASSERT_EQ(SoftGyroFPList_set(&list, &points, base, kTrackMatch), kOk);
    ASSERT_EQ(list.count, 3);
    EXPECT_EQ(list.baseX[0], 4);
    EXPECT_EQ(list.baseX[2], kSize - 5);
    EXPECT_EQ(list.curX[1], kPointLost);
    // A call without a picture fails and leaves the earlier contents as they were.
    EXPECT_EQ(SoftGyroFPList_set(&list, &points, nullptr, kTrackMatch), kInvalidArgument);
    EXPECT_EQ(list.count, 3);
}

TEST_F(TrackedPoints, AreFollowedFromTheirPrediction) {
    for (const int32_t x : {10, 24, 38}) addPoint(x, 24);
    ASSERT_EQ(SoftGyroFPList_set(&list, &points, base, kTrackHybridReliability), kOk);
    // The texture really moves by (-8, 1) while the prediction says (-6, 0), so the search has to
    // find the remaining (-2, 1). The point at 24 must end at 16 and the one at 38 at 30, both on
    // row 25.
    GreyImage frame = scene(-8, 1);
    const Mvec8Real near = shiftBy(-6, 0);
    int32_t table[256];
    for (int32_t i = 0; i < 256; ++i) table[i] = i;
    for (const bool onPatches : {false, true}) {
        const Status status = onPatches ? SoftGyroFPList_updatePos2(&list, frame, &near, kRadii, 0, 0, table)
                                        : SoftGyroFPList_updatePos(&list, frame, &near, kRadii, nullptr);
        ASSERT_EQ(status, kOk);
        for (const int32_t i : {1, 2}) {
            EXPECT_EQ(list.curX[i], (list.baseX[i] - 8) << 15);
            EXPECT_EQ(list.curY[i], 25 << 15);
            EXPECT_GT(list.strength[i], 0);
        }
    }
    EXPECT_EQ(list.curX[0], kPointOutside);  // its patch leaves the image

    // Three pixels are the border.
    const Mvec8Real toBorder = shiftBy(-7, 0), beyond = shiftBy(-7.001, 0);
    // From 10 this motion leads to exactly 3, where a patch of radius 3 still fits. The other one
    // leads to 2.999, which already counts as outside.
    ASSERT_EQ(SoftGyroFPList_updatePos(&list, base, &toBorder, kRadii, nullptr), kOk);
    EXPECT_EQ(list.curX[0], 3 << 15);
    ASSERT_EQ(SoftGyroFPList_updatePos(&list, base, &beyond, kRadii, nullptr), kOk);
    EXPECT_EQ(list.curX[0], kPointOutside);

    // With a lens that moves everything by (2, 1), which the motion does not change.
    int32_t calls = 0;
    list.lensContext = &calls;
    list.lensForward = [](void*, double* x, double* y, double px, double py, double, double, double) {
        *x = px + 2;
        *y = py + 1;
        return kOk;
    };
    list.lensBackward = [](void* context, double* x, double* y, double px, double py, double w, double,
                           double scale) {
        // The scale is the reciprocal of half the diagonal: for a square of 48 pixels that is 1 /
        // 33.94.
        EXPECT_NEAR(scale * w * std::sqrt(0.5), 1, 1e-9);
        ++*static_cast<int32_t*>(context);
        *x = px - 2;
        *y = py - 1;
        return kOk;
    };
    ASSERT_EQ(SoftGyroFPList_updatePos(&list, frame, &near, kRadii, nullptr), kOk);
    EXPECT_EQ(list.curX[1], 16 << 15);
    EXPECT_EQ(calls, 3);
}

TEST_F(TrackedPoints, GatherTheirResiduals) {
    addPoint(20, 20);
    addPoint(30, 30);
    ASSERT_EQ(SoftGyroFPList_set(&list, &points, base, kTrackMatch), kOk);
    // Puts the first point one pixel right of its base by hand. The second keeps the kPointLost
    // that set gave it, so it must gather no residual.
    list.curX[0] = 21 << 15;
    list.curY[0] = 20 << 15;
    const Mvec8Real still = shiftBy(0, 0);
    for (int32_t i = 0; i < 2; ++i) EXPECT_EQ(SoftGyroFPList_updateSt(&list, &still), kOk);
    EXPECT_EQ(list.updateCount, 2);
    // One pixel counts as 32 in each of the two updates.
    EXPECT_EQ(list.residualStats[0].sum, 64);
    EXPECT_EQ(list.residualStats[0].count, 2);
    EXPECT_EQ(list.residualStats[1].count, 0);

    SoftGyroFPList copy;
    construct_SoftGyroFPList(&copy, env.heap());
    EXPECT_EQ(SoftGyroFPList_copy(&copy, &list), kOk);
    EXPECT_EQ(copy.count, 2);
    EXPECT_EQ(copy.curX[0], 21 << 15);
    EXPECT_EQ(copy.residualStats[0].sum, 64);
    destruct_SoftGyroFPList(&copy);
}

TEST_F(TrackedPoints, AreEmptyWithoutMemory) {
    for (int32_t i = 0; i < 16; ++i) addPoint(10 + i, 20);
    TestEnv small(4096);
    SoftGyroFPList starved;
    construct_SoftGyroFPList(&starved, small.heap());
    EXPECT_EQ(SoftGyroFPList_set(&starved, &points, base, kTrackMatch), kOutOfMemory);
    EXPECT_EQ(starved.count, 0);
}

}  // namespace
}  // namespace KAV_ENGINE
