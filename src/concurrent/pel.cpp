// The life cycle of a Pel, its workers, and the events of its commands.
#include "concurrent/pel.h"

#include <sched.h>

#include <algorithm>
#include <cstring>

#include "concurrent/pel_internal.h"
#include "concurrent/pel_kernel.h"

namespace KAV_ENGINE {
namespace {

constexpr PelEvent kSlotMask = kPelCommands - 1;
constexpr uint32_t kAllProcessors = 0xFFFFFFFF;

// Ends the list of a complete command, which nobody can wait for any more.
PelDependent completeMark;

void setDefaults(PelParams* params) {
    params->numWorkers = 0;
    params->cpuMask = 0;
    params->callerRestoreMask = 0;
    params->callerParticipates = 1;
    params->pinEachWorker = 0;
    params->stealOnly = 0;
    params->waitTimeoutMillis = 3000;
}

bool isInitialised(const Pel* pel) {
    return pel && atomicGet(&pel->initialised);
}

// Workers

// The worker that the calling thread is, or -1 for a thread that only waits.
int32_t findWorkerIndex(const Pel* pel) {
    const pthread_t self = pthread_self();
    for (int32_t i = 0; i < pel->numThreads; ++i) {
        if (pthread_equal(pel->workerTable[i].thread, self)) return pel->workerTable[i].workerIndex;
    }
    return pel->activeParams.callerParticipates ? 0 : -1;
}

Status workerMain(void* arg) {
    Pel* pel = static_cast<Pel*>(arg);
    const PelParams& params = pel->activeParams;
    const int32_t index = AtomicInt32_getAndIncrement(&pel->nextWorkerIndex);
    pel->workerTable[params.callerParticipates ? index - 1 : index] = {pthread_self(), index};
    AtomicInt32_getAndIncrement(&pel->workersReady);
    if (params.onThreadStart) params.onThreadStart(params.threadHookArg);

    const auto hasWork = [pel] { return __atomic_load_n(&pel->readyHead, __ATOMIC_RELAXED) != nullptr; };
    bool lingers = false;
    Status status = Lock_lock(&pel->queueLock);
    while (status == kOk && pel->readyHead != &pel->stopMarker) {
        if (pel->readyHead) {
            runFirstCommand(pel, index);
            status = Lock_lock(&pel->queueLock);
            lingers = true;
        } else if (lingers) {
            lingers = linger(&pel->queueLock, hasWork);
        } else {
            status = Condition_await(&pel->workAvailable);
        }
    }
    Lock_unlock(&pel->queueLock);

    if (params.onThreadExit) params.onThreadExit(params.threadHookArg);
    return status;
}

// Whatever is still queued never runs.
Status stopWorkers(Pel* pel) {
    {
        ScopedLock guard(&pel->queueLock);
        setReadyHead(pel, &pel->stopMarker);
        pel->readyTail = &pel->stopMarker;
        Condition_signalAll(&pel->workAvailable);
    }
    return joinThreads(pel->threads, pel->numThreads);
}

Status initLocks(Pel* pel) {
    Status status = kOk;
    for (Lock* lock : {&pel->eventLock, &pel->queueLock, &pel->stealLock}) {
        if (status == kOk) status = Lock_init(lock, kRecursiveLock);
    }
    if (status == kOk) status = Condition_init(&pel->workAvailable, &pel->queueLock);
    if (status == kOk) status = Condition_init(&pel->eventCompleted, &pel->eventLock);
    return status;
}

Status recycleLocks(Pel* pel) {
    Status first = kOk;
    const auto keepFirst = [&](Status status) {
        if (first == kOk) first = status;
    };
    for (Condition* condition : {&pel->eventCompleted, &pel->workAvailable})
        keepFirst(Condition_recycle(condition));
    for (Lock* lock : {&pel->stealLock, &pel->queueLock, &pel->eventLock}) keepFirst(Lock_recycle(lock));
    return first;
}

// The highest processor of the mask comes first; a short list repeats.
void listProcessors(Pel* pel) {
    const PelParams& params = pel->activeParams;
    const uint32_t mask = params.cpuMask            ? params.cpuMask
                          : params.numWorkers >= 32 ? kAllProcessors
                                                    : (1u << params.numWorkers) - 1;
    int32_t count = 0;
    for (int32_t cpu = 31; cpu >= 0; --cpu) {
        if (mask >> cpu & 1) pel->cpuList[count++] = static_cast<uint8_t>(cpu);
    }
    for (int32_t i = count; i < 32; ++i) pel->cpuList[i] = pel->cpuList[i - count];
}

void resetCommands(Pel* pel) {
    for (int32_t i = 0; i < kPelCommands; ++i) pel->commands[i].id = static_cast<PelEvent>(i) + 1;
    pel->nextId = 0;
    pel->freeCount = kPelCommands;
    pel->submittedCount = pel->dequeuedCount = pel->completedCount = 0;
    pel->stopMarker = {};
    pel->readyHead = pel->readyTail = nullptr;

    for (int32_t i = 0; i < kPelDependents; ++i) {
        pel->nodes[i].next = i + 1 < kPelDependents ? &pel->nodes[i + 1] : nullptr;
    }
    pel->freeNodes = pel->nodes;

    const int32_t blockSize = pel->activeParams.numWorkers;
    pel->freeRangeBlocks = -1;
    for (int32_t block = (kPelRanges / blockSize - 1) * blockSize; block >= 0; block -= blockSize) {
        pel->rangeArea[block].start = pel->freeRangeBlocks;
        pel->freeRangeBlocks = block;
    }
}

// Commands, all under eventLock

PelCommand* slotOf(Pel* pel, PelEvent event) {
    return &pel->commands[event & kSlotMask];
}

// Null for an event whose command was freed.
PelCommand* findCommand(Pel* pel, PelEvent event) {
    PelCommand* command = slotOf(pel, event);
    return command->id == event ? command : nullptr;
}

bool isComplete(const PelCommand* command) {
    return command->dependents == &completeMark;
}

PelCommand* findIncomplete(Pel* pel, PelEvent event) {
    PelCommand* command = findCommand(pel, event);
    return command && !isComplete(command) ? command : nullptr;
}

PelCommand* allocateCommand(Pel* pel) {
    // A free record's id does not fit its slot.
    while (((slotOf(pel, pel->nextId)->id ^ pel->nextId) & kSlotMask) == 0) ++pel->nextId;
    PelCommand* command = slotOf(pel, pel->nextId);
    *command = {};
    command->id = pel->nextId++;
    --pel->freeCount;
    return command;
}

void freeCommand(Pel* pel, PelCommand* command) {
    ++command->id;
    ++pel->freeCount;
}

void queueCommand(Pel* pel, PelCommand* command) {
    ScopedLock guard(&pel->queueLock);
    if (pel->readyHead) {
        pel->readyTail->next = command;
    } else {
        setReadyHead(pel, command);
        Condition_signalAll(&pel->workAvailable);
    }
    pel->readyTail = command;
}

void addDependent(Pel* pel, PelCommand* command, PelCommand* dependent) {
    if (command->dependents && command->dependentsTail->command == dependent)
        return;  // the event is listed twice
    PelDependent* node = pel->freeNodes;
    pel->freeNodes = node->next;
    *node = {nullptr, dependent};
    (command->dependents ? command->dependentsTail->next : command->dependents) = node;
    command->dependentsTail = node;
    ++dependent->pending;
}

bool hasFreeNodes(const Pel* pel, int32_t count) {
    const PelDependent* node = pel->freeNodes;
    for (; count > 0 && node; --count) node = node->next;
    return count == 0;
}

// Waiting

// What stands between a waiting thread and its aim.
enum Outstanding : uint32_t { kNothing = 0, kQueued = 1, kRunning = 2 };

uint32_t outstandingOf(const PelCommand* command) {
    if (!command) return kNothing;
    const bool taken = command->next == command;
    return (taken ? kNothing : kQueued) | (taken || command->ranges ? kRunning : kNothing);
}

// Waits, with eventLock held, until outstanding() is kNothing. A worker or a participating caller runs queued
// commands while its own are among them. When the Pel stops, only what still runs is waited for.
template <class Test>
Status waitUntilNothing(Pel* pel, Test outstanding) {
    const int32_t worker = findWorkerIndex(pel);
    bool lingers = true;
    for (;;) {
        Lock_lock(&pel->queueLock);
        const uint32_t work = outstanding();
        const bool stopped = !isInitialised(pel);
        if (work & kQueued && worker >= 0 && !stopped && pel->readyHead) {
            Lock_unlock(&pel->eventLock);
            runFirstCommand(pel, worker);
            Lock_lock(&pel->eventLock);
            continue;
        }
        Lock_unlock(&pel->queueLock);
        if (work == kNothing || (stopped && !(work & kRunning))) return kOk;
        if (lingers) {
            const int32_t completed = pel->completedCount;
            lingers = linger(&pel->eventLock, [=] { return atomicGet(&pel->completedCount) != completed; });
        } else {
            const Status status =
                Condition_awaitMillis(&pel->eventCompleted, pel->activeParams.waitTimeoutMillis);
            if (status != kOk) return status;
        }
    }
}

void restoreCallerAffinity(Pel* pel) {
    const PelParams& params = pel->activeParams;
    if (!params.callerParticipates || !(params.pinEachWorker || params.cpuMask) || findWorkerIndex(pel) != 0)
        return;
    Syscall_setThreadAffinityMask(pel->env,
                                  params.callerRestoreMask ? params.callerRestoreMask : kAllProcessors);
}

Status submit(Pel* pel, PelRunner runner, void* arg, int32_t globalSize, int32_t numWaitEvents,
              const PelEvent* waitList, PelEvent* event) {
    ScopedLock guard(&pel->eventLock);
    const auto roomOutstanding = [&]() -> uint32_t {
        int32_t nodes = 0;
        for (int32_t i = 0; i < numWaitEvents; ++i) nodes += findIncomplete(pel, waitList[i]) != nullptr;
        return pel->freeCount > 0 && hasFreeNodes(pel, nodes) ? kNothing : kQueued;
    };
    const Status status = waitUntilNothing(pel, roomOutstanding);
    if (status != kOk || !isInitialised(pel)) return status;

    PelCommand* command = allocateCommand(pel);
    command->runner = runner;
    command->arg = arg;
    command->globalSize = globalSize;
    for (int32_t i = 0; i < numWaitEvents; ++i) {
        PelCommand* awaited = findIncomplete(pel, waitList[i]);
        if (awaited) addDependent(pel, awaited, command);
    }
    ++pel->submittedCount;
    if (event) {
        *event = command->id;
        command->refCount = 1;
    }
    if (command->pending == 0) {
        queueCommand(pel, command);
        Condition_signalAll(&pel->eventCompleted);
    }
    return kOk;
}

bool isValid(const PelKernelDesc* desc, int32_t numWaitEvents, const PelEvent* waitList) {
    return desc && desc->runner && numWaitEvents >= 0 && (numWaitEvents == 0 || waitList);
}

}  // namespace

int32_t Pel_getBufferSize() {
    return 4 * Lock_getBufferSize(kRecursiveLock) + 2 * Condition_getBufferSize() +
           kPelThreads * Thread_getBufferSize();
}

Status construct_Pel(Pel* pel, Env* env) {
    if (!pel) return kInvalidArgument;
    std::memset(pel, 0, sizeof *pel);
    pel->env = env;
    for (Lock* lock : {&pel->eventLock, &pel->queueLock, &pel->stealLock}) construct_Lock(lock, env);
    for (Condition* condition : {&pel->workAvailable, &pel->eventCompleted})
        construct_Condition(condition, env);
    for (Thread& thread : pel->threads) construct_Thread(&thread, env);
    return Pel_resetParams(pel);
}

Status destruct_Pel(Pel* pel) {
    const Status status = Pel_recycle(pel);
    if (status == kOk) std::memset(pel, 0, sizeof *pel);
    return status;
}

Status Pel_resetParams(Pel* pel) {
    if (!pel) return kInvalidArgument;
    setDefaults(&pel->params);
    return kOk;
}

Status Pel_getParams(Pel* pel, PelParams* params) {
    if (!params) return kInvalidArgument;
    if (isInitialised(pel)) {
        *params = pel->activeParams;
    } else {
        setDefaults(params);
        params->numWorkers = 1;
    }
    return kOk;
}

Status Pel_init(Pel* pel) {
    Status status = Pel_recycle(pel);
    if (status != kOk) return status;

    PelParams& params = pel->activeParams;
    params = pel->params;
    if (params.numWorkers < 1)
        params.numWorkers = std::min(Syscall_getNumberOfProcessors(pel->env), kPelThreads);
    const int32_t numThreads = params.callerParticipates ? params.numWorkers - 1 : params.numWorkers;
    if (numThreads > kPelThreads) return kInvalidArgument;

    listProcessors(pel);
    resetCommands(pel);
    pel->workersReady = 0;
    pel->nextWorkerIndex = params.callerParticipates ? 1 : 0;
    pel->numThreads = 0;
    status = initLocks(pel);
    if (status == kOk) status = startThreads(pel->threads, &pel->numThreads, numThreads, workerMain, pel);
    if (status != kOk) {
        status |= stopWorkers(pel);
        recycleLocks(pel);
        return status;
    }
    while (atomicGet(&pel->workersReady) < numThreads) sched_yield();
    AtomicInt32_getAndSet(&pel->initialised, 1);
    return kOk;
}

Status Pel_recycle(Pel* pel) {
    if (!pel) return kInvalidArgument;
    if (!AtomicInt32_getAndSet(&pel->initialised, 0)) return kOk;
    {
        ScopedLock guard(&pel->eventLock);
        Condition_signalAll(&pel->eventCompleted);  // kernels that wait for dropped commands go on
    }
    const Status stopped = stopWorkers(pel);
    const Status released = recycleLocks(pel);
    return stopped != kOk ? stopped : released;
}

int32_t Pel_getNumberOfWorkers(Pel* pel) {
    return isInitialised(pel) ? pel->activeParams.numWorkers : 1;
}

Status Pel_enqueueKernel(Pel* pel, const PelKernelDesc* desc, void* arg, int32_t globalSize,
                         int32_t numWaitEvents, const PelEvent* waitList, PelEvent* event) {
    constexpr int32_t kSmallest = kPelKinds ? 0 : 1;
    if (!isValid(desc, numWaitEvents, waitList) || globalSize < kSmallest) return kInvalidArgument;
    if (!pel) return globalSize == 0 ? kOk : runInline(desc, arg, globalSize, kPelPerItem);
    if (!isInitialised(pel)) return kOk;
    // No items make a barrier: a task without a runner.
    return submit(pel, globalSize == 0 ? nullptr : desc->runner, arg, globalSize, numWaitEvents, waitList,
                  event);
}

Status Pel_enqueueTask(Pel* pel, const PelKernelDesc* desc, void* arg, int32_t numWaitEvents,
                       const PelEvent* waitList, PelEvent* event) {
    if (!isValid(desc, numWaitEvents, waitList)) return kInvalidArgument;
    if (!pel) return runInline(desc, arg, 0, kPelTask);
    if (!isInitialised(pel)) return kOk;
    return submit(pel, desc->runner, arg, 0, numWaitEvents, waitList, event);
}

Status Pel_retainEvent(Pel* pel, PelEvent event) {
    if (!isInitialised(pel)) return kOk;
    ScopedLock guard(&pel->eventLock);
    PelCommand* command = findCommand(pel, event);
    if (!command || command->refCount < 1) return kInvalidState;
    ++command->refCount;
    return kOk;
}

Status Pel_releaseEvent(Pel* pel, PelEvent event) {
    if (!isInitialised(pel)) return kOk;
    ScopedLock guard(&pel->eventLock);
    PelCommand* command = findCommand(pel, event);
    if (!command || command->refCount < 1) return kInvalidState;
    if (--command->refCount == 0 && isComplete(command)) {
        freeCommand(pel, command);
        Condition_signalAll(&pel->eventCompleted);
    }
    return kOk;
}

Status Pel_getEventInfo(Pel* pel, PelEvent event, int32_t param, uint32_t* result) {
    if (param != 0 || !result) return kInvalidArgument;
    *result = 0;
    if (!isInitialised(pel)) return kOk;
    ScopedLock guard(&pel->eventLock);
    const PelCommand* command = findCommand(pel, event);
    if (!command) return kInvalidState;
    *result = static_cast<uint32_t>(isComplete(command) ? command->result : kPending);
    return kOk;
}

Status Pel_getEventProfilingInfo(Pel*, PelEvent, uint32_t param, double* time) {
    if (param > 3 || !time) return kInvalidArgument;
    *time = 0.0;
    return kOk;
}

Status Pel_waitForEvents(Pel* pel, int32_t count, const PelEvent* events) {
    if (count < 1 || !events) return kInvalidArgument;
    if (!isInitialised(pel)) return kOk;
    Status status;
    {
        ScopedLock guard(&pel->eventLock);
        status = waitUntilNothing(pel, [&] {
            uint32_t outstanding = kNothing;
            for (int32_t i = 0; i < count; ++i) outstanding |= outstandingOf(findIncomplete(pel, events[i]));
            return outstanding;
        });
    }
    restoreCallerAffinity(pel);
    return status;
}

Status Pel_finish(Pel* pel) {
    if (!isInitialised(pel)) return kOk;
    Status status;
    {
        ScopedLock guard(&pel->eventLock);
        status = waitUntilNothing(pel, [&]() -> uint32_t {
            if (pel->submittedCount != pel->dequeuedCount) return kQueued;
            return pel->submittedCount != pel->completedCount ? kRunning : kNothing;
        });
    }
    restoreCallerAffinity(pel);
    return status;
}

void completeCommand(Pel* pel, PelCommand* command) {
    ScopedLock guard(&pel->eventLock);
    for (PelDependent* node = command->dependents; node; node = node->next) {
        node->command->result |= command->result;
        if (--node->command->pending == 0) queueCommand(pel, node->command);
    }
    if (command->dependents) {
        command->dependentsTail->next = pel->freeNodes;
        pel->freeNodes = command->dependents;
    }
    command->dependents = &completeMark;
    AtomicInt32_incrementAndGet(&pel->completedCount);
    if (command->refCount == 0) freeCommand(pel, command);
    Condition_signalAll(&pel->eventCompleted);
}

Status pelWait(Pel* pel, int32_t count, const PelEvent* events) {
    Status status;
    do {
        status = Pel_waitForEvents(pel, count, events);
    } while (status == kTimedOut);
    return status;
}

}  // namespace KAV_ENGINE
