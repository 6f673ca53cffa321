#include "concurrent/lock.h"

#include <errno.h>
#include <time.h>

#include <algorithm>

#include "core/spin.h"

namespace KAV_ENGINE {
namespace {

Status posixStatus(int error) {
    return error == 0 ? kOk : kFatal;
}

Status usable(const Lock* lock) {
    return !lock ? kInvalidArgument : lock->initialised ? kOk : kInvalidState;
}

Status usable(const Condition* condition) {
    return !condition ? kInvalidArgument : condition->boundLock ? kOk : kInvalidState;
}

}  // namespace

Status construct_Lock(Lock* lock, Env* env) {
    *lock = {};
    lock->env = env;
    return kOk;
}

Status destruct_Lock(Lock* lock) {
    const Status status = Lock_recycle(lock);
    if (status == kOk) *lock = {};
    return status;
}

Status Lock_init(Lock* lock, int32_t type) {
    const Status status = Lock_recycle(lock);
    if (status != kOk) return status;
    if (type == kRecursiveLock) return ReentrantLockImpl_init(lock);
    return type == kSpinLock ? SpinLockImpl_init(lock) : kUnsupported;
}

Status Lock_recycle(Lock* lock) {
    if (!lock) return kInvalidArgument;
    if (!lock->initialised || lock->type == kSpinLock) return kOk;
    if (pthread_mutex_destroy(&lock->mutex) != 0) return kFatal;
    return construct_Lock(lock, lock->env);
}

int32_t Lock_getBufferSize(int32_t type) {
    if (type == kRecursiveLock) return ReentrantLockImpl_getBufferSize();
    return type == kSpinLock ? SpinLockImpl_getBufferSize() : -1;
}

Status Lock_lock(Lock* lock) {
    const Status status = usable(lock);
    if (status != kOk) return status;
    if (lock->type == kRecursiveLock) return posixStatus(pthread_mutex_lock(&lock->mutex));
    spinLock(&lock->spin);
    return kOk;
}

Status Lock_unlock(Lock* lock) {
    const Status status = usable(lock);
    if (status != kOk) return status;
    if (lock->type == kRecursiveLock) return posixStatus(pthread_mutex_unlock(&lock->mutex));
    spinUnlock(&lock->spin);
    return kOk;
}

Status Lock_tryLock(Lock* lock, int32_t* acquired) {
    if (!acquired) return kInvalidArgument;
    const Status status = usable(lock);
    if (status != kOk) return status;
    if (lock->type == kSpinLock) {
        *acquired = spinTryLock(&lock->spin);
        return kOk;
    }
    const int error = pthread_mutex_trylock(&lock->mutex);
    if (error != 0 && error != EBUSY) return kFatal;
    *acquired = error == 0;
    return kOk;
}

// The heap room that callers set aside for the system's objects. None is taken: those lie in the records.
int32_t ReentrantLockImpl_getBufferSize() {
    return 4;
}
int32_t SpinLockImpl_getBufferSize() {
    return 0;
}
int32_t ConditionImpl_getBufferSize() {
    return 4;
}

Status ReentrantLockImpl_init(Lock* lock) {
    pthread_mutexattr_t recursive;
    if (pthread_mutexattr_init(&recursive) != 0) return kFatal;
    int error = pthread_mutexattr_settype(&recursive, PTHREAD_MUTEX_RECURSIVE);
    if (error == 0) error = pthread_mutex_init(&lock->mutex, &recursive);
    pthread_mutexattr_destroy(&recursive);
    lock->type = kRecursiveLock;
    lock->initialised = error == 0;
    return posixStatus(error);
}

Status SpinLockImpl_init(Lock* lock) {
    lock->spin = 0;
    lock->type = kSpinLock;
    lock->initialised = 1;
    return kOk;
}

Status construct_Condition(Condition* condition, Env* env) {
    *condition = {};
    condition->env = env;
    return kOk;
}

Status destruct_Condition(Condition* condition) {
    const Status status = Condition_recycle(condition);
    if (status == kOk) *condition = {};
    return status;
}

Status Condition_init(Condition* condition, Lock* lock) {
    if (!lock) return kInvalidArgument;
    const Status status = Condition_recycle(condition);
    return status != kOk ? status : ConditionImpl_init(condition, lock);
}

Status ConditionImpl_init(Condition* condition, Lock* lock) {
    if (pthread_cond_init(&condition->condition, nullptr) != 0) return kFatal;
    condition->boundLock = lock;
    return kOk;
}

Status Condition_recycle(Condition* condition) {
    if (!condition) return kInvalidArgument;
    if (!condition->boundLock) return kOk;
    if (pthread_cond_destroy(&condition->condition) != 0) return kFatal;
    return construct_Condition(condition, condition->env);
}

int32_t Condition_getBufferSize() {
    return ConditionImpl_getBufferSize();
}

Status Condition_await(Condition* condition) {
    const Status status = usable(condition);
    if (status != kOk) return status;
    return posixStatus(pthread_cond_wait(&condition->condition, &condition->boundLock->mutex));
}

Status Condition_awaitMillis(Condition* condition, int32_t millis) {
    const Status status = usable(condition);
    if (status != kOk) return status;
    timespec deadline;
    if (clock_gettime(CLOCK_REALTIME, &deadline) != 0) return kFatal;
    millis = std::max(millis, 0);
    deadline.tv_nsec += millis % 1000 * 1'000'000;
    deadline.tv_sec += millis / 1000 + deadline.tv_nsec / 1'000'000'000;
    deadline.tv_nsec %= 1'000'000'000;
    const int error = pthread_cond_timedwait(&condition->condition, &condition->boundLock->mutex, &deadline);
    return error == ETIMEDOUT ? kTimedOut : posixStatus(error);
}

Status Condition_signal(Condition* condition) {
    const Status status = usable(condition);
    return status != kOk ? status : posixStatus(pthread_cond_signal(&condition->condition));
}

Status Condition_signalAll(Condition* condition) {
    const Status status = usable(condition);
    if (status == kInvalidState) return kOk;  // nobody can be waiting
    return status != kOk ? status : posixStatus(pthread_cond_broadcast(&condition->condition));
}

int32_t AtomicInt32_getAndSet(AtomicInt32* counter, int32_t value) {
    return __atomic_exchange_n(counter, value, __ATOMIC_SEQ_CST);
}

int32_t AtomicInt32_getAndAdd(AtomicInt32* counter, int32_t delta) {
    return __atomic_fetch_add(counter, delta, __ATOMIC_SEQ_CST);
}

int32_t AtomicInt32_addAndGet(AtomicInt32* counter, int32_t delta) {
    return __atomic_add_fetch(counter, delta, __ATOMIC_SEQ_CST);
}

int32_t AtomicInt32_getAndIncrement(AtomicInt32* counter) {
    return AtomicInt32_getAndAdd(counter, 1);
}
int32_t AtomicInt32_getAndDecrement(AtomicInt32* counter) {
    return AtomicInt32_getAndAdd(counter, -1);
}
int32_t AtomicInt32_incrementAndGet(AtomicInt32* counter) {
    return AtomicInt32_addAndGet(counter, 1);
}
int32_t AtomicInt32_decrementAndGet(AtomicInt32* counter) {
    return AtomicInt32_addAndGet(counter, -1);
}

}  // namespace KAV_ENGINE
