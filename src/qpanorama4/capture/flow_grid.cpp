/*
 * Keeps a coarse grid of displacements from one image to another, and draws an image through it
 * cell by cell. A flow is constructed, then given its memory by QP4Flow_init, before a set
 * function places the nodes and fills in displacements for QP4Flow_getMotion or QP4Flow_draw to
 * read. Displacements are parts of the target's size, so a grid also serves both images scaled
 * alike. The cylinder mapping is shared by the grid and by warpToCylinder, which needs no grid.
 */
#include "qpanorama4/capture/flow_grid.h"

#include <algorithm>

#include "core/env.h"
#include "math/raw_double.h"
#include "qpanorama4/camera/angles.h"
#include "qpanorama4/canvas/block_warp.h"

namespace KAV_ENGINE {

namespace {

// Spreads count nodes from 0 to length, rounded down to a multiple of alignment, which must be a
// power of two for the mask to work. With 31 nodes over 640 pixels, node 1 falls on 21 and moves
// to 20, node 30 is at 640, and the spare entry 31 is held there too.
void placeNodes(QP4Flow* flow, int32_t width, int32_t height, int32_t alignment) {
    const auto place = [&](int32_t* positions, int32_t count, int32_t length) {
        for (int32_t i = 0; i <= count; ++i) {
            const auto exact = static_cast<int32_t>(int64_t{length} * i / std::max(count - 1, 1));
            positions[i] = std::min(exact, length) & -alignment;
        }
    };
    place(flow->colPos, flow->cols, width);
    place(flow->rowPos, flow->rows, height);
}

template <class MapPoint>
Status setNodes(QP4Flow* flow, double width, double height, const MapPoint& mapPoint) {
    float* node = flow->grid;
    for (int32_t row = 0; row < flow->rows; ++row) {
        for (int32_t column = 0; column < flow->cols; ++column, node += 2) {
            const int32_t x = flow->colPos[column], y = flow->rowPos[row];
            const CanvasPoint to = mapPoint(x, y);
            // A shift of 16 pixels in a target 320 wide is kept as 0.05, which means 32 pixels at
            // a width of 640.
            node[0] = static_cast<float>((to.x - x) / width);
            node[1] = static_cast<float>((to.y - y) / height);
        }
    }
    return kOk;
}

// From a cylinder, unrolled to width x height pixels, to the picture that touches it in the middle.
class Cylinder {
  public:
    Cylinder(int32_t width, int32_t height, int32_t toWidth, int32_t toHeight, double f, bool horizontal)
        : x_(width / 2),
          y_(height / 2),
          toX_(toWidth / 2),
          toY_(toHeight / 2),
          f_(f),
          horizontal_(horizontal) {
        const int32_t bent = horizontal ? width : height;
        // Chosen so that the bent side's ends meet the ends of an equally long picture side: for
        // 1000 pixels and f = 500, the end lies at 45 degrees, and 500 * tan(45) is 500 again.
        step_ = 2.0 * RawDouble_atan2(0.5 * bent, f) / bent;
    }

    CanvasPoint operator()(int32_t x, int32_t y) const {
        const int32_t dx = x - x_, dy = y - y_;
        const double angle = (horizontal_ ? dx : dy) * step_;
        // Away from the middle the flat picture is farther from the axis than the cylinder is, so
        // the straight direction stretches by 1 / cos(angle).
        const double along = f_ * RawDouble_tan(angle),
                     across = (horizontal_ ? dy : dx) / RawDouble_cos(angle);
        return horizontal_ ? CanvasPoint{toX_ + along, toY_ + across}
                           : CanvasPoint{toX_ + across, toY_ + along};
    }

  private:
    int32_t x_, y_, toX_, toY_;
    double f_;
    bool horizontal_;
    double step_;  // radians for each pixel
};

}  // namespace

Status construct_QP4Flow(QP4Flow* flow, Env* env) {
    *flow = {};
    flow->env = env;
    return kOk;
}

void destruct_QP4Flow(QP4Flow* flow) {
    Heap2* heap = &flow->env->heap;
    Heap2_free(heap, flow->grid);
    Heap2_free(heap, flow->colPos);
    Heap2_free(heap, flow->rowPos);
    // Clears the freed pointers but keeps env, which QP4Flow_init still needs right after this
    // call.
    construct_QP4Flow(flow, flow->env);
}

Status QP4Flow_init(QP4Flow* flow, int32_t cols, int32_t rows) {
    if (cols < 2 || rows < 2) return kInvalidArgument;
    // The old grid goes before the new one is allocated, so running out of memory leaves an empty
    // flow, while a bad size leaves the old one intact.
    destruct_QP4Flow(flow);
    Heap2* heap = &flow->env->heap;
    const int64_t count = 2 * int64_t{cols} * rows;
    HeapBlock<float> grid(heap, count);
    HeapBlock<int32_t> colPos(heap, int64_t{cols} + 1), rowPos(heap, int64_t{rows} + 1);
    if (!grid || !colPos || !rowPos) return kOutOfMemory;
    std::fill_n(grid.get(), count, 0.0f);
    *flow = {grid.release(), cols, rows, colPos.release(), rowPos.release(), flow->env};
    return kOk;
}

Status QP4Flow_getMotion(const QP4Flow* flow, double* dx, double* dy, double u, double v) {
    const double x = (flow->cols - 1) * u, y = (flow->rows - 1) * v;
    const double left = RawDouble_floor(x), top = RawDouble_floor(y);
    const double fx = x - left, fy = y - top;
    const auto node = [&](double column, double row) {
        // Clamping repeats the border nodes: with 31 columns, u = 0.55 lies halfway between
        // columns 16 and 17, but u = 1.1 finds column 30 on both sides.
        return flow->grid + 2 * (int64_t{std::clamp(toInt32(row), 0, flow->rows - 1)} * flow->cols +
                                 std::clamp(toInt32(column), 0, flow->cols - 1));
    };
    const float *a = node(left, top), *b = node(left + 1, top);
    const float *c = node(left, top + 1), *d = node(left + 1, top + 1);
    const auto mix = [&](int32_t i) {
        return (1.0 - fy) * ((1.0 - fx) * a[i] + fx * b[i]) + fy * ((1.0 - fx) * c[i] + fx * d[i]);
    };
    *dx = mix(0);
    *dy = mix(1);
    return kOk;
}

Status QP4Flow_setMvec(QP4Flow* flow, const Image* a, const Image* b, const Mvec8Real* homography) {
    placeNodes(flow, a->width, a->height, 2);
    return setNodes(flow, b->width, b->height, [&](int32_t x, int32_t y) {
        CanvasPoint to;
        Mvec8Real_trans2DReal(homography, &to.x, &to.y, x, y);
        return to;
    });
}

Status QP4Flow_setCylindricalProj(QP4Flow* flow, const Image* a, const int32_t* sizeB, double f,
                                  int32_t horizontal) {
    placeNodes(flow, a->width, a->height, 2);
    return setNodes(flow, sizeB[0], sizeB[1],
                    Cylinder(a->width, a->height, sizeB[0], sizeB[1], f, horizontal != 0));
}

Status QP4Flow_setRotMvec(QP4Flow* flow, const Image* a, const int32_t* sizeB, double f,
                          const Mvec8Real* rotation) {
    placeNodes(flow, a->width, a->height, 1);
    // The rightmost factor acts first: the centre of `a` moves to the origin, the turn happens
    // there, and the result moves to the centre of the target.
    const Mvec8Real motion = translation(sizeB[0] / 2, sizeB[1] / 2) * rotationInPixels(*rotation, f) *
                             translation(-(a->width / 2), -(a->height / 2));
    return setNodes(flow, sizeB[0], sizeB[1], [&](int32_t x, int32_t y) {
        CanvasPoint to;
        Mvec8Real_trans2DReal(&motion, &to.x, &to.y, x, y);
        return to;
    });
}

Status QP4Flow_draw(QP4Flow* flow, Image* dst, const Image* src) {
    // Positions are laid out anew for dst, whatever image the grid was set for; the displacements
    // stay.
    placeNodes(flow, dst->width, dst->height, 2);
    for (int32_t row = 0; row < flow->rows - 1; ++row) {
        for (int32_t column = 0; column < flow->cols - 1; ++column) {
            const int32_t cell[] = {flow->colPos[column], flow->rowPos[row], flow->colPos[column + 1],
                                    flow->rowPos[row + 1]};
            const Status status = warpCell<ClearOutside>(dst, src, cell, [&](int32_t x, int32_t y) {
                // Picks one of the cell's four nodes by comparing with its right and bottom edges,
                // so x and y have to be corners of the cell.
                const int64_t i =
                    (row + (y == cell[kBottom])) * int64_t{flow->cols} + column + (x == cell[kRight]);
                const float* node = flow->grid + 2 * i;
                return CanvasPoint{x + src->width * static_cast<double>(node[0]) + 0.5,
                                   y + src->height * static_cast<double>(node[1]) + 0.5};
            });
            if (status != kOk) return status;
        }
    }
    return kOk;
}

Status warpToCylinder(Pel* pel, Image* dst, const Image* src, double f, bool horizontal) {
    const int32_t all[] = {0, 0, dst->width, dst->height};
    // The mapping runs from dst, the cylinder, back to src, so each place asked for in dst yields
    // its source.
    const Cylinder cylinder(dst->width, dst->height, src->width, src->height, f, horizontal);
    return warpCells<ClearOutside>(pel, dst, src, all, {64, 64}, cylinder);
}

int32_t is_cull(const double* m) {
    // With m[8] positive the sign is that of the upper left 2 x 2 determinant: a flip of x,
    // diag(-1, 1, 1), gives -1 and returns 1. Zero does not count as mirrored.
    return (m[0] * m[4] - m[3] * m[1]) * m[8] < 0.0;
}

}  // namespace KAV_ENGINE
