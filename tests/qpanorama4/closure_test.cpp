#include "qpanorama4/closure.h"

#include <gtest/gtest.h>

#include <cmath>

#include "../support/test_env.h"
#include "concurrent/parallel_executor.h"
#include "concurrent/pel.h"
#include "image/image.h"
#include "test_image.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kTurn = 960, kHeight = 256, kStrip = 192, kWidth = kTurn + kStrip;

// A smooth texture of 60 to 200 that repeats after a full turn.
double scene(double x, double y, uint32_t seed = 0) {
    const auto noise = [&](double cell) {
        const int32_t column = static_cast<int32_t>(std::floor(x / cell));
        const int32_t row = static_cast<int32_t>(std::floor(y / cell));
        const auto at = [&](int32_t i, int32_t j) {
            const int32_t columns = static_cast<int32_t>(kTurn / cell);
            uint32_t h = ((i % columns + columns) % columns * 7919 + j * 104729 + seed) * 2654435761u;
            return static_cast<double>((h ^ h >> 15) * 2246822519u >> 24);
        };
        const auto smooth = [](double t) { return t * t * (3 - 2 * t); };
        const double s = smooth(x / cell - column), t = smooth(y / cell - row);
        return (1 - t) * ((1 - s) * at(column, row) + s * at(column + 1, row)) +
               t * ((1 - s) * at(column, row + 1) + s * at(column + 1, row + 1));
    };
    return 60 + (0.4 * noise(40) + 0.15 * noise(12));
}

// What went wrong on the way round, growing from nothing at the first end to all at the other.
struct Drift {
    double dx, dy, degrees, brightness;
};

TestImage panorama(const Drift& drift, bool isMirrored = false) {
    TestImage canvas(kYuv420Semiplanar, kWidth, kHeight);
    const auto sample = [&](double x, double y, bool isLuma) {
        if (isMirrored) x = kWidth - 1 - x;
        const double part = std::min(x / kTurn, 1.0), angle = part * drift.degrees * M_PI / 180;
        const double rx = x - (kTurn + kStrip / 2), ry = y - kHeight / 2;
        const double u = x + part * drift.dx - angle * ry, v = y + part * drift.dy + angle * rx;
        return isLuma ? scene(u, v) + part * drift.brightness : 128 + (scene(u, v, 5) - 130) / 4;
    };
    canvas.fill([&](int32_t x, int32_t y) { return sample(x, y, true); });
    canvas.fill([&](int32_t x, int32_t y) { return sample(x & ~1, 2 * y, false); }, 1);
    return canvas;
}

double columnDifference(TestImage& image, int32_t a, int32_t b) {
    double sum = 0;
    for (int32_t y = 8; y < kHeight - 8; ++y) sum += std::abs(image.at(a, y) - image.at(b, y));
    return sum / (kHeight - 16);
}

TEST(Closure, Try) {
    TestEnv env(64 << 20);
    TestImage canvas = panorama({6, 4, 0.5, 12});
    int32_t a[] = {0, 0, kStrip, kHeight}, b[] = {kTurn, 0, kWidth, kHeight}, loop[4] = {}, reliability = 0;
    printf("before: %f\n", columnDifference(canvas, kStrip, kWidth-1));
    EXPECT_EQ(kOk, QPanorama4Util_makePanorama360_V2(env.heap(), nullptr, nullptr, canvas, a, b, 250, 0,
                                                     &reliability, loop));
    printf("%d %d %d %d rel %d\n", loop[0], loop[1], loop[2], loop[3], reliability);
    printf("ends: %f\n", columnDifference(canvas, loop[0], loop[2]-1));
    double worst = 0; int at=0;
    for (int32_t x = loop[0]; x < loop[2]-1; ++x) { double d = columnDifference(canvas, x, x+1); if (d > worst) worst = d, at=x; }
    printf("worst %f at %d\n", worst, at);
    FILE* f = fopen("/tmp/c.pgm", "wb"); fprintf(f, "P5 %d %d 255\n", kWidth, kHeight);
    for (int y = 0; y < kHeight; ++y) fwrite(&canvas.at(0,y), 1, kWidth, f);
    fclose(f);
}

}  // namespace
}  // namespace KAV_ENGINE
