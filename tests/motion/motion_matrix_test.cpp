#include "motion/motion_matrix.h"

#include <gtest/gtest.h>

#include <cmath>

namespace KAV_ENGINE {
namespace {

constexpr Mvec8Real kShear = {{2, 1, 3, 0, 1, -4, 0.001, 0, 1}, {7, 8, 9}};

void expectNear(const double* expected, const double* actual, double tolerance) {
    for (int n = 0; n < 9; ++n) EXPECT_NEAR(expected[n], actual[n], tolerance) << "entry " << n;
}

TEST(MotionMatrix, RoundsMappedPointsHalfAwayFromZero) {
    const Mvec8Real half = {{0.5, 0, 0, 0, 0.5, 0, 0, 0, 1}, {}};
    int32_t x, y;
    ASSERT_EQ(kOk, Mvec8Real_trans2D(&half, &x, &y, 5, -5));
    EXPECT_EQ(3, x);
    EXPECT_EQ(-3, y);
    // Q15 in and out: the shift counts in pixels.
    const Mvec8Real shift = {{2, 0, 1.5, 0, 2, -2, 0, 0, 2}, {}};
    ASSERT_EQ(kOk, Mvec8Real_trans2DF32(&shift, &x, &y, 32768, 65536));
    EXPECT_EQ(32768 + 24576, x);
    EXPECT_EQ(32768, y);
    // The horizon is far away, not undefined.
    const Mvec8Real horizon = {{1, 0, 0, 0, -1, 0, 1, 0, 0}, {}};
    ASSERT_EQ(kOk, Mvec8Real_trans2D(&horizon, &x, &y, 0, 1));
    EXPECT_EQ(0, x);
    EXPECT_EQ(INT32_MIN, y);
    EXPECT_EQ(kInvalidArgument, Mvec8Real_trans2D(&half, nullptr, &y, 0, 0));
}

TEST(MotionMatrix, InverseAndProductWorkInPlace) {
    Mvec8Real m = kShear, identity;
    ASSERT_EQ(kOk, Mvec8Real_inv(&m, &m));
    ASSERT_EQ(kOk, Mvec8Real_mult(&m, &m, &kShear));
    Mvec8Real_setIdentity(&identity);
    expectNear(identity.m, m.m, 1e-12);
    EXPECT_EQ(9.0, m.angle[2]);

    Mvec8Real singular = {{1, 2, 3, 2, 4, 6, 0, 0, 1}, {1, 1, 1}};
    EXPECT_EQ(kFailure, Mvec8Real_inv(&singular, &singular));
    expectNear(identity.m, singular.m, 0.0);
    EXPECT_EQ(0.0, singular.angle[0]);
}

TEST(MotionMatrix, FixedPointInverse) {
    Mvec8F32 m = {{32768, 0, 3 * 32768, 0, 65536, -32768, 0, 0, 32768}};
    ASSERT_EQ(kOk, Mvec8F32_inv(&m, &m));
    const Mvec8F32 expected = {{32768, 0, -3 * 32768, 0, 16384, 16384, 0, 0, 32768}};
    for (int n = 0; n < 9; ++n) EXPECT_EQ(expected.m[n], m.m[n]) << n;
    m.m[4] = 0;
    const Mvec8F32 before = m;
    EXPECT_EQ(kFailure, Mvec8F32_inv(&m, &m));
    EXPECT_EQ(before.m[0], m.m[0]);
}

TEST(MotionMatrix, RotationAnglesSurviveTheHomography) {
    const double cases[][3] = {{0, 0, 0},      {0.1, 0, 0},      {0, -0.2, 0},        {0, 0, 0.3},
                               {0.5, 0.4, -1}, {-1.4, 1.2, 1.5}, {0.01, -0.02, 0.005}};
    for (const auto& angles : cases) {
        Mvec8Real forward, back;
        Mvec8Real_setRotationAngle(&forward, angles[0], angles[1], angles[2], 640, 480, 60.0, 0);
        double found[3];
        ASSERT_EQ(kOk,
                  Mvec8Real_estimateRotationAngle(&found[0], &found[1], &found[2], &forward, 640, 480, 60.0));
        for (int n = 0; n < 3; ++n) EXPECT_NEAR(angles[n], found[n], 1e-9);

        Mvec8Real_setRotationAngle(&back, angles[0], angles[1], angles[2], 640, 480, 60.0, 1);
        Mvec8Real_mult(&back, &back, &forward);
        Mvec8Real_normalize(&back, &back);
        const double third = std::sqrt(1.0 / 3.0);
        const double identity[9] = {third, 0, 0, 0, third, 0, 0, 0, third};
        expectNear(identity, back.m, 1e-9);
    }
}

TEST(MotionMatrix, RotationMatrixSurvivesTheHomography) {
    const double c = std::cos(0.2), s = std::sin(0.2);
    const double aboutY[9] = {c, 0, s, 0, 1, 0, -s, 0, c};
    Mvec8Real h, r;
    ASSERT_EQ(kOk, Mvec8Real_setRotationMatrix(&h, aboutY, 320, 240, 60.0, 0));
    // A turn about the vertical axis moves the centre by tan(angle) focal lengths.
    double x, y;
    Mvec8Real_trans2DReal(&h, &x, &y, 160.0, 120.0);
    EXPECT_NEAR(160.0 + 200.0 / std::tan(M_PI / 6.0) * std::tan(0.2), x, 1e-6);
    EXPECT_NEAR(120.0, y, 1e-9);
    ASSERT_EQ(kOk, Mvec8Real_estimateRotationMatrix(&r, &h, 320, 240, 60.0));
    expectNear(aboutY, r.m, 1e-9);
    // The inverse turns back.
    Mvec8Real_setRotationMatrix(&h, aboutY, 320, 240, 60.0, 1);
    Mvec8Real_estimateRotationMatrix(&r, &h, 320, 240, 60.0);
    const double back[9] = {c, 0, -s, 0, 1, 0, s, 0, c};
    expectNear(back, r.m, 1e-9);
}

}  // namespace
}  // namespace KAV_ENGINE
