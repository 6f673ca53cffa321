// Fits the motions of several images to point correspondences between them. A fit is: clear, add calls, an
// optional initial motion, solve, the outputs, and getFailureCode.
//
// Image 0 is the reference and stays fixed. A correspondence names two images, the position of one scene
// point in each, and a weight; only sums are kept of it.
#pragma once

#include "core/status.h"
#include "motion/motion_matrix.h"

namespace KAV_ENGINE {

struct Heap2;

enum MILsmType : int32_t {
    kRigid,                 // an angle and a shift
    kSimilarity,            // and a scale
    kHomography,            // eight parameters
    kRestrainedHomography,  // held near the initial motion
    kCameraRotation,        // three angles; needs setCameraParam
    kFixedCameraRotation,   // the same, one step for each solve, for small images
};

// What getFailureCode tells about the last fit. `solve` itself returns failures of resources only.
enum MILsmFailure : int32_t {
    kSolved,
    kSingular,
    kSingularRotation,
    kNotConverged,
    kNeverSolved,
    kNoWorkMemory,
};

// The operations of one kind of solver, in which null means that it does not offer one.
struct MILsmOperations {
    Status (*construct)(void* solver, Heap2* heap);
    Status (*destruct)(void* solver);
    Status (*init)(void* solver, int32_t imageNum);
    Status (*clear)(void* solver);
    Status (*changeImageNum)(void* solver, int32_t imageNum);
    Status (*copy)(void* solver, const void* source);
    Status (*add)(void* solver, int32_t i, int32_t xi, int32_t yi, int32_t j, int32_t xj, int32_t yj,
                  int32_t weight);
    Status (*addF32)(void* solver, int32_t i, int32_t xi, int32_t yi, int32_t j, int32_t xj, int32_t yj,
                     int32_t weight);
    Status (*addReal)(void* solver, int32_t i, double xi, double yi, int32_t j, double xj, double yj,
                      double weight);
    Status (*solve)(void* solver);
    Status (*outputMvec)(void* solver, Mvec8F32* out, int32_t k);
    Status (*outputMvecReal)(void* solver, Mvec8Real* out, int32_t k);
    Status (*setInitialMvec)(void* solver, const Mvec8F32* m, int32_t k);
    Status (*setInitialMvecReal)(void* solver, const Mvec8Real* m, int32_t k);
    Status (*setCameraParam)(void* solver, int32_t width, int32_t height, double aov);
    Status (*getFailureCode)(void* solver, int32_t* code);
    Status (*clearBlock)(void* solver, int32_t i, int32_t j);
};

struct MILsm {
    void* solver;
    void* ownedSolver;  // the same while there is one
    MILsmOperations operations;
    int32_t type;
    int32_t imageNum;
    Heap2* heap;
};

Status construct_MILsm(MILsm* m, Heap2* heap) KAV_SYMBOL(construct_MILsm);
Status destruct_MILsm(MILsm* m) KAV_SYMBOL(destruct_MILsm);
Status MILsm_memClear(MILsm* m) KAV_SYMBOL(MILsm_memClear);
Status MILsm_init(MILsm* m, int32_t type, int32_t imageNum) KAV_SYMBOL(MILsm_init);
// Takes over the source's type, image count and sums.
Status MILsm_copy(MILsm* m, const MILsm* source) KAV_SYMBOL(MILsm_copy);
// Keeps what was added between the images that remain.
Status MILsm_changeImageNum(MILsm* m, int32_t imageNum) KAV_SYMBOL(MILsm_changeImageNum);
Status MILsm_clear(MILsm* m) KAV_SYMBOL(MILsm_clear);

// Add a correspondence: in whole pixels, in Q15 (the weight too), or in doubles.
Status MILsm_add(MILsm* m, int32_t i, int32_t xi, int32_t yi, int32_t j, int32_t xj, int32_t yj,
                 int32_t weight) KAV_SYMBOL(MILsm_add);
Status MILsm_addF32(MILsm* m, int32_t i, int32_t xi, int32_t yi, int32_t j, int32_t xj, int32_t yj,
                    int32_t weight) KAV_SYMBOL(MILsm_addF32);
Status MILsm_addReal(MILsm* m, int32_t i, double xi, double yi, int32_t j, double xj, double yj,
                     double weight) KAV_SYMBOL(MILsm_addReal);
// Forgets the correspondences between two images.
Status MILsm_clearBlock(MILsm* m, int32_t i, int32_t j) KAV_SYMBOL(MILsm_clearBlock);

// Motions map a point of image 0 to image k.
Status MILsm_setInitialMvec(MILsm* m, const Mvec8F32* motion, int32_t k) KAV_SYMBOL(MILsm_setInitialMvec);
Status MILsm_setInitialMvecReal(MILsm* m, const Mvec8Real* motion, int32_t k)
    KAV_SYMBOL(MILsm_setInitialMvecReal);
// Before the first add call; `aov` over the diagonal, in degrees.
Status MILsm_setCameraParam(MILsm* m, int32_t width, int32_t height, double aov)
    KAV_SYMBOL(MILsm_setCameraParam);
Status MILsm_solve(MILsm* m) KAV_SYMBOL(MILsm_solve);
Status MILsm_outputMvec(MILsm* m, Mvec8F32* out, int32_t k) KAV_SYMBOL(MILsm_outputMvec);
Status MILsm_outputMvecReal(MILsm* m, Mvec8Real* out, int32_t k) KAV_SYMBOL(MILsm_outputMvecReal);
Status MILsm_getFailureCode(MILsm* m, int32_t* code) KAV_SYMBOL(MILsm_getFailureCode);

}  // namespace KAV_ENGINE
