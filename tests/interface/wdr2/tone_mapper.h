// An instance of the tone mapping as an application would hold it, and pictures for it.
#pragma once

#include <gtest/gtest.h>

#include <memory>

#include "kavori/wdr2.h"
#include "support/test_gpu.h"
#include "support/test_image.h"

namespace KAV_ENGINE {

constexpr const char* kUFirst = "YUV420_SEMIPLANAR";

class Picture : public TestImage {
  public:
    // Grey; luma(x, y) paints it.
    template <class Luma>
    Picture(int32_t width, int32_t height, const Luma& luma) : Picture(width, height) {
        fill(luma);
    }
    Picture(int32_t width, int32_t height) : TestImage(kYuv420Semiplanar, width, height, 0) {}

    kavori_ImageData record() {
        const Image* image = *this;
        return {image->width, image->height, {image->plane0, image->plane1, nullptr}};
    }
};

// Works in a buffer of exactly the size that it is told, which begins at an odd address.
class ToneMapper {
  public:
    ToneMapper(int32_t width, int32_t height, int32_t gammaLevel = 5, const char* format = kUFirst) {
        const auto size = static_cast<int32_t>(kavori_Wdr2_getBufferSize(width, height, format));
        buffer_.reset(new uint8_t[size + 1]);
        status_ = kavori_Wdr2_initializeWithParameter(&handle_, &buffer_[1], size, width, height, format,
                                                      gammaLevel);
        if (status_ == kOk) status_ = kavori_Wdr2_startPicture(&handle_);
    }
    ~ToneMapper() {
        if (handle_) {
            EXPECT_EQ(kOk, kavori_Wdr2_finalize(&handle_));
        }
    }

    operator kavori_Wdr2*() { return &handle_; }
    Status status() const { return status_; }

    Status exec(Picture& out, Picture* next, Picture& in) {
        const kavori_ImageData outRecord = out.record(), inRecord = in.record();
        const kavori_ImageData nextRecord = next ? next->record() : inRecord;
        return kavori_Wdr2_exec(&handle_, &outRecord, next ? &nextRecord : nullptr, &inRecord);
    }
    Picture map(Picture& in, Picture* next = nullptr) {
        Picture out(in->width, in->height);
        EXPECT_EQ(kOk, exec(out, next, in));
        return out;
    }

  private:
    std::unique_ptr<uint8_t[]> buffer_;
    kavori_Wdr2 handle_ = nullptr;
    Status status_;
};

}  // namespace KAV_ENGINE
