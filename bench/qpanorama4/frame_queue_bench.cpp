// Taking a frame of 1920 x 1080 into the queue and drawing it into the canvas, with 1 to 8 workers. `ratio`
// compares with a memcpy of the frame. `capture_MB` is the heap that a capture's stitcher takes.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <memory>
#include <vector>

#include "motion/rotation.h"
#include "qpanorama4/canvas_geometry.h"
#include "qpanorama4/stitcher.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kWidth = 1920, kHeight = 1080, kShrink = 8;

double seconds() {
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

void drawFrame(benchmark::State& state) {
    std::vector<uint8_t> buffer(128 << 20);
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
    stitcher->shrinkRatio = kShrink;
    stitcher->calcseamPixnum = 32400;
    stitcher->queue.useDeform = static_cast<int32_t>(state.range(1));
    QPanorama4Image_init(stitcher.get(), kWidth, kHeight, 70.0);
    {
        ScopedImage frame(&env.heap), blendMap(&env.heap), canvas(&env.heap);
        frame.init(kYuv420Semiplanar, kWidth, kHeight);
        blendMap.init(kUint8, kWidth / kShrink, kHeight / kShrink);
        canvas.init(kYuv420Semiplanar, stitcher->canvasSize[2], stitcher->canvasSize[3]);
        const int32_t bytes = kWidth * kHeight * 3 / 2;
        for (int32_t i = 0; i < bytes; ++i) frame->plane0[i] = static_cast<uint8_t>(i * 37 >> 3 | 1);
        std::memset(blendMap->plane0, 254, blendMap->width * blendMap->height);  // never covered by the next
        QPanorama4ImageQueue* queue = &stitcher->queue;
        queue->axis = 1;
        QPanorama4ImageQueue_setOutput(queue, canvas);
        std::vector<uint8_t> copy(bytes);
        Mvec8Real rotation;
        QPanorama4Util_setMvecRotaionY(&rotation, -0.6);
        const Mvec8Real homography = translation(blendMap->width * 0.5, blendMap->height * 0.5) *
                                     rotationInPixels(rotation, stitcher->focal / kShrink);
        double best = 1e9, copyTime = 1e9;
        int32_t count = 0;
        for (auto _ : state) {
            const double start = seconds();
            QPanorama4ImageQueue_add(queue, frame, blendMap, nullptr, nullptr, &rotation, &homography);
            QPanorama4ImageQueue_setOutput(queue, canvas);  // waits for the draw
            const double middle = seconds();
            std::memcpy(copy.data(), frame->plane0, bytes);
            benchmark::DoNotOptimize(copy.data());
            benchmark::ClobberMemory();
            if (++count > 3) best = std::min(best, middle - start);
            copyTime = std::min(copyTime, seconds() - middle);
            state.SetIterationTime(middle - start);
        }
        state.counters["best_ms"] = best * 1e3;
        state.counters["ratio"] = best / copyTime;
    }
    state.counters["capture_MB"] = Heap2_getUsedSize(&env.heap) / 1048576.0;
    destruct_QPanorama4Image(stitcher.get());
    destruct_ImageProc(&proc);
    destruct_Pel(pel.get());
    destruct_Env(&env);
}
BENCHMARK(drawFrame)
    ->ArgNames({"workers", "deform"})
    ->Args({1, 0})
    ->Args({8, 0})
    ->Args({1, 1})
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace KAV_ENGINE
