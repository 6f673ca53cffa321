/*
 * Joins two pictures of one scene in stages that build on each other. First a heavily blurred map
 * of their colour differences shifts both pictures towards a common run of colours, so that the
 * seam costs, measured afterwards, are not ruled by that slow drift. Then the pictures are shrunk,
 * their 2x2 blocks rated, and the cheapest path from top to bottom is searched; the mask holds 128
 * to the left of it and 0 to the right. Blurred and scaled to full size, this mask gives the
 * weights of the final blend. A luma of 0 marks an empty pixel throughout.
 */
#include "qpanorama4/closure/strip_seam.h"

#include <algorithm>
#include <cstdlib>

#include "concurrent/pel_kernel.h"
#include "core/heap.h"
#include "core/step_timer.h"
#include "image/image.h"
#include "image_proc/image_proc.h"
#include "qpanorama4/camera/align_kernels.h"
#include "qpanorama4/canvas/box_shrink.h"
#include "qpanorama4/closure/strip_align.h"
#include "qpanorama4/stitch/seam.h"

namespace KAV_ENGINE {

namespace {

// Adds (difference * weight) / 128, or takes it away for a `sign` of -1. No pixel becomes empty.
void shiftColours(const BlockRows& rows, const BlockRows& differences, int32_t x, int32_t weight,
                  int32_t sign) {
    // Without this test the clamp below would lift the zeros of an empty block to 1, and they
    // would pass for picture.
    if (!rows.isCovered(x)) return;
    for (int32_t i = 0; i < kBlockSamples; ++i) {
        // Differences are stored around kNoDifference. One that lies 10 above it gives, at weight
        // 64, (640 + 64) >> 7 = 5; the 64 rounds to the nearest.
        const int32_t shift = ((differences.sample(x, i) - kNoDifference) * weight + 64) >> 7;
        rows.sample(x, i) = static_cast<uint8_t>(std::clamp(rows.sample(x, i) + sign * shift, 1, 255));
    }
}

Status alignColours(Pel* pel, Image* left, Image* right, const Image* difference) {
    // Keeps x * step below 2^30, within 32 bits. For a width of 1024 and x = 512 the part is 2^29
    // >> 23 = 64.
    const int32_t step = (1 << 30) / difference->width;
    return forItems(pel, difference->height / 2, [&](int32_t pair) {
        const BlockRows differences(difference, 2 * pair), a(left, 2 * pair), b(right, 2 * pair);
        for (int32_t x = 0; x < difference->width; x += 2) {
            const int32_t part = (x * step) >> 23;  // of 128
            // The two weights add up to 128. At x = 0 the left image keeps its colours and the
            // right one takes the whole difference; towards the other side the roles swap.
            shiftColours(a, differences, x, part, -1);
            shiftColours(b, differences, x, 128 - part, 1);
        }
        return kOk;
    });
}

// What it costs the seam to pass through a pixel: the lowest cost in its block.
Status ratePixels(Pel* pel, Image* cost, const Image* left, const Image* right) {
    constexpr int32_t kUnseen = 8, kHighest = 100, kOneEmpty = 128, kBothEmpty = 255;
    return forItems(pel, cost->height / 2, [&](int32_t pair) {
        const BlockRows a(left, 2 * pair), b(right, 2 * pair);
        for (int32_t x = 0; x < cost->width; x += 2) {
            // The four pixels share their chroma, so its difference counts for each of them.
            const int32_t chroma =
                std::abs(a.sample(x, 4) - b.sample(x, 4)) + std::abs(a.sample(x, 5) - b.sample(x, 5));
            int32_t lowest = kBothEmpty;
            for (int32_t i = 0; i < 4; ++i) {
                const int32_t p = a.sample(x, i), q = b.sample(x, i);
                // Slight differences are free: a sum of 8 costs 0, 13 costs 20, and from 33 on the
                // cost stays at 100, still below that of an empty pixel.
                const int32_t seen = std::clamp(4 * (std::abs(p - q) + chroma - kUnseen), 0, kHighest);
                const int32_t here = p && q ? seen : p || q ? kOneEmpty : kBothEmpty;
                lowest = std::min(lowest, here);
            }
            for (int32_t y = 2 * pair; y < 2 * pair + 2; ++y) {
                std::fill_n(rowOf(cost, y) + x, 2, static_cast<uint8_t>(lowest));
            }
        }
        return kOk;
    });
}

// A cell costs the sum of five pixels in its row, so one cheap column between dear ones hardly
// draws the seam.
struct PathRule {
    static constexpr int32_t kCrossing = 2, kSideStep = 4;

    static int32_t at(const uint8_t* cost, int32_t x) {
        return cost[x - 2] + cost[x - 1] + cost[x] + cost[x + 1] + cost[x + 2];
    }
};

// Finds the column of the seam in each row. It keeps away from the sides.
Status searchSeam(Heap2* heap, int32_t* seam, const Image* cost) {
    const int32_t width = cost->width, height = cost->height, middle = width / 2;
    // A width of 160 gives a margin of 30 and the columns 30 to 129. Widths below 11 give a margin
    // under 2 and are refused.
    const int32_t margin = 3 * width / 16;
    const SeamColumns columns = {margin, width - margin};
    if (margin < 2) return kInvalidArgument;  // costs are read two columns further
    HeapBlock<int32_t> table(heap, int64_t{width} * height);
    if (!table) return kOutOfMemory;
    const auto cellsOf = [&](int32_t y) { return &table[int64_t{y} * width]; };

    // Cells that are not filled in below stay a wall.
    std::fill_n(table.get(), int64_t{width} * height, kSeamWall);
    for (int32_t x = 0; x < width; ++x) cellsOf(0)[x] = middle - std::abs(middle - x);
    int32_t lowest = 0;
    // A step reads the cost rows y and y + 1, so the table is filled up to the last row but one.
    for (int32_t y = 1; y < height - 1; ++y) {
        lowest = extendPaths(cellsOf(y), cellsOf(y - 1), rowOf(cost, y), rowOf(cost, y + 1), columns, lowest,
                             PathRule());
    }

    const int32_t* last = cellsOf(height - 2);
    // Of equally cheap ends the leftmost is taken, and the seam is traced back from there.
    const int32_t* end = std::min_element(last + columns.begin, last + columns.end);
    traceSeam(seam, height, static_cast<int32_t>(end - last), cellsOf);
    return kOk;
}

Status cutSeam(const AlignWorkers& workers, Image* sides, const Image* left, const Image* right) {
    constexpr uint8_t kTakeLeft = 128;
    ScopedImage smallLeft(workers.heap), smallRight(workers.heap), cost(workers.heap);
    HeapBlock<int32_t> seam(workers.heap, sides->height);
    Status status = smallLeft.init(left->format, sides->width, sides->height);
    if (status == kOk) status = smallRight.init(right->format, sides->width, sides->height);
    if (status == kOk) status = cost.init(kUint8, sides->width, sides->height);
    if (!seam) status = kOutOfMemory;
    if (status != kOk) return status;

    // The statuses are gathered, so that a failure in any of the three steps keeps the search from
    // running.
    status = QPanorama4ImageFunc_shrinkImage(workers.executor, workers.pel, smallLeft, left);
    status |= QPanorama4ImageFunc_shrinkImage(workers.executor, workers.pel, smallRight, right);
    status |= ratePixels(workers.pel, cost, smallLeft, smallRight);
    StepTimer timer(kClosureFile, "get_seam_horizontal");
    timer.print();
    if (status == kOk) status = searchSeam(workers.heap, seam.get(), cost);
    timer.print();
    if (status != kOk) return status;
    for (int32_t y = 0; y < sides->height; ++y) {
        uint8_t* row = rowOf(sides, y);
        // With a seam at 50, columns 0 to 49 get 128 and the others 0.
        std::fill_n(row, seam[y], kTakeLeft);
        std::fill(row + seam[y], row + sides->width, 0);
    }
    timer.print();
    return kOk;
}

}  // namespace

Status joinPictures(const AlignWorkers& workers, Image* joined, Image* left, Image* right) {
    constexpr double kColourBlur = 40.0, kSeamBlur = 1.2;
    constexpr int32_t kSearchedPixels = 921600;
    const int32_t width = left->width, height = left->height;
    ImageProc proc = {workers.heap, workers.executor};
    {
        // The scope ends before the seam's images are made, so the full-size difference is not
        // held along with them.
        ScopedImage difference(workers.heap);
        Status status = difference.init(left->format, width, height);
        if (status != kOk) return status;
        status = measureColourOffsets(workers.pel, difference, left, right);
        status |= ImageProc_pgaussBlur(&proc, difference, difference, kColourBlur);
        if (status == kOk) status = alignColours(workers.pel, left, right, difference);
        if (status != kOk) return status;
    }

    int32_t searchedWidth, searchedHeight;
    ImageProc_getSizeArea(&searchedWidth, &searchedHeight, width, height, kSearchedPixels);
    ScopedImage sides(workers.heap), weights(workers.heap);
    // Even sides, because ratePixels writes whole 2x2 blocks: 1281 becomes 1280.
    Status status = sides.init(kUint8, searchedWidth & ~1, searchedHeight & ~1);
    if (status == kOk) status = weights.init(kUint8, width, height);
    if (status == kOk) status = cutSeam(workers, sides, left, right);
    // Turns the step between 128 and 0 into a short ramp, which the resizing then stretches with
    // the mask.
    if (status == kOk) status = ImageProc_filterGaussianBlur7x7_uint8(&proc, sides, sides, kSeamBlur);
    if (status == kOk) status = ImageProc_resizeImage(&proc, weights, sides);
    return status == kOk ? ImageProc_blend(&proc, joined, left, right, weights) : status;
}

}  // namespace KAV_ENGINE
