// A panorama instance with its buffers, and a sweep that a virtual camera takes with it.
#pragma once

#include <gtest/gtest.h>

#include <memory>

#include "interface/zelvan3/context.h"
#include "support/virtual_camera.h"

namespace KAV_ENGINE {

struct Settings {
    int32_t direction = KAVORI_SWEEP_RIGHT;
    int32_t width = 480, height = 360;
    double aovx = 60.0;
    double goalAngle = 130.0;
    int32_t rotation = 0;
    const char* inputFormat = "YUV420_SEMIPLANAR";
    int32_t spare = 0;  // bytes of work buffer beside the size that the interface asks for
};

class Panorama {
  public:
    explicit Panorama(const Settings& settings = {})
        : camera(settings.width, settings.height, settings.aovx) {
        const kavori_Zelvan3_InitParam param = {.inputFormat = settings.inputFormat,
                                                .outputFormat = "YUV420_SEMIPLANAR",
                                                .previewFormat = "RGBA8888",
                                                .direction = settings.direction,
                                                .inputWidth = settings.width,
                                                .inputHeight = settings.height,
                                                .aovx = settings.aovx,
                                                .aovy = camera.aovy(),
                                                .outputRotation = settings.rotation,
                                                .goalAngle = settings.goalAngle};
        const int32_t size = kavori_Zelvan3_getBufferSize(&param) + settings.spare;
        EXPECT_GT(size, 0);
        buffer_.reset(new uint8_t[size]);
        EXPECT_EQ(kOk, kavori_Zelvan3_initialize(&handle_, buffer_.get(), size, &param));
        kavori_Zelvan3_setShrinkRatio(&handle_, 2.0);
        kavori_Zelvan3_setUnsharpParam(&handle_, 0);
    }
    // Ends what is still open; all memory has come back then.
    ~Panorama() {
        if (!handle_) return;
        int32_t outcome;
        kavori_Zelvan3_end(&handle_, KAVORI_END_ABANDON, &outcome);
        EXPECT_EQ(kOk, kavori_Zelvan3_finalize(&handle_));
    }

    operator kavori_Zelvan3*() { return &handle_; }
    Zelvan3Context& context() { return *contextOf(&handle_); }

    // Hands over a canvas as soon as its size is known.
    void provideCanvas() {
        int32_t direction, width, height;
        if (canvas) return;
        ASSERT_EQ(kOk, kavori_Zelvan3_getCurrentDirection(&handle_, &direction));
        if (direction < KAVORI_SWEEP_UP) return;
        ASSERT_EQ(kOk, kavori_Zelvan3_getRecommendedOutputSize(&handle_, &width, &height));
        canvas = std::make_unique<Picture>(width, height);
        const ImageData record = canvas->record();
        ASSERT_EQ(kOk, kavori_Zelvan3_setOutputImage(&handle_, &record));
    }

    Picture shoot(const Pose& pose) { return camera.shoot(pose, context().inputFormat == kYuv420Planar); }

    Status attach(const Pose& pose, int32_t* stop) {
        Picture frame = shoot(pose);
        const ImageData record = frame.record();
        return kavori_Zelvan3_attach(&handle_, &record, stop);
    }

    VirtualCamera camera;
    std::unique_ptr<Picture> canvas;

  private:
    std::unique_ptr<uint8_t[]> buffer_;
    kavori_Zelvan3 handle_ = nullptr;
};

}  // namespace KAV_ENGINE
