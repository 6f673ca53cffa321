/*
 * Builds row-major 3 x 3 matrices that act on column vectors, with offsets in m[2] and m[5], and
 * converts between lengths in pixels and angles. The sine helper works in radians; the view angles
 * and the angle between cameras are in degrees.
 */
#include "qpanorama4/camera/angles.h"

#include <algorithm>

#include "math/raw_double.h"
#include "motion/rotation.h"

namespace KAV_ENGINE {

Mvec8Real inverse(const Mvec8Real& m) {
    Mvec8Real result = {};
    Mvec8Real_inv(&result, &m);
    return result;
}

Mvec8Real translation(double x, double y) {
    return {{1, 0, x, 0, 1, y, 0, 0, 1}, {}};
}

Mvec8Real scaling(double factor) {
    return scaling(factor, factor);
}

Mvec8Real scaling(double x, double y) {
    return {{x, 0, 0, 0, y, 0, 0, 0, 1}, {}};
}

Mvec8Real aboutX(double angle) {
    Mvec8Real rotation;
    QPanorama4Util_setMvecRotaionX(&rotation, angle);
    return rotation;
}

Mvec8Real aboutY(double angle) {
    Mvec8Real rotation;
    QPanorama4Util_setMvecRotaionY(&rotation, angle);
    return rotation;
}

Mvec8Real aboutZ(double angle) {
    Mvec8Real rotation;
    QPanorama4Util_setMvecRotaionZ(&rotation, angle);
    return rotation;
}

// Conjugates with diag(focal, focal, 1); in the other five entries the focal length cancels. With
// m[2] = 0.1 and a focal length of 1000, the offset becomes 100 pixels.
Mvec8Real rotationInPixels(const Mvec8Real& rotation, double focal) {
    Mvec8Real result = rotation;
    result.m[2] *= focal;
    result.m[5] *= focal;
    result.m[6] /= focal;
    result.m[7] /= focal;
    return result;
}

double angleOfSine(double sine) {
    // Rounding can push a sine past 1 and the radicand below 0; cut off at 0, it yields a right
    // angle.
    return RawDouble_atan2(sine, RawDouble_sqrt(std::max(1.0 - sine * sine, 0.0)));
}

// The third column of a rotation is its optical axis. The clamp keeps rounding from handing acos a
// cosine beyond 1.
double angleBetween(const Mvec8Real& a, const Mvec8Real& b) {
    const auto dot = [](const Mvec8Real& p, const Mvec8Real& q) {
        return p.m[2] * q.m[2] + p.m[5] * q.m[5] + p.m[8] * q.m[8];
    };
    const double cosine = dot(a, b) / (RawDouble_sqrt(dot(a, a)) * RawDouble_sqrt(dot(b, b)));
    return RawDouble_acos(std::clamp(cosine, -1.0, 1.0)) * 180.0 / kPi;
}

// Half the diagonal over the tangent of half the angle: 3000 x 4000 at 90 degrees gives 2500.
double focalLength(int32_t width, int32_t height, double aov) {
    return 0.5 * RawDouble_hypot(width, height) / RawDouble_tan(aov * kPi * 0.5 / 180.0);
}

// The reverse of focalLength: a length of 5000 at focal 2500 gives 90 degrees.
double angleOfView(double length, double focal) {
    return 2.0 * RawDouble_atan2(length * 0.5, focal) * 180.0 / kPi;
}

}  // namespace KAV_ENGINE
