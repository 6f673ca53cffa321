#include "motion/soft_gyro.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "gyro_scene.h"
#include "motion/gyro_fit.h"
#include "motion/gyro_models.h"

namespace KAV_ENGINE {
namespace {

constexpr VirtualCamera kCamera = {320, 240, 61.0};

// A gyro with the settings of the panorama's rotation estimator.
class GyroTest : public testing::Test {
  protected:
    GyroTest() {
        construct_SoftGyro(&gyro, heap);
        gyro.targetPixels = kCamera.width * kCamera.height;
        gyro.modelType = kCameraRotation;
        gyro.estimator = kFitTwoPass;
        gyro.outlierLimit = 6;
        gyro.normalizeLevel0 = 0;
    }
    ~GyroTest() override {
        EXPECT_EQ(destruct_SoftGyro(&gyro), kOk);
        EXPECT_EQ(Heap2_getUsedSize(heap), 0u);
    }

    void start() {
        ASSERT_EQ(SoftGyro_init(&gyro, kCamera.width, kCamera.height), kOk);
        ASSERT_EQ(SoftGyro_setBaseImage(&gyro, base), kOk);
    }

    int32_t failures() {
        int32_t code = -1;
        EXPECT_EQ(SoftGyro_getFailureCode(&gyro, &code), kOk);
        return code;
    }

    // How far the measured motion to a frame is from the true one, in pixels.
    double errorOf(Turn turn) {
        EXPECT_EQ(SoftGyro_addImage(&gyro, kCamera.picture(turn)), kOk);
        Mvec8Real motion;
        EXPECT_EQ(SoftGyro_outputMvecReal(&gyro, &motion), kOk);
        return distanceOf(motion, kCamera.motion(turn), kCamera.width, kCamera.height);
    }

    TestEnv heap;
    SoftGyro gyro;
    GreyImage base = kCamera.picture({});
};

TEST_F(GyroTest, FindsTheTurnsOfACamera) {
    start();
    for (const Turn turn : {Turn{0, 0, 0}, {0.7, 0, 0}, {2, -1, 0.5}, {4, -2, 1.5}, {6, 0, 0}}) {
        EXPECT_LT(errorOf(turn), 0.5) << turn.yaw << ' ' << turn.pitch << ' ' << turn.roll;
        EXPECT_EQ(failures(), 0);
    }
}

}  // namespace
}  // namespace KAV_ENGINE
