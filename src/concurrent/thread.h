// One POSIX thread, and teams of them.
#pragma once

#include <pthread.h>

#include <cstdint>

#include "core/engine.h"
#include "core/env.h"
#include "core/status.h"

namespace KAV_ENGINE {

using ThreadFunction = Status (*)(void* arg);

struct Thread {
    Env* env;
    int32_t started;  // and not joined yet
    pthread_t handle;
    Status result;
    ThreadFunction function;
    void* arg;
};

Status construct_Thread(Thread* thread, Env* env) KAV_SYMBOL(construct_Thread);
// Joins a thread that still runs; returns what Thread_join returns, and keeps the record when that is not 0.
Status destruct_Thread(Thread* thread) KAV_SYMBOL(destruct_Thread);

// kInvalidState for a thread that has not been joined.
Status Thread_start(Thread* thread, ThreadFunction function, void* arg) KAV_SYMBOL(Thread_start);
// The status of the join, ORed with the function's result. A thread that was not started gives 0.
Status Thread_join(Thread* thread) KAV_SYMBOL(Thread_join);
// The function's result goes to `result` when that is not null, else into the returned status.
Status Thread_join2(Thread* thread, uint32_t* result) KAV_SYMBOL(Thread_join2);

uint32_t Thread_getId() KAV_SYMBOL(Thread_getId);
int32_t Thread_getBufferSize() KAV_SYMBOL(Thread_getBufferSize);

Status ThreadImpl_start(Thread* thread, ThreadFunction function, void* arg) KAV_SYMBOL(ThreadImpl_start);
uint32_t ThreadImpl_getId() KAV_SYMBOL(ThreadImpl_getId);
int32_t ThreadImpl_getBufferSize() KAV_SYMBOL(ThreadImpl_getBufferSize);

// Starts threads[*started] and the following ones until `wanted` run, counting them; stops at a failure.
Status startThreads(Thread* threads, int32_t* started, int32_t wanted, ThreadFunction function, void* arg);
// Joins all of them, and returns the first result or failure that is not 0.
Status joinThreads(Thread* threads, int32_t count);

}  // namespace KAV_ENGINE
