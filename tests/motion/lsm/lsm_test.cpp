#include "motion/lsm/lsm.h"

#include <gtest/gtest.h>

#include <cmath>
#include <string>

#include "core/bytes.h"
#include "motion/lsm/planar_solver.h"
#include "motion/lsm/rotation_solver.h"
#include "support/test_env.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kWidth = 640, kHeight = 480;
constexpr double kAov = 60.0;

class Lsm {
  public:
    Lsm(Heap2* heap, int32_t type, int32_t imageNum) {
        construct_MILsm(&solver_, heap);
        status = MILsm_init(&solver_, type, imageNum);
        MILsm_setCameraParam(&solver_, kWidth, kHeight, kAov);
    }
    ~Lsm() { destruct_MILsm(&solver_); }
    operator MILsm*() { return &solver_; }

    int32_t failure() {
        int32_t code = -1;
        MILsm_getFailureCode(&solver_, &code);
        return code;
    }

    Status status;

  private:
    MILsm solver_;
};

Mvec8Real rotation(double y, double x, double z) {
    Mvec8Real m;
    Mvec8Real_setRotationAngle(&m, y, x, z, kWidth, kHeight, kAov, 0);
    return m;
}

Mvec8Real rigid(double angle, double dx, double dy) {
    const double c = std::cos(angle), s = std::sin(angle);
    return {{c, -s, dx, s, c, dy, 0, 0, 1}, {}};
}

// A grid of scene points, seen in image i and image j.
void addPoints(MILsm* m, int32_t i, const Mvec8Real& toI, int32_t j, const Mvec8Real& toJ) {
    for (int32_t y = 0; y < kHeight; y += 120) {
        for (int32_t x = 20; x < kWidth; x += 150) {
            double xi, yi, xj, yj;
            Mvec8Real_trans2DReal(&toI, &xi, &yi, x, y);
            Mvec8Real_trans2DReal(&toJ, &xj, &yj, x, y);
            ASSERT_EQ(kOk, MILsm_addReal(m, i, xi, yi, j, xj, yj, 0.5 + (x & 1)));
        }
    }
}

void expectMotion(MILsm* m, int32_t k, const Mvec8Real& expected, double tolerance) {
    Mvec8Real found;
    ASSERT_EQ(kOk, MILsm_outputMvecReal(m, &found, k));
    const int32_t corners[][2] = {{0, 0}, {kWidth, 0}, {0, kHeight}, {kWidth, kHeight}};
    for (const auto& [x, y] : corners) {
        double xe, ye, xf, yf;
        Mvec8Real_trans2DReal(&expected, &xe, &ye, x, y);
        Mvec8Real_trans2DReal(&found, &xf, &yf, x, y);
        EXPECT_NEAR(xe, xf, tolerance) << "image " << k;
        EXPECT_NEAR(ye, yf, tolerance) << "image " << k;
    }
}

struct Motions {
    const char* name;
    int32_t type;
    Mvec8Real first, second;
    int32_t solves = 1;
    double tolerance = 1e-6;
};

const Mvec8Real kIdentity = {{1, 0, 0, 0, 1, 0, 0, 0, 1}, {}};
const Motions kMotions[] = {
    {"rigid", kRigid, rigid(0.2, 10, -7), rigid(-0.1, 0, 30)},
    {"similarity", kSimilarity, {{1.2, -0.3, 5, 0.3, 1.2, 9, 0, 0, 1}, {}}, rigid(0.5, -40, 3)},
    {"homography",
     kHomography,
     {{1.1, 0.1, 5, -0.05, 0.9, 9, 1e-4, -5e-5, 1}, {}},
     rotation(0.1, 0.05, 0.02)},
    {"camera", kCameraRotation, rotation(0.1, -0.05, 0.3), rotation(-0.2, 0.1, 0.0)},
    {"fixed camera", kFixedCameraRotation, rotation(0.05, -0.03, 0.1), rotation(-0.1, 0.05, 0.0), 20, 0.1},
};

TEST(Lsm, RecoversTheMotionOfTwoImages) {
    TestEnv env;
    for (const Motions& motion : kMotions) {
        SCOPED_TRACE(motion.name);
        Lsm lsm(env.heap(), motion.type, 2);
        EXPECT_EQ(kNeverSolved, lsm.failure());
        addPoints(lsm, 0, kIdentity, 1, motion.first);
        for (int32_t n = 0; n < motion.solves; ++n) ASSERT_EQ(kOk, MILsm_solve(lsm));
        EXPECT_EQ(kSolved, lsm.failure());
        expectMotion(lsm, 0, kIdentity, 0.0);
        expectMotion(lsm, 1, motion.first, motion.tolerance);
        Mvec8F32 fixed;
        Mvec8Real real;
        ASSERT_EQ(kOk, MILsm_outputMvec(lsm, &fixed, 1));
        MILsm_outputMvecReal(lsm, &real, 1);
        for (int32_t n = 0; n < 9; ++n) EXPECT_NEAR(real.m[n] * 32768.0, fixed.m[n], 0.5001);
    }
}

// Image 2 is tied to the reference through image 1 only.
TEST(Lsm, CouplesImagesThroughTheirPairs) {
    TestEnv env;
    for (const Motions& motion : kMotions) {
        SCOPED_TRACE(motion.name);
        Lsm lsm(env.heap(), motion.type, 3);
        addPoints(lsm, 1, motion.first, 0, kIdentity);
        addPoints(lsm, 1, motion.first, 2, motion.second);
        for (int32_t n = 0; n < motion.solves; ++n) ASSERT_EQ(kOk, MILsm_solve(lsm));
        EXPECT_EQ(kSolved, lsm.failure());
        expectMotion(lsm, 1, motion.first, motion.tolerance);
        expectMotion(lsm, 2, motion.second, 2 * motion.tolerance);

        // What was added among the images that remain is still there.
        ASSERT_EQ(kOk, MILsm_changeImageNum(lsm, 2));
        for (int32_t n = 0; n < motion.solves; ++n) MILsm_solve(lsm);
        EXPECT_EQ(kSolved, lsm.failure());
        expectMotion(lsm, 1, motion.first, motion.tolerance);
        ASSERT_EQ(kOk, MILsm_changeImageNum(lsm, 3));
        addPoints(lsm, 0, kIdentity, 2, motion.second);
        Lsm other(env.heap(), kRigid, 5);
        ASSERT_EQ(kOk, MILsm_copy(other, lsm));
        for (int32_t n = 0; n < motion.solves; ++n) MILsm_solve(other);
        expectMotion(other, 2, motion.second, 2 * motion.tolerance);
    }
}

TEST(Lsm, AddsTheSameInEveryUnitAndOrder) {
    TestEnv env;
    for (int32_t type : {kRigid, kHomography, kCameraRotation}) {
        const int32_t points[][4] = {
            {10, 20, 14, 25}, {600, 30, 590, 44}, {50, 400, 60, 404}, {500, 450, 490, 466}};
        Mvec8Real expected;
        for (int32_t form = 0; form < 4; ++form) {
            Lsm lsm(env.heap(), type, 2);
            for (const auto& [x0, y0, x1, y1] : points) {
                constexpr int32_t q = 32768;
                if (form == 0) MILsm_addReal(lsm, 0, x0, y0, 1, x1, y1, 3.0);
                if (form == 1) MILsm_add(lsm, 0, x0, y0, 1, x1, y1, 3);
                if (form == 2) MILsm_addF32(lsm, 0, x0 * q, y0 * q, 1, x1 * q, y1 * q, 3 * q);
                if (form == 3) MILsm_add(lsm, 1, x1, y1, 0, x0, y0, 3);
            }
            MILsm_solve(lsm);
            Mvec8Real found;
            MILsm_outputMvecReal(lsm, &found, 1);
            if (form == 0) expected = found;
            for (int32_t n = 0; n < 9; ++n) EXPECT_EQ(expected.m[n], found.m[n]) << type << " form " << form;
        }
    }
}

TEST(Lsm, GivesTheSameBitsOnEveryMachine) {
    TestEnv env;
    const uint32_t expected[] = {1399690562, 3200686676, 3764365320, 3441902468, 1225544265, 3811615452};
    for (int32_t type = kRigid; type <= kFixedCameraRotation; ++type) {
        Lsm lsm(env.heap(), type, 2);
        for (int32_t n = 0; n < 20; ++n) {
            const int32_t x = n % 5 * 120, y = n / 5 * 110;
            MILsm_add(lsm, 0, x, y, 1, x + 9 + n * 7 % 5, y - n * 5 % 7, 1 + n % 3);
        }
        MILsm_solve(lsm);
        Mvec8Real found;
        MILsm_outputMvecReal(lsm, &found, 1);
        uint32_t hash = 0;
        fasthash32(&hash, &found, sizeof found);
        EXPECT_EQ(expected[type], hash) << "type " << type;
    }
}

TEST(Lsm, ReportsFitsThatCannotBeSolved) {
    TestEnv env;
    for (int32_t type = kRigid; type <= kFixedCameraRotation; ++type) {
        SCOPED_TRACE(type);
        Lsm lsm(env.heap(), type, 2);
        EXPECT_EQ(kOk, MILsm_solve(lsm));
        EXPECT_EQ(type < kCameraRotation ? kSingular : kSingularRotation, lsm.failure());
        expectMotion(lsm, 1, kIdentity, 1e-9);
        // Sums that are forgotten leave nothing to solve either.
        addPoints(lsm, 0, kIdentity, 1, kIdentity);
        const bool forgets = type == kRigid || type == kHomography || type == kRestrainedHomography;
        EXPECT_EQ(forgets ? kOk : kUnsupported, MILsm_clearBlock(lsm, 1, 0));
        MILsm_solve(lsm);
        EXPECT_EQ(forgets ? kSingular : kSolved, lsm.failure());
    }
    // A free image of several does not stop the camera's fit.
    Lsm camera(env.heap(), kCameraRotation, 3);
    addPoints(camera, 0, kIdentity, 1, rotation(0.1, 0, 0));
    MILsm_solve(camera);
    EXPECT_EQ(kSolved, camera.failure());
    expectMotion(camera, 1, rotation(0.1, 0, 0), 1e-6);
    expectMotion(camera, 2, kIdentity, 1e-9);
}

TEST(Lsm, RefusesWhatASolverLacks) {
    TestEnv env;
    MILsm m;
    construct_MILsm(&m, env.heap());
    Mvec8Real motion;
    EXPECT_EQ(kInvalidState, MILsm_solve(&m));
    EXPECT_EQ(kInvalidState, MILsm_addReal(&m, 0, 0, 0, 1, 0, 0, 1));
    EXPECT_EQ(kInvalidState, MILsm_setCameraParam(&m, 1, 1, 60));
    ASSERT_EQ(kOk, MILsm_init(&m, kSimilarity, 2));
    EXPECT_EQ(kOk, MILsm_setCameraParam(&m, 1, 1, 60));
    EXPECT_EQ(kOk, MILsm_setInitialMvecReal(&m, &kIdentity, 1));
    for (const auto& [i, j] : {std::pair{0, 2}, {-1, 0}, {1, 1}}) {
        EXPECT_EQ(kInvalidArgument, MILsm_addReal(&m, i, 0, 0, j, 0, 0, 1));
    }
    EXPECT_EQ(kInvalidArgument, MILsm_outputMvecReal(&m, &motion, 2));
    EXPECT_EQ(kInvalidArgument, MILsm_init(&m, 6, 2));
    EXPECT_EQ(kInvalidState, MILsm_solve(&m));
    EXPECT_EQ(kInvalidArgument, MILsm_init(&m, kCameraRotation, 1));
    EXPECT_EQ(kInvalidState, MILsm_solve(&m));
    destruct_MILsm(&m);
}

TEST(Lsm, SurvivesAnExhaustedHeap) {
    for (int32_t type = kRigid; type <= kFixedCameraRotation; ++type) {
        SCOPED_TRACE(type);
        TestEnv env(16 << 10);
        Lsm lsm(env.heap(), type, 2);
        ASSERT_EQ(kOk, lsm.status);
        addPoints(lsm, 0, kIdentity, 1, kIdentity);
        EXPECT_EQ(kOutOfMemory, MILsm_changeImageNum(lsm, 1000));
        {
            HeapBlock<uint8_t> rest(env.heap(), Heap2_getFreeSize(env.heap()));
            EXPECT_EQ(kOutOfMemory, MILsm_solve(lsm));
            EXPECT_EQ(kNoWorkMemory, lsm.failure());
        }
        EXPECT_EQ(kOk, MILsm_solve(lsm));
        EXPECT_EQ(kSolved, lsm.failure());
        EXPECT_EQ(kOutOfMemory, MILsm_init(lsm, type, 1000));
        EXPECT_EQ(kInvalidState, MILsm_solve(lsm));
    }
}

TEST(Lsm, RestrainedHomographyStaysNearItsInitialMotion) {
    TestEnv env;
    const Mvec8Real target = {{1.1, 0.1, 5, -0.05, 0.9, 9, 1e-4, -5e-5, 1}, {}};
    Lsm lsm(env.heap(), kRestrainedHomography, 2);
    addPoints(lsm, 0, kIdentity, 1, target);
    ASSERT_EQ(kOk, MILsm_setInitialMvecReal(lsm, &target, 1));
    MILsm_solve(lsm);
    EXPECT_EQ(kSolved, lsm.failure());
    expectMotion(lsm, 1, target, 1e-6);

    // Noisy points: the free fit and the one held near the identity differ, by the scales alone.
    Mvec8Real freely, held, restrained;
    Lsm plain(env.heap(), kHomography, 2);
    for (MILsm* m : {static_cast<MILsm*>(plain), static_cast<MILsm*>(lsm)}) {
        MILsm_clear(m);
        for (int32_t n = 0; n < 12; ++n) {
            const int32_t x = n % 4 * 200, y = n / 4 * 200;
            MILsm_add(m, 0, x, y, 1, x + (n * 7) % 5, y - (n * 5) % 7, 1);
        }
    }
    MILsm_solve(plain);
    MILsm_outputMvecReal(plain, &freely, 1);
    MILsm_solve(lsm);
    MILsm_outputMvecReal(lsm, &held, 1);
    EXPECT_LT(std::fabs(held.m[6]), std::fabs(freely.m[6]));
    MILsm* front = lsm;
    const double scales[8] = {1e10, 1e10, 1e10, 1e10, 1e10, 1e10, 1e10, 1e10};
    EXPECT_EQ(kInvalidArgument, MILsm8St_setRestraint(static_cast<MILsm8St*>(front->ownedSolver), scales, 0));
    ASSERT_EQ(kOk, MILsm8St_setRestraint(static_cast<MILsm8St*>(front->ownedSolver), scales, 1));
    MILsm_solve(lsm);
    EXPECT_EQ(kSolved, lsm.failure());
    MILsm_outputMvecReal(lsm, &restrained, 1);
    for (int32_t n = 0; n < 9; ++n) EXPECT_NEAR(freely.m[n], restrained.m[n], 1e-6) << n;
}

TEST(Lsm, CameraSolverStartsFromTheInitialMotion) {
    TestEnv env;
    const Mvec8Real base = rotation(0.3, 0, 0.1), first = rotation(0.1, -0.05, 0.02);
    Mvec8Real absolute;
    Mvec8Real_mult(&absolute, &first, &base);
    Lsm lsm(env.heap(), kCameraRotation, 2);
    MILsm_setInitialMvecReal(lsm, &base, 0);
    MILsm_setInitialMvecReal(lsm, &absolute, 1);
    expectMotion(lsm, 1, first, 1e-6);
    Mvec8Real found;
    MILsm_outputMvecReal(lsm, &found, 1);
    EXPECT_NEAR(0.1, found.angle[0], 1e-9);
    EXPECT_NEAR(-0.05, found.angle[1], 1e-9);
    EXPECT_NEAR(0.02, found.angle[2], 1e-9);
}

// Rays that a turn about the vertical axis explains exactly.
TEST(Lsm, CameraSolverTakesRaysAndGivesMatrices) {
    TestEnv env;
    MILsm8R s;
    construct_MILsm8R(&s, env.heap());
    ASSERT_EQ(kOk, MILsm8R_init(&s, 2));
    MILsm8R_setCameraParam(&s, kWidth, kHeight, kAov);
    const double c = std::cos(0.1), sine = std::sin(0.1);
    for (int32_t n = 0; n < 12; ++n) {
        const double x = n % 4 - 1.5, y = n / 4 - 1.0, z = 3.0;
        MILsm8R_addRealOnSphere(&s, 0, c * x + sine * z, y, c * z - sine * x, 1, x, y, z, 1.0);
    }
    MILsm8R_solve(&s);
    EXPECT_EQ(kSolved, s.failureCode);
    EXPECT_NEAR(0.1, s.params[0], 1e-9);
    EXPECT_NEAR(0.0, s.params[1], 1e-9);
    EXPECT_NEAR(0.0, s.params[2], 1e-9);
    Rot3DR r;
    Mvec8Real h, back;
    MILsm8R_outputRotationMatrix(&s, &r, 1);
    MILsm8R_outputMvecReal(&s, &h, 1);
    EXPECT_NEAR(-0.1, h.angle[0], 1e-9);
    MILsm8R_calcRotMat(&s, &back, &h);
    for (int32_t n = 0; n < 9; ++n) EXPECT_NEAR(r.r[n], back.m[n] / back.m[4], 1e-9) << n;
    destruct_MILsm8R(&s);
}

// Small images are summed in whole numbers of 1/32 pixel.
TEST(Lsm, FixedCameraSolverFitsSmallImages) {
    TestEnv env;
    Lsm lsm(env.heap(), kFixedCameraRotation, 2);
    ASSERT_EQ(kOk, MILsm_init(lsm, kFixedCameraRotation, 2));
    MILsm_setCameraParam(lsm, 64, 48, kAov);
    Mvec8Real motion, found;
    Mvec8Real_setRotationAngle(&motion, 0.05, -0.03, 0.1, 64, 48, kAov, 0);
    for (int32_t n = 0; n < 48; ++n) {
        const int32_t x0 = n % 8 * 8 * 32768, y0 = n / 8 * 8 * 32768;
        int32_t x1, y1;
        Mvec8Real_trans2DF32(&motion, &x1, &y1, x0, y0);
        MILsm_addF32(lsm, 0, x0, y0, 1, x1, y1, 32768);
    }
    for (int32_t n = 0; n < 5; ++n) MILsm_solve(lsm);
    EXPECT_EQ(kSolved, lsm.failure());
    MILsm_outputMvecReal(lsm, &found, 1);
    EXPECT_NEAR(0.05, found.angle[0], 0.02);
    for (int32_t corner = 0; corner < 4; ++corner) {
        double xe, ye, xf, yf;
        Mvec8Real_trans2DReal(&motion, &xe, &ye, corner % 2 * 63, corner / 2 * 47);
        Mvec8Real_trans2DReal(&found, &xf, &yf, corner % 2 * 63, corner / 2 * 47);
        EXPECT_NEAR(xe, xf, 0.1);
        EXPECT_NEAR(ye, yf, 0.1);
    }
}

}  // namespace
}  // namespace KAV_ENGINE
