/*
 * Captures what a StepTimer prints for two steps and reads the numbers back. isQuiet is shared by
 * the timers, so it is switched off for the capture and restored before the first check that could
 * leave the test.
 */
#include "core/step_timer.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <string>
#include <utility>

namespace KAV_ENGINE {
namespace {

TEST(StepTimer, PrintsTheStepAndTheTotal) {
    const bool wasQuiet = std::exchange(StepTimer::isQuiet, false);
    testing::internal::CaptureStderr();
    StepTimer timer("file", "operation");
    timer.print(7);
    timer.print("0003", 8);
    const std::string lines = testing::internal::GetCapturedStderr();
    StepTimer::isQuiet = wasQuiet;
    double step[2], total[2];
    ASSERT_EQ(4, sscanf(lines.c_str(), "file : operation : 7 %lf %lf\nfile : operation:(0003)8 %lf %lf\n",
                        &step[0], &total[0], &step[1], &total[1]))
        << lines;
    EXPECT_EQ(step[0], total[0]);
    // The numbers come back from text, so their rounding needs some tolerance.
    EXPECT_NEAR(step[0] + step[1], total[1], 2e-6);
}

}  // namespace
}  // namespace KAV_ENGINE
