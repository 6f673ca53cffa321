#include "qpanorama4/canvas/clipping_rect.h"

#include <algorithm>
#include <cstring>

#include "core/heap.h"
#include "image/image.h"

namespace KAV_ENGINE {

namespace {

constexpr int32_t kBlock = 16;

// Adds a row of blocks to the heights of the columns of covered blocks that end there.
void growColumns(int32_t* heights, int32_t columns, uint8_t* leastLuma, const Image* canvas,
                 int32_t blockRow) {
    const int32_t width = columns * kBlock;
    std::copy_n(rowOf(canvas, blockRow * kBlock), width, leastLuma);
    for (int32_t y = 1; y < kBlock; ++y) {
        const uint8_t* luma = rowOf(canvas, blockRow * kBlock + y);
        for (int32_t x = 0; x < width; ++x) leastLuma[x] = std::min(leastLuma[x], luma[x]);
    }
    for (int32_t i = 0; i < columns; ++i) {
        const uint8_t* block = leastLuma + i * kBlock;
        heights[i] = *std::min_element(block, block + kBlock) != 0 ? heights[i] + 1 : 0;
    }
}

}  // namespace

Status QPanorama4Util_getClippingRect(Heap2* heap, int32_t* rect, const Image* canvas) {
    std::fill_n(rect, 4, 0);
    const int32_t columns = canvas->width / kBlock, rows = canvas->height / kBlock;
    if (columns < 1 || rows < 1) return kOk;

    // Columns of blocks, each higher than the one before: rectangles that may still grow to the right.
    struct Step {
        int32_t height, start;
    };
    HeapBlock<Step> steps(heap, columns + 1);
    HeapBlock<int32_t> heights(heap, columns);
    HeapBlock<uint8_t> leastLuma(heap, columns * kBlock);
    if (!steps || !heights || !leastLuma) return kOutOfMemory;
    std::fill_n(heights.get(), columns, 0);

    int64_t largest = -1;
    for (int32_t y = 0; y < rows; ++y) {
        growColumns(heights.get(), columns, leastLuma.get(), canvas, y);
        int32_t count = 0;
        for (int32_t x = 0; x <= columns; ++x) {
            const int32_t height = x < columns ? heights[x] : -1;  // the edge ends every rectangle
            int32_t start = x;
            while (count > 0 && steps[count - 1].height > height) {
                const Step& step = steps[--count];
                start = step.start;
                const int64_t area = int64_t{x - start} * step.height;
                if (area <= largest) continue;
                largest = area;
                rect[kLeft] = start * kBlock;
                rect[kTop] = (y - step.height + 1) * kBlock;
                rect[kRight] = (x - 1) * kBlock;
                rect[kBottom] = (y + 1) * kBlock;
            }
            if (count == 0 || steps[count - 1].height < height) steps[count++] = {height, start};
        }
    }
    return kOk;
}

void coverBlackPixels(Image* canvas) {
    for (int32_t x = 0; x < canvas->width; ++x) {
        const auto luma = [&](int32_t y) -> uint8_t& { return rowOf(canvas, y)[x]; };
        int32_t top = 0, bottom = canvas->height;
        while (top < bottom && luma(top) == 0) ++top;
        while (top < bottom && luma(bottom - 1) == 0) --bottom;
        for (int32_t y = top; y < bottom; ++y) luma(y) = std::max<uint8_t>(luma(y), 1);
    }
}

void keepCoveredRows(int32_t* rect, const Image* canvas) {
    const int32_t left = std::clamp(rect[kLeft], 0, canvas->width);
    const int32_t right = std::clamp(rect[kRight], left, canvas->width);
    const auto pairHasGap = [&](int32_t y) {  // two rows share their chroma
        return std::memchr(rowOf(canvas, y) + left, 0, right - left) ||
               std::memchr(rowOf(canvas, y + 1) + left, 0, right - left);
    };
    int32_t top = rect[kTop], bottom = rect[kBottom];
    while (top < bottom && pairHasGap(top)) top += 2;
    if (top >= bottom) return;
    while (pairHasGap(bottom - 2)) bottom -= 2;
    rect[kTop] = top;
    rect[kBottom] = bottom;
}

}  // namespace KAV_ENGINE
