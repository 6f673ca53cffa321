// The fork/join pool: forked tasks run on workers of its own, or on a Pel, and one join waits for all of
// them.
//
// The owner writes the settings between construct_ParallelExecutor and ParallelExecutor_init. Image
// operations use forBands of bands.h.
#pragma once

#include <cstdint>

#include "concurrent/blocking_queue.h"
#include "concurrent/pel.h"
#include "concurrent/thread.h"
#include "core/engine.h"
#include "core/env.h"
#include "core/status.h"

namespace KAV_ENGINE {

using TaskFunction = Status (*)(void* args);
using RangeKernel = Status (*)(void* arg, int32_t index, int32_t count);

struct ParallelExecutorTaskPool;

// The task's argument block follows the record.
struct ParallelExecutorTask {
    Status result;
    TaskFunction function;
};

struct ParallelExecutorSettings {
    Env* env;
    int32_t requestedWorkers;    // -1: the number of processors, less a participating caller
    int32_t callerParticipates;  // a join runs queued tasks itself, as worker 0
    int32_t pinWorkers;          // each to one processor
    uint32_t processorMask;      // the processors for pinning; 0: worker i to processor i
    uint32_t callerMask;         // affinity given back to a participating caller; 0: all processors
    Pel* pel;                    // runs the tasks when not null
};

struct ParallelExecutor : ParallelExecutorSettings {
    AtomicInt32 isShutDown;
    int32_t maxThreads;
    int32_t startedThreads;
    AtomicInt32 nextWorkerIndex;
    AtomicInt32 pendingTasks;  // forked or put, and not yet joined or taken
    LinkedBlockingQueue taskQueue;
    LinkedBlockingQueue doneQueue;
    Thread* threads;
    uint8_t processorList[32];
    int32_t processorCount;

    // The running range operation
    AtomicInt32 rangeResult;
    RangeKernel rangeKernel;
    void* rangeArg;
    AtomicInt32 nextRangeIndex;
    int32_t rangeCount;

    ParallelExecutorTaskPool* taskPool;  // when a Pel runs the tasks
};

int32_t ParallelExecutor_getBufferSize(int32_t maxThreads, int32_t queueCapacity, int32_t maxArgBytes,
                                       int32_t maxTasks) KAV_SYMBOL(ParallelExecutor_getBufferSize);
Status construct_ParallelExecutor(ParallelExecutor* executor, Env* env)
    KAV_SYMBOL(construct_ParallelExecutor);
Status ParallelExecutor_init(ParallelExecutor* executor, int32_t maxThreads, int32_t queueCapacity)
    KAV_SYMBOL(ParallelExecutor_init);
// Ends the workers and keeps the settings. Unjoined tasks make it fail; then the executor is as destructed.
Status ParallelExecutor_recycle(ParallelExecutor* executor) KAV_SYMBOL(ParallelExecutor_recycle);
// Tasks that were not joined report kSkipped when they had not started.
Status destruct_ParallelExecutor(ParallelExecutor* executor) KAV_SYMBOL(destruct_ParallelExecutor);
// No further task starts; what is queued reports kSkipped.
Status ParallelExecutor_shutdown(ParallelExecutor* executor) KAV_SYMBOL(ParallelExecutor_shutdown);

// Queues function(copy of the arguments). Never waits: kInvalidState when the queue is full. A null executor
// runs the task at once and returns its result. Tasks may fork further tasks.
Status ParallelExecutor_fork(ParallelExecutor* executor, TaskFunction function, const void* args,
                             uint32_t argsSize) KAV_SYMBOL(ParallelExecutor_fork);
// Waits for all tasks and returns the OR of their results.
Status ParallelExecutor_join(ParallelExecutor* executor) KAV_SYMBOL(ParallelExecutor_join);
// The tasks' results go to `results`, when that is not null, and the status of the join itself is returned.
Status ParallelExecutor_join2(ParallelExecutor* executor, uint32_t* results)
    KAV_SYMBOL(ParallelExecutor_join2);

// Runs kernel(arg, index, count) for every index below `count` (below 1: once for each worker), not between a
// fork and its join. The kernels' results go to `results`.
Status ParallelExecutor_execute(ParallelExecutor* executor, RangeKernel kernel, void* arg, int32_t count,
                                uint32_t* results) KAV_SYMBOL(ParallelExecutor_execute);

// The tasks as records: fork_v1, put, offer and offerMillis queue one that newTask made; take, poll and
// pollMillis return a finished one, which the caller deletes.
ParallelExecutorTask* ParallelExecutor_newTask(ParallelExecutor* executor, TaskFunction function,
                                               const void* args, int32_t argsSize)
    KAV_SYMBOL(ParallelExecutor_newTask);
// With a cleared argument block for the caller to fill.
ParallelExecutorTask* ParallelExecutor_newTask_v1(ParallelExecutor* executor, TaskFunction function,
                                                  int32_t argsSize) KAV_SYMBOL(ParallelExecutor_newTask_v1);
Status ParallelExecutor_deleteTask(ParallelExecutor* executor, ParallelExecutorTask* task)
    KAV_SYMBOL(ParallelExecutor_deleteTask);
Status ParallelExecutor_fork_v1(ParallelExecutor* executor, ParallelExecutorTask* task)
    KAV_SYMBOL(ParallelExecutor_fork_v1);
int32_t ParallelExecutor_put(ParallelExecutor* executor, ParallelExecutorTask* task)
    KAV_SYMBOL(ParallelExecutor_put);
int32_t ParallelExecutor_offer(ParallelExecutor* executor, ParallelExecutorTask* task)
    KAV_SYMBOL(ParallelExecutor_offer);
int32_t ParallelExecutor_offerMillis(ParallelExecutor* executor, ParallelExecutorTask* task, int32_t millis)
    KAV_SYMBOL(ParallelExecutor_offerMillis);
ParallelExecutorTask* ParallelExecutor_take(ParallelExecutor* executor) KAV_SYMBOL(ParallelExecutor_take);
ParallelExecutorTask* ParallelExecutor_poll(ParallelExecutor* executor) KAV_SYMBOL(ParallelExecutor_poll);
ParallelExecutorTask* ParallelExecutor_pollMillis(ParallelExecutor* executor, int32_t millis)
    KAV_SYMBOL(ParallelExecutor_pollMillis);

// -1 for a null executor, and when a Pel runs the tasks.
int32_t ParallelExecutor_getNumberOfTasks(ParallelExecutor* executor)
    KAV_SYMBOL(ParallelExecutor_getNumberOfTasks);
int32_t ParallelExecutor_getNumberOfWaitingTasks(ParallelExecutor* executor)
    KAV_SYMBOL(ParallelExecutor_getNumberOfWaitingTasks);
int32_t ParallelExecutor_getNumberOfFinishedTasks(ParallelExecutor* executor)
    KAV_SYMBOL(ParallelExecutor_getNumberOfFinishedTasks);

}  // namespace KAV_ENGINE
