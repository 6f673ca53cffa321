// How a ParallelExecutor whose settings name a Pel forks and joins its tasks.
#pragma once

#include "concurrent/parallel_executor.h"

namespace KAV_ENGINE {

// Makes room for 2 * queueCapacity tasks between two joins.
Status initOnPel(ParallelExecutor* executor, int32_t queueCapacity);
Status forkOnPel(ParallelExecutor* executor, TaskFunction function, const void* args, uint32_t argsSize);
// Waits for all tasks, and ORs their results into `results`.
Status joinOnPel(ParallelExecutor* executor, uint32_t* results);

}  // namespace KAV_ENGINE
