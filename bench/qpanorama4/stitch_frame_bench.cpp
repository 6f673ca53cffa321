// Stitching a frame of 1920 x 1080 at work resolution: the views, the seam, the blend map and the faces, with
// 1 to 8 workers. `ratio` compares with a memcpy of the frame.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <memory>
#include <vector>

#include "motion/rotation.h"
#include "qpanorama4/stitcher.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kWidth = 1920, kHeight = 1080;

double seconds() {
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

void stitchFrame(benchmark::State& state) {
    if (!std::freopen("/dev/null", "w", stderr)) return;  // the times of the single steps
    const auto shrink = static_cast<int32_t>(state.range(1));
    std::vector<uint8_t> buffer(64 << 20);
    Env env;
    construct_Env(&env, buffer.data(), static_cast<uint32_t>(buffer.size()));
    const auto pel = std::make_unique<Pel>();
    construct_Pel(pel.get(), &env);
    pel->params.numWorkers = static_cast<int32_t>(state.range(0));
    pel->params.callerParticipates = 1;
    Pel_init(pel.get());
    ImageProc proc;
    construct_ImageProc(&proc, &env.heap);
    const auto stitcher = std::make_unique<QPanorama4Image>();
    construct_QPanorama4Image(stitcher.get(), &env.heap);
    stitcher->proc = &proc;
    stitcher->pel = pel.get();
    stitcher->format = kYuv420Semiplanar;
    stitcher->axis = 1;
    stitcher->sense = 4;
    stitcher->maxSweep = 180.0;
    stitcher->shrinkRatio = shrink;
    stitcher->calcseamPixnum = 32400;
    stitcher->useLuminanceCorrection = static_cast<int32_t>(state.range(2));
    QPanorama4Image_init(stitcher.get(), kWidth, kHeight, 70.0);
    {
        ScopedImage work(&env.heap), blendMap(&env.heap);
        work.init(kYuv420Semiplanar, kWidth / shrink, kHeight / shrink & ~1);
        blendMap.init(kUint8, work->width, work->height);
        for (int32_t i = 0; i < work->width * work->height * 3 / 2; ++i) {
            work->plane0[i] = static_cast<uint8_t>(i * 37 >> 3 | 1);
        }
        std::vector<uint8_t> frame(kWidth * kHeight * 3 / 2, 1), copy(frame.size());
        double best = 1e9, copyTime = 1e9, angle = 0;
        for (auto _ : state) {
            Mvec8Real rotation;
            QPanorama4Util_setMvecRotaionY(&rotation, angle -= 0.1);
            const bool isFirst = stitcher->firstFrame != 0;
            const double start = seconds();
            QPanorama4Image_render(stitcher.get(), blendMap, work, &rotation);
            const double middle = seconds();
            std::memcpy(copy.data(), frame.data(), frame.size());
            benchmark::DoNotOptimize(copy.data());
            benchmark::ClobberMemory();
            if (!isFirst) best = std::min(best, middle - start);
            copyTime = std::min(copyTime, seconds() - middle);
            state.SetIterationTime(middle - start);
        }
        state.counters["best_ms"] = best * 1e3;
        state.counters["ratio"] = best / copyTime;
    }
    destruct_QPanorama4Image(stitcher.get());
    destruct_ImageProc(&proc);
    destruct_Pel(pel.get());
    destruct_Env(&env);
}
BENCHMARK(stitchFrame)
    ->ArgNames({"workers", "shrink", "color"})
    ->Args({1, 8, 0})
    ->Args({8, 8, 0})
    ->Args({1, 8, 1})
    ->Args({1, 4, 1})
    ->Args({8, 4, 1})
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace KAV_ENGINE
