// The interface call by call: order of calls, arguments, settings, memory.
#include <dirent.h>
#include <unistd.h>

#include <limits>

#include "interface/zelvan3/panorama.h"

namespace KAV_ENGINE {
namespace {

constexpr kavori_Zelvan3_InitParam kParam = {.inputFormat = "YUV420_SEMIPLANAR",
                                             .outputFormat = "YUV420_SEMIPLANAR",
                                             .previewFormat = "RGBA8888",
                                             .direction = KAVORI_SWEEP_RIGHT,
                                             .inputWidth = 160,
                                             .inputHeight = 120,
                                             .aovx = 60.0,
                                             .aovy = 46.8,
                                             .outputRotation = 0,
                                             .goalAngle = 120.0};

int32_t threadCount() {
    int32_t count = 0;
    DIR* tasks = opendir("/proc/self/task");
    while (tasks && readdir(tasks)) ++count;
    if (tasks) closedir(tasks);
    return count;
}

// A thread that was joined stays listed for a moment, also when `threads` were counted.
bool threadCountFallsTo(int32_t threads) {
    for (int32_t i = 0; i < 1000 && threadCount() > threads; ++i) usleep(1000);
    return threadCount() <= threads;
}

TEST(Zelvan3, SizesTheWorkBuffer) {
    kavori_Zelvan3_InitParam param = kParam;
    const int32_t size = kavori_Zelvan3_getBufferSize(&param);
    EXPECT_GT(size, 50 << 20);
    param.goalAngle = 360.0;
    EXPECT_GT(kavori_Zelvan3_getBufferSize(&param), size);
    EXPECT_EQ(kInvalidArgument, kavori_Zelvan3_getBufferSize(nullptr));
    param.aovx = 0.0;  // an endless canvas
    EXPECT_EQ(kInvalidArgument, kavori_Zelvan3_getBufferSize(&param));
    EXPECT_STREQ("Kavori Zelvan Ver.3.0.0 2017/07/27", kavori_Zelvan3_getVersion());
}

TEST(Zelvan3, ChecksTheWorkBufferAndTheFormats) {
    const int32_t size = kavori_Zelvan3_getBufferSize(&kParam);
    const std::unique_ptr<uint8_t[]> buffer(new uint8_t[size]);
    kavori_Zelvan3 handle = nullptr;
    EXPECT_EQ(kInvalidArgument, kavori_Zelvan3_initialize(nullptr, buffer.get(), size, &kParam));
    EXPECT_EQ(kInvalidArgument, kavori_Zelvan3_initialize(&handle, nullptr, size, &kParam));
    EXPECT_EQ(kInvalidArgument, kavori_Zelvan3_initialize(&handle, buffer.get(), size, nullptr));
    EXPECT_EQ(kInvalidArgument, kavori_Zelvan3_initialize(&handle, buffer.get(), -1, &kParam));
    EXPECT_EQ(kFatal, kavori_Zelvan3_initialize(&handle, buffer.get(), 878647, &kParam));
    EXPECT_EQ(kFatal, kavori_Zelvan3_initialize(&handle, buffer.get(), kContextBytes + 20, &kParam));
    EXPECT_EQ(nullptr, handle);

    struct {
        const char *input, *output, *preview;
        Status status;
    } const cases[] = {
        {"YUV420_PLANAR", "YVU420_SEMIPLANAR", "RGBA8888", kOk},
        {"YUV420_SEMIPLANAR", "YVU420_SEMIPLANAR", "RGBA8888", kInvalidArgument},
        {"YUV420_SEMIPLANAR", "YUV420_SEMIPLANAR", "BGRA8888", kUnsupported},
        {"RGB888", "YUV420_SEMIPLANAR", "RGBA8888", kUnsupported},
        {"YUV420_PLANAR", "YUV420_PLANAR", "RGBA8888", kUnsupported},
        {nullptr, "YUV420_SEMIPLANAR", "RGBA8888", kUnsupported},
    };
    for (const auto& test : cases) {
        kavori_Zelvan3_InitParam param = kParam;
        param.inputFormat = test.input;
        param.outputFormat = test.output;
        param.previewFormat = test.preview;
        EXPECT_EQ(test.status, kavori_Zelvan3_initialize(&handle, buffer.get(), size, &param));
        EXPECT_EQ(test.status == kOk ? kOk : kInvalidState, kavori_Zelvan3_finalize(&handle));
    }
}

// Every call that needs something beyond the handle, as lists of what it is refused in.
class CallsTest : public testing::Test {
  protected:
    CallsTest() : panorama_({.width = 160, .height = 120}), frame_(160, 120), canvas_(400, 140) {}

    int32_t attach() {
        const ImageData record = frame_.record();
        return kavori_Zelvan3_attach(panorama_, &record, &number_);
    }
    int32_t setCanvas() {
        const ImageData record = canvas_.record();
        return kavori_Zelvan3_setOutputImage(panorama_, &record);
    }
    int32_t end() { return kavori_Zelvan3_end(panorama_, KAVORI_END_OPEN, &number_); }

    void expectQueriesOfACapture(Status status) {
        EXPECT_EQ(status, kavori_Zelvan3_getCurrentDirection(panorama_, &number_));
        EXPECT_EQ(status, kavori_Zelvan3_getCurrentDirection2(panorama_, &number_));
        EXPECT_EQ(status, kavori_Zelvan3_getRecommendedOutputSize(panorama_, &number_, &number_));
    }
    void expectInputs(Status status) {
        const double vector[3] = {};
        const kavori_Zelvan3_GyroscopeData sample = {};
        EXPECT_EQ(status, attach());
        EXPECT_EQ(status, kavori_Zelvan3_setGyroscopeData(panorama_, &sample, 1));
        EXPECT_EQ(status, kavori_Zelvan3_setRotationVector(panorama_, vector, 3));
        EXPECT_EQ(status, kavori_Zelvan3_setInitialRotationByGravity(panorama_, 0.0, 9.8, 0.0));
    }
    void expectQueriesOfAFrame(Status status) {
        double x, y;
        EXPECT_EQ(status, kavori_Zelvan3_getCurrentCenter(panorama_, &x, &y));
        EXPECT_EQ(status, kavori_Zelvan3_updatePreviewImage(panorama_));
    }
    void expectResults(Status status) {
        kavori_Zelvan3_Rect a, b;
        kavori_Zelvan3_Info360 info;
        kavori_Zelvan3_StitchingInfo stitching;
        EXPECT_EQ(status, kavori_Zelvan3_getClippingRect(panorama_, &a));
        EXPECT_EQ(status, kavori_Zelvan3_get360Rect(panorama_, &a, &b));
        EXPECT_EQ(status, kavori_Zelvan3_getImageSize(panorama_, &number_, &number_));
        EXPECT_EQ(status, kavori_Zelvan3_getInfo360(panorama_, &info));
        EXPECT_EQ(status, kavori_Zelvan3_getStitchingInfo(panorama_, &stitching));
    }

    Panorama panorama_;
    Picture frame_, canvas_;
    int32_t number_ = 0;
};

TEST_F(CallsTest, AreTakenInTheirOrder) {
    expectQueriesOfACapture(kInvalidState);
    expectInputs(kInvalidState);
    expectQueriesOfAFrame(kInvalidState);
    expectResults(kInvalidState);
    EXPECT_EQ(kInvalidState, end());
    EXPECT_EQ(2, number_);
    EXPECT_EQ(kOk, setCanvas());

    EXPECT_EQ(kOk, kavori_Zelvan3_start(panorama_));
    EXPECT_EQ(kInvalidState, kavori_Zelvan3_start(panorama_));
    EXPECT_EQ(kInvalidState, kavori_Zelvan3_startForUtil(panorama_));
    expectQueriesOfACapture(kOk);
    expectQueriesOfAFrame(kInvalidState);
    EXPECT_EQ(kInvalidState, kavori_Zelvan3_setOutputAngleHw(panorama_, 100.0));
    expectInputs(kOk);
    expectQueriesOfAFrame(kOk);
    expectResults(kInvalidState);

    EXPECT_EQ(kOk, end());
    EXPECT_EQ(1, number_);
    EXPECT_EQ(kInvalidState, end());
    EXPECT_EQ(2, number_);
    EXPECT_EQ(kFinished, panorama_.context().endStatus);
    expectInputs(kInvalidState);
    expectQueriesOfAFrame(kInvalidState);
    EXPECT_EQ(kInvalidState, setCanvas());
    expectQueriesOfACapture(kOk);
    expectResults(kOk);
}

TEST_F(CallsTest, NeedACaptureNotOnlyWorkers) {
    EXPECT_EQ(kOk, kavori_Zelvan3_startForUtil(panorama_));
    expectQueriesOfACapture(kInvalidState);
    expectInputs(kInvalidState);
    expectQueriesOfAFrame(kInvalidState);
    EXPECT_EQ(kInvalidState, end());
}

TEST_F(CallsTest, RefuseWhatIsMissing) {
    kavori_Zelvan3 none = nullptr;
    EXPECT_EQ(kInvalidArgument, kavori_Zelvan3_start(&none));
    EXPECT_EQ(kInvalidArgument, kavori_Zelvan3_finalize(nullptr));
    EXPECT_EQ(kInvalidArgument, kavori_Zelvan3_end(&none, 0, &number_));
    EXPECT_EQ(kInvalidArgument, kavori_Zelvan3_end(panorama_, 0, nullptr));
    EXPECT_EQ(kInvalidArgument, kavori_Zelvan3_attach(panorama_, nullptr, &number_));
    EXPECT_EQ(kInvalidArgument, kavori_Zelvan3_getClippingRect(panorama_, nullptr));
    EXPECT_EQ(kInvalidArgument, kavori_Zelvan3_setGyroscopeData(panorama_, nullptr, 1));
    ASSERT_EQ(kOk, kavori_Zelvan3_start(panorama_));

    ImageData record = frame_.record();
    const auto attached = [&] { return kavori_Zelvan3_attach(panorama_, &record, &number_); };
    record.planes[1] = nullptr;
    EXPECT_EQ(kInvalidArgument, attached());
    record = frame_.record();
    record.width = 158;  // not what the instance was made for
    EXPECT_EQ(kInvalidArgument, attached());
    record.width = 0;
    EXPECT_EQ(kInvalidArgument, attached());
    EXPECT_EQ(kInvalidArgument, kavori_Zelvan3_setOutputImage(panorama_, &record));

    record = frame_.record();
    kavori_ImageDataEx pitched = {160, 120, {record.planes[0], record.planes[1]}, {160, 159}};
    EXPECT_EQ(kInvalidArgument, kavori_Zelvan3_attachEx(panorama_, &pitched, &number_));
    pitched.pitches[1] = 160;
    EXPECT_EQ(kOk, kavori_Zelvan3_attachEx(panorama_, &pitched, &number_));
    EXPECT_EQ(1, panorama_.context().attachCount);
}

TEST_F(CallsTest, StoreTheSettings) {
    const auto expect = [&](auto get, auto set, auto first, auto other) {
        decltype(first) value;
        EXPECT_EQ(kInvalidArgument, get(panorama_, nullptr));
        EXPECT_EQ(kOk, get(panorama_, &value));
        EXPECT_EQ(first, value);
        EXPECT_EQ(kOk, set(panorama_, other));
        EXPECT_EQ(kOk, get(panorama_, &value));
        EXPECT_EQ(other, value);
    };
#define KAV_EXPECT_SETTING(Name, first, other) \
    expect(kavori_Zelvan3_get##Name, kavori_Zelvan3_set##Name, first, other)
    kavori_Zelvan3_setShrinkRatio(panorama_, 8.0);
    kavori_Zelvan3_setUnsharpParam(panorama_, 512);
    KAV_EXPECT_SETTING(ShrinkRatio, 8.0, 4.0);
    KAV_EXPECT_SETTING(CalcseamPixnum, 32400, 10000);
    KAV_EXPECT_SETTING(UseDeform, 0, 1);
    KAV_EXPECT_SETTING(SeamsearchRatio, 0.6, 0.5);
    KAV_EXPECT_SETTING(ZrotationCoeff, 0.95, 1.0);
    KAV_EXPECT_SETTING(DrawThreshold, 1.0, 2.0);
    KAV_EXPECT_SETTING(UnsharpParam, 512, 0);
    KAV_EXPECT_SETTING(NoiseReductionParam, 0, 3);
    KAV_EXPECT_SETTING(UseLuminanceCorrection, 0, 1);
    KAV_EXPECT_SETTING(AovGain, 1.0, 1.1);
    KAV_EXPECT_SETTING(RotationRatio, 1.0, 0.9);
    KAV_EXPECT_SETTING(ProjectionMode, 0, 2);
    KAV_EXPECT_SETTING(MotionDetectionMode, 0, 1);
    KAV_EXPECT_SETTING(AspectRatioGain, 0.915, 1.0);
#undef KAV_EXPECT_SETTING
    EXPECT_EQ(kOk, kavori_Zelvan3_setMotionDetectionMode(panorama_, 5));
    EXPECT_EQ(kOk, kavori_Zelvan3_getMotionDetectionMode(panorama_, &number_));
    EXPECT_EQ(0, number_);

    double k[4] = {-1.0, -1.0, -1.0, -1.0};
    EXPECT_EQ(kOk, kavori_Zelvan3_setDistortionCorrectionParam(panorama_, 0.1, 0.2, 0.3, 0.4));
    EXPECT_EQ(kInvalidArgument,
              kavori_Zelvan3_getDistortionCorrectionParam(panorama_, &k[0], &k[1], &k[2], nullptr));
    EXPECT_EQ(-1.0, k[0]);
    EXPECT_EQ(kOk, kavori_Zelvan3_getDistortionCorrectionParam(panorama_, &k[0], &k[1], &k[2], &k[3]));
    EXPECT_EQ(0.4, k[3]);

    EXPECT_EQ(kOk, kavori_Zelvan3_setSensorMode(panorama_, 2));
    EXPECT_EQ(kInvalidArgument, kavori_Zelvan3_setSensorMode(panorama_, 3));
    EXPECT_EQ(kInvalidArgument, kavori_Zelvan3_setSensorMode(panorama_, -1));
    EXPECT_EQ(2, panorama_.context().qpanorama.engine.sensorMode);
}

TEST_F(CallsTest, RefuseSensorsThatTellNoNumber) {
    ASSERT_EQ(kOk, kavori_Zelvan3_start(panorama_));
    for (const double bad :
         {std::numeric_limits<double>::quiet_NaN(), std::numeric_limits<double>::infinity()}) {
        const kavori_Zelvan3_GyroscopeData samples[] = {{0, 0.0, 0.0, 0.0}, {1, 0.0, bad, 0.0}};
        const double vector[] = {0.0, bad, 0.0};
        EXPECT_EQ(kInvalidArgument, kavori_Zelvan3_setGyroscopeData(panorama_, samples, 2));
        EXPECT_EQ(kInvalidArgument, kavori_Zelvan3_setRotationVector(panorama_, vector, 3));
        EXPECT_EQ(kInvalidArgument, kavori_Zelvan3_setInitialRotationByGravity(panorama_, 0.0, 9.8, bad));
    }
}

TEST_F(CallsTest, AbandonedCapturesGiveEverythingBack) {
    const int32_t threads = threadCount();
    ASSERT_EQ(kOk, kavori_Zelvan3_start(panorama_));
    ASSERT_EQ(kOk, setCanvas());
    for (int32_t i = 0; i < 3; ++i) ASSERT_EQ(kOk, attach());
    EXPECT_LT(threads, threadCount());
    EXPECT_EQ(kFatal, kavori_Zelvan3_finalize(panorama_));
    EXPECT_TRUE(threadCountFallsTo(threads));
    EXPECT_EQ(0u, Heap2_getUsedSize(&panorama_.context().env.heap));
}

// What no capture can be made of, or hardly one: a status code, and the instance still closes.
TEST(Zelvan3, SurvivesAbsurdSettings) {
    constexpr double kDoubles[] = {0.0, 1e300, std::numeric_limits<double>::quiet_NaN()};
    constexpr int32_t kIntegers[] = {-1, std::numeric_limits<int32_t>::max()};
    constexpr int32_t kFrames = 3;
    const VirtualCamera camera(160, 120, 60.0);
    std::vector<Picture> frames;
    for (int32_t i = 0; i < kFrames; ++i) frames.push_back(camera.shoot({.yaw = 5.0 * i}));
    const auto capture = [&](const auto& set) {
        Panorama panorama({.width = 160, .height = 120});
        set(panorama);
        if (kavori_Zelvan3_start(panorama) != kOk) return;
        panorama.canvas = std::make_unique<Picture>(400, 140);
        const ImageData record = panorama.canvas->record();
        kavori_Zelvan3_setOutputImage(panorama, &record);
        int32_t stop;
        for (Picture& frame : frames) {
            const ImageData input = frame.record();
            kavori_Zelvan3_attach(panorama, &input, &stop);
        }
        kavori_Zelvan3_end(panorama, KAVORI_END_CLOSE_LOOP, &stop);
    };
    for (const auto set : {kavori_Zelvan3_setShrinkRatio, kavori_Zelvan3_setAovGain,
                           kavori_Zelvan3_setRotationRatio, kavori_Zelvan3_setZrotationCoeff,
                           kavori_Zelvan3_setDrawThreshold, kavori_Zelvan3_setSeamsearchRatio,
                           kavori_Zelvan3_setAspectRatioGain, kavori_Zelvan3_settranslationCancelParam}) {
        for (const double value : kDoubles) capture([&](Panorama& panorama) { set(panorama, value); });
    }
    for (const double value : kDoubles) {
        capture([&](Panorama& panorama) {
            kavori_Zelvan3_setDistortionCorrectionParam(panorama, value, value, -value, value);
        });
        capture([&](Panorama& panorama) { panorama.context().goalAngle = value; });
        capture([&](Panorama& panorama) { panorama.context().aovDiagonal = value; });
    }
    for (const auto set : {kavori_Zelvan3_setCalcseamPixnum, kavori_Zelvan3_setProjectionMode,
                           kavori_Zelvan3_setNoiseReductionParam, kavori_Zelvan3_setUnsharpParam}) {
        for (const int32_t value : kIntegers) capture([&](Panorama& panorama) { set(panorama, value); });
    }
    capture(
        [](Panorama& panorama) { panorama.context().outputRotation = std::numeric_limits<int32_t>::min(); });
}

// A heap that ends earlier and earlier: whatever fails says so, and all comes back.
TEST(Zelvan3, ReportsExhaustedMemory) {
    const int32_t threads = threadCount();
    int32_t failures = 0;
    for (int32_t kept = 1 << 10; kept < 3 << 20; kept = kept * 3 / 2) {
        Panorama panorama({.width = 160, .height = 120});
        Heap2* heap = &panorama.context().env.heap;
        void* taken = Heap2_malloc(heap, Heap2_getFreeSize(heap) - kept);
        ASSERT_TRUE(taken);
        Status status = kavori_Zelvan3_start(panorama);
        if (status == kOk) {
            panorama.provideCanvas();
            for (int32_t i = 0; i < 6; ++i) {
                int32_t stop;
                status |= panorama.attach({.yaw = 4.0 * i}, &stop);
            }
        }
        failures += status != kOk;
        int32_t outcome;
        kavori_Zelvan3_end(panorama, KAVORI_END_OPEN, &outcome);
        Heap2_free(heap, taken);
    }
    EXPECT_GT(failures, 5);
    EXPECT_TRUE(threadCountFallsTo(threads));
}

// Takes all of a heap but `kept` bytes, also the gaps between its blocks.
class Hoard {
  public:
    Hoard(Heap2* heap, uint32_t kept) : heap_(heap) {
        void* spared = kept > 0 ? Heap2_malloc(heap, kept) : nullptr;
        for (uint32_t size = 1 << 26; size >= 16; size /= 2) {
            while (void* block = Heap2_malloc(heap, size)) blocks_.push_back(block);
        }
        if (spared) Heap2_free(heap, spared);
    }
    ~Hoard() {
        for (void* block : blocks_) Heap2_free(heap_, block);
    }

  private:
    Heap2* heap_;
    std::vector<void*> blocks_;
};

// While the direction is open nothing is stitched, so only the estimator can tell that memory is short.
TEST(Zelvan3, FollowsTheCameraOrReportsExhaustedMemory) {
    int32_t failures = 0, successes = 0;
    for (uint32_t kept = 16 << 10; kept < 1 << 20; kept = kept * 4 / 3) {
        Panorama panorama({.direction = KAVORI_SWEEP_ANY, .width = 240, .height = 180});
        ASSERT_EQ(kOk, kavori_Zelvan3_start(panorama));
        const Hoard hoard(&panorama.context().env.heap, kept);
        int32_t stop;
        Status status = panorama.attach({}, &stop);
        if (status == kOk) status = panorama.attach({.yaw = 1.0}, &stop);
        if (status == kOk) {
            EXPECT_NEAR(1.0, panorama.context().qpanorama.sumAngle, 0.1) << kept;
            ++successes;
        } else {
            EXPECT_EQ(kOutOfMemory, status) << kept;
            ++failures;
        }
    }
    EXPECT_GT(std::min(failures, successes), 0);
}

// Only the search lacks memory here. The frames are drawn all the same.
TEST(Zelvan3, ReportsASeamSearchThatFindsNoMemory) {
    const auto sweptWidth = [](int32_t seamPixels, Status expected) {
        Panorama panorama({.width = 240, .height = 180});
        EXPECT_EQ(kOk, kavori_Zelvan3_setCalcseamPixnum(panorama, seamPixels));
        EXPECT_EQ(kOk, kavori_Zelvan3_start(panorama));
        panorama.provideCanvas();
        int32_t stop, outcome;
        EXPECT_EQ(kOk, panorama.attach({}, &stop));  // has no seam
        for (double yaw = 3.0; yaw <= 30.0; yaw += 3.0)
            EXPECT_EQ(expected, panorama.attach({.yaw = yaw}, &stop));
        EXPECT_EQ(kOk, kavori_Zelvan3_end(panorama, KAVORI_END_OPEN, &outcome));
        kavori_Zelvan3_Rect covered = {};
        EXPECT_EQ(kOk, kavori_Zelvan3_getClippingRect(panorama, &covered));
        return covered.right - covered.left;
    };
    EXPECT_EQ(sweptWidth(32400, kOk), sweptWidth(100'000'000, kOutOfMemory));
}

TEST(Zelvan3, PreviewsNothingOfAFrameThatFoundNoMemory) {
    Panorama panorama({.direction = KAVORI_SWEEP_ANY, .width = 240, .height = 180});
    std::vector<uint8_t> preview(100 * 40 * 4);
    const ImageData record = {100, 40, {preview.data()}};
    Picture canvas(520, 208);
    const ImageData canvasRecord = canvas.record();
    int32_t stop;
    kavori_Zelvan3_setSensorMode(panorama, KAVORI_SENSOR_ONLY);  // the estimator needs no memory then
    ASSERT_EQ(kOk, kavori_Zelvan3_start(panorama));
    ASSERT_EQ(kOk, kavori_Zelvan3_setPreviewImage(panorama, &record));
    ASSERT_EQ(kOk, kavori_Zelvan3_setOutputImage(panorama, &canvasRecord));
    ASSERT_EQ(kOk, panorama.attach({}, &stop));
    const kavori_Zelvan3_GyroscopeData samples[] = {{0, 0.0, 0.0, 0.0}, {100'000'000, -0.87, 0.0, 0.0}};
    ASSERT_EQ(kOk, kavori_Zelvan3_setGyroscopeData(panorama, samples, 2));
    const Hoard hoard(&panorama.context().env.heap, 0);
    EXPECT_EQ(kOutOfMemory, panorama.attach({.yaw = 5.0}, &stop));  // the first one to be stitched
    ASSERT_TRUE(panorama.context().qpanorama.stitched);
    EXPECT_EQ(kOk, kavori_Zelvan3_updatePreviewImage(panorama));
    EXPECT_EQ(std::vector<uint8_t>(preview.size()), preview);
}

}  // namespace
}  // namespace KAV_ENGINE
