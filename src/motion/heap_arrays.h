// Arrays that a record keeps on its heap, in fields of their own.
#pragma once

#include <cstdint>

#include "core/heap.h"

namespace KAV_ENGINE {

template <class T>
bool allocateArray(T** array, Heap2* heap, int32_t count) {
    *array = HeapBlock<T>(heap, count).release();
    return *array != nullptr;
}

template <class T>
void releaseArray(T** array, Heap2* heap) {
    Heap2_free(heap, *array);
    *array = nullptr;
}

}  // namespace KAV_ENGINE
