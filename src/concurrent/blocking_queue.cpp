#include "concurrent/blocking_queue.h"

#include <algorithm>
#include <limits>

namespace KAV_ENGINE {
namespace {

constexpr int32_t kForever = -1;

Status pause(Condition* condition, int32_t millis) {
    if (millis == kForever) return Condition_await(condition);
    return millis == 0 ? kTimedOut : Condition_awaitMillis(condition, millis);
}

void signalUnder(Lock* lock, Condition* condition) {
    ScopedLock guard(lock);
    Condition_signal(condition);
}

int32_t nodeAfter(const LinkedBlockingQueue* queue, int32_t node) {
    return node == queue->capacity ? 0 : node + 1;
}

// A thread never holds both locks: it signals the other side after it has left its own. A signal wakes one
// thread, which passes it on while there is more room or there are more items.
int32_t insert(LinkedBlockingQueue* queue, void* item, int32_t millis) {
    if (!queue || !item) return 0;
    int32_t before;
    {
        ScopedLock guard(&queue->putLock);
        if (guard.status() != kOk) return 0;
        while (atomicGet(&queue->count) >= queue->capacity) {
            if (pause(&queue->notFull, millis) != kOk) return 0;
        }
        queue->tail = nodeAfter(queue, queue->tail);
        queue->nodes[queue->tail] = item;
        before = AtomicInt32_getAndIncrement(&queue->count);
        if (before + 1 < queue->capacity) Condition_signal(&queue->notFull);
    }
    if (before == 0) signalUnder(&queue->takeLock, &queue->notEmpty);
    return 1;
}

void* remove(LinkedBlockingQueue* queue, int32_t millis) {
    if (!queue) return nullptr;
    void* item;
    int32_t before;
    {
        ScopedLock guard(&queue->takeLock);
        if (guard.status() != kOk) return nullptr;
        const auto hasItems = [queue] { return atomicGet(&queue->count) > 0; };
        bool lingers = millis == kForever;
        while (!hasItems()) {
            if (lingers) {
                lingers = linger(&queue->takeLock, hasItems);
            } else if (pause(&queue->notEmpty, millis) != kOk) {
                return nullptr;
            }
        }
        queue->head = nodeAfter(queue, queue->head);
        item = queue->nodes[queue->head];
        before = AtomicInt32_getAndDecrement(&queue->count);
        if (before > 1) Condition_signal(&queue->notEmpty);
    }
    if (before == queue->capacity) signalUnder(&queue->putLock, &queue->notFull);
    return item;
}

}  // namespace

int32_t LinkedBlockingQueue_getBufferSize(int32_t capacity) {
    constexpr int64_t kNodeSize = 8;
    const int64_t size = 2 * Lock_getBufferSize(kRecursiveLock) + kNodeSize * (int64_t{capacity} + 2) +
                         2 * Condition_getBufferSize();
    return size <= std::numeric_limits<int32_t>::max() ? static_cast<int32_t>(size) : -1;
}

Status construct_LinkedBlockingQueue(LinkedBlockingQueue* queue, Env* env) {
    *queue = {};
    queue->env = env;
    for (Lock* lock : {&queue->putLock, &queue->takeLock}) construct_Lock(lock, env);
    for (Condition* condition : {&queue->notFull, &queue->notEmpty}) construct_Condition(condition, env);
    return kOk;
}

Status LinkedBlockingQueue_init(LinkedBlockingQueue* queue, int32_t capacity) {
    if (!queue || capacity < 1) return kInvalidArgument;
    Status status = LinkedBlockingQueue_recycle(queue);
    if (status != kOk) return status;

    HeapBlock<void*> nodes(&queue->env->heap, int64_t{capacity} + 1);
    if (!nodes) return kOutOfMemory;
    status = Lock_init(&queue->putLock, kRecursiveLock);
    if (status == kOk) status = Lock_init(&queue->takeLock, kRecursiveLock);
    if (status == kOk) status = Condition_init(&queue->notFull, &queue->putLock);
    if (status == kOk) status = Condition_init(&queue->notEmpty, &queue->takeLock);
    if (status != kOk) return status;
    queue->nodes = nodes.release();
    queue->capacity = capacity;
    return kOk;
}

Status LinkedBlockingQueue_recycle(LinkedBlockingQueue* queue) {
    if (!queue) return kInvalidArgument;
    Env* env = queue->env;
    const Status status = destruct_LinkedBlockingQueue(queue);
    return status != kOk ? status : construct_LinkedBlockingQueue(queue, env);
}

Status destruct_LinkedBlockingQueue(LinkedBlockingQueue* queue) {
    if (!queue) return kInvalidArgument;
    if (atomicGet(&queue->count) > 0) return kInvalidState;
    Status status = kOk;
    for (Condition* condition : {&queue->notFull, &queue->notEmpty}) status |= destruct_Condition(condition);
    for (Lock* lock : {&queue->putLock, &queue->takeLock}) status |= destruct_Lock(lock);
    if (queue->nodes) Heap2_free(&queue->env->heap, queue->nodes);
    *queue = {};
    return status;
}

int32_t LinkedBlockingQueue_getCapacity(LinkedBlockingQueue* queue) {
    return queue ? queue->capacity : -1;
}
int32_t LinkedBlockingQueue_size(LinkedBlockingQueue* queue) {
    return queue ? atomicGet(&queue->count) : -1;
}

int32_t LinkedBlockingQueue_put(LinkedBlockingQueue* queue, void* item) {
    return insert(queue, item, kForever);
}
int32_t LinkedBlockingQueue_offer(LinkedBlockingQueue* queue, void* item) {
    return insert(queue, item, 0);
}
int32_t LinkedBlockingQueue_offerMillis(LinkedBlockingQueue* queue, void* item, int32_t millis) {
    return insert(queue, item, std::max(millis, 0));
}

void* LinkedBlockingQueue_take(LinkedBlockingQueue* queue) {
    return remove(queue, kForever);
}
void* LinkedBlockingQueue_poll(LinkedBlockingQueue* queue) {
    return remove(queue, 0);
}
void* LinkedBlockingQueue_pollMillis(LinkedBlockingQueue* queue, int32_t millis) {
    return remove(queue, std::max(millis, 0));
}

}  // namespace KAV_ENGINE
