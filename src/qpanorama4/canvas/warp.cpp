#include "qpanorama4/canvas/warp.h"

#include "image_proc/image_warp.h"
#include "motion/motion_matrix.h"

namespace KAV_ENGINE {

Status QPanorama4ImageFunc_render(Pel* pel, Heap2*, Image* dst, const Image* src, const Mvec8Real* m) {
    constexpr WarpRules kRules{.chunk = 64,
                               .leastStep = 0,
                               .lumaStepLimit = 7 * 32768 / 4,
                               .chromaStepLimit = 2 * 32768,
                               .groupMargin = 16};
    return warpImage<kRules>(pel, dst, src, m->m);
}

}  // namespace KAV_ENGINE
