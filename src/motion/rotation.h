// Rotation matrices and quaternions. Outputs may be inputs; angles are radians.
#pragma once

#include "core/status.h"
#include "motion/motion_matrix.h"

namespace KAV_ENGINE {

struct Rot3DR {
    double r[9];  // row by row
};

struct Rot3DQ {
    double x, y, z, w;
};

Status Rot3DR_setIdentity(Rot3DR* r) KAV_SYMBOL(Rot3DR_setIdentity);
Status Rot3DR_mult(Rot3DR* r, const Rot3DR* a, const Rot3DR* b) KAV_SYMBOL(Rot3DR_mult);
Status Rot3DR_inv(Rot3DR* r, const Rot3DR* a) KAV_SYMBOL(Rot3DR_inv);
// r = a b^-1
Status Rot3DR_div(Rot3DR* r, const Rot3DR* a, const Rot3DR* b) KAV_SYMBOL(Rot3DR_div);
Status Rot3DR_det(double* out, const Rot3DR* r) KAV_SYMBOL(Rot3DR_det);
Status Rot3DR_trans3DV(double* out, const Rot3DR* r, const double* v) KAV_SYMBOL(Rot3DR_trans3DV);

// setYXZ: Ry(-a) Rx(-b) Rz(-c); setZXY: Rz(-a) Rx(-b) Ry(-c). The getters invert them for b within +-pi/2.
Status Rot3DR_setYXZ(Rot3DR* r, double a, double b, double c) KAV_SYMBOL(Rot3DR_setYXZ);
Status Rot3DR_getYXZ(double* a, double* b, double* c, const Rot3DR* r) KAV_SYMBOL(Rot3DR_getYXZ);
Status Rot3DR_setZXY(Rot3DR* r, double a, double b, double c) KAV_SYMBOL(Rot3DR_setZXY);
Status Rot3DR_getZXY(double* a, double* b, double* c, const Rot3DR* r) KAV_SYMBOL(Rot3DR_getZXY);

Status Rot3D_convQ2R(Rot3DR* r, const Rot3DQ* q) KAV_SYMBOL(Rot3D_convQ2R);
Status Rot3D_convR2Q(Rot3DQ* q, const Rot3DR* r) KAV_SYMBOL(Rot3D_convR2Q);

Status Rot3DQ_setIdentity(Rot3DQ* q) KAV_SYMBOL(Rot3DQ_setIdentity);
Status Rot3DQ_mult(Rot3DQ* r, const Rot3DQ* a, const Rot3DQ* b) KAV_SYMBOL(Rot3DQ_mult);
Status Rot3DQ_inv(Rot3DQ* r, const Rot3DQ* q) KAV_SYMBOL(Rot3DQ_inv);
Status Rot3DQ_normalize(Rot3DQ* r, const Rot3DQ* q) KAV_SYMBOL(Rot3DQ_normalize);

// Set a motion matrix to the rotation about one axis, its angles to 0.
Status QPanorama4Util_setMvecRotaionX(Mvec8Real* m, double t) KAV_SYMBOL(QPanorama4Util_setMvecRotaionX);
Status QPanorama4Util_setMvecRotaionY(Mvec8Real* m, double t) KAV_SYMBOL(QPanorama4Util_setMvecRotaionY);
Status QPanorama4Util_setMvecRotaionZ(Mvec8Real* m, double t) KAV_SYMBOL(QPanorama4Util_setMvecRotaionZ);

}  // namespace KAV_ENGINE
