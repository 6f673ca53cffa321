// One step of the software gyro: shrink, track and fit a 1080p frame, and take its points as the next base.
// `ratio` compares with a memcpy of the frame.
#include "motion/soft_gyro.h"

#include <utility>
#include <vector>

#include "../../tests/motion/gyro_scene.h"
#include "core/env.h"
#include "support/beside_copy.h"

namespace KAV_ENGINE {
namespace {

constexpr GyroCamera kCamera = {1920, 1080, 61.0};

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

    int32_t next = 1;
    const std::span<const uint8_t> pixels(frames[0]->plane0, kCamera.width * kCamera.height);
    timeBesideCopy(state, pixels, [&] {
        const Status status = SoftGyro_addImage(&gyro, frames[next]);
        next ^= 1;
        std::swap(gyro.basePyramid, gyro.currentPyramid);
        return status | SoftGyro_setBaseImage(&gyro, nullptr);
    });
    destruct_SoftGyro(&gyro);
}
BENCHMARK(gyroStep)->Arg(76800)->Arg(518400)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace KAV_ENGINE
