#include "core/heap.h"

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <memory>

namespace KAV_ENGINE {
namespace {

constexpr uint32_t kHeapSize = 64 << 20;

// Each thread keeps 16 blocks of mixed sizes, and replaces the oldest one.
template <class Allocate, class Free>
void replaceBlocks(benchmark::State& state, Allocate allocate, Free release) {
    void* blocks[16] = {};
    uint32_t i = 0;
    for (auto _ : state) {
        void*& block = blocks[i % 16];
        release(block);
        block = allocate(64 + i++ * 7 % 64 * 64);
    }
    for (void* block : blocks) release(block);
}

void Heap2Replace(benchmark::State& state) {
    static std::unique_ptr<uint8_t[]> buffer(new uint8_t[kHeapSize]);
    static Heap2 heap;
    static const Status constructed = construct_Heap2(&heap, buffer.get(), kHeapSize);
    if (constructed != kOk) state.SkipWithError("no heap");
    replaceBlocks(
        state, [](uint32_t size) { return Heap2_malloc(&heap, size); },
        [](void* block) { Heap2_free(&heap, block); });
}
BENCHMARK(Heap2Replace)->Threads(1)->Threads(8)->UseRealTime();

void SystemReplace(benchmark::State& state) {
    replaceBlocks(state, std::malloc, std::free);
}
BENCHMARK(SystemReplace)->Threads(1)->Threads(8)->UseRealTime();

}  // namespace
}  // namespace KAV_ENGINE
