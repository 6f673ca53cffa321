#include "math/raw_double.h"

#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <limits>

namespace KAV_ENGINE {
namespace {

constexpr double kInfinity = std::numeric_limits<double>::infinity();
constexpr double kNan = std::numeric_limits<double>::quiet_NaN();
constexpr double kTiniest = std::numeric_limits<double>::denorm_min();

struct Case {
    double (*function)(double);
    double x, expected;
};

TEST(RawDouble, ExactValues) {
    const Case cases[] = {
        {RawDouble_ceil, -0.5, -0.0},
        {RawDouble_ceil, 0.3, 1},
        {RawDouble_ceil, -1.5, -1},
        {RawDouble_ceil, 0x1.fffffffffffffp10, 2048},
        {RawDouble_ceil, 0x1p52 + 1, 0x1p52 + 1},
        {RawDouble_floor, -0.3, -1},
        {RawDouble_floor, 0.5, 0.0},
        {RawDouble_floor, -0.0, -0.0},
        {RawDouble_floor, -1.5, -2},
        {RawDouble_floor, kInfinity, kInfinity},
        {RawDouble_round, 2.5, 3},
        {RawDouble_round, -2.5, -3},
        {RawDouble_round, -0.0, 0.0},
        {RawDouble_exp2, 3, 8},
        {RawDouble_exp2, -1022, 0x1p-1022},
        {RawDouble_exp2, -1060, 0x1p-1060},
        {RawDouble_exp2, -1074.5, kTiniest},
        {RawDouble_exp2, -1075, 0.0},
        {RawDouble_exp2, 1024, kInfinity},
        {RawDouble_log2, 8, 3},
        {RawDouble_log2, kTiniest, -1074},
        {RawDouble_log2, 0, -kInfinity},
        {RawDouble_log2, kInfinity, kInfinity},
        {RawDouble_sqrt, 16, 4},
        {RawDouble_sqrt, 0, 0.0},
        {RawDouble_cos, 0, 1},
        {RawDouble_cos, 3.141592653589793, -1},
        {RawDouble_atan, 1, 0.7853981633974483},
        {RawDouble_asin, 1, 1.5707963267948966},
        {RawDouble_acos, 1, 0.0},
        {RawDouble_tanh, 1000, 1},
        {RawDouble_tanh, -1000, -1},
        {RawDouble_ulp, 1, 0x1p-52},
        {RawDouble_ulp, -2, 0x1p-51},
        {RawDouble_ulp, 0x1p-1000, 0x1p-1052},
        {RawDouble_ulp, 0, kTiniest},
        {RawDouble_ulp, -kInfinity, kInfinity},
    };
    for (const Case& c : cases) {
        EXPECT_EQ(std::bit_cast<uint64_t>(c.function(c.x)), std::bit_cast<uint64_t>(c.expected))
            << "case " << &c - cases << ": " << c.x << " gives " << c.function(c.x);
    }
}

TEST(RawDouble, NotANumber) {
    const Case cases[] = {{RawDouble_exp2, kNan, 0},       {RawDouble_log2, -1, 0},
                          {RawDouble_log2, -kInfinity, 0}, {RawDouble_sqrt, -4, 0},
                          {RawDouble_cos, kInfinity, 0},   {RawDouble_sin, kNan, 0},
                          {RawDouble_ceil, kNan, 0},       {RawDouble_tanh, kNan, 0}};
    for (const Case& c : cases) EXPECT_TRUE(std::isnan(c.function(c.x))) << "case " << &c - cases;
}

// Against the C library, over ranges that exercise every reduction of the argument.
TEST(RawDouble, Accuracy) {
    const struct {
        double (*function)(double);
        double (*reference)(double);
        double from, to;
    } cases[] = {
        {RawDouble_exp, std::exp, -20, 20},     {RawDouble_log, std::log, 0.01, 50},
        {RawDouble_cbrt, std::cbrt, -9, 9},     {RawDouble_cos, std::cos, -20, 20},
        {RawDouble_sin, std::sin, -20, 20},     {RawDouble_tan, std::tan, -1.5, 1.5},
        {RawDouble_atan, std::atan, -9, 9},     {RawDouble_asin, std::asin, -1, 1},
        {RawDouble_acos, std::acos, -1, 1},     {RawDouble_sinh, std::sinh, -5, 5},
        {RawDouble_cosh, std::cosh, -5, 5},     {RawDouble_tanh, std::tanh, -5, 5},
        {RawDouble_sqrt, std::sqrt, 1e-5, 1e5},
    };
    for (const auto& c : cases) {
        for (int step = 0; step <= 100; ++step) {
            const double x = c.from + (c.to - c.from) * step / 100;
            const double expected = c.reference(x);
            EXPECT_NEAR(c.function(x), expected, 1e-13 * std::fmax(1, std::fabs(expected)))
                << "case " << &c - cases << ", x = " << x;
        }
    }
}

// The same bits on every machine.
TEST(RawDouble, SameBitsEverywhere) {
    EXPECT_EQ(std::bit_cast<uint64_t>(RawDouble_exp(1)), 0x4005BF0A8B145768);
    EXPECT_EQ(std::bit_cast<uint64_t>(RawDouble_cos(1e9)), 0x3FEACFF8C2A07372);
    EXPECT_EQ(std::bit_cast<uint64_t>(RawDouble_incomplete_pow(0.3, 2.2)), 0x3FB21C08EB3F512A);
}

TEST(RawDouble, TwoArguments) {
    const double pi = 3.141592653589793;
    EXPECT_EQ(RawDouble_atan2(0.0, -0.0), pi);
    EXPECT_EQ(RawDouble_atan2(-0.0, -0.0), -pi);
    EXPECT_EQ(RawDouble_atan2(kInfinity, kInfinity), pi / 4);
    for (double angle = -3; angle <= 3; angle += 0.25) {
        EXPECT_NEAR(RawDouble_atan2(2 * std::sin(angle), 2 * std::cos(angle)), angle, 1e-14);
    }
    EXPECT_NEAR(RawDouble_hypot(3, 4), 5, 1e-15);
    EXPECT_NEAR(RawDouble_hypot(-4e200, 3e200), 5e200, 1e186);
    EXPECT_EQ(RawDouble_hypot(kInfinity, kNan), kInfinity);
    EXPECT_EQ(RawDouble_hypot(0, -0.0), 0);
    EXPECT_TRUE(std::isnan(RawDouble_hypot(kNan, 1)));
}

TEST(Isqrt, RoundsDown) {
    const int32_t cases[][2] = {
        {-1, 0}, {0, 0}, {1, 1}, {2, 1}, {3, 1}, {4, 2}, {99, 9}, {100, 10}, {2147483647, 46340}};
    for (const auto& c : cases) EXPECT_EQ(isqrt(c[0]), c[1]) << c[0];
    for (int32_t root = 1; root <= 46340; root += 37) {
        EXPECT_EQ(isqrt(root * root), root);
        EXPECT_EQ(isqrt(root * root - 1), root - 1);
    }
}

}  // namespace
}  // namespace KAV_ENGINE
