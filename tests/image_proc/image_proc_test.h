#pragma once

#include "image_proc/image_proc.h"
#include "support/test_env.h"
#include "support/test_executor.h"
#include "support/test_image.h"

namespace KAV_ENGINE {

// An ImageProc on the calling thread, and one whose bands run on workers.
class ImageProcTest : public testing::Test {
  protected:
    ImageProcTest() {
        construct_ImageProc(&proc_, env_.heap());
        construct_ImageProc(&parallel_, env_.heap());
        ImageProc_setParallelExecutor(&parallel_, executor_);
    }

    TestEnv env_;
    TestExecutor executor_{env_};
    ImageProc proc_, parallel_;
};

}  // namespace KAV_ENGINE
