#include "motion/feature_points.h"

#include <algorithm>
#include <cstring>

#include "concurrent/bands.h"
#include "core/heap.h"
#include "core/numbers.h"
#include "image/image.h"
#include "image/pixel_fill.h"
#include "math/raw_double.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kSmallestSide = 24;
constexpr int32_t kSmallestCell = 4;
constexpr int32_t kWeakestPart = 6;  // strength that a quadrant of a divided cell needs

int32_t* sampleRow(const Image* feat, int32_t row) {
    return reinterpret_cast<int32_t*>(rowOf(feat, row));
}

// The Harris response (k = 1/16) of the 4x4 gradients around a pixel; reads 2 pixels before and 3 behind it.
int32_t cornerResponse(const uint8_t* pixel, ptrdiff_t pitch) {
    int32_t xx = 0, yy = 0, xy = 0;
    for (int32_t v = -1; v <= 2; ++v) {
        const uint8_t* row = pixel + v * pitch;
        for (int32_t u = -1; u <= 2; ++u) {
            const int32_t gx = row[u + 1] - row[u - 1];
            const int32_t gy = row[u + pitch] - row[u - pitch];
            xx += gx * gx;
            yy += gy * gy;
            xy += gx * gy;
        }
    }
    const int64_t a = xx >> 2, c = yy >> 2, b = xy >> 2;
    const int64_t response = a * c - b * b - ((a + c) * (a + c) >> 4);
    return static_cast<int32_t>(std::clamp<int64_t>(response, 0, INT32_MAX));
}

struct SampleRange {
    int32_t first, end;
};

// The samples of one dimension whose window and gradients lie inside the level.
SampleRange usableSamples(int32_t size, int32_t step, int32_t window) {
    const int32_t half = window >> 1;
    const int32_t first = std::max((half - 1) / step + 1, (step + 1) / step);
    return {first, std::min((size - half) / step, (size - 4) / step + 1)};
}

Status fillFeatImage(Image* feat, const Image* level, int32_t step, int32_t window, int32_t featType,
                     ParallelExecutor* executor) {
    if (!feat || !level || featType != 4 || level->format != kUint8 || window < 2 || step < 1) {
        return kInvalidArgument;
    }
    const int32_t width = (level->width - 1) / step + 1, height = (level->height - 1) / step + 1;
    if (const Status status = Image_init(feat, width, height, nullptr, kInt32); status != kOk) return status;
    ImageInt32_clear(feat, 0);

    const SampleRange columns = usableSamples(level->width, step, window);
    const SampleRange rows = usableSamples(level->height, step, window);
    return forBands(executor, rows.end - rows.first, [=](Band band) {
        for (int32_t j = rows.first + band.begin; j < rows.first + band.end; ++j) {
            const uint8_t* pixels = rowOf(level, j * step);
            int32_t* samples = sampleRow(feat, j);
            for (int32_t i = columns.first; i < columns.end; ++i) {
                samples[i] = cornerResponse(pixels + i * step, level->pitch0);
            }
        }
        return kOk;
    });
}

void addGrid(FeatPntList* list, const Image* level, const Image* feat, int32_t side, int32_t step,
             int32_t subdivide, int32_t scale) {
    for (int32_t y = 0; y < level->height; y += side) {
        for (int32_t x = 0; x < level->width; x += side) {
            const int32_t cell[4] = {x, y, std::min(level->width, x + side),
                                     std::min(level->height, y + side)};
            FeatPntList_addFeatPnt(list, cell, feat, step, subdivide, scale);
        }
    }
}

// Divides cells, strongest first, until the list is full or nothing is left to divide.
Status refineGrid(FeatPntList* list, int32_t maxPoints, const Image* feat, int32_t step, int32_t scale) {
    int32_t before;
    do {
        before = list->count;
        for (int32_t i = 0; i < before; ++i) {
            FeatPntList_div(list, i, feat, step, scale);
            if (list->count >= maxPoints) break;
        }
        if (const Status status = FeatPntList_strip(list, maxPoints); status != kOk) return status;
    } while (list->count != before && list->count < maxPoints);
    return kOk;
}

}  // namespace

Status construct_FeatPntList(FeatPntList* list, int32_t capacity, Heap2* heap) {
    if (!list || capacity < 0) return kInvalidArgument;
    *list = {nullptr, 0, 0, heap};
    if (capacity == 0) return kOk;
    HeapBlock<FeatPnt> points(heap, capacity);
    if (!points) return kOutOfMemory;
    memset(points.get(), 0, capacity * sizeof(FeatPnt));
    list->points = points.release();
    list->capacity = capacity;
    return kOk;
}

Status destruct_FeatPntList(FeatPntList* list) {
    if (!list) return kInvalidArgument;
    if (!failed(Heap2_free(list->heap, list->points))) list->points = nullptr;
    return kOk;
}

Status FeatPntList_init(FeatPntList* list) {
    if (!list) return kInvalidArgument;
    list->count = 0;
    return kOk;
}

int32_t FeatPntList_add(FeatPntList* list, const FeatPnt* point) {
    if (!list || !point) return kInvalidArgument;
    if (list->count >= list->capacity) return kInvalidState;
    list->points[list->count] = *point;
    return ++list->count;
}

int32_t FeatPntList_addFeatPnt(FeatPntList* list, const int32_t cell[4], const Image* feat, int32_t step,
                               int32_t subdivide, int32_t scale) {
    if (!list || !cell || !feat || step <= 0 || feat->format != kInt32) return kInvalidArgument;
    const int32_t left = cell[kLeft] / step, top = cell[kTop] / step;
    const int32_t right = cell[kRight] / step, bottom = cell[kBottom] / step;
    if (left >= right || top >= bottom) return kInvalidArgument;
    if (left < 0 || top < 0 || right > feat->width || bottom > feat->height) return kInvalidArgument;

    int32_t best = -1, x = 0, y = 0;
    for (int32_t j = top; j < bottom; ++j) {
        const int32_t* samples = sampleRow(feat, j);
        for (int32_t i = left; i < right; ++i) {
            if (samples[i] < best) continue;  // of equal ones the last
            best = samples[i];
            x = i * step;
            y = j * step;
        }
    }
    const uint8_t strength = toByte(static_cast<int32_t>(int64_t{scale} * isqrt(isqrt(best)) >> 15));
    if (best == 0 || (subdivide && strength < kWeakestPart)) return kInvalidState;
    const FeatPnt point = {cell[kLeft], cell[kTop], cell[kRight], cell[kBottom], x, y, {}, strength, {}};
    return FeatPntList_add(list, &point);
}

Status FeatPntList_strip(FeatPntList* list, int32_t maxCount) {
    if (!list || maxCount <= 0) return kInvalidArgument;
    if (list->count == 0) return kOk;
    HeapBlock<FeatPnt> copy(list->heap, list->count);
    if (!copy) return kOutOfMemory;
    memcpy(copy.get(), list->points, list->count * sizeof(FeatPnt));

    // A counting sort: it keeps the order of equal points.
    int32_t nextPlace[257] = {};
    const auto rank = [](const FeatPnt& point) { return 255 - toByte(point.strength); };
    for (int32_t i = 0; i < list->count; ++i) ++nextPlace[rank(copy[i]) + 1];
    for (int32_t i = 1; i < 256; ++i) nextPlace[i] += nextPlace[i - 1];
    for (int32_t i = 0; i < list->count; ++i) list->points[nextPlace[rank(copy[i])]++] = copy[i];
    list->count = std::min(list->count, maxCount);
    return kOk;
}

Status FeatPntList_div(FeatPntList* list, int32_t index, const Image* feat, int32_t step, int32_t scale) {
    if (!list || !feat || feat->format != kInt32 || index < 0 || index >= list->count || step < 1) {
        return kInvalidArgument;
    }
    const FeatPnt whole = list->points[index];
    if (whole.x1 - whole.x0 < 2 * step || whole.y1 - whole.y0 < 2 * step) return kInvalidState;
    const int32_t x[] = {whole.x0, (whole.x0 + whole.x1) >> 1, whole.x1};
    const int32_t y[] = {whole.y0, (whole.y0 + whole.y1) >> 1, whole.y1};
    for (int32_t quadrant = 0; quadrant < 4; ++quadrant) {
        const int32_t i = quadrant & 1, j = quadrant >> 1;
        const int32_t cell[4] = {x[i], y[j], x[i + 1], y[j + 1]};
        FeatPntList_addFeatPnt(list, cell, feat, step, 1, scale);
    }
    list->points[index] = list->points[--list->count];
    return kOk;
}

Status calcFeatImage(Image* feat, const Image* level, int32_t step, int32_t window, int32_t featType) {
    return fillFeatImage(feat, level, step, window, featType, nullptr);
}

Status SoftGyroFeatPntList_calc(FeatPntList* list, const Image* level, int32_t maxPoints, int32_t window,
                                int32_t subdivide, int32_t scale, int32_t featType,
                                ParallelExecutor* executor) {
    if (!level || FeatPntList_init(list) != kOk) return kInvalidArgument;
    if (maxPoints == 0 || level->width < kSmallestSide || level->height < kSmallestSide) return kOk;

    const int64_t pixels = int64_t{level->width} * level->height;
    const int32_t side = std::max(isqrt(static_cast<int32_t>(pixels / maxPoints)), kSmallestCell);
    const int32_t step = std::clamp(side >> 2, 2, 8);
    ScopedImage feat(list->heap);
    Status status = fillFeatImage(feat, level, step, window, featType, executor);
    if (status != kOk) return status;
    addGrid(list, level, feat, side, step, subdivide, scale);
    status = FeatPntList_strip(list, maxPoints);
    if (status != kOk || !subdivide || list->count >= maxPoints) return status;
    return refineGrid(list, maxPoints, feat, step, scale);
}

Status calcFeatPntList(FeatPntList* list, const Image* level, int32_t maxPoints, int32_t window,
                       int32_t subdivide, int32_t scale, int32_t featType) {
    return SoftGyroFeatPntList_calc(list, level, maxPoints, window, subdivide, scale, featType, nullptr);
}

}  // namespace KAV_ENGINE
