// Taking a frame of 1920 x 1080 into the queue and drawing it into the canvas, with 1 to 8 workers. `ratio`
// compares with a memcpy of the frame. `capture_MB` is the heap that a capture's stitcher takes.
#include <cstring>

#include "qpanorama4/camera/angles.h"
#include "support/beside_copy.h"
#include "support/stitcher.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kShrink = 8;

void drawFrame(benchmark::State& state) {
    StitcherBench stitcher(static_cast<int32_t>(state.range(0)), kShrink);
    stitcher->queue.useDeform = static_cast<int32_t>(state.range(1));
    if (stitcher.init() != kOk) state.SkipWithError("no stitcher");

    const uint32_t usedBefore = Heap2_getUsedSize(&stitcher.env.heap);
    ScopedImage frame(&stitcher.env.heap), blendMap(&stitcher.env.heap), canvas(&stitcher.env.heap);
    frame.init(kYuv420Semiplanar, kFrameWidth, kFrameHeight);
    blendMap.init(kUint8, kFrameWidth / kShrink, kFrameHeight / kShrink);
    canvas.init(kYuv420Semiplanar, stitcher->canvasSize.alongX.width, stitcher->canvasSize.alongX.height);
    const uint32_t usedByImages = Heap2_getUsedSize(&stitcher.env.heap) - usedBefore;
    const std::span<uint8_t> pixels(frame->plane0, kFrameWidth * kFrameHeight * 3 / 2);
    for (size_t i = 0; i < pixels.size(); ++i) pixels[i] = static_cast<uint8_t>(i * 37 >> 3 | 1);
    std::memset(blendMap->plane0, 254, blendMap->width * blendMap->height);  // never covered by the next

    QPanorama4ImageQueue* queue = &stitcher->queue;
    queue->axis = kAxisX;
    QPanorama4ImageQueue_setOutput(queue, canvas);
    const Mvec8Real rotation = aboutY(-0.6);
    const Mvec8Real homography = translation(blendMap->width * 0.5, blendMap->height * 0.5) *
                                 rotationInPixels(rotation, stitcher->focal / kShrink);
    const auto draw = [&] {
        const Status status =
            QPanorama4ImageQueue_add(queue, frame, blendMap, nullptr, nullptr, &rotation, &homography);
        return status | QPanorama4ImageQueue_setOutput(queue, canvas);  // waits for the draw
    };
    for (int32_t i = 0; i < 3; ++i) draw();  // so many frames wait before one is drawn
    timeBesideCopy(state, pixels, draw);
    state.counters["capture_MB"] = (Heap2_getUsedSize(&stitcher.env.heap) - usedByImages) / 1048576.0;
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
