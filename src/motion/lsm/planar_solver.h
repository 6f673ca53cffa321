// The solvers whose motion is a matrix in the plane: rigid (MILsm3R), similarity (MILsm4), homography
// (MILsm8) and homography held near a given motion (MILsm8St). One record and one method serve them all.
#pragma once

#include "motion/lsm/solver_operations.h"

namespace KAV_ENGINE {

struct Heap2;
struct PlanarModel;

struct PlanarSolver {
    static constexpr int32_t kFewestImages = 1;

    const PlanarModel* model;
    int32_t imageNum;
    int32_t failureCode;
    double* sums;       // 36 for each pair of images
    double* params;     // of images 1 and up, as the model lays them down: from image k to image 0
    double* prior;      // the parameters near which an image is held, and how freely each may leave them;
    double* restraint;  // both null where the model has no restraint
    Heap2* heap;
};

SolverBuffers buffersOf(PlanarSolver* s, int32_t imageNum);
void fillBuffers(PlanarSolver* s);

using MILsm3R = PlanarSolver;
using MILsm4 = PlanarSolver;
using MILsm8 = PlanarSolver;
using MILsm8St = PlanarSolver;

Status construct_MILsm3R(MILsm3R* s, Heap2* heap) KAV_SYMBOL(construct_MILsm3R);
Status destruct_MILsm3R(MILsm3R* s) KAV_SYMBOL(destruct_MILsm3R);
KAV_SOLVER_OPERATIONS(KAV_DECLARE_OPERATION, MILsm3R)
// The first two rows of the matrix, in Q15.
Status MILsm3R_outputMvec(MILsm3R* s, int32_t* out, int32_t k) KAV_SYMBOL(MILsm3R_outputMvec);
Status MILsm3R_outputMvec8(MILsm3R* s, Mvec8F32* out, int32_t k) KAV_SYMBOL(MILsm3R_outputMvec8);
Status MILsm3R_outputMvec8Real(MILsm3R* s, Mvec8Real* out, int32_t k) KAV_SYMBOL(MILsm3R_outputMvec8Real);
// Accepted and not used: a rigid fit always starts from the identity.
Status MILsm3R_setInitialMvec(MILsm3R* s, const Mvec8F32* m, int32_t k) KAV_SYMBOL(MILsm3R_setInitialMvec);
Status MILsm3R_setInitialMvecReal(MILsm3R* s, const Mvec8Real* m, int32_t k)
    KAV_SYMBOL(MILsm3R_setInitialMvecReal);

Status construct_MILsm4(MILsm4* s, Heap2* heap) KAV_SYMBOL(construct_MILsm4);
Status destruct_MILsm4(MILsm4* s) KAV_SYMBOL(destruct_MILsm4);
KAV_SOLVER_OPERATIONS(KAV_DECLARE_OPERATION, MILsm4)
Status MILsm4_outputMvec(MILsm4* s, int32_t* out, int32_t k) KAV_SYMBOL(MILsm4_outputMvec);
Status MILsm4_outputMvec8(MILsm4* s, Mvec8F32* out, int32_t k) KAV_SYMBOL(MILsm4_outputMvec8);
Status MILsm4_outputMvec8Real(MILsm4* s, Mvec8Real* out, int32_t k) KAV_SYMBOL(MILsm4_outputMvec8Real);

Status construct_MILsm8(MILsm8* s, Heap2* heap) KAV_SYMBOL(construct_MILsm8);
Status destruct_MILsm8(MILsm8* s) KAV_SYMBOL(destruct_MILsm8);
KAV_SOLVER_OPERATIONS(KAV_DECLARE_OPERATION, MILsm8)
Status MILsm8_outputMvec(MILsm8* s, Mvec8F32* out, int32_t k) KAV_SYMBOL(MILsm8_outputMvec);
Status MILsm8_outputMvecReal(MILsm8* s, Mvec8Real* out, int32_t k) KAV_SYMBOL(MILsm8_outputMvecReal);
// The last entry of `m` is taken as 1.
Status MILsm8_setInitialMvec(MILsm8* s, const Mvec8F32* m, int32_t k) KAV_SYMBOL(MILsm8_setInitialMvec);
Status MILsm8_setInitialMvecReal(MILsm8* s, const Mvec8Real* m, int32_t k)
    KAV_SYMBOL(MILsm8_setInitialMvecReal);

Status construct_MILsm8St(MILsm8St* s, Heap2* heap) KAV_SYMBOL(construct_MILsm8St);
Status destruct_MILsm8St(MILsm8St* s) KAV_SYMBOL(destruct_MILsm8St);
KAV_SOLVER_OPERATIONS(KAV_DECLARE_OPERATION, MILsm8St)
Status MILsm8St_outputMvec(MILsm8St* s, Mvec8F32* out, int32_t k) KAV_SYMBOL(MILsm8St_outputMvec);
Status MILsm8St_outputMvecReal(MILsm8St* s, Mvec8Real* out, int32_t k) KAV_SYMBOL(MILsm8St_outputMvecReal);
// Also become the motion near which image k is held.
Status MILsm8St_setInitialMvec(MILsm8St* s, const Mvec8F32* m, int32_t k) KAV_SYMBOL(MILsm8St_setInitialMvec);
Status MILsm8St_setInitialMvecReal(MILsm8St* s, const Mvec8Real* m, int32_t k)
    KAV_SYMBOL(MILsm8St_setInitialMvecReal);
// Eight scales, one for each parameter: the larger, the freer. None may be 0.
Status MILsm8St_setRestraint(MILsm8St* s, const double* scales, int32_t k) KAV_SYMBOL(MILsm8St_setRestraint);

}  // namespace KAV_ENGINE
