/*
 * Sets up and tears down an environment through its heap, and answers for clock and processors by
 * system calls that use nothing from the Env.
 */
#include "core/env.h"

#include <sys/syscall.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <utility>

namespace KAV_ENGINE {

Status construct_Env(Env* env, void* buffer, uint32_t size) {
    *env = {};
    return construct_Heap2(&env->heap, buffer, size);
}

Status destruct_Env(Env* env) {
    return destruct_Heap2(&env->heap);
}

void swap_Env(Env* a, Env* b) {
    // Only the records change places: the blocks stay where they are, and neither heap's lock is
    // taken.
    std::swap(*a, *b);
}

uint64_t Env_getTick(Env*) {
    timespec now;
    if (clock_gettime(CLOCK_MONOTONIC_RAW, &now) != 0) return 0;
    return static_cast<uint64_t>(now.tv_sec) * 1'000'000'000 + static_cast<uint64_t>(now.tv_nsec);
}

int32_t Syscall_getNumberOfProcessors(Env*) {
    // sysconf gives -1 on failure, which becomes 1 here.
    return static_cast<int32_t>(std::max<long>(sysconf(kProcessorQuery), 1));
}

Status Syscall_setThreadAffinityMask(Env*, uint32_t mask) {
    constexpr pid_t kCallingThread = 0;
    const unsigned long word = mask;  // the kernel's unit; qemu takes no less
    return syscall(SYS_sched_setaffinity, kCallingThread, sizeof word, &word) < 0 ? kFatal : kOk;
}

}  // namespace KAV_ENGINE
