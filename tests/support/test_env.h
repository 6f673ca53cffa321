// An environment for tests, over a buffer of its own. Blocks that are still allocated at its end fail the
// test.
//
//   TestEnv env;
//   Heap2_malloc(env.heap(), 100);
//   construct_Lock(&lock, env);
#pragma once

#include <gtest/gtest.h>

#include <memory>

#include "core/env.h"
#include "core/step_timer.h"

namespace KAV_ENGINE {

// Timing lines would bury what the tests report.
inline const bool kWithoutTimingLines = StepTimer::isQuiet = true;

class TestEnv {
  public:
    explicit TestEnv(uint32_t size = 16 << 20) : buffer_(new uint8_t[size]) {
        EXPECT_EQ(kOk, construct_Env(&env_, buffer_.get(), size));
    }
    ~TestEnv() { EXPECT_EQ(kOk, destruct_Env(&env_)) << "blocks are still allocated"; }
    TestEnv(const TestEnv&) = delete;
    TestEnv& operator=(const TestEnv&) = delete;

    operator Env*() { return &env_; }
    Heap2* heap() { return &env_.heap; }
    uint32_t used() { return Heap2_getUsedSize(&env_.heap); }

  private:
    std::unique_ptr<uint8_t[]> buffer_;
    Env env_;
};

}  // namespace KAV_ENGINE
