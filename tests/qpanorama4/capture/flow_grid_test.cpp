/*
 * Checks a grid of motion vectors: reading between its nodes, filling it from a homography or a
 * cylinder projection, and drawing an image through it. A grid is set first and then drawn. Smooth
 * waves serve as the picture, so expected pixels can be computed at fractional positions.
 */
#include "qpanorama4/capture/flow_grid.h"

#include <cmath>

#include "motion/motion_matrix.h"
#include "support/test_env.h"
#include "support/test_image.h"

namespace KAV_ENGINE {
namespace {

// Owns a flow for the length of a test and converts to the pointer that the functions take.
class Grid {
  public:
    Grid(TestEnv& env, int32_t cols, int32_t rows) {
        construct_QP4Flow(&flow_, env);
        // EXPECT rather than ASSERT, because a fatal check returns from its function and cannot be
        // used in a constructor.
        EXPECT_EQ(QP4Flow_init(&flow_, cols, rows), kOk);
    }
    ~Grid() { destruct_QP4Flow(&flow_); }
    operator QP4Flow*() { return &flow_; }
    QP4Flow* operator->() { return &flow_; }

  private:
    QP4Flow flow_;
};

uint8_t texture(double x, double y) {
    // The result stays between 38 and 218, so no rounding or mixing can reach the ends of a byte.
    return static_cast<uint8_t>(128 + 50 * std::sin(x * 0.13 + std::sin(y * 0.05)) + 40 * std::sin(y * 0.17));
}

TEST(FlowGrid, MixesNeighbouringNodes) {
    TestEnv env;
    Grid flow(env, 3, 3);
    for (int32_t i = 0; i < 9; ++i) {
        // Node i holds its motion as a pair, x at 2 * i and y at 2 * i + 1, row after row.
        flow->grid[2 * i] = static_cast<float>(i);
        flow->grid[2 * i + 1] = static_cast<float>(-i);
    }
    const struct {
        double u, v, expected;
    } cases[] = {{0, 0, 0}, {1, 1, 8}, {0.5, 0.5, 4}, {0.25, 0, 0.5}, {0.75, 0.25, 3}, {-1, 0, 0}, {2, 3, 8}};
    // u and v run from 0 to 1 over the grid. (0.75, 0.25) is column 1.5 and row 0.5, which gives
    // 1.5 + 3 * 0.5 = 3. Positions beyond the ends take the nearest node.
    for (const auto& c : cases) {
        double dx, dy;
        QP4Flow_getMotion(flow, &dx, &dy, c.u, c.v);
        EXPECT_DOUBLE_EQ(dx, c.expected) << c.u << ", " << c.v;
        EXPECT_DOUBLE_EQ(dy, -c.expected);
    }
}

TEST(FlowGrid, DrawsThroughAHomography) {
    TestEnv env;
    constexpr Mvec8Real kShift = {{1, 0, 8, 0, 1, 4, 0, 0, 1}, {}};
    TestImage source(kUint8, 160, 120), drawn(kUint8, 120, 100);
    source.fill(texture);
    Grid flow(env, 7, 5);
    QP4Flow_setMvec(flow, drawn, source, &kShift);
    // Motion is stored as a fraction of the source's size: 8 pixels of 160 are 0.05, here in the x
    // of node 5.
    EXPECT_FLOAT_EQ(flow->grid[10], 8.0f / 160);
    ASSERT_EQ(QP4Flow_draw(flow, drawn, source), kOk);
    for (int32_t y = 0; y < 100; y += 9) {
        // Drawing adds half a pixel to the shift of 8 and 4.
        for (int32_t x = 0; x < 120; x += 7) EXPECT_NEAR(drawn.at(x, y), texture(x + 8.5, y + 4.5), 3);
    }
}

// A turn of the camera only shifts what is seen on a cylinder.
TEST(FlowGrid, CylindersStraightenTurns) {
    TestEnv env;
    constexpr double kFocal = 400;
    constexpr int32_t kWidth = 200, kHeight = 160, kSize[] = {kWidth, kHeight};
    // The copies are made before the source is filled and merely give the targets their size.
    TestImage source(kUint8, kWidth, kHeight), rolled = source, drawn = source;
    const auto scene = [](double angle, double height) { return texture(kFocal * angle, kFocal * height); };
    source.fill([&](int32_t x, int32_t y) {
        // A flat picture of the cylinder: a column's angle is atan(dx / focal), and heights shrink
        // by the distance to that column.
        const double dx = x - kWidth / 2, dy = y - kHeight / 2;
        return scene(std::atan2(dx, kFocal), dy / std::hypot(dx, kFocal));
    });
    ASSERT_EQ(warpToCylinder(nullptr, rolled, source, kFocal, true), kOk);
    Grid flow(env, 31, 31);
    QP4Flow_setCylindricalProj(flow, drawn, kSize, kFocal, 1);
    ASSERT_EQ(QP4Flow_draw(flow, drawn, source), kOk);
    // The cylinder keeps the flat picture's ends, so the whole angle, 2 * atan(100 / 400), is
    // spread evenly over 200 columns.
    const double step = 2 * std::atan2(kWidth / 2, kFocal) / kWidth;
    for (int32_t y = 40; y < 120; y += 9) {
        for (int32_t x = 8; x < kWidth - 8; x += 7) {
            const auto expected = [&](double shift) {
                return scene((x + shift - kWidth / 2) * step, (y + shift - kHeight / 2) / kFocal);
            };
            EXPECT_NEAR(rolled.at(x, y), expected(0.0), 6) << x << ", " << y;
            // Drawing through the grid looks half a pixel further in both directions than
            // warpToCylinder.
            EXPECT_NEAR(drawn.at(x, y), expected(0.5), 6) << x << ", " << y;
        }
    }
}

TEST(FlowGrid, KnowsMirrors) {
    // The mirror flips x, which makes the determinant -1.
    constexpr double kPlain[] = {1, 0, 0, 0, 1, 0, 0, 0, 1}, kMirror[] = {-1, 0, 0, 0, 1, 0, 0, 0, 1};
    EXPECT_EQ(is_cull(kPlain), 0);
    EXPECT_EQ(is_cull(kMirror), 1);
}

}  // namespace
}  // namespace KAV_ENGINE
