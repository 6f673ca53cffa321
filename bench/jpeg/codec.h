// What the codec's benchmarks share: a picture of 12 megapixels, a clock, and codecs on one core or on all.
#pragma once

#include <cstdint>
#include <cstdlib>
#include <ctime>
#include <vector>

#include "interface/jpeg_rovel_context.h"
#include "kavori/jpeg_rovel.h"

constexpr int32_t kWidth = 4000, kHeight = 3000;

// Slopes, edges and some grain: about 2 bits a pixel at this quality.
inline std::vector<uint8_t> makePicture() {
    std::vector<uint8_t> pixels(size_t{3} * kWidth * kHeight);
    uint32_t seed = 1;
    for (int32_t y = 0; y < kHeight; ++y) {
        for (int32_t x = 0; x < kWidth; ++x) {
            seed = seed * 1664525 + 1013904223;
            const int32_t grain = static_cast<int32_t>(seed >> 28);
            const int32_t edge = ((x / 97 + y / 61) % 3) * 30;
            uint8_t* pixel = &pixels[3 * (size_t{kWidth} * y + x)];
            pixel[0] = static_cast<uint8_t>(x * 150 / kWidth + edge + grain);
            pixel[1] = static_cast<uint8_t>(y * 150 / kHeight + edge + grain);
            pixel[2] = static_cast<uint8_t>((x + y) * 150 / (kWidth + kHeight) + edge + grain);
        }
    }
    return pixels;
}

inline const std::vector<uint8_t>& picture() {
    static const std::vector<uint8_t> pixels = makePicture();
    return pixels;
}

// Work on one core is measured in the thread's own time, which a busy machine does not stretch.
inline double seconds(bool allCores) {
    timespec time;
    clock_gettime(allCores ? CLOCK_MONOTONIC : CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<double>(time.tv_sec) + 1e-9 * static_cast<double>(time.tv_nsec);
}

// Room for one codec at a time, for pictures of that size in "RGB888".
class WorkBuffer {
  public:
    explicit WorkBuffer(int32_t function)
        : bytes_(kavori_JpegRovel_getBufferSize("RGB888", kWidth, kHeight, 0, 0, function)) {}

    // One worker, or one for each processor.
    kavori_JpegRovel makeCodec(bool allCores) {
        kavori_JpegRovel codec;
        if (kavori_JpegRovel_initialize(&codec, bytes_.data(), static_cast<int32_t>(bytes_.size()), nullptr) != 0) {
            std::abort();
        }
        if (!allCores) {
            KAV_ENGINE::Pel* pel = &reinterpret_cast<KAV_ENGINE::JpegRovelContext*>(codec)->pel;
            KAV_ENGINE::Pel_recycle(pel);
            pel->params.numWorkers = 1;
            KAV_ENGINE::Pel_init(pel);
        }
        return codec;
    }

  private:
    std::vector<uint8_t> bytes_;
};
