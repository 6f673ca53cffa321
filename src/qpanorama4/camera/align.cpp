/*
 * Finds the motion from a base image, at index 0, to each of several others, working from the
 * coarsest pyramid level to the finest. The initialisation fixes the number of levels and the
 * rectangle to align, and must come before the images are set, as their pyramids are built to that
 * depth. Solving then prepares each level, analyses the base there, measures how blocks are
 * displaced in the other images and feeds those displacements to a least-squares solver. The
 * motions array carries the result from one level to the next, rescaled on the way.
 */
#include "qpanorama4/camera/align.h"

#include <algorithm>
#include <cstdio>

#include "core/step_timer.h"
#include "motion/gyro_models.h"
#include "qpanorama4/canvas/box_shrink.h"
#include "qpanorama4/canvas/warp.h"

namespace KAV_ENGINE {
namespace {

// An image whose shorter side is below this still gets its one full-size level.
constexpr int32_t kSmallestSide = 16;  // of the coarsest level

// How timing lines name a level.
struct LevelTag {
    // Holds any 32-bit number: eleven characters at most, with the sign, and the terminator.
    char text[12];

    explicit LevelTag(int32_t level, int32_t digits = 4) {
        // Pads with zeros: level 3 reads 0003 with four digits and 3 with one.
        snprintf(text, sizeof text, "%0*d", digits, level);
    }
};

// The view shares the level's pixels, so writing to it fills the level itself. levelRect[k] must
// have been set by initLevel.
Image workingView(const QPanorama4Align* align, const Image* level, int32_t k) {
    Image view = {};
    viewRect(&view, level, align->levelRect[k]);
    return view;
}

// Right and bottom are exclusive and may equal the image size. An empty rectangle passes.
bool contains(const Image& image, const int32_t* rect) {
    return rect[kLeft] >= 0 && rect[kTop] >= 0 && rect[kLeft] <= rect[kRight] &&
           rect[kTop] <= rect[kBottom] && rect[kRight] <= image.width && rect[kBottom] <= image.height;
}

// Where a point of the base at p lies in an image, by its motion so far and the displacement measured since.
Status addDisplacement(MILsm* solver, int32_t image, const Mvec8Real& motion, double x, double y, float dx,
                       float dy, float weight) {
    // Gives the solver a pair of points: (x, y) in image 0, and its place in the other image. If
    // the motion leads to x = 110 and the measured dx is 0.5, that place is 109.5.
    double toX, toY;
    Mvec8Real_trans2DReal(&motion, &toX, &toY, x, y);
    return MILsm_addReal(solver, 0, x, y, image, toX - dx, toY - dy, weight);
}

// Adds one pair for each block. Column 0 lies 4 pixels right of the rectangle's left edge, column
// 1 lies 8, and rows follow the same pattern.
Status addBlocks(MILsm* solver, int32_t image, const Mvec8Real& motion, const int32_t* rect,
                 const Image* strength, BlockMotion* measured, const float* weights) {
    Status status = kOk;
    for (int32_t row = 0; row < measured->flow->height; ++row) {
        const uint8_t* flow = rowOf(measured->flow, row);
        for (int32_t column = 0; column < measured->flow->width; ++column, flow += 2) {
            // Two factors make the weight: the strength of the block in the base, and a table
            // value looked up by the byte that tells how badly the block matched. The flow bytes
            // are centred on 128, so 130 means two flow units and 128 no displacement.
            const float weight = static_cast<float>(rowOf(strength, row)[column]) *
                                 weights[rowOf(measured->residual, row)[column]];
            status |=
                addDisplacement(solver, image, motion, rect[kLeft] + 4 * (column + 1),
                                rect[kTop] + 4 * (row + 1), static_cast<float>((flow[0] - 128) * kFlowUnit),
                                static_cast<float>((flow[1] - 128) * kFlowUnit), weight);
        }
    }
    return status;
}

// Adds one pair for each group, which covers four columns of the flow, so the solver gets fewer
// pairs than from single blocks.
Status addGroups(MILsm* solver, int32_t image, const Mvec8Real& motion, const int32_t* rect,
                 BlockMotion* measured) {
    Status status = kOk;
    for (int32_t row = 0; row < measured->groups->height; ++row) {
        const BlockGroup* group = groupsOf(measured->groups, row);
        for (int32_t column = 0; column < measured->flow->width / 4; ++column, ++group) {
            // A group holds weighted sums, and dividing by its weight gives means. Positions are
            // in blocks: a mean column of 2 gives (1 + 2) * 4 = 12 pixels from the left edge, just
            // where addBlocks puts column 2. The displacements need no flow unit.
            const float mean = 1.0f / group->weight;
            const float x = static_cast<float>(rect[kLeft]) + (1.0f + mean * group->x) * 4.0f;
            const float y = static_cast<float>(rect[kTop]) + (1.0f + mean * group->y) * 4.0f;
            status |= addDisplacement(solver, image, motion, x, y, mean * group->dx, mean * group->dy,
                                      group->weight);
        }
    }
    return status;
}

// Coarse levels are fitted in a second pass as well, from the motions that the first one gave.
Status fitLevel(QPanorama4Align* align, const ResidualWeights& weights, int32_t k, bool isSecondPass,
                StepTimer* timer) {
    // Only the first fit of the coarsest level starts from identity motions, so the images can be
    // used there without rendering.
    const bool isUnmoved = k == align->levelCount - 1 && !isSecondPass;
    const LevelTag level(k);
    // The solver is set up afresh for each fit and cleared at the end even after a failure. Each
    // step between runs only if those before it succeeded, so the old motions stay in place unless
    // the solver has finished.
    Status status = MILsm_init(&align->solver, align->solverType, align->imageCount);
    if (!failed(status)) status = QPanorama4Align_calcMvec(align, align->motions, isUnmoved, weights.of, k);
    timer->print(level.text);
    if (!failed(status)) status = MILsm_solve(&align->solver);
    timer->print(level.text);
    for (int32_t i = 0; i < align->imageCount && !failed(status); ++i) {
        MILsm_outputMvecReal(&align->solver, &align->motions[i], i);  // the identity where there is no fit
    }
    if (!isSecondPass) timer->print(level.text);
    MILsm_memClear(&align->solver);
    timer->print(level.text);
    return status;
}

}  // namespace

Status construct_QPanorama4AlignImage(QPanorama4AlignImage* image, Heap2* heap) {
    *image = {};
    image->heap = heap;
    // Every level is constructed, used or not, so the destructor can go through all of them
    // without looking at levelCount.
    for (int32_t k = 0; k < kAlignLevels; ++k) {
        for (Image* level : {&image->pyr[k], &image->blurred[k], &image->tensorInv[k], &image->strength[k]}) {
            construct_Image(level, heap);
        }
    }
    return kOk;
}

Status destruct_QPanorama4AlignImage(QPanorama4AlignImage* image) {
    for (int32_t k = 0; k < kAlignLevels; ++k) {
        for (Image* level : {&image->pyr[k], &image->blurred[k], &image->tensorInv[k], &image->strength[k]}) {
            destruct_Image(level);
        }
    }
    return kOk;
}

Status QPanorama4AlignImage_createPyramid(QPanorama4AlignImage* image, const Image* source, int32_t levels) {
    StepTimer timer(kAlignFile, "kav_zlv3_QPanorama4AlignImage_createPyramid");
    if (levels > kAlignLevels) return kInvalidArgument;
    image->levelCount = levels;
    for (int32_t k = 0; k < levels; ++k) {
        Image* level = &image->pyr[k];
        Status status;
        if (k == 0) {
            // Only the luma plane is used, and it is not copied, so the source must outlive the
            // pyramid.
            status = Image_initSubImageY(level, source, 0, 0, source->width, source->height);
        } else {
            // Each level is shrunk from the one before it, which is its neighbour in the array.
            // Sizes come from the source and are rounded down: 1920 x 1080 gives 240 x 135 at
            // level 3.
            status = Image_init(level, source->width >> k, source->height >> k, nullptr, kUint8);
            if (!failed(status)) {
                status = QPanorama4ImageFunc_shrinkImage(image->executor, image->pel, level, level - 1);
            }
        }
        if (failed(status)) return status;
        timer.print(LevelTag(k).text);
    }
    return kOk;
}

Status construct_QPanorama4Align(QPanorama4Align* align, Heap2* heap) {
    *align = {};
    align->heap = heap;
    for (QPanorama4AlignImage& image : align->images) construct_QPanorama4AlignImage(&image, heap);
    return construct_MILsm(&align->solver, heap);
}

Status destruct_QPanorama4Align(QPanorama4Align* align) {
    for (QPanorama4AlignImage& image : align->images) destruct_QPanorama4AlignImage(&image);
    return destruct_MILsm(&align->solver);
}

Status QPanorama4Align_init(QPanorama4Align* align, int32_t width, int32_t height, const int32_t* rect,
                            int32_t imageCount) {
    // The count includes the base.
    if (imageCount < 1 || imageCount > kAlignImages) return kInvalidArgument;
    align->imageCount = imageCount;
    align->defaultRect[kLeft] = align->defaultRect[kTop] = 0;
    align->defaultRect[kRight] = width;
    align->defaultRect[kBottom] = height;
    // Only the pointer is kept. With the default it points into this very object, which must
    // therefore not be moved or copied after this call.
    align->rect = rect ? rect : align->defaultRect;
    // The images receive their helpers here; setting the aligner's own later would not reach their
    // pyramids.
    for (int32_t i = 0; i < imageCount; ++i) {
        align->images[i].pel = align->pel;
        align->images[i].executor = align->executor;
    }
    // Levels are added while the shorter side stays at 16 or more. For 1920 x 1080, 1080 >> 6 is
    // 16 and 1080 >> 7 is 8, so there are seven levels, 0 to 6.
    const int32_t side = std::min(width, height);
    align->levelCount = 1;
    while (align->levelCount < kAlignLevels && side >> align->levelCount >= kSmallestSide)
        ++align->levelCount;
    return kOk;
}

Status QPanorama4Align_setBaseImage(QPanorama4Align* align, const Image* image) {
    return QPanorama4Align_setImage(align, image, 0);
}

// The index is fixed at 1, so a second call replaces the image. Further ones go through
// QPanorama4Align_setImage with their own index.
Status QPanorama4Align_addImage(QPanorama4Align* align, const Image* image) {
    return QPanorama4Align_setImage(align, image, 1);
}

// Needs QPanorama4Align_init first: until then levelCount is 0 and no level would be built.
Status QPanorama4Align_setImage(QPanorama4Align* align, const Image* image, int32_t index) {
    if (index < 0 || index >= kAlignImages) return kInvalidArgument;
    return QPanorama4AlignImage_createPyramid(&align->images[index], image, align->levelCount);
}

Status initLevel(QPanorama4Align* align, int32_t k) {
    const int32_t left = align->rect[kLeft] >> k, top = align->rect[kTop] >> k;
    const int32_t width = (align->rect[kRight] >> k) - left, height = (align->rect[kBottom] >> k) - top;
    int32_t* rect = align->levelRect[k];
    // The sides are cut to multiples of 4, and a remainder of 2 or 3 moves the start by one pixel
    // to keep the rectangle centred. A height of 135 becomes 132, starting at top + 1, with one
    // row left out above and two below.
    rect[kLeft] = left + (width >> 1 & 1);
    rect[kTop] = top + (height >> 1 & 1);
    rect[kRight] = rect[kLeft] + (width & ~3);
    rect[kBottom] = rect[kTop] + (height & ~3);
    // A plain translation by the rectangle's corner.
    align->levelShift[k] = {
        {1, 0, static_cast<double>(rect[kLeft]), 0, 1, static_cast<double>(rect[kTop]), 0, 0, 1}, {}};
    // Only the base is checked here; calcMvec checks each of the other images.
    return contains(align->images[0].pyr[k], rect) ? kOk : kInvalidArgument;
}

// Needs the working rectangle from initLevel. The results stay in the base image, so both fits of
// a level can use them.
Status analyseBase(QPanorama4Align* align, const Image* mask, int32_t k) {
    StepTimer timer(kAlignFile, "calc_basefeat");
    QPanorama4AlignImage* base = &align->images[0];
    const Image level = workingView(align, &base->pyr[k], k);
    // Allocated at the size of the whole level although only the rectangle is filled, so the same
    // levelRect finds the blurred pixels again in calcMvec.
    Status status = Image_init(&base->blurred[k], base->pyr[k].width, base->pyr[k].height, nullptr, kUint8);
    if (failed(status)) return status;
    Image blurred = workingView(align, &base->blurred[k], k);
    status = blurForBlocks(workersOf(align), &blurred, &level);
    timer.print();
    if (failed(status)) return status;
    return analyseBlocks(workersOf(align), &base->tensorInv[k], &base->strength[k], &blurred, mask);
}

Status QPanorama4Align_calcMvec(QPanorama4Align* align, const Mvec8Real* motions, int32_t first,
                                const float* residualWeights, int32_t level) {
    const AlignWorkers workers = workersOf(align);
    QPanorama4AlignImage& base = align->images[0];
    const Image blurred = workingView(align, &base.blurred[level], level);
    const LevelTag tag(level);
    // Starts at 1, as the base is not measured against itself. A failure ends the loop, leaving
    // the remaining images out.
    for (int32_t i = 1; i < align->imageCount; ++i) {
        StepTimer timer(kAlignFile, "kav_zlv3_QPanorama4Align_calcMvec");
        timer.print();
        const Image* image = &align->images[i].pyr[level];
        if (!contains(*image, align->levelRect[level])) return kInvalidArgument;
        ScopedImage target(workers.heap);
        Status status = target.init(kUint8, blurred.width, blurred.height);
        if (failed(status)) return status;
        if (first) {
            const Image unmoved = workingView(align, image, level);
            status = blurForBlocks(workers, target, &unmoved);
        } else {
            Mvec8Real motion;
            // A pixel of the target is first moved from the rectangle to the level and then by the
            // motion so far. The rendered image thus lines up with the base as far as the motion
            // is right, and what gets measured is the displacement still left.
            Mvec8Real_mult(&motion, &motions[i], &align->levelShift[level]);
            status = QPanorama4ImageFunc_render(workers.pel, workers.heap, target, image, &motion);
            timer.print(tag.text);
            // Both sides of the comparison must be blurred alike; here the target is blurred in
            // place.
            if (!failed(status)) status = blurForBlocks(workers, target, target);
        }
        timer.print(tag.text);

        BlockMotion measured(workers.heap);
        if (!failed(status)) {
            status = measureBlocks(workers, &measured, &base.tensorInv[level], &base.strength[level],
                                   &blurred, target, nullptr, residualWeights);
        }
        timer.printSteps(4, tag.text);
        if (failed(status)) return status;
        const int32_t* rect = align->levelRect[level];
        // When the measurement has formed groups they are used in place of the single blocks,
        // never together with them.
        status = measured.groups->height > 0 ? addGroups(&align->solver, i, motions[i], rect, &measured)
                                             : addBlocks(&align->solver, i, motions[i], rect,
                                                         &base.strength[level], &measured, residualWeights);
        timer.print(tag.text);
        if (failed(status)) return status;
        timer.print();
    }
    return kOk;
}

Status QPanorama4Align_solve(QPanorama4Align* align) {
    if (align->solverType == kCameraRotation || align->solverType == kFixedCameraRotation)
        return kUnsupported;
    StepTimer timer(kAlignFile, "kav_zlv3_QPanorama4Align_solve");
    // The identity is the starting point at the coarsest level and is also what the motion of the
    // base begins with.
    for (int32_t i = 0; i < align->imageCount; ++i) Mvec8Real_setIdentity(&align->motions[i]);
    const ResidualWeights weights;
    timer.printSteps(3);
    // Large displacements become small at the coarse levels, so each finer level has only a
    // remainder to measure.
    for (int32_t k = align->levelCount - 1; k >= 0; --k) {
        Status status = initLevel(align, k);
        if (!failed(status)) status = analyseBase(align, nullptr, k);
        timer.print(LevelTag(k).text);
        if (!failed(status)) status = fitLevel(align, weights, k, false, &timer);
        // The second fit renders the images with the motions of the first. With seven levels, 6 to
        // 2 are fitted twice and 1 and 0 once, twelve fits in all.
        if (!failed(status) && k >= 2) status = fitLevel(align, weights, k, true, &timer);
        // Carries the motions over to the next finer level, where lengths in pixels double: a
        // shift of 3 becomes 6. Level 0 is left alone, as its motions are already in full-size
        // pixels.
        for (int32_t i = 0; i < align->imageCount && k >= 1 && !failed(status); ++i) {
            Mvec8Real* motion = &align->motions[i];
            status = SoftGyroUtil_similarTransform(motion, motion, nullptr, 2.0, 0);
        }
        // After a failure the motions may still be in the scale of a coarser level, so they count
        // as results only on success.
        if (failed(status)) return status;
        timer.print(LevelTag(k, 1).text);
    }
    timer.print();
    return kOk;
}

}  // namespace KAV_ENGINE
