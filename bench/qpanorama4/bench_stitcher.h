// A stitcher of upright sweeps in frames of 1920 x 1080, with a heap and workers of its own. Settings go
// between its construction and init().
#pragma once

#include <memory>

#include "concurrent/pel.h"
#include "core/env.h"
#include "core/step_timer.h"
#include "image_proc/image_proc.h"
#include "qpanorama4/stitcher.h"

namespace KAV_ENGINE {

// Owns a stitcher and all it depends on, and sets it up in two steps. The constructor builds the
// environment over one buffer, then the workers, the image processor and the stitcher, and fills
// in default settings. The caller may change these through the arrow operator, then calls init(),
// which returns a status to check. The conversion lets the object be passed straight to the
// stitcher's functions.
class BenchStitcher {
  public:
    static constexpr int32_t kWidth = 1920, kHeight = 1080;

    explicit BenchStitcher(int32_t workers)
        : buffer_(new uint8_t[kHeapSize]), pel_(new Pel), stitcher_(new QPanorama4Image) {
        // A static flag, so it stays set for the whole process.
        StepTimer::isQuiet = true;
        construct_Env(&env_, buffer_.get(), kHeapSize);
        construct_Pel(pel_.get(), &env_);
        pel_->params.numWorkers = workers;
        Pel_init(pel_.get());
        construct_ImageProc(&proc_, &env_.heap);
        construct_QPanorama4Image(stitcher_.get(), &env_.heap);
        stitcher_->proc = &proc_;
        stitcher_->pel = pel_.get();
        stitcher_->format = kYuv420Semiplanar;
        stitcher_->axis = 1;
        stitcher_->sense = 4;
        stitcher_->maxSweep = 180.0;
        stitcher_->calcseamPixnum = 32400;
    }
    ~BenchStitcher() {
        // The stitcher points to the processor and the workers, so it goes first. The environment,
        // whose heap the others were built on, goes last.
        destruct_QPanorama4Image(stitcher_.get());
        destruct_ImageProc(&proc_);
        destruct_Pel(pel_.get());
        destruct_Env(&env_);
    }
    BenchStitcher(const BenchStitcher&) = delete;
    BenchStitcher& operator=(const BenchStitcher&) = delete;

    Status init() { return QPanorama4Image_init(stitcher_.get(), kWidth, kHeight, 70.0); }

    operator QPanorama4Image*() { return stitcher_.get(); }
    QPanorama4Image* operator->() { return stitcher_.get(); }
    Heap2* heap() { return &env_.heap; }

  private:
    static constexpr uint32_t kHeapSize = 128 << 20;
    // Declared first and so freed last, after everything that lives in it.
    std::unique_ptr<uint8_t[]> buffer_;
    Env env_;
    std::unique_ptr<Pel> pel_;
    ImageProc proc_;
    std::unique_ptr<QPanorama4Image> stitcher_;
};

}  // namespace KAV_ENGINE
