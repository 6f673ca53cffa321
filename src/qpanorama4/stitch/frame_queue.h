// The frames that the stitcher has accepted, drawn in order into the caller's canvas while the next ones are
// estimated and stitched.
//
// The canvas is a map of angles: one axis runs along the sweep, the other across it.
#pragma once

#include "concurrent/pel.h"
#include "image/image.h"
#include "image_proc/image_proc.h"
#include "motion/motion_matrix.h"
#include "qpanorama4/camera/lens_model.h"
#include "qpanorama4/stitch/sweep.h"

namespace KAV_ENGINE {

constexpr char kQueueFile[] = "qpanorama4/kav_zlv3_qpanorama4_imagequeue";  // as timing lines name it

struct QPanorama4DrawNode;
struct QPanorama4ImageQueue;

struct QPanorama4ImageQueueSlot {
    Image frame;           // luma never 0
    Image blendMap;        // kUint8: 255 takes the frame, 0 keeps the canvas
    Image colorMap;        // in the frame's format, 128: no change; may be empty
    Image deformMap;       // see deform_map.h; may be empty, and drawing does not use it
    Mvec8Real rotation;    // of the camera
    Mvec8Real homography;  // the rotation in pixels of the blend map
};

// The frame that is being drawn. Workers read it until `drawn` is complete.
struct QPanorama4DrawContext {
    QPanorama4ImageQueue* queue;
    const QPanorama4ImageQueueSlot* slot;
    const Image* colorMap;      // the slot's, or null
    QPanorama4DrawNode* nodes;  // row by row, kept from frame to frame
    int32_t columns, rows;      // of nodes
    int32_t x0, x1, y0, y1;     // the nodes that the frame may reach
    int32_t alongX;             // 1: the sweep runs along canvas x
    int32_t offset;
    Mvec8Real camera;  // turns directions of the canvas into those of the camera
    PelEvent drawn;
    int32_t isOutstanding;  // `drawn` is held
};

constexpr int32_t kQueueSlots = 4;

// How the canvas shows the angles across the sweep. Other values count as kProjectPerspective.
enum ProjectionMode : int32_t {
    kProjectLinear = 0,
    kProjectPerspective = 1,
    kProjectThroughLens = 2,
};

struct QPanorama4ImageQueue {
    QPanorama4ImageQueueSlot slots[kQueueSlots];
    int32_t head, tail;  // the oldest frame, and the slot for the next one; equal when none waits
    QPanorama4DrawContext draw;
    double focal;
    Image* canvas;
    CanvasSizes canvasSize;
    int32_t halfOffset[4];         // of the frame, for each sense
    double radAcross1, radAlong1;  // radians per canvas pixel, sweeps along x
    double radAcross2, radAlong2;  // sweeps along y
    double pitchOffset;
    int32_t projectionMode;  // a ProjectionMode
    int32_t axis;            // a SweepAxis, on the canvas
    int32_t sense;           // a SweepSense
    int32_t prevCenterX, prevCenterY;
    QPanorama4DistortionCorrection lens;
    int32_t rotation;  // of the output in degrees: 0, 90, 180 or 270
    int32_t format;
    float* columnOffsets;  // vertical, one for each 32 canvas columns
    int32_t columnCount;
    int32_t useDeform;
    Pel* pel;
    ParallelExecutor* executor;
    ImageProc* proc;
    Heap2* heap;
};

Status construct_QPanorama4ImageQueue(QPanorama4ImageQueue* queue, Heap2* heap)
    KAV_SYMBOL(construct_QPanorama4ImageQueue);
Status destruct_QPanorama4ImageQueue(QPanorama4ImageQueue* queue) KAV_SYMBOL(destruct_QPanorama4ImageQueue);
Status QPanorama4ImageQueue_init(QPanorama4ImageQueue* queue, int32_t width, int32_t height, int32_t format)
    KAV_SYMBOL(QPanorama4ImageQueue_init);

// Ends the running draw before it changes the canvas. Detach a canvas (null) before its descriptor changes.
Status QPanorama4ImageQueue_setOutput(QPanorama4ImageQueue* queue, Image* canvas)
    KAV_SYMBOL(QPanorama4ImageQueue_setOutput);

// Copies the frame, and starts to draw the oldest one when three wait already. Without a frame the oldest is
// drawn to the end. The colour map and the deformation map may be null.
Status QPanorama4ImageQueue_add(QPanorama4ImageQueue* queue, const Image* frame, const Image* blendMap,
                                const Image* colorMap, const Image* deformMap, const Mvec8Real* rotation,
                                const Mvec8Real* homography) KAV_SYMBOL(QPanorama4ImageQueue_add);

}  // namespace KAV_ENGINE
