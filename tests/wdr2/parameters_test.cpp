/*
 * Checks the filter windows derived from the image size and a percentage, with each side in turn
 * as the shorter one.
 */
#include "wdr2/parameters.h"

#include <gtest/gtest.h>

namespace KAV_ENGINE {
namespace {

// 8 percent of 1080 is 86.4, which gives the odd 85, and a quarter of that is 21. Both windows
// have a floor of 3, but a side of 3 limits the large one to 2.
TEST(Wdr2Parameters, WindowsAreOddAndFollowTheShorterSide) {
    const struct {
        int32_t side;
        float percent;
        int32_t window, smallWindow;
    } cases[] = {{1080, 8, 85, 21}, {3000, 8, 239, 59},     {100, 8, 7, 3},
                 {1080, 0, 3, 3},   {1080, 100, 1079, 269}, {3, 8, 2, 3}};
    Wdr2InitParams init;
    Wdr2ExecParams exec;
    Wdr2Parameters_getInitParamsDefault(&init);
    Wdr2Parameters_getExecParamsDefault(&exec);
    for (const auto& c : cases) {
        exec.filterSizePercent = c.percent;
        Wdr2Parameters wide, tall;
        Wdr2Parameters_setInitParamsValue(&wide, &init, &exec, 5000, c.side);
        Wdr2Parameters_setInitParamsValue(&tall, &init, &exec, c.side, 5000);
        for (const Wdr2Parameters& parameters : {wide, tall}) {
            EXPECT_EQ(c.window, parameters.filterSize) << c.side << " " << c.percent;
            EXPECT_EQ(c.smallWindow, parameters.smallFilterSize) << c.side << " " << c.percent;
            EXPECT_FLOAT_EQ(2601, parameters.epsilon);
        }
    }
}

}  // namespace
}  // namespace KAV_ENGINE
