// The noise reducer on a panorama of 24 megapixels, on all processors. `ratio` compares with a memcpy of the
// image.
#include "denoise/denoiser.h"

#include <memory>
#include <vector>

#include "concurrent/parallel_executor.h"
#include "support/beside_copy.h"

namespace KAV_ENGINE {
namespace {

// One Env on a 1 MB buffer serves the executor and the denoiser, while the image lives outside it
// in `pixels`. The settings go in between construct and init.
void reduceNoise(benchmark::State& state) {
    constexpr int32_t kWidth = 8000, kHeight = 3000, kHeapSize = 1 << 20;
    const std::unique_ptr<uint8_t[]> buffer(new uint8_t[kHeapSize]);
    Env env;
    ParallelExecutor executor;
    Denoiser denoiser;
    construct_Env(&env, buffer.get(), kHeapSize);
    construct_ParallelExecutor(&executor, &env);
    executor.callerParticipates = 1;
    ParallelExecutor_init(&executor, 16, 256);
    construct_Denoiser(&denoiser, &env.heap);
    Denoiser_setParallelExecutor(&denoiser, &executor);

    std::vector<uint8_t> pixels(kWidth * kHeight * 3 / 2);
    uint32_t seed = 1;
    for (size_t i = 0; i < pixels.size(); ++i) {
        // Steps of 640 bytes climb from 0 to 199 and start over, and the top three bits of the
        // generator add 0 to 7 as grain. The sum is at most 206, so the cast to a byte cuts
        // nothing off.
        pixels[i] = static_cast<uint8_t>(i / 640 % 200 + ((seed = seed * 1664525 + 1013904223) >> 29));
    }
    void* planes[2] = {pixels.data(), pixels.data() + kWidth * kHeight};
    Image image = {};
    Image_init(&image, kWidth, kHeight, planes, kYvu420Semiplanar);
    denoiser.lumaLevel = static_cast<int32_t>(state.range(0));
    denoiser.chromaLevel = static_cast<int32_t>(state.range(1));
    denoiser.chromaStrength = 5;
    // Source and target are the same image, so the result overwrites the pixels that were read.
    timeBesideCopy(state, pixels, [&] { return Denoiser_reduceNoise(&denoiser, &image, &image); });
    // The executor was built on `env`, so it has to end before `env` and `buffer` leave scope.
    destruct_ParallelExecutor(&executor);
}
// Each case leaves one of the two levels at 0.
BENCHMARK(reduceNoise)
    ->ArgNames({"luma", "chroma"})
    ->Args({0, 1})
    ->Args({2, 0})
    ->Args({4, 0})
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace KAV_ENGINE
