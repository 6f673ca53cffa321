// The allocator of an engine: blocks of 16-byte alignment from one buffer that the caller provides.
//
//   HeapBlock<int32_t> sums(heap, int64_t{width} * rows);
//   if (!sums) return kOutOfMemory;
//   sums[0] = 1;                        // given back at the end of the scope
#pragma once

#include <cstdint>

#include "core/engine.h"
#include "core/status.h"

namespace KAV_ENGINE {

// A free block's neighbours in the free list, as offsets from the first block.
struct HeapLinks {
    uint32_t next;
    uint32_t prev;
};

struct Heap2 {
    int32_t lock;
    uint8_t* first;  // header of the first block; null for an empty heap
    uint8_t* end;    // header behind the last block
    HeapLinks freeList;
    uint32_t usedSize;  // of all allocated blocks, headers included
    uint32_t maxUsedSize;
};

// A buffer that cannot hold one block gives kInvalidArgument and an empty heap, which allocates nothing.
Status construct_Heap2(Heap2* heap, void* buffer, uint32_t size) KAV_SYMBOL(construct_Heap2);
// kInvalidState when blocks were still allocated; the heap is emptied all the same.
Status destruct_Heap2(Heap2* heap) KAV_SYMBOL(destruct_Heap2);

// Any thread may allocate and free. Null when no free block is large enough; a size of 0 gives an address
// that holds nothing. Damage that is found ends the process.
void* Heap2_malloc(Heap2* heap, uint32_t size) KAV_SYMBOL(Heap2_malloc);
int32_t Heap2_free(Heap2* heap, void* block) KAV_SYMBOL(Heap2_free);

uint32_t Heap2_getUsedSize(Heap2* heap) KAV_SYMBOL(Heap2_getUsedSize);
uint32_t Heap2_getMaxUsedSize(Heap2* heap) KAV_SYMBOL(Heap2_getMaxUsedSize);
// The largest request that can succeed now.
uint32_t Heap2_getFreeSize(Heap2* heap) KAV_SYMBOL(Heap2_getFreeSize);

// Walk through all blocks; return 1 and 0.
int32_t Heap2_checks(Heap2* heap) KAV_SYMBOL(Heap2_checks);
int32_t Heap2_dump(Heap2* heap) KAV_SYMBOL(Heap2_dump);

// Room for `count` elements, uncleared, until the end of the scope. No room, or a count that is negative or
// too large, gives a block that tests as false.
template <class T>
class HeapBlock {
  public:
    HeapBlock(Heap2* heap, int64_t count) : heap_(heap) {
        constexpr int64_t kMostElements = 0xFFFFFFFF / sizeof(T);
        if (count >= 0 && count <= kMostElements) {
            data_ = static_cast<T*>(Heap2_malloc(heap, static_cast<uint32_t>(count * sizeof(T))));
        }
    }
    ~HeapBlock() { Heap2_free(heap_, data_); }
    HeapBlock(const HeapBlock&) = delete;
    HeapBlock& operator=(const HeapBlock&) = delete;

    explicit operator bool() const { return data_ != nullptr; }
    T* get() const { return data_; }
    T& operator[](int64_t index) const { return data_[index]; }

    // Hands the block to the caller, who frees it.
    T* release() {
        T* data = data_;
        data_ = nullptr;
        return data;
    }

  private:
    Heap2* heap_;
    T* data_ = nullptr;
};

// For arrays that a record keeps in fields of its own.
template <class T>
bool allocateArray(T** array, Heap2* heap, int64_t count) {
    *array = HeapBlock<T>(heap, count).release();
    return *array != nullptr;
}

template <class T>
void releaseArray(T** array, Heap2* heap) {
    Heap2_free(heap, *array);
    *array = nullptr;
}

}  // namespace KAV_ENGINE
