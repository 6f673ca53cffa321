// Kernels for the Pel, made from plain functions, and the calls that run them to the end.
//
//   Status clearRow(ClearArgs* args, int32_t row, PelWorkerContext* context);
//   Status status = runKernel(pel, &perItem<clearRow>, &args, height);
//
// or, without a record of arguments:
//
//   Status status = forItems(pel, height, [&](int32_t row) { return clearRow(image, row); });
//
// A null Pel runs everything on the calling thread.
#pragma once

#include <cstdint>

#include "concurrent/pel.h"
#include "core/engine.h"
#include "core/status.h"

namespace KAV_ENGINE {

// A kernel takes (arg, index, context), a task (arg, context); `arg` may point to any type.
template <class Arg>
Status callKernel(Status (*kernel)(Arg*, int32_t, PelWorkerContext*), void* arg, int32_t index,
                  PelWorkerContext* context) {
    return kernel(static_cast<Arg*>(arg), index, context);
}
template <class Arg>
Status callKernel(Status (*task)(Arg*, PelWorkerContext*), void* arg, int32_t, PelWorkerContext* context) {
    return task(static_cast<Arg*>(arg), context);
}

// The runner of every kernel and task.
template <auto Kernel>
Status runItems(PelWorkerContext* context, void* arg, int32_t* next, int32_t end, uint32_t mask,
                int32_t* pinned) {
    Status result = kOk;
    for (;;) {
        const int32_t index = __atomic_fetch_add(next, 1, __ATOMIC_RELAXED);
        if (index >= end) return result;
        if (!*pinned) *pinned = mask == 0 || Syscall_setThreadAffinityMask(context->pel->env, mask) == kOk;
        result |= callKernel(Kernel, arg, index, context);
    }
}

template <auto Kernel>
Status runItemInline(void* arg, int32_t index, PelWorkerContext* context) {
    return callKernel(Kernel, arg, index, context);
}
template <auto Kernel>
Status runTaskInline(void* arg, PelWorkerContext* context) {
    return callKernel(Kernel, arg, 0, context);
}

// For Pel_execute, Pel_enqueueKernel and runKernel.
template <auto Kernel>
constexpr PelKernelDesc perItem = {runItems<Kernel>, {.item = runItemInline<Kernel>}, kPelPerItem};

// For Pel_enqueueTask.
template <auto Task>
constexpr PelKernelDesc asTask = {runItems<Task>, {.task = runTaskInline<Task>}, kPelTask};

// Waits until the commands have ended, however long they take.
Status pelWait(Pel* pel, int32_t count, const PelEvent* events);

// Runs the items to the end and returns the OR of the kernels' results. Without a running Pel they run on the
// calling thread.
Status runKernel(Pel* pel, const PelKernelDesc* desc, void* arg, int32_t count);

template <class Body>
Status callBody(Body* body, int32_t index, PelWorkerContext*) {
    return (*body)(index);
}

// Calls body(index), which returns a Status, for every index below `count`; returns the OR.
template <class Body>
Status forItems(Pel* pel, int32_t count, const Body& body) {
    return runKernel(pel, &perItem<callBody<const Body>>, const_cast<Body*>(&body), count);
}

}  // namespace KAV_ENGINE
