// Joining the ends of a panorama that goes all the way round.
#pragma once

#include "core/status.h"

namespace KAV_ENGINE {

struct Heap2;
struct Image;
struct ParallelExecutor;
struct Pel;

// The strips {left, top, right, bottom} of a 4:2:0 semi-planar canvas show the same scene a full turn apart.
// Their edges are moved to multiples of 8; they must be of one size then, with a gap between them. The canvas
// keeps the loop alone, from one strip to the other; `loop` receives where it is, and `reliability`
// (0 to 32640) how well the strips match. A failure leaves the canvas as it was; it is kFailure when the
// strips do not show the same scene.
//
// `searchPercent` is how far the second strip may be off, in percent of half its width; 0 leaves that search
// out. An `outWidth` above 0 scales the loop to that width, into the canvas's left end, and keeps the rest.
Status QPanorama4Util_makePanorama360_V2(Heap2* heap, ParallelExecutor* executor, Pel* pel, Image* canvas,
                                         int32_t* stripA, int32_t* stripB, int32_t searchPercent,
                                         int32_t outWidth, int32_t* reliability, int32_t* loop)
    KAV_SYMBOL(QPanorama4Util_makePanorama360_V2);

// A simpler way, which moves the strips as a whole but does not bend them. `outWidth` is not used.
Status QPanorama4Util_makePanorama360(Heap2* heap, ParallelExecutor* executor, Pel* pel, Image* canvas,
                                      int32_t* stripA, int32_t* stripB, int32_t searchPercent,
                                      int32_t outWidth, int32_t* reliability, int32_t* loop)
    KAV_SYMBOL(QPanorama4Util_makePanorama360);

}  // namespace KAV_ENGINE
