// The environment of an engine instance, and the services of the processor and the clock.
#pragma once

#include <cstdint>
#include <type_traits>

#include "core/engine.h"
#include "core/heap.h"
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

// Nanoseconds of a clock that never goes back; 0 without such a clock.
uint64_t Env_getTick(Env* env) KAV_SYMBOL(Env_getTick);

// At least 1.
int32_t Syscall_getNumberOfProcessors(Env* env) KAV_SYMBOL(Syscall_getNumberOfProcessors);
// Pins the calling thread to the processors whose bits are set; kFatal when none of them exists.
Status Syscall_setThreadAffinityMask(Env* env, uint32_t mask) KAV_SYMBOL(Syscall_setThreadAffinityMask);

}  // namespace KAV_ENGINE
