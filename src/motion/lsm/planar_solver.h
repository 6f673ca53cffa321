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

// The motions of the rigid and the similarity solver. outputMvec gives the upper two rows alone, in Q15.
#define KAV_SIMILARITY_MOTIONS(OPERATION, Solver)                                                   \
    OPERATION(Solver, outputMvec, (Solver * s, int32_t * out, int32_t k), outputRows(s, out, k))    \
    OPERATION(Solver, outputMvec8, (Solver * s, Mvec8F32 * out, int32_t k), outputFixed(s, out, k)) \
    OPERATION(Solver, outputMvec8Real, (Solver * s, Mvec8Real * out, int32_t k), outputReal(s, out, k))
// Those of the homography solvers. The last entry of an initial motion is taken as 1, and MILsm8St holds the
// image near it.
#define KAV_HOMOGRAPHY_MOTIONS(OPERATION, Solver)                                                      \
    OPERATION(Solver, outputMvec, (Solver * s, Mvec8F32 * out, int32_t k), outputFixed(s, out, k))     \
    OPERATION(Solver, outputMvecReal, (Solver * s, Mvec8Real * out, int32_t k), outputReal(s, out, k)) \
    OPERATION(Solver, setInitialMvec, (Solver * s, const Mvec8F32* m, int32_t k), setInitial(s, m, k)) \
    OPERATION(Solver, setInitialMvecReal, (Solver * s, const Mvec8Real* m, int32_t k), setInitial(s, m->m, k))

KAV_DECLARE_SOLVER(MILsm3R)
KAV_SIMILARITY_MOTIONS(KAV_DECLARE_OPERATION, MILsm3R)
// Accepted and not used: a rigid fit always starts from the identity.
Status MILsm3R_setInitialMvec(MILsm3R* s, const Mvec8F32* m, int32_t k) KAV_SYMBOL(MILsm3R_setInitialMvec);
Status MILsm3R_setInitialMvecReal(MILsm3R* s, const Mvec8Real* m, int32_t k)
    KAV_SYMBOL(MILsm3R_setInitialMvecReal);

KAV_DECLARE_SOLVER(MILsm4)
KAV_SIMILARITY_MOTIONS(KAV_DECLARE_OPERATION, MILsm4)

KAV_DECLARE_SOLVER(MILsm8)
KAV_HOMOGRAPHY_MOTIONS(KAV_DECLARE_OPERATION, MILsm8)

KAV_DECLARE_SOLVER(MILsm8St)
KAV_HOMOGRAPHY_MOTIONS(KAV_DECLARE_OPERATION, MILsm8St)
// Eight scales, one for each parameter: the larger, the freer. None may be 0.
Status MILsm8St_setRestraint(MILsm8St* s, const double* scales, int32_t k) KAV_SYMBOL(MILsm8St_setRestraint);

}  // namespace KAV_ENGINE
