// Motions between images as 3x3 homogeneous matrices, and their relation to rotations of the camera.
#pragma once

#include "core/status.h"

namespace KAV_ENGINE {

// Maps a pixel position of one image to another: (x', y', 1) ~ m (x, y, 1), m row by row and of any scale.
struct Mvec8Real {
    double m[9];
    double angle[3];  // about the Y, X and Z axis; written with the matrix by the rotation solvers only
};

// The same matrix in Q15.
struct Mvec8F32 {
    int32_t m[9];
};

Status Mvec8Real_setIdentity(Mvec8Real* m) KAV_SYMBOL(Mvec8Real_setIdentity);

// Map a point: whole pixels, Q15 pixels (both rounded half away from zero) or doubles; trans3DReal is the
// plain product. The denominator is not tested.
Status Mvec8Real_trans2D(const Mvec8Real* m, int32_t* xOut, int32_t* yOut, int32_t x, int32_t y)
    KAV_SYMBOL(Mvec8Real_trans2D);
Status Mvec8Real_trans2DF32(const Mvec8Real* m, int32_t* xOut, int32_t* yOut, int32_t x, int32_t y)
    KAV_SYMBOL(Mvec8Real_trans2DF32);
Status Mvec8Real_trans2DReal(const Mvec8Real* m, double* xOut, double* yOut, double x, double y)
    KAV_SYMBOL(Mvec8Real_trans2DReal);
Status Mvec8Real_trans3DReal(const Mvec8Real* m, double* xOut, double* yOut, double* zOut, double x, double y,
                             double z) KAV_SYMBOL(Mvec8Real_trans3DReal);

// Destinations may be sources, and keep their angles. A singular matrix gives the identity and kFailure.
Status Mvec8Real_inv(Mvec8Real* dst, const Mvec8Real* src) KAV_SYMBOL(Mvec8Real_inv);
Status Mvec8Real_mult(Mvec8Real* dst, const Mvec8Real* a, const Mvec8Real* b) KAV_SYMBOL(Mvec8Real_mult);
// Scales the diagonal to length 1.
Status Mvec8Real_normalize(Mvec8Real* dst, const Mvec8Real* src) KAV_SYMBOL(Mvec8Real_normalize);

// Between the motion of pixels and the rotation of the camera that causes it. `aov` is the camera's angle of
// view over the diagonal in degrees; `inverse` turns the other way. Angles compose as Rz(z) Rx(x) Ry(y).
Status Mvec8Real_estimateRotationAngle(double* angleY, double* angleX, double* angleZ, const Mvec8Real* h,
                                       int32_t width, int32_t height, double aov)
    KAV_SYMBOL(Mvec8Real_estimateRotationAngle);
Status Mvec8Real_estimateRotationMatrix(Mvec8Real* r, const Mvec8Real* h, int32_t width, int32_t height,
                                        double aov) KAV_SYMBOL(Mvec8Real_estimateRotationMatrix);
Status Mvec8Real_setRotationAngle(Mvec8Real* m, double angleY, double angleX, double angleZ, int32_t width,
                                  int32_t height, double aov, int32_t inverse)
    KAV_SYMBOL(Mvec8Real_setRotationAngle);
Status Mvec8Real_setRotationMatrix(Mvec8Real* m, const double* r, int32_t width, int32_t height, double aov,
                                   int32_t inverse) KAV_SYMBOL(Mvec8Real_setRotationMatrix);

Status Mvec8F32_setIdentity(Mvec8F32* m) KAV_SYMBOL(Mvec8F32_setIdentity);
Status Mvec8F32_trans2D(const Mvec8F32* m, int32_t* xOut, int32_t* yOut, int32_t x, int32_t y)
    KAV_SYMBOL(Mvec8F32_trans2D);
Status Mvec8F32_trans2DF32(const Mvec8F32* m, int32_t* xOut, int32_t* yOut, int32_t x, int32_t y)
    KAV_SYMBOL(Mvec8F32_trans2DF32);
Status Mvec8F32_trans2DReal(const Mvec8F32* m, double* xOut, double* yOut, double x, double y)
    KAV_SYMBOL(Mvec8F32_trans2DReal);
// The last entry becomes 1.0; without such an inverse `dst` stays and the result is kFailure.
Status Mvec8F32_inv(Mvec8F32* dst, const Mvec8F32* src) KAV_SYMBOL(Mvec8F32_inv);

// Nine entries each; `dst` may be a factor.
void multiplyMatrices(double* dst, const double* a, const double* b);

// A pinhole camera, K = {focal, 0, cx; 0, focal, cy; 0, 0, 1} in pixels.
struct Camera {
    double focal, cx, cy;
};

Camera cameraOf(int32_t width, int32_t height, double aov);
// h = focal K r K^-1 and r = K^-1 h K / focal, nine entries each; neither is scaled further.
void homographyOfRotation(double* h, const double* r, const Camera& camera);
void rotationOfHomography(double* r, const double* h, const Camera& camera);

}  // namespace KAV_ENGINE
