// How the commands of a Pel are run: cut into one range for each worker, shared and stolen.
#include <algorithm>

#include "concurrent/pel.h"
#include "concurrent/pel_internal.h"
#include "concurrent/pel_kernel.h"

namespace KAV_ENGINE {
namespace {

int32_t get(const int32_t* value) {
    return __atomic_load_n(value, __ATOMIC_RELAXED);
}

int32_t itemsLeft(const PelRange* range) {
    return get(&range->end) - get(&range->start);
}

// Null when every block is in use.
PelRange* takeRangeBlock(Pel* pel, int32_t globalSize) {
    if (pel->freeRangeBlocks < 0) return nullptr;
    PelRange* ranges = &pel->rangeArea[pel->freeRangeBlocks];
    pel->freeRangeBlocks = ranges->start;

    const int64_t workers = pel->activeParams.numWorkers;
    for (int64_t i = 0; i < workers; ++i) {
        if (pel->activeParams.stealOnly) {
            ranges[i] = {0, i == 0 ? globalSize : 0};
        } else {
            ranges[i] = {static_cast<int32_t>(globalSize * i / workers),
                         static_cast<int32_t>(globalSize * (i + 1) / workers)};
        }
    }
    return ranges;
}

void giveRangeBlock(Pel* pel, PelRange* ranges) {
    ranges->start = pel->freeRangeBlocks;
    pel->freeRangeBlocks = static_cast<int32_t>(ranges - pel->rangeArea);
}

// Moves the lower half of the longest range that another worker has left to the range of `thief`, which is
// spent. False when there is nothing to steal.
bool steal(Pel* pel, PelRange* ranges, int32_t thief) {
    const int32_t workers = pel->activeParams.numWorkers;
    ScopedLock guard(&pel->stealLock);
    for (;;) {
        PelRange* victim = nullptr;
        int32_t most = 0;
        for (int32_t k = 1; k < workers; ++k) {
            PelRange* range = &ranges[(thief + k) % workers];
            if (itemsLeft(range) > most) {
                victim = range;
                most = itemsLeft(range);
            }
        }
        if (!victim) return false;

        // The victim goes on claiming items; nobody else can change its range now.
        const int32_t end = get(&victim->end);
        int32_t start = get(&victim->start);
        while (start < end) {
            const int32_t middle = start + (end - start + 1) / 2;
            if (__atomic_compare_exchange_n(&victim->start, &start, middle, false, __ATOMIC_SEQ_CST,
                                            __ATOMIC_RELAXED)) {
                __atomic_store_n(&ranges[thief].end, middle, __ATOMIC_SEQ_CST);
                __atomic_store_n(&ranges[thief].start, start, __ATOMIC_SEQ_CST);
                return true;
            }
        }
    }
}

struct Run {
    PelWorkerContext context;
    const PelCommand* command;
    uint32_t mask;
    int32_t pinned;

    Status operator()(PelRange* range) {
        if (itemsLeft(range) <= 0) return kOk;
        return command->runner(&context, command->arg, &range->start, get(&range->end), mask, &pinned);
    }
};

Status runRanges(Pel* pel, Run* run) {
    PelRange* ranges = run->command->ranges;
    const int32_t worker = run->context.workerIndex;
    const int32_t workers = pel->activeParams.numWorkers;
    Status result = kOk;
    if (pel->activeParams.stealOnly) {
        PelRange* own = &ranges[worker];
        do {
            result |= (*run)(own);
            // A kernel that waits may run this command again inside itself, and steal for the same range: the
            // outer run must then find nothing left.
            __atomic_store_n(&own->start, run->context.globalSize, __ATOMIC_SEQ_CST);
        } while (steal(pel, ranges, worker));
    } else {
        for (int32_t k = 0; k < workers; ++k) result |= (*run)(&ranges[(worker + k) % workers]);
    }
    return result;
}

// The processors that a worker may use for a task or a range; 0 leaves it as it is.
uint32_t affinityOf(const Pel* pel, int32_t worker, bool isTask) {
    const PelParams& params = pel->activeParams;
    const bool toOne = params.pinEachWorker && !(isTask && params.cpuMask);
    return toOne ? 1u << pel->cpuList[worker] : params.cpuMask;
}

Status runCommand(Pel* pel, const PelCommand* command, int32_t worker) {
    const bool isTask = command->globalSize == 0;
    const uint32_t mask = affinityOf(pel, worker, isTask);
    const bool pinned = mask == 0 || Syscall_setThreadAffinityMask(pel->env, mask) == kOk;
    Run run = {{pel, worker, command->globalSize, command->id}, command, mask, isTask || pinned};
    if (command->ranges) return runRanges(pel, &run);
    PelRange all = {0, isTask ? 1 : command->globalSize};
    return run(&all);
}

void takeOffQueue(Pel* pel, PelCommand* command) {
    setReadyHead(pel, command->next);
    command->next = command;
    ++pel->dequeuedCount;
}

// The event is released before the wait. Kernels that run kernels pile such waits up, and finished commands
// that all of them still held would use the pool up.
Status runToEnd(Pel* pel, const PelKernelDesc* desc, void* arg, int32_t count) {
    PelEvent event = 0;
    Status status = Pel_enqueueKernel(pel, desc, arg, count, 0, nullptr, &event);
    if (status != kOk) return status;
    status = Pel_releaseEvent(pel, event);
    return status | pelWait(pel, 1, &event);
}

// A kernel whose results outlive its command.
struct Gathered {
    PelRunner runner;
    void* arg;
    Status results;

    static Status run(PelWorkerContext* context, void* arg, int32_t* next, int32_t end, uint32_t mask,
                      int32_t* pinned) {
        auto* self = static_cast<Gathered*>(arg);
        const Status result = self->runner(context, self->arg, next, end, mask, pinned);
        if (result != kOk) __atomic_fetch_or(&self->results, result, __ATOMIC_RELAXED);
        return result;
    }
};

}  // namespace

void runFirstCommand(Pel* pel, int32_t worker) {
    PelCommand* command = pel->readyHead;
    if (command->pending++ == 0) {
        if (command->globalSize > 0) command->ranges = takeRangeBlock(pel, command->globalSize);
        if (!command->ranges)
            takeOffQueue(pel, command);  // a task, or no block is free: one thread runs it all
    }

    const bool isBarrier = !command->runner;
    const bool dependencyFailed = command->result != kOk;  // nothing else leaves a result in a queued command
    if (!isBarrier && dependencyFailed) {
        command->result |= kSkipped;
    } else if (!isBarrier) {
        Lock_unlock(&pel->queueLock);
        const Status result = runCommand(pel, command, worker);
        Lock_lock(&pel->queueLock);
        command->result |= result;
    }

    if (pel->readyHead == command) takeOffQueue(pel, command);
    const bool isLast = --command->pending == 0;
    if (isLast && command->ranges) {
        giveRangeBlock(pel, command->ranges);
        command->ranges = nullptr;
    }
    Lock_unlock(&pel->queueLock);
    if (isLast) completeCommand(pel, command);
}

Status runInline(const PelKernelDesc* desc, void* arg, int32_t globalSize, PelKernelKind assumedKind) {
    PelWorkerContext context = {nullptr, 0, globalSize, 0};
    Status result = kOk;
    switch (kPelKinds ? desc->kind : assumedKind) {
        case kPelTask:
            return desc->kernel.task(arg, &context);
        case kPelPerItem:
            for (int32_t i = 0; i < std::max(globalSize, 1); ++i)
                result |= desc->kernel.item(arg, i, &context);
            return result;
        case kPelWholeRange:
            return desc->kernel.range(arg, 0, globalSize, &context);
        default:
            return kInvalidArgument;
    }
}

Status Pel_execute(Pel* pel, const PelKernelDesc* desc, void* arg, int32_t globalSize) {
    if (!pel || globalSize == 0 || !atomicGet(&pel->initialised)) {
        // Without items a Pel would queue a barrier; a null one only checks the arguments.
        return Pel_enqueueKernel(globalSize == 0 ? nullptr : pel, desc, arg, globalSize, 0, nullptr, nullptr);
    }
    return runToEnd(pel, desc, arg, globalSize);
}

Status runKernel(Pel* pel, const PelKernelDesc* desc, void* arg, int32_t count) {
    if (count == 0) return kOk;
    if (!pel || !atomicGet(&pel->initialised)) {
        return Pel_enqueueKernel(nullptr, desc, arg, count, 0, nullptr, nullptr);
    }
    static constexpr PelKernelDesc kGathering = {Gathered::run, {}, kPelPerItem};
    Gathered gathered = {desc->runner, arg, kOk};
    const Status status = runToEnd(pel, &kGathering, &gathered, count);
    return status | gathered.results;
}

}  // namespace KAV_ENGINE
