// Runs a chain of filters over a rectangle in place, in blocks and on all workers, with the result of running
// each filter over all blocks in raster order before the next begins.
//
// A filter may read as far as 32 pixels beyond the block that it writes.
#pragma once

#include "core/engine.h"
#include "core/status.h"

namespace KAV_ENGINE {

struct Heap2;
struct ParallelExecutor;

// Filters the pixels from (left, top) to before (right, bottom).
using BlockFilter = Status (*)(const void* args, int32_t left, int32_t top, int32_t right, int32_t bottom);

constexpr int32_t kMostBlockFilters = 8;

struct NRBlockFilter {
    BlockFilter filters[kMostBlockFilters];
    const void* filterArgs[kMostBlockFilters];
    int32_t filterCount;
    int32_t rect[4];
    int32_t blockSize;
    int32_t gridColumns, gridRows;  // of blocks, with a ring of cells around them
    uint8_t* stageGrid;  // for each cell, twice the filters that it has been through, + 1 while in one
    int32_t lock;        // of the grid
    ParallelExecutor* executor;
    Heap2* heap;
};

int32_t NRBlockFilter_getBufferSize() KAV_SYMBOL(NRBlockFilter_getBufferSize);
Status construct_NRBlockFilter(NRBlockFilter* chain, Heap2* heap, ParallelExecutor* executor)
    KAV_SYMBOL(construct_NRBlockFilter);
Status destruct_NRBlockFilter(NRBlockFilter* chain) KAV_SYMBOL(destruct_NRBlockFilter);

// Begins a chain without filters. With `covered`, the last column and row of blocks are left out, and it
// receives the rectangle that remains.
Status NRBlockFilter_init(NRBlockFilter* chain, int32_t* covered, const int32_t rect[4])
    KAV_SYMBOL(NRBlockFilter_init);
// `args` is used until the end of NRBlockFilter_run. kUnsupported when the chain is full.
Status NRBlockFilter_addFilter(NRBlockFilter* chain, BlockFilter filter, const void* args)
    KAV_SYMBOL(NRBlockFilter_addFilter);
// The filters' results do not count.
Status NRBlockFilter_run(NRBlockFilter* chain) KAV_SYMBOL(NRBlockFilter_run);

}  // namespace KAV_ENGINE
