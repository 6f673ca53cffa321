/*
 * Keeps elements of one byte size in a single heap block whose capacity follows the size. Apart
 * from emptying, a change of length goes through ArrayList_resize, which destroys dropped
 * elements, moves the storage if needed and prepares new slots; inserting, erasing and copying add
 * assignments to that. Slots below `size` are prepared, those above are raw memory. Moving the
 * storage makes earlier element addresses stale.
 */
#include "containers/array_list.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace KAV_ENGINE {

void* elementAt(const ArrayList* list, int32_t index) {
    // The product is 64 bits wide: index 70000 with elements of 40000 bytes lies at 2,800,000,000,
    // beyond int32_t. Callers check the index.
    return static_cast<uint8_t*>(list->data) + int64_t{index} * list->elementSize;
}

void copyElement(const ArrayList* list, void* destination, const void* source) {
    // memcpy must not get overlapping ranges, and popping a queue's only element assigns it to
    // itself.
    if (destination == source) return;
    if (list->copy) {
        list->copy(destination, source);
    } else {
        std::memcpy(destination, source, static_cast<size_t>(list->elementSize));
    }
}

namespace {

void initElements(const ArrayList* list, int32_t begin, int32_t end) {
    if (!list->init) return;
    for (int32_t i = begin; i < end; ++i) list->init(elementAt(list, i), list->context);
}

void destroyElements(const ArrayList* list, int32_t begin, int32_t end) {
    if (!list->destroy) return;
    for (int32_t i = begin; i < end; ++i) list->destroy(elementAt(list, i));
}

void copyElements(const ArrayList* destination, const ArrayList* source, int32_t count) {
    if (destination->copy) {
        for (int32_t i = 0; i < count; ++i)
            destination->copy(elementAt(destination, i), elementAt(source, i));
    } else if (count > 0) {
        // The count is tested because an empty list may have null data, which memcpy must not get
        // even for zero bytes.
        std::memcpy(destination->data, source->data,
                    static_cast<size_t>(int64_t{count} * source->elementSize));
    }
}

// Moves the first `count` elements to a storage of the given capacity. Without room the list stays as it is.
bool moveStorage(ArrayList* list, int64_t capacity, int32_t count) {
    HeapBlock<uint8_t> data(&list->env->heap, capacity * list->elementSize);
    if (!data) return false;
    ArrayList moved = *list;
    moved.data = data.release();
    moved.capacity = static_cast<int32_t>(capacity);
    // The copy callback assigns to a prepared element, so the new slots are prepared first; the
    // old ones are destroyed only after they have been read.
    initElements(&moved, 0, count);
    copyElements(&moved, list, count);
    destroyElements(list, 0, count);
    Heap2_free(&list->env->heap, list->data);
    *list = moved;
    return true;
}

}  // namespace

Status construct_ArrayList(ArrayList* list, Env* env, int32_t elementSize) {
    *list = {};
    list->env = env;
    list->context = env;
    list->minCapacity = 4;
    list->elementSize = elementSize;
    return kOk;
}

Status destruct_ArrayList(ArrayList* list) {
    ArrayList_clear(list);
    *list = {};
    return kOk;
}

Status ArrayList_setElementFunc(ArrayList* list, void* context, ElementInit init, ElementDestroy destroy,
                                ElementCopy copy) {
    // Elements already present are not converted: later calls treat them with the new callbacks.
    if (context) list->context = context;
    list->init = init;
    list->destroy = destroy;
    list->copy = copy;
    return kOk;
}

Status ArrayList_clear(ArrayList* list) {
    destroyElements(list, 0, list->size);
    if (list->data) Heap2_free(&list->env->heap, list->data);
    list->data = nullptr;
    list->size = list->capacity = 0;
    return kOk;
}

Status ArrayList_recycle(ArrayList* list) {
    return ArrayList_clear(list);
}
Status ArrayList_init(ArrayList* list) {
    return ArrayList_clear(list);
}

Status ArrayList_resize(ArrayList* list, int32_t size) {
    if (size < 0) return kInvalidArgument;
    const int32_t kept = std::min(size, list->size);
    // One above the size, rounded up to a power of two: size 5 gives 8, size 8 gives 16, size 0
    // gives the minimum.
    const int64_t capacity =
        std::max<int64_t>(std::bit_ceil(static_cast<uint32_t>(size) + 1), list->minCapacity);
    const bool grows = size > list->capacity;
    // The factor of four keeps growing and shrinking apart: capacity 16 remains at size 4 and
    // falls to 4 at size 3.
    const bool shrinks = list->capacity > int64_t{4} * size && capacity < list->capacity;

    destroyElements(list, kept, list->size);
    // Growing drops no element, so a failure here leaves the list untouched. When shrinking fails,
    // the larger storage simply stays in use.
    if ((grows || shrinks) && !moveStorage(list, capacity, kept) && grows) return kOutOfMemory;
    initElements(list, kept, size);
    list->size = size;
    return kOk;
}

Status addSlotFor(ArrayList* list, const void** element) {
    const uintptr_t offset = reinterpret_cast<uintptr_t>(*element) - reinterpret_cast<uintptr_t>(list->data);
    // An address below the storage wraps to a huge offset, so one comparison rules out both sides.
    // This is settled before the resize, which may free the old storage.
    const bool isOwn = offset < static_cast<uint64_t>(int64_t{list->size} * list->elementSize);
    const Status status = ArrayList_resize(list, list->size + 1);
    if (isOwn) *element = static_cast<uint8_t*>(list->data) + offset;
    return status;
}

Status ArrayList_add(ArrayList* list, const void* element) {
    return ArrayList_insert(list, list->size, element);
}

Status ArrayList_insert(ArrayList* list, int32_t index, const void* element) {
    if (index < 0 || index > list->size) return kInvalidArgument;
    const Status status = addSlotFor(list, &element);
    if (status != kOk) return status;
    // Shifts from the end so that nothing is overwritten unread. The new value may itself be
    // shifted, and the pointer follows it: inserting element 2 of [a, b, c] at index 1 gives [a,
    // c, b, c].
    for (int32_t i = list->size - 1; i > index; --i) {
        copyElement(list, elementAt(list, i), elementAt(list, i - 1));
        if (element == elementAt(list, i - 1)) element = elementAt(list, i);
    }
    copyElement(list, elementAt(list, index), element);
    return kOk;
}

Status ArrayList_erase(ArrayList* list, int32_t index) {
    if (index < 0 || index >= list->size) return kInvalidArgument;
    // Assignments close the gap, so the slot that the resize destroys is the last one, not the
    // erased one.
    for (int32_t i = index; i + 1 < list->size; ++i)
        copyElement(list, elementAt(list, i), elementAt(list, i + 1));
    return ArrayList_resize(list, list->size - 1);
}

Status ArrayList_copy(ArrayList* destination, const ArrayList* source) {
    if (destination == source) return kOk;
    if (destination->elementSize != source->elementSize || destination->context != source->context ||
        destination->init != source->init || destination->destroy != source->destroy ||
        destination->copy != source->copy) {
        return kInvalidArgument;
    }
    destination->minCapacity = source->minCapacity;
    const Status status = ArrayList_resize(destination, source->size);
    if (status == kOk) copyElements(destination, source, source->size);
    return status;
}

}  // namespace KAV_ENGINE
