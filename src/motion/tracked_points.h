// The feature points of one pyramid level: where each lies in the base image, its tracker, and where it was
// found in the present image.
#pragma once

#include <cstdint>

#include "core/engine.h"
#include "core/status.h"
#include "motion/block_tracker.h"

namespace KAV_ENGINE {

struct FeatPntList;
struct Heap2;
struct Image;
struct Mvec8Real;
struct ParallelExecutor;

// Maps a point of a w x h image through a lens model; radiusScale is 1 / half the image diagonal. Called from
// several threads at once.
using SoftGyroLensMap = Status (*)(void* context, double* xOut, double* yOut, double x, double y, double w,
                                   double h, double radiusScale);

struct SoftGyroResidual {
    int32_t sum;  // of squares, in 1/32 pixel^2
    int32_t count;
};

struct SoftGyroFPList {
    int32_t count;
    int32_t trackerType;
    int32_t* baseX;  // whole pixels of the base image
    int32_t* baseY;
    int32_t* curX;  // Q15 pixels of the present image, or kPointLost or kPointOutside
    int32_t* curY;
    int32_t* strength;  // the detector's; after tracking, the tracker's reliability where it measures one
    int32_t* inlier;    // whether the last fit kept the point
    int32_t updateCount;
    SoftGyroResidual* residualStats;
    SoftGyroBlockFuncTbl tracker;
    SoftGyroBlockHybrid* records;
    Heap2* heap;
    void* lensContext;  // null: no lens model
    SoftGyroLensMap lensForward;
    SoftGyroLensMap lensBackward;
};

Status construct_SoftGyroFPList(SoftGyroFPList* list, Heap2* heap) KAV_SYMBOL(construct_SoftGyroFPList);
Status destruct_SoftGyroFPList(SoftGyroFPList* list) KAV_SYMBOL(destruct_SoftGyroFPList);
Status SoftGyroFPList_clear(SoftGyroFPList* list) KAV_SYMBOL(SoftGyroFPList_clear);

// Takes over the points of a detector that can be tracked from `image`.
Status SoftGyroFPList_set(SoftGyroFPList* list, const FeatPntList* points, const Image* image,
                          int32_t trackerType) KAV_SYMBOL(SoftGyroFPList_set);

// Tracks every point into `image`, starting where `model` predicts it.
Status SoftGyroFPList_updatePos(SoftGyroFPList* list, const Image* image, const Mvec8Real* model,
                                const int32_t params[2], ParallelExecutor* executor)
    KAV_SYMBOL(SoftGyroFPList_updatePos);

// The same on patches whose brightness is mapped through `table`. mean and deviation are not used.
Status SoftGyroFPList_updatePos2(SoftGyroFPList* list, const Image* image, const Mvec8Real* model,
                                 const int32_t params[2], int32_t mean, int32_t deviation,
                                 const int32_t table[256]) KAV_SYMBOL(SoftGyroFPList_updatePos2);

// Adds each tracked point's squared distance from where `model` puts it to its statistics.
Status SoftGyroFPList_updateSt(SoftGyroFPList* list, const Mvec8Real* model)
    KAV_SYMBOL(SoftGyroFPList_updateSt);

// Copies the points between lists of one tracker type.
Status SoftGyroFPList_copy(SoftGyroFPList* dst, const SoftGyroFPList* src) KAV_SYMBOL(SoftGyroFPList_copy);

// Packed trackers, each with its point's position and strength. The caller of loadPacked vouches for `in`.
Status SoftGyroFPList_getDumpSize(const SoftGyroFPList* list, int32_t* size)
    KAV_SYMBOL(SoftGyroFPList_getDumpSize);
Status SoftGyroFPList_dumpPacked(SoftGyroFPList* list, uint8_t* out) KAV_SYMBOL(SoftGyroFPList_dumpPacked);
Status SoftGyroFPList_loadPacked(SoftGyroFPList* list, int32_t n, const uint8_t* in, int32_t trackerType)
    KAV_SYMBOL(SoftGyroFPList_loadPacked);

}  // namespace KAV_ENGINE
