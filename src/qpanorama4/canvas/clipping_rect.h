// The part of a finished canvas without gaps.
#pragma once

#include "core/status.h"

namespace KAV_ENGINE {

struct Heap2;
struct Image;

// The largest rectangle of covered blocks of 16 x 16 pixels: left, top, right, bottom. `right` is the first
// column of the last block, `bottom` the row below the last. A canvas smaller than a block gives zeros.
Status QPanorama4Util_getClippingRect(Heap2* heap, int32_t* rect, const Image* canvas)
    KAV_SYMBOL(QPanorama4Util_getClippingRect);

// Raises luma 0 to 1 where a column has picture above and below it. Such pixels are black, as sharpening and
// JPEG leave them in dark parts: gaps lie above and below a picture that runs along the rows.
void coverBlackPixels(Image* canvas);

// Drops rows from the top and the bottom of a rectangle of even height while they have a gap; where every row
// has one it stays. Luma 0 further in is no gap: sharpening leaves it in dark parts. For loops, which take
// all their columns, also those beside the largest rectangle.
void keepCoveredRows(int32_t* rect, const Image* canvas);

}  // namespace KAV_ENGINE
