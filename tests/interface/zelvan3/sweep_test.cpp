// Whole captures: what a virtual camera sees on its way has to come out at its place.
#include <cstdlib>

#include "core/bytes.h"
#include "interface/zelvan3/panorama.h"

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
    int32_t rotation = 0;     // of the output; the camera is tilted the other way
    double distortion = 0.0;  // motion is measured on the full frames then
    int32_t frames = 10;
    int32_t workers = 0;                       // 0: as many as the instance takes
    int32_t firstSensed = 0, sensedEvery = 1;  // the frames that come with samples
};

// No hand turns evenly.
constexpr double kSteps[] = {4.0, 5.2, 4.6, 5.7, 5.1, 4.3, 5.5};

Pose poseAt(int32_t direction, double angle, double tilt) {
    switch (direction) {
        case KAVORI_SWEEP_UP:
            return {.pitch = angle, .roll = tilt};
        case KAVORI_SWEEP_DOWN:
            return {.pitch = -angle, .roll = tilt};
        case KAVORI_SWEEP_LEFT:
            return {.yaw = -angle, .roll = tilt};
        default:
            return {.yaw = angle, .roll = tilt};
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
        for (int32_t i = 0; i < 2; ++i) {  // sensors are faster than the camera
            ASSERT_EQ(kOk, kavori_Zelvan3_setRotationVector(panorama, vector, 3));
        }
    }
}

void restartWorkers(Zelvan3Context& context, int32_t count) {
    stopPools(&context.pel, &context.executor);
    context.pel.params.numWorkers = context.executor.requestedWorkers = count;
    ASSERT_EQ(kOk, Pel_init(&context.pel));
    ASSERT_EQ(kOk, ParallelExecutor_init(&context.executor, count, 64));
}

struct Result {
    std::unique_ptr<Picture> canvas;
    Pose base;  // of the frame that the canvas starts with
    int32_t outcome;
    uint32_t hash;
};

Result sweep(const SweepCase& test, const Settings& settings) {
    Result result = {};
    Panorama panorama(settings);
    panorama.camera.distortion = test.distortion;
    kavori_Zelvan3_setMotionDetectionMode(panorama, test.distortion != 0.0);
    EXPECT_EQ(kOk, kavori_Zelvan3_setDistortionCorrectionParam(panorama, test.distortion, 0.0, 0.0, 0.0));
    EXPECT_EQ(kOk, kavori_Zelvan3_setSensorMode(panorama, test.sensorMode));
    EXPECT_EQ(kOk, kavori_Zelvan3_start(panorama));
    if (test.workers > 0) restartWorkers(panorama.context(), test.workers);
    panorama.provideCanvas();
    Pose last = {.yaw = -14.0, .pitch = 9.0};  // before the camera was aimed
    double angle = 0.0;
    for (int32_t i = 0; i < test.frames; ++i) {
        const Pose pose = poseAt(test.direction, angle, test.rotation);
        if (i >= test.firstSensed && (i - test.firstSensed) % test.sensedEvery == 0) {
            tellSensors(panorama, test.sensors, last, pose, i);
            last = pose;
        }
        int32_t stop = -1;
        EXPECT_EQ(kOk, panorama.attach(pose, &stop)) << "frame " << i;
        EXPECT_EQ(0, stop) << "frame " << i;
        if (!panorama.canvas) {
            panorama.provideCanvas();
            result.base = {.yaw = pose.yaw, .pitch = pose.pitch};
        }
        angle += kSteps[i % std::size(kSteps)];
    }
    int32_t direction = 0;
    EXPECT_EQ(kOk, kavori_Zelvan3_getCurrentDirection2(panorama, &direction));
    EXPECT_EQ(test.direction, direction);
    EXPECT_EQ(kOk, kavori_Zelvan3_end(panorama, KAVORI_END_CLOSE_LOOP, &result.outcome));
    result.canvas = std::move(panorama.canvas);
    if (result.canvas) fasthash32(&result.hash, result.canvas->bytes.data(), result.canvas->bytes.size());
    return result;
}

// The scene as the canvas has to show it.
class Expected {
  public:
    Expected(const Picture& canvas, const VirtualCamera& camera, int32_t direction, const Pose& base)
        : isUpright_(direction == KAVORI_SWEEP_UP || direction == KAVORI_SWEEP_DOWN),
          degreesX_(isUpright_ ? camera.aovx / camera.width : camera.aovy() / camera.height / kGain),
          degreesY_(camera.aovy() / camera.height),
          x_(camera.width / 2),
          y_(camera.height / 2),
          base_(base) {
        if (isUpright_) x_ = canvas.width / 2;
        if (!isUpright_) y_ = canvas.height / 2;
        if (direction == KAVORI_SWEEP_LEFT) x_ = canvas.width - x_;
        if (direction == KAVORI_SWEEP_UP) y_ = canvas.height - y_;
    }

    double luma(int32_t x, int32_t y) const {
        constexpr double kDegree = 3.14159265358979323846 / 180.0;
        const double right = (x - x_) * degreesX_ * kDegree, up = (y_ - y) * degreesY_ * kDegree;
        const double across = isUpright_ ? right : up, along = isUpright_ ? up : right;
        const double sine = std::sin(along) * std::cos(across), ahead = std::cos(along) * std::cos(across);
        const Pose seen = isUpright_ ? VirtualCamera::direction(std::sin(across), sine, ahead, base_)
                                     : VirtualCamera::direction(sine, std::sin(across), ahead, base_);
        return VirtualCamera::scene().luma(seen.yaw, seen.pitch);
    }

  private:
    static constexpr double kGain = 0.915;  // the canvas is that much shorter along horizontal sweeps
    bool isUpright_;
    double degreesX_, degreesY_;
    int32_t x_, y_;  // the centre of the first frame
    Pose base_;
};

constexpr int32_t kPatch = 24, kSearch = 3, kWindow = kPatch + 2 * kSearch;

struct Match {
    int32_t dx, dy;
    double difference;  // mean, in grey levels
};

// Where a patch of the canvas fits best.
Match findPatch(const Picture& canvas, const Expected& expected, int32_t left, int32_t top) {
    float window[kWindow][kWindow];
    for (int32_t y = 0; y < kWindow; ++y) {
        for (int32_t x = 0; x < kWindow; ++x) {
            window[y][x] = expected.luma(left + x - kSearch, top + y - kSearch);
        }
    }
    Match best = {0, 0, 1e9};
    for (int32_t dy = -kSearch; dy <= kSearch; ++dy) {
        for (int32_t dx = -kSearch; dx <= kSearch; ++dx) {
            float sum = 0.0f;
            for (int32_t y = 0; y < kPatch; ++y) {
                for (int32_t x = 0; x < kPatch; ++x) {
                    sum += std::fabs(canvas.luma(left + x, top + y) -
                                     window[y + kSearch + dy][x + kSearch + dx]);
                }
            }
            if (sum < best.difference) best = {dx, dy, sum};
        }
    }
    best.difference /= kPatch * kPatch;
    return best;
}

// Compares covered patches all over the canvas with the scene; returns their number.
int32_t comparePatches(const Result& result, const VirtualCamera& camera, int32_t direction) {
    const Picture& canvas = *result.canvas;
    const Expected expected(canvas, camera, direction, result.base);
    int32_t count = 0;
    for (int32_t top = 0; top + kPatch <= canvas.height; top += 3 * kPatch) {
        for (int32_t left = 0; left + kPatch <= canvas.width; left += 3 * kPatch) {
            bool isCovered = true;
            for (int32_t i = 0; i < kPatch * kPatch; ++i) {
                isCovered &= canvas.luma(left + i % kPatch, top + i / kPatch) != 0;
            }
            if (!isCovered) continue;
            ++count;
            const Match match = findPatch(canvas, expected, left, top);
            EXPECT_LE(std::max(std::abs(match.dx), std::abs(match.dy)), 2) << "at " << left << ", " << top;
            EXPECT_LT(match.difference, 6.0) << "at " << left << ", " << top;
        }
    }
    return count;
}

const SweepCase kSweepCases[] = {
    {"Right", KAVORI_SWEEP_RIGHT},
    {"Left", KAVORI_SWEEP_LEFT, KAVORI_SWEEP_LEFT},
    {"Up", KAVORI_SWEEP_UP, KAVORI_SWEEP_VERTICAL},
    {"Down", KAVORI_SWEEP_DOWN},
    {"PlanarFrames", KAVORI_SWEEP_RIGHT, KAVORI_SWEEP_RIGHT, KAVORI_SENSOR_UNUSED, Sensors::none,
     "YUV420_PLANAR"},
    {"GyroscopeHint", KAVORI_SWEEP_LEFT, KAVORI_SWEEP_ANY, KAVORI_SENSOR_HINT, Sensors::gyroscope},
    {"GyroscopeOnly", KAVORI_SWEEP_UP, KAVORI_SWEEP_ANY, KAVORI_SENSOR_ONLY, Sensors::gyroscope},
    {"RotationVectorOnly", KAVORI_SWEEP_RIGHT, KAVORI_SWEEP_ANY, KAVORI_SENSOR_ONLY, Sensors::rotationVector},
    {.name = "LateRotationVector",
     .direction = KAVORI_SWEEP_RIGHT,
     .sensors = Sensors::rotationVector,
     .firstSensed = 2},
    {.name = "SlowRotationVector",
     .direction = KAVORI_SWEEP_RIGHT,
     .sensors = Sensors::rotationVector,
     .sensedEvery = 3},
    {.name = "LensDistortion", .direction = KAVORI_SWEEP_RIGHT, .distortion = -0.08},
    {.name = "RightTurnedBy90", .direction = KAVORI_SWEEP_RIGHT, .rotation = 90},
    {.name = "UpTurnedBy90", .direction = KAVORI_SWEEP_UP, .rotation = 90},
    {.name = "LeftTurnedBy180", .direction = KAVORI_SWEEP_LEFT, .rotation = 180},
    {.name = "LeftTurnedBy270", .direction = KAVORI_SWEEP_LEFT, .rotation = 270},
    {.name = "DownTurnedBy270", .direction = KAVORI_SWEEP_DOWN, .rotation = 270},
};

class SweepTest : public testing::TestWithParam<SweepCase> {};

TEST_P(SweepTest, PutsEverythingInItsPlace) {
    const SweepCase& test = GetParam();
    const Settings settings = {
        .direction = test.given, .rotation = test.rotation, .inputFormat = test.inputFormat};
    const Result result = sweep(test, settings);
    ASSERT_TRUE(result.canvas);
    EXPECT_EQ(1, result.outcome);
    VirtualCamera camera(settings.width, settings.height, settings.aovx);
    if (isTurned(test.rotation)) camera = VirtualCamera(camera.height, camera.width, camera.aovy());
    EXPECT_GT(comparePatches(result, camera, test.direction), 25);
}

INSTANTIATE_TEST_SUITE_P(Zelvan3, SweepTest, testing::ValuesIn(kSweepCases),
                         [](const auto& info) { return info.param.name; });

TEST(Zelvan3Sweep, DoesNotDependOnTheWorkers) {
    SweepCase test = {"", KAVORI_SWEEP_RIGHT};
    test.frames = 7;
    const uint32_t hash = sweep(test, {}).hash;
    for (const int32_t workers : {1, 3}) {
        test.workers = workers;
        EXPECT_EQ(hash, sweep(test, {}).hash) << workers << " workers";
    }
}

// Between the calls, workers draw by these settings.
TEST(Zelvan3Sweep, SettingsWaitForTheWorkers) {
    Panorama panorama({.direction = KAVORI_SWEEP_UP, .rotation = 90});
    const int32_t& isDrawing = panorama.context().qpanorama.imageStage.queue.draw.isOutstanding;
    ASSERT_EQ(kOk, kavori_Zelvan3_start(panorama));
    panorama.provideCanvas();
    double angle = 0.0;
    const auto attachUntilWorkersDraw = [&] {
        for (int32_t i = 0, stop; i < 5 && !isDrawing; ++i, angle += 5.0) {
            EXPECT_EQ(kOk, panorama.attach({.pitch = angle, .roll = 90.0}, &stop));
        }
        EXPECT_TRUE(isDrawing);
    };
    attachUntilWorkersDraw();
    EXPECT_EQ(kOk, kavori_Zelvan3_setProjectionMode(panorama, 1));
    EXPECT_FALSE(isDrawing);
    attachUntilWorkersDraw();
    EXPECT_EQ(kOk, kavori_Zelvan3_setInitialRotationByGravity(panorama, 0.0, 9.8, 1.0));
    EXPECT_FALSE(isDrawing);
}

TEST(Zelvan3Sweep, StopsWhenTheCameraTurnsAcross) {
    Panorama panorama({.direction = KAVORI_SWEEP_VERTICAL});
    ASSERT_EQ(kOk, kavori_Zelvan3_start(panorama));
    kavori_Zelvan3_setShrinkRatio(panorama, 1e9);  // which start has read
    int32_t stop = -1;
    EXPECT_EQ(kOk, panorama.attach({}, &stop));
    EXPECT_EQ(0, stop);
    EXPECT_EQ(kOk, panorama.attach({.yaw = 5.0}, &stop));
    EXPECT_EQ(1, stop);
    stop = -1;
    EXPECT_EQ(kInvalidState, panorama.attach({.yaw = 10.0}, &stop));
    EXPECT_EQ(-1, stop);
    EXPECT_EQ(2, panorama.context().attachCount);

    EXPECT_EQ(kFatal, kavori_Zelvan3_finalize(panorama));  // the capture was not ended
    EXPECT_EQ(kOk, kavori_Zelvan3_start(panorama));
    EXPECT_EQ(kOk, panorama.attach({}, &stop));
}

TEST(Zelvan3Sweep, LeavesOutFramesThatShowNothingNew) {
    Panorama panorama;
    ASSERT_EQ(kOk, kavori_Zelvan3_start(panorama));
    panorama.provideCanvas();
    struct {
        double yaw;
        int32_t isStitched;
    } const frames[] = {{0.0, 1}, {5.0, 1}, {5.5, 0}, {10.0, 1}, {7.5, 0}, {14.0, 1}};
    for (const auto& frame : frames) {
        int32_t stop;
        ASSERT_EQ(kOk, panorama.attach({.yaw = frame.yaw}, &stop));
        EXPECT_EQ(frame.isStitched, panorama.context().qpanorama.stitched) << frame.yaw;
    }
}

TEST(Zelvan3Sweep, ShowsThePanoramaInThePreview) {
    constexpr int32_t kShrink = 4;
    Panorama panorama;
    ASSERT_EQ(kOk, kavori_Zelvan3_start(panorama));
    panorama.provideCanvas();
    const int32_t width = panorama.canvas->width / kShrink, height = panorama.canvas->height / kShrink;
    std::vector<uint8_t> preview(width * height * 4, 0xFF);
    const ImageData record = {width, height, {preview.data()}};
    ASSERT_EQ(kOk, kavori_Zelvan3_setPreviewImage(panorama, &record));
    int32_t outcome;
    for (int32_t i = 0; i < 8; ++i) {
        ASSERT_EQ(kOk, panorama.attach({.yaw = 5.0 * i}, &outcome));
        ASSERT_EQ(kOk, kavori_Zelvan3_updatePreviewImage(panorama));
    }
    ASSERT_EQ(kOk, kavori_Zelvan3_end(panorama, KAVORI_END_OPEN, &outcome));
    double difference = 0.0;
    int32_t count = 0;
    for (int32_t y = height / 4; y < height * 3 / 4; ++y) {
        for (int32_t x = 20; x < 140; ++x, ++count) {
            const uint8_t* rgba = &preview[(y * width + x) * 4];
            ASSERT_EQ(255, rgba[3]);
            const double luma = 0.299 * rgba[0] + 0.587 * rgba[1] + 0.114 * rgba[2];
            difference += std::fabs(luma - panorama.canvas->luma(x * kShrink, y * kShrink));
        }
    }
    EXPECT_LT(difference / count, 12.0);
    EXPECT_EQ(0, preview[(height / 2 * width + width - 4) * 4 + 3]);  // not reached
}

}  // namespace
}  // namespace KAV_ENGINE
