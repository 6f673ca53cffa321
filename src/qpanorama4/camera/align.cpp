#include "qpanorama4/camera/align.h"

#include <algorithm>
#include <cstdio>

#include "concurrent/bands.h"
#include "core/numbers.h"
#include "core/step_timer.h"
#include "image_proc/image_proc.h"
#include "math/raw_double.h"
#include "motion/gyro_models.h"
#include "qpanorama4/canvas/blur.h"
#include "qpanorama4/canvas/box_shrink.h"
#include "qpanorama4/canvas/quads.h"
#include "qpanorama4/canvas/warp.h"

namespace KAV_ENGINE {
namespace {

constexpr const char* kFile = "qpanorama4/kav_zlv3_qpanorama4_align";
constexpr int32_t kSmallestSide = 16;  // of the coarsest level
constexpr double kBlur = 1.0;
constexpr double kFlowUnit = 1.0 / 64.0;  // of the bytes of a flow image

// How timing lines name a level.
struct LevelTag {
    char text[12];

    explicit LevelTag(int32_t level, int32_t digits = 4) {
        snprintf(text, sizeof text, "%0*d", digits, level);
    }
};

AlignWorkers workersOf(const QPanorama4Align* align) {
    return {align->heap, align->pel, align->executor};
}

Image view(const Image* image, int32_t x, int32_t y, int32_t width, int32_t height) {
    Image result;
    construct_Image(&result, image->heap);
    Image_initSubImage(&result, image, x, y, width, height);
    return result;
}

Image workingView(const QPanorama4Align* align, const Image* level, int32_t k) {
    const int32_t* rect = align->levelRect[k];
    return view(level, rect[kLeft], rect[kTop], rect[kRight] - rect[kLeft], rect[kBottom] - rect[kTop]);
}

bool contains(const Image& image, const int32_t* rect) {
    return rect[kLeft] >= 0 && rect[kTop] >= 0 && rect[kLeft] <= rect[kRight] &&
           rect[kTop] <= rect[kBottom] && rect[kRight] <= image.width && rect[kBottom] <= image.height;
}

// The working rectangle is the rectangle in use at this level, shrunk to multiples of 4 about its centre.
Status initLevel(QPanorama4Align* align, int32_t k) {
    const int32_t left = align->rect[kLeft] >> k, top = align->rect[kTop] >> k;
    const int32_t width = (align->rect[kRight] >> k) - left, height = (align->rect[kBottom] >> k) - top;
    int32_t* rect = align->levelRect[k];
    rect[kLeft] = left + (width >> 1 & 1);
    rect[kTop] = top + (height >> 1 & 1);
    rect[kRight] = rect[kLeft] + (width & ~3);
    rect[kBottom] = rect[kTop] + (height & ~3);
    align->levelShift[k] = {
        {1, 0, static_cast<double>(rect[kLeft]), 0, 1, static_cast<double>(rect[kTop]), 0, 0, 1}, {}};
    return contains(align->images[0].pyr[k], rect) ? kOk : kInvalidArgument;
}

Status blur(const AlignWorkers& workers, Image* dst, const Image* src) {
    return QPanorama4ImageFunc_blur_uint8(workers.executor, workers.heap, dst, src, kBlur);
}

// Blurs the base within the working rectangle and analyses its blocks.
Status analyseBase(QPanorama4Align* align, const Image* mask, int32_t k) {
    StepTimer timer(kFile, "calc_basefeat");
    QPanorama4AlignImage* base = &align->images[0];
    const Image level = workingView(align, &base->pyr[k], k);
    Status status = Image_init(&base->blurred[k], base->pyr[k].width, base->pyr[k].height, nullptr, kUint8);
    if (failed(status)) return status;
    Image blurred = workingView(align, &base->blurred[k], k);
    status = blur(workersOf(align), &blurred, &level);
    timer.print();
    if (failed(status)) return status;
    return analyseBlocks(workersOf(align), &base->tensorInv[k], &base->strength[k], &blurred, mask);
}

// The grid of a flow over a working rectangle: cells with even edges, whose top left corners are the nodes.
struct FlowGrid {
    float* vectors;
    int32_t columns, rows;
    int32_t width, height;

    int32_t edgeX(int32_t column) const {
        return static_cast<int32_t>(int64_t{column} * width / columns) & ~1;
    }
    int32_t edgeY(int32_t row) const { return static_cast<int32_t>(int64_t{row} * height / rows) & ~1; }
    float* node(int32_t column, int32_t row) const {
        return vectors + 2 * (int64_t{std::min(row, rows - 1)} * columns + std::min(column, columns - 1));
    }
};

// Draws the target as the base would see it. `motion` maps the working rectangle to the target.
Status warp(Pel* pel, Image* warped, const Image* target, const Mvec8Real& motion, const FlowGrid& grid) {
    return forItems(pel, grid.rows, [&](int32_t row) {
        const int32_t top = grid.edgeY(row), height = grid.edgeY(row + 1) - top;
        Status status = kOk;
        for (int32_t column = 0; column < grid.columns; ++column) {
            const int32_t left = grid.edgeX(column), width = grid.edgeX(column + 1) - left;
            if (width < 1 || height < 1) continue;
            const Quad to = Quad::rectangle(left, top, width, height);
            Quad from;
            for (int32_t corner = 0; corner < 4; ++corner) {
                double x, y;
                Mvec8Real_trans2DReal(&motion, &x, &y, to.x[corner] / 4096, to.y[corner] / 4096);
                const float* node = grid.node(column + corner % 2, row + corner / 2);
                from.x[corner] = toInt32((x - node[0]) * 4096.0);
                from.y[corner] = toInt32((y - node[1]) * 4096.0);
            }
            status |= QPanorama4ImageFunc_renderPartial(warped, to.x, to.y, target, from.x, from.y);
        }
        return status;
    });
}

// 255 where both images are covered.
Status markValid(ParallelExecutor* executor, Image* valid, const Image* a, const Image* b) {
    return forBands(executor, valid->height, [&](Band band) {
        for (int32_t y = band.begin; y < band.end; ++y) {
            uint8_t* __restrict out = rowOf(valid, y);
            const uint8_t *p = rowOf(a, y), *q = rowOf(b, y);
            for (int32_t x = 0; x < valid->width; ++x) out[x] = p[x] && q[x] ? 255 : 0;
        }
        return kOk;
    });
}

// The displacements of the blocks resampled to the nodes of a flow; with groups, they take the blocks' place.
Status resampleFlow(const AlignWorkers& workers, Image* nodes, BlockMotion* motion) {
    ImageProc proc;
    construct_ImageProc(&proc, workers.heap);
    ImageProc_setParallelExecutor(&proc, workers.executor);
    if (motion->groups->height > 0) {
        const int32_t columns = motion->flow->width / 4, rows = motion->groups->height;
        ScopedImage means(workers.heap);
        Status status = means.init(kUint88, columns, rows);
        if (failed(status)) return status;
        for (int32_t y = 0; y < rows; ++y) {
            uint8_t* out = rowOf(means, y);
            const BlockGroup* group = groupsOf(motion->groups, y);
            for (int32_t x = 0; x < columns; ++x, ++group, out += 2) {
                out[0] = flowByte(128.0 + 64.0 * (group->dx / group->weight));
                out[1] = flowByte(128.0 + 64.0 * (group->dy / group->weight));
            }
        }
        status = ImageProc_resizeImage(&proc, motion->flow, means);
        if (failed(status)) return status;
    }
    return ImageProc_resizeImage(&proc, nodes, motion->flow);
}

// Adds a level's displacements to the flow, and carries it to the pixels of the next finer level.
void updateFlow(const FlowGrid& grid, const Image* nodes, bool isFinest) {
    const double carry = isFinest ? 1.0 : 2.0;
    const auto limit = static_cast<float>(0.05 * RawDouble_hypot(grid.width, grid.height));
    for (int32_t row = 0; row < grid.rows; ++row) {
        const uint8_t* displacement = rowOf(nodes, row);
        float* vector = grid.node(0, row);
        for (int32_t n = 0; n < 2 * grid.columns; ++n) {
            const double moved = carry * vector[n] + (displacement[n] - 128) * (carry * kFlowUnit);
            vector[n] = std::clamp(static_cast<float>(moved), -limit, limit);
        }
    }
}

Status refineFlow(QPanorama4Align* align, float* vectors, int32_t columns, int32_t rows,
                  const Mvec8Real* globalMotion, const ResidualWeights& weights, int32_t k) {
    const AlignWorkers workers = workersOf(align);
    Status status = initLevel(align, k);
    if (failed(status)) return status;
    const int32_t* rect = align->levelRect[k];
    const FlowGrid grid = {vectors, columns, rows, rect[kRight] - rect[kLeft], rect[kBottom] - rect[kTop]};

    Mvec8Real motion;
    status =
        SoftGyroUtil_similarTransform(&motion, globalMotion, nullptr, RawDouble_incomplete_pow(2.0, -k), 0);
    if (failed(status)) return status;
    Mvec8Real_mult(&motion, &motion, &align->levelShift[k]);

    ScopedImage base(workers.heap), warped(workers.heap), valid(workers.heap), nodes(workers.heap);
    for (Image* image :
         {static_cast<Image*>(base), static_cast<Image*>(warped), static_cast<Image*>(valid)}) {
        status |= Image_init(image, grid.width, grid.height, nullptr, kUint8);
    }
    status |= nodes.init(kUint88, columns, rows);
    if (failed(status)) return status;
    for (int32_t y = 0; y < grid.height; ++y) std::fill_n(rowOf(warped, y), grid.width, 0);
    for (int32_t y = 0; y < rows; ++y) std::fill_n(rowOf(nodes, y), 2 * columns, 128);

    status = QPanorama4ImageFunc_render(workers.pel, workers.heap, base, &align->images[0].pyr[k],
                                        &align->levelShift[k]);
    status |= warp(workers.pel, warped, &align->images[1].pyr[k], motion, grid);
    status |= markValid(workers.executor, valid, base, warped);
    for (Image* image :
         {static_cast<Image*>(base), static_cast<Image*>(warped), static_cast<Image*>(valid)}) {
        status |=
            blur(workers, image, image);  // of `valid`, this takes in the neighbours of what is uncovered
    }
    const BlockGrid blocks(grid.width, grid.height);
    if (!failed(status) && blocks.rows > 0) {
        ScopedImage mask(workers.heap);
        BlockMotion measured(workers.heap);
        const Image inner = view(valid, 2, 2, 4 * blocks.columns, 4 * blocks.rows);
        status = mask.init(kUint8, blocks.columns, blocks.rows);
        if (!failed(status)) {
            status = QPanorama4ImageFunc_shrinkImage(workers.executor, workers.pel, mask, &inner);
        }
        if (!failed(status)) status = analyseBase(align, mask, k);
        if (!failed(status)) {
            status = measureBlocks(workers, &measured, &align->images[0].tensorInv[k],
                                   &align->images[0].strength[k], base, warped, mask, weights.of);
        }
        if (!failed(status)) status = resampleFlow(workers, nodes, &measured);
    }
    if (!failed(status)) updateFlow(grid, nodes, k == 0);
    return status;
}

// Where a point of the base at p lies in an image, by its motion so far and the displacement measured since.
Status addDisplacement(MILsm* solver, int32_t image, const Mvec8Real& motion, double x, double y, float dx,
                       float dy, float weight) {
    double toX, toY;
    Mvec8Real_trans2DReal(&motion, &toX, &toY, x, y);
    return MILsm_addReal(solver, 0, x, y, image, toX - dx, toY - dy, weight);
}

Status addBlocks(MILsm* solver, int32_t image, const Mvec8Real& motion, const int32_t* rect,
                 const Image* strength, BlockMotion* measured, const float* weights) {
    Status status = kOk;
    for (int32_t row = 0; row < measured->flow->height; ++row) {
        const uint8_t* flow = rowOf(measured->flow, row);
        for (int32_t column = 0; column < measured->flow->width; ++column, flow += 2) {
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

Status addGroups(MILsm* solver, int32_t image, const Mvec8Real& motion, const int32_t* rect,
                 BlockMotion* measured) {
    Status status = kOk;
    for (int32_t row = 0; row < measured->groups->height; ++row) {
        const BlockGroup* group = groupsOf(measured->groups, row);
        for (int32_t column = 0; column < measured->flow->width / 4; ++column, ++group) {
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
    const bool isUnmoved = k == align->levelCount - 1 && !isSecondPass;
    const LevelTag level(k);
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

Status construct_QPanorama4AlignFlow(QPanorama4AlignFlow* flow, Heap2* heap) {
    *flow = {};
    flow->heap = heap;
    return kOk;
}

Status QPanorama4AlignFlow_init(QPanorama4AlignFlow* flow, int32_t w, int32_t h) {
    if (w < 0 || h < 0) return kInvalidArgument;
    const int64_t count = 2 * int64_t{w} * h;
    HeapBlock<float> vectors(flow->heap, count);
    if (!vectors) return kOutOfMemory;
    std::fill_n(vectors.get(), count, 0.0f);
    flow->vectors = vectors.release();
    flow->w = w;
    flow->h = h;
    return kOk;
}

void destruct_QPanorama4AlignFlow(QPanorama4AlignFlow* flow) {
    Heap2_free(flow->heap, flow->vectors);
    flow->vectors = nullptr;
    flow->w = flow->h = 0;
}

Status construct_QPanorama4AlignImage(QPanorama4AlignImage* image, Heap2* heap) {
    *image = {};
    image->heap = heap;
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
    StepTimer timer(kFile, "kav_zlv3_QPanorama4AlignImage_createPyramid");
    if (levels > kAlignLevels) return kInvalidArgument;
    image->levelCount = levels;
    for (int32_t k = 0; k < levels; ++k) {
        Image* level = &image->pyr[k];
        Status status;
        if (k == 0) {
            status = Image_initSubImageY(level, source, 0, 0, source->width, source->height);
        } else {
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
    if (imageCount < 1 || imageCount > kAlignImages) return kInvalidArgument;
    align->imageCount = imageCount;
    align->defaultRect[kLeft] = align->defaultRect[kTop] = 0;
    align->defaultRect[kRight] = width;
    align->defaultRect[kBottom] = height;
    align->rect = rect ? rect : align->defaultRect;
    for (int32_t i = 0; i < imageCount; ++i) {
        align->images[i].pel = align->pel;
        align->images[i].executor = align->executor;
    }
    const int32_t side = std::min(width, height);
    align->levelCount = 1;
    while (align->levelCount < kAlignLevels && side >> align->levelCount >= kSmallestSide)
        ++align->levelCount;
    return kOk;
}

Status QPanorama4Align_setBaseImage(QPanorama4Align* align, const Image* image) {
    return QPanorama4Align_setImage(align, image, 0);
}

Status QPanorama4Align_addImage(QPanorama4Align* align, const Image* image) {
    return QPanorama4Align_setImage(align, image, 1);
}

Status QPanorama4Align_setImage(QPanorama4Align* align, const Image* image, int32_t index) {
    if (index < 0 || index >= kAlignImages) return kInvalidArgument;
    return QPanorama4AlignImage_createPyramid(&align->images[index], image, align->levelCount);
}

Status QPanorama4Align_getFlow(QPanorama4Align* align, QPanorama4AlignFlow* flow, const Image* base,
                               const Image* target, const Mvec8Real* globalMotion) {
    if (!globalMotion || !flow->vectors) return kInvalidArgument;
    StepTimer timer(kFile, "kav_zlv3_QPanorama4Align_getFlow");
    const ResidualWeights weights;
    timer.print();
    Status status = QPanorama4Align_setImage(align, base, 0);
    if (!failed(status)) status = QPanorama4Align_setImage(align, target, 1);

    const int64_t count = 2 * int64_t{flow->w} * flow->h;
    HeapBlock<float> vectors(align->heap, count);
    if (!vectors) return status | kOutOfMemory;
    std::copy_n(flow->vectors, count, vectors.get());
    for (int32_t k = align->levelCount - 1; k >= 0 && !failed(status); --k) {
        status = refineFlow(align, vectors.get(), flow->w, flow->h, globalMotion, weights, k);
    }
    if (!failed(status)) std::copy_n(vectors.get(), count, flow->vectors);
    return status;
}

Status QPanorama4Align_calcMvec(QPanorama4Align* align, const Mvec8Real* motions, int32_t first,
                                const float* residualWeights, int32_t level) {
    const AlignWorkers workers = workersOf(align);
    QPanorama4AlignImage& base = align->images[0];
    const Image blurred = workingView(align, &base.blurred[level], level);
    const LevelTag tag(level);
    for (int32_t i = 1; i < align->imageCount; ++i) {
        StepTimer timer(kFile, "kav_zlv3_QPanorama4Align_calcMvec");
        timer.print();
        const Image* image = &align->images[i].pyr[level];
        if (!contains(*image, align->levelRect[level])) return kInvalidArgument;
        ScopedImage target(workers.heap);
        Status status = target.init(kUint8, blurred.width, blurred.height);
        if (failed(status)) return status;
        if (first) {
            const Image unmoved = workingView(align, image, level);
            status = blur(workers, target, &unmoved);
        } else {
            Mvec8Real motion;
            Mvec8Real_mult(&motion, &motions[i], &align->levelShift[level]);
            status = QPanorama4ImageFunc_render(workers.pel, workers.heap, target, image, &motion);
            timer.print(tag.text);
            if (!failed(status)) status = blur(workers, target, target);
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
    StepTimer timer(kFile, "kav_zlv3_QPanorama4Align_solve");
    for (int32_t i = 0; i < align->imageCount; ++i) Mvec8Real_setIdentity(&align->motions[i]);
    const ResidualWeights weights;
    timer.printSteps(3);
    for (int32_t k = align->levelCount - 1; k >= 0; --k) {
        Status status = initLevel(align, k);
        if (!failed(status)) status = analyseBase(align, nullptr, k);
        timer.print(LevelTag(k).text);
        if (!failed(status)) status = fitLevel(align, weights, k, false, &timer);
        if (!failed(status) && k >= 2) status = fitLevel(align, weights, k, true, &timer);
        for (int32_t i = 0; i < align->imageCount && k >= 1 && !failed(status); ++i) {
            Mvec8Real* motion = &align->motions[i];
            status = SoftGyroUtil_similarTransform(motion, motion, nullptr, 2.0, 0);
        }
        if (failed(status)) return status;
        timer.print(LevelTag(k, 1).text);
    }
    timer.print();
    return kOk;
}

}  // namespace KAV_ENGINE
