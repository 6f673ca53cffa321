#include "motion/rotation.h"

#include <gtest/gtest.h>

#include <cmath>

namespace KAV_ENGINE {
namespace {

void expectNear(const double* expected, const double* actual) {
    for (int n = 0; n < 9; ++n) EXPECT_NEAR(expected[n], actual[n], 1e-12) << "entry " << n;
}

TEST(Rotation, EulerAnglesTurnInTheOrderOfTheirName) {
    const double a = 0.1, b = 0.2, c = 0.3;
    Mvec8Real x, y, z, product;
    QPanorama4Util_setMvecRotaionX(&x, -b);

    Rot3DR r;
    double found[3];
    QPanorama4Util_setMvecRotaionY(&y, -a);
    QPanorama4Util_setMvecRotaionZ(&z, -c);
    Mvec8Real_mult(&product, &y, &x);
    Mvec8Real_mult(&product, &product, &z);
    Rot3DR_setYXZ(&r, a, b, c);
    expectNear(product.m, r.r);
    Rot3DR_getYXZ(&found[0], &found[1], &found[2], &r);
    for (int n = 0; n < 3; ++n) EXPECT_NEAR(0.1 * (n + 1), found[n], 1e-12);

    QPanorama4Util_setMvecRotaionY(&y, -c);
    QPanorama4Util_setMvecRotaionZ(&z, -a);
    Mvec8Real_mult(&product, &z, &x);
    Mvec8Real_mult(&product, &product, &y);
    Rot3DR_setZXY(&r, a, b, c);
    expectNear(product.m, r.r);
    Rot3DR_getZXY(&found[0], &found[1], &found[2], &r);
    for (int n = 0; n < 3; ++n) EXPECT_NEAR(0.1 * (n + 1), found[n], 1e-12);
}

TEST(Rotation, MatrixOperationsWorkInPlace) {
    Rot3DR a, b, identity;
    Rot3DR_setIdentity(&identity);
    Rot3DR_setYXZ(&a, 0.3, -0.5, 1.1);
    Rot3DR_inv(&b, &a);
    Rot3DR_mult(&b, &b, &a);
    expectNear(identity.r, b.r);
    b = a;
    Rot3DR_div(&b, &b, &a);
    expectNear(identity.r, b.r);
    double determinant, v[3] = {1, 2, 3};
    Rot3DR_det(&determinant, &a);
    EXPECT_NEAR(1.0, determinant, 1e-12);
    Rot3DR_trans3DV(v, &a, v);
    EXPECT_NEAR(a.r[6] + 2 * a.r[7] + 3 * a.r[8], v[2], 1e-12);
}

TEST(Rotation, QuaternionsAndMatricesAgree) {
    const double half = std::sqrt(0.5);
    const Rot3DQ cases[] = {
        {0, 0, 0, 1}, {half, 0, 0, half}, {0.5, -0.5, 0.5, 0.5}, {1, 0, 0, 0},     {0, 1, 0, 0},
        {0, 0, 1, 0}, {0, half, half, 0}, {0, 0.6, -0.8, 0},     {0.6, 0, 0.8, 0},
    };
    for (const Rot3DQ& q : cases) {
        Rot3DR r, again;
        Rot3DQ found;
        Rot3D_convQ2R(&r, &q);
        Rot3D_convR2Q(&found, &r);
        Rot3D_convQ2R(&again, &found);
        expectNear(r.r, again.r);
    }
}

TEST(Rotation, QuaternionProductFollowsTheMatrices) {
    Rot3DR a, b, product, viaQuaternions;
    Rot3DR_setYXZ(&a, 0.3, -0.5, 1.1);
    Rot3DR_setYXZ(&b, -0.2, 0.7, 0.4);
    Rot3DR_mult(&product, &a, &b);
    Rot3DQ p, q;
    Rot3D_convR2Q(&p, &a);
    Rot3D_convR2Q(&q, &b);
    Rot3DQ_mult(&q, &p, &q);
    Rot3D_convQ2R(&viaQuaternions, &q);
    expectNear(product.r, viaQuaternions.r);

    q = {0, 3, 0, 4};
    Rot3DQ_normalize(&q, &q);
    Rot3DQ_inv(&p, &q);
    Rot3DQ_mult(&q, &p, &q);
    EXPECT_NEAR(0.0, q.y, 1e-12);
    EXPECT_NEAR(1.0, q.w, 1e-12);
}

}  // namespace
}  // namespace KAV_ENGINE
