// Measures the displacements between two images of equal size, in blocks of 4 x 4 pixels: one least-squares
// step on the gradients of the base for each block, pooled with its neighbours.
//
// A displacement e means that the target's content at u lies in the base at u + e. Flow images hold it as two
// bytes, 128 + 64 e, which reach 2 pixels either way.
#pragma once

#include "image/image.h"

namespace KAV_ENGINE {

struct ParallelExecutor;
struct Pel;

// Where temporary images come from and who does the work; both workers may be null.
struct AlignWorkers {
    Heap2* heap;
    Pel* pel;
    ParallelExecutor* executor;
};

// Block (column, row) begins at pixel (4 column + 2, 4 row + 2), which leaves a margin for gradients.
struct BlockGrid {
    int32_t columns, rows;

    BlockGrid(int32_t width, int32_t height) : columns((width - 4) / 4), rows((height - 4) / 4) {
        if (width < 8 || height < 8) columns = rows = 0;
    }
};

// The weight of a block by its residual: a match counts a thousand times more than a failure.
struct ResidualWeights {
    float of[256];

    ResidualWeights();
};

// The blur that both images need first. `dst` may be `src`.
Status blurForBlocks(const AlignWorkers& workers, Image* dst, const Image* src);

// The structure of the base: the inverse of each block's gradient tensor (three floats) and its strength as a
// corner, 1 to 255. Blocks whose `mask` is not 255 have no structure; null means that all have.
Status analyseBlocks(const AlignWorkers& workers, Image* tensorInv, Image* strength, const Image* base,
                     const Image* mask);

struct BlockMotion {
    explicit BlockMotion(Heap2* heap) : flow(heap), residual(heap), groups(heap) {}

    ScopedImage flow;      // kUint88, one pair for each block
    ScopedImage residual;  // kUint8: 0 for a match, up to 255
    ScopedImage groups;    // of 4 x 4 blocks, see BlockGroup; empty up to 32 blocks across
};

// Weighted sums over the blocks around a group.
struct BlockGroup {
    float x, y;  // of the block's column and row
    float dx, dy;
    float weight;
};

// `tensorInv`, `strength` and `mask` are those of analyseBlocks for the same base. Masked blocks do not move.
// `weights` are 256 ResidualWeights.
Status measureBlocks(const AlignWorkers& workers, BlockMotion* motion, const Image* tensorInv,
                     const Image* strength, const Image* base, const Image* target, const Image* mask,
                     const float* weights);

inline const BlockGroup* groupsOf(const Image* groups, int32_t row) {
    return reinterpret_cast<const BlockGroup*>(rowOf(groups, row));
}

constexpr double kFlowUnit = 1.0 / 64.0;  // of the bytes of a flow image

// 128 + 64 e, where `value` carries the rounding that its user wants.
uint8_t flowByte(double value);

}  // namespace KAV_ENGINE
