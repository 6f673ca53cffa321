// A priority queue: the greatest element stands in front.
#pragma once

#include <cstdint>

#include "containers/array_list.h"
#include "core/engine.h"
#include "core/env.h"
#include "core/status.h"

namespace KAV_ENGINE {

// At least 0 when `a` may stay in front of `b`.
using ElementCompare = int32_t (*)(const void* a, const void* b, int32_t elementSize, void* data);

struct PriorityQueue {
    ArrayList list;
    ElementCompare compare;  // null: the larger first int32 of the elements
};

Status construct_PriorityQueue(PriorityQueue* queue, Env* env, int32_t elementSize)
    KAV_SYMBOL(construct_PriorityQueue);
Status destruct_PriorityQueue(PriorityQueue* queue) KAV_SYMBOL(destruct_PriorityQueue);
Status PriorityQueue_setElementFunc(PriorityQueue* queue, void* context, ElementInit init,
                                    ElementDestroy destroy, ElementCopy copy, ElementCompare compare)
    KAV_SYMBOL(PriorityQueue_setElementFunc);
Status PriorityQueue_clear(PriorityQueue* queue) KAV_SYMBOL(PriorityQueue_clear);
Status PriorityQueue_recycle(PriorityQueue* queue) KAV_SYMBOL(PriorityQueue_recycle);
Status PriorityQueue_init(PriorityQueue* queue) KAV_SYMBOL(PriorityQueue_init);

Status PriorityQueue_add(PriorityQueue* queue, const void* element) KAV_SYMBOL(PriorityQueue_add);
// Valid until the queue changes; look at the size first.
void* PriorityQueue_front(PriorityQueue* queue) KAV_SYMBOL(PriorityQueue_front);
// kInvalidState for an empty queue.
Status PriorityQueue_pop(PriorityQueue* queue) KAV_SYMBOL(PriorityQueue_pop);

}  // namespace KAV_ENGINE
