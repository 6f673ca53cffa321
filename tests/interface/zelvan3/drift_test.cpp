// Long sweeps: small errors from frame to frame must not add up.
#include <cmath>
#include <tuple>

#include "interface/zelvan3/panorama.h"

namespace KAV_ENGINE {
namespace {

struct Pan {
    double step;  // degrees from frame to frame
    double sweep = 24.0;
    double exposure = 1.0;
    double exposureStep = 1.0;  // a factor, for the second half of the sweep
    int32_t motionDetectionMode = 0;
    double lens = 0.0;  // k1 as the instance is told; the camera has no distortion
    const char* format = "YUV420_SEMIPLANAR";
    bool hasPasserBy = false;
    bool hasGyroscope = false;  // its samples come a little early or late
};

// Something of full contrast that covers an eighth of the frame, and goes the way that the camera turns.
void paintPasserBy(Picture* frame, double yaw) {
    const int32_t left = 160 + static_cast<int32_t>(4.0 * yaw);
    for (int32_t y = 0; y < 240; ++y) {
        for (int32_t x = 0; x < 120; ++x) {
            const double shade = VirtualCamera::scene().luma(0.25 * x, 0.25 * y);
            frame->luma(left + x, 80 + y) = static_cast<uint8_t>(128.0 + 120.0 * std::sin(0.05 * shade));
        }
    }
}

// How far from its true place a frame comes to lie at most, in pixels of the canvas.
double driftOf(const Pan& pan) {
    Panorama panorama({.width = 640, .height = 360, .inputFormat = pan.format});
    kavori_Zelvan3_setShrinkRatio(panorama, 4.0);  // work frames as by default for 1280x720
    kavori_Zelvan3_setMotionDetectionMode(panorama, pan.motionDetectionMode);
    kavori_Zelvan3_setDistortionCorrectionParam(panorama, pan.lens, 0.0, 0.0, 0.0);
    kavori_Zelvan3_setDrawThreshold(panorama, 8.0);  // every frame is measured all the same
    kavori_Zelvan3_setSensorMode(panorama, pan.hasGyroscope ? KAVORI_SENSOR_HINT : KAVORI_SENSOR_UNUSED);
    EXPECT_EQ(kOk, kavori_Zelvan3_start(panorama));
    panorama.provideCanvas();

    const double columnsOfDegree = columnsOfTurn(panorama.context()) / 360.0;
    double startX = 0.0, startY = 0.0, drift = 0.0;
    for (double yaw = 0.0; yaw <= pan.sweep; yaw += pan.step) {
        panorama.camera.exposure = pan.exposure * (yaw < pan.sweep / 2 ? 1.0 : pan.exposureStep);
        int32_t stop;
        double x, y;
        Picture frame = panorama.shoot({.yaw = yaw});
        if (pan.hasPasserBy) paintPasserBy(&frame, yaw);
        if (pan.hasGyroscope) {  // a degree each second
            const double rate = std::fmod(yaw, 3.0 * pan.step) == 0.0 ? 1.4 : 0.8;
            const kavori_Zelvan3_GyroscopeData sample = {static_cast<int64_t>(yaw * 1e9),
                                                         -rate * M_PI / 180.0, 0.0, 0.0};
            EXPECT_EQ(kOk, kavori_Zelvan3_setGyroscopeData(panorama, &sample, 1));
        }
        const ImageData record = frame.record();
        EXPECT_EQ(kOk, kavori_Zelvan3_attach(panorama, &record, &stop));
        EXPECT_EQ(kOk, kavori_Zelvan3_getCurrentCenter(panorama, &x, &y));
        if (yaw == 0.0) std::tie(startX, startY) = std::pair(x, y);
        drift = std::max(drift, std::hypot(x - startX - yaw * columnsOfDegree, y - startY));
    }
    return drift;
}

TEST(Zelvan3Drift, KeepsTheAngleAndTheHorizon) {
    EXPECT_LT(driftOf({.step = 0.5}), 3.0);  // 15 degrees a second
    EXPECT_LT(driftOf({.step = 4.0}), 0.5);
    EXPECT_LT(driftOf({.step = 1.0, .exposureStep = 0.8}), 2.5);
    EXPECT_LT(driftOf({.step = 4.0, .exposure = 0.1}), 1.0);  // at dusk
    EXPECT_LT(driftOf({.step = 1.0, .exposure = 0.2, .hasGyroscope = true}), 2.0);
}

TEST(Zelvan3Drift, DoesNotGoWithAPassingObject) {
    for (const int32_t mode : {0, 1}) {
        const Pan pan = {.step = 1.5, .exposure = 0.5, .motionDetectionMode = mode, .hasPasserBy = true};
        EXPECT_LT(driftOf(pan), 10.0) << mode;
    }
}

TEST(Zelvan3Drift, IsTheSameWithALensThatMovesNothing) {
    EXPECT_NEAR(driftOf({.step = 1.0, .sweep = 6.0, .motionDetectionMode = 1}),
                driftOf({.step = 1.0, .sweep = 6.0, .motionDetectionMode = 1, .lens = 1e-6}), 0.1);
}

TEST(Zelvan3Drift, IsTheSameForPlanarFrames) {
    EXPECT_EQ(driftOf({.step = 1.0, .sweep = 3.0}),
              driftOf({.step = 1.0, .sweep = 3.0, .format = "YUV420_PLANAR"}));
}

}  // namespace
}  // namespace KAV_ENGINE
