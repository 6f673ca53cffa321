// A heap for one test. What the test leaves allocated at its end is reported as a failure.
#pragma once

#include <gtest/gtest.h>

#include <vector>

#include "core/heap.h"

namespace KAV_ENGINE {

class TestHeap {
  public:
    explicit TestHeap(uint32_t size = 1 << 20) : buffer_(size) {
        construct_Heap2(&heap_, buffer_.data(), size);
    }
    ~TestHeap() { EXPECT_EQ(kOk, destruct_Heap2(&heap_)) << "blocks are still allocated"; }
    operator Heap2*() { return &heap_; }

  private:
    std::vector<uint8_t> buffer_;
    Heap2 heap_;
};

}  // namespace KAV_ENGINE
