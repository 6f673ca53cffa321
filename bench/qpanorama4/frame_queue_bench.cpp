// Taking a frame of 1920 x 1080 into the queue and drawing it into the canvas, with 1 to 8 workers. `ratio`
// compares with a memcpy of the frame. `capture_MB` is the heap that a capture's stitcher takes.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstring>
#include <vector>

#include "qpanorama4/canvas_geometry.h"
#include "support/stitcher.h"

namespace KAV_ENGINE {
namespace {

// The blend map is smaller than the frame by this factor on each side: 240 x 135.
constexpr int32_t kShrink = 8;

void drawFrame(benchmark::State& state) {
    StitcherBench stitcher(128 << 20, static_cast<int32_t>(state.range(0)), kShrink);
    stitcher->queue.useDeform = static_cast<int32_t>(state.range(1));
    stitcher.init();
    {
        // The images live in this inner block so that they are gone before capture_MB is read
        // below; otherwise they would count as the stitcher's memory.
        ScopedImage frame(&stitcher.env.heap), blendMap(&stitcher.env.heap), canvas(&stitcher.env.heap);
        frame.init(kYuv420Semiplanar, kFrameWidth, kFrameHeight);
        blendMap.init(kUint8, kFrameWidth / kShrink, kFrameHeight / kShrink);
        canvas.init(kYuv420Semiplanar, stitcher->canvasSize[2], stitcher->canvasSize[3]);
        const int32_t bytes = kFrameWidth * kFrameHeight * 3 / 2;
        // Setting the lowest bit keeps every byte above zero. For i = 10 it is 370 >> 3 = 46,
        // which becomes 47.
        for (int32_t i = 0; i < bytes; ++i) frame->plane0[i] = static_cast<uint8_t>(i * 37 >> 3 | 1);
        std::memset(blendMap->plane0, 254, blendMap->width * blendMap->height);  // never covered by the next
        QPanorama4ImageQueue* queue = &stitcher->queue;
        queue->axis = 1;
        QPanorama4ImageQueue_setOutput(queue, canvas);
        std::vector<uint8_t> copy(bytes);
        const Mvec8Real rotation = aboutY(-0.6);
        // The rotation works in pixels around the origin, with the focal length reduced like the
        // map. The translation is applied after it and moves the origin to the map's middle, (120,
        // 67.5).
        const Mvec8Real homography = translation(blendMap->width * 0.5, blendMap->height * 0.5) *
                                     rotationInPixels(rotation, stitcher->focal / kShrink);
        double best = 1e9, copyTime = 1e9;
        int32_t count = 0;
        for (auto _ : state) {
            const double start = seconds();
            QPanorama4ImageQueue_add(queue, frame, blendMap, nullptr, nullptr, &rotation, &homography);
            // Without this call the measured time could end while the draw is still running.
            QPanorama4ImageQueue_setOutput(queue, canvas);  // waits for the draw
            const double middle = seconds();
            std::memcpy(copy.data(), frame->plane0, bytes);
            // Nothing reads the copy, so the compiler could drop the memcpy without these two
            // calls.
            benchmark::DoNotOptimize(copy.data());
            benchmark::ClobberMemory();
            // The first three iterations stay out of the best time, since the queue is still
            // filling up then. The copy has no such start and counts from the first.
            if (++count > 3) best = std::min(best, middle - start);
            copyTime = std::min(copyTime, seconds() - middle);
            // With manual time, only the queue's part is reported and the memcpy stays out.
            state.SetIterationTime(middle - start);
        }
        state.counters["best_ms"] = best * 1e3;
        state.counters["ratio"] = best / copyTime;
    }
    // Read after the images are gone, and converted from bytes to units of 1048576.
    state.counters["capture_MB"] = Heap2_getUsedSize(&stitcher.env.heap) / 1048576.0;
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
