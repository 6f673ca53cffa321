// Short waits that keep the processor, and a spin lock in one word: 0 while free, 1 while held. Not
// recursive.
#pragma once

#include <sched.h>

#include <cstdint>

#include "core/engine.h"
#include "core/env.h"

namespace KAV_ENGINE {

// Tells the processor that this is a waiting loop; the scheduler does not hear of it.
inline void pauseProcessor() {
#if defined(__x86_64__) || defined(__i386__)
    __builtin_ia32_pause();
#elif defined(__arm__) || defined(__aarch64__)
    __asm__ volatile("yield");
#endif
}

// Waits for isDone(), for about as long as it takes to fall asleep and be woken on another processor. False
// when the time was up. It never yields: on a busy machine that gives a whole time slice away.
template <class Test>
bool spinUntil(Test isDone) {
    constexpr uint64_t kNanoseconds = 50'000;
    if (isDone()) return true;
    const uint64_t start = Env_getTick(nullptr);
    if (start == 0) return false;  // no clock
    do {
        pauseProcessor();
        if (isDone()) return true;
    } while (Env_getTick(nullptr) - start < kNanoseconds);
    return false;
}

inline bool spinTryLock(int32_t* word) {
    int32_t free = 0;
    return __atomic_load_n(word, __ATOMIC_RELAXED) == 0 &&
           __atomic_compare_exchange_n(word, &free, 1, false, __ATOMIC_SEQ_CST, __ATOMIC_RELAXED);
}

inline void spinLock(int32_t* word) {
    // A holder that takes this long is not running, and may be waiting for this very processor.
    while (!spinUntil([word] { return spinTryLock(word); })) sched_yield();
}

inline void spinUnlock(int32_t* word) {
    __atomic_store_n(word, 0, __ATOMIC_SEQ_CST);
}

}  // namespace KAV_ENGINE
