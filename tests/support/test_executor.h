// An executor with three workers for tests.
//
//   TestExecutor executor(env);
//   ImageProc_setParallelExecutor(&proc, executor);
#pragma once

#include <gtest/gtest.h>

#include "concurrent/parallel_executor.h"

namespace KAV_ENGINE {

class TestExecutor {
  public:
    explicit TestExecutor(Env* env, int32_t queueCapacity = 64) {
        construct_ParallelExecutor(&executor_, env);
        executor_.requestedWorkers = 3;
        EXPECT_EQ(kOk, ParallelExecutor_init(&executor_, 3, queueCapacity));
    }
    ~TestExecutor() { EXPECT_EQ(kOk, destruct_ParallelExecutor(&executor_)); }
    TestExecutor(const TestExecutor&) = delete;
    TestExecutor& operator=(const TestExecutor&) = delete;

    operator ParallelExecutor*() { return &executor_; }
    ParallelExecutor* get() { return &executor_; }

  private:
    ParallelExecutor executor_;
};

}  // namespace KAV_ENGINE
