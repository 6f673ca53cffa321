#include "concurrent/thread.h"

namespace KAV_ENGINE {
namespace {

void* threadMain(void* arg) {
    auto* thread = static_cast<Thread*>(arg);
    thread->result = thread->function(thread->arg);
    return nullptr;
}

}  // namespace

Status construct_Thread(Thread* thread, Env* env) {
    *thread = {};
    thread->env = env;
    return kOk;
}

Status destruct_Thread(Thread* thread) {
    const Status status = Thread_join(thread);
    if (status == kOk) *thread = {};
    return status;
}

Status Thread_start(Thread* thread, ThreadFunction function, void* arg) {
    if (!thread || !function) return kInvalidArgument;
    return thread->started ? kInvalidState : ThreadImpl_start(thread, function, arg);
}

Status ThreadImpl_start(Thread* thread, ThreadFunction function, void* arg) {
    thread->function = function;
    thread->arg = arg;
    thread->result = kOk;
    if (pthread_create(&thread->handle, nullptr, threadMain, thread) != 0) return kFatal;
    thread->started = 1;
    return kOk;
}

Status Thread_join(Thread* thread) {
    uint32_t result = 0;
    return Thread_join2(thread, &result) | static_cast<Status>(result);
}

Status Thread_join2(Thread* thread, uint32_t* result) {
    if (!thread) return kInvalidArgument;
    if (!thread->started) return kOk;
    if (pthread_join(thread->handle, nullptr) != 0) return kFatal;
    thread->started = 0;
    if (!result) return thread->result;
    *result = static_cast<uint32_t>(thread->result);
    return kOk;
}

uint32_t Thread_getId() {
    return ThreadImpl_getId();
}
uint32_t ThreadImpl_getId() {
    return static_cast<uint32_t>(pthread_self());
}
int32_t Thread_getBufferSize() {
    return ThreadImpl_getBufferSize();
}
int32_t ThreadImpl_getBufferSize() {
    return 0;
}

Status startThreads(Thread* threads, int32_t* started, int32_t wanted, ThreadFunction function, void* arg) {
    while (*started < wanted) {
        const Status status = Thread_start(&threads[*started], function, arg);
        if (status != kOk) return status;
        ++*started;
    }
    return kOk;
}

Status joinThreads(Thread* threads, int32_t count) {
    Status first = kOk;
    for (int32_t i = 0; i < count; ++i) {
        const Status status = Thread_join(&threads[i]);
        if (first == kOk) first = status;
    }
    return first;
}

}  // namespace KAV_ENGINE
