// Square means of 8-bit samples: the rounded mean down each column of the rounded means along each row. Edges
// are repeated.
//
// The images hold one byte for each pixel in plane 0, or a pair (kUint88) of which each is taken by itself.
// `radius` is at most 63: the window sums have 15 bits.
#pragma once

#include "image/image.h"

namespace KAV_ENGINE {

struct Pel;

// `dst` has the size of `src` and may be the same image.
Status boxMean(Pel* pel, Heap2* heap, Image* dst, const Image* src, int32_t radius);

// The two passes, for callers with buffers of their own. `dst` is another image than `src`; `sums` has room
// for one value for each byte of a row.
Status boxMeanOfRows(Pel* pel, Image* dst, const Image* src, int32_t radius);
Status boxMeanOfColumns(Pel* pel, Image* dst, const Image* src, uint16_t* sums, int32_t radius);

}  // namespace KAV_ENGINE
