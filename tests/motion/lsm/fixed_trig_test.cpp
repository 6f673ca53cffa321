#include "motion/lsm/fixed_trig.h"

#include <gtest/gtest.h>

#include <cmath>

namespace KAV_ENGINE {
namespace {

double q15(int32_t x) {
    return x / 32768.0;
}

TEST(FixedTrig, FollowsTheMathematics) {
    struct Case {
        const char* name;
        int32_t (*function)(int32_t);
        double (*expected)(double);
        int32_t first, last;
        double tolerance;  // in units of the last bit
    };
    const Case cases[] = {
        {"sin", mi_lsm_sin, std::sin, -2097000, 2097000, 5.0},  // the period is known to Q25
        {"tan", mi_lsm_tan, std::tan, -50000, 50000, 16.0},
        {"tanh", mi_lsm_tanh, std::tanh, -200000, 200000, 3.0},
        {"asin", mi_lsm_asin, std::asin, -32768, 32768, 5.0},
        {"log", mi_lsm_log, std::log, 4096, 3000000, 5.0},
        {"log of small numbers", mi_lsm_log, std::log, 1, 255, 1.0},
    };
    for (const Case& c : cases) {
        double worst = 0.0;
        for (int32_t x = c.first; x <= c.last; x += 97) {
            worst = std::max(worst, std::fabs(c.function(x) - 32768.0 * c.expected(q15(x))));
        }
        EXPECT_LE(worst, c.tolerance) << c.name;
    }
    EXPECT_EQ(51472, mi_lsm_asin(40000));
    EXPECT_EQ(-51472, mi_lsm_asin(INT32_MIN));
    int32_t sine, cosine;
    mi_lsm_sincos(&sine, &cosine, 51472);
    EXPECT_EQ(32768, sine);
    EXPECT_NEAR(0, cosine, 1);
    mi_lsm_sincos(&sine, &cosine, INT32_MAX);  // a quarter turn more has no place in 32 bits
    EXPECT_NEAR(32768, std::hypot(sine, cosine), 2);
}

TEST(FixedTrig, AngleOfAVector) {
    const int32_t cases[][3] = {{0, 0, 0},         {0, -5, 102944},      {5, 0, 51472},  {-5, 0, -51472},
                                {100, 100, 25736}, {-100, -100, -77208}, {1, 1 << 30, 0}};
    for (const auto& [y, x, angle] : cases) EXPECT_NEAR(angle, mi_lsm_atan2(y, x), 3) << y << ", " << x;
    for (int32_t degrees = -179; degrees < 180; ++degrees) {
        const double angle = degrees * M_PI / 180.0;
        const auto y = static_cast<int32_t>(1e9 * std::sin(angle)),
                   x = static_cast<int32_t>(1e9 * std::cos(angle));
        EXPECT_NEAR(32768.0 * angle, mi_lsm_atan2(y, x), 8) << degrees;
    }
}

TEST(FixedTrig, Roots) {
    for (const uint32_t v : {0u, 1u, 15u, 16u, 17u, 65535u, 65536u, 4294836225u, 4294836224u, 4294967295u}) {
        EXPECT_EQ(static_cast<int32_t>(std::sqrt(static_cast<double>(v))), mi_lsm_sqrt(v)) << v;
    }
    for (uint32_t x = 1; x < 1u << 31; x += x / 3 + 1) {
        const double expected = 32768.0 / std::sqrt(x / 32768.0);
        EXPECT_NEAR(expected, mi_lsm_invsqrt(x), 4 + expected * 5e-3) << x;
    }
    EXPECT_EQ(0, mi_lsm_invsqrt(1u << 31));
}

}  // namespace
}  // namespace KAV_ENGINE
