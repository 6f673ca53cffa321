// Times an operation on pixels in one run with a memcpy of the same pixels, so that the ratio holds on any
// machine. The counters are `ratio` and `best_ms`: the best times, since the machine may be busy.
#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

// `operation` returns a Status. The benchmark must use manual time.
template <class Operation>
void timeBesideCopy(benchmark::State& state, std::span<const uint8_t> pixels, const Operation& operation) {
    using Clock = std::chrono::steady_clock;
    using Seconds = std::chrono::duration<double>;
    std::vector<uint8_t> copy(pixels.size());
    Seconds best(1e9), bestCopy(1e9);
    for (auto _ : state) {
        const auto start = Clock::now();
        if (operation() != 0) state.SkipWithError("failed");
        const auto middle = Clock::now();
        std::memcpy(copy.data(), pixels.data(), pixels.size());
        benchmark::ClobberMemory();
        bestCopy = std::min<Seconds>(bestCopy, Clock::now() - middle);
        best = std::min<Seconds>(best, middle - start);
        state.SetIterationTime(Seconds(middle - start).count());
    }
    state.counters["best_ms"] = best.count() * 1e3;
    state.counters["ratio"] = best / bestCopy;
}
