// Grids of displacements, and drawing frames straight into the canvas through them.
#pragma once

#include "core/status.h"

namespace KAV_ENGINE {

struct Env;
struct Image;
struct Mvec8Real;
struct Pel;
struct QPanorama4;

// Where the pixels of an image are found in another: at a node (column, row) of the first one's pixel
// (colPos, rowPos), moved by a part of the other one's width and height. At least 2 x 2 nodes.
struct QP4Flow {
    float* grid;  // (dx, dy) of each node, row by row
    int32_t cols, rows;
    int32_t* colPos;  // one more than there are columns, and rows
    int32_t* rowPos;
    Env* env;
};

Status construct_QP4Flow(QP4Flow* flow, Env* env) KAV_SYMBOL(construct_QP4Flow);
void destruct_QP4Flow(QP4Flow* flow) KAV_SYMBOL(destruct_QP4Flow);
// Room for a grid of this size; its displacements are 0.
Status QP4Flow_init(QP4Flow* flow, int32_t cols, int32_t rows) KAV_SYMBOL(QP4Flow_init);

// The displacement at a place given in parts of the width and height.
Status QP4Flow_getMotion(const QP4Flow* flow, double* dx, double* dy, double u, double v)
    KAV_SYMBOL(QP4Flow_getMotion);

// From image `a` to `b`, or to one of the size {width, height}: by a homography; from a cylinder to the
// picture that it was rolled up from, upright or lying (`horizontal` not 0 bends x); by a turn of the camera.
// `f` is the focal length in pixels.
Status QP4Flow_setMvec(QP4Flow* flow, const Image* a, const Image* b, const Mvec8Real* homography)
    KAV_SYMBOL(QP4Flow_setMvec);
Status QP4Flow_setCylindricalProj(QP4Flow* flow, const Image* a, const int32_t* sizeB, double f,
                                  int32_t horizontal) KAV_SYMBOL(QP4Flow_setCylindricalProj);
Status QP4Flow_setRotMvec(QP4Flow* flow, const Image* a, const int32_t* sizeB, double f,
                          const Mvec8Real* rotation) KAV_SYMBOL(QP4Flow_setRotMvec);

// Draws `src` into all of `dst`, through the grid laid over it.
Status QP4Flow_draw(QP4Flow* flow, Image* dst, const Image* src) KAV_SYMBOL(QP4Flow_draw);

// Rolls a picture up as QP4Flow_setCylindricalProj does.
Status warpToCylinder(Pel* pel, Image* dst, const Image* src, double f, bool horizontal);

// Whether a homography mirrors the picture. Known without a prefix.
int32_t is_cull(const double* m) __asm__("is_cull") __attribute__((visibility("default")));

}  // namespace KAV_ENGINE
