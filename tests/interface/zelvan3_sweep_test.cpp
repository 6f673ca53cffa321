// Whole captures: what a virtual camera sees on its way has to come out at its place.
#include <cstdlib>

#include "core/bytes.h"
#include "interface/panorama.h"

namespace KAV_ENGINE {
namespace {

enum class Sensors { none, gyroscope, rotationVector };

struct SweepCase {
    const char* name;
    int32_t direction;
    int32_t given = KAVORI_SWEEP_ANY;  // to the instance
    int32_t sensorMode = KAVORI_SENSOR_UNUSED;
    Sensors sensors = Sensors::none;
    const char* inputFormat = "YUV420_SEMIPLANAR";
    int32_t frames = 14;
    int32_t workers = 0;  // 0: as many as the instance takes
};

// No hand turns evenly.
constexpr double kSteps[] = {4.0, 5.2, 4.6, 5.7, 5.1, 4.3, 5.5};

Pose poseAt(int32_t direction, double angle, double middle) {
    switch (direction) {
        case KAVORI_SWEEP_UP: return {.pitch = angle - middle};
        case KAVORI_SWEEP_DOWN: return {.pitch = middle - angle};
        case KAVORI_SWEEP_LEFT: return {.yaw = -angle};
        default: return {.yaw = angle};
    }
}

// The sensors of a device whose x axis points up and whose y axis points left while the frames are upright.
void tellSensors(Panorama& panorama, Sensors sensors, const Pose& from, const Pose& to, int64_t frame) {
    constexpr double kDegree = 3.14159265358979323846 / 180.0;
    constexpr int64_t kFrameTime = 100'000'000;
    if (sensors == Sensors::gyroscope) {
        const double seconds = kFrameTime * 1e-9;
        const kavori_Zelvan3_GyroscopeData samples[] = {
            {frame * kFrameTime, 0.0, 0.0, 0.0},
            {(frame + 1) * kFrameTime, (from.yaw - to.yaw) * kDegree / seconds,
             (from.pitch - to.pitch) * kDegree / seconds, 0.0}};
        ASSERT_EQ(kOk, kavori_Zelvan3_setGyroscopeData(panorama, samples, 2));
    } else if (sensors == Sensors::rotationVector) {
        // Turned about the vertical axis from (-0.5, -0.5, 0.5; 0.5), where the camera looks north.
        const double half = to.yaw * kDegree / 2.0, c = 0.5 * std::cos(half), s = 0.5 * std::sin(half);
        const double quaternion[] = {c - s, -c - s, c - s, c + s};
        const double sign = quaternion[3] < 0.0 ? -1.0 : 1.0;
        const double vector[] = {sign * quaternion[0], sign * quaternion[1], sign * quaternion[2]};
        ASSERT_EQ(kOk, kavori_Zelvan3_setRotationVector(panorama, vector, 3));
    }
}

void restartWorkers(Zelvan3Context& context, int32_t count) {
    stopPools(&context.pel, &context.executor);
    context.pel.params.numWorkers = context.executor.requestedWorkers = count;
    ASSERT_EQ(kOk, Pel_init(&context.pel));
    ASSERT_EQ(kOk, ParallelExecutor_init(&context.executor, count, 64));
}
