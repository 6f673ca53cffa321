// The dense flow between the two ends of a panorama, on one thread. `ratio` compares with a memcpy of the
// base.
#include "qpanorama4/camera/align_flow.h"

#include <vector>

#include "core/env.h"
#include "support/beside_copy.h"

namespace KAV_ENGINE {
namespace {

// Measures the flow between two generated grey pictures, the target being the base moved by two
// pixels. The pictures are made once; each run constructs an aligner and a flow on the shared
// heap, computes, and destroys both, so setup and memory handling count in the time. The status
// goes back to the timing helper.
void flowBetweenEnds(benchmark::State& state) {
    constexpr int32_t kWidth = 960, kHeight = 1080;
    std::vector<uint8_t> buffer(64 << 20);
    Env env;
    construct_Env(&env, buffer.data(), static_cast<uint32_t>(buffer.size()));
    ScopedImage base(&env), target(&env);
    base.init(kUint8, kWidth, kHeight);
    target.init(kUint8, kWidth, kHeight);
    for (int32_t y = 0; y < kHeight; ++y) {
        for (int32_t x = 0; x < kWidth; ++x) {
            // Values run from 1 to 200. The target at x = 64, y = 0 has 66 * 66 / 64 = 68, plus 1,
            // just as the base has at x = 66.
            rowOf(base, y)[x] = static_cast<uint8_t>(1 + (x * x / 64 + 3 * y) % 200);
            rowOf(target, y)[x] = static_cast<uint8_t>(1 + ((x + 2) * (x + 2) / 64 + 3 * y) % 200);
        }
    }
    const Mvec8Real identity = {{1, 0, 0, 0, 1, 0, 0, 0, 1}, {}};
    timeBesideCopy(state, {rowOf(base, 0), size_t{kWidth} * kHeight}, [&] {
        QPanorama4Align align;
        QPanorama4AlignFlow flow;
        construct_QPanorama4Align(&align, &env.heap);
        construct_QPanorama4AlignFlow(&flow, &env.heap);
        // One more than the whole blocks of 64 pixels: 16 across and 17 down.
        QPanorama4AlignFlow_init(&flow, kWidth / 64 + 1, kHeight / 64 + 1);
        QPanorama4Align_init(&align, kWidth, kHeight, nullptr, 2);
        const Status status = QPanorama4Align_getFlow(&align, &flow, base, target, &identity);
        destruct_QPanorama4AlignFlow(&flow);
        destruct_QPanorama4Align(&align);
        return status;
    });
}
BENCHMARK(flowBetweenEnds)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace KAV_ENGINE
