// Joining the ends of a panorama that goes all the way round.
#pragma once

#include "core/status.h"

namespace KAV_ENGINE {

struct Heap2;
struct Image;
struct ParallelExecutor;
struct Pel;

// The two strips of the canvas show the same scene a full turn apart; both are aligned to multiples of 8 in
// place. `closure` receives how well they match, `outRect` the part of the canvas that is the loop. An
// `outWidth` above 0 scales the loop to that width.
Status QPanorama4Util_makePanorama360_V2(Heap2* heap, ParallelExecutor* executor, Pel* pel, Image* canvas,
                                         int32_t* stripA, int32_t* stripB, int32_t searchPercent,
                                         int32_t outWidth, int32_t* closure, int32_t* outRect)
    KAV_SYMBOL(QPanorama4Util_makePanorama360_V2);

}  // namespace KAV_ENGINE
