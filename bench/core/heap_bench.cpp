// Blocks of mixed sizes from one heap under several threads. `ratio` is the time against the C library's
// allocator, which has a pool for each thread.
#include "core/heap.h"

#include <benchmark/benchmark.h>

#include <chrono>
#include <cstdlib>
#include <memory>

namespace KAV_ENGINE {
namespace {

constexpr uint32_t kHeapSize = 64 << 20;
constexpr int32_t kBlocks = 1000;

// Keeps 16 blocks and replaces the oldest one, again and again; returns the seconds that it took.
template <class Allocate, class Free>
double replaceBlocks(Allocate allocate, Free release) {
    const auto start = std::chrono::steady_clock::now();
    void* blocks[16] = {};
    for (uint32_t i = 0; i < kBlocks; ++i) {
        void*& block = blocks[i % 16];
        release(block);
        block = allocate(64 + i * 7 % 64 * 64);
        benchmark::DoNotOptimize(block);
    }
    for (void* block : blocks) release(block);
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

void Heap2Replace(benchmark::State& state) {
    static std::unique_ptr<uint8_t[]> buffer(new uint8_t[kHeapSize]);
    static Heap2 heap;
    static const Status constructed = construct_Heap2(&heap, buffer.get(), kHeapSize);
    if (constructed != kOk) state.SkipWithError("no heap");
    double ours = 0, system = 0;
    for (auto _ : state) {
        const double seconds = replaceBlocks([](uint32_t size) { return Heap2_malloc(&heap, size); },
                                             [](void* block) { Heap2_free(&heap, block); });
        ours += seconds;
        system += replaceBlocks(std::malloc, std::free);
        state.SetIterationTime(seconds);
    }
    state.SetItemsProcessed(state.iterations() * kBlocks);
    state.counters["ratio"] = benchmark::Counter(ours / system, benchmark::Counter::kAvgThreads);
}
BENCHMARK(Heap2Replace)->Threads(1)->Threads(8)->UseManualTime();

}  // namespace
}  // namespace KAV_ENGINE
