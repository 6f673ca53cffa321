#include "motion/gyro_fit.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "motion/gyro_scene.h"
#include "motion/soft_gyro.h"
#include "support/test_env.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kPoints = 40, kOutliers = 4, kWidth = 120, kHeight = 90;

// Points that moved by (3, -2), but for a few that went 10 pixels astray.
class GyroFit : public testing::Test {
  protected:
    GyroFit() {
        construct_SoftGyro(&gyro, env.heap());
        construct_MILsm(&solver, env.heap());
        EXPECT_EQ(MILsm_init(&solver, kRigid, 2), kOk);
        list.count = kPoints;
        for (int32_t i = 0; i < kPoints; ++i) {
            baseX[i] = 10 + 31 * i % 97;
            baseY[i] = 10 + 17 * i % 67;
            curX[i] = (baseX[i] + 3) * 32768;
            curY[i] = (baseY[i] - (i % 10 == 7 ? 12 : 2)) * 32768;
            strength[i] = 100;
        }
        curX[4] = curY[4] = kPointLost;
        list.baseX = baseX;
        list.baseY = baseY;
        list.curX = curX;
        list.curY = curY;
        list.strength = strength;
        list.inlier = inlier;
    }
    ~GyroFit() override {
        destruct_MILsm(&solver);
        destruct_SoftGyro(&gyro);
    }

    TestEnv env;
    SoftGyro gyro;
    MILsm solver;
    SoftGyroFPList list = {};
    int32_t baseX[kPoints], baseY[kPoints], curX[kPoints], curY[kPoints], strength[kPoints],
        inlier[kPoints] = {};
};

TEST_F(GyroFit, EstimatorsCopeWithOutliers) {
    constexpr int32_t kTracked = kPoints - 1;
    const struct {
        int32_t estimator;
        double error;  // outliers pull the single passes by about a pixel
        int32_t inliers;
        Status status;
    } cases[] = {{kFitPlain, 3, 0, kOk},
                 {kFitWeighted, 3, kTracked, kOk},
                 {kFitSampled, 0.8, 0, kUnsupported},
                 {kFitTwoPass, 1e-3, kTracked - kOutliers, kOk},
                 {kFitResidualWeighted, 3, 0, kOk},
                 {kFitLevelsTwoPass, 1e-3, kTracked - kOutliers, kOk},
                 {77, 3, 0, kOk}};
    const Mvec8Real expected = {{1, 0, 3, 0, 1, -2, 0, 0, 1}, {}};
    for (const auto& c : cases) {
        gyro.estimator = c.estimator;
        gyro.failureBits = 0;
        std::fill_n(inlier, kPoints, 0);
        Mvec8Real model;
        Mvec8Real_setIdentity(&model);
        EXPECT_EQ(fitTrackedPoints(&gyro, &model, &list, 1, &solver, kWidth, kHeight), c.status)
            << c.estimator;
        EXPECT_LT(distanceOf(model, expected, kWidth, kHeight), c.error) << c.estimator;
        EXPECT_EQ(std::count(inlier, inlier + kPoints, 1), c.inliers) << c.estimator;
        EXPECT_EQ(gyro.failureBits, 0) << c.estimator;
    }
}

TEST_F(GyroFit, KeepsTheModelWithoutPoints) {
    std::fill_n(curX, kPoints, kPointLost);
    for (const int32_t estimator : {kFitSampled, kFitTwoPass, kFitLevelsTwoPass}) {
        gyro.estimator = estimator;
        gyro.failureBits = 0;
        Mvec8Real model = {{1, 0, 5, 0, 1, 6, 0, 0, 1}, {}};
        fitTrackedPoints(&gyro, &model, &list, 1, &solver, kWidth, kHeight);
        EXPECT_EQ(model.m[2], 5);
        EXPECT_EQ(gyro.failureBits, kGyroSolverFailed);
    }
}

}  // namespace
}  // namespace KAV_ENGINE
