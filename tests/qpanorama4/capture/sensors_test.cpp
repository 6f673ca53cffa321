#include "qpanorama4/capture/sensors.h"

#include "qpanorama4/camera/angles.h"
#include "qpanorama4/capture/qpanorama4.h"
#include "support/test_env.h"
#include "support/test_image.h"

namespace KAV_ENGINE {
namespace {

Mvec8Real turned(double x, double y, double z) {
    return aboutZ(z) * aboutY(y) * aboutX(x);
}

void expectNear(const Mvec8Real& expected, const Mvec8Real& actual) {
    for (int32_t i = 0; i < 9; ++i) EXPECT_NEAR(expected.m[i], actual.m[i], 1e-9) << "entry " << i;
}

class SensorsTest : public testing::Test {
  protected:
    SensorsTest() { construct_QPanorama4(&panorama_, env_); }
    ~SensorsTest() override { destruct_QPanorama4(&panorama_); }

    TestEnv env_;
    QPanorama4 panorama_;
};

TEST_F(SensorsTest, AddUpTheGyroscopeBetweenFrames) {
    constexpr int64_t kTenMillis = 10'000'000;
    const kavori_Zelvan3_GyroscopeData samples[] = {{kTenMillis, 0.0, 0.0, 9.0},
                                                    {2 * kTenMillis, 0.0, 0.0, 1.0}};
    QPanorama4_setGyroscopeData(&panorama_, samples, 2);
    EXPECT_EQ(1, panorama_.sensorPending);
    expectNear(turned(0.0, 0.0, 0.01), panorama_.relativeSensor);

    restartSensors(&panorama_);
    const kavori_Zelvan3_GyroscopeData next = {5 * kTenMillis, 1.0, 0.0, 0.0};  // since the last sample
    QPanorama4_setGyroscopeData(&panorama_, &next, 1);
    const double vector[] = {1.0, 0.0, 0.0};  // of no use beside a gyroscope
    QPanorama4_setRotationVector(&panorama_, vector);
    expectNear(turned(0.0, 0.03, 0.0), panorama_.relativeSensor);
}

TEST_F(SensorsTest, TakeTheRotationVectorFromTheLastFrameOn) {
    const double still[] = {0.0, 0.0, 0.0}, upsideDown[] = {1.0, 0.0, 0.0};
    QPanorama4_setRotationVector(&panorama_, upsideDown);
    expectNear({{0, 1, 0, 0, 0, -1, -1, 0, 0}, {}}, panorama_.sensorLatest);
    expectNear(turned(0.0, 0.0, 0.0), panorama_.relativeSensor);  // there is no frame yet
    QPanorama4_setRotationVector(&panorama_, still);
    expectNear(turned(0.0, 0.0, 0.0), panorama_.relativeSensor);

    panorama_.processedFrames = 1;
    const double turnedLeft[] = {0.0, 0.0, 0.1};
    QPanorama4_setRotationVector(&panorama_, turnedLeft);
    Mvec8Real back = panorama_.relativeSensor;
    restartSensors(&panorama_);
    QPanorama4_setRotationVector(&panorama_, still);
    expectNear(turned(0.0, 0.0, 0.0), back * panorama_.relativeSensor);
}

TEST_F(SensorsTest, ScaleTheRollOnly) {
    const double angles[3] = {0.1, -0.4, 0.2};
    const Mvec8Real rotation = turned(angles[0], angles[1], angles[2]);
    Mvec8Real same, scaled;
    QPanorama4_ScaleRotationMvec_horizontal(&panorama_, &same, &rotation, 0.0, 0.0, 1.0);
    expectNear(rotation, same);
    QPanorama4_ScaleRotationMvec_vertical(&panorama_, &same, &rotation, 1.0, 1.0, 1.0);
    expectNear(rotation, same);
    QPanorama4_ScaleRotationMvec_vertical(&panorama_, &scaled, &rotation, 1.0, 1.0, 0.5);
    expectNear(turned(angles[0], angles[1], 0.5 * angles[2]), scaled);
}

TEST_F(SensorsTest, UseGravityForUprightDevicesOnly) {
    QPanorama4_setInitialRotationByGravity(&panorama_, 0.0, 0.0, 9.8);
    expectNear(turned(0.0, 0.0, 0.0), panorama_.gravityRotation);
    panorama_.outputRotation = 90;
    QPanorama4_setInitialRotationByGravity(&panorama_, 0.0, 0.0, 9.8);
    expectNear(turned(0.0, -kPi / 2.0, 0.0), panorama_.gravityRotation);
    EXPECT_NEAR(-kPi / 2.0, panorama_.imageStage.queue.pitchOffset, 1e-12);
    panorama_.sweepSense = kSceneLeft;  // up or down for the user
    QPanorama4_setInitialRotationByGravity(&panorama_, 0.0, 0.0, 9.8);
    expectNear(turned(0.0, 0.0, 0.0), panorama_.gravityRotation);
}

TEST_F(SensorsTest, ChooseOneLensModel) {
    const int32_t& tableSize = panorama_.imageStage.queue.lens.tableSize;
    EXPECT_EQ(kOk, QPanorama4_setDistortionCorrectionParam4(&panorama_, 1e-10, 0.0, 0.0, -1e-10));
    EXPECT_EQ(0, tableSize);
    EXPECT_EQ(kOk, QPanorama4_setDistortionCorrectionParam4(&panorama_, 0.01, 0.0, 0.0, 0.0));
    EXPECT_NE(0, tableSize);
    EXPECT_EQ(kOk, QPanorama4_setDistortionCorrectionParam3(&panorama_, 0.01, 0.0, 0.0));
    EXPECT_EQ(0, tableSize);
    EXPECT_TRUE(panorama_.lens3);
    EXPECT_EQ(kOk, QPanorama4_setDistortionCorrectionParam3(&panorama_, 0.0, 0.0, 0.0));
    EXPECT_FALSE(panorama_.lens3);
}

// Barrel distortion is taken out towards the corners, which stay.
TEST(Undistort3, MovesThePictureTowardsItsCorners) {
    TestImage frame(kUint8, 160, 120), result(kUint8, 160, 120);
    for (int32_t y = 0; y < 120; ++y) {
        for (int32_t x = 0; x < 160; ++x) frame.at(x, y) = 40 + x;
    }
    const double none[] = {0.0, 0.0, 0.0}, barrel[] = {0.1, 0.0, 0.0};
    EXPECT_EQ(kOk, undistort3(nullptr, result, frame, none));
    for (const int32_t x : {3, 80, 156}) EXPECT_NEAR(40 + x, result.at(x, 60), 1);
    EXPECT_EQ(kOk, undistort3(nullptr, result, frame, barrel));
    EXPECT_NEAR(40 + 2, result.at(2, 1), 1);
    EXPECT_NEAR(40 + 80 - 64 * 1.1 / (1.0 + 0.1 * 0.64 * 0.64), result.at(16, 60), 2);
}

}  // namespace
}  // namespace KAV_ENGINE
