// Shrinking images, warping them, and blending them into others. All take `UINT8` and 4:2:0 semi-planar
// images. Unless said otherwise, the last row of an odd height is left as it is.
#pragma once

#include "core/status.h"

namespace KAV_ENGINE {

struct Heap2;
struct Image;
struct Mvec8Real;
struct ParallelExecutor;
struct Pel;

// `dst` is 2 or 4 times smaller. A `UINT8` destination takes the luma only.
Status ImageStab4ImageFunc_shrink2(ParallelExecutor* executor, Image* dst, const Image* src)
    KAV_SYMBOL(ImageStab4ImageFunc_shrink2);
Status ImageStab4ImageFunc_shrink4(ParallelExecutor* executor, Image* dst, const Image* src)
    KAV_SYMBOL(ImageStab4ImageFunc_shrink4);
Status ImageStab4ImageFunc_shrink2_PEL(Pel* pel, Image* dst, const Image* src)
    KAV_SYMBOL(ImageStab4ImageFunc_shrink2_PEL);
// Reduces `src` to the size of `dst`: in steps of 4 and 2 as far as they go, then by resizing, which takes
// other formats as well. Writes all rows. Images between the steps come from the heap of `dst`.
Status ImageStab4ImageFunc_shrinkImage(ParallelExecutor* executor, Pel* pel, Image* dst, const Image* src)
    KAV_SYMBOL(ImageStab4ImageFunc_shrinkImage);

// Warp the whole image. `m` maps destination to source pixels; what lies outside the source becomes luma 0
// and chroma 128. The heap and the unnamed arguments are not used. The first writes all rows.
Status ImageStab4ImageFunc_accumWithLuminanceCorrection(ParallelExecutor* executor, Heap2* heap, Image* dst,
                                                        const Image* src, int32_t, int32_t,
                                                        const Mvec8Real* m)
    KAV_SYMBOL(ImageStab4ImageFunc_accumWithLuminanceCorrection);
Status ImageStab4ImageFunc_render(Pel* pel, Heap2* heap, Image* dst, const Image* src, const Mvec8Real* m)
    KAV_SYMBOL(ImageStab4ImageFunc_render);

// The next three blend into what `dst` holds. A map of any size says how much of that stays: 128 all, 0
// nothing.

// Warp `src` into `dst`, which stays as it is outside the source. The second rounds a little finer.
Status ImageStab4ImageFunc_renderAccum(Pel* pel, Heap2* heap, Image* dst, const Image* src,
                                       const Mvec8Real* m, const Image* map)
    KAV_SYMBOL(ImageStab4ImageFunc_renderAccum);
Status ImageStab4ImageFunc_renderAccum2(Pel* pel, Heap2* heap, Image* dst, const Image* src,
                                        const Mvec8Real* m, const Image* map)
    KAV_SYMBOL(ImageStab4ImageFunc_renderAccum2);

// Blends two images of one size. With an offset map, its samples less 128 are added to the luma of `src`.
Status ImageStab4ImageFunc_updateImage(ParallelExecutor* executor, Heap2* heap, Image* dst, const Image* src,
                                       const Image* weightMap, const Image* offsetMap)
    KAV_SYMBOL(ImageStab4ImageFunc_updateImage);

}  // namespace KAV_ENGINE
