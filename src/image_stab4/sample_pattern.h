// The ring of samples that each pass of the denoiser compares a pixel with.
#pragma once

#include <cstdint>

#include "core/engine.h"

namespace KAV_ENGINE {

struct SampleOffset {
    int32_t x, y;
};

// Makes the rings for the passes of one plane. Points are moved to where sums and directions of pairs are
// still rare, over all passes, so that repeated smoothing leaves no texture. About 50 KB.
class SamplePattern {
  public:
    static constexpr int32_t kLargestRadius = 21;
    static constexpr int32_t kMostSamples = 251;

    void start(int32_t passes);

    // The ring of the next pass, valid until the one after it. No offset is longer than the radius + 4 in
    // either direction.
    const SampleOffset* next(int32_t radius, int32_t samples);

  private:
    static constexpr int32_t kFixed = 5;                         // the pixel and its four neighbours
    static constexpr int32_t kReach = 2 * (kLargestRadius + 4);  // of the sum of two points
    static constexpr int32_t kSums = 2 * kReach + 1;

    // What the pairs of the pass being made have in common: the total of their sums, and how often the most
    // frequent sum, x and y of a sum have occurred.
    struct Tally {
        SampleOffset total;
        int32_t most, mostX, mostY;

        void add(SampleOffset sum, int32_t pairs, int32_t pairsX, int32_t pairsY);
    };

    void place(int32_t index, SampleOffset start);
    int32_t score(int32_t count, SampleOffset point) const;

    int32_t passes_, pass_;
    Tally tally_;
    int32_t pairs_[kSums][kSums], pairsX_[kSums], pairsY_[kSums];
    int32_t directions_[8];
    SampleOffset points_[kFixed + kMostSamples];
};

}  // namespace KAV_ENGINE
