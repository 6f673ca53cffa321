/*
 * Follows a set of feature points from a base image into later ones. The points sit in parallel
 * arrays, filled from a detector or from packed data, and each has a tracker record that is
 * handled through one function table for the whole list. An update predicts where a motion model
 * moves each base position, lets the tracker refine that place and stores the result as the
 * current position. The residual statistics then compare those current positions with a model, so
 * they need an update first. Refilling a list clears it before new arrays are allocated.
 */
#include "motion/tracked_points.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "concurrent/bands.h"
#include "core/heap.h"
#include "core/numbers.h"
#include "image/image.h"
#include "math/raw_double.h"
#include "motion/feature_points.h"
#include "motion/motion_matrix.h"
#include "motion/window.h"

namespace KAV_ENGINE {
namespace {

// Base positions are multiplied by this in 32 bits, so they must stay below 65536. Shifting right
// by 15 gives back the whole pixel, rounded down.
constexpr int32_t kPixel = 32768;                    // in Q15
// One pixel more than the block on each side: 4 from the centre, a window of 9 x 9.
constexpr int32_t kGradientReach = kBlockReach + 1;  // of a block with its gradients

// Room for `count` points, or an empty list.
Status allocatePoints(SoftGyroFPList* list, int32_t count) {
    Heap2* heap = list->heap;
    // The chain stops at the first allocation that fails, and the clear below gives back the
    // arrays obtained before it. The count is not set here: callers raise it once the entries are
    // filled.
    const bool enough =
        allocateArray(&list->baseX, heap, count) && allocateArray(&list->baseY, heap, count) &&
        allocateArray(&list->curX, heap, count) && allocateArray(&list->curY, heap, count) &&
        allocateArray(&list->strength, heap, count) && allocateArray(&list->inlier, heap, count) &&
        allocateArray(&list->residualStats, heap, count) && allocateArray(&list->records, heap, count);
    if (enough) return kOk;
    SoftGyroFPList_clear(list);
    return kOutOfMemory;
}

// The state of a point that has not been tracked yet: no position, no verdict of a fit, and no
// residuals.
void resetPoint(SoftGyroFPList* list, int32_t i) {
    list->curX[i] = list->curY[i] = kPointLost;
    list->inlier[i] = 0;
    list->residualStats[i] = {};
}

// Where the model puts a point, in Q15.
Status predict(const SoftGyroFPList* list, int32_t i, const Image* image, const Mvec8Real* model, int32_t* x,
               int32_t* y) {
    // Without a lens model the point goes through the model directly in Q15. With one, it goes
    // through the forward lens map, the model and the backward lens map, in floating point.
    if (!list->lensContext) {
        return Mvec8Real_trans2DF32(model, x, y, list->baseX[i] * kPixel, list->baseY[i] * kPixel);
    }
    const double w = image->width, h = image->height;
    // For 640 x 480 the diagonal is 800, so the scale is 1 / 400 = 0.0025.
    const double radiusScale = 1.0 / (RawDouble_hypot(w, h) * 0.5);
    double px, py;
    list->lensForward(list->lensContext, &px, &py, list->baseX[i], list->baseY[i], w, h, radiusScale);
    const Status status = Mvec8Real_trans2DReal(model, &px, &py, px, py);
    list->lensBackward(list->lensContext, &px, &py, px, py, w, h, radiusScale);
    *x = toInt32(px * kPixel);
    *y = toInt32(py * kPixel);
    return status;
}

// align(i, &x, &y) follows point i from its predicted position.
template <class Align>
Status trackPoints(SoftGyroFPList* list, Band points, const Image* image, const Mvec8Real* model,
                   Align align) {
    // Statuses are merged, so a failure at one point does not keep the others from being tracked.
    // Each pass writes only entries of its own index, which lets bands of one list run side by
    // side.
    Status status = kOk;
    for (int32_t i = points.begin; i < points.end; ++i) {
        int32_t x, y;
        status |= predict(list, i, image, model, &x, &y);
        // The prediction may land anywhere, so its whole block must lie in the image before the
        // tracker reads pixels there. The inlier flag is reset below in either case, since it
        // belonged to the previous position.
        if (holdsWindow(image, x >> 15, y >> 15, kBlockReach)) {
            status |= align(i, &x, &y);
        } else {
            x = y = kPointOutside;
        }
        list->curX[i] = x;
        list->curY[i] = y;
        list->inlier[i] = 0;
    }
    return status;
}

// The hybrid trackers take a radius from both parameters, the others only from the first. The
// larger one decides how many pixels a patch must hold.
int32_t largestRadius(int32_t trackerType, const int32_t params[2]) {
    const bool hybrid = trackerType == kTrackHybrid || trackerType == kTrackHybridReliability;
    return hybrid ? std::max(params[0], params[1]) : params[0];
}

// Copies the square at (left, top) through the table.
void copyPatch(Image* patch, const Image* image, int32_t left, int32_t top, const int32_t table[256]) {
    // Nothing is checked here: the caller makes sure that the square lies in the image. Table
    // entries should be 0 to 255, as the cast keeps only their low eight bits.
    for (int32_t v = 0; v < patch->height; ++v) {
        const uint8_t* from = rowOf(image, top + v) + left;
        uint8_t* to = rowOf(patch, v);
        for (int32_t u = 0; u < patch->width; ++u) to[u] = static_cast<uint8_t>(table[from[u]]);
    }
}

}  // namespace

// Zeroing leaves the list empty and without a lens model. A function table is chosen at once, so
// the tracker can be called before a type is set.
Status construct_SoftGyroFPList(SoftGyroFPList* list, Heap2* heap) {
    if (!list) return kInvalidArgument;
    *list = {};
    list->heap = heap;
    return SoftGyroBlock_getFuncTbl(&list->tracker, kTrackHybrid);
}

Status destruct_SoftGyroFPList(SoftGyroFPList* list) {
    return SoftGyroFPList_clear(list);
}

// Drops the points but keeps the heap, the function table, the lens model and the update count, so
// the list can be filled again.
Status SoftGyroFPList_clear(SoftGyroFPList* list) {
    if (!list) return kInvalidArgument;
    list->count = 0;
    for (int32_t** array :
         {&list->baseX, &list->baseY, &list->curX, &list->curY, &list->strength, &list->inlier}) {
        releaseArray(array, list->heap);
    }
    releaseArray(&list->residualStats, list->heap);
    releaseArray(&list->records, list->heap);
    return kOk;
}

Status SoftGyroFPList_set(SoftGyroFPList* list, const FeatPntList* points, const Image* image,
                          int32_t trackerType) {
    if (!list || !points || !image) return kInvalidArgument;
    SoftGyroFPList_clear(list);
    Status status = SoftGyroBlock_getFuncTbl(&list->tracker, trackerType);
    if (status != kOk || points->count < 1) return status;
    status = allocatePoints(list, points->count);
    if (status != kOk) return status;
    list->trackerType = trackerType;

    for (int32_t i = 0; i < points->count; ++i) {
        const FeatPnt& point = points->points[i];
        // The slot advances only when a point is accepted, so the list has no gaps. If the second
        // of three points is refused, the first and third end up in slots 0 and 1.
        const int32_t next = list->count;
        if (!holdsWindow(image, point.x, point.y, kGradientReach) ||
            list->tracker.init(&list->records[next], image, point.x, point.y, point.strength) != kOk) {
            continue;
        }
        list->baseX[next] = point.x;
        list->baseY[next] = point.y;
        list->strength[next] = point.strength;
        resetPoint(list, next);
        ++list->count;
    }
    return kOk;
}

Status SoftGyroFPList_updatePos(SoftGyroFPList* list, const Image* image, const Mvec8Real* model,
                                const int32_t params[2], ParallelExecutor* executor) {
    if (!list || !image || !model) return kInvalidArgument;
    // Lens maps add work to each point, so a list is split from 33 points on with a lens model and
    // from 65 without.
    const int32_t worthForking = list->lensContext ? 32 : 64;
    const Bands points = {list->count, executor && list->count > worthForking ? kMaxBands : 1};
    return forBands(executor, points, [=](Band band) {
        return trackPoints(list, band, image, model, [=](int32_t i, int32_t* x, int32_t* y) {
            return list->tracker.alignment(&list->records[i], image, x, y, params, &list->strength[i]);
        });
    });
}

Status SoftGyroFPList_updatePos2(SoftGyroFPList* list, const Image* image, const Mvec8Real* model,
                                 const int32_t params[2], int32_t, int32_t, const int32_t table[256]) {
    if (!list || !image || !model) return kInvalidArgument;
    // The patch holds the search radius plus the block around it. A radius of 8 gives a reach of
    // 11 and a patch of 23 x 23. All points share this one patch, so they are tracked in a single
    // band.
    const int32_t reach = largestRadius(list->trackerType, params) + kBlockReach;
    ScopedImage patch(list->heap);
    if (const Status status = patch.init(kUint8, 2 * reach + 1, 2 * reach + 1); status != kOk) return status;

    const auto align = [&](int32_t i, int32_t* x, int32_t* y) {
        // trackPoints has only checked the block itself. The whole patch has to fit as well,
        // because copyPatch reads all of it.
        if (!holdsWindow(image, *x >> 15, *y >> 15, reach)) {
            *x = *y = kPointOutside;
            return kOk;
        }
        // The tracker sees only the patch, so the position is moved into its coordinates and keeps
        // its fraction. With a reach of 11, a point at column 100 gives left = 89 and starts at
        // column 11, the middle of the patch.
        const int32_t left = (*x >> 15) - reach, top = (*y >> 15) - reach;
        copyPatch(patch, image, left, top, table);
        *x -= left * kPixel;
        *y -= top * kPixel;
        const Status status =
            list->tracker.alignment(&list->records[i], patch, x, y, params, &list->strength[i]);
        // kPointLost is a marker and not a position; shifting it back would turn it into an
        // ordinary number.
        if (*x != kPointLost) {
            *x += left * kPixel;
            *y += top * kPixel;
        }
        return status;
    };
    return trackPoints(list, {0, list->count, 0}, image, model, align);
}

Status SoftGyroFPList_updateSt(SoftGyroFPList* list, const Mvec8Real* model) {
    if (!list || !model) return kInvalidArgument;
    Status status = kOk;
    ++list->updateCount;
    for (int32_t i = 0; i < list->count; ++i) {
        // Negative values are no positions to measure. Such a point keeps its sum and count, while
        // updateCount has risen for the whole list.
        if (list->curX[i] < 0) continue;
        int32_t x, y;
        status |= Mvec8Real_trans2DF32(model, &x, &y, list->baseX[i] * kPixel, list->baseY[i] * kPixel);
        // Q15 becomes 1/32 pixel, and the squares 1/1024 pixel^2, which the shift by 5 turns into
        // 1/32 pixel^2. An error of 3 and 4 pixels gives 96 and 128, a sum of 25600, and 800 after
        // the shift, which is 25 pixel^2.
        const int64_t dx = (int64_t{list->curX[i]} - x) >> 10, dy = (int64_t{list->curY[i]} - y) >> 10;
        SoftGyroResidual& residual = list->residualStats[i];
        const int64_t sum = residual.sum + ((dx * dx + dy * dy) >> 5);
        // The sum stops at the largest 32-bit value instead of wrapping to a negative one.
        residual.sum = static_cast<int32_t>(std::min<int64_t>(sum, INT32_MAX));
        ++residual.count;
    }
    return status;
}

Status SoftGyroFPList_copy(SoftGyroFPList* dst, const SoftGyroFPList* src) {
    if (!dst || !src) return kInvalidArgument;
    // Clearing the destination would otherwise destroy the source.
    if (dst == src) return kOk;
    SoftGyroFPList_clear(dst);
    const auto count = static_cast<size_t>(src->count);
    if (count == 0) return kOk;
    if (const Status status = allocatePoints(dst, src->count); status != kOk) return status;
    dst->count = src->count;
    // Only the points are copied. The destination keeps its own function table and tracker type,
    // which must therefore suit the records it receives.
    const std::pair<int32_t*, const int32_t*> arrays[] = {
        {dst->baseX, src->baseX}, {dst->baseY, src->baseY},       {dst->curX, src->curX},
        {dst->curY, src->curY},   {dst->strength, src->strength}, {dst->inlier, src->inlier}};
    for (const auto& [to, from] : arrays) memcpy(to, from, count * sizeof *to);
    memcpy(dst->residualStats, src->residualStats, count * sizeof *dst->residualStats);
    memcpy(dst->records, src->records, count * sizeof *dst->records);
    return kOk;
}

Status SoftGyroFPList_getDumpSize(const SoftGyroFPList* list, int32_t* size) {
    if (!list || !size) return kInvalidArgument;
    *size = list->count * list->tracker.getPackedSize(list->records);
    return kOk;
}

// `out` needs room for getDumpSize bytes. Current positions and residuals are not written, so a
// loaded list starts untracked.
Status SoftGyroFPList_dumpPacked(SoftGyroFPList* list, uint8_t* out) {
    if (!list || !out) return kInvalidArgument;
    Status status = kOk;
    for (int32_t i = 0; i < list->count; ++i) {
        status |=
            list->tracker.pack(&list->records[i], out, list->baseX[i], list->baseY[i], list->strength[i]);
        out += list->tracker.getPackedSize(&list->records[i]);
    }
    return status;
}

Status SoftGyroFPList_loadPacked(SoftGyroFPList* list, int32_t n, const uint8_t* in, int32_t trackerType) {
    if (!list || !in) return kOk;
    SoftGyroFPList_clear(list);
    Status status = SoftGyroBlock_getFuncTbl(&list->tracker, trackerType);
    if (status != kOk || n < 1) return status;
    status = allocatePoints(list, n);
    if (status != kOk) return status;
    list->trackerType = trackerType;

    // The step to the next record uses the size of the one just unpacked, so the unpacking has to
    // come first. `in` must hold n records written by the same tracker type.
    for (int32_t i = 0; i < n; ++i) {
        status |=
            list->tracker.unpack(&list->records[i], &list->baseX[i], &list->baseY[i], &list->strength[i], in);
        in += list->tracker.getPackedSize(&list->records[i]);
        resetPoint(list, i);
    }
    // All or nothing, unlike SoftGyroFPList_set, which skips single points. The count stays 0
    // until each record has been accepted.
    if (status == kOk) {
        list->count = n;
    } else {
        SoftGyroFPList_clear(list);  // a record that was refused cannot be tracked
    }
    return status;
}

}  // namespace KAV_ENGINE
