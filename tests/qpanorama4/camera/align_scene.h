// Pictures for the aligner, and one that cleans up after itself.
#pragma once

#include <gtest/gtest.h>

#include <cmath>

#include "qpanorama4/camera/align.h"
#include "support/test_env.h"

namespace KAV_ENGINE {

constexpr Mvec8Real kIdentity = {{1, 0, 0, 0, 1, 0, 0, 0, 1}, {}};

// Smooth texture without a period.
inline double texture(double x, double y) {
    // The amplitudes add up to 95, so values stay between 33 and 223. They fit a byte without
    // clamping and are never 0.
    return 128.0 + 40.0 * std::sin(x * 0.11 + 2.0 * std::sin(y * 0.05)) +
           35.0 * std::sin(y * 0.13 + x * 0.03) + 20.0 * std::sin(x * 0.31 - y * 0.27);
}

// Shows the texture at position(x, y).
template <class Position>
void draw(Image* image, Position position) {
    for (int32_t y = 0; y < image->height; ++y) {
        for (int32_t x = 0; x < image->width; ++x) {
            const auto [u, v] = position(x, y);
            rowOf(image, y)[x] = static_cast<uint8_t>(std::lround(texture(u, v)));
        }
    }
}

struct Point {
    double x, y;
};
inline Point unmoved(double x, double y) {
    return {x, y};
}

class Align {
  public:
    Align(TestEnv& env, int32_t width, int32_t height, int32_t imageCount) {
        construct_QPanorama4Align(&align_, env.heap());
        // The null rectangle selects the whole image. Tests that need another one call init again
        // on the same object.
        EXPECT_EQ(kOk, QPanorama4Align_init(&align_, width, height, nullptr, imageCount));
    }
    ~Align() { destruct_QPanorama4Align(&align_); }
    operator QPanorama4Align*() { return &align_; }
    QPanorama4Align* operator->() { return &align_; }

  private:
    QPanorama4Align align_;
};

}  // namespace KAV_ENGINE
