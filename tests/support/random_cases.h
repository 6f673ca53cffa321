// For tests that hold a kernel in lanes against plain loops: random inputs, and the comparison of the
// results.
#pragma once

#include <algorithm>
#include <random>

#include "support/test_image.h"

namespace KAV_ENGINE {

constexpr int32_t kRounds = 600;

// The gap behind the rows of a destination that catches a whole vector written too far.
constexpr int32_t kWideGap = 32;

// The same numbers on every machine, provided that each statement rolls once, or rolls within braces.
class Dice {
  public:
    explicit Dice(uint32_t seed) : engine_(seed) {}

    // Both ends included.
    int32_t roll(int32_t least, int32_t most) {
        return least + static_cast<int32_t>(engine_() % static_cast<uint32_t>(most - least + 1));
    }
    double between(double least, double most) {
        return least + (most - least) * roll(0, 1 << 20) / (1 << 20);
    }
    bool oneIn(int32_t count) { return roll(1, count) == 1; }

    // Source pixels along and across the rows for each pixel drawn: mostly as a hand-held camera has them,
    // and otherwise on both sides of every limit of the kernels.
    double zoom() { return oneIn(8) ? 1 : oneIn(2) ? between(0.9, 1.1) : between(0.05, 2.6); }
    double slope() { return oneIn(8) ? 0 : oneIn(2) ? between(-0.03, 0.03) : between(-0.3, 0.3); }

  private:
    std::mt19937 engine_;
};

// Noise of any strength and brightness, in all planes. Returns the strength.
inline int32_t drawNoise(TestImage& image, Dice& dice) {
    const int32_t spread = 1 << dice.roll(1, 8),
                  least = dice.oneIn(4) ? 256 - spread : dice.roll(0, 256 - spread);
    for (int32_t plane = 0; plane < 3; ++plane)
        image.fill([&](int32_t, int32_t) { return least + dice.roll(0, spread - 1); }, plane);
    return spread;
}

// Names the first byte that differs, in images of one plane or of 4:2:0.
inline testing::AssertionResult haveSameBytes(TestImage& found, TestImage& expected) {
    if (found == expected) return testing::AssertionSuccess();
    for (int32_t plane = 0;; ++plane) {
        const int32_t rows = plane == 0 ? found->height : (found->height + 1) / 2;
        for (int32_t y = 0; y < rows; ++y) {
            const std::vector<int32_t> a = found.row(y, plane), b = expected.row(y, plane);
            const auto [is, shouldBe] = std::mismatch(a.begin(), a.end(), b.begin());
            if (is == a.end()) continue;
            return testing::AssertionFailure() << "byte " << is - a.begin() << " of row " << y << " in plane "
                                               << plane << " is " << *is << ", not " << *shouldBe;
        }
    }
}

}  // namespace KAV_ENGINE
