// Warping a whole image by a homography.
#pragma once

#include "core/status.h"

namespace KAV_ENGINE {

struct Heap2;
struct Image;
struct Mvec8Real;
struct Pel;

// `m` maps destination pixels to source pixels. Takes `UINT8` and 4:2:0 semi-planar images; what lies outside
// the source becomes luma 0 and chroma 128. `heap` is not used.
Status QPanorama4ImageFunc_render(Pel* pel, Heap2* heap, Image* dst, const Image* src, const Mvec8Real* m)
    KAV_SYMBOL(QPanorama4ImageFunc_render);

}  // namespace KAV_ENGINE
