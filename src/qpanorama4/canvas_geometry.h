// Between rotations of the camera and positions on the canvas, a map of angles: one axis runs along the
// sweep, the other across it.
#pragma once

#include "motion/motion_matrix.h"

namespace KAV_ENGINE {

struct QPanorama4ImageQueue;

constexpr double kPi = 3.14159265358979323846;
constexpr int32_t kNodeStep = 32;  // canvas pixels between the nodes that frames are drawn by

inline Mvec8Real operator*(const Mvec8Real& a, const Mvec8Real& b) {
    Mvec8Real product = {};
    Mvec8Real_mult(&product, &a, &b);
    return product;
}

Mvec8Real inverse(const Mvec8Real& m);
Mvec8Real translation(double x, double y);
Mvec8Real scaling(double factor);
Mvec8Real aboutX(double angle);
Mvec8Real aboutY(double angle);
Mvec8Real aboutZ(double angle);
// What a rotation of the camera does to pixels counted from the centre of the picture.
Mvec8Real rotationInPixels(const Mvec8Real& rotation, double focal);
// Turns viewing directions of the canvas into those of a camera with this rotation.
Mvec8Real cameraOfCanvas(const QPanorama4ImageQueue* queue, const Mvec8Real* rotation);

// The angle whose sine this is; sines beyond 1 count as 1.
double angleOfSine(double sine);
// Between the optical axes of two cameras, in degrees.
double angleBetween(const Mvec8Real& a, const Mvec8Real& b);
// In pixels of a picture of this size; `aov` over its diagonal, in degrees.
double focalLength(int32_t width, int32_t height, double aov);
// The angle that a length in the middle of the picture takes up, in degrees.
double angleOfView(double length, double focal);

// Whether an output rotation makes the frames' columns the rows of the canvas.
constexpr bool isTurned(int32_t outputRotation) {
    return outputRotation == 90 || outputRotation == 270;
}

constexpr double kSpareRoom = 1.1;  // across the sweep, for hands that do not keep level
// Rounded up to a multiple of 16.
int32_t canvasLength(double length);

// Sets the queue's canvas sizes and scales for frames of this size and a sweep of this many degrees. `gain`
// shortens the canvas along the sweep. The queue's focal length and rotation are set.
void layOutCanvas(QPanorama4ImageQueue* queue, int32_t width, int32_t height, double sweep, double gain);

// Where the canvas starts along the sweep: it leaves room for the leading half of the first frame.
int32_t panoramaOffset(const QPanorama4ImageQueue* queue);

struct CanvasPoint {
    double x, y;
};

// Where the centre of a frame taken with this rotation lies, as long as no column is shifted: of all turns
// around the circle the nearest to the previous centre. A negative previous centre stands for none.
CanvasPoint levelCenter(const QPanorama4ImageQueue* queue, CanvasPoint previous, bool alongX,
                        const Mvec8Real* rotation);
// The same on the canvas as it is.
Status QPanorama4ImageQueue_getCenter(QPanorama4ImageQueue* queue, double* x, double* y, double prevX,
                                      double prevY, int32_t alongX, const Mvec8Real* rotation)
    KAV_SYMBOL(QPanorama4ImageQueue_getCenter);

struct Ray {
    double x, y, z;
};

// The viewing direction at a canvas position. `halfDiagonal` is that of the frame.
Ray rayAlongX(const QPanorama4ImageQueue* queue, double x, double y, int32_t offset, double halfDiagonal);
Ray rayAlongY(const QPanorama4ImageQueue* queue, double x, double y, int32_t offset);

// How far the canvas is shifted up at a column of nodes; behind the last column as there.
double columnOffset(const QPanorama4ImageQueue* queue, int32_t index);

}  // namespace KAV_ENGINE
