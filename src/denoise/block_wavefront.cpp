#include "denoise/block_wavefront.h"

#include <algorithm>
#include <cstring>

#include "concurrent/parallel_executor.h"
#include "core/heap.h"
#include "core/numbers.h"
#include "core/spin.h"
#include "image/image.h"

namespace KAV_ENGINE {

namespace {

constexpr uint8_t kOutside = 255;  // the ring has been through every filter
constexpr int32_t kMostCells = 11 * 11;

// A block may go through filter t next when the blocks before it in raster order have done so, and those
// after it have been through the one before. It is then where that order would find it.
bool isReady(const NRBlockFilter* chain, int32_t cell) {
    const uint8_t* block = chain->stageGrid + cell;
    const int32_t stage = *block;
    if (stage % 2 != 0 || stage / 2 >= chain->filterCount) return false;  // also those outside
    const int32_t below = chain->gridColumns;
    for (const int32_t neighbour : {1, below - 1, below, below + 1}) {
        if (block[-neighbour] < stage + 2 || block[neighbour] < stage) return false;
    }
    return true;
}

void filterBlock(const NRBlockFilter* chain, int32_t cell, int32_t stage) {
    const int32_t *rect = chain->rect, size = chain->blockSize;
    const int32_t left = rect[kLeft] + size * (cell % chain->gridColumns - 1);
    const int32_t top = rect[kTop] + size * (cell / chain->gridColumns - 1);
    chain->filters[stage](chain->filterArgs[stage], left, top, std::min(left + size, rect[kRight]),
                          std::min(top + size, rect[kBottom]));
}

// Marks the block as done, and those that have become ready as begun. Returns how many it wrote to `ready`.
int32_t finishBlock(NRBlockFilter* chain, int32_t cell, int32_t* ready) {
    int32_t count = 0;
    spinLock(&chain->lock);
    ++chain->stageGrid[cell];
    for (int32_t row = -1; row <= 1; ++row) {
        for (int32_t column = -1; column <= 1; ++column) {
            const int32_t near = cell + row * chain->gridColumns + column;
            if (chain->stageGrid[near] == kOutside || !isReady(chain, near)) continue;
            ++chain->stageGrid[near];
            ready[count++] = near;
        }
    }
    spinUnlock(&chain->lock);
    return count;
}

struct BlockTask {
    NRBlockFilter* chain;
    int32_t cell;
};

// Runs a block that was marked as begun, and goes on with one that it makes ready. The others are forked, or
// wait here when there is no room for them.
Status runBlocks(void* args) {
    auto [chain, cell] = *static_cast<const BlockTask*>(args);
    int32_t waiting[kMostCells] = {cell};
    int32_t count = 1;
    while (count > 0) {
        cell = waiting[--count];
        filterBlock(chain, cell, chain->stageGrid[cell] / 2);
        int32_t ready[9];
        const int32_t readyCount = finishBlock(chain, cell, ready);
        for (int32_t i = 0; i < readyCount; ++i) {
            const BlockTask task = {chain, ready[i]};
            const bool isForked =
                i > 0 && ParallelExecutor_fork(chain->executor, runBlocks, &task, sizeof task) == kOk;
            if (!isForked) waiting[count++] = ready[i];
        }
    }
    return kOk;
}

}  // namespace

int32_t NRBlockFilter_getBufferSize() {
    return ParallelExecutor_getBufferSize(8, 8, 248, 1024);
}

Status construct_NRBlockFilter(NRBlockFilter* chain, Heap2* heap, ParallelExecutor* executor) {
    if (!chain) return kInvalidArgument;
    *chain = {};
    chain->heap = heap;
    chain->executor = executor;
    return kOk;
}

Status destruct_NRBlockFilter(NRBlockFilter* chain) {
    if (!chain) return kInvalidArgument;
    Heap2_free(chain->heap, chain->stageGrid);
    chain->stageGrid = nullptr;
    chain->executor = nullptr;
    return kOk;
}

Status NRBlockFilter_init(NRBlockFilter* chain, int32_t* covered, const int32_t rect[4]) {
    if (!chain || !rect) return kInvalidArgument;
    constexpr int32_t kSmallestBlock = 32, kBlocks = 8;
    std::copy_n(rect, 4, chain->rect);
    const int32_t width = std::max(rect[kRight] - rect[kLeft], 0);
    const int32_t height = std::max(rect[kBottom] - rect[kTop], 0);
    const int32_t size = std::max(alignUp(std::max(width, height) / kBlocks, kSmallestBlock), kSmallestBlock);
    int32_t columns = (width + size - 1) / size, rows = (height + size - 1) / size;
    if (covered) {
        columns = std::max(columns - 1, 0);
        rows = std::max(rows - 1, 0);
        const int32_t whole[4] = {rect[kLeft], rect[kTop], rect[kLeft] + columns * size,
                                  rect[kTop] + rows * size};
        std::copy_n(whole, 4, covered);
    }
    chain->blockSize = size;
    chain->gridColumns = columns + 2;
    chain->gridRows = rows + 2;

    Heap2_free(chain->heap, chain->stageGrid);
    chain->stageGrid = HeapBlock<uint8_t>(chain->heap, chain->gridColumns * chain->gridRows).release();
    if (!chain->stageGrid) return kOutOfMemory;
    chain->filterCount = 0;
    return kOk;
}

Status NRBlockFilter_addFilter(NRBlockFilter* chain, BlockFilter filter, const void* args) {
    if (!chain || !filter) return kInvalidArgument;
    if (chain->filterCount >= kMostBlockFilters) return kUnsupported;
    chain->filters[chain->filterCount] = filter;
    chain->filterArgs[chain->filterCount++] = args;
    return kOk;
}

Status NRBlockFilter_run(NRBlockFilter* chain) {
    if (!chain) return kInvalidArgument;
    if (!chain->stageGrid) return kInvalidState;
    const int32_t columns = chain->gridColumns, rows = chain->gridRows;
    if (chain->filterCount == 0 || columns < 3 || rows < 3) return kOk;
    std::memset(chain->stageGrid, kOutside, columns * rows);
    for (int32_t row = 1; row < rows - 1; ++row)
        std::memset(chain->stageGrid + row * columns + 1, 0, columns - 2);
    chain->lock = 0;

    BlockTask first = {chain, columns + 1};
    ++chain->stageGrid[first.cell];
    if (ParallelExecutor_fork(chain->executor, runBlocks, &first, sizeof first) != kOk) runBlocks(&first);
    ParallelExecutor_join(chain->executor);
    return kOk;
}

}  // namespace KAV_ENGINE
