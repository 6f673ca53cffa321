// A bounded first-in first-out queue of pointers that any number of threads share.
#pragma once

#include <cstdint>

#include "concurrent/lock.h"
#include "core/engine.h"
#include "core/env.h"
#include "core/status.h"

namespace KAV_ENGINE {

struct LinkedBlockingQueue {
    Env* env;
    int32_t capacity;    // 0 until LinkedBlockingQueue_init
    void** nodes;        // a ring of capacity + 1 items
    int32_t head;        // the node before the first item
    int32_t tail;        // the last node
    AtomicInt32 count;   // of the items; the only thing that both sides read
    Lock putLock;        // guards tail
    Lock takeLock;       // guards head
    Condition notFull;   // on putLock
    Condition notEmpty;  // on takeLock
};

// The heap that the queue takes; -1 when that is beyond 31 bits.
int32_t LinkedBlockingQueue_getBufferSize(int32_t capacity) KAV_SYMBOL(LinkedBlockingQueue_getBufferSize);
Status construct_LinkedBlockingQueue(LinkedBlockingQueue* queue, Env* env)
    KAV_SYMBOL(construct_LinkedBlockingQueue);
Status LinkedBlockingQueue_init(LinkedBlockingQueue* queue, int32_t capacity)
    KAV_SYMBOL(LinkedBlockingQueue_init);
// Refuse with kInvalidState while items are queued.
Status LinkedBlockingQueue_recycle(LinkedBlockingQueue* queue) KAV_SYMBOL(LinkedBlockingQueue_recycle);
Status destruct_LinkedBlockingQueue(LinkedBlockingQueue* queue) KAV_SYMBOL(destruct_LinkedBlockingQueue);

// -1 for a null queue.
int32_t LinkedBlockingQueue_getCapacity(LinkedBlockingQueue* queue)
    KAV_SYMBOL(LinkedBlockingQueue_getCapacity);
int32_t LinkedBlockingQueue_size(LinkedBlockingQueue* queue) KAV_SYMBOL(LinkedBlockingQueue_size);

// Return 1 when the item, which is not null, was queued: put waits for room, offer does not, offerMillis
// waits for at most `millis` milliseconds.
int32_t LinkedBlockingQueue_put(LinkedBlockingQueue* queue, void* item) KAV_SYMBOL(LinkedBlockingQueue_put);
int32_t LinkedBlockingQueue_offer(LinkedBlockingQueue* queue, void* item)
    KAV_SYMBOL(LinkedBlockingQueue_offer);
int32_t LinkedBlockingQueue_offerMillis(LinkedBlockingQueue* queue, void* item, int32_t millis)
    KAV_SYMBOL(LinkedBlockingQueue_offerMillis);

// Return the first item, or null: take waits for one, poll does not, pollMillis for at most `millis`.
void* LinkedBlockingQueue_take(LinkedBlockingQueue* queue) KAV_SYMBOL(LinkedBlockingQueue_take);
void* LinkedBlockingQueue_poll(LinkedBlockingQueue* queue) KAV_SYMBOL(LinkedBlockingQueue_poll);
void* LinkedBlockingQueue_pollMillis(LinkedBlockingQueue* queue, int32_t millis)
    KAV_SYMBOL(LinkedBlockingQueue_pollMillis);

}  // namespace KAV_ENGINE
