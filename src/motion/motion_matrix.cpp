/*
 * Applies, inverts, multiplies and rescales 3x3 pixel homographies, stored row by row as doubles
 * or Q15 integers, and converts between them and camera rotations. A common factor on all nine
 * entries changes no projected point, since project divides by the third coordinate, so the
 * routines are free to choose different scales. The conversions first turn image size and angle of
 * view into a focal length and centre with cameraOf, then change basis between pixels and viewing
 * rays. No state is kept between calls.
 */
#include "motion/motion_matrix.h"

#include <algorithm>
#include <cmath>

#include "core/numbers.h"
#include "math/raw_double.h"

namespace KAV_ENGINE {
namespace {

constexpr double kPi = 3.14159265358979323846;
constexpr double kHalfPi = kPi / 2.0;
constexpr double kOne = 32768.0;  // of Q15
// An absolute limit, so the scale of a matrix counts: the identity times 1e-6 has determinant
// 1e-18 and is taken as singular.
constexpr double kTiny = 1e-16;

constexpr Mvec8Real kIdentity = {{1, 0, 0, 0, 1, 0, 0, 0, 1}, {0, 0, 0}};

// The image of (x, y, z) on the plane at 1. Homogeneous points scale freely, so Q15 pixels have z = 32768.
template <class T>
void project(const T* m, double* xOut, double* yOut, double x, double y, double z) {
    // x, y and z are doubles, so even an integer matrix is multiplied in floating point and cannot
    // overflow. Its Q15 factor is in u, v and w alike and cancels in the division.
    const double w = m[6] * x + m[7] * y + m[8] * z;
    const double u = m[0] * x + m[1] * y + m[2] * z;
    const double v = m[3] * x + m[4] * y + m[5] * z;
    *xOut = u / w;
    *yOut = v / w;
}

template <class T>
void projectRounded(const T* m, int32_t* xOut, int32_t* yOut, int32_t x, int32_t y, double z) {
    // z is the unit of the coordinates, 1 for whole pixels and 32768 for Q15, and the quotient is
    // multiplied by it to return to that unit. Under the identity, 65536 in Q15 projects to 2.0
    // and comes back as 65536.
    double u, v;
    project(m, &u, &v, x, y, z);
    *xOut = roundToInt32(u * z);
    *yOut = roundToInt32(v * z);
}

void scale(double* m, double factor) {
    for (int32_t i = 0; i < 9; ++i) m[i] *= factor;
}

// Rz(z) Rx(x) Ry(y), or its transpose.
void rotationOfAngles(double* r, double y, double x, double z, bool inverse) {
    const double sign = inverse ? -1.0 : 1.0;
    const double cy = RawDouble_cos(y), sy = sign * RawDouble_sin(y);
    const double cx = RawDouble_cos(x), sx = sign * RawDouble_sin(x);
    const double cz = RawDouble_cos(z), sz = sign * RawDouble_sin(z);
    const double aboutY[9] = {cy, 0, sy, 0, 1, 0, -sy, 0, cy};
    const double aboutX[9] = {1, 0, 0, 0, cx, -sx, 0, sx, cx};
    const double aboutZ[9] = {cz, -sz, 0, sz, cz, 0, 0, 0, 1};
    // Negated sines transpose each factor, but a transposed product also needs the reverse order,
    // Ry Rx Rz. Rx is in the middle either way, so only the outer two change places.
    multiplyMatrices(r, aboutX, inverse ? aboutZ : aboutY);
    multiplyMatrices(r, inverse ? aboutY : aboutZ, r);
}

}  // namespace

void multiplyMatrices(double* dst, const double* a, const double* b) {
    // The product is finished before dst is written, so dst may be a or b; rotationOfAngles relies
    // on this.
    double product[9];
    for (int32_t i = 0; i < 9; i += 3) {
        for (int32_t j = 0; j < 3; ++j) {
            product[i + j] = a[i] * b[j] + a[i + 1] * b[j + 3] + a[i + 2] * b[j + 6];
        }
    }
    std::copy_n(product, 9, dst);
}

// The angle spans the diagonal, so f is half the diagonal over the tangent of half the angle. For
// 640 x 480 at 90 degrees the diagonal is 800, f is 400 / tan 45 = 400 and the centre is (320,
// 240). The squares are 64-bit because a side of 46341 already overflows int32 when squared.
Camera cameraOf(int32_t width, int32_t height, double aov) {
    const double diagonal =
        RawDouble_sqrt(static_cast<double>(int64_t{width} * width + int64_t{height} * height));
    return {diagonal * 0.5 / RawDouble_tan(aov * kPi / 180.0 * 0.5), width * 0.5, height * 0.5};
}

// With K = [f 0 cx; 0 f cy; 0 0 1] this is f K R K^-1; the extra f spares the divisions of K^-1.
// An identity rotation gives f times the identity.
void homographyOfRotation(double* h, const double* r, const Camera& camera) {
    const auto [f, cx, cy] = camera;
    const double h8 = f * r[8] - cx * r[6] - cy * r[7];
    const double result[9] = {cx * r[6] + f * r[0],
                              cx * r[7] + f * r[1],
                              cx * h8 + f * (f * r[2] - cx * r[0] - cy * r[1]),
                              cy * r[6] + f * r[3],
                              cy * r[7] + f * r[4],
                              cy * h8 + f * (f * r[5] - cx * r[3] - cy * r[4]),
                              r[6],
                              r[7],
                              h8};
    std::copy_n(result, 9, h);
}

// Computes K^-1 H K / f, which undoes homographyOfRotation including its factor f. An h of any
// other scale gives the rotation times a constant, which the caller must remove.
void rotationOfHomography(double* r, const double* h, const Camera& camera) {
    const auto [f, cx, cy] = camera;
    const double r0 = (h[0] - cx * h[6]) / f, r1 = (h[1] - cx * h[7]) / f;
    const double r3 = (h[3] - cy * h[6]) / f, r4 = (h[4] - cy * h[7]) / f;
    const double result[9] = {r0,   r1,   ((h[2] - h[8] * cx) / f + cx * r0 + cy * r1) / f,
                              r3,   r4,   ((h[5] - h[8] * cy) / f + cx * r3 + cy * r4) / f,
                              h[6], h[7], (cx * h[6] + h[8] + cy * h[7]) / f};
    std::copy_n(result, 9, r);
}

Status Mvec8Real_setIdentity(Mvec8Real* m) {
    if (!m) return kInvalidArgument;
    *m = kIdentity;
    return kOk;
}

Status Mvec8Real_trans2D(const Mvec8Real* m, int32_t* xOut, int32_t* yOut, int32_t x, int32_t y) {
    if (!m || !xOut || !yOut) return kInvalidArgument;
    projectRounded(m->m, xOut, yOut, x, y, 1.0);
    return kOk;
}

Status Mvec8Real_trans2DF32(const Mvec8Real* m, int32_t* xOut, int32_t* yOut, int32_t x, int32_t y) {
    if (!m || !xOut || !yOut) return kInvalidArgument;
    projectRounded(m->m, xOut, yOut, x, y, kOne);
    return kOk;
}

Status Mvec8Real_trans2DReal(const Mvec8Real* m, double* xOut, double* yOut, double x, double y) {
    if (!m || !xOut || !yOut) return kInvalidArgument;
    project(m->m, xOut, yOut, x, y, 1.0);
    return kOk;
}

Status Mvec8Real_trans3DReal(const Mvec8Real* m, double* xOut, double* yOut, double* zOut, double x, double y,
                             double z) {
    if (!m || !xOut || !yOut || !zOut) return kInvalidArgument;
    *xOut = m->m[0] * x + m->m[1] * y + m->m[2] * z;
    *yOut = m->m[3] * x + m->m[4] * y + m->m[5] * z;
    *zOut = m->m[6] * x + m->m[7] * y + m->m[8] * z;
    return kOk;
}

Status Mvec8Real_inv(Mvec8Real* dst, const Mvec8Real* src) {
    if (!dst || !src) return kInvalidArgument;
    const auto [m0, m1, m2, m3, m4, m5, m6, m7, m8] = src->m;
    // These are the last row of the adjugate, in the order b, a, c, and serve again to expand the
    // determinant along the third column.
    const double a = m1 * m6 - m0 * m7, b = m3 * m7 - m4 * m6, c = m0 * m4 - m1 * m3;
    const double determinant = a * m5 + b * m2 + c * m8;
    if (std::fabs(determinant) < kTiny) {
        *dst = kIdentity;
        return kFailure;
    }
    // Complete before dst is touched, so a matrix can be inverted in place. Success replaces the
    // nine entries only, while the failure above also zeroes the three values after them.
    const double adjugate[9] = {m4 * m8 - m5 * m7,
                                m2 * m7 - m1 * m8,
                                m1 * m5 - m2 * m4,
                                m5 * m6 - m3 * m8,
                                m0 * m8 - m2 * m6,
                                m2 * m3 - m0 * m5,
                                b,
                                a,
                                c};
    std::copy_n(adjugate, 9, dst->m);
    scale(dst->m, 1.0 / determinant);
    return kOk;
}

Status Mvec8Real_mult(Mvec8Real* dst, const Mvec8Real* a, const Mvec8Real* b) {
    if (!dst || !a || !b) return kInvalidArgument;
    multiplyMatrices(dst->m, a->m, b->m);
    return kOk;
}

Status Mvec8Real_normalize(Mvec8Real* dst, const Mvec8Real* src) {
    if (!dst || !src) return kInvalidArgument;
    const double* m = src->m;
    // Only the diagonal is measured, so it must not be all zero. The identity has length sqrt(3),
    // and its ones become about 0.577.
    const double length = RawDouble_sqrt(m[0] * m[0] + m[4] * m[4] + m[8] * m[8]);
    if (dst != src) std::copy_n(m, 9, dst->m);
    scale(dst->m, 1.0 / length);
    return kOk;
}

// Follows the image centre, and the pixel to its right, back through h: the centre's ray gives the first two
// angles, and what these leave of the other ray's direction gives the third.
Status Mvec8Real_estimateRotationAngle(double* angleY, double* angleX, double* angleZ, const Mvec8Real* h,
                                       int32_t width, int32_t height, double aov) {
    if (!angleY || !angleX || !angleZ || !h) return kInvalidArgument;
    const auto [f, cx, cy] = cameraOf(width, height, aov);
    Mvec8Real back;
    // For a singular h, back is the identity: the angles are still written, as zeros, and the
    // failure is returned at the end.
    const Status status = Mvec8Real_inv(&back, h);
    double x1, y1, z1, x2, y2, z2;
    Mvec8Real_trans3DReal(&back, &x1, &y1, &z1, cx, cy, 1.0);
    Mvec8Real_trans3DReal(&back, &x2, &y2, &z2, cx + 1.0, cy, 1.0);

    double centreY;
    if (std::fabs(z1) < kTiny) {
        // The centre maps to infinity, so its ray lies in the plane z = 0 and needs no focal
        // length. The clamp keeps a ratio that rounding lifts past 1 within the domain of asin.
        const double length = RawDouble_sqrt(x1 * x1 + y1 * y1 + z1 * z1);
        *angleX = RawDouble_asin(std::clamp(y1 / length, -1.0, 1.0));
        *angleY = RawDouble_atan2(-x1, z1);
        centreY = y1;
    } else {
        // The ray is (x, y, f), or its opposite when z1 is negative; negating both arguments of
        // atan2 keeps that half turn, which the quotient alone would lose.
        const double x = x1 / z1 - cx, y = y1 / z1 - cy;
        *angleY = z1 > 0.0 ? RawDouble_atan2(-x, f) : RawDouble_atan2(x, -f);
        // The depth of the ray once turned about y; the angle about x then brings its y to zero.
        const double depth = f * RawDouble_cos(*angleY) - x * RawDouble_sin(*angleY);
        *angleX = std::fabs(depth) < kTiny ? RawDouble_atan2(y, 0.0) : RawDouble_atan(y / depth);
        centreY = y;
    }
    if (std::fabs(z2) < kTiny) {
        *angleZ = centreY > y2 ? kHalfPi : -kHalfPi;
        return status;
    }
    double r[9];
    // Angle z is left at 0 here, so that what remains of the second ray's direction is the turn
    // about the viewing axis.
    rotationOfAngles(r, *angleY, *angleX, 0.0, false);
    const double x = x2 / z2 - cx, y = y2 / z2 - cy;
    const double u = r[0] * x + r[1] * y + r[2] * f, v = r[3] * x + r[4] * y + r[5] * f;
    *angleZ = z2 > 0.0 ? RawDouble_atan2(-v, u) : RawDouble_atan2(v, -u);
    return status;
}

Status Mvec8Real_estimateRotationMatrix(Mvec8Real* r, const Mvec8Real* h, int32_t width, int32_t height,
                                        double aov) {
    rotationOfHomography(r->m, h->m, cameraOf(width, height, aov));
    const double* m = r->m;
    // A rotation has columns of length 1, so the third one gives the unknown scale. The sign stays
    // open: h and -h give opposite matrices.
    scale(r->m, 1.0 / RawDouble_sqrt(m[2] * m[2] + m[5] * m[5] + m[8] * m[8]));
    return kOk;
}

Status Mvec8Real_setRotationAngle(Mvec8Real* m, double angleY, double angleX, double angleZ, int32_t width,
                                  int32_t height, double aov, int32_t inverse) {
    if (!m) return kInvalidArgument;
    double r[9];
    rotationOfAngles(r, angleY, angleX, angleZ, inverse != 0);
    homographyOfRotation(m->m, r, cameraOf(width, height, aov));
    return Mvec8Real_normalize(m, m);
}

Status Mvec8Real_setRotationMatrix(Mvec8Real* m, const double* r, int32_t width, int32_t height, double aov,
                                   int32_t inverse) {
    if (!m || !r) return kInvalidArgument;
    homographyOfRotation(m->m, r, cameraOf(width, height, aov));
    // Inverted before the scaling, since an inverse would not keep the length set below. For a
    // rotation the determinant here is f cubed, far above kTiny at ordinary focal lengths.
    if (inverse) Mvec8Real_inv(m, m);
    // Makes the first two entries of the top row a vector of length 1, unlike
    // Mvec8Real_setRotationAngle, which normalizes the diagonal; the two results can differ by a
    // factor but move pixels alike.
    scale(m->m, 1.0 / RawDouble_sqrt(m->m[0] * m->m[0] + m->m[1] * m->m[1]));
    return kOk;
}

Status Mvec8F32_setIdentity(Mvec8F32* m) {
    *m = {{32768, 0, 0, 0, 32768, 0, 0, 0, 32768}};
    return kOk;
}

Status Mvec8F32_trans2D(const Mvec8F32* m, int32_t* xOut, int32_t* yOut, int32_t x, int32_t y) {
    projectRounded(m->m, xOut, yOut, x, y, 1.0);
    return kOk;
}

Status Mvec8F32_trans2DF32(const Mvec8F32* m, int32_t* xOut, int32_t* yOut, int32_t x, int32_t y) {
    projectRounded(m->m, xOut, yOut, x, y, kOne);
    return kOk;
}

Status Mvec8F32_trans2DReal(const Mvec8F32* m, double* xOut, double* yOut, double x, double y) {
    project(m->m, xOut, yOut, x, y, 1.0);
    return kOk;
}

Status Mvec8F32_inv(Mvec8F32* dst, const Mvec8F32* src) {
    double m[9];
    std::copy_n(src->m, 9, m);
    // Dividing by this rather than by the full determinant makes the last entry exactly 32768. It
    // must not vanish; if it does, dst is left as it was.
    const double determinant = m[0] * m[4] - m[1] * m[3];  // what the last entry of the inverse is divided by
    if (std::fabs(determinant) < kTiny) return kFailure;
    const double adjugate[8] = {m[4] * m[8] - m[7] * m[5], m[7] * m[2] - m[1] * m[8],
                                m[1] * m[5] - m[4] * m[2], m[6] * m[5] - m[3] * m[8],
                                m[0] * m[8] - m[6] * m[2], m[3] * m[2] - m[0] * m[5],
                                m[3] * m[7] - m[4] * m[6], m[1] * m[6] - m[0] * m[7]};
    // A shift by 5 pixels has m[2] = 163840, so adjugate[2] is -32768 * 163840; times 32768 / 2^30
    // that gives -163840, the shift by -5.
    for (int32_t i = 0; i < 8; ++i) dst->m[i] = roundToInt32(adjugate[i] * (kOne / determinant));
    dst->m[8] = 32768;
    return kOk;
}

}  // namespace KAV_ENGINE
