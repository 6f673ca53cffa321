// Filters that may write over their own source: every band first filters the rows that it shares with its
// neighbours into scratch, and only then do the bands write, each with a window of filtered rows that slides
// down.
#pragma once

#include <algorithm>

#include "concurrent/bands.h"
#include "core/heap.h"

namespace KAV_ENGINE {

// Null, for the calling thread, unless the executor has more than one worker. A caller that takes part is
// one.
inline ParallelExecutor* ifSeveralWorkers(ParallelExecutor* executor) {
    if (!executor) return nullptr;
    const int32_t workers = executor->pel ? Pel_getNumberOfWorkers(executor->pel)
                                          : executor->startedThreads + (executor->callerParticipates ? 1 : 0);
    return workers > 1 ? executor : nullptr;
}

// filterRow(out, y) turns source row y into `rowValues` values; combineRows(y, rows) writes result row y from
// the filtered rows y - kRadius to y + kRadius. Rows beyond the image repeat its first or last one.
// `workers` is an executor or a Pel.
template <int kRadius, class Value, class Workers, class FilterRow, class CombineRows>
Status slideRows(Heap2* heap, Workers* workers, int32_t height, int64_t rowValues, const FilterRow& filterRow,
                 const CombineRows& combineRows) {
    constexpr int32_t kRows = 2 * kRadius + 1;
    constexpr int32_t kSlots = kRows + kRadius;  // the window, then the rows below the band
    const Bands bands = cutRows(workers, height);
    HeapBlock<Value> scratch(heap, int64_t{bands.count} * kSlots * rowValues);
    if (!scratch) return kOutOfMemory;

    const auto slot = [&](Band band, int32_t i) {
        return scratch.get() + (int64_t{band.index} * kSlots + i) * rowValues;
    };
    const auto filterInto = [&](Value* out, int32_t y) { filterRow(out, std::clamp(y, 0, height - 1)); };

    const Status status = forBands(workers, bands, [&](Band band) {
        for (int32_t i = 0; i < kRows - 1; ++i) filterInto(slot(band, i), band.begin - kRadius + i);
        for (int32_t i = 0; i < kRadius; ++i) filterInto(slot(band, kRows + i), band.end + i);
        return kOk;
    });
    if (status != kOk) return status;

    return forBands(workers, bands, [&](Band band) {
        Value* window[kRows];
        for (int32_t i = 0; i < kRows; ++i) window[i] = slot(band, i);
        for (int32_t y = band.begin; y < band.end; ++y) {
            const int32_t below = y + kRadius - band.end;
            if (below >= 0) {
                window[kRows - 1] = slot(band, kRows + below);
            } else {
                filterInto(window[kRows - 1], y + kRadius);
            }
            combineRows(y, static_cast<const Value* const*>(window));
            std::rotate(window, window + 1, window + kRows);
        }
        return kOk;
    });
}

}  // namespace KAV_ENGINE
