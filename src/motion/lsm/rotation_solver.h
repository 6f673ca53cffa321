// The solvers whose motion is a rotation of the camera: MILsm8R, and MILsm8RFixedPoint for small images,
// which sums in integers and goes one step in each solve.
#pragma once

#include "motion/lsm/solver_operations.h"
#include "motion/rotation.h"

namespace KAV_ENGINE {

struct Heap2;

struct MILsm8R {
    static constexpr int32_t kFewestImages = 2;

    int32_t imageNum;
    int32_t failureCode;
    int32_t width, height;
    double aov;  // over the diagonal, in degrees
    Camera camera;
    double tolerance;   // a solve ends when no angle changes by more
    double* params;     // three angles of each image from 1 on; the rotation takes its rays to image 0
    double* imageSums;  // 6 for each image from 1 on: w r r^T over all its rays r
    double* pairSums;   // 9 for each pair of images: w u v^T over their correspondences
    Mvec8Real base;     // the motion given for image 0
    Heap2* heap;
};

SolverBuffers buffersOf(MILsm8R* s, int32_t imageNum);
void fillBuffers(MILsm8R* s);

KAV_DECLARE_SOLVER(MILsm8R)
// A correspondence of two viewing rays of any length.
Status MILsm8R_addRealOnSphere(MILsm8R* s, int32_t i, double xi, double yi, double zi, int32_t j, double xj,
                               double yj, double zj, double weight) KAV_SYMBOL(MILsm8R_addRealOnSphere);
Status MILsm8R_setCameraParam(MILsm8R* s, int32_t width, int32_t height, double aov)
    KAV_SYMBOL(MILsm8R_setCameraParam);
// Accepted and not used.
Status MILsm8R_setInitialMvec(MILsm8R* s, const Mvec8F32* m, int32_t k) KAV_SYMBOL(MILsm8R_setInitialMvec);
// A motion for image 0 is the one that the motions of the others, given after it, are relative to.
Status MILsm8R_setInitialMvecReal(MILsm8R* s, const Mvec8Real* m, int32_t k)
    KAV_SYMBOL(MILsm8R_setInitialMvecReal);
Status MILsm8R_outputMvec(MILsm8R* s, Mvec8F32* out, int32_t k) KAV_SYMBOL(MILsm8R_outputMvec);
// With the three angles.
Status MILsm8R_outputMvecReal(MILsm8R* s, Mvec8Real* out, int32_t k) KAV_SYMBOL(MILsm8R_outputMvecReal);
Status MILsm8R_outputRotationMatrix(MILsm8R* s, Rot3DR* out, int32_t k)
    KAV_SYMBOL(MILsm8R_outputRotationMatrix);
// The camera's rotation, up to scale, that moves the pixels by `h`. Needs the camera only, no images.
Status MILsm8R_calcRotMat(MILsm8R* s, Mvec8Real* rotation, const Mvec8Real* h) KAV_SYMBOL(MILsm8R_calcRotMat);

struct MILsm8RFixedPoint : MILsm8R {
    int32_t fixedSums;  // 1: the sums are whole numbers, of rays and weights in Q5
    int32_t focalQ5, cxQ5, cyQ5;
};

KAV_DECLARE_SOLVER(MILsm8RFixedPoint)
// Adds the six sums of one point's ray.
Status MILsm8RFixedPoint_accumDiagF32(MILsm8RFixedPoint* s, int32_t* sums, int32_t x, int32_t y,
                                      int32_t weight) KAV_SYMBOL(MILsm8RFixedPoint_accumDiagF32);
// More than 80 pixels on a side end the integer sums for good.
Status MILsm8RFixedPoint_setCameraParam(MILsm8RFixedPoint* s, int32_t width, int32_t height, double aov)
    KAV_SYMBOL(MILsm8RFixedPoint_setCameraParam);
Status MILsm8RFixedPoint_setInitialMvec(MILsm8RFixedPoint* s, const Mvec8F32* m, int32_t k)
    KAV_SYMBOL(MILsm8RFixedPoint_setInitialMvec);
Status MILsm8RFixedPoint_setInitialMvecReal(MILsm8RFixedPoint* s, const Mvec8Real* m, int32_t k)
    KAV_SYMBOL(MILsm8RFixedPoint_setInitialMvecReal);
Status MILsm8RFixedPoint_outputMvec(MILsm8RFixedPoint* s, Mvec8F32* out, int32_t k)
    KAV_SYMBOL(MILsm8RFixedPoint_outputMvec);
Status MILsm8RFixedPoint_outputMvecReal(MILsm8RFixedPoint* s, Mvec8Real* out, int32_t k)
    KAV_SYMBOL(MILsm8RFixedPoint_outputMvecReal);
Status MILsm8RFixedPoint_calcRotMat(MILsm8RFixedPoint* s, Mvec8Real* rotation, const Mvec8Real* h)
    KAV_SYMBOL(MILsm8RFixedPoint_calcRotMat);

}  // namespace KAV_ENGINE
