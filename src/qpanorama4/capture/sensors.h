// What the device's sensors and settings tell the capture engine about the camera: its turns between frames,
// gravity, the lens.
#pragma once

#include "core/status.h"
#include "kavori/zelvan3.h"
#include "motion/motion_matrix.h"

namespace KAV_ENGINE {

struct Image;
struct Pel;
struct QPanorama4;

// The turn since the last frame that came with samples: from the gyroscope's, in the order of their time;
// without any, from a rotation vector (x, y and z of a unit quaternion). Or a ready rotation.
Status QPanorama4_setGyroscopeData(QPanorama4* panorama, const kavori_Zelvan3_GyroscopeData* samples,
                                   int32_t count) KAV_SYMBOL(QPanorama4_setGyroscopeData);
Status QPanorama4_setRotationVector(QPanorama4* panorama, const double* vector)
    KAV_SYMBOL(QPanorama4_setRotationVector);
Status QPanorama4_setFailsafeMatrix(QPanorama4* panorama, const Mvec8Real* rotation)
    KAV_SYMBOL(QPanorama4_setFailsafeMatrix);
// The turn since the keyframe, as the sensors tell it; false when they do not.
bool findSensedTurn(const QPanorama4* panorama, Mvec8Real* turn);
// The next turn is counted from the keyframe.
void restartSensors(QPanorama4* panorama);

// The roll of a device held upright; of no effect unless the output is turned by 90 degrees.
Status QPanorama4_setInitialRotationByGravity(QPanorama4* panorama, double x, double y, double z)
    KAV_SYMBOL(QPanorama4_setInitialRotationByGravity);

// Scale the angles of a rotation: those of Rz Ry Rx, and the first of Rz Rx Ry (sx and sy are not read).
Status QPanorama4_ScaleRotationMvec_vertical(QPanorama4* panorama, Mvec8Real* out, const Mvec8Real* in,
                                             double sx, double sy, double sz)
    KAV_SYMBOL(QPanorama4_ScaleRotationMvec_vertical);
Status QPanorama4_ScaleRotationMvec_horizontal(QPanorama4* panorama, Mvec8Real* out, const Mvec8Real* in,
                                               double sx, double sy, double sz)
    KAV_SYMBOL(QPanorama4_ScaleRotationMvec_horizontal);

// Choose between the lens models, or none when all coefficients are 0. The model of four coefficients
// corrects work frames, tracked points and the canvas; that of three only work frames.
Status QPanorama4_setDistortionCorrectionParam4(QPanorama4* panorama, double k1, double k2, double k3,
                                                double k4)
    KAV_SYMBOL(QPanorama4_setDistortionCorrectionParam4);
Status QPanorama4_setDistortionCorrectionParam3(QPanorama4* panorama, double k1, double k2, double k3)
    KAV_SYMBOL(QPanorama4_setDistortionCorrectionParam3);
// Corrects a work frame by the model of three coefficients.
Status undistort3(Pel* pel, Image* dst, const Image* src, const double* k);

}  // namespace KAV_ENGINE
