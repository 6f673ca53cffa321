#include "qpanorama4/stitch/seam_deform.h"

#include <algorithm>
#include <cstdlib>

#include "concurrent/pel_kernel.h"
#include "core/numbers.h"
#include "core/step_timer.h"
#include "image_proc/box_mean.h"
#include "image_proc/planes.h"
#include "image_proc/warp.h"
#include "math/raw_double.h"
#include "qpanorama4/camera/angles.h"
#include "qpanorama4/canvas/blur.h"
#include "qpanorama4/canvas/box_shrink.h"
#include "qpanorama4/canvas/quads.h"
#include "qpanorama4/stitch/frame_queue.h"

namespace KAV_ENGINE {

namespace {

constexpr int32_t kBandRows = 64;
constexpr int32_t kQuarterRows = kBandRows / 4;  // the shifts are measured at a quarter of the size
constexpr int32_t kBoxRadius = 3;

// A shift tells how far from its place in the next frame the same thing lies in the band: dx -1 to 1 and dy
// -2 to 2 quarter pixels, in a grid of five columns and seven rows. The grid's rim is never chosen; it gives
// every shift four neighbours.
constexpr int32_t kGridColumns = 5, kStates = 35;
constexpr int32_t kDxCount = 3, kDyCount = 5;

constexpr int32_t stateOf(int32_t dx, int32_t dy) {
    return (dy + 3) * kGridColumns + dx + 2;
}
constexpr int32_t dxOf(int32_t state) {
    return state % kGridColumns - 2;
}
constexpr int32_t dyOf(int32_t state) {
    return state / kGridColumns - 3;
}

// Corners of a block in a quarter-size view, in the order that ImageProc_render_with4Points takes.
struct BlockCorners {
    int32_t x[4], y[4];

    BlockCorners(int32_t x0, int32_t y0, int32_t x1, int32_t y1) : x{x0, x0, x1, x1}, y{y0, y1, y0, y1} {}
};

// From quarter pixels of a frame to pixels of the next one.
class ToNextFrame {
  public:
    ToNextFrame(QPanorama4ImageQueue* queue, const QPanorama4ImageQueueSlot* slot,
                const QPanorama4ImageQueueSlot* next)
        : lens_(queue->lens.tableSize != 0 ? &queue->lens : nullptr),
          focal_(queue->focal),
          width_(next->frame.width),
          height_(next->frame.height),
          quarterWidth_(slot->frame.width / 4),
          quarterHeight_(slot->frame.height / 4),
          turn_(next->rotation * inverse(slot->rotation)) {}

    CanvasPoint operator()(double x, double y) const {
        const double quarterX = quarterWidth_ * 0.5 - 0.5, quarterY = quarterHeight_ * 0.5 - 0.5;
        const double centerX = width_ * 0.5 - 0.5, centerY = height_ * 0.5 - 0.5;
        if (lens_) {
            QPanorama4DistortionCorrection_dcforward(lens_, &x, &y, x, y, quarterWidth_, quarterHeight_,
                                                     1.0 / RawDouble_hypot(quarterX, quarterY));
        }
        Ray ray;
        Mvec8Real_trans3DReal(&turn_, &ray.x, &ray.y, &ray.z, x - quarterX, y - quarterY, focal_ / 4.0);
        CanvasPoint point = {centerX + focal_ * ray.x / ray.z, centerY + focal_ * ray.y / ray.z};
        if (lens_) {
            QPanorama4DistortionCorrection_dcbackward(lens_, &point.x, &point.y, point.x, point.y, width_,
                                                      height_, 1.0 / RawDouble_hypot(centerX, centerY));
        }
        return point;
    }

  private:
    QPanorama4DistortionCorrection* lens_;
    double focal_, width_, height_, quarterWidth_, quarterHeight_;
    Mvec8Real turn_;
};

// Shows the next frame where the band of this one lies; `top` is the band's first row in quarter pixels.
Status warpNextBand(QPanorama4ImageQueue* queue, Image* band, int32_t top, const Image* nextFrame,
                    const ToNextFrame& toNext) {
    constexpr int32_t kBlockWidth = 16, kBlockHeight = 8, kBlockRows = kQuarterRows / kBlockHeight;
    const Image luma = planeView(nextFrame, 0);
    const int32_t blocks = (band->width + kBlockWidth - 1) / kBlockWidth * kBlockRows;
    return forItems(queue->pel, blocks, [&](int32_t block) {
        const int32_t x = block / kBlockRows * kBlockWidth, y = block % kBlockRows * kBlockHeight;
        BlockCorners to(x, y, std::min(x + kBlockWidth, band->width), y + kBlockHeight), from = to;
        for (int32_t k = 0; k < 4; ++k) {
            const CanvasPoint source = toNext(to.x[k], top + to.y[k]);
            from.x[k] = toInt32(source.x * 32768.0);
            from.y[k] = toInt32(source.y * 32768.0);
            to.x[k] *= 32768;
            to.y[k] *= 32768;
        }
        return ImageProc_render_with4Points(queue->proc, band, to.x, to.y, &luma, from.x, from.y);
    });
}

// Takes the local difference in brightness out of `image`. Pixels of value 0 have no content.
Status matchBrightness(Heap2* heap, Image* image, const Image* reference) {
    ScopedImage difference(heap);
    Status status = difference.init(kUint8, image->width, image->height);
    if (status != kOk) return status;
    const auto forPixels = [&](const auto& change) {
        for (int32_t y = 0; y < image->height; ++y) {
            uint8_t *a = rowOf(image, y), *d = rowOf(difference, y);
            const uint8_t* b = rowOf(reference, y);
            for (int32_t x = 0; x < image->width; ++x) change(&a[x], b[x], &d[x]);
        }
    };
    forPixels([](const uint8_t* a, uint8_t b, uint8_t* d) {
        constexpr int32_t kLargest = 32;
        *d = *a && b ? static_cast<uint8_t>(std::clamp(*a - b, -kLargest, kLargest) + 128) : 0;
    });
    status = boxMean(nullptr, heap, difference, difference, kBoxRadius);
    if (status != kOk) return status;
    forPixels([](uint8_t* a, uint8_t, const uint8_t* d) { *a = toByte(*a + 128 - *d); });
    return kOk;
}

// For every column of the band, how badly each shift of `band` fits `next`: `costs` has a row of kStates for
// each column.
Status measureShifts(Heap2* heap, uint8_t* costs, const Image* next, const Image* band) {
    constexpr int32_t kMargin = 5;  // columns at either end without a measure
    constexpr int32_t kMostCost = 32;
    constexpr int32_t kRows = 2 * kBoxRadius + 1;  // one window around the middle row for each shift
    const int32_t width = next->width;
    ScopedImage differences(heap);
    Status status = differences.init(kUint8, width, kDxCount * kDyCount * kRows);
    if (status != kOk) return status;
    for (int32_t i = 0; i < differences->height; ++i) {
        const int32_t dx = i / kRows % kDxCount - 1, dy = i / kRows / kDxCount - 2;
        const int32_t y = kQuarterRows / 2 - kBoxRadius + i % kRows;
        const uint8_t *a = rowOf(next, y), *b = rowOf(band, y + dy) + dx;
        uint8_t* out = rowOf(differences, i);
        std::fill_n(out, width, uint8_t{0});
        for (int32_t x = kMargin; x < width - kMargin; ++x) {
            out[x] = a[x] && b[x] ? static_cast<uint8_t>(std::min(4 * std::abs(a[x] - b[x]), 255)) : 0;
        }
    }
    status = boxMean(nullptr, heap, differences, differences, kBoxRadius);
    if (status != kOk) return status;

    std::fill_n(costs, int64_t{width} * kStates, uint8_t{255});
    for (int32_t i = 0; i < kDxCount * kDyCount; ++i) {
        const uint8_t* means = rowOf(differences, i * kRows + kBoxRadius);
        const int32_t state = stateOf(i % kDxCount - 1, i / kDxCount - 2);
        for (int32_t x = 0; x < width; ++x) {
            costs[int64_t{x} * kStates + state] = std::min<uint8_t>(means[x], kMostCost);
        }
    }
    return kOk;
}

// The cheapest path of shifts along the band. It begins and ends without a shift, and each change costs
// extra.
Status findShifts(Heap2* heap, int32_t* dx, int32_t* dy, const uint8_t* costs, int32_t width) {
    // The lowest three bits of a path's cost tell which move it came by; equal costs prefer the first.
    constexpr int32_t kMoveBits = 7, kUnit = 8, kChange = 64 * kUnit;
    constexpr int32_t kMoves[] = {0, -1, 1, -kGridColumns, kGridColumns};
    constexpr int32_t kUnreachable = 0x10000000, kWrongStart = 0x100000, kNoShift = stateOf(0, 0);
    HeapBlock<int32_t> paths(heap, int64_t{width} * kStates);
    if (!paths) return kOutOfMemory;
    std::fill_n(paths.get(), int64_t{width} * kStates, kUnreachable);
    std::fill_n(paths.get(), kStates, kWrongStart);
    paths[kNoShift] = 0;
    for (int32_t x = 1; x < width; ++x) {
        int32_t* path = &paths[int64_t{x} * kStates];
        const int32_t* previous = path - kStates;
        const uint8_t* cost = costs + int64_t{x} * kStates;
        for (int32_t state = kGridColumns; state < kStates - kGridColumns; ++state) {
            int32_t best = (previous[state] & ~kMoveBits) + kUnit * cost[state];
            for (int32_t move = 1; move < 5; ++move) {
                const int32_t from = state + kMoves[move];
                best = std::min(best, (previous[from] & ~kMoveBits) + kUnit * cost[from] + kChange + move);
            }
            path[state] = best;
        }
    }
    int32_t state = kNoShift;
    for (int32_t x = width - 1; x >= 0; --x) {
        dx[x] = dxOf(state);
        dy[x] = dyOf(state);
        if (x > 0) state += kMoves[paths[int64_t{x} * kStates + state] & kMoveBits];
    }
    return kOk;
}

// The shifts of `band` against `next`, column by column. `next` takes on the band's brightness.
Status searchShifts(Heap2* heap, int32_t* dx, int32_t* dy, Image* next, const Image* band) {
    StepTimer timer(kQueueFile, "dpdeform_shrink2");
    HeapBlock<uint8_t> costs(heap, int64_t{band->width} * kStates);
    if (!costs) return kOutOfMemory;
    Status status = matchBrightness(heap, next, band);
    timer.print();
    if (status == kOk) status = measureShifts(heap, costs.get(), next, band);
    timer.print();
    if (status == kOk) status = findShifts(heap, dx, dy, costs.get(), band->width);
    timer.print();
    return status;
}

// Means over 65 columns, turned from quarter pixels into pixels. The window ends at the first column; behind
// the last one the shifts count as 0. `sums` has room for one value more than there are shifts.
void smoothShifts(int32_t* shifts, int32_t* sums, int32_t count) {
    constexpr int32_t kRadius = 32;
    sums[0] = 0;
    for (int32_t i = 0; i < count; ++i) sums[i + 1] = sums[i] + 4 * shifts[i];
    for (int32_t i = 0; i < count; ++i) {
        const int32_t begin = std::max(i - kRadius, 0), end = i + kRadius + 1, length = end - begin;
        shifts[i] = (sums[std::min(end, count)] - sums[begin] + length / 2) / length;
    }
}

// Draws the middle row of the band from where the shifts of its quarter columns point; the first and last row
// stay.
Status bendBand(QPanorama4ImageQueue* queue, Image* band, const int32_t* dx, const int32_t* dy) {
    constexpr int32_t kBlockWidth = 64, kMiddle = kBandRows / 2;
    ScopedImage copy(queue->heap);
    const Status status = Image_copy(copy, band);
    if (status != kOk) return status;
    return forItems(queue->pel, (band->width + kBlockWidth - 1) / kBlockWidth, [&](int32_t block) {
        const int32_t left = block * kBlockWidth, width = std::min(kBlockWidth, band->width - left);
        const Quad upper = Quad::rectangle(left, 0, width, kMiddle);
        const Quad lower = Quad::rectangle(left, kMiddle, width, kBandRows - kMiddle);
        Quad fromUpper = upper, fromLower = lower;
        for (int32_t side = 0; side < 2; ++side) {
            const int32_t column = (left + side * width) / 4;
            fromUpper.x[kBottomLeft + side] += dx[column] * 4096;
            fromUpper.y[kBottomLeft + side] += dy[column] * 4096;
            fromLower.x[kTopLeft + side] += dx[column] * 4096;
            fromLower.y[kTopLeft + side] += dy[column] * 4096;
        }
        return QPanorama4ImageFunc_renderPartial(band, upper.x, upper.y, copy, fromUpper.x, fromUpper.y) |
               QPanorama4ImageFunc_renderPartial(band, lower.x, lower.y, copy, fromLower.x, fromLower.y);
    });
}

}  // namespace

Status deformSeam(QPanorama4ImageQueue* queue, QPanorama4ImageQueueSlot* slot,
                  const QPanorama4ImageQueueSlot* next) {
    constexpr double kBlur = 1.0;
    StepTimer timer(kQueueFile, "dpdeform");
    const int32_t width = slot->frame.width, height = slot->frame.height;
    if (width < kBandRows || height < kBandRows) return kOk;
    Heap2* heap = queue->heap;
    const int32_t columns = width / 4, top = height / 2 - kBandRows / 2;

    Image band = {};
    Image_initSubImage(&band, &slot->frame, 0, top, width, kBandRows);
    ScopedImage small(heap), nextBand(heap);
    HeapBlock<int32_t> shifts(heap, 3 * (int64_t{columns} + 1));
    Status status = small.init(kUint8, columns, kQuarterRows) | nextBand.init(kUint8, columns, kQuarterRows);
    if (status != kOk || !shifts) return kOutOfMemory;
    int32_t *dx = shifts.get(), *dy = dx + columns + 1, *sums = dy + columns + 1;
    dx[columns] = dy[columns] = 0;  // the band's right end stays

    status = warpNextBand(queue, nextBand, top / 4, &next->frame, ToNextFrame(queue, slot, next));
    timer.print();
    const Image luma = planeView(&band, 0);
    if (status == kOk) status = QPanorama4ImageFunc_shrinkImage(queue->executor, queue->pel, small, &luma);
    if (status == kOk) status = QPanorama4ImageFunc_blur_uint8_pel(queue->pel, heap, small, small, kBlur);
    if (status == kOk)
        status = QPanorama4ImageFunc_blur_uint8_pel(queue->pel, heap, nextBand, nextBand, kBlur);
    timer.print();
    if (status == kOk) status = searchShifts(heap, dx, dy, nextBand, small);
    timer.print();
    if (status != kOk) return status;
    smoothShifts(dx, sums, columns);
    smoothShifts(dy, sums, columns);
    status = bendBand(queue, &band, dx, dy);
    timer.print();
    return status;
}

}  // namespace KAV_ENGINE
