/*
 * Orders an ArrayList as a binary heap, so that the front is index 0 and adding or popping changes
 * one path between root and leaf. Both carry a hole along that path and assign the moving element
 * once at the end, instead of swapping at each step. Storage, element callbacks and emptying are
 * left to the list.
 */
#include "containers/priority_queue.h"

#include <cstring>

namespace KAV_ENGINE {
namespace {

// The list is a binary heap: element i stands in front of elements 2i + 1 and 2i + 2.

int32_t keyOf(const void* element) {
    int32_t key;
    // Elements may be unaligned for int32_t; without a compare callback they must have at least
    // four bytes.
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
    ArrayList* list = &queue->list;
    const Status status = addSlotFor(list, &element);
    if (status != kOk) return status;
    int32_t hole = list->size - 1;
    // Adding 8 to [9, 5, 7] moves 5 down to index 3 and stops below 9, giving [9, 8, 7, 5].
    while (hole > 0) {
        const int32_t parent = (hole - 1) / 2;
        if (staysInFront(queue, elementAt(list, parent), element)) break;
        copyElement(list, elementAt(list, hole), elementAt(list, parent));
        hole = parent;
    }
    copyElement(list, elementAt(list, hole), element);
    return kOk;
}

void* PriorityQueue_front(PriorityQueue* queue) {
    // Popping the last element keeps a small storage, so an empty queue need not give null.
    return queue->list.data;
}

Status PriorityQueue_pop(PriorityQueue* queue) {
    ArrayList* list = &queue->list;
    const int32_t left = list->size - 1;
    if (left < 0) return kInvalidState;
    const void* last = elementAt(list, left);
    int32_t hole = 0;
    // `last` lies at index `left`, outside this range, and so stays readable until it fills the
    // hole. Popping [9, 8, 7, 5] lifts 8 to the front and puts 5 at index 1: [8, 5, 7].
    for (int32_t child = 1; child < left; child = 2 * hole + 1) {
        // Among equal children the right one moves up.
        const int32_t right = child + 1;
        if (right < left && staysInFront(queue, elementAt(list, right), elementAt(list, child)))
            child = right;
        if (staysInFront(queue, last, elementAt(list, child))) break;
        copyElement(list, elementAt(list, hole), elementAt(list, child));
        hole = child;
    }
    copyElement(list, elementAt(list, hole), last);
    return ArrayList_resize(list, left);
}

}  // namespace KAV_ENGINE
