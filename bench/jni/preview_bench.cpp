// A camera frame of 1080p into a bitmap, beside a copy of the bitmap.
#include "jni/preview.h"

#include <algorithm>
#include <random>

#include "support/beside_copy.h"

namespace {

// The arguments are the rotation, and the bitmap's width and height.
void frameToBitmap(benchmark::State& state) {
    const auto rotation = static_cast<int32_t>(state.range(0));
    const auto width = static_cast<int32_t>(state.range(1)), height = static_cast<int32_t>(state.range(2));
    std::vector<uint8_t> yuv(1920 * 1080 * 3 / 2), pixels(width * height * 4);
    std::generate(yuv.begin(), yuv.end(), std::minstd_rand());
    timeBesideCopy(state, pixels, [&] {
        return bridge::drawFrame({pixels.data(), width, height, width * 4}, {1920, 1080, yuv.data()},
                                 rotation, true);
    });
}
BENCHMARK(frameToBitmap)
    ->Args({0, 1920, 1080})
    ->Args({90, 1080, 1920})
    ->Args({180, 1920, 1080})
    ->Args({90, 720, 1280})
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
