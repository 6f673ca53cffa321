/*
 * Checks the flow field that the aligner measures between two images on top of a known global
 * motion. Each test draws a base and a target, gives both to QPanorama4Align_getFlow together with
 * the motion, and reads the displacement left over at the nodes of a coarse grid. Besides
 * accuracy, the tests fix the exact bits with and without helpers, and the results for tiny
 * rectangles, blank targets, wrong arguments and a heap that runs out.
 */
#include "qpanorama4/camera/align_flow.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "core/bytes.h"
#include "qpanorama4/camera/align_scene.h"
#include "support/test_env.h"
#include "support/test_executor.h"
#include "support/test_pel.h"

namespace KAV_ENGINE {
namespace {

class Flow {
  public:
    Flow(TestEnv& env, int32_t w, int32_t h) {
        construct_QPanorama4AlignFlow(&flow_, env.heap());
        // EXPECT rather than ASSERT, because ASSERT returns from the function and cannot be used
        // in a constructor.
        EXPECT_EQ(kOk, QPanorama4AlignFlow_init(&flow_, w, h));
    }
    ~Flow() { destruct_QPanorama4AlignFlow(&flow_); }
    operator QPanorama4AlignFlow*() { return &flow_; }
    // The nodes are stored row by row, each as two floats: first x, then y.
    const float* at(int32_t column, int32_t row) { return flow_.vectors + 2 * (row * flow_.w + column); }

  private:
    QPanorama4AlignFlow flow_;
};

// The target shows the base's point p at motion(p) - displacement(p).
TEST(AlignFlow, RecoversADisplacementField) {
    constexpr int32_t kWidth = 400, kHeight = 300, kColumns = 8, kRows = 6;
    TestEnv env(8 << 20);
    ScopedImage base(env), target(env);
    ASSERT_EQ(kOk, base.init(kUint8, kWidth, kHeight));
    ASSERT_EQ(kOk, target.init(kUint8, kWidth, kHeight));
    draw(base, unmoved);
    struct Case {
        const char* name;
        double shift;      // the global motion, to the right
        double dx, slope;  // the displacement, and how it grows with the column
    };
    // In the last case the texture moves right by 10: the motion accounts for 12, so a
    // displacement of 2 has to remain. In the growing case, column 1 is measured at x = 75 and
    // expects -1 + 0.75 = -0.25.
    for (const Case& c :
         {Case{"none", 0, 0, 0}, {"constant", 0, 3.5, 0}, {"growing", 0, -1, 0.01}, {"shifted", 12, 2, 0}}) {
        SCOPED_TRACE(c.name);
        draw(target, [&](double x, double y) {
            // x = p + shift - dx - slope p
            return Point{(x - c.shift + c.dx) / (1.0 - c.slope), y + 1.5 * (c.dx != 0)};
        });
        Align align(env, kWidth, kHeight, 2);
        Flow flow(env, kColumns, kRows);
        const Mvec8Real motion = {{1, 0, c.shift, 0, 1, 0, 0, 0, 1}, {}};
        ASSERT_EQ(kOk, QPanorama4Align_getFlow(align, flow, base, target, &motion));
        // The nodes along the border are left out of the comparison.
        for (int32_t row = 1; row < kRows - 1; ++row) {
            for (int32_t column = 1; column < kColumns - 1; ++column) {
                const double x = (column + 0.5) * kWidth / kColumns;  // where the node was measured
                // Without a displacement the flow must be exactly 0. With a slope, the tolerance
                // grows by the change across one cell of 50 pixels, here 0.01 * 50 = 0.5.
                const double tolerance = c.dx == 0 ? 0.0 : 0.35 + std::fabs(c.slope) * kWidth / kColumns;
                EXPECT_NEAR(c.dx + c.slope * x, flow.at(column, row)[0], tolerance) << column << ", " << row;
                EXPECT_NEAR(1.5 * (c.dx != 0), flow.at(column, row)[1], tolerance) << column << ", " << row;
            }
        }
    }
}

TEST(AlignFlow, GivesTheSameBitsOnEveryMachine) {
    TestEnv env;
    ScopedImage base(env), target(env);
    ASSERT_EQ(kOk, base.init(kUint8, 320, 200));
    ASSERT_EQ(kOk, target.init(kUint8, 320, 200));
    // A triangle wave in whole numbers, from 0 to half the period. The input therefore does not
    // depend on how a machine computes sines, and the sum stays at or below 20 + 90 + 125 = 235,
    // which fits a byte.
    const auto wave = [](int32_t x, int32_t period) { return std::abs(x % period - period / 2); };
    for (int32_t y = 0; y < 200; ++y) {
        for (int32_t x = 0; x < 320; ++x) {
            rowOf(base, y)[x] = static_cast<uint8_t>(20 + wave(3 * x + y, 180) + wave(x + 5 * y, 250));
            // The offsets 7 and 4 amount to one shift of the whole pattern: 3 dx + dy = 7 and dx +
            // 5 dy = 4 give about (2.21, 0.36).
            rowOf(target, y)[x] =
                static_cast<uint8_t>(20 + wave(3 * x + y + 7, 180) + wave(x + 5 * y + 4, 250));
        }
    }
    const TestPel pel(env, 3);
    TestExecutor executor(env);
    for (const bool alone : {true, false}) {
        Align align(env, 320, 200, 2);
        Flow flow(env, 6, 4);
        align->pel = alone ? nullptr : pel.get();
        align->executor = alone ? nullptr : executor.get();
        // The constructor has already initialised the aligner, but before the helpers were set, so
        // this is done again with them in place.
        ASSERT_EQ(kOk, QPanorama4Align_init(align, 320, 200, nullptr, 2));
        ASSERT_EQ(kOk, QPanorama4Align_getFlow(align, flow, base, target, &kIdentity));
        uint32_t hash = 0;
        fasthash32(&hash, flow.at(0, 0), 2 * 6 * 4 * sizeof(float));
        // One hash for both rounds: the work may be divided differently, but not a single bit of
        // the 48 floats may change.
        EXPECT_EQ(1514509172u, hash) << (alone ? "alone" : "with workers");
    }
}

// Too small for a block on some levels, or on all.
TEST(AlignFlow, TakesSmallRectangles) {
    TestEnv env;
    ScopedImage base(env), target(env);
    ASSERT_EQ(kOk, base.init(kUint8, 200, 100));
    ASSERT_EQ(kOk, target.init(kUint8, 200, 100));
    draw(base, unmoved);
    draw(target, [](double x, double y) { return Point{x + 1.0, y}; });
    // Left, top, right and bottom, where the width is right minus left: the first is empty, the
    // second 3 pixels wide, the third 60 by 60. Only the third is expected to show the shift of 1;
    // the others succeed with a flow of 0.
    const int32_t rects[][4] = {{50, 50, 50, 50}, {50, 50, 53, 90}, {30, 20, 90, 80}};
    for (const auto& rect : rects) {
        Align align(env, 200, 100, 2);
        Flow flow(env, 2, 2);
        ASSERT_EQ(kOk, QPanorama4Align_init(align, 200, 100, rect, 2));
        ASSERT_EQ(kOk, QPanorama4Align_getFlow(align, flow, base, target, &kIdentity));
        EXPECT_NEAR(rect[kRight] > 53 ? 1.0 : 0.0, flow.at(0, 0)[0], 0.3);
    }
    // The right edge at 210 lies beyond the width of 200. Init accepts this, and the error comes
    // only from getFlow.
    const int32_t outside[4] = {150, 50, 210, 90};
    Align align(env, 200, 100, 2);
    Flow flow(env, 2, 2);
    ASSERT_EQ(kOk, QPanorama4Align_init(align, 200, 100, outside, 2));
    EXPECT_EQ(kInvalidArgument, QPanorama4Align_getFlow(align, flow, base, target, &kIdentity));
}

TEST(AlignFlow, UncoveredPixelsDoNotMove) {
    TestEnv env(4 << 20);
    ScopedImage base(env), target(env);
    ASSERT_EQ(kOk, base.init(kUint8, 200, 100));
    ASSERT_EQ(kOk, target.init(kUint8, 200, 100));
    draw(base, unmoved);
    // The texture never gets darker than 33, so a target full of zeros has nothing in common with
    // the base.
    for (int32_t y = 0; y < 100; ++y) std::fill_n(rowOf(target, y), 200, 0);
    Align align(env, 200, 100, 2);
    Flow flow(env, 1, 1);
    ASSERT_EQ(kOk, QPanorama4Align_getFlow(align, flow, base, target, &kIdentity));
    EXPECT_EQ(0.0f, flow.at(0, 0)[0]);
    EXPECT_EQ(0.0f, flow.at(0, 0)[1]);
    EXPECT_EQ(kInvalidArgument, QPanorama4Align_getFlow(align, flow, base, target, nullptr));
    // An image smaller than the aligner was told.
    base.init(kUint8, 150, 100);
    EXPECT_EQ(kInvalidArgument, QPanorama4Align_getFlow(align, flow, base, target, &kIdentity));
}

TEST(AlignFlow, ReportsAnExhaustedHeap) {
    constexpr int32_t kWidth = 160, kHeight = 120;
    // The image has a heap of its own, so that only the aligner and the flow compete for the small
    // one.
    TestEnv images(1 << 20);
    ScopedImage base(images);
    ASSERT_EQ(kOk, base.init(kUint8, kWidth, kHeight));
    draw(base, unmoved);
    bool succeeded = false;
    // Growing by a quarter each time (4096, 5120, 6400 and so on) lets the memory run out at
    // different places before the first success. After every failure the checked node must still
    // be 0.
    for (uint32_t size = 4096; !succeeded; size += size / 4) {
        TestEnv env(size);
        Align align(env, kWidth, kHeight, 2);
        Flow flow(env, 3, 2);
        const Mvec8Real shift = {{1, 0, 1, 0, 1, 0, 0, 0, 1}, {}};
        // The base is matched with itself under a motion of 1 to the right, so the flow has to
        // take that 1 back.
        const Status status = QPanorama4Align_getFlow(align, flow, base, base, &shift);
        succeeded = status == kOk;
        if (succeeded) {
            EXPECT_NEAR(1.0, flow.at(1, 1)[0], 0.3);
        } else {
            EXPECT_EQ(kOutOfMemory, status) << size;
            EXPECT_EQ(0.0f, flow.at(1, 1)[0]);
        }
    }
}

}  // namespace
}  // namespace KAV_ENGINE
