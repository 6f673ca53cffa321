#include "concurrent/thread.h"

#include <gtest/gtest.h>

namespace KAV_ENGINE {
namespace {

Status returnArgument(void* arg) {
    return *static_cast<Status*>(arg);
}

TEST(Thread, HandsItsResultToTheJoin) {
    Thread thread;
    construct_Thread(&thread, nullptr);
    EXPECT_EQ(kOk, Thread_join(&thread)) << "nothing was started";

    Status result = kOutOfMemory;
    ASSERT_EQ(kOk, Thread_start(&thread, returnArgument, &result));
    EXPECT_EQ(kInvalidState, Thread_start(&thread, returnArgument, &result));
    EXPECT_EQ(kOutOfMemory, Thread_join(&thread));

    ASSERT_EQ(kOk, Thread_start(&thread, returnArgument, &result)) << "ready for a new start";
    uint32_t received = 0;
    EXPECT_EQ(kOk, Thread_join2(&thread, &received));
    EXPECT_EQ(0x80000004u, received);
    EXPECT_EQ(kOk, destruct_Thread(&thread));

    EXPECT_EQ(kInvalidArgument, Thread_start(&thread, nullptr, nullptr));
    EXPECT_EQ(kInvalidArgument, Thread_join(nullptr));
}

TEST(Thread, ATeamIsJoinedWhole) {
    Thread threads[3];
    for (Thread& thread : threads) construct_Thread(&thread, nullptr);
    Status result = kFailure;
    int32_t started = 0;
    ASSERT_EQ(kOk, startThreads(threads, &started, 3, returnArgument, &result));
    EXPECT_EQ(3, started);
    EXPECT_EQ(kFailure, joinThreads(threads, started));
    for (const Thread& thread : threads) EXPECT_FALSE(thread.started);
}

}  // namespace
}  // namespace KAV_ENGINE
