// A Pel with some workers for tests, or a null one without any.
//
//   TestPel pel(env, 3);
//   forItems(pel, height, ...);
#pragma once

#include <gtest/gtest.h>

#include <memory>

#include "concurrent/pel.h"

namespace KAV_ENGINE {

class TestPel {
  public:
    TestPel(Env* env, int32_t workers) {
        if (workers < 1) return;
        pel_ = std::make_unique<Pel>();
        construct_Pel(pel_.get(), env);
        pel_->params.numWorkers = workers;
        EXPECT_EQ(kOk, Pel_init(pel_.get()));
    }
    ~TestPel() {
        if (pel_) destruct_Pel(pel_.get());
    }
    TestPel(const TestPel&) = delete;
    TestPel& operator=(const TestPel&) = delete;

    operator Pel*() const { return pel_.get(); }
    Pel* get() const { return pel_.get(); }

  private:
    std::unique_ptr<Pel> pel_;
};

}  // namespace KAV_ENGINE
