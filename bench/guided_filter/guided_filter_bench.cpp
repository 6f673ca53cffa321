// The guided filter on a panorama of 24 megapixels, in place and on all processors. `ratio` compares with a
// memcpy of the luma; `work_MB` is the heap that it takes.
#include "guided_filter/guided_filter.h"

#include <memory>
#include <vector>

#include "concurrent/pel.h"
#include "support/beside_copy.h"

namespace KAV_ENGINE {
namespace {

void guidedFilter(benchmark::State& state) {
    constexpr int32_t kWidth = 8000, kHeight = 3000, kHeapSize = 900 << 20;
    const std::unique_ptr<uint8_t[]> buffer(new uint8_t[kHeapSize]);
    const auto pel = std::make_unique<Pel>();
    Env env;
    GuidedFilter filter;
    const GuidedFilterParam param = {0, static_cast<uint8_t>(state.range(0))};
    construct_Env(&env, buffer.get(), kHeapSize);
    construct_Pel(pel.get(), &env);
    pel->params.callerParticipates = 1;
    Pel_init(pel.get());
    construct_GuidedFilter(&filter, &env);
    GuidedFilter_setPel(&filter, pel.get());
    if (GuidedFilter_init(&filter, kWidth, kHeight, &param) != kOk) state.SkipWithError("no memory");

    std::vector<uint8_t> pixels(kWidth * kHeight);
    for (size_t i = 0; i < pixels.size(); ++i) pixels[i] = static_cast<uint8_t>(i / 64 + (i * 37 >> 3) % 16);
    Image image = {};
    Image_init(&image, kWidth, kHeight, pixels.data(), kUint8);
    timeBesideCopy(state, pixels, [&] { return GuidedFilter_execute(&filter, nullptr, &image, 30, 41); });
    state.counters["work_MB"] = Heap2_getMaxUsedSize(&env.heap) / 1e6;
    destruct_GuidedFilter(&filter);
    destruct_Pel(pel.get());
}
BENCHMARK(guidedFilter)
    ->ArgName("shrink")
    ->Arg(2)
    ->Arg(1)
    ->Arg(0)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace KAV_ENGINE
