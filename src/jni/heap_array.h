// Blocks of the C heap that give themselves back.
#pragma once

#include <cstdint>
#include <cstdlib>
#include <memory>

namespace bridge {

struct FreeBlock {
    void operator()(void* block) const { std::free(block); }
};

template <class T>
using HeapArray = std::unique_ptr<T[], FreeBlock>;

// Filled with zeros. Null without memory, and for a count below 1 or of more bytes than the engines address.
template <class T>
HeapArray<T> allocate(int64_t count) {
    if (count < 1 || count > static_cast<int64_t>(INT32_MAX / sizeof(T))) return nullptr;
    return HeapArray<T>(static_cast<T*>(std::calloc(static_cast<size_t>(count), sizeof(T))));
}

}  // namespace bridge
