// What the files of the Pel share.
#pragma once

#include <cstdint>

#include "concurrent/pel.h"
#include "core/engine.h"
#include "core/status.h"

namespace KAV_ENGINE {

// Idle workers look at the head without the lock.
inline void setReadyHead(Pel* pel, PelCommand* command) {
    __atomic_store_n(&pel->readyHead, command, __ATOMIC_RELAXED);
}

// Runs the work on the calling thread. `assumedKind` serves the engines whose descriptors do not tell theirs.
Status runInline(const PelKernelDesc* desc, void* arg, int32_t globalSize, PelKernelKind assumedKind);

// Takes part in the first command of the ready queue. Called with queueLock held, which it releases.
void runFirstCommand(Pel* pel, int32_t workerIndex);

// Marks a command that has run, or was skipped, as complete and queues the commands that waited for it.
void completeCommand(Pel* pel, PelCommand* command);

}  // namespace KAV_ENGINE
