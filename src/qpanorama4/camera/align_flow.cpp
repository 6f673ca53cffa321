/*
 * Refines a coarse mapping between two images into a grid of displacement vectors, going from the
 * coarsest pyramid level to the finest. At a level the target is drawn through the current
 * estimate, the block kernels measure what still separates it from the base, and that remainder is
 * resampled to the nodes and added. The vectors are in pixels of the level at hand and double on
 * the way to the next one. The caller's flow must be initialised, serves as the starting estimate,
 * and is replaced only when all levels have succeeded.
 */
#include "qpanorama4/camera/align_flow.h"

#include <algorithm>

#include "concurrent/bands.h"
#include "core/numbers.h"
#include "core/step_timer.h"
#include "image_proc/image_proc.h"
#include "math/raw_double.h"
#include "motion/gyro_models.h"
#include "qpanorama4/camera/align.h"
#include "qpanorama4/canvas/box_shrink.h"
#include "qpanorama4/canvas/quads.h"
#include "qpanorama4/canvas/warp.h"

namespace KAV_ENGINE {
namespace {

// The grid of a flow over a working rectangle: cells with even edges, whose top left corners are the nodes.
struct FlowGrid {
    float* vectors;
    int32_t columns, rows;
    int32_t width, height;

    // Clearing the lowest bit makes the edges even, and since a cell ends where the next begins,
    // cells neither overlap nor leave gaps. With a width of 101 and 4 columns the edges are 0, 24,
    // 50, 74 and 100, so the last pixel column of an odd width belongs to no cell.
    int32_t edgeX(int32_t column) const {
        return static_cast<int32_t>(int64_t{column} * width / columns) & ~1;
    }
    int32_t edgeY(int32_t row) const { return static_cast<int32_t>(int64_t{row} * height / rows) & ~1; }
    // A row has `columns` nodes but `columns + 1` cell edges, so the outer edges of the last cells
    // reuse the last node.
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
            // A grid finer than the rectangle gives neighbouring nodes the same even edge; such
            // cells have nothing to draw.
            if (width < 1 || height < 1) continue;
            const Quad to = Quad::rectangle(left, top, width, height);
            Quad from;
            for (int32_t corner = 0; corner < 4; ++corner) {
                double x, y;
                Mvec8Real_trans2DReal(&motion, &x, &y, to.x[corner] / 4096, to.y[corner] / 4096);
                // Corners run top left, top right, bottom left, bottom right: the low bit steps a
                // column, the high bit a row.
                const float* node = grid.node(column + corner % 2, row + corner / 2);
                // Quads count in 1/4096 of a pixel. The node is subtracted because a base position
                // p lies in the target at motion(p) - flow(p): a vector of (2, 0) reads the target
                // 2 pixels further left.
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
                // The smoothing has multiplied displacement and weight by the same factor, which
                // the division cancels. The weight is above 0, since a block counts at least 0.2
                // in poolGroups. A mean of 0.5 pixels becomes the byte 160.
                out[0] = flowByte(128.0 + 64.0 * (group->dx / group->weight));
                out[1] = flowByte(128.0 + 64.0 * (group->dy / group->weight));
            }
        }
        // Overwrites the flow of the single blocks, so that the last step serves both cases.
        status = ImageProc_resizeImage(&proc, motion->flow, means);
        if (failed(status)) return status;
    }
    return ImageProc_resizeImage(&proc, nodes, motion->flow);
}

// Adds a level's displacements to the flow, and carries it to the pixels of the next finer level.
void updateFlow(const FlowGrid& grid, const Image* nodes, bool isFinest) {
    const double carry = isFinest ? 1.0 : 2.0;
    // Vectors may reach 5 percent of the level's diagonal: 40 pixels for 640 x 480. This bounds
    // what a bad measurement can pass on to the finer levels.
    const auto limit = static_cast<float>(0.05 * RawDouble_hypot(grid.width, grid.height));
    for (int32_t row = 0; row < grid.rows; ++row) {
        const uint8_t* displacement = rowOf(nodes, row);
        float* vector = grid.node(0, row);
        for (int32_t n = 0; n < 2 * grid.columns; ++n) {
            // The old vector and the new displacement are both in pixels of this level, so both
            // take the carry. A vector of 1.5 with the byte 160 gives (1.5 + 0.5) * 2 = 4 on the
            // way to a finer level, and 2 at the finest.
            const double moved = carry * vector[n] + (displacement[n] - 128) * (carry * kFlowUnit);
            vector[n] = std::clamp(static_cast<float>(moved), -limit, limit);
        }
    }
}

// Runs one level: draw both images in the working rectangle, measure, and add the result to
// `vectors` in place. On failure the vectors of this level stay unchanged, because updateFlow
// comes last.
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
    // The base is rendered through the same shift below, so that base and warped target share the
    // coordinates of the working rectangle.
    Mvec8Real_mult(&motion, &motion, &align->levelShift[k]);

    ScopedImage base(workers.heap), warped(workers.heap), valid(workers.heap), nodes(workers.heap);
    for (Image* image :
         {static_cast<Image*>(base), static_cast<Image*>(warped), static_cast<Image*>(valid)}) {
        status |= Image_init(image, grid.width, grid.height, nullptr, kUint8);
    }
    status |= nodes.init(kUint88, columns, rows);
    if (failed(status)) return status;
    // Pixels that no cell draws have to be 0, which markValid takes as uncovered.
    for (int32_t y = 0; y < grid.height; ++y) std::fill_n(rowOf(warped, y), grid.width, 0);
    // 128 stands for no displacement. If the rectangle is too small for a single block, the nodes
    // stay like this and updateFlow merely carries the vectors on.
    for (int32_t y = 0; y < rows; ++y) std::fill_n(rowOf(nodes, y), 2 * columns, 128);

    status = QPanorama4ImageFunc_render(workers.pel, workers.heap, base, &align->images[0].pyr[k],
                                        &align->levelShift[k]);
    status |= warp(workers.pel, warped, &align->images[1].pyr[k], motion, grid);
    // Has to see the images before they are blurred, since the blur spreads luma into uncovered
    // pixels and would make them look covered.
    status |= markValid(workers.executor, valid, base, warped);
    // In `valid`, the neighbours of what is uncovered fall below 255 as well.
    for (Image* image :
         {static_cast<Image*>(base), static_cast<Image*>(warped), static_cast<Image*>(valid)}) {
        status |= blurForBlocks(workers, image, image);
    }
    const BlockGrid blocks(grid.width, grid.height);
    if (!failed(status) && blocks.rows > 0) {
        ScopedImage mask(workers.heap);
        BlockMotion measured(workers.heap);
        Image inner = {};
        // Begins 2 pixels in, as the blocks do, so that each pixel of the mask stands for one
        // block of 4 x 4.
        status = Image_initSubImage(&inner, valid, 2, 2, 4 * blocks.columns, 4 * blocks.rows);
        if (!failed(status)) status = mask.init(kUint8, blocks.columns, blocks.rows);
        if (!failed(status)) {
            status = QPanorama4ImageFunc_shrinkImage(workers.executor, workers.pel, mask, &inner);
        }
        // measureBlocks expects tensors and strengths made with the same base and mask, so this
        // goes first.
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

}  // namespace

Status construct_QPanorama4AlignFlow(QPanorama4AlignFlow* flow, Heap2* heap) {
    *flow = {};
    flow->heap = heap;
    return kOk;
}

Status QPanorama4AlignFlow_init(QPanorama4AlignFlow* flow, int32_t w, int32_t h) {
    if (w < 0 || h < 0) return kInvalidArgument;
    // Two floats for each node; the product is formed in 64 bits so that large grids do not
    // overflow.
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
    // Clearing the pointer and the size leaves a flow without vectors, which can be initialised
    // again.
    Heap2_free(flow->heap, flow->vectors);
    flow->vectors = nullptr;
    flow->w = flow->h = 0;
}

Status QPanorama4Align_getFlow(QPanorama4Align* align, QPanorama4AlignFlow* flow, const Image* base,
                               const Image* target, const Mvec8Real* globalMotion) {
    if (!globalMotion || !flow->vectors) return kInvalidArgument;
    StepTimer timer(kAlignFile, "kav_zlv3_QPanorama4Align_getFlow");
    const ResidualWeights weights;
    timer.print();
    Status status = QPanorama4Align_setImage(align, base, 0);
    if (!failed(status)) status = QPanorama4Align_setImage(align, target, 1);

    const int64_t count = 2 * int64_t{flow->w} * flow->h;
    // The levels work on a copy, which keeps the caller's flow intact if one of them fails.
    HeapBlock<float> vectors(align->heap, count);
    if (!vectors) return status | kOutOfMemory;
    std::copy_n(flow->vectors, count, vectors.get());
    // Each level but the last doubles the vectors. With 4 levels, a starting vector of 1 pixel
    // amounts to 8 pixels at level 0 if nothing is measured or clamped.
    for (int32_t k = align->levelCount - 1; k >= 0 && !failed(status); --k) {
        status = refineFlow(align, vectors.get(), flow->w, flow->h, globalMotion, weights, k);
    }
    if (!failed(status)) std::copy_n(vectors.get(), count, flow->vectors);
    return status;
}

}  // namespace KAV_ENGINE
