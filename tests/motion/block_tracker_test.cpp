#include "motion/block_tracker.h"

#include <gtest/gtest.h>

#include <cstring>

#include "motion/gyro_scene.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kSize = 40;

GreyImage scene(double dx, double dy) {
    return movedTexture(kSize, dx, dy);
}

class BlockTracker : public testing::TestWithParam<int32_t> {
  protected:
    BlockTracker() { EXPECT_EQ(SoftGyroBlock_getFuncTbl(&tracker, GetParam()), kOk); }

    SoftGyroBlockFuncTbl tracker;
    SoftGyroBlockHybrid record = {};
    GreyImage base = scene(0, 0);
};

TEST_P(BlockTracker, FollowsABlock) {
    constexpr int32_t kRadii[] = {3, 3};
    constexpr double kFound = 0.1, kLost = -1;
    const struct {
        double dx, dy;
        int32_t strength;  // selects the inner tracker of the hybrids
        double tolerance;
    } cases[] = {
        {0, 0, 10, kFound}, {0, 0, 90, kFound}, {2, -1, 10, kFound}, {1, 1, 90, kFound}, {-9, 9, 10, kLost}};
    for (const auto& c : cases) {
        ASSERT_EQ(tracker.init(&record, base, 20, 20, c.strength), kOk);
        int32_t x = 20 << 15, y = 20 << 15, reliability = -1;
        EXPECT_EQ(tracker.alignment(&record, scene(c.dx, c.dy), &x, &y, kRadii, &reliability), kOk);
        const double error = std::hypot(x / 32768.0 - 20 - c.dx, y / 32768.0 - 20 - c.dy);
        if (c.tolerance == kLost) {
            EXPECT_GT(error, 4);
        } else {
            EXPECT_LE(error, c.tolerance) << c.dx << ' ' << c.dy << ' ' << c.strength;
        }
    }
}

TEST_P(BlockTracker, RestoresItsPackedForm) {
    for (const int32_t strength : {10, 90}) {
        ASSERT_EQ(tracker.init(&record, base, 12, 9, strength), kOk);
        uint8_t packed[140], again[140];
        const int32_t size = tracker.getPackedSize(&record);
        ASSERT_LE(size, 140);
        ASSERT_EQ(tracker.pack(&record, packed, 12, 9, strength), kOk);

        SoftGyroBlockHybrid restored;
        int32_t x, y, restoredStrength;
        ASSERT_EQ(tracker.unpack(&restored, &x, &y, &restoredStrength, packed), kOk);
        EXPECT_EQ(x, 12);
        EXPECT_EQ(y, 9);
        EXPECT_EQ(restoredStrength, strength);
        ASSERT_EQ(tracker.pack(&restored, again, x, y, restoredStrength), kOk);
        EXPECT_EQ(memcmp(packed, again, size), 0);
    }
}

INSTANTIATE_TEST_SUITE_P(Types, BlockTracker, testing::Range(0, 5));

TEST(BlockTrackers, HaveFiveTypes) {
    SoftGyroBlockFuncTbl tracker;
    for (const int32_t type : {5, -1}) {
        EXPECT_EQ(SoftGyroBlock_getFuncTbl(&tracker, type), kInvalidArgument);
        EXPECT_EQ(tracker.init, nullptr);
    }
}

TEST(BlockTrackers, MatchingNeedsAWholeBlock) {
    GreyImage base = scene(0, 0);
    SoftGyroBlockBM7x7 record;
    EXPECT_EQ(SoftGyroBlockBM7x7_init(&record, base, 3, kSize - 4, 0), kOk);
    EXPECT_EQ(SoftGyroBlockBM7x7_init(&record, base, 2, 20, 0), kFailure);
    EXPECT_EQ(SoftGyroBlockBM7x7_init(&record, base, 20, kSize - 3, 0), kFailure);

    // A search square that leaves the image keeps the prediction.
    ASSERT_EQ(SoftGyroBlockBM7x7_init(&record, base, 20, 20, 0), kOk);
    constexpr int32_t kRadius = 3;
    int32_t x = 5 << 15 | 77, y = 20 << 15, reliability = 9;
    EXPECT_EQ(SoftGyroBlockBM7x7_alignmentWithRel(&record, base, &x, &y, &kRadius, &reliability), kOk);
    EXPECT_EQ(x, 5 << 15 | 77);
    EXPECT_EQ(reliability, 9);
}

TEST(BlockTrackers, ReliabilityIsTheGapToTheNextBest) {
    // One bright column: matches one pixel off differ by 2 * 7 * 98 grey levels less the difference of the
    // means.
    GreyImage base(kSize, kSize, [](int32_t x, int32_t) { return x == 20 ? 98 : 0; });
    SoftGyroBlockBM7x7 record;
    ASSERT_EQ(SoftGyroBlockBM7x7_init(&record, base, 20, 20, 0), kOk);
    constexpr int32_t kNone = 0, kOne = 1;
    int32_t x = 20 << 15, y = 20 << 15, reliability = -1;
    SoftGyroBlockBM7x7_alignmentWithRel(&record, base, &x, &y, &kOne, &reliability);
    EXPECT_EQ(reliability, 0);  // the same column one pixel lower matches as well
    SoftGyroBlockBM7x7_alignmentWithRel(&record, base, &x, &y, &kNone, &reliability);
    EXPECT_EQ(reliability, 255);  // nothing to compare with
}

TEST(BlockTrackers, GradientsMustConstrainBothDirections) {
    const struct {
        int32_t slopeX, slopeY;
        Status status;
    } cases[] = {{0, 0, kFailure}, {5, 0, kFailure}, {6, 1, kFailure}, {5, 1, kOk}, {2, 2, kOk}};
    for (const auto& c : cases) {
        GreyImage base(kSize, kSize, [&](int32_t x, int32_t y) { return c.slopeX * x + c.slopeY * y; });
        SoftGyroBlockICIA7x7 record;
        EXPECT_EQ(SoftGyroBlockICIA7x7_init(&record, base, 20, 20, 0), c.status)
            << c.slopeX << ' ' << c.slopeY;
    }
}

TEST(BlockTrackers, GradientsFollowFractionsOfAPixel) {
    GreyImage base = scene(0, 0);
    SoftGyroBlockICIA7x7 record;
    ASSERT_EQ(SoftGyroBlockICIA7x7_init(&record, base, 20, 20, 0), kOk);
    constexpr int32_t kRadius = 3;
    for (const double shift : {0.25, 0.5, -0.75, 1.3}) {
        int32_t x = 20 << 15, y = 20 << 15;
        SoftGyroBlockICIA7x7_alignment(&record, scene(shift, -shift / 2), &x, &y, &kRadius, nullptr);
        EXPECT_NEAR(x / 32768.0 - 20, shift, 0.1);
        EXPECT_NEAR(y / 32768.0 - 20, -shift / 2, 0.1);
    }
}

}  // namespace
}  // namespace KAV_ENGINE
