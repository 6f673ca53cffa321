// What it costs to hand out work: an empty kernel on a Pel, one item, and 16 empty bands on an executor.
#include <benchmark/benchmark.h>

#include <memory>

#include "concurrent/bands.h"

namespace KAV_ENGINE {
namespace {

// A Pel and an executor with four workers each.
class Workers {
  public:
    explicit Workers(bool pinned = false) : buffer_(new uint8_t[kSize]), pel(new Pel) {
        construct_Env(&env_, buffer_.get(), kSize);
        construct_Pel(pel.get(), &env_);
        pel->params.numWorkers = 4;
        Pel_init(pel.get());
        construct_ParallelExecutor(&executor, &env_);
        executor.requestedWorkers = 4;
        executor.pinWorkers = pinned;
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
    Workers workers;
    const auto items = static_cast<int32_t>(state.range(0));
    for (auto _ : state) Pel_execute(workers.pel.get(), &perItem<doNothing>, nullptr, items);
    state.SetItemsProcessed(state.iterations() * items);
}
BENCHMARK(PelExecute)->Arg(1)->Arg(100000)->UseRealTime();

// Pinned workers wait for their own processor when the machine is busy.
void ForkAndJoin16Bands(benchmark::State& state) {
    Workers workers(state.range(0) != 0);
    for (auto _ : state) forBands(&workers.executor, Bands{160, 16}, [](Band) { return kOk; });
}
BENCHMARK(ForkAndJoin16Bands)->ArgName("pinned")->Arg(0)->Arg(1)->UseRealTime();

}  // namespace
}  // namespace KAV_ENGINE
