/*
 * Sets up an Env over raw memory, swaps two of them while a block is still allocated, and runs the
 * clock and thread pinning calls against the real system.
 */
#include "core/env.h"

#include <gtest/gtest.h>
#include <sched.h>

#include <cstring>
#include <thread>
#include <type_traits>

#include "support/test_env.h"

namespace KAV_ENGINE {
namespace {

TEST(Env, ClearsWhatFollowsTheHeap) {
    alignas(16) uint8_t buffer[256];
    Env env;
    // Dirty memory first, so that a byte construct_Env leaves alone shows up as 0xFF and not as a
    // lucky zero.
    std::memset(&env, 0xFF, sizeof env);
    ASSERT_EQ(kOk, construct_Env(&env, buffer, sizeof buffer));
    const EnvExtra none = {};
    if (!std::is_empty_v<EnvExtra>) {
        EXPECT_EQ(0, std::memcmp(&none, &env.extra, sizeof none));
    }
    EXPECT_EQ(kOk, destruct_Env(&env));
}

TEST(Env, SwapsHeapsInUse) {
    TestEnv a(1000);
    TestEnv b(2000);
    void* block = Heap2_malloc(a.heap(), 100);
    swap_Env(a, b);
    EXPECT_GT(Heap2_getFreeSize(a.heap()), 1500u);
    // The block went with its heap: taken through a, it has to be given back through b after the
    // swap.
    EXPECT_EQ(0, Heap2_free(b.heap(), block));
    swap_Env(a, b);  // each goes with its buffer
}

TEST(Env, TicksGoForward) {
    const uint64_t before = Env_getTick(nullptr);
    EXPECT_NE(0u, before);
    EXPECT_LE(before, Env_getTick(nullptr));
}

TEST(Syscall, PinsTheCallingThread) {
    EXPECT_GE(Syscall_getNumberOfProcessors(nullptr), 1);
    // Pinning outlasts the call, so it is done on a thread that ends with the test.
    std::thread([] {
        cpu_set_t allowed;
        ASSERT_EQ(0, sched_getaffinity(0, sizeof allowed, &allowed));
        int32_t processor = 0;
        while (!CPU_ISSET(processor, &allowed)) ++processor;
        // The mask has 32 bits, and shifting 1u by 32 or more is undefined.
        if (processor >= 32) GTEST_SKIP();
        EXPECT_EQ(kOk, Syscall_setThreadAffinityMask(nullptr, 1u << processor));
        EXPECT_EQ(processor, sched_getcpu());
        EXPECT_EQ(kFatal, Syscall_setThreadAffinityMask(nullptr, 0));
    }).join();
}

}  // namespace
}  // namespace KAV_ENGINE
