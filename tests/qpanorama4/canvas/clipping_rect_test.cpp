/*
 * Checks the search for the largest rectangle of fully covered 16 x 16 blocks, and the trimming of
 * rows with gaps from a rectangle that is already known. Pixels of value 0 count as empty in both.
 */
#include "qpanorama4/canvas/clipping_rect.h"

#include "support/test_env.h"
#include "support/test_image.h"

namespace KAV_ENGINE {
namespace {

using Rect = std::vector<int32_t>;

TEST(ClippingRect, IsTheLargestRectangleOfCoveredBlocks) {
    // A canvas as a picture of its blocks: a dot has one empty pixel, a blank nothing at all.
    const struct {
        std::vector<std::string> blocks;
        // Left, top, right, bottom in pixels. The right edge is expected one block before the end
        // of the covered area: ten full columns span 160 pixels and give 144.
        Rect expected;
    } cases[] = {
        {{"##########", "##########", "##########", "##########"}, {0, 0, 144, 64}},
        {{"   ", "   "}, {0, 16, 32, 16}},
        {{"##.#", "####", "####"}, {0, 16, 48, 48}},
        {{"#.##", ".###", "####"}, {32, 0, 48, 48}},
        {{"  # ", " ## ", "####", "### "}, {16, 16, 32, 64}},
        {{"## ##"}, {0, 0, 16, 16}},  // the first of equal ones
        {{"#"}, {0, 0, 0, 16}},
        {{"", ""}, {0, 0, 0, 0}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.blocks[0]);
        const int32_t columns = static_cast<int32_t>(c.blocks[0].size());
        const int32_t rows = static_cast<int32_t>(c.blocks.size());
        TestImage canvas(kYuv420Semiplanar, columns * 16 + 6, rows * 16 + 10);
        canvas.fill([&](int32_t x, int32_t y) {
            // The strip beyond the last whole block is covered but must not widen the result. The
            // test also keeps the lookup below within the strings.
            if (x / 16 >= columns || y / 16 >= rows) return 1;
            const char block = c.blocks[y / 16][x / 16];
            return block == '#' || (block == '.' && (x % 16 != 15 || y % 16 != 7)) ? 1 : 0;
        });
        TestEnv env;
        Rect rect = {9, 9, 9, 9};
        EXPECT_EQ(kOk, QPanorama4Util_getClippingRect(env.heap(), rect.data(), canvas));
        EXPECT_EQ(c.expected, rect);
    }
}

TEST(ClippingRect, LosesRowsWithAGapAtTheTopAndTheBottomOnly) {
    TestImage canvas(kYuv420Semiplanar, 8, 16);
    canvas.fill(
        [](int32_t x, int32_t y) { return x == 0 || (x == 2 && y == 3) || (x == 7 && y == 12) ? 0 : 1; });
    // From top 2 the gap in row 3 is met, so the rectangle begins at row 4; from bottom 14 the gap
    // in row 12 makes 12 the new end. Seen from 0 and 16 the same gaps lie too deep to matter.
    // Column 0 is empty in every row, and a rectangle that includes it comes back unchanged.
    const Rect cases[][2] = {{{2, 2, 8, 14}, {2, 4, 8, 12}},
                             {{2, 2, 7, 16}, {2, 4, 7, 16}},
                             {{2, 0, 8, 16}, {2, 0, 8, 16}},
                             {{3, 2, 7, 14}, {3, 2, 7, 14}},
                             {{0, 0, 8, 16}, {0, 0, 8, 16}}};
    for (const auto& [given, expected] : cases) {
        Rect rect = given;
        keepCoveredRows(rect.data(), canvas);
        EXPECT_EQ(expected, rect);
    }
}

}  // namespace
}  // namespace KAV_ENGINE
