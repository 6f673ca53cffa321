// The noise reducer on a panorama of 24 megapixels, on all processors. `ratio` compares with a memcpy of the
// image.
#include "denoise/denoiser.h"

#include <benchmark/benchmark.h>

#include <chrono>
#include <cstring>
#include <memory>
#include <vector>

#include "concurrent/parallel_executor.h"

namespace KAV_ENGINE {
namespace {

double seconds() {
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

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

    std::vector<uint8_t> pixels(kWidth * kHeight * 3 / 2), copy(pixels.size());
    uint32_t seed = 1;
    for (size_t i = 0; i < pixels.size(); ++i) {
        pixels[i] = static_cast<uint8_t>(i / 640 % 200 + ((seed = seed * 1664525 + 1013904223) >> 29));
    }
    void* planes[2] = {pixels.data(), pixels.data() + kWidth * kHeight};
    Image image = {};
    Image_init(&image, kWidth, kHeight, planes, kYvu420Semiplanar);
    double filterTime = 1e9, copyTime = 1e9;
    for (auto _ : state) {
        denoiser.lumaLevel = static_cast<int32_t>(state.range(0));
        denoiser.chromaLevel = static_cast<int32_t>(state.range(1));
        denoiser.chromaStrength = 5;
        const double start = seconds();
        if (Denoiser_reduceNoise(&denoiser, &image, &image) != kOk) state.SkipWithError("failed");
        const double middle = seconds();
        std::memcpy(copy.data(), pixels.data(), pixels.size());
        benchmark::ClobberMemory();
        copyTime = std::min(copyTime, seconds() - middle);
        filterTime = std::min(filterTime, middle - start);
        state.SetIterationTime(middle - start);
    }
    state.counters["best_ms"] = filterTime * 1e3;
    state.counters["ratio"] = filterTime / copyTime;
    destruct_ParallelExecutor(&executor);
}
BENCHMARK(reduceNoise)
    ->ArgNames({"luma", "chroma"})
    ->Args({0, 1})
    ->Args({2, 0})
    ->Args({4, 0})
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace KAV_ENGINE
