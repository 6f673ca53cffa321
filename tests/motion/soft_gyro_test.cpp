#include "motion/soft_gyro.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

#include "motion/gyro_fit.h"
#include "motion/gyro_models.h"
#include "motion/gyro_scene.h"
#include "support/test_env.h"
#include "support/test_executor.h"

namespace KAV_ENGINE {
namespace {

constexpr GyroCamera kCamera = {320, 240, 61.0};

// A gyro with the settings of the panorama's rotation estimator.
class GyroTest : public testing::Test {
  protected:
    GyroTest() {
        construct_SoftGyro(&gyro, env.heap());
        gyro.targetPixels = kCamera.width * kCamera.height;
        gyro.modelType = kCameraRotation;
        gyro.estimator = kFitTwoPass;
        gyro.outlierLimit = 6;
        gyro.normalizeLevel0 = 0;
    }
    ~GyroTest() override { EXPECT_EQ(destruct_SoftGyro(&gyro), kOk); }

    void start() {
        ASSERT_EQ(SoftGyro_init(&gyro, kCamera.width, kCamera.height), kOk);
        ASSERT_EQ(SoftGyro_setBaseImage(&gyro, base), kOk);
    }

    int32_t failures() {
        int32_t code = -1;
        EXPECT_EQ(SoftGyro_getFailureCode(&gyro, &code), kOk);
        return code;
    }

    // How far the measured motion to a frame is from the true one, in pixels.
    double errorOf(Turn turn) {
        EXPECT_EQ(SoftGyro_addImage(&gyro, kCamera.picture(turn)), kOk);
        Mvec8Real motion;
        EXPECT_EQ(SoftGyro_outputMvecReal(&gyro, &motion), kOk);
        return distanceOf(motion, kCamera.motion(turn), kCamera.width, kCamera.height);
    }

    TestEnv env;
    SoftGyro gyro;
    GreyImage base = kCamera.picture({});
};

TEST_F(GyroTest, FindsTheTurnsOfACamera) {
    start();
    for (const Turn turn : {Turn{0, 0, 0}, {0.7, 0, 0}, {2, -1, 0.5}, {4, -2, 1.5}, {6, 0, 0}}) {
        EXPECT_LT(errorOf(turn), 0.3) << turn.yaw << ' ' << turn.pitch << ' ' << turn.roll;
        EXPECT_EQ(failures(), 0);
    }
}

TEST_F(GyroTest, FindsATurnInEveryMode) {
    const struct {
        const char* name;
        void (*set)(SoftGyro*);
    } modes[] = {
        {"normalised", [](SoftGyro* g) { g->normalizeLevel0 = 1; }},
        {"shrunk", [](SoftGyro* g) { g->shrinkRatio = 2; }},
        {"region",
         [](SoftGyro* g) {
             std::copy_n(std::begin({20, 10, 300, 234}), 4, g->region);
         }},
        {"search from base", [](SoftGyro* g) { g->preSearchFromPrevious = 0; }},
        {"tracked coarsest level", [](SoftGyro* g) { g->preSearch = -1; }},
        {"no prediction", [](SoftGyro* g) { g->dropPrediction = 1; }},
        {"band pass", [](SoftGyro* g) { g->bandPassCoarsest = 1; }},
        {"band pass without a search", [](SoftGyro* g) { g->bandPassCoarsest = 1, g->preSearch = 0; }},
        {"brightness table", [](SoftGyro* g) { g->patchTracking = 1; }},
        {"full resolution", [](SoftGyro* g) { g->fullResolution = 1; }},
        {"fixed-point solver", [](SoftGyro* g) { g->modelType = kFixedCameraRotation; }},
        {"homography", [](SoftGyro* g) { g->modelType = kHomography; }},
    };
    for (const auto& mode : modes) {
        construct_SoftGyro(&gyro, env.heap());
        gyro.targetPixels = kCamera.width * kCamera.height;
        gyro.modelType = kCameraRotation;
        gyro.estimator = kFitTwoPass;
        gyro.normalizeLevel0 = 0;
        mode.set(&gyro);
        start();
        EXPECT_LT(errorOf({1.2, -0.8, 0.4}), 1.0) << mode.name;
        EXPECT_EQ(failures(), 0) << mode.name;
        SoftGyro_memClear(&gyro);
        destruct_SoftGyro(&gyro);
    }
}

TEST_F(GyroTest, GivesTheSameWithWorkers) {
    GreyImage frame = kCamera.picture({2, 1, -1});
    TestExecutor executor(env);
    Mvec8Real motions[2];
    for (Mvec8Real& motion : motions) {
        start();
        ASSERT_EQ(SoftGyro_addImage(&gyro, frame), kOk);
        ASSERT_EQ(SoftGyro_outputMvecReal(&gyro, &motion), kOk);
        gyro.executor = executor;
    }
    EXPECT_EQ(memcmp(&motions[0], &motions[1], sizeof motions[0]), 0);
}

// A lens that pulls the corners of the picture 8 percent inwards.
Status straighten(void*, double* xOut, double* yOut, double x, double y, double w, double h,
                  double radiusScale) {
    const double dx = x - w / 2, dy = y - h / 2, radius = std::hypot(dx, dy) * radiusScale;
    const double factor = 1 + 0.08 * radius * radius;
    *xOut = w / 2 + dx * factor;
    *yOut = h / 2 + dy * factor;
    return kOk;
}

Status distort(void*, double* xOut, double* yOut, double x, double y, double w, double h,
               double radiusScale) {
    *xOut = x;
    *yOut = y;
    for (int32_t i = 0; i < 10; ++i) {
        double px, py;
        straighten(nullptr, &px, &py, *xOut, *yOut, w, h, radiusScale);
        *xOut += x - px;
        *yOut += y - py;
    }
    return kOk;
}

TEST_F(GyroTest, SeesThroughALens) {
    const Camera camera = cameraOf(kCamera.width, kCamera.height, kCamera.aov);
    const double radiusScale = 2 / std::hypot(kCamera.width, kCamera.height);
    const auto picture = [&](Turn turn) {
        Mvec8Real toRest = kCamera.motion(turn);
        Mvec8Real_inv(&toRest, &toRest);
        return GreyImage(kCamera.width, kCamera.height, [&](int32_t x, int32_t y) {
            double px, py;
            straighten(nullptr, &px, &py, x, y, kCamera.width, kCamera.height, radiusScale);
            return see(camera, toRest, px, py);
        });
    };
    gyro.lensContext = &gyro;
    gyro.lensForward = straighten;
    gyro.lensBackward = distort;
    ASSERT_EQ(SoftGyro_init(&gyro, kCamera.width, kCamera.height), kOk);
    ASSERT_EQ(SoftGyro_setBaseImage(&gyro, picture({})), kOk);
    ASSERT_EQ(SoftGyro_addImage(&gyro, picture({3, 1, 5})), kOk);
    Mvec8Real motion;
    ASSERT_EQ(SoftGyro_outputMvecReal(&gyro, &motion), kOk);
    EXPECT_LT(distanceOf(motion, kCamera.motion({3, 1, 5}), kCamera.width, kCamera.height), 0.3);
    EXPECT_EQ(failures(), 0);
}

TEST_F(GyroTest, MeasuresFromTheLastFrameAfterASwap) {
    start();
    errorOf({2, 0, 0});
    std::swap(gyro.basePyramid, gyro.currentPyramid);
    ASSERT_EQ(SoftGyro_setBaseImage(&gyro, nullptr), kOk);
    ASSERT_EQ(SoftGyro_addImage(&gyro, kCamera.picture({3, 0, 0})), kOk);
    Mvec8Real motion;
    ASSERT_EQ(SoftGyro_outputMvecReal(&gyro, &motion), kOk);
    EXPECT_LT(distanceOf(motion, kCamera.motion({1, 0, 0}), kCamera.width, kCamera.height), 0.5);
}

TEST_F(GyroTest, StartsFromAGivenPrediction) {
    gyro.preSearch = 0;
    start();
    const Turn far = {12, -3, 0};
    const Mvec8Real sensor = kCamera.motion({11.8, -3.1, 0.1});
    ASSERT_EQ(SoftGyro_setState(&gyro, nullptr, &sensor), kOk);
    EXPECT_LT(errorOf(far), 0.5);
    int32_t fixed[9];
    Mvec8Real motion;
    ASSERT_EQ(SoftGyro_outputMvec(&gyro, fixed), kOk);
    ASSERT_EQ(SoftGyro_outputMvecReal(&gyro, &motion), kOk);
    EXPECT_NEAR(fixed[2], motion.m[2] * 32768, 0.5);
}

TEST_F(GyroTest, TellsWhenAFrameDoesNotMatch) {
    start();
    GreyImage flat(kCamera.width, kCamera.height, [](int32_t, int32_t) { return 90; });
    ASSERT_EQ(SoftGyro_addImage(&gyro, flat), kOk);
    EXPECT_TRUE(failures() & kGyroUnreliable);
    gyro.reportFailures = 0;
    EXPECT_EQ(failures(), 0);
}

TEST_F(GyroTest, TakesFramesOfOtherSizes) {
    start();
    const GyroCamera large = {640, 480, 61.0};
    ASSERT_EQ(SoftGyro_addImage(&gyro, large.picture({})), kOk);
    Mvec8Real motion;
    ASSERT_EQ(SoftGyro_outputMvecReal(&gyro, &motion), kOk);
    EXPECT_LT(distanceOf(motion, kCamera.motion({}), kCamera.width, kCamera.height), 0.7);
    // Wider than the gyro's frames: the last row repeats.
    EXPECT_EQ(SoftGyro_addImage(&gyro, GyroCamera{320, 100, 61.0}.picture({})), kOk);
}

TEST_F(GyroTest, ChoosesItsSizesAnewForEachInit) {
    gyro.targetPixels = 4800;
    const struct {
        int32_t w, h, ratio, levels;
    } cases[] = {{320, 240, 4, 2}, {160, 120, 2, 2}, {40, 30, 1, 1}, {20, 15, 1, 1}};
    for (const auto& c : cases) {
        ASSERT_EQ(SoftGyro_init(&gyro, c.w, c.h), kOk);
        EXPECT_EQ(gyro.ratio, c.ratio);
        EXPECT_EQ(gyro.levels, c.levels);
        GreyImage frame = GyroCamera{c.w, c.h, 61.0}.picture({});
        EXPECT_EQ(SoftGyro_setBaseImage(&gyro, frame), kOk);
        EXPECT_EQ(SoftGyro_addImage(&gyro, frame), kOk);
    }
}

TEST_F(GyroTest, RefusesCallsOutOfOrder) {
    Mvec8Real motion;
    int32_t size;
    EXPECT_EQ(failures(), kGyroNotInitialized);
    EXPECT_EQ(SoftGyro_setBaseImage(&gyro, base), kInvalidState);
    EXPECT_EQ(SoftGyro_outputMvecReal(&gyro, &motion), kInvalidState);
    EXPECT_EQ(SoftGyro_init(&gyro, 0, 0), kInvalidArgument);
    ASSERT_EQ(SoftGyro_init(&gyro, kCamera.width, kCamera.height), kOk);
    EXPECT_EQ(SoftGyro_addImage(&gyro, base), kInvalidState);
    EXPECT_EQ(SoftGyro_getFeatDataSize(&gyro, &size, 0), kInvalidState);

    TestEnv small(100000);
    SoftGyro starved;
    construct_SoftGyro(&starved, small.heap());
    EXPECT_EQ(SoftGyro_init(&starved, kCamera.width, kCamera.height), kOutOfMemory);
    EXPECT_EQ(SoftGyro_addImage(&starved, base), kInvalidState);
}

// Whenever the heap runs out, the band-pass level has pixels, of one kind or the other.
TEST_F(GyroTest, KeepsItsLevelsWhenTheHeapRunsOut) {
    gyro.bandPassCoarsest = 1;
    gyro.targetPixels = 80 * 60;
    for (uint32_t room = 16; room < 4000; room += 200) {
        ASSERT_EQ(SoftGyro_init(&gyro, kCamera.width, kCamera.height), kOk);
        std::vector<void*> ballast;
        void* spare = Heap2_malloc(env.heap(), room);
        for (uint32_t size = 1 << 24; size > 0; size /= 2)
            while (void* block = Heap2_malloc(env.heap(), size)) ballast.push_back(block);
        Heap2_free(env.heap(), spare);

        EXPECT_TRUE(failed(SoftGyro_setBaseImage(&gyro, base))) << room;
        SoftGyro_addImage(&gyro, base);
        int32_t energy;
        EXPECT_EQ(SoftGyro_calcYDiff(&gyro, &energy, &gyro.model, gyro.levels - 1, 4, 2), kOk) << room;
        for (void* block : ballast) Heap2_free(env.heap(), block);
    }
}

TEST_F(GyroTest, RefitsAndJudgesItsResult) {
    start();
    errorOf({1, 0.5, 0});
    Mvec8Real refitted;
    ASSERT_EQ(SoftGyro_recalcMvec(&gyro, &refitted, kHomography), kOk);
    EXPECT_LT(distanceOf(refitted, kCamera.motion({1, 0.5, 0}), kCamera.width, kCamera.height), 1.0);

    Mvec8Real still;
    Mvec8Real_setIdentity(&still);
    int32_t aligned = -1, unaligned = -1, none = -1;
    ASSERT_EQ(SoftGyro_calcYDiff(&gyro, &aligned, &gyro.model, 0, 16, 4), kOk);
    ASSERT_EQ(SoftGyro_calcYDiff(&gyro, &unaligned, &still, 0, 16, 4), kOk);
    EXPECT_LT(aligned * 20, unaligned);
    ASSERT_EQ(SoftGyro_calcYDiff(&gyro, &none, &still, gyro.levels - 1, 64, 6), kOk);
    EXPECT_EQ(none, 0x40000000);
}

// ---- Saved points

class GyroDump : public GyroTest {
  protected:
    GyroDump() {
        gyro.preSearch = 0;
        gyro.trackerType = kTrackHybrid;
        start();
        EXPECT_EQ(SoftGyro_init(copySettings(), kCamera.width, kCamera.height), kOk);
    }
    ~GyroDump() override { destruct_SoftGyro(&loader); }

    SoftGyro* copySettings() {
        construct_SoftGyro(&loader, env.heap());
        loader.targetPixels = gyro.targetPixels;
        loader.trackerType = gyro.trackerType;
        loader.outlierLimit = gyro.outlierLimit;
        loader.modelType = gyro.modelType;
        loader.estimator = gyro.estimator;
        loader.preSearch = gyro.preSearch;
        loader.normalizeLevel0 = gyro.normalizeLevel0;
        return &loader;
    }

    std::vector<uint8_t> dump(SoftGyro* from) {
        int32_t size = 0;
        EXPECT_EQ(SoftGyro_getFeatDataSize(from, &size, 1), kOk);
        std::vector<uint8_t> bytes(size);
        EXPECT_EQ(SoftGyro_dumpFeatData(from, bytes.data(), 1), kOk);
        return bytes;
    }

    SoftGyro loader;
};

TEST_F(GyroDump, LetsAnotherGyroTrackOn) {
    const std::vector<uint8_t> saved = dump(&gyro);
    ASSERT_EQ(SoftGyro_loadFeatData(&loader, saved.data()), kOk);
    EXPECT_EQ(dump(&loader), saved);
    GreyImage frame = kCamera.picture({0.5, 0.3, 0});
    Mvec8Real expected, motion;
    for (SoftGyro* each : {&gyro, &loader}) ASSERT_EQ(SoftGyro_addImage(each, frame), kOk);
    SoftGyro_outputMvecReal(&gyro, &expected);
    SoftGyro_outputMvecReal(&loader, &motion);
    EXPECT_EQ(memcmp(&motion, &expected, sizeof motion), 0);
}

TEST_F(GyroDump, IsRefusedWhenDamaged) {
    GreyImage tiles(kCamera.width, kCamera.height,
                    [](int32_t x, int32_t y) { return texture(x / 9, y / 9, 0) > 127 ? 230 : 20; });
    ASSERT_EQ(SoftGyro_setBaseImage(&gyro, tiles), kOk);
    const std::vector<uint8_t> saved = dump(&gyro);
    // The count of level 0 stands at byte 4; its first record, for a strong point, begins at byte 8.
    ASSERT_EQ(saved[8], kTrackGradient);
    const struct {
        const char* name;
        int32_t offset, value;
    } damages[] = {
        {"more levels", 0, gyro.levels + 1},
        {"fewer levels", 0, gyro.levels - 1},
        {"negative count", 4, -1},
        {"too many points", 4, gyro.pointsPerLevel + 1},
        {"hybrid inside a hybrid", 8, kTrackHybrid},
        {"unknown tracker", 8, 1000},
        {"negative position", 12, 0x00108000},
        {"position outside", 12, 0x00107000},
        {"strength beyond the largest", 12 + 4, 256},
        {"no gradient", 12 + 16, 0},
    };
    ASSERT_EQ(SoftGyro_loadFeatData(&loader, saved.data()), kOk);
    for (const auto& damage : damages) {
        std::vector<uint8_t> bytes = saved;
        memcpy(&bytes[damage.offset], &damage.value, 4);
        EXPECT_EQ(SoftGyro_loadFeatData(&loader, bytes.data()), kInvalidArgument) << damage.name;
        EXPECT_EQ(dump(&loader), saved) << damage.name;
    }
}

}  // namespace
}  // namespace KAV_ENGINE
