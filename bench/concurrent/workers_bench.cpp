// What it costs to hand out work: an empty kernel on a Pel, one item, and 16 empty bands on an executor; and
// what eight workers gain on a photo.
#include <benchmark/benchmark.h>

#include <chrono>
#include <memory>
#include <vector>

#include "concurrent/bands.h"
#include "image/pixel_convert.h"

namespace KAV_ENGINE {
namespace {

// A Pel of eight workers and an executor of four. `asInPanorama` pins each worker to a processor and lets the
// calling thread only wait, as the panorama engine does; otherwise all settings are the default ones.
class Workers {
  public:
    explicit Workers(bool asInPanorama) : buffer_(new uint8_t[kSize]), pel(new Pel) {
        construct_Env(&env_, buffer_.get(), kSize);
        construct_Pel(pel.get(), &env_);
        pel->params.numWorkers = 8;
        pel->params.callerParticipates = !asInPanorama;
        pel->params.pinEachWorker = pel->params.stealOnly = asInPanorama;
        Pel_init(pel.get());
        construct_ParallelExecutor(&executor, &env_);
        executor.requestedWorkers = 4;
        executor.pinWorkers = asInPanorama;
        executor.processorMask = 0xF0;
        ParallelExecutor_init(&executor, 8, 64);
    }
    ~Workers() {
        destruct_ParallelExecutor(&executor);
        destruct_Pel(pel.get());
    }

  private:
    static constexpr uint32_t kSize = 1 << 20;
    std::unique_ptr<uint8_t[]> buffer_;
    Env env_;

  public:
    std::unique_ptr<Pel> pel;
    ParallelExecutor executor;
};

Status doNothing(void*, int32_t, PelWorkerContext*) {
    return kOk;
}

void PelExecute(benchmark::State& state) {
    Workers workers(state.range(0) != 0);
    const auto items = static_cast<int32_t>(state.range(1));
    for (auto _ : state) Pel_execute(workers.pel.get(), &perItem<doNothing>, nullptr, items);
    state.SetItemsProcessed(state.iterations() * items);
}
BENCHMARK(PelExecute)->ArgNames({"panorama", "items"})->ArgsProduct({{0, 1}, {1, 100000}})->UseRealTime();

// Pinned workers wait for their own processor when the machine is busy.
void ForkAndJoin16Bands(benchmark::State& state) {
    Workers workers(state.range(0) != 0);
    for (auto _ : state) forBands(&workers.executor, Bands{160, 16}, [](Band) { return kOk; });
}
BENCHMARK(ForkAndJoin16Bands)->ArgName("panorama")->Arg(0)->Arg(1)->UseRealTime();

// Converts 12 megapixels; `ratio` is how many times as fast as one thread the workers are.
void ConvertOnEightWorkers(benchmark::State& state) {
    constexpr int32_t kWidth = 4000, kHeight = 3000;
    std::vector<uint8_t> rgb(kWidth * kHeight * 3, 100), yuv(kWidth * kHeight * 3 / 2);
    void* planes[] = {yuv.data(), yuv.data() + kWidth * kHeight};
    Image source = {}, target = {};
    Image_init(&source, kWidth, kHeight, rgb.data(), kRgb888);
    Image_init(&target, kWidth, kHeight, planes, kYuv420Semiplanar);

    const auto secondsOn = [&](Pel* pel) {
        const auto start = std::chrono::steady_clock::now();
        forBands(pel, Bands{kHeight, 64, 2}, [&](Band band) {
            int32_t rows[] = {0, band.begin, kWidth, band.end};
            return ImageRgb888_toYuv420Semiplanar_withRect(&target, &source, rows);
        });
        return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    };
    Workers workers(false);
    double alone = 0, together = 0;
    for (auto _ : state) {
        alone += secondsOn(nullptr);
        const double seconds = secondsOn(workers.pel.get());
        together += seconds;
        state.SetIterationTime(seconds);
    }
    state.counters["ratio"] = alone / together;
}
BENCHMARK(ConvertOnEightWorkers)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace KAV_ENGINE
