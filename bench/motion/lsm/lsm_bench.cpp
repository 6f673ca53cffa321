// One fit of 256 points: clear, add, solve and output, as the software gyro does for each pyramid level. It
// has 100 microseconds.
#include "motion/lsm/lsm.h"

#include <benchmark/benchmark.h>

#include <cmath>
#include <vector>

#include "core/heap.h"

namespace KAV_ENGINE {
namespace {

// Times the fit of one motion model, chosen by the argument, to 256 pairs of points. The pairs are
// made once: a grid of 16 x 16 points is moved by a known small rotation, and noise is added to x.
// The loop then repeats the whole fit on the same pairs, and the failure code is read after the
// last one. The solver takes its memory from a heap in a local buffer, so it is destroyed before
// they go.
void fit256Points(benchmark::State& state) {
    std::vector<uint8_t> buffer(1 << 20);
    Heap2 heap;
    construct_Heap2(&heap, buffer.data(), static_cast<uint32_t>(buffer.size()));
    MILsm solver;
    construct_MILsm(&solver, &heap);
    MILsm_init(&solver, static_cast<int32_t>(state.range(0)), 2);
    MILsm_setCameraParam(&solver, 640, 480, 60.0);
    Mvec8Real motion, found;
    Mvec8Real_setRotationAngle(&motion, 0.03, -0.02, 0.01, 640, 480, 60.0, 0);
    int32_t points[256][4];
    for (int32_t n = 0; n < 256; ++n) {
        int32_t* p = points[n];
        // Coordinates have 15 fraction bits. The grid spans 0 to 600 by 0 to 450, inside the 640 x
        // 480 picture.
        p[0] = n % 16 * 40 * 32768;
        p[1] = n / 16 * 30 * 32768;
        Mvec8Real_trans2DF32(&motion, &p[2], &p[3], p[0], p[1]);
        p[2] += (n * 7919 % 32 - 16) * 1024;  // half a pixel of noise
    }
    for (auto _ : state) {
        // Without this the points of earlier iterations would stay in the sums.
        MILsm_clear(&solver);
        for (const auto& [x0, y0, x1, y1] : points) MILsm_addF32(&solver, 0, x0, y0, 1, x1, y1, 20000);
        MILsm_solve(&solver);
        MILsm_outputMvecReal(&solver, &found, 1);
        benchmark::DoNotOptimize(found);
    }
    int32_t failure;
    MILsm_getFailureCode(&solver, &failure);
    if (failure != kSolved) state.SkipWithError("the fit failed");
    destruct_MILsm(&solver);
}
BENCHMARK(fit256Points)
    ->ArgName("type")
    ->Arg(kRigid)
    ->Arg(kSimilarity)
    ->Arg(kHomography)
    ->Arg(kRestrainedHomography)
    ->Arg(kCameraRotation)
    ->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace KAV_ENGINE
