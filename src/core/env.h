// The environment of an engine instance, and the services of the processor and the clock.
#pragma once

#include <cstdint>
#include <cstring>
#include <type_traits>

#include "core/engine.h"
#include "core/heap.h"
#include "core/numbers.h"
#include "core/status.h"
#include "kavori/jpeg_rovel.h"

namespace KAV_ENGINE {

struct NoEnvExtra {};

// The codec's streams reach the caller's files through their environment.
using EnvExtra =
    std::conditional_t<Engine::KAV_ENGINE == Engine::kav_zlv3j, kavori_JpegRovel_Callback, NoEnvExtra>;

// Every object of an engine keeps a pointer to its environment; the heap comes first in it.
struct Env {
    Heap2 heap;
    EnvExtra extra;
};

// Lays the heap over the buffer; see construct_Heap2.
Status construct_Env(Env* env, void* buffer, uint32_t size) KAV_SYMBOL(construct_Env);
// kInvalidState when blocks were still allocated.
Status destruct_Env(Env* env) KAV_SYMBOL(destruct_Env);
void swap_Env(Env* a, Env* b) KAV_SYMBOL(swap_Env);

// Clears a record of `recordBytes` at the start of a caller's buffer, and lays the heap of its `env` over the
// rest. Null when there is no room.
template <class Record>
Record* layRecord(void* buffer, int32_t size, uintptr_t recordBytes) {
    const auto address = reinterpret_cast<uintptr_t>(buffer);
    const uintptr_t start = alignUp(address, uintptr_t{alignof(Record)});
    const uintptr_t heap = start + recordBytes, end = address + static_cast<uint32_t>(size);
    if (!buffer || size <= 0 || heap >= end) return nullptr;
    auto* record = reinterpret_cast<Record*>(start);
    std::memset(static_cast<void*>(record), 0, recordBytes);
    const auto heapBytes = static_cast<uint32_t>(end - heap);
    return construct_Env(&record->env, reinterpret_cast<void*>(heap), heapBytes) == kOk ? record : nullptr;
}

// Nanoseconds of a clock that never goes back; 0 without such a clock.
uint64_t Env_getTick(Env* env) KAV_SYMBOL(Env_getTick);

// At least 1.
int32_t Syscall_getNumberOfProcessors(Env* env) KAV_SYMBOL(Syscall_getNumberOfProcessors);
// Pins the calling thread to the processors whose bits are set; kFatal when none of them exists.
Status Syscall_setThreadAffinityMask(Env* env, uint32_t mask) KAV_SYMBOL(Syscall_setThreadAffinityMask);

}  // namespace KAV_ENGINE
