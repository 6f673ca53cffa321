// Captures that go all the way round: the panorama has to become a loop.
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "interface/zelvan3/panorama.h"

namespace KAV_ENGINE {
namespace {

// Between neighbouring columns, or those at the ends of the loop.
double meanStep(const Picture& canvas, const kavori_Zelvan3_Rect& rect, int32_t a, int32_t b) {
    double sum = 0.0;
    for (int32_t y = rect.top; y < rect.bottom; ++y) sum += std::abs(canvas.luma(a, y) - canvas.luma(b, y));
    return sum / (rect.bottom - rect.top);
}

struct Turn {
    Panorama panorama;
    Status status;
    int32_t outcome = -1;
    kavori_Zelvan3_Rect rect = {};

    Turn(int32_t direction, double goalAngle, bool isUnsteady = false, double period = 0.0)
        : panorama({.direction = direction, .width = 240, .height = 180, .goalAngle = goalAngle}) {
        constexpr double kStep = 11.0, kEnd = 375.0;
        panorama.camera.period = period;
        EXPECT_EQ(kOk, kavori_Zelvan3_start(panorama));
        const double sign = direction == KAVORI_SWEEP_RIGHT ? 1.0 : -1.0;
        for (double angle = 0.0; angle < kEnd; angle += kStep) {
            Pose pose = {.yaw = sign * angle, .pitch = angle / 400.0};
            if (isUnsteady) {
                pose.pitch = angle / 40.0;
                pose.roll = 4.0 * std::sin(angle / 20.0);
                panorama.camera.exposure = 1.0 - 0.25 * angle / kEnd;
            }
            int32_t stop;
            EXPECT_EQ(kOk, panorama.attach(pose, &stop));
            panorama.provideCanvas();
        }
        status = kavori_Zelvan3_end(panorama, KAVORI_END_CLOSE_LOOP, &outcome);
        EXPECT_EQ(kOk, kavori_Zelvan3_getClippingRect(panorama, &rect));
        const int32_t width = panorama.canvas->width;
        EXPECT_NEAR(rect.right - rect.left, std::min(width - 48.0, width * 360.0 / goalAngle), 16);
        EXPECT_GT(rect.bottom - rect.top, isUnsteady ? 90 : 120);
    }
};

TEST(Zelvan3Turn, BecomesALoop) {
    const struct {
        const char* name;
        int32_t direction;
        bool isUnsteady;
    } cases[] = {{"to the right", KAVORI_SWEEP_RIGHT, false},
                 {"to the left", KAVORI_SWEEP_LEFT, false},
                 {"by hand, in fading light", KAVORI_SWEEP_RIGHT, true}};
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        const Turn turn(test.direction, 440.0, test.isUnsteady);
        EXPECT_EQ(kOk, turn.status);
        EXPECT_EQ(0, turn.outcome);
        const kavori_Zelvan3_Rect& rect = turn.rect;
        for (int32_t x = rect.left; x < rect.right; ++x) {
            const int32_t next = x + 1 < rect.right ? x + 1 : rect.left;
            EXPECT_LT(meanStep(*turn.panorama.canvas, rect, x, next), 12.0) << x;  // as in the scene
        }
    }
}

// Too little of the beginning comes into view again, or nothing, whatever looks like it: the picture still is
// what the canvas has of one turn, but no loop.
TEST(Zelvan3Turn, IsNoLoopOnAShortCanvas) {
    const struct { double goalAngle, period; } cases[] = {{385.0, 0.0}, {150.0, 90.0}};
    for (const auto& test : cases) {
        SCOPED_TRACE(test.goalAngle);
        const Turn turn(KAVORI_SWEEP_LEFT, test.goalAngle, false, test.period);
        EXPECT_EQ(kFailure, turn.status);
        EXPECT_EQ(1, turn.outcome);
    }
}

// The host has counted the way there and the way back.
TEST(Zelvan3Turn, KeepsAllOfASweepThatTurnedBack) {
    const struct {
        int32_t furthest, counted;
        Status status;
    } cases[] = {{200, 290, kOk}, {220, 360, kFailure}};  // more than 350 degrees are tried as a loop
    for (const auto& test : cases) {
        SCOPED_TRACE(test.counted);
        Panorama panorama({.width = 240, .height = 180, .goalAngle = 440.0});
        panorama.camera.period = 90.0;
        ASSERT_EQ(kOk, kavori_Zelvan3_start(panorama));
        panorama.provideCanvas();
        int32_t outcome;
        for (int32_t way = 0; way <= test.counted; way += 10) {
            const double yaw = test.furthest - std::abs(way - test.furthest);
            ASSERT_EQ(kOk, panorama.attach({.yaw = yaw}, &outcome));
        }
        ASSERT_EQ(kOk, kavori_Zelvan3_setOutputAngleHw(panorama, test.counted));
        EXPECT_EQ(test.status, kavori_Zelvan3_end(panorama, KAVORI_END_CLOSE_LOOP, &outcome));
        EXPECT_EQ(1, outcome);

        kavori_Zelvan3_Rect rect;
        kavori_Zelvan3_GalleryInfo info;
        uint8_t segment[4096];
        int32_t size = sizeof segment;
        ASSERT_EQ(kOk, kavori_Zelvan3_getClippingRect(panorama, &rect));
        ASSERT_EQ(kOk, kavori_Zelvan3_getGalleryData(panorama, segment, &size, &rect, "", "", &info));
        const double kept = (rect.right - rect.left) * 440.0 / panorama.canvas->width;
        EXPECT_GT(kept, test.furthest + 15.0);
        EXPECT_NEAR(kept, info.cropWidth * 360.0 / info.wholeWidth, 3.0);
    }
}

}  // namespace
}  // namespace KAV_ENGINE
