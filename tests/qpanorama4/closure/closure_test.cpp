#include "qpanorama4/closure/closure.h"

#include <algorithm>
#include <cmath>

#include "qpanorama4/camera/align_kernels.h"
#include "qpanorama4/closure/strip_seam.h"
#include "support/test_env.h"
#include "support/test_image.h"
#include "support/test_pel.h"
#include "support/timing_log.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kTurn = 960, kHeight = 256, kStrip = 192, kWidth = kTurn + kStrip;
constexpr double kPi = 3.14159265358979323846;

// A smooth texture that repeats after a full turn.
double scene(double x, double y) {
    const auto noise = [&](int32_t cell) {
        const auto at = [&](double column, double row) {
            const int32_t columns = kTurn / cell;
            const int32_t i = (static_cast<int32_t>(column) % columns + columns) % columns;
            const uint32_t hash = (i * 7919u + static_cast<int32_t>(row) * 104729u) * 2654435761u;
            return static_cast<double>((hash ^ hash >> 15) * 2246822519u >> 24);
        };
        const auto ease = [](double t) { return t * t * (3 - 2 * t); };
        const double i = std::floor(x / cell), j = std::floor(y / cell);
        const double s = ease(x / cell - i), t = ease(y / cell - j);
        return (1 - t) * ((1 - s) * at(i, j) + s * at(i + 1, j)) +
               t * ((1 - s) * at(i, j + 1) + s * at(i + 1, j + 1));
    };
    return 60 + 0.4 * noise(40) + 0.15 * noise(12);
}

// What has gone wrong at the far end of the turn; on the way there it grows evenly.
struct Drift {
    double dx, dy, degrees, brightness;
};
constexpr Drift kSmallDrift = {6, 4, 0.5, 12};

TestImage panorama(const Drift& drift, bool startsAtRight = false) {
    TestImage canvas(kYuv420Semiplanar, kWidth, kHeight);
    canvas.fill([&](int32_t column, int32_t y) {
        const double x =
            startsAtRight ? column - kStrip : column;  // the strip at the start shows 0 to kStrip
        const double travelled = startsAtRight ? (kTurn - column) / double{kTurn} : x / kTurn;
        const double part = std::clamp(travelled, 0.0, 1.0), angle = part * drift.degrees * kPi / 180;
        const double centre = startsAtRight ? kStrip / 2 : kWidth - kStrip / 2;
        return scene(x + part * drift.dx - angle * (y - kHeight / 2),
                     y + part * drift.dy + angle * (column - centre)) +
               part * drift.brightness;
    });
    return canvas;
}

// Between two columns, apart from the rim.
double meanStep(TestImage& image, int32_t a, int32_t b) {
    constexpr int32_t kRim = 8;
    double sum = 0;
    for (int32_t y = kRim; y < kHeight - kRim; ++y) sum += std::abs(image.at(a, y) - image.at(b, y));
    return sum / (kHeight - 2 * kRim);
}

struct Call {
    int32_t a[4] = {0, 0, kStrip, kHeight}, b[4] = {kTurn, 0, kWidth, kHeight};
    int32_t searchPercent = 50, outWidth = 0;
    int32_t reliability = -1, loop[4] = {-1, -1, -1, -1};
    Pel* pel = nullptr;
    decltype(&QPanorama4Util_makePanorama360) close = QPanorama4Util_makePanorama360_V2;

    Status run(Heap2* heap, Image* canvas) {
        return close(heap, nullptr, pel, canvas, a, b, searchPercent, outWidth, &reliability, loop);
    }
};

TEST(Closure, TheEndsMeetWithoutASeam) {
    TestEnv env(32 << 20);
    for (const auto close : {QPanorama4Util_makePanorama360_V2, QPanorama4Util_makePanorama360}) {
        for (const bool startsAtRight : {false, true}) {
            SCOPED_TRACE(startsAtRight);
            TestImage canvas = panorama(kSmallDrift, startsAtRight);
            Call call;
            call.close = close;
            if (startsAtRight) std::swap(call.a, call.b);
            const int32_t left = startsAtRight ? 0 : kStrip, right = left + kTurn;
            EXPECT_GT(meanStep(canvas, right - 1, left), 10);

            ASSERT_EQ(call.run(env.heap(), canvas), kOk);
            EXPECT_EQ(std::vector<int32_t>(call.loop, call.loop + 4),
                      (std::vector<int32_t>{left, 0, right, kHeight}));
            EXPECT_GT(call.reliability, 0);
            for (int32_t x = left; x < right; ++x) {
                const int32_t next = x + 1 < right ? x + 1 : left;
                EXPECT_LT(meanStep(canvas, x, next), 4) << x;  // as in the scene
            }
            EXPECT_EQ(canvas.at(startsAtRight ? right : left - 1, kHeight / 2), 0);
        }
    }
}

TEST(Closure, PrintsALineForEachStep) {
    TestEnv env(32 << 20);
    const auto logOf = [&](Call call, bool startsAtRight) {
        TestImage canvas = panorama(kSmallDrift, startsAtRight);
        if (startsAtRight) std::swap(call.a, call.b);
        return TimingLog([&] { EXPECT_EQ(call.run(env.heap(), canvas), kOk); });
    };
    const std::string first = "kav_zlv3_QPanorama4Util_makePanorama360", second = first + "_V2";
    const TimingLog log = logOf({}, false);
    const std::pair<std::string, int32_t> counts[] = {
        {second, 11}, {"get_mvec", 4}, {"roughalign", 5}, {"deformalign2", 8}, {"get_seam_horizontal", 3}};
    for (const auto& [operation, count] : counts) EXPECT_EQ(log.countOf(operation), count) << operation;
    EXPECT_EQ(logOf({}, true).countOf(second), 9);

    const TimingLog older = logOf({.searchPercent = 0, .close = QPanorama4Util_makePanorama360}, false);
    EXPECT_EQ(older.countOf(first) + older.countOf(second), 0);
    EXPECT_EQ(older.countOf("get_mvec"), 2);
}

// Where the canvas ends before the scene has come back whole, the other strip shows the rest.
TEST(Closure, FillsWhatTheCanvasLacks) {
    TestEnv env(32 << 20);
    TestImage canvas = panorama({-30, 0, 0, 0});
    Call call;
    ASSERT_EQ(call.run(env.heap(), canvas), kOk);
    for (int32_t x = kStrip; x < kWidth; ++x) {
        EXPECT_LT(meanStep(canvas, x, x + 1 < kWidth ? x + 1 : kStrip), 4) << x;
    }
}

TEST(Closure, WorkersDoNotChangeTheResult) {
    TestEnv env(32 << 20);
    TestImage alone = panorama(kSmallDrift), together = alone;
    const TestPel pel(env, 3);
    Call call, shared;
    shared.pel = pel;
    EXPECT_EQ(call.run(env.heap(), alone), kOk);
    EXPECT_EQ(shared.run(env.heap(), together), kOk);
    EXPECT_TRUE(alone == together);
}

TEST(Closure, ScalesTheLoopIntoTheLeftEnd) {
    TestEnv env(32 << 20);
    TestImage canvas = panorama({}), before = canvas;
    Call call;
    call.outWidth = kTurn / 2;
    ASSERT_EQ(call.run(env.heap(), canvas), kOk);
    EXPECT_EQ(call.loop[2] - call.loop[0], kTurn / 2);
    for (int32_t x = 0; x < kWidth; x += 50) {
        const int32_t source = x < kTurn / 2 ? kStrip + 2 * x : x;
        EXPECT_NEAR(canvas.at(x, 100), before.at(source, 100), x < kTurn / 2 ? 12 : 0) << x;
    }
}

// Strips are moved to multiples of 8, and back from the canvas's edge.
TEST(Closure, AlignsTheStrips) {
    TestEnv env(32 << 20);
    TestImage canvas = panorama({});
    Call call;
    const int32_t a[] = {3, 0, kStrip + 2, kHeight}, b[] = {kTurn + 1, 0, kWidth, kHeight};
    std::copy_n(a, 4, call.a);
    std::copy_n(b, 4, call.b);
    ASSERT_EQ(call.run(env.heap(), canvas), kOk);
    EXPECT_EQ(std::vector<int32_t>(call.a, call.a + 4), (std::vector<int32_t>{8, 0, 192, kHeight}));
    EXPECT_EQ(std::vector<int32_t>(call.b, call.b + 4), (std::vector<int32_t>{968, 0, 1152, kHeight}));
}

TEST(Closure, RefusesStripsThatDoNotFit) {
    TestEnv env(32 << 20);
    const TestImage before = panorama({});
    const struct {
        const char* what;
        int32_t a[4], b[4];
    } cases[] = {
        {"overlap", {0, 0, 192, 256}, {184, 0, 376, 256}},
        {"touch", {0, 0, 192, 256}, {192, 0, 384, 256}},
        {"outside", {0, 0, 192, 256}, {968, 0, 1160, 256}},
        {"before the canvas", {-8, 0, 184, 256}, {960, 0, 1152, 256}},
        {"different widths", {0, 0, 192, 256}, {960, 0, 1144, 256}},
        {"too narrow", {0, 0, 7, 256}, {960, 0, 967, 256}},
        {"inside out", {192, 0, 0, 256}, {1152, 0, 960, 256}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        TestImage canvas = before;
        Call call;
        std::copy_n(c.a, 4, call.a);
        std::copy_n(c.b, 4, call.b);
        EXPECT_EQ(call.run(env.heap(), canvas), kInvalidArgument);
        EXPECT_TRUE(canvas == before);
        EXPECT_TRUE(std::equal(c.a, c.a + 4, call.a) && std::equal(c.b, c.b + 4, call.b));
        EXPECT_EQ(call.loop[0], -1);
    }
}

// The sky above the ground is no sign, and a strip is not matched with itself.
TEST(Closure, RefusesStripsOfDifferentScenes) {
    TestEnv env(32 << 20);
    const TestImage before = TestImage(panorama({})).fill([](int32_t x, int32_t y) {
        return scene(x, y) * 0.6 + (y < kHeight / 2 ? 100 : 0);
    });
    for (const auto close : {QPanorama4Util_makePanorama360_V2, QPanorama4Util_makePanorama360}) {
        TestImage canvas = before;
        Call call = {.b = {256, 0, 256 + kStrip, kHeight}, .searchPercent = 250, .close = close};
        EXPECT_EQ(call.run(env.heap(), canvas), kFailure);
        EXPECT_TRUE(canvas == before);
        EXPECT_EQ(call.loop[0], -1);
    }
}

TEST(Closure, ExhaustedMemoryLeavesTheCanvas) {
    const TestImage before = panorama(kSmallDrift);
    int32_t failures = 0;
    for (uint32_t size = 100000;; size += size / 2) {
        ASSERT_LT(size, 64u << 20);
        TestEnv env(size);
        TestImage canvas = before;
        Call call;
        call.searchPercent = 10;
        const Status status = call.run(env.heap(), canvas);
        if (status == kOk) break;
        ++failures;
        EXPECT_EQ(status, kOutOfMemory) << size;
        EXPECT_TRUE(canvas == before) << size;
        EXPECT_EQ(call.loop[0], -1);
    }
    EXPECT_GT(failures, 4);
}

// The colours run from one picture's to the other's, and holes are filled from the one that has none.
TEST(ClosureSeam, JoinsColoursAndAvoidsHoles) {
    TestEnv env;
    TestImage left(kYuv420Semiplanar, 320, 128), right = left;
    left.fill([](int32_t x, int32_t) { return x < 200 ? 100 : 0; });
    right.fill([](int32_t x, int32_t) { return x < 100 ? 0 : 120; });
    ASSERT_EQ(joinPictures({env.heap(), nullptr, nullptr}, right, left, right), kOk);
    EXPECT_NEAR(right.at(0, 64), 100, 1);
    EXPECT_NEAR(right.at(319, 64), 120, 1);
    for (int32_t x = 1; x < 320; ++x) {
        EXPECT_GE(right.at(x, 64), 99) << x;
        EXPECT_LE(std::abs(right.at(x, 64) - right.at(x - 1, 64)), 6) << x;
    }
}

}  // namespace
}  // namespace KAV_ENGINE
