// Captures that go all the way round: the panorama has to become a loop.
#include <cstdlib>

#include "interface/panorama.h"

namespace KAV_ENGINE {
namespace {

// Between neighbouring columns, or those at the ends of the loop.
double meanStep(const Picture& canvas, const kavori_Zelvan3_Rect& rect, int32_t a, int32_t b) {
    double sum = 0.0;
    for (int32_t y = rect.top; y < rect.bottom; ++y) sum += std::abs(canvas.luma(a, y) - canvas.luma(b, y));
    return sum / (rect.bottom - rect.top);
}

TEST(Zelvan3Turn, BecomesALoop) {
    constexpr double kStep = 11.0, kGoal = 440.0;
    for (const int32_t direction : {KAVORI_SWEEP_RIGHT, KAVORI_SWEEP_LEFT}) {
        SCOPED_TRACE(direction);
        Panorama panorama({.direction = direction, .width = 240, .height = 180, .goalAngle = kGoal});
        ASSERT_EQ(kOk, kavori_Zelvan3_start(panorama));
        const double sign = direction == KAVORI_SWEEP_RIGHT ? 1.0 : -1.0;
        for (double angle = 0.0; angle < 375.0; angle += kStep) {
            int32_t stop;
            ASSERT_EQ(kOk, panorama.attach({.yaw = sign * angle, .pitch = angle / 400.0}, &stop));
            panorama.provideCanvas();
        }
        int32_t outcome = -1;
        EXPECT_EQ(kOk, kavori_Zelvan3_end(panorama, KAVORI_END_CLOSE_LOOP, &outcome));
        EXPECT_EQ(0, outcome);
        kavori_Zelvan3_Rect rect = {};
        EXPECT_EQ(kOk, kavori_Zelvan3_getClippingRect(panorama, &rect));
        const Picture& canvas = *panorama.canvas;
        EXPECT_NEAR(rect.right - rect.left, canvas.width * 360.0 / kGoal, 16);
        EXPECT_GT(rect.bottom - rect.top, 120);
        for (int32_t x = rect.left; x < rect.right; ++x) {
            const int32_t next = x + 1 < rect.right ? x + 1 : rect.left;
            EXPECT_LT(meanStep(canvas, rect, x, next), 12.0) << x;  // as in the scene
        }
    }
}

}  // namespace
}  // namespace KAV_ENGINE
