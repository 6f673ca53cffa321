#pragma once

#include "concurrent/parallel_executor.h"
#include "image_proc/image_proc.h"
#include "support/test_env.h"
#include "support/test_image.h"

namespace KAV_ENGINE {

// An ImageProc on the calling thread, and one whose bands run on workers.
class ImageProcTest : public testing::Test {
  protected:
    ImageProcTest() {
        construct_ImageProc(&proc_, env_.heap());
        construct_ImageProc(&parallel_, env_.heap());
        construct_ParallelExecutor(&executor_, env_);
        executor_.callerParticipates = 1;
        EXPECT_EQ(kOk, ParallelExecutor_init(&executor_, 3, 64));
        ImageProc_setParallelExecutor(&parallel_, &executor_);
    }
    ~ImageProcTest() override { destruct_ParallelExecutor(&executor_); }

    TestEnv env_;
    ParallelExecutor executor_;
    ImageProc proc_, parallel_;
};

}  // namespace KAV_ENGINE
