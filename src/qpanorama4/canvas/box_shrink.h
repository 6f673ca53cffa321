// Reducing images by box averages. Takes `UINT8` and 4:2:0 semi-planar images.
#pragma once

#include "core/status.h"

namespace KAV_ENGINE {

struct Image;
struct ParallelExecutor;
struct Pel;

// Reduces `src` to the size of `dst`: by exact boxes of 8, 4 and 2 as far as they go, then by resizing.
Status QPanorama4ImageFunc_shrinkImage(ParallelExecutor* executor, Pel* pel, Image* dst, const Image* src)
    KAV_SYMBOL(QPanorama4ImageFunc_shrinkImage);

// `dst` is exactly 2 or 4 times smaller. A `UINT8` destination takes the luma only.
Status QPanorama4ImageFunc_shrink2_PEL(Pel* pel, Image* dst, const Image* src)
    KAV_SYMBOL(QPanorama4ImageFunc_shrink2_PEL);
Status QPanorama4ImageFunc_shrink4_PEL(Pel* pel, Image* dst, const Image* src)
    KAV_SYMBOL(QPanorama4ImageFunc_shrink4_PEL);
// Other formats than the three are left alone, with status 0.
Status QPanorama4ImageFunc_shrink2(ParallelExecutor* executor, Image* dst, const Image* src)
    KAV_SYMBOL(QPanorama4ImageFunc_shrink2);
Status QPanorama4ImageFunc_shrink4(ParallelExecutor* executor, Image* dst, const Image* src)
    KAV_SYMBOL(QPanorama4ImageFunc_shrink4);

}  // namespace KAV_ENGINE
