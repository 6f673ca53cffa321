/*
 * Composes, inverts and converts rotations held as matrices, quaternions or three angles. Nothing
 * is kept between calls and every function returns kOk, so it is up to the caller to pass
 * orthonormal matrices and unit quaternions; the short formulas for inverses and conversions hold
 * for those alone. The conversions and both products share one convention: multiplying two
 * quaternions and converting the result gives the product of their matrices in the same order.
 */
#include "motion/rotation.h"

#include "math/raw_double.h"

namespace KAV_ENGINE {

Status Rot3DR_setIdentity(Rot3DR* r) {
    *r = {{1, 0, 0, 0, 1, 0, 0, 0, 1}};
    return kOk;
}

Status Rot3DR_mult(Rot3DR* r, const Rot3DR* a, const Rot3DR* b) {
    multiplyMatrices(r->r, a->r, b->r);
    return kOk;
}

// Transposes, which equals the inverse for orthonormal matrices only. The temporary is complete
// before the assignment, so `r` may be `a`.
Status Rot3DR_inv(Rot3DR* r, const Rot3DR* a) {
    const double* m = a->r;
    *r = Rot3DR{{m[0], m[3], m[6], m[1], m[4], m[7], m[2], m[5], m[8]}};
    return kOk;
}

Status Rot3DR_div(Rot3DR* r, const Rot3DR* a, const Rot3DR* b) {
    // The inverse goes to a local, so neither operand changes before the product is taken, even if
    // `r` is one of them.
    Rot3DR inverse;
    Rot3DR_inv(&inverse, b);
    return Rot3DR_mult(r, a, &inverse);
}

// Gives 1 for a proper rotation and -1 if the matrix also mirrors, up to rounding.
Status Rot3DR_det(double* out, const Rot3DR* r) {
    const double* m = r->r;
    *out = m[0] * m[4] * m[8] + m[1] * m[5] * m[6] + m[2] * m[3] * m[7] -
           (m[1] * m[3] * m[8] + m[2] * m[4] * m[6] + m[0] * m[5] * m[7]);
    return kOk;
}

Status Rot3DR_trans3DV(double* out, const Rot3DR* r, const double* v) {
    const double* m = r->r;
    // Copied first, because `out` may be `v` and the loop overwrites it entry by entry.
    const double x = v[0], y = v[1], z = v[2];
    for (int32_t i = 0; i < 3; ++i) out[i] = m[3 * i] * x + m[3 * i + 1] * y + m[3 * i + 2] * z;
    return kOk;
}

Status Rot3DR_setYXZ(Rot3DR* r, double a, double b, double c) {
    const double ca = RawDouble_cos(a), sa = RawDouble_sin(a);
    const double cb = RawDouble_cos(b), sb = RawDouble_sin(b);
    const double cc = RawDouble_cos(c), sc = RawDouble_sin(c);
    *r = {{ca * cc - sa * sb * sc, sa * sb * cc + ca * sc, -cb * sa,  //
           -cb * sc, cb * cc, sb,                                     //
           ca * sb * sc + sa * cc, sa * sc - ca * sb * cc, cb * ca}};
    return kOk;
}

// Reads b from the one entry that is a bare sine. The other two angles come from pairs that share
// the factor cos(b), which cancels in atan2 while it is positive; as b nears +-pi/2 both pairs
// shrink to zero and a and c can no longer be told apart.
Status Rot3DR_getYXZ(double* a, double* b, double* c, const Rot3DR* r) {
    *b = RawDouble_asin(r->r[5]);
    *a = RawDouble_atan2(-r->r[2], r->r[8]);
    *c = RawDouble_atan2(-r->r[3], r->r[4]);
    return kOk;
}

Status Rot3DR_setZXY(Rot3DR* r, double a, double b, double c) {
    const double ca = RawDouble_cos(a), sa = RawDouble_sin(a);
    const double cb = RawDouble_cos(b), sb = RawDouble_sin(b);
    const double cc = RawDouble_cos(c), sc = RawDouble_sin(c);
    *r = {{cc * ca + sb * sc * sa, cb * sa, sb * cc * sa - sc * ca,  //
           ca * sb * sc - cc * sa, cb * ca, sc * sa + ca * sb * cc,  //
           cb * sc, -sb, cb * cc}};
    return kOk;
}

// Works like Rot3DR_getYXZ, with the lone sine of b negated at entry 7.
Status Rot3DR_getZXY(double* a, double* b, double* c, const Rot3DR* r) {
    *b = RawDouble_asin(-r->r[7]);
    *c = RawDouble_atan2(r->r[6], r->r[8]);
    *a = RawDouble_atan2(r->r[1], r->r[4]);
    return kOk;
}

// Needs a unit quaternion. For example (0, 0, 0.7071, 0.7071) gives the first row 0, -1, 0 and the
// second 1, 0, 0, a quarter turn about Z.
Status Rot3D_convQ2R(Rot3DR* r, const Rot3DQ* q) {
    const auto [x, y, z, w] = *q;
    *r = {{1 - 2 * y * y - 2 * z * z, 2 * x * y - 2 * w * z, 2 * x * z + 2 * w * y,  //
           2 * x * y + 2 * w * z, 1 - 2 * x * x - 2 * z * z, 2 * y * z - 2 * w * x,  //
           2 * x * z - 2 * w * y, 2 * y * z + 2 * w * x, 1 - 2 * x * x - 2 * y * y}};
    return kOk;
}

// Divides by the larger of w and x, and for half-turns about an axis across x, where both vanish, by y or z.
Status Rot3D_convR2Q(Rot3DQ* q, const Rot3DR* r) {
    const double* m = r->r;
    // For a rotation this is 2 (w^2 - x^2), so its sign tells which of the two is larger.
    const double sum = m[4] + m[8];
    if (sum > 0.0) {
        const double w = RawDouble_sqrt(m[0] + 1.0 + sum) / 2.0, k = 0.25 / w;
        *q = {(m[7] - m[5]) * k, (m[2] - m[6]) * k, (m[3] - m[1]) * k, w};
        return kOk;
    }
    const double square = m[0] + 1.0 - sum;  // 4 x^2
    if (square > 1e-12) {
        const double x = RawDouble_sqrt(square) / 2.0, k = 0.25 / x;
        *q = {x, (m[1] + m[3]) * k, (m[2] + m[6]) * k, (m[7] - m[5]) * k};
    } else if (m[4] >= m[8]) {
        // Here m[4] - m[8] is 2 (y^2 - z^2), so the larger one is divided by. The half-turn
        // diag(-1, 1, -1) has sum 0 and square 0, then y = sqrt(4) / 2 = 1 and the result is (0,
        // 1, 0, 0).
        const double y = RawDouble_sqrt(1.0 + m[4] - m[0] - m[8]) / 2.0, k = 0.25 / y;
        *q = {(m[1] + m[3]) * k, y, (m[5] + m[7]) * k, (m[2] - m[6]) * k};
    } else {
        const double z = RawDouble_sqrt(1.0 + m[8] - m[0] - m[4]) / 2.0, k = 0.25 / z;
        *q = {(m[2] + m[6]) * k, (m[5] + m[7]) * k, z, (m[3] - m[1]) * k};
    }
    return kOk;
}

Status Rot3DQ_setIdentity(Rot3DQ* q) {
    *q = {0, 0, 0, 1};
    return kOk;
}

Status Rot3DQ_mult(Rot3DQ* r, const Rot3DQ* a, const Rot3DQ* b) {
    *r = Rot3DQ{a->w * b->x + a->x * b->w + a->y * b->z - a->z * b->y,
                a->w * b->y - a->x * b->z + a->y * b->w + a->z * b->x,
                a->w * b->z + a->x * b->y - a->y * b->x + a->z * b->w,
                a->w * b->w - a->x * b->x - a->y * b->y - a->z * b->z};
    return kOk;
}

// The conjugate, which is the inverse at length 1 only.
Status Rot3DQ_inv(Rot3DQ* r, const Rot3DQ* q) {
    *r = Rot3DQ{-q->x, -q->y, -q->z, q->w};
    return kOk;
}

// Divides by the length, so the input must not be all zero.
Status Rot3DQ_normalize(Rot3DQ* r, const Rot3DQ* q) {
    const double scale = 1.0 / RawDouble_sqrt(q->x * q->x + q->y * q->y + q->z * q->z + q->w * q->w);
    *r = Rot3DQ{q->x * scale, q->y * scale, q->z * scale, q->w * scale};
    return kOk;
}

// Writes the bare rotation without any camera scaling. The sign is opposite to Rot3DR_setYXZ:
// turning by t here matches b = -t there, and the Y and Z versions relate to a and c likewise.
Status QPanorama4Util_setMvecRotaionX(Mvec8Real* m, double t) {
    const double c = RawDouble_cos(t), s = RawDouble_sin(t);
    *m = {{1, 0, 0, 0, c, -s, 0, s, c}, {}};
    return kOk;
}

Status QPanorama4Util_setMvecRotaionY(Mvec8Real* m, double t) {
    const double c = RawDouble_cos(t), s = RawDouble_sin(t);
    *m = {{c, 0, s, 0, 1, 0, -s, 0, c}, {}};
    return kOk;
}

Status QPanorama4Util_setMvecRotaionZ(Mvec8Real* m, double t) {
    const double c = RawDouble_cos(t), s = RawDouble_sin(t);
    *m = {{c, -s, 0, s, c, 0, 0, 0, 1}, {}};
    return kOk;
}

}  // namespace KAV_ENGINE
