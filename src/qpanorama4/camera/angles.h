// Motion matrices as values, and the angles of a pinhole camera.
#pragma once

#include "motion/motion_matrix.h"

namespace KAV_ENGINE {

constexpr double kPi = 3.14159265358979323846;

// A viewing direction; z runs along the optical axis.
struct Ray {
    double x, y, z;
};

inline Mvec8Real operator*(const Mvec8Real& a, const Mvec8Real& b) {
    Mvec8Real product = {};
    Mvec8Real_mult(&product, &a, &b);
    return product;
}

Mvec8Real inverse(const Mvec8Real& m);
Mvec8Real translation(double x, double y);
Mvec8Real scaling(double factor);
Mvec8Real scaling(double x, double y);
Mvec8Real aboutX(double angle);
Mvec8Real aboutY(double angle);
Mvec8Real aboutZ(double angle);
// What a rotation of the camera does to pixels counted from the centre of the picture.
Mvec8Real rotationInPixels(const Mvec8Real& rotation, double focal);

// The angle whose sine this is; sines beyond 1 count as 1.
double angleOfSine(double sine);
// Between the optical axes of two cameras, in degrees.
double angleBetween(const Mvec8Real& a, const Mvec8Real& b);
// In pixels of a picture of this size; `aov` over its diagonal, in degrees.
double focalLength(int32_t width, int32_t height, double aov);
// The angle that a length in the middle of the picture takes up, in degrees.
double angleOfView(double length, double focal);

}  // namespace KAV_ENGINE
