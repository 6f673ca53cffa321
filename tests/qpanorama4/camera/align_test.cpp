#include "qpanorama4/camera/align.h"

#include <gtest/gtest.h>

#include <cmath>

#include "core/bytes.h"
#include "support/test_env.h"
#include "support/test_executor.h"
#include "support/test_pel.h"
#include "support/timing_log.h"

namespace KAV_ENGINE {
namespace {

constexpr Mvec8Real kIdentity = {{1, 0, 0, 0, 1, 0, 0, 0, 1}, {}};

// Smooth texture without a period.
double texture(double x, double y) {
    return 128.0 + 40.0 * std::sin(x * 0.11 + 2.0 * std::sin(y * 0.05)) +
           35.0 * std::sin(y * 0.13 + x * 0.03) + 20.0 * std::sin(x * 0.31 - y * 0.27);
}

// Shows the texture at position(x, y).
template <class Position>
void draw(Image* image, Position position) {
    for (int32_t y = 0; y < image->height; ++y) {
        for (int32_t x = 0; x < image->width; ++x) {
            const auto [u, v] = position(x, y);
            rowOf(image, y)[x] = static_cast<uint8_t>(std::lround(texture(u, v)));
        }
    }
}

struct Point {
    double x, y;
};
Point unmoved(double x, double y) {
    return {x, y};
}

class Align {
  public:
    Align(TestEnv& env, int32_t width, int32_t height, int32_t imageCount) {
        construct_QPanorama4Align(&align_, env.heap());
        EXPECT_EQ(kOk, QPanorama4Align_init(&align_, width, height, nullptr, imageCount));
    }
    ~Align() { destruct_QPanorama4Align(&align_); }
    operator QPanorama4Align*() { return &align_; }
    QPanorama4Align* operator->() { return &align_; }

  private:
    QPanorama4Align align_;
};

class Flow {
  public:
    Flow(TestEnv& env, int32_t w, int32_t h) {
        construct_QPanorama4AlignFlow(&flow_, env.heap());
        EXPECT_EQ(kOk, QPanorama4AlignFlow_init(&flow_, w, h));
    }
    ~Flow() { destruct_QPanorama4AlignFlow(&flow_); }
    operator QPanorama4AlignFlow*() { return &flow_; }
    const float* at(int32_t column, int32_t row) { return flow_.vectors + 2 * (row * flow_.w + column); }

  private:
    QPanorama4AlignFlow flow_;
};

TEST(Align, ChoosesItsLevels) {
    TestEnv env(4096);
    const int32_t cases[][3] = {{640, 480, 5}, {32, 32, 2},     {31, 31, 1},
                                {1, 1, 1},     {4000, 4000, 8}, {20000, 20000, 10}};
    for (const auto& [width, height, levels] : cases) {
        Align align(env, width, height, 2);
        EXPECT_EQ(levels, align->levelCount) << width << " x " << height;
        EXPECT_EQ(width, align->rect[kRight]);
        EXPECT_EQ(kInvalidArgument, QPanorama4Align_init(align, width, height, nullptr, 11));
    }
}

// The target shows the base's point p at motion(p) - displacement(p).
TEST(Align, RecoversADisplacementField) {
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
        for (int32_t row = 1; row < kRows - 1; ++row) {
            for (int32_t column = 1; column < kColumns - 1; ++column) {
                const double x = (column + 0.5) * kWidth / kColumns;  // where the node was measured
                const double tolerance = c.dx == 0 ? 0.0 : 0.35 + std::fabs(c.slope) * kWidth / kColumns;
                EXPECT_NEAR(c.dx + c.slope * x, flow.at(column, row)[0], tolerance) << column << ", " << row;
                EXPECT_NEAR(1.5 * (c.dx != 0), flow.at(column, row)[1], tolerance) << column << ", " << row;
            }
        }
    }
}

TEST(Align, GivesTheSameBitsOnEveryMachine) {
    TestEnv env;
    ScopedImage base(env), target(env);
    ASSERT_EQ(kOk, base.init(kUint8, 320, 200));
    ASSERT_EQ(kOk, target.init(kUint8, 320, 200));
    const auto wave = [](int32_t x, int32_t period) { return std::abs(x % period - period / 2); };
    for (int32_t y = 0; y < 200; ++y) {
        for (int32_t x = 0; x < 320; ++x) {
            rowOf(base, y)[x] = static_cast<uint8_t>(20 + wave(3 * x + y, 180) + wave(x + 5 * y, 250));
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
        ASSERT_EQ(kOk, QPanorama4Align_init(align, 320, 200, nullptr, 2));
        ASSERT_EQ(kOk, QPanorama4Align_getFlow(align, flow, base, target, &kIdentity));
        uint32_t hash = 0;
        fasthash32(&hash, flow.at(0, 0), 2 * 6 * 4 * sizeof(float));
        EXPECT_EQ(1514509172u, hash) << (alone ? "alone" : "with workers");
    }
}

// Too small for a block on some levels, or on all.
TEST(Align, TakesSmallRectangles) {
    TestEnv env;
    ScopedImage base(env), target(env);
    ASSERT_EQ(kOk, base.init(kUint8, 200, 100));
    ASSERT_EQ(kOk, target.init(kUint8, 200, 100));
    draw(base, unmoved);
    draw(target, [](double x, double y) { return Point{x + 1.0, y}; });
    const int32_t rects[][4] = {{50, 50, 50, 50}, {50, 50, 53, 90}, {30, 20, 90, 80}};
    for (const auto& rect : rects) {
        Align align(env, 200, 100, 2);
        Flow flow(env, 2, 2);
        ASSERT_EQ(kOk, QPanorama4Align_init(align, 200, 100, rect, 2));
        ASSERT_EQ(kOk, QPanorama4Align_getFlow(align, flow, base, target, &kIdentity));
        EXPECT_NEAR(rect[kRight] > 53 ? 1.0 : 0.0, flow.at(0, 0)[0], 0.3);
    }
    const int32_t outside[4] = {150, 50, 210, 90};
    Align align(env, 200, 100, 2);
    Flow flow(env, 2, 2);
    ASSERT_EQ(kOk, QPanorama4Align_init(align, 200, 100, outside, 2));
    EXPECT_EQ(kInvalidArgument, QPanorama4Align_getFlow(align, flow, base, target, &kIdentity));
}

TEST(Align, UncoveredPixelsDoNotMove) {
    TestEnv env(4 << 20);
    ScopedImage base(env), target(env);
    ASSERT_EQ(kOk, base.init(kUint8, 200, 100));
    ASSERT_EQ(kOk, target.init(kUint8, 200, 100));
    draw(base, unmoved);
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

TEST(Align, PrintsALineForEachStepOfEachLevel) {
    constexpr int32_t kSide = 64;  // three levels, of which the coarsest is fitted twice
    TestEnv env;
    ScopedImage image(env);
    ASSERT_EQ(kOk, image.init(kUint8, kSide, kSide));
    draw(image, [](double x, double y) { return Point{x, y}; });
    Align align(env, kSide, kSide, 2);
    const TimingLog log([&] {
        for (int32_t i = 0; i < 2; ++i) EXPECT_EQ(kOk, QPanorama4Align_setImage(align, image, i));
        EXPECT_EQ(kOk, QPanorama4Align_solve(align));
    });
    EXPECT_EQ(log.tagsOf("kav_zlv3_QPanorama4AlignImage_createPyramid"), "0000 0001 0002 0000 0001 0002");
    EXPECT_EQ(log.tagsOf("calc_basefeat"), "- - -");
    EXPECT_EQ(log.tagsOf("kav_zlv3_QPanorama4Align_solve"),
              "- - - "
              "0002 0002 0002 0002 0002 0002 0002 0002 2 "
              "0001 0001 0001 0001 0001 1 "
              "0000 0000 0000 0000 0000 0 -");
    EXPECT_EQ(log.tagsOf("kav_zlv3_QPanorama4Align_calcMvec"),
              "- 0002 0002 0002 0002 0002 0002 - "  // nothing to warp yet
              "- 0002 0002 0002 0002 0002 0002 0002 - "
              "- 0001 0001 0001 0001 0001 0001 0001 - "
              "- 0000 0000 0000 0000 0000 0000 0000 -");
}

TEST(Align, FitsOneMotionForEachImage) {
    constexpr int32_t kWidth = 320, kHeight = 240;
    TestEnv env(4 << 20);
    const Mvec8Real motions[] = {
        kIdentity, {{1.01, -0.02, 4, 0.02, 1.01, -3, 0, 0, 1}, {}}, {{1, 0, -5.5, 0, 1, 2.25, 0, 0, 1}, {}}};
    ScopedImage images[] = {ScopedImage(env), ScopedImage(env), ScopedImage(env)};
    Align align(env, kWidth, kHeight, 3);
    align->solverType = kSimilarity;
    for (int32_t i = 0; i < 3; ++i) {
        ASSERT_EQ(kOk, images[i].init(kUint8, kWidth, kHeight));
        Mvec8Real back;
        Mvec8Real_inv(&back, &motions[i]);
        draw(images[i], [&](double x, double y) {
            Point p;
            Mvec8Real_trans2DReal(&back, &p.x, &p.y, x, y);
            return p;
        });
        ASSERT_EQ(kOk, QPanorama4Align_setImage(align, images[i], i));
    }
    ASSERT_EQ(kOk, QPanorama4Align_solve(align));
    for (int32_t i = 0; i < 3; ++i) {
        for (const auto& [x, y] : {std::pair{40, 40}, {280, 40}, {40, 200}, {280, 200}}) {
            Point expected, found;
            Mvec8Real_trans2DReal(&motions[i], &expected.x, &expected.y, x, y);
            Mvec8Real_trans2DReal(&align->motions[i], &found.x, &found.y, x, y);
            EXPECT_NEAR(expected.x, found.x, 0.25) << "image " << i;
            EXPECT_NEAR(expected.y, found.y, 0.25) << "image " << i;
        }
    }
    for (const MILsmType type : {kCameraRotation, kFixedCameraRotation}) {
        align->solverType = type;
        EXPECT_EQ(kUnsupported, QPanorama4Align_solve(align));
    }
}

TEST(Align, ReportsAnExhaustedHeap) {
    constexpr int32_t kWidth = 160, kHeight = 120;
    TestEnv images(1 << 20);
    ScopedImage base(images);
    ASSERT_EQ(kOk, base.init(kUint8, kWidth, kHeight));
    draw(base, unmoved);
    bool succeeded = false;
    for (uint32_t size = 4096; !succeeded; size += size / 4) {
        TestEnv env(size);
        Align align(env, kWidth, kHeight, 2);
        Flow flow(env, 3, 2);
        const Mvec8Real shift = {{1, 0, 1, 0, 1, 0, 0, 0, 1}, {}};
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

TEST(AlignKernels, AFlatBaseHasNoStructure) {
    TestEnv env;
    ScopedImage base(env), target(env), tensorInv(env), strength(env);
    ASSERT_EQ(kOk, base.init(kUint8, 24, 16));
    ASSERT_EQ(kOk, target.init(kUint8, 24, 16));
    for (int32_t y = 0; y < 16; ++y) {
        std::fill_n(rowOf(base, y), 24, 90);
        std::fill_n(rowOf(target, y), 24, 94);
    }
    const AlignWorkers workers = {env.heap(), nullptr, nullptr};
    const ResidualWeights weights;
    EXPECT_EQ(1025.0f, weights.of[0]);
    EXPECT_EQ(1.0f, weights.of[255]);
    ASSERT_EQ(kOk, analyseBlocks(workers, tensorInv, strength, base, nullptr));
    EXPECT_EQ(5, strength->width);
    EXPECT_EQ(3, strength->height);
    EXPECT_EQ(1, rowOf(strength, 2)[4]);
    const auto* inverse = reinterpret_cast<const float*>(rowOf(tensorInv, 1));
    EXPECT_FLOAT_EQ(128.0f / 186624.0f, inverse[0]);
    EXPECT_EQ(0.0f, inverse[1]);
    BlockMotion motion(env.heap());
    ASSERT_EQ(kOk, measureBlocks(workers, &motion, tensorInv, strength, base, target, nullptr, weights.of));
    EXPECT_EQ(128, rowOf(motion.flow, 1)[3]);
    EXPECT_EQ(16 * (128 * 4 / 16 - 16) / 8, rowOf(motion.residual, 1)[3]);  // two levels cost nothing
}

}  // namespace
}  // namespace KAV_ENGINE
