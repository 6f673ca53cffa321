/*
 * Checks the warp of a whole image through a 3x3 matrix that maps target pixels to source pixels,
 * row by row and with a division by the third row. The reference is computed per pixel in double
 * precision from a source that is a linear ramp, so a wrong position shows as a wrong brightness.
 * Uncovered pixels must be 0 in luma and 128 in chroma.
 */
#include "qpanorama4/canvas/warp.h"

#include <cmath>

#include "motion/motion_matrix.h"
#include "support/test_image.h"

namespace KAV_ENGINE {
namespace {

TEST(CanvasWarp, IdentityKeepsEveryLumaPixel) {
    for (int32_t width : {1, 2, 9, 64, 150}) {
        TestImage src(kUint8, width, 7), dst(kUint8, width, 7);
        src.noise();
        const Mvec8Real identity = {{1, 0, 0, 0, 1, 0, 0, 0, 1}, {}};
        EXPECT_EQ(QPanorama4ImageFunc_render(nullptr, nullptr, dst, src, &identity), kOk);
        EXPECT_TRUE(dst == src) << width;
    }
}

TEST(CanvasWarp, FollowsTheProjection) {
    const Mvec8Real matrices[] = {
        {{0.9, 0.1, 5, -0.05, 1.1, 3, 1e-4, 2e-4, 1}, {}},
        {{-1, 0, 150, 0, 1, 0, 0, 0, 1}, {}},       // mirrored
        {{1, 0, -40.5, 0, 1, 20.25, 0, 0, 1}, {}},  // partly outside
        {{0, -1.5, 150, 1.2, 0, -9, 0, 0, 1}, {}},  // turned
        {{0, 0, 1, 0, 0, 1, 0, 0, 0}, {}},          // nowhere
    };
    TestImage src(kYuv420Semiplanar, 160, 120);
    // The ramp ends at 20 + 79 + 119 = 218 and so never saturates.
    src.fill([](int32_t x, int32_t y) { return 20 + x / 2 + y; });
    // The first byte of each pair is a constant 200, well above the second byte's maximum of 158,
    // so mixing up the two would be noticed.
    src.fill([](int32_t x, int32_t y) { return x % 2 ? 20 + x / 2 + y : 200; }, 1);
    for (const Mvec8Real& matrix : matrices) {
        // Odd sizes leave a last column and row with half a chroma block.
        TestImage dst(kYuv420Semiplanar, 141, 99);
        EXPECT_EQ(QPanorama4ImageFunc_render(nullptr, nullptr, dst, src, &matrix), kOk);
        const double* m = matrix.m;
        for (int32_t y = 0; y < 99; ++y) {
            for (int32_t x = 0; x < 141; ++x) {
                const double d = m[6] * x + m[7] * y + m[8];
                const double sx = (m[0] * x + m[1] * y + m[2]) / d, sy = (m[3] * x + m[4] * y + m[5]) / d;
                const bool inside = sx > 0.1 && sy > 0.1 && sx < 158.9 && sy < 118.9;
                // The negation matters for the last matrix, whose divisor is 0: the positions
                // become infinite, fail the comparisons and so count as outside. Between inside
                // and outside lies a narrow band where either result is accepted.
                const bool outside = !(sx > -0.1 && sy > -0.1 && sx < 160.1 && sy < 120.1);
                const auto where = [&] {
                    return testing::Message() << &matrix - matrices << ": " << x << " " << y;
                };
                if (inside) {
                    ASSERT_NEAR(dst.at(x, y), 20 + sx / 2 + sy, 2.5) << where();
                } else if (outside) {
                    ASSERT_EQ(dst.at(x, y), 0) << where();
                }
                // One chroma pair serves two columns and two rows, so it is compared at even
                // positions.
                if (y % 2 || x % 2) continue;
                if (inside && sx < 157 && sy < 117) {
                    // The second byte of the pair holds the ramp. Chroma rows are half as many,
                    // hence sy / 2 where luma has sy.
                    ASSERT_NEAR(dst.at(x + 1, y / 2, 1), 20 + sx / 2 + sy / 2, 2.5) << where();
                } else if (!(sx > -3 && sy > -3 && sx < 163 && sy < 123)) {
                    ASSERT_EQ(dst.at(x, y / 2, 1), 128) << where();
                }
            }
        }
    }
}

TEST(CanvasWarp, EveryMachineGivesTheSameBytes) {
    TestImage src(kYuv420Semiplanar, 200, 100), dst(kYuv420Semiplanar, 200, 101);
    src.noise();
    const Mvec8Real matrix = {{0.98, 0.01, 5, -0.015, 1.03, 3, 1e-4, 2e-5, 1}, {}};
    EXPECT_EQ(QPanorama4ImageFunc_render(nullptr, nullptr, dst, src, &matrix), kOk);
    EXPECT_EQ(dst.hash(), 834616736u);
}

}  // namespace
}  // namespace KAV_ENGINE
