// Stitching a frame of 1920 x 1080 at work resolution: the views, the seam, the blend map and the faces, with
// 1 to 8 workers. `ratio` compares with a memcpy of the frame.
#include <vector>

#include "qpanorama4/camera/angles.h"
#include "support/beside_copy.h"
#include "support/stitcher.h"

namespace KAV_ENGINE {
namespace {

void stitchFrame(benchmark::State& state) {
    const auto shrink = static_cast<int32_t>(state.range(1));
    StitcherBench stitcher(static_cast<int32_t>(state.range(0)), shrink);
    stitcher->useLuminanceCorrection = static_cast<int32_t>(state.range(2));
    if (stitcher.init() != kOk) state.SkipWithError("no stitcher");

    ScopedImage work(&stitcher.env.heap), blendMap(&stitcher.env.heap);
    work.init(kYuv420Semiplanar, kFrameWidth / shrink, kFrameHeight / shrink & ~1);
    blendMap.init(kUint8, work->width, work->height);
    for (int32_t i = 0; i < work->width * work->height * 3 / 2; ++i) {
        work->plane0[i] = static_cast<uint8_t>(i * 37 >> 3 | 1);
    }
    double angle = 0;
    const auto stitch = [&] {
        const Mvec8Real rotation = aboutY(angle -= 0.1);
        return QPanorama4Image_render(stitcher, blendMap, work, &rotation);
    };
    stitch();  // the first frame has no seam
    timeBesideCopy(state, std::vector<uint8_t>(kFrameWidth * kFrameHeight * 3 / 2, 1), stitch);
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
