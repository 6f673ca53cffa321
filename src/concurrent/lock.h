// Locks, conditions and atomic counters.
//
//   ScopedLock guard(&queue->putLock);   // unlocks at the end of the scope
#pragma once

#include <pthread.h>

#include <cstdint>

#include "core/engine.h"
#include "core/env.h"
#include "core/spin.h"
#include "core/status.h"

namespace KAV_ENGINE {

enum LockType : int32_t { kRecursiveLock = 0, kSpinLock = 1 };

struct Lock {
    Env* env;
    int32_t initialised;
    int32_t type;
    union {
        pthread_mutex_t mutex;
        int32_t spin;  // 1 while held
    };
};

Status construct_Lock(Lock* lock, Env* env) KAV_SYMBOL(construct_Lock);
Status destruct_Lock(Lock* lock) KAV_SYMBOL(destruct_Lock);
Status Lock_init(Lock* lock, int32_t type) KAV_SYMBOL(Lock_init);
// Releases a recursive lock; a spin lock stays as it is.
Status Lock_recycle(Lock* lock) KAV_SYMBOL(Lock_recycle);
int32_t Lock_getBufferSize(int32_t type) KAV_SYMBOL(Lock_getBufferSize);

// A lock that is not initialised gives kInvalidState.
Status Lock_lock(Lock* lock) KAV_SYMBOL(Lock_lock);
Status Lock_unlock(Lock* lock) KAV_SYMBOL(Lock_unlock);
// `acquired` receives 1, or 0 when another thread holds the lock.
Status Lock_tryLock(Lock* lock, int32_t* acquired) KAV_SYMBOL(Lock_tryLock);

int32_t ReentrantLockImpl_getBufferSize() KAV_SYMBOL(ReentrantLockImpl_getBufferSize);
Status ReentrantLockImpl_init(Lock* lock) KAV_SYMBOL(ReentrantLockImpl_init);
int32_t SpinLockImpl_getBufferSize() KAV_SYMBOL(SpinLockImpl_getBufferSize);
Status SpinLockImpl_init(Lock* lock) KAV_SYMBOL(SpinLockImpl_init);

class ScopedLock {
  public:
    explicit ScopedLock(Lock* lock) : lock_(lock), status_(Lock_lock(lock)) {}
    ~ScopedLock() {
        if (status_ == kOk) Lock_unlock(lock_);
    }
    ScopedLock(const ScopedLock&) = delete;
    ScopedLock& operator=(const ScopedLock&) = delete;

    // Why the lock was not taken, or kOk.
    Status status() const { return status_; }

  private:
    Lock* lock_;
    Status status_;
};

// A condition is bound to one recursive lock, which a waiting thread holds once.
struct Condition {
    Env* env;
    Lock* boundLock;  // null until Condition_init
    pthread_cond_t condition;
};

Status construct_Condition(Condition* condition, Env* env) KAV_SYMBOL(construct_Condition);
Status destruct_Condition(Condition* condition) KAV_SYMBOL(destruct_Condition);
Status Condition_init(Condition* condition, Lock* lock) KAV_SYMBOL(Condition_init);
Status Condition_recycle(Condition* condition) KAV_SYMBOL(Condition_recycle);
int32_t Condition_getBufferSize() KAV_SYMBOL(Condition_getBufferSize);

// A wait may end early: test in a loop what was waited for.
Status Condition_await(Condition* condition) KAV_SYMBOL(Condition_await);
// kTimedOut after `millis` milliseconds, with the lock held again.
Status Condition_awaitMillis(Condition* condition, int32_t millis) KAV_SYMBOL(Condition_awaitMillis);
Status Condition_signal(Condition* condition) KAV_SYMBOL(Condition_signal);
Status Condition_signalAll(Condition* condition) KAV_SYMBOL(Condition_signalAll);

int32_t ConditionImpl_getBufferSize() KAV_SYMBOL(ConditionImpl_getBufferSize);
Status ConditionImpl_init(Condition* condition, Lock* lock) KAV_SYMBOL(ConditionImpl_init);

// Lets go of a lock that is held once and spins for isDone(): threads that hand each other small work do this
// before they sleep. False when the time was up. Whatever the lock guards may have changed.
template <class Test>
bool linger(Lock* lock, Test isDone) {
    Lock_unlock(lock);
    const bool done = spinUntil(isDone);
    Lock_lock(lock);
    return done;
}

// A counter that several threads change, only through these calls. They wrap, and order all memory accesses.
using AtomicInt32 = int32_t;

int32_t AtomicInt32_getAndSet(AtomicInt32* counter, int32_t value) KAV_SYMBOL(AtomicInt32_getAndSet);
int32_t AtomicInt32_getAndAdd(AtomicInt32* counter, int32_t delta) KAV_SYMBOL(AtomicInt32_getAndAdd);
int32_t AtomicInt32_getAndIncrement(AtomicInt32* counter) KAV_SYMBOL(AtomicInt32_getAndIncrement);
int32_t AtomicInt32_getAndDecrement(AtomicInt32* counter) KAV_SYMBOL(AtomicInt32_getAndDecrement);
int32_t AtomicInt32_addAndGet(AtomicInt32* counter, int32_t delta) KAV_SYMBOL(AtomicInt32_addAndGet);
int32_t AtomicInt32_incrementAndGet(AtomicInt32* counter) KAV_SYMBOL(AtomicInt32_incrementAndGet);
int32_t AtomicInt32_decrementAndGet(AtomicInt32* counter) KAV_SYMBOL(AtomicInt32_decrementAndGet);

inline int32_t atomicGet(const AtomicInt32* counter) {
    return __atomic_load_n(counter, __ATOMIC_SEQ_CST);
}

}  // namespace KAV_ENGINE
