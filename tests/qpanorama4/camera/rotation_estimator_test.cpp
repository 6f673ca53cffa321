/*
 * Checks the engine that estimates how a camera has turned, from its pictures, from sensor
 * rotations or from both. A simulated camera supplies pictures for known angles; the fixture
 * initialises the engine, shows it a first frame and makes that the keyframe. Each later frame
 * goes in through addImage, and its rotation is read back and compared with the known one. Two
 * counters of the engine tell whether the pixels failed to match and whether the sensors overruled
 * them.
 */
#include "qpanorama4/camera/rotation_estimator.h"

#include <gtest/gtest.h>

#include <cmath>

#include "motion/gyro_scene.h"
#include "qpanorama4/camera/angles.h"
#include "support/test_env.h"

namespace KAV_ENGINE {
namespace {

constexpr GyroCamera kCamera = {320, 240, 61.0};

// The rotation of the camera, with determinant 1.
Mvec8Real rotationOf(Turn turn) {
    const Mvec8Real motion = kCamera.motion(turn);
    Mvec8Real rotation = {};
    rotationOfHomography(rotation.m, motion.m, cameraOf(kCamera.width, kCamera.height, kCamera.aov));
    // The homography fixes the rotation only up to a scale. A column of a rotation has length 1,
    // so the length of the first column is that scale.
    const double length = std::hypot(rotation.m[0], rotation.m[3], rotation.m[6]);
    for (double& entry : rotation.m) entry /= length;
    return rotation;
}

// The largest difference between two rotations, roughly in degrees.
double differenceOf(const Mvec8Real& a, const Mvec8Real& b) {
    double largest = 0;
    for (int32_t i = 0; i < 9; ++i) largest = std::fmax(largest, std::fabs(a.m[i] - b.m[i]));
    // For small angles the entries off the diagonal change by about the angle in radians: 0.1
    // degrees changes one by 0.00175, which comes out as 0.1 again.
    return largest * 180 / kPi;
}

class RotationEstimator : public testing::Test {
  protected:
    RotationEstimator() { construct_QPanorama4Engine(&engine, env.heap()); }
    ~RotationEstimator() override { destruct_QPanorama4Engine(&engine); }

    void start(int32_t sensorMode) { start(sensorMode, kCamera.picture({})); }
    void start(int32_t sensorMode, const Image* frame) {
        // The mode has to be set before init. Tests call start repeatedly on the same engine and
        // rely on init to set the two counters back to 0.
        engine.sensorMode = sensorMode;
        ASSERT_EQ(kOk, QPanorama4Engine_init(&engine, kCamera.width, kCamera.height, kCamera.aov));
        const Mvec8Real first = see(frame);
        // The first frame's own result becomes the keyframe, and later sensor rotations are
        // relative to it.
        ASSERT_EQ(kOk, QPanorama4Engine_addKeyframe(&engine, nullptr, &first));
    }
    Mvec8Real see(const Image* frame, const Mvec8Real* sensor = nullptr) {
        Mvec8Real rotation = {};
        EXPECT_EQ(kOk, QPanorama4Engine_addImage(&engine, frame, sensor));
        EXPECT_EQ(kOk, QPanorama4Engine_outputRotMvecReal(&engine, &rotation));
        return rotation;
    }

    TestEnv env;
    QPanorama4Engine engine;
    // A single grey without any detail, so no frame can be matched with it.
    GreyImage flat{kCamera.width, kCamera.height, [](int32_t, int32_t) { return 90; }};
};

TEST_F(RotationEstimator, FollowsACameraFromKeyframeToKeyframe) {
    for (const int32_t mode : {kImageOnly, kImageWithSensor}) {
        start(mode);
        Mvec8Real keyframe = rotationOf({});
        for (const Turn turn : {Turn{2, 0, 0}, {4.5, -1, 0.5}, {7, -2, 1}, {7, -2, 1}, {9, 0, 0}}) {
            Mvec8Real back;
            Mvec8Real_inv(&back, &keyframe);
            // The sensor tells the rotation since the last keyframe, hence the inverse. Its yaw is
            // wrong by 0.3 degrees, more than the 0.1 allowed below, so a result taken from the
            // sensors would fail.
            const Mvec8Real sensor = rotationOf({turn.yaw + 0.3, turn.pitch, turn.roll}) * back;
            const Mvec8Real seen = see(kCamera.picture(turn), mode == kImageOnly ? nullptr : &sensor);
            EXPECT_LT(differenceOf(seen, rotationOf(turn)), 0.1) << mode << ": " << turn.yaw;
            keyframe = seen;
            Mvec8Real scaled = seen;  // the scale of a keyframe does not matter
            for (double& entry : scaled.m) entry *= 2;
            EXPECT_EQ(kOk, QPanorama4Engine_addKeyframe(&engine, nullptr, &scaled));
        }
        EXPECT_EQ(0, engine.gyroFailures);
        EXPECT_EQ(0, engine.sensorOverrides);
    }
}

TEST_F(RotationEstimator, ChoosesBetweenPixelsAndSensors) {
    const GreyImage turned = kCamera.picture({2, 0, 0});
    const Image* noMatch = flat;
    const struct {
        const char* name;
        int32_t mode;
        const Image* frame;
        double sensorYaw;  // 0: no sensor
        double yaw;
        int32_t gyroFailures, sensorOverrides;
    } cases[] = {
        {"close to the sensors", kImageOnly, nullptr, 5.8, 2, 0, 0},
        {"far from the sensors", kImageOnly, nullptr, 6.2, 6.2, 0, 1},
        {"no match", kImageOnly, noMatch, 1, 1, 1, 0},
        {"no match, no sensors", kImageOnly, noMatch, 0, 0, 1, 0},
        {"sensors only", kSensorOnly, nullptr, 5, 5, 0, 0},
        {"neither", kSensorOnly, nullptr, 0, 0, 0, 0},
    };
    for (const auto& c : cases) {
        start(c.mode);
        const Mvec8Real sensor = rotationOf({c.sensorYaw, 0, 0});
        const Mvec8Real seen =
            see(c.frame ? c.frame : static_cast<const Image*>(const_cast<GreyImage&>(turned)),
                c.sensorYaw != 0 ? &sensor : nullptr);
        EXPECT_LT(differenceOf(seen, rotationOf({c.yaw, 0, 0})), 0.1) << c.name;
        EXPECT_EQ(c.gyroFailures, engine.gyroFailures) << c.name;
        if (c.gyroFailures != 0) continue;  // there is nothing to compare the sensors with
        EXPECT_EQ(c.sensorOverrides, engine.sensorOverrides) << c.name;
    }
}

// The camera turns before a bare wall, and all that it sees is a faint pattern of its own.
TEST_F(RotationEstimator, TrustsFaintPointsUnlessSensorsContradict) {
    // Divided by 32, the texture leaves only a few grey levels. The pattern does not move with the
    // turn, so the pixels claim that the camera stands still.
    GreyImage wall(kCamera.width, kCamera.height,
                   [](int32_t x, int32_t y) { return 90 + texture(x / 4.0, y / 4.0, 0.5) / 32; });
    const Mvec8Real sensor = rotationOf({0.4, 0, 0});
    start(kImageOnly, wall);
    EXPECT_LT(differenceOf(see(wall), rotationOf({})), 0.1);
    EXPECT_EQ(0, engine.gyroFailures);
    // The answers to these three frames are not compared. By the fourth contradiction the engine
    // has to follow the sensors.
    for (int32_t i = 0; i < 3; ++i) see(wall, &sensor);  // no more than late samples would differ
    EXPECT_LT(differenceOf(see(wall, &sensor), sensor), 0.1);
}

TEST_F(RotationEstimator, TurnsOnMoreSlowlyWithoutAMatch) {
    // Set before start, and it has to survive init. With 0.5, a real turn of 4 degrees is reported
    // as 2.
    engine.rotationRatio = 0.5;
    start(kImageOnly);
    EXPECT_LT(differenceOf(see(kCamera.picture({4, 0, 0})), rotationOf({2, 0, 0})), 0.05);
    double yaw = 2;
    for (int32_t i = 0; i < 3; ++i) {
        // Each frame without a match keeps 95 percent of the angle: 1.9, 1.805, then about 1.715.
        yaw *= 0.95;
        EXPECT_LT(differenceOf(see(flat), rotationOf({yaw, 0, 0})), 0.05);
    }
}

TEST_F(RotationEstimator, HasNoMotionOfPixelsFromSensors) {
    start(kSensorOnly);
    Mvec8Real motion;
    // The rotation can still be read in this mode, as start has just done, but a motion of pixels
    // needs matched pictures.
    EXPECT_EQ(kInvalidState, QPanorama4Engine_outputMvecReal(&engine, &motion));
}

}  // namespace
}  // namespace KAV_ENGINE
