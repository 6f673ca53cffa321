// Stitching a frame of 1920 x 1080 at work resolution: the views, the seam, the blend map and the faces, with
// 1 to 8 workers. `ratio` compares with a memcpy of the frame.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <vector>

#include "qpanorama4/canvas_geometry.h"
#include "support/stitcher.h"

namespace KAV_ENGINE {
namespace {

void stitchFrame(benchmark::State& state) {
    // The redirection stays in force for the rest of the process, so later messages to stderr are
    // lost too.
    if (!std::freopen("/dev/null", "w", stderr)) return;  // the times of the single steps
    const auto shrink = static_cast<int32_t>(state.range(1));
    StitcherBench stitcher(64 << 20, static_cast<int32_t>(state.range(0)), shrink);
    stitcher->useLuminanceCorrection = static_cast<int32_t>(state.range(2));
    stitcher.init();
    ScopedImage work(&stitcher.env.heap), blendMap(&stitcher.env.heap);
    // The division comes before the mask: 1080 / 8 = 135 becomes 134. The chroma has half the rows
    // of the luma, so the height has to be even.
    work.init(kYuv420Semiplanar, kFrameWidth / shrink, kFrameHeight / shrink & ~1);
    blendMap.init(kUint8, work->width, work->height);
    for (int32_t i = 0; i < work->width * work->height * 3 / 2; ++i) {
        work->plane0[i] = static_cast<uint8_t>(i * 37 >> 3 | 1);
    }
    std::vector<uint8_t> frame(kFrameWidth * kFrameHeight * 3 / 2, 1), copy(frame.size());
    double best = 1e9, copyTime = 1e9, angle = 0;
    for (auto _ : state) {
        // Each iteration turns the view by the same further step, so that every frame brings new
        // content to stitch instead of repeating the last one.
        const Mvec8Real rotation = aboutY(angle -= 0.1);
        // Taken before the render, so that it describes the frame about to be stitched. The first
        // frame has nothing to be joined to, and its time would make the best one too good.
        const bool isFirst = stitcher->firstFrame != 0;
        const double start = seconds();
        QPanorama4Image_render(stitcher, blendMap, work, &rotation);
        const double middle = seconds();
        // The yardstick is the full frame of 3,110,400 bytes, although the render gets the reduced
        // one.
        std::memcpy(copy.data(), frame.data(), frame.size());
        benchmark::DoNotOptimize(copy.data());
        benchmark::ClobberMemory();
        if (!isFirst) best = std::min(best, middle - start);
        copyTime = std::min(copyTime, seconds() - middle);
        // Manual time leaves the memcpy out of the reported time.
        state.SetIterationTime(middle - start);
    }
    state.counters["best_ms"] = best * 1e3;
    state.counters["ratio"] = best / copyTime;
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
