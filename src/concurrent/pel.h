// The kernel executor: a team of at most 16 worker threads that share the items of queued commands.
//
// The owner writes `params` between construct_Pel and Pel_init. Code that runs kernels uses the helpers of
// pel_kernel.h, which wait until the work has ended.
#pragma once

#include <pthread.h>

#include <cstdint>

#include "concurrent/lock.h"
#include "concurrent/thread.h"
#include "core/engine.h"
#include "core/env.h"
#include "core/status.h"

namespace KAV_ENGINE {

struct Pel;

// Names a command; 0 is a valid event. A completed command keeps its event until the last reference is
// released.
using PelEvent = uint32_t;

struct PelWorkerContext {
    Pel* pel;  // null when the work runs inline
    int32_t workerIndex;
    int32_t globalSize;  // 0 for a task
    PelEvent event;
};

enum PelKernelKind : int32_t { kPelTask = 0, kPelPerItem = 1, kPelWholeRange = 2 };

// Claims items from *next until `end`, runs each, and returns the OR of their results. A thread that is not
// *pinned yet is first pinned to `mask`. perItem and asTask in pel_kernel.h make the runner from a kernel.
using PelRunner = Status (*)(PelWorkerContext* context, void* arg, int32_t* next, int32_t end, uint32_t mask,
                             int32_t* pinned);

// The body that runs inline, without a Pel.
union PelKernel {
    Status (*item)(void* arg, int32_t index, PelWorkerContext* context);
    Status (*task)(void* arg, PelWorkerContext* context);
    Status (*range)(void* arg, int32_t begin, int32_t end, PelWorkerContext* context);
};

struct PelKernelDesc {
    PelRunner runner;
    PelKernel kernel;
    int32_t kind;  // read only where kPelKinds says so
};

struct PelParams {
    int32_t numWorkers;  // a participating caller included; below 1: the number of processors, at most 16
    uint32_t cpuMask;    // processors to use; 0: the lowest numWorkers
    uint32_t callerRestoreMask;  // affinity given back to a participating caller; 0: all processors
    int32_t callerParticipates;  // a thread that waits runs commands, as worker 0
    int32_t pinEachWorker;       // to one processor of its own
    int32_t stealOnly;           // all items start at worker 0 and spread by stealing
    int32_t waitTimeoutMillis;
    void* threadHookArg;
    void (*onThreadStart)(void* arg);
    void (*onThreadExit)(void* arg);
};

struct PelCommand;

struct PelDependent {
    PelDependent* next;
    PelCommand* command;
};

// The items that a worker has not claimed yet.
struct PelRange {
    int32_t start;
    int32_t end;
};

struct PelCommand {
    PelCommand* next;  // in the ready queue; the command itself once it was taken off
    PelEvent id;
    Status result;
    int32_t refCount;
    int32_t pending;  // dependencies; once queued, the threads that run it
    int32_t globalSize;
    PelRunner runner;
    void* arg;
    PelRange* ranges;          // one for each worker, while a command of several items runs
    PelDependent* dependents;  // the commands that wait for this one
    PelDependent* dependentsTail;
};

constexpr int32_t kPelThreads = 16;
constexpr int32_t kPelRanges = 256;

struct Pel {
    PelParams params;
    Env* env;
    AtomicInt32 initialised;
    PelParams activeParams;
    PelCommand commands[kPelCommands];
    PelCommand stopMarker;
    PelCommand* readyHead;
    PelCommand* readyTail;
    PelDependent* freeNodes;
    PelDependent nodes[kPelDependents];
    int32_t freeRangeBlocks;  // first pair of the first free block, or -1; a free block's first word links on
    PelRange rangeArea[kPelRanges];
    int32_t numThreads;
    AtomicInt32 nextWorkerIndex;
    int32_t freeCount;
    PelEvent nextId;
    int32_t submittedCount;
    int32_t dequeuedCount;
    AtomicInt32 completedCount;
    uint8_t cpuList[32];
    Lock eventLock;  // taken before queueLock
    Lock queueLock;
    Lock stealLock;
    Condition workAvailable;   // on queueLock
    Condition eventCompleted;  // on eventLock; also tells waiting threads of new work
    Thread threads[kPelThreads];
    struct {
        pthread_t thread;
        int32_t workerIndex;
    } workerTable[kPelThreads];
    AtomicInt32 workersReady;
};

int32_t Pel_getBufferSize() KAV_SYMBOL(Pel_getBufferSize);
Status construct_Pel(Pel* pel, Env* env) KAV_SYMBOL(construct_Pel);
Status destruct_Pel(Pel* pel) KAV_SYMBOL(destruct_Pel);
Status Pel_resetParams(Pel* pel) KAV_SYMBOL(Pel_resetParams);
Status Pel_getParams(Pel* pel, PelParams* params) KAV_SYMBOL(Pel_getParams);
// Starts the workers; all events of an earlier start are void.
Status Pel_init(Pel* pel) KAV_SYMBOL(Pel_init);
// Stops and joins the workers; commands that still wait are dropped.
Status Pel_recycle(Pel* pel) KAV_SYMBOL(Pel_recycle);
// 1 for a Pel that is null or not initialised.
int32_t Pel_getNumberOfWorkers(Pel* pel) KAV_SYMBOL(Pel_getNumberOfWorkers);

// All calls below run the work inline for a null Pel, and do nothing for one that is not initialised.

// Runs the items and returns when all are done: 0, not the kernels' results (see runKernel).
Status Pel_execute(Pel* pel, const PelKernelDesc* desc, void* arg, int32_t globalSize)
    KAV_SYMBOL(Pel_execute);

// Queue work that starts when the listed events are complete; a failed one skips it. `event`, when not null,
// receives a reference that the caller releases.
Status Pel_enqueueKernel(Pel* pel, const PelKernelDesc* desc, void* arg, int32_t globalSize,
                         int32_t numWaitEvents, const PelEvent* waitList, PelEvent* event)
    KAV_SYMBOL(Pel_enqueueKernel);
Status Pel_enqueueTask(Pel* pel, const PelKernelDesc* desc, void* arg, int32_t numWaitEvents,
                       const PelEvent* waitList, PelEvent* event) KAV_SYMBOL(Pel_enqueueTask);

// kInvalidState for an event that was released.
Status Pel_retainEvent(Pel* pel, PelEvent event) KAV_SYMBOL(Pel_retainEvent);
Status Pel_releaseEvent(Pel* pel, PelEvent event) KAV_SYMBOL(Pel_releaseEvent);
// `param` is 0. `result` receives the OR of the command's results, or kPending.
Status Pel_getEventInfo(Pel* pel, PelEvent event, int32_t param, uint32_t* result)
    KAV_SYMBOL(Pel_getEventInfo);
// No times are recorded: always 0.0.
Status Pel_getEventProfilingInfo(Pel* pel, PelEvent event, uint32_t param, double* time)
    KAV_SYMBOL(Pel_getEventProfilingInfo);

// Return kTimedOut when waitTimeoutMillis pass without a completion, while the work goes on (see pelWait).
Status Pel_waitForEvents(Pel* pel, int32_t count, const PelEvent* events) KAV_SYMBOL(Pel_waitForEvents);
Status Pel_finish(Pel* pel) KAV_SYMBOL(Pel_finish);

}  // namespace KAV_ENGINE
