/*
 * Tests the lock, the condition and the atomic counter through their plain functions. LockTest
 * runs once for each of the two lock types, while the other tests set up their own objects.
 * Whether a lock is free is asked from a second thread, because a recursive lock lets its holder
 * in again. Several tests also call functions before init, to pin down what they answer then.
 */
#include "concurrent/lock.h"

#include <gtest/gtest.h>

#include <limits>
#include <thread>

#include "support/test_env.h"

namespace KAV_ENGINE {
namespace {

// Returns 1 if another thread could take the lock and 0 if not. A lock that was taken is given
// back at once, and the join makes the result readable here.
int32_t tryElsewhere(Lock* lock) {
    int32_t acquired = -1;
    std::thread([&] {
        EXPECT_EQ(kOk, Lock_tryLock(lock, &acquired));
        if (acquired) Lock_unlock(lock);
    }).join();
    return acquired;
}

class LockTest : public testing::TestWithParam<int32_t> {
  protected:
    void SetUp() override {
        construct_Lock(&lock, env);
        // Must fail without taking anything, as the init comes only after it.
        EXPECT_EQ(kInvalidState, Lock_lock(&lock));
        ASSERT_EQ(kOk, Lock_init(&lock, GetParam()));
    }
    void TearDown() override { EXPECT_EQ(kOk, destruct_Lock(&lock)); }

    TestEnv env;
    Lock lock;
};

TEST_P(LockTest, KeepsOthersOut) {
    // Deliberately not atomic: without mutual exclusion increments could get lost, and the sum
    // would miss 2 * 2000.
    int32_t count = 0;
    const auto work = [&] {
        for (int i = 0; i < 2000; ++i) {
            ScopedLock guard(&lock);
            ++count;
        }
    };
    std::thread other(work);
    work();
    other.join();
    EXPECT_EQ(4000, count);

    Lock_lock(&lock);
    EXPECT_EQ(0, tryElsewhere(&lock));
    Lock_unlock(&lock);
    EXPECT_EQ(1, tryElsewhere(&lock));
}

INSTANTIATE_TEST_SUITE_P(Types, LockTest, testing::Values(kRecursiveLock, kSpinLock));

TEST(Lock, ChecksItsArguments) {
    Lock lock;
    construct_Lock(&lock, nullptr);
    // 2 is no known type here, and neither is the 5 below, for which the size is -1.
    EXPECT_EQ(kUnsupported, Lock_init(&lock, 2));
    EXPECT_EQ(kInvalidArgument, Lock_init(nullptr, kRecursiveLock));
    EXPECT_EQ(kInvalidArgument, Lock_lock(nullptr));
    EXPECT_EQ(4, Lock_getBufferSize(kRecursiveLock));
    EXPECT_EQ(0, Lock_getBufferSize(kSpinLock));
    EXPECT_EQ(-1, Lock_getBufferSize(5));
}

TEST(Lock, IsTakenAgainByItsHolder) {
    Lock lock;
    construct_Lock(&lock, nullptr);
    ASSERT_EQ(kOk, Lock_init(&lock, kRecursiveLock));
    Lock_lock(&lock);
    int32_t acquired = 0;
    EXPECT_EQ(kOk, Lock_tryLock(&lock, &acquired));
    EXPECT_EQ(1, acquired);
    // Undoes only the second of two acquisitions, so other threads are still kept out until the
    // next unlock.
    Lock_unlock(&lock);
    EXPECT_EQ(0, tryElsewhere(&lock));
    Lock_unlock(&lock);
    EXPECT_EQ(1, tryElsewhere(&lock));
    // Takes the lock back to its state before init, which is why locking then gives kInvalidState.
    EXPECT_EQ(kOk, Lock_recycle(&lock));
    EXPECT_EQ(kInvalidState, Lock_lock(&lock));
}

TEST(Condition, WaitsForASignalOrTheDeadline) {
    Lock lock;
    Condition condition;
    construct_Lock(&lock, nullptr);
    construct_Condition(&condition, nullptr);
    // Before init the two signals differ: signal reports the state, while signalAll succeeds.
    EXPECT_EQ(kInvalidState, Condition_signal(&condition));
    EXPECT_EQ(kOk, Condition_signalAll(&condition));
    EXPECT_EQ(kInvalidArgument, Condition_init(&condition, nullptr));
    ASSERT_EQ(kOk, Lock_init(&lock, kRecursiveLock));
    ASSERT_EQ(kOk, Condition_init(&condition, &lock));

    Lock_lock(&lock);
    // The wait is entered with the lock held. A negative time counts as a deadline that has
    // passed.
    EXPECT_EQ(kTimedOut, Condition_awaitMillis(&condition, -5));
    EXPECT_EQ(kTimedOut, Condition_awaitMillis(&condition, 20));
    EXPECT_EQ(0, tryElsewhere(&lock)) << "the lock is held again";

    // A plain bool is enough, as it is read and written only under the lock.
    bool ready = false;
    // This thread holds the lock, so the other can set `ready` only once the wait has released it,
    // and its signal can't come too early. The loop around the wait covers wake-ups without a
    // signal.
    std::thread other([&] {
        ScopedLock guard(&lock);
        ready = true;
        Condition_signal(&condition);
    });
    while (!ready) ASSERT_EQ(kOk, Condition_awaitMillis(&condition, 10000));
    Lock_unlock(&lock);
    other.join();

    // The condition was initialised with the lock, so it goes first.
    EXPECT_EQ(kOk, destruct_Condition(&condition));
    EXPECT_EQ(kOk, destruct_Lock(&lock));
}

TEST(AtomicInt32, ReturnsTheOldOrTheNewValue) {
    AtomicInt32 counter = 7;
    // The counter goes 7, 12, 13, 12. getAndDecrement returns the 13 from before it, and getAndSet
    // the 12 that was left. Decrementing the smallest value has to wrap to the largest.
    EXPECT_EQ(7, AtomicInt32_getAndAdd(&counter, 5));
    EXPECT_EQ(13, AtomicInt32_incrementAndGet(&counter));
    EXPECT_EQ(13, AtomicInt32_getAndDecrement(&counter));
    EXPECT_EQ(12, AtomicInt32_getAndSet(&counter, std::numeric_limits<int32_t>::min()));
    EXPECT_EQ(std::numeric_limits<int32_t>::max(), AtomicInt32_decrementAndGet(&counter));
}

}  // namespace
}  // namespace KAV_ENGINE
