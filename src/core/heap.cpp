#include "core/heap.h"

#include <algorithm>
#include <cstdlib>

#include "core/numbers.h"
#include "core/spin.h"

#if defined(__SANITIZE_ADDRESS__)
#define KAV_ASAN 1
#elif defined(__has_feature)
#if __has_feature(address_sanitizer)
#define KAV_ASAN 1
#endif
#endif
#ifdef KAV_ASAN
#include <sanitizer/asan_interface.h>
#endif

namespace KAV_ENGINE {
namespace {

// The blocks follow each other without gaps. A block's size is a multiple of 16 that includes its header; the
// lowest bit of a size tells that the block is in use. Each header repeats the size of the block before it,
// so both neighbours are found, and a block whose two sizes differ is damaged.
struct Header {
    uint32_t previous;
    uint32_t own;
};

constexpr uint32_t kAlignment = 16;
constexpr uint32_t kInUse = 1;

// The links of a free block lie in its payload and are payload offsets; a list ends at the heap's own links.
// No payload has offset 0, so a heap that was never constructed, or is destroyed, is found out at once.
constexpr uint32_t kListEnd = 1;

alignas(kAlignment) constexpr uint8_t kNothing[sizeof(Header)] = {};

class HeapGuard {
  public:
    explicit HeapGuard(Heap2* heap) : heap_(heap) { spinLock(&heap->lock); }
    ~HeapGuard() { spinUnlock(&heap_->lock); }
    HeapGuard(const HeapGuard&) = delete;
    HeapGuard& operator=(const HeapGuard&) = delete;

  private:
    Heap2* heap_;
};

void require(bool sound) {
    if (!sound) std::abort();
}

uint32_t sizeOf(const Header* block) {
    return block->own & ~kInUse;
}

Header* behind(Header* block) {
    return reinterpret_cast<Header*>(reinterpret_cast<uint8_t*>(block) + sizeOf(block));
}

uint32_t extentOf(const Heap2* heap) {
    return static_cast<uint32_t>(heap->end - heap->first);
}

uint32_t payloadOffset(const Heap2* heap, const Header* block) {
    return static_cast<uint32_t>(reinterpret_cast<const uint8_t*>(block + 1) - heap->first);
}

// The sound block whose payload lies `offset` bytes behind the start of the first block.
Header* blockAt(Heap2* heap, uintptr_t offset) {
    require(offset % kAlignment == sizeof(Header) && offset < extentOf(heap));
    auto* block = reinterpret_cast<Header*>(heap->first + offset) - 1;
    const uint32_t size = sizeOf(block);
    require(size > 0 && size % kAlignment == 0 && size <= extentOf(heap) - (offset - sizeof(Header)));
    require(behind(block)->previous == block->own);
    return block;
}

HeapLinks* linksAt(Heap2* heap, uint32_t offset) {
    if (offset == kListEnd) return &heap->freeList;
    require(offset % kAlignment == sizeof(Header) && offset < extentOf(heap));
    return reinterpret_cast<HeapLinks*>(heap->first + offset);
}

Header* freeBlockAt(Heap2* heap, uint32_t offset) {
    Header* block = blockAt(heap, offset);
    const HeapLinks* links = linksAt(heap, offset);
    require(!(block->own & kInUse) && linksAt(heap, links->next)->prev == offset &&
            linksAt(heap, links->prev)->next == offset);
    return block;
}

// Lets the address sanitizer report every access to a payload behind its first `size` bytes.
void limitPayload([[maybe_unused]] Header* block, [[maybe_unused]] uint32_t size) {
#ifdef KAV_ASAN
    auto* payload = reinterpret_cast<uint8_t*>(block + 1);
    __asan_unpoison_memory_region(payload, size);
    __asan_poison_memory_region(payload + size, sizeOf(block) - sizeof(Header) - size);
#endif
}

void setSize(Header* block, uint32_t size, uint32_t inUse) {
    block->own = size | inUse;
    behind(block)->previous = size | inUse;
}

void addFree(Heap2* heap, Header* block, uint32_t size) {
    setSize(block, size, 0);
    limitPayload(block, sizeof(HeapLinks));
    const uint32_t offset = payloadOffset(heap, block);
    *linksAt(heap, offset) = {heap->freeList.next, kListEnd};
    linksAt(heap, heap->freeList.next)->prev = offset;
    heap->freeList.next = offset;
}

void removeFree(Heap2* heap, const Header* block) {
    const HeapLinks links = *linksAt(heap, payloadOffset(heap, block));
    linksAt(heap, links.prev)->next = links.next;
    linksAt(heap, links.next)->prev = links.prev;
}

// Checks every block and the free list; tells whether a block is in use.
bool walk(Heap2* heap) {
    bool anyInUse = false;
    int32_t freeBlocks = 0;
    for (uint32_t offset = 0, extent = extentOf(heap); offset < extent;) {
        const Header* block = blockAt(heap, offset + sizeof(Header));
        if (block->own & kInUse) {
            anyInUse = true;
        } else {
            freeBlockAt(heap, offset + sizeof(Header));
            ++freeBlocks;
        }
        offset += sizeOf(block);
    }
    if (heap->first) {
        for (uint32_t link = heap->freeList.next; link != kListEnd; link = linksAt(heap, link)->next) {
            require(--freeBlocks >= 0);
        }
    }
    require(freeBlocks == 0);
    return anyInUse;
}

}  // namespace

Status construct_Heap2(Heap2* heap, void* buffer, uint32_t size) {
    *heap = {};
    heap->freeList = {kListEnd, kListEnd};
    if (!buffer) return size == 0 ? kOk : kInvalidArgument;

    const auto start = reinterpret_cast<uintptr_t>(buffer);
    const uintptr_t first = alignUp<uintptr_t>(start + kHeapLead, kAlignment) - sizeof(Header);
    const uintptr_t end = ((start + size - sizeof(Header)) & ~uintptr_t{kAlignment - 1}) - sizeof(Header);
    if (size < sizeof(Header) || first >= end) return kInvalidArgument;
#ifdef KAV_ASAN
    // The buffer may have held a heap that was not given back completely.
    __asan_unpoison_memory_region(buffer, size);
#endif

    heap->first = static_cast<uint8_t*>(buffer) + (first - start);
    heap->end = static_cast<uint8_t*>(buffer) + (end - start);
    auto* block = reinterpret_cast<Header*>(heap->first);
    block->previous = kInUse;
    reinterpret_cast<Header*>(heap->end)->own = kInUse;
    addFree(heap, block, extentOf(heap));
    return kOk;
}

Status destruct_Heap2(Heap2* heap) {
    HeapGuard guard(heap);
    const bool leaks = walk(heap);
    if (heap->first) {  // the buffer goes back whole
        auto* block = reinterpret_cast<Header*>(heap->first);
        setSize(block, extentOf(heap), 0);
        limitPayload(block, extentOf(heap) - sizeof(Header));
    }
    heap->first = heap->end = nullptr;
    heap->freeList = {};
    heap->usedSize = heap->maxUsedSize = 0;
    return leaks ? kInvalidState : kOk;
}

void* Heap2_malloc(Heap2* heap, uint32_t size) {
    if (size == 0) return const_cast<uint8_t*>(kNothing);
    const uint64_t wanted =
        alignUp<uint64_t>(std::max<uint64_t>(uint64_t{size} + sizeof(Header), kHeapMinBlock), kAlignment);

    HeapGuard guard(heap);
    for (uint32_t link = heap->freeList.next; link != kListEnd; link = linksAt(heap, link)->next) {
        Header* block = freeBlockAt(heap, link);
        const uint32_t available = sizeOf(block);
        if (available < wanted) continue;

        removeFree(heap, block);
        limitPayload(block, available - sizeof(Header));
        const auto rest = static_cast<uint32_t>(available - wanted);
        const uint32_t taken = rest >= kHeapMinBlock ? available - rest : available;
        setSize(block, taken, kInUse);
        if (taken < available) addFree(heap, behind(block), rest);
        limitPayload(block, size);
        heap->usedSize += taken;
        heap->maxUsedSize = std::max(heap->maxUsedSize, heap->usedSize);
        return block + 1;
    }
    return nullptr;
}

int32_t Heap2_free(Heap2* heap, void* payload) {
    if (!payload || payload == kNothing) return 0;
    HeapGuard guard(heap);
    Header* block =
        blockAt(heap, reinterpret_cast<uintptr_t>(payload) - reinterpret_cast<uintptr_t>(heap->first));
    require(block->own & kInUse);
    uint32_t size = sizeOf(block);
    heap->usedSize -= size;

    Header* next = behind(block);
    if (!(next->own & kInUse)) {
        size += sizeOf(freeBlockAt(heap, payloadOffset(heap, next)));
        removeFree(heap, next);
    }
    if (!(block->previous & kInUse)) {
        block = freeBlockAt(heap, payloadOffset(heap, block) - block->previous);
        size += sizeOf(block);
        removeFree(heap, block);
    }
    addFree(heap, block, size);
    return 0;
}

uint32_t Heap2_getUsedSize(Heap2* heap) {
    HeapGuard guard(heap);
    return heap->usedSize;
}

uint32_t Heap2_getMaxUsedSize(Heap2* heap) {
    HeapGuard guard(heap);
    return heap->maxUsedSize;
}

uint32_t Heap2_getFreeSize(Heap2* heap) {
    HeapGuard guard(heap);
    uint32_t largest = sizeof(Header);
    for (uint32_t link = heap->freeList.next; link != kListEnd; link = linksAt(heap, link)->next) {
        largest = std::max(largest, sizeOf(freeBlockAt(heap, link)));
    }
    return largest - sizeof(Header);
}

int32_t Heap2_checks(Heap2* heap) {
    HeapGuard guard(heap);
    walk(heap);
    return 1;
}

int32_t Heap2_dump(Heap2* heap) {
    HeapGuard guard(heap);
    walk(heap);
    return 0;
}

}  // namespace KAV_ENGINE
