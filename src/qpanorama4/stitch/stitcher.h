// The frame stitcher: keeps the panorama seen so far on the faces of a cube at work resolution, finds a seam
// and a blend map for each accepted frame there, and hands the frame to the queue that draws it.
#pragma once

#include "image/image.h"
#include "motion/motion_matrix.h"
#include "qpanorama4/stitch/frame_queue.h"

namespace KAV_ENGINE {

constexpr char kStitcherFile[] = "qpanorama4/kav_zlv3_qpanorama4_image";  // as timing lines name it

enum { kMaxFaces = 26, kSeamImages = 8 };

constexpr int32_t kSeamMargin = 4;

// The images that a seam is searched in. They show the frame's view with kSeamMargin pixels around it.
enum SeamImage {
    kPanoramaView,  // what the faces hold
    kFrameView,
    kSeamMap,     // 255 on the frame's side, 0 on the panorama's
    kSearchCost,  // turned so that the seam runs down the rows
    kFrameCost,   // the same, as the frame lies
    kPathTable,
};

// The fields of the last block, shrinkRatio, maxSweep and calcseamPixnum are written before
// QPanorama4Image_init; axis and sense before each frame.
struct QPanorama4Image {
    Image faces[kMaxFaces];  // luma 0 marks an uncovered pixel
    Mvec8Real faceRotations[kMaxFaces];
    int32_t firstFrame;
    Image seamImages[kSeamImages];
    double facesAround;
    int32_t faceCount;
    double focal;                                    // in frame pixels
    double aovDiagonal, aovHorizontal, aovVertical;  // angles of view in degrees
    double shrinkRatio;                              // frame size over work size
    double maxSweep;                                 // degrees
    QPanorama4ImageQueue queue;
    CanvasSizes canvasSize;
    Image deformMap, deformView, deformWork;  // kUint88, 128: no shift
    Image colorMap, colorView;                // 128: no change; the views leave out the margin
    Image blendMap;                           // of the current frame: 255 takes the frame, 0 keeps the canvas
    int32_t useDeformMap;
    int32_t useLuminanceCorrection;
    int32_t buildDeformMap;
    double seamsearchRatio;  // the part of the frame in which the seam is searched
    double deformScale;
    double aspectRatioGain;
    int32_t calcseamPixnum;  // pixels that the seam search works on
    Image* canvas;
    int32_t outputAttached;
    Image ownCanvas;        // stands in for the caller's when frames are drawn through a flow grid
    int32_t width, height;  // of the frames
    int32_t axis;           // a SweepAxis, on the canvas
    int32_t sense;          // a SweepSense
    int32_t format;
    int32_t rotation;  // of the output in degrees: 0, 90, 180 or 270
    int32_t seamBand[4];
    ImageProc* proc;
    Heap2* heap;
    Pel* pel;
    ParallelExecutor* executor;
};

// The maps of the current frame; null for one that is switched off or could not be measured.
inline const Image* colorMapOf(const QPanorama4Image* image) {
    return image->useLuminanceCorrection && image->colorView.plane0 ? &image->colorView : nullptr;
}
inline const Image* deformMapOf(const QPanorama4Image* image) {
    return image->useDeformMap && image->deformView.plane0 ? &image->deformView : nullptr;
}

Status construct_QPanorama4Image(QPanorama4Image* image, Heap2* heap) KAV_SYMBOL(construct_QPanorama4Image);
Status destruct_QPanorama4Image(QPanorama4Image* image) KAV_SYMBOL(destruct_QPanorama4Image);
Status QPanorama4Image_init(QPanorama4Image* image, int32_t width, int32_t height, double aovDiagonal)
    KAV_SYMBOL(QPanorama4Image_init);

// Stitches a frame; `work` is the same frame at work resolution.
Status QPanorama4Image_addImage(QPanorama4Image* image, Image* frame, Image* work, const Mvec8Real* rotation)
    KAV_SYMBOL(QPanorama4Image_addImage);
Status QPanorama4Image_getCenter(QPanorama4Image* image, double* x, double* y, const Mvec8Real* rotation)
    KAV_SYMBOL(QPanorama4Image_getCenter);
// Draws what still waits.
Status QPanorama4Image_end(QPanorama4Image* image) KAV_SYMBOL(QPanorama4Image_end);
Status QPanorama4Image_getClippingRect(QPanorama4Image* image, int32_t* rect, Image* canvas)
    KAV_SYMBOL(QPanorama4Image_getClippingRect);

// Paints the frame into its place on an RGBA preview of the whole canvas. (x, y) is its centre on the canvas;
// `frame` and `blendMap` have work resolution.
Status QPanorama4Image_rendPreview(QPanorama4Image* image, Image* preview, int32_t width, int32_t height,
                                   double x, double y, const Image* frame, const Image* blendMap,
                                   const Mvec8Real* rotation) KAV_SYMBOL(QPanorama4Image_rendPreview);

// Blends the frame into the faces, and makes its blend map, seam band and colour map. Without memory for the
// search it does so along a straight seam, and returns kOutOfMemory.
Status QPanorama4Image_render(QPanorama4Image* image, Image* blendMap, Image* work, const Mvec8Real* rotation)
    KAV_SYMBOL(QPanorama4Image_render);

}  // namespace KAV_ENGINE
