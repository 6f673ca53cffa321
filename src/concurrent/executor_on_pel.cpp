#include "concurrent/executor_on_pel.h"

#include <algorithm>
#include <cstring>

#include "concurrent/pel_kernel.h"
#include "core/heap.h"

namespace KAV_ENGINE {

// The tasks that were forked on a Pel since the last join.
struct ParallelExecutorTaskPool {
    struct Slot {
        TaskFunction function;
        void* args;
        PelEvent event;
        int32_t isQueued;
    };
    int32_t capacity;
    AtomicInt32 used;
    Slot slots[1];  // `capacity` of them
};

namespace {

using Slot = ParallelExecutorTaskPool::Slot;

Status runSlot(Slot* slot, PelWorkerContext*) {
    return slot->function(slot->args);
}

}  // namespace

Status initOnPel(ParallelExecutor* executor, int32_t queueCapacity) {
    const int64_t capacity = int64_t{2} * queueCapacity;
    const int64_t size = int64_t{sizeof(ParallelExecutorTaskPool)} + (capacity - 1) * int64_t{sizeof(Slot)};
    HeapBlock<uint8_t> block(&executor->env->heap, size);
    if (!block) return kOutOfMemory;
    std::memset(block.get(), 0, static_cast<size_t>(size));
    executor->taskPool = reinterpret_cast<ParallelExecutorTaskPool*>(block.release());
    executor->taskPool->capacity = static_cast<int32_t>(capacity);
    return kOk;
}

Status forkOnPel(ParallelExecutor* executor, TaskFunction function, const void* args, uint32_t argsSize) {
    ParallelExecutorTaskPool* pool = executor->taskPool;
    if (!pool || !atomicGet(&executor->pel->initialised)) return kInvalidState;
    HeapBlock<uint8_t> copy(&executor->env->heap, argsSize);
    if (!copy) return kOutOfMemory;
    if (argsSize > 0) std::memcpy(copy.get(), args, argsSize);

    const int32_t index = AtomicInt32_getAndIncrement(&pool->used);
    if (index >= pool->capacity) {
        AtomicInt32_getAndDecrement(&pool->used);
        return kInvalidState;
    }
    Slot* slot = &pool->slots[index];
    *slot = {function, copy.get(), 0, 0};
    const Status status = Pel_enqueueTask(executor->pel, &asTask<runSlot>, slot, 0, nullptr, &slot->event);
    if (status != kOk) return status;
    slot->isQueued = 1;
    copy.release();
    return kOk;
}

Status joinOnPel(ParallelExecutor* executor, uint32_t* results) {
    ParallelExecutorTaskPool* pool = executor->taskPool;
    if (!pool) return kOk;
    Status status = kOk;
    // A task that forks others does so before it ends, so the slots behind it are filled when it has been
    // awaited.
    for (int32_t i = 0; i < std::min(atomicGet(&pool->used), pool->capacity); ++i) {
        Slot* slot = &pool->slots[i];
        if (!slot->isQueued) continue;
        uint32_t result = 0;
        status |= pelWait(executor->pel, 1, &slot->event);
        status |= Pel_getEventInfo(executor->pel, slot->event, 0, &result);
        status |= Pel_releaseEvent(executor->pel, slot->event);
        Heap2_free(&executor->env->heap, slot->args);
        *results |= result;
    }
    AtomicInt32_getAndSet(&pool->used, 0);
    return status;
}

}  // namespace KAV_ENGINE
