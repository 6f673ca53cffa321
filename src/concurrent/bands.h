// Runs an image operation in horizontal bands, over a ParallelExecutor, a Pel, or (both null) the calling
// thread.
//
//   return forBands(executor, image->height, [&](Band band) {
//       for (int32_t y = band.begin; y < band.end; ++y) clearRow(image, y);
//       return kOk;
//   });
//
// Two passes over the same cut, with scratch rows for each band:
//
//   const Bands bands = cutRows(executor, image->height, {.alignment = 2, .smallest = 8});
//   HeapBlock<uint16_t> scratch(heap, int64_t{bands.count} * width);
//   Status status = forBands(executor, bands, [&](Band band) { ... &scratch[int64_t{band.index} * width] ...
//   });
//
// The result must not depend on the cut.
#pragma once

#include <algorithm>
#include <cstdint>

#include "concurrent/parallel_executor.h"
#include "concurrent/pel_kernel.h"
#include "core/engine.h"
#include "core/status.h"

namespace KAV_ENGINE {

// The rows from `begin` to before `end`.
struct Band {
    int32_t begin;
    int32_t end;
    int32_t index;
};

// `rows` rows cut into `count` bands of nearly equal height; inner edges are multiples of `alignment`.
struct Bands {
    int32_t rows;
    int32_t count;
    int32_t alignment = 1;

    constexpr int32_t edge(int32_t index) const {
        if (index >= count) return rows;
        const auto exact = static_cast<int32_t>(int64_t{rows} * index / count);
        return exact - exact % alignment;
    }
    constexpr Band operator[](int32_t index) const { return {edge(index), edge(index + 1), index}; }
};

constexpr int32_t kMaxBands = 16;

struct BandRule {
    int32_t alignment = 4;
    int32_t smallest = 16;  // rows that are worth a band
};

// One band without workers (a null executor or Pel), else up to kMaxBands. No rows give no band.
constexpr Bands cutRows(const void* workers, int32_t rows, BandRule rule = {}) {
    if (rows < 1) return {0, 0};
    const int32_t worthwhile = rows / std::max(rule.smallest, rule.alignment);
    return {rows, workers ? std::clamp(worthwhile, 1, kMaxBands) : 1, rule.alignment};
}

template <class Body>
struct BandTask {
    const Body* body;
    Band band;

    static Status run(void* args) {
        const auto* task = static_cast<const BandTask*>(args);
        return (*task->body)(task->band);
    }
};

// Calls body(band), which returns a Status, for every band that has rows, and returns the OR when all have
// ended. Not for a task of the same executor: the join would wait for that task itself.
template <class Body>
Status forBands(ParallelExecutor* executor, const Bands& bands, const Body& body) {
    Status result = kOk;
    for (int32_t i = 0; i < bands.count; ++i) {
        BandTask<Body> task = {&body, bands[i]};
        if (task.band.begin >= task.band.end) continue;
        const bool forked = executor && bands.count > 1 &&
                            ParallelExecutor_fork(executor, BandTask<Body>::run, &task, sizeof task) == kOk;
        if (!forked) result |= body(task.band);
    }
    return bands.count > 1 ? result | ParallelExecutor_join(executor) : result;
}

template <class Body>
Status forBands(Pel* pel, const Bands& bands, const Body& body) {
    return forItems(pel, bands.count, [&](int32_t index) {
        const Band band = bands[index];
        return band.begin < band.end ? body(band) : kOk;
    });
}

template <class Workers, class Body>
Status forBands(Workers* workers, int32_t rows, const Body& body) {
    return forBands(workers, cutRows(workers, rows), body);
}

}  // namespace KAV_ENGINE
