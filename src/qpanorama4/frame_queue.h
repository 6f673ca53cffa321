// The frames that the stitcher has accepted, drawn in order into the caller's canvas while the next ones are
// estimated and stitched.
//
// The canvas is a map of angles: one axis runs along the sweep, the other across it.
#pragma once

#include "concurrent/pel.h"
#include "image/image.h"
#include "image_proc/image_proc.h"
#include "motion/motion_matrix.h"
#include "qpanorama4/lens_model.h"

namespace KAV_ENGINE {

struct QPanorama4ImageQueue;
struct QPanorama4ImageQueueSlot;

// A node of the 32-pixel grid that a frame is drawn by.
struct QPanorama4DrawNode {
    int32_t frameX, frameY;    // Q12; -1 where the camera does not look
    int32_t canvasX, canvasY;  // Q12
    int32_t blend;             // the blend map there, -1 outside the frame
    int32_t scale;             // Q12, of the node's offset from the frame's centre when the maps are sampled
};

struct QPanorama4NodeMappingArgs {
    QPanorama4ImageQueue* queue;
    Image* canvas;
    QPanorama4ImageQueueSlot* slot;
    Image* blendMap;
    Image* deformMap;
    int32_t columns, rows;
    QPanorama4DrawNode* nodes;
    Mvec8Real* matrix;
    int32_t centerX, centerY;
    int32_t offset;
    int32_t x0, x1, y0, y1;
    int32_t alongX;  // 1: the sweep runs along canvas x
};

struct QPanorama4BlockRenderingArgs {
    Image* canvas;
    QPanorama4ImageQueueSlot* slot;
    Image* blendMap;
    Image* deformMap;
    Image* colorMap;
    int32_t columns, rows;
    int32_t x0, x1, y0, y1;
    QPanorama4DrawNode* nodes;
};

// The drawing of one slot: nodes first, then the blocks between them.
struct QPanorama4DrawContext {
    QPanorama4ImageQueue* queue;
    QPanorama4ImageQueueSlot* slot;
    Image* blendMap;
    Image* deformMap;
    Image* colorMap;
    Mvec8Real* rotation;
    QPanorama4DrawNode* nodes;
    PelEvent stage1Event;
    QPanorama4NodeMappingArgs mapArgs;
    QPanorama4BlockRenderingArgs renderArgs;
    Mvec8Real matrix;
    PelEvent stage2Event;
    int32_t isOutstanding;  // both events are held
};

struct QPanorama4ImageQueueSlot {
    Image frame;  // luma never 0
    Image blendMap;
    Image colorMap;
    Image deformMap;
    Mvec8Real rotation;
    Mvec8Real homography;
    QPanorama4DrawContext draw;
};

struct QPanorama4ImageQueue {
    QPanorama4ImageQueueSlot slots[8];
    int32_t lastDrawn;
    int32_t head, tail, capacity;
    double focal;
    Image* canvas;
    int32_t canvasSize[6];  // see QPanorama4Image
    int32_t halfOffset[4];
    double radAcross1, radAlong1;  // radians per canvas pixel, sweeps along x
    double radAcross2, radAlong2;  // sweeps along y
    double pitchOffset;
    int32_t projectionMode;  // 0 linear, 1 perspective across the sweep, 2 perspective with the lens
    int32_t axis;            // 1: the sweep runs along canvas x, 2: along canvas y
    int32_t sense;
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

// Waits for running draws before it changes the canvas, which may be null.
Status QPanorama4ImageQueue_setOutput(QPanorama4ImageQueue* queue, Image* canvas)
    KAV_SYMBOL(QPanorama4ImageQueue_setOutput);

// The canvas position of the centre of a frame taken with this rotation, the nearest to the previous centre
// around the circle; a negative previous centre stands for none.
Status QPanorama4ImageQueue_getCenter(QPanorama4ImageQueue* queue, double* x, double* y, double prevX,
                                      double prevY, int32_t alongX, const Mvec8Real* rotation)
    KAV_SYMBOL(QPanorama4ImageQueue_getCenter);

// Copies the frame and draws the oldest one when three wait already. Without a frame it draws the oldest and
// waits for every draw. The colour and deformation maps may be null.
Status QPanorama4ImageQueue_add(QPanorama4ImageQueue* queue, const Image* frame, const Image* blendMap,
                                const Image* colorMap, const Image* deformMap, const Mvec8Real* rotation,
                                const Mvec8Real* homography) KAV_SYMBOL(QPanorama4ImageQueue_add);

// The canvas offset of the frame's leading half.
int32_t get_panorama_offset(const QPanorama4ImageQueue* queue) KAV_SYMBOL(get_panorama_offset);

}  // namespace KAV_ENGINE
