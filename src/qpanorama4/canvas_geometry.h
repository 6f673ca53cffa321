// Between rotations of the camera and positions on the canvas, a map of angles: one axis runs along the
// sweep, the other across it.
#pragma once

#include "motion/motion_matrix.h"

namespace KAV_ENGINE {

struct QPanorama4ImageQueue;

constexpr double kPi = 3.14159265358979323846;

inline Mvec8Real operator*(const Mvec8Real& a, const Mvec8Real& b) {
    Mvec8Real product = {};
    Mvec8Real_mult(&product, &a, &b);
    return product;
}

Mvec8Real translation(double x, double y);
Mvec8Real scaling(double factor);
// What a rotation of the camera does to pixels counted from the centre of the picture.
Mvec8Real rotationInPixels(const Mvec8Real& rotation, double focal);
// Turns viewing directions of the canvas into those of a camera with this rotation.
Mvec8Real cameraOfCanvas(const QPanorama4ImageQueue* queue, const Mvec8Real* rotation);

// Where the canvas starts along the sweep: it leaves room for the leading half of the first frame.
int32_t panoramaOffset(const QPanorama4ImageQueue* queue);

// The canvas position of the centre of a frame taken with this rotation, the nearest to the previous centre
// around the circle; a negative previous centre stands for none.
Status QPanorama4ImageQueue_getCenter(QPanorama4ImageQueue* queue, double* x, double* y, double prevX,
                                      double prevY, int32_t alongX, const Mvec8Real* rotation)
    KAV_SYMBOL(QPanorama4ImageQueue_getCenter);

struct Ray {
    double x, y, z;
};

// The viewing direction at a canvas position. `halfDiagonal` is that of the frame.
Ray rayAlongX(const QPanorama4ImageQueue* queue, double x, double y, int32_t offset, double halfDiagonal);
Ray rayAlongY(const QPanorama4ImageQueue* queue, double x, double y, int32_t offset);

// How far the canvas is shifted up around column 32 * index.
double columnOffset(const QPanorama4ImageQueue* queue, int32_t index);

}  // namespace KAV_ENGINE
