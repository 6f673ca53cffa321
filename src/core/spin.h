// A spin lock in one word: 0 while free, 1 while held. Not recursive.
#pragma once

#include <sched.h>

#include <cstdint>

#include "core/engine.h"

namespace KAV_ENGINE {

inline bool spinTryLock(int32_t* word) {
    int32_t free = 0;
    return __atomic_load_n(word, __ATOMIC_RELAXED) == 0 &&
           __atomic_compare_exchange_n(word, &free, 1, false, __ATOMIC_SEQ_CST, __ATOMIC_RELAXED);
}

inline void spinLock(int32_t* word) {
    constexpr int kRoundsBeforeYield = 100;  // the holder may be waiting for this very processor
    for (int round = 1; !spinTryLock(word); ++round) {
        if (round % kRoundsBeforeYield == 0) sched_yield();
    }
}

inline void spinUnlock(int32_t* word) {
    __atomic_store_n(word, 0, __ATOMIC_SEQ_CST);
}

}  // namespace KAV_ENGINE
