// Finds the corners of an image that are worth tracking: at most one for each cell of a grid, the strongest
// first.
#pragma once

#include <cstdint>

#include "core/engine.h"
#include "core/status.h"

namespace KAV_ENGINE {

struct Heap2;
struct Image;
struct ParallelExecutor;

struct FeatPnt {
    int32_t x0, y0, x1, y1;  // the grid cell that the point stands for; right and bottom exclusive
    int32_t x, y;
    int32_t reserved[2];
    int32_t strength;  // 0..255
    int32_t reserved2[2];
};

struct FeatPntList {
    FeatPnt* points;
    int32_t count;
    int32_t capacity;
    Heap2* heap;
};

Status construct_FeatPntList(FeatPntList* list, int32_t capacity, Heap2* heap)
    KAV_SYMBOL(construct_FeatPntList);
Status destruct_FeatPntList(FeatPntList* list) KAV_SYMBOL(destruct_FeatPntList);

// Empties the list.
Status FeatPntList_init(FeatPntList* list) KAV_SYMBOL(FeatPntList_init);

// Return the new number of points, or a failure.
int32_t FeatPntList_add(FeatPntList* list, const FeatPnt* point) KAV_SYMBOL(FeatPntList_add);

// Adds the strongest sample of one cell of a feature image. `scale` (Q15) scales the strength; `subdivide`
// refuses weak points.
int32_t FeatPntList_addFeatPnt(FeatPntList* list, const int32_t cell[4], const Image* feat, int32_t step,
                               int32_t subdivide, int32_t scale) KAV_SYMBOL(FeatPntList_addFeatPnt);

// Sorts the points by strength and keeps the first maxCount.
Status FeatPntList_strip(FeatPntList* list, int32_t maxCount) KAV_SYMBOL(FeatPntList_strip);

// Replaces a point by those of the four quadrants of its cell.
Status FeatPntList_div(FeatPntList* list, int32_t index, const Image* feat, int32_t step, int32_t scale)
    KAV_SYMBOL(FeatPntList_div);

// Fills feat (INT32) with the corner response of every step-th pixel of an 8-bit image. featType is 4.
Status calcFeatImage(Image* feat, const Image* level, int32_t step, int32_t window, int32_t featType)
    KAV_SYMBOL(calcFeatImage);

// Fills the list with at most maxPoints points of an 8-bit image.
Status SoftGyroFeatPntList_calc(FeatPntList* list, const Image* level, int32_t maxPoints, int32_t window,
                                int32_t subdivide, int32_t scale, int32_t featType,
                                ParallelExecutor* executor) KAV_SYMBOL(SoftGyroFeatPntList_calc);
Status calcFeatPntList(FeatPntList* list, const Image* level, int32_t maxPoints, int32_t window,
                       int32_t subdivide, int32_t scale, int32_t featType) KAV_SYMBOL(calcFeatPntList);

}  // namespace KAV_ENGINE
