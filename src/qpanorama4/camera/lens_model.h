// Radial lens distortion: what the frame shows at radius r, 1 at its corner, belongs at
// r (1 + k1 r^2 + k2 r^4 + k3 r^6 + k4 r^8) in the corrected picture.
#pragma once

#include "core/status.h"

namespace KAV_ENGINE {

struct Heap2;
struct Image;
struct Pel;

// Active while tableSize is not 0. The owner sets `pel` and `translationCancel`.
struct QPanorama4DistortionCorrection {
    int32_t tableSize;
    Heap2* heap;
    float k1, k2, k3, k4;
    float* tables;  // factors by radius in thousandths: the inverse table, then the forward table
    Pel* pel;
    float translationCancel;  // squeezes the picture vertically towards its left and right edges
};

Status construct_QPanorama4DistortionCorrection(QPanorama4DistortionCorrection* lens, Heap2* heap)
    KAV_SYMBOL(construct_QPanorama4DistortionCorrection);
void destruct_QPanorama4DistortionCorrection(QPanorama4DistortionCorrection* lens)
    KAV_SYMBOL(destruct_QPanorama4DistortionCorrection);
Status QPanorama4DistortionCorrection_setParam4(QPanorama4DistortionCorrection* lens, const float* k)
    KAV_SYMBOL(QPanorama4DistortionCorrection_setParam4);

// The factor by which a radius grows: computed, from the table, and from the table of the way back.
float QPanorama4DistortionCorrection_get(const QPanorama4DistortionCorrection* lens, float radius)
    KAV_SYMBOL(QPanorama4DistortionCorrection_get);
float QPanorama4DistortionCorrection_getf(const QPanorama4DistortionCorrection* lens, float radius)
    KAV_SYMBOL(QPanorama4DistortionCorrection_getf);
float QPanorama4DistortionCorrection_getinv(const QPanorama4DistortionCorrection* lens, float radius)
    KAV_SYMBOL(QPanorama4DistortionCorrection_getinv);
// Does nothing.
Status QPanorama4DistortionCorrection_getPos(QPanorama4DistortionCorrection* lens, ...)
    KAV_SYMBOL(QPanorama4DistortionCorrection_getPos);

// Map a point of a width x height picture: a pixel of the frame to the corrected picture by the forward
// table, and back by the inverse table. `radiusScale` is 1 over half the diagonal. `lens` is a
// QPanorama4DistortionCorrection; the two serve the software gyro as its lens maps.
Status QPanorama4DistortionCorrection_dcforward(void* lens, double* xOut, double* yOut, double x, double y,
                                                double width, double height, double radiusScale)
    KAV_SYMBOL(QPanorama4DistortionCorrection_dcforward);
Status QPanorama4DistortionCorrection_dcbackward(void* lens, double* xOut, double* yOut, double x, double y,
                                                 double width, double height, double radiusScale)
    KAV_SYMBOL(QPanorama4DistortionCorrection_dcbackward);

// Corrects a whole image, of a format that renderPartial takes; `dst` may be `src`, or share its pixels.
Status QPanorama4DistortionCorrection_process(QPanorama4DistortionCorrection* lens, Image* dst,
                                              const Image* src)
    KAV_SYMBOL(QPanorama4DistortionCorrection_process);

}  // namespace KAV_ENGINE
