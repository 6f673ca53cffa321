// The displacements between two images, as a dense field: what closing a turn bends its strips by.
#pragma once

#include "motion/motion_matrix.h"
#include "qpanorama4/camera/align.h"

namespace KAV_ENGINE {

// A grid of w x h displacements.
struct QPanorama4AlignFlow {
    float* vectors;  // (dx, dy) of each node, row by row
    int32_t w, h;
    Heap2* heap;
};

Status construct_QPanorama4AlignFlow(QPanorama4AlignFlow* flow, Heap2* heap)
    KAV_SYMBOL(construct_QPanorama4AlignFlow);
// Takes a flow without vectors and sets them all to 0.
Status QPanorama4AlignFlow_init(QPanorama4AlignFlow* flow, int32_t w, int32_t h)
    KAV_SYMBOL(QPanorama4AlignFlow_init);
void destruct_QPanorama4AlignFlow(QPanorama4AlignFlow* flow) KAV_SYMBOL(destruct_QPanorama4AlignFlow);

// Refines `globalMotion`, which maps the base to the target: a base position p lies in the target at
// globalMotion(p) - flow(p). Pixels of luma 0 count as uncovered. `flow` is the estimate to start from, in
// pixels of the coarsest level. A failure leaves it as it was.
Status QPanorama4Align_getFlow(QPanorama4Align* align, QPanorama4AlignFlow* flow, const Image* base,
                               const Image* target, const Mvec8Real* globalMotion)
    KAV_SYMBOL(QPanorama4Align_getFlow);

}  // namespace KAV_ENGINE
