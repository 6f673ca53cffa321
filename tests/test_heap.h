// An engine's environment with a heap of its own, for one test.
#pragma once

#include <gtest/gtest.h>

#include <vector>

#include "core/env.h"

namespace KAV_ENGINE {

class TestHeap {
  public:
    explicit TestHeap(uint32_t size = 1 << 20) : buffer_(size) {
        EXPECT_EQ(construct_Env(&env_, buffer_.data(), size), kOk);
    }
    ~TestHeap() { EXPECT_EQ(destruct_Env(&env_), kOk) << "a block was not given back"; }
    TestHeap(const TestHeap&) = delete;
    TestHeap& operator=(const TestHeap&) = delete;

    operator Env*() { return &env_; }
    Heap2* heap2() { return &env_.heap; }
    uint32_t used() { return Heap2_getUsedSize(&env_.heap); }

  private:
    std::vector<uint8_t> buffer_;
    Env env_;
};

}  // namespace KAV_ENGINE
