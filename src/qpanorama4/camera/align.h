// An aligner of several images, on pyramids: it fits one motion for each. With align_flow.h, it measures a
// field of displacements between two.
#pragma once

#include "image/image.h"
#include "motion/lsm/lsm.h"
#include "qpanorama4/camera/align_kernels.h"

namespace KAV_ENGINE {

constexpr char kAlignFile[] = "qpanorama4/kav_zlv3_qpanorama4_align";  // as timing lines name it

constexpr int32_t kAlignLevels = 10;
constexpr int32_t kAlignImages = 10;

// One image's pyramid. Of the base image each level is analysed too, in blocks of 4 x 4 pixels.
struct QPanorama4AlignImage {
    Heap2* heap;
    Pel* pel;
    ParallelExecutor* executor;
    Image pyr[kAlignLevels];        // level 0 is a view of the image given
    Image blurred[kAlignLevels];    // filled within the level's working rectangle
    Image tensorInv[kAlignLevels];  // three floats for each block
    Image strength[kAlignLevels];   // 1 (flat) to 255 (corner) for each block
    int32_t levelCount;
};

Status construct_QPanorama4AlignImage(QPanorama4AlignImage* image, Heap2* heap)
    KAV_SYMBOL(construct_QPanorama4AlignImage);
Status destruct_QPanorama4AlignImage(QPanorama4AlignImage* image) KAV_SYMBOL(destruct_QPanorama4AlignImage);
Status QPanorama4AlignImage_createPyramid(QPanorama4AlignImage* image, const Image* source, int32_t levels)
    KAV_SYMBOL(QPanorama4AlignImage_createPyramid);

// The owner sets `pel` and `executor` (both may be null) before init, and `solverType` before solve.
struct QPanorama4Align {
    Heap2* heap;
    Pel* pel;
    ParallelExecutor* executor;
    MILsm solver;
    int32_t imageCount;
    int32_t levelCount;
    int32_t solverType;
    QPanorama4AlignImage images[kAlignImages];  // 0: the base
    Mvec8Real motions[kAlignImages];            // what solve found: from the base to each image
    int32_t levelRect[kAlignLevels][4];         // working rectangles, in pixels of their level
    Mvec8Real levelShift[kAlignLevels];         // from a working rectangle to its level
    int32_t defaultRect[4];
    const int32_t* rect;  // the caller's, or defaultRect
};

inline AlignWorkers workersOf(const QPanorama4Align* align) {
    return {align->heap, align->pel, align->executor};
}

Status construct_QPanorama4Align(QPanorama4Align* align, Heap2* heap) KAV_SYMBOL(construct_QPanorama4Align);
Status destruct_QPanorama4Align(QPanorama4Align* align) KAV_SYMBOL(destruct_QPanorama4Align);

// All images have this size. `rect` {left, top, right, bottom} limits the alignment and must stay valid; null
// means the whole image.
Status QPanorama4Align_init(QPanorama4Align* align, int32_t width, int32_t height, const int32_t* rect,
                            int32_t imageCount) KAV_SYMBOL(QPanorama4Align_init);

// Images are `UINT8` or YUV, and must stay valid: nothing is copied of their full size.
Status QPanorama4Align_setBaseImage(QPanorama4Align* align, const Image* image)
    KAV_SYMBOL(QPanorama4Align_setBaseImage);
Status QPanorama4Align_addImage(QPanorama4Align* align, const Image* image)
    KAV_SYMBOL(QPanorama4Align_addImage);
Status QPanorama4Align_setImage(QPanorama4Align* align, const Image* image, int32_t index)
    KAV_SYMBOL(QPanorama4Align_setImage);

// Fits the motion of every image to the base. Not as a camera's rotation: the aligner knows no angle of view.
Status QPanorama4Align_solve(QPanorama4Align* align) KAV_SYMBOL(QPanorama4Align_solve);

// Adds to the solver what a level shows of the motion of every image, given its motion so far. `first` is not
// 0 on the coarsest level, where no image has moved yet. The base must have been analysed.
Status QPanorama4Align_calcMvec(QPanorama4Align* align, const Mvec8Real* motions, int32_t first,
                                const float* residualWeights, int32_t level)
    KAV_SYMBOL(QPanorama4Align_calcMvec);

// What every way to align begins a level with: its working rectangle, which is the one in use, shrunk to
// multiples of 4 about its centre, and the structure of the base within that (see analyseBlocks).
Status initLevel(QPanorama4Align* align, int32_t k);
Status analyseBase(QPanorama4Align* align, const Image* mask, int32_t k);

}  // namespace KAV_ENGINE
