#include "containers/priority_queue.h"

#include <cstring>

namespace KAV_ENGINE {
namespace {

// The list is a binary heap: slot i stands in front of slots 2i + 1 and 2i + 2.

void* slot(const PriorityQueue* queue, int32_t index) {
    return static_cast<uint8_t*>(queue->list.data) + int64_t{index} * queue->list.elementSize;
}

void copyElement(const PriorityQueue* queue, void* destination, const void* source) {
    if (destination == source) return;
    if (queue->list.copy) {
        queue->list.copy(destination, source);
    } else {
        std::memcpy(destination, source, static_cast<size_t>(queue->list.elementSize));
    }
}

int32_t keyOf(const void* element) {
    int32_t key;
    std::memcpy(&key, element, sizeof key);
    return key;
}

bool staysInFront(const PriorityQueue* queue, const void* a, const void* b) {
    if (queue->compare) return queue->compare(a, b, queue->list.elementSize, queue->list.data) >= 0;
    return keyOf(a) >= keyOf(b);
}

}  // namespace

Status construct_PriorityQueue(PriorityQueue* queue, Env* env, int32_t elementSize) {
    queue->compare = nullptr;
    return construct_ArrayList(&queue->list, env, elementSize);
}

Status destruct_PriorityQueue(PriorityQueue* queue) {
    return destruct_ArrayList(&queue->list);
}

Status PriorityQueue_setElementFunc(PriorityQueue* queue, void* context, ElementInit init,
                                    ElementDestroy destroy, ElementCopy copy, ElementCompare compare) {
    queue->compare = compare;
    return ArrayList_setElementFunc(&queue->list, context, init, destroy, copy);
}

Status PriorityQueue_clear(PriorityQueue* queue) {
    return ArrayList_clear(&queue->list);
}
Status PriorityQueue_recycle(PriorityQueue* queue) {
    return ArrayList_clear(&queue->list);
}
Status PriorityQueue_init(PriorityQueue* queue) {
    return ArrayList_clear(&queue->list);
}

Status PriorityQueue_add(PriorityQueue* queue, const void* element) {
    const Status status = ArrayList_resize(&queue->list, queue->list.size + 1);
    if (status != kOk) return status;
    int32_t hole = queue->list.size - 1;
    while (hole > 0) {
        const int32_t parent = (hole - 1) / 2;
        if (staysInFront(queue, slot(queue, parent), element)) break;
        copyElement(queue, slot(queue, hole), slot(queue, parent));
        hole = parent;
    }
    copyElement(queue, slot(queue, hole), element);
    return kOk;
}

void* PriorityQueue_front(PriorityQueue* queue) {
    return queue->list.data;
}

Status PriorityQueue_pop(PriorityQueue* queue) {
    const int32_t left = queue->list.size - 1;
    if (left < 0) return kInvalidState;
    const void* last = slot(queue, left);
    int32_t hole = 0;
    for (int32_t child = 1; child < left; child = 2 * hole + 1) {
        // Among equal children the right one moves up.
        if (child + 1 < left && staysInFront(queue, slot(queue, child + 1), slot(queue, child))) ++child;
        if (staysInFront(queue, last, slot(queue, child))) break;
        copyElement(queue, slot(queue, hole), slot(queue, child));
        hole = child;
    }
    copyElement(queue, slot(queue, hole), last);
    return ArrayList_resize(&queue->list, left);
}

}  // namespace KAV_ENGINE
