// Between rotations of the camera and positions on the canvas, a map of angles: one axis runs along the
// sweep, the other across it.
#pragma once

#include "qpanorama4/camera/angles.h"
#include "qpanorama4/canvas/quads.h"
#include "qpanorama4/stitch/sweep.h"

namespace KAV_ENGINE {

struct QPanorama4ImageQueue;

constexpr int32_t kNodeStep = 32;  // canvas pixels between the nodes that frames are drawn by

// From the upright picture back to the frames, for an output rotation in degrees.
Mvec8Real undoRotation(int32_t outputRotation);
// Turns viewing directions of the canvas into those of a camera with this rotation.
Mvec8Real cameraOfCanvas(const QPanorama4ImageQueue* queue, const Mvec8Real* rotation);

constexpr double kSpareRoom = 1.1;  // across the sweep, for hands that do not keep level
// Rounded up to a multiple of 16.
int32_t canvasLength(double length);

// Sets the queue's canvas sizes and scales for frames of this size and a sweep of this many degrees. `gain`
// shortens the canvas along the sweep. The queue's focal length and rotation are set.
void layOutCanvas(QPanorama4ImageQueue* queue, int32_t width, int32_t height, double sweep, double gain);

// Where the canvas starts along the sweep: it leaves room for the leading half of the first frame.
int32_t panoramaOffset(const QPanorama4ImageQueue* queue);

// Where the centre of a frame taken with this rotation lies, as long as no column is shifted: of all turns
// around the circle the nearest to the previous centre. A negative previous centre stands for none.
CanvasPoint levelCenter(const QPanorama4ImageQueue* queue, CanvasPoint previous, bool alongX,
                        const Mvec8Real* rotation);
// The same on the canvas as it is.
Status QPanorama4ImageQueue_getCenter(QPanorama4ImageQueue* queue, double* x, double* y, double prevX,
                                      double prevY, int32_t alongX, const Mvec8Real* rotation)
    KAV_SYMBOL(QPanorama4ImageQueue_getCenter);

// The viewing direction at a canvas position. `halfDiagonal` is that of the frame.
Ray rayAlongX(const QPanorama4ImageQueue* queue, double x, double y, int32_t offset, double halfDiagonal);
Ray rayAlongY(const QPanorama4ImageQueue* queue, double x, double y, int32_t offset);

// How far the canvas is shifted up at a column of nodes; behind the last column as there.
double columnOffset(const QPanorama4ImageQueue* queue, int32_t index);

}  // namespace KAV_ENGINE
