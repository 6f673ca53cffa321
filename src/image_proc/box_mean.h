// Square means of 8-bit samples: the rounded mean down each column of the rounded means along each row. Edges
// are repeated.
#pragma once

#include "image/image.h"

namespace KAV_ENGINE {

struct Pel;

// The images hold one byte for each pixel in plane 0, or a pair (kUint88) of which each is taken by itself.
// `dst` has the size of `src` and may be the same image; one more such image comes from the heap for the
// length of the call. boxMean multiplies by a truncated Q15 reciprocal, so that a large window can darken a
// flat area by one in each pass; exactBoxMean divides.
Status boxMean(Pel* pel, Heap2* heap, Image* dst, const Image* src, int32_t radius);
Status exactBoxMean(Pel* pel, Heap2* heap, Image* dst, const Image* src, int32_t radius);

// Up to here the sums of bytes have 15 bits, and twice as many go side by side.
constexpr int32_t kLargestShortRadius = 63;

// The two passes of boxMean, for callers with buffers of their own and pixels of 1 or 2 `channels`, whatever
// their format. `dst` is another image than `src`. `lastSums`, where given, receives the column sums of the
// last row: 16 bits each up to kLargestShortRadius, else 32.
Status boxMeanOfRows(Pel* pel, Image* dst, const Image* src, int32_t channels, int32_t radius);
Status boxMeanOfColumns(Pel* pel, Image* dst, const Image* src, int32_t channels, int32_t radius,
                        uint8_t* lastSums);

}  // namespace KAV_ENGINE
