// One step of the software gyro: shrink, track and fit a 1080p frame, and take its points as the next base.
#include <benchmark/benchmark.h>

#include <chrono>
#include <cstring>
#include <utility>
#include <vector>

#include "../../tests/motion/gyro_scene.h"
#include "core/env.h"
#include "motion/soft_gyro.h"

namespace KAV_ENGINE {
namespace {

constexpr GyroCamera kCamera = {1920, 1080, 61.0};

double seconds() {
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

// `ratio` is the time of a step over that of copying the frame.
void gyroStep(benchmark::State& state) {
    std::vector<uint8_t> memory(64 << 20);
    Env env;
    construct_Env(&env, memory.data(), static_cast<uint32_t>(memory.size()));
    SoftGyro gyro;
    construct_SoftGyro(&gyro, &env.heap);
    gyro.targetPixels = static_cast<int32_t>(state.range(0));
    gyro.modelType = kCameraRotation;
    gyro.estimator = kFitTwoPass;
    gyro.outlierLimit = 6;
    gyro.normalizeLevel0 = 0;
    GreyImage frames[] = {kCamera.picture({}), kCamera.picture({0.8, 0.2, 0.1})};
    SoftGyro_init(&gyro, kCamera.width, kCamera.height);
    SoftGyro_setBaseImage(&gyro, frames[0]);

    double stepTime = 0, copyTime = 0;
    std::vector<uint8_t> copy(static_cast<size_t>(kCamera.width) * kCamera.height);
    int32_t next = 1;
    for (auto _ : state) {
        const double start = seconds();
        SoftGyro_addImage(&gyro, frames[next]);
        std::swap(gyro.basePyramid, gyro.currentPyramid);
        SoftGyro_setBaseImage(&gyro, nullptr);
        stepTime += seconds() - start;

        state.PauseTiming();
        const double copyStart = seconds();
        memcpy(copy.data(), frames[next]->plane0, copy.size());
        benchmark::DoNotOptimize(copy.data());
        copyTime += seconds() - copyStart;
        next ^= 1;
        state.ResumeTiming();
    }
    state.counters["ratio"] = stepTime / copyTime;
    destruct_SoftGyro(&gyro);
}
BENCHMARK(gyroStep)->Arg(76800)->Arg(518400)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace KAV_ENGINE
