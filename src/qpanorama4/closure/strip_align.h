// How two strips of a canvas that show the same scene lie to each other.
#pragma once

#include "core/heap.h"
#include "motion/motion_matrix.h"
#include "qpanorama4/camera/align_kernels.h"
#include "qpanorama4/camera/angles.h"
#include "qpanorama4/canvas/quads.h"

namespace KAV_ENGINE {

constexpr char kClosureFile[] = "qpanorama4/kav_zlv3_qpanorama4_util";  // as timing lines name it

// `motion` receives the shift and turn that map positions of strip `a` to those of strip `b`, each counted
// from the strip's top left corner; the strips have a gap between them. With a `searchPercent` above 0, the
// scene of `a` is searched for on both sides of `b` first, as far as this part of half its width and `a`
// itself allow. `reliability`: 0 to 32640; not written when the strips cannot be compared.
Status matchStrips(const AlignWorkers& workers, Mvec8Real* motion, const Image* canvas, const int32_t* a,
                   const int32_t* b, int32_t searchPercent, int32_t* reliability);

// Whether two pictures of one size that were brought into line look alike. What changes along their rows
// tells it: the sky is above the ground everywhere.
bool showSameScene(const Image* a, const Image* b);

// Where the pixels of a strip are found elsewhere on the canvas, at the corners of square cells.
class StripMesh {
  public:
    static constexpr int32_t kCell = 64;

    StripMesh(Heap2* heap, int32_t width, int32_t height)
        : columns_(nodeAt(width) + 1), rows_(nodeAt(height) + 1), nodes_(heap, int64_t{columns_} * rows_) {}

    // Follows `motion`, which leads from the strip to the canvas, and what the pictures show beyond it: in
    // full in the middle of the strip and hardly at its sides.
    Status fit(const AlignWorkers& workers, const Image* canvas, const Image* strip, const Mvec8Real& motion);

    // For a corner of a cell.
    const CanvasPoint& at(int32_t x, int32_t y) const {
        return nodes_[int64_t{nodeAt(y)} * columns_ + nodeAt(x)];
    }

  private:
    // The last cells end with the strip.
    static constexpr int32_t nodeAt(int32_t x) { return (x + kCell - 1) / kCell; }

    int32_t columns_, rows_;
    HeapBlock<CanvasPoint> nodes_;
};

}  // namespace KAV_ENGINE
