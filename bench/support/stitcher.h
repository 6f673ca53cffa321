// A stitcher for frames of 1920 x 1080 and a sweep to the right, with a heap and workers of its own.
#pragma once

#include <memory>

#include "core/step_timer.h"
#include "qpanorama4/stitch/stitcher.h"

namespace KAV_ENGINE {

constexpr int32_t kFrameWidth = 1920, kFrameHeight = 1080;

// Further settings are made in its image before init.
class StitcherBench {
  public:
    // Everything is built in order of need: env on the buffer, pel on env, then the image, which
    // borrows proc_ and pel_. The worker count must be set before Pel_init. The image is only
    // filled with settings here; its own init waits for the caller.
    StitcherBench(int32_t workers, int32_t shrink)
        : buffer_(new uint8_t[kHeapSize]), pel_(new Pel), image_(new QPanorama4Image) {
        StepTimer::isQuiet = true;
        construct_Env(&env, buffer_.get(), kHeapSize);
        construct_Pel(pel_.get(), &env);
        pel_->params.numWorkers = workers;
        Pel_init(pel_.get());
        construct_ImageProc(&proc_, &env.heap);
        construct_QPanorama4Image(image_.get(), &env.heap);
        image_->proc = &proc_;
        image_->pel = pel_.get();
        image_->format = kYuv420Semiplanar;
        image_->axis = kAxisX;
        image_->sense = kSceneLeft;
        image_->maxSweep = 180.0;
        image_->shrinkRatio = shrink;
        image_->calcseamPixnum = 32400;
    }
    // Takes things down in reverse, the image before the proc and pel it points to. The memory
    // itself goes after this body, through the unique pointers.
    ~StitcherBench() {
        destruct_QPanorama4Image(image_.get());
        destruct_ImageProc(&proc_);
        destruct_Pel(pel_.get());
        destruct_Env(&env);
    }
    // The image keeps the address of proc_, and pel was given that of env, so a copy would point
    // into the old object.
    StitcherBench(const StitcherBench&) = delete;
    StitcherBench& operator=(const StitcherBench&) = delete;

    Status init() { return QPanorama4Image_init(image_.get(), kFrameWidth, kFrameHeight, 70.0); }
    QPanorama4Image* operator->() { return image_.get(); }
    // Lets the bench be passed directly to functions that take the image.
    operator QPanorama4Image*() { return image_.get(); }

    Env env;

  private:
    static constexpr uint32_t kHeapSize = 128 << 20;
    std::unique_ptr<uint8_t[]> buffer_;
    std::unique_ptr<Pel> pel_;
    ImageProc proc_;
    std::unique_ptr<QPanorama4Image> image_;
};

}  // namespace KAV_ENGINE
