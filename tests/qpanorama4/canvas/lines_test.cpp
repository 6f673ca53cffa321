/*
 * Checks the functions that draw a single line of pixels by walking through a source image in
 * fixed-point steps, either replacing the old bytes or blending with them under a weight that
 * changes along the line. Small cases with known numbers come first: borders, empty pixels,
 * rounding to the nearest pair, weight ramps. Then random lines are compared byte by byte with
 * plainByte, which works out one byte at a time from the table of functions and their properties.
 * A hash over one line from each function finally pins the result for every machine.
 */
#include "qpanorama4/canvas/lines.h"

#include <algorithm>

#include "support/plain_samples.h"

namespace KAV_ENGINE {
namespace {

// Positions and steps have 15 fraction bits, so this is one whole pixel and kPixel / 2 is half of
// one.
constexpr int32_t kPixel = 32768;
using Bytes = std::vector<int32_t>;

using Render = Status (*)(uint8_t*, int32_t, const Image*, int32_t, int32_t, int32_t, int32_t);
using Blend = Status (*)(uint8_t*, int32_t, const Image*, int32_t, int32_t, int32_t, int32_t, uint16_t,
                         uint16_t);

// The length passed on is in bytes, so a line of pairs needs two entries for each pair. The bytes
// already in `line` matter, since pixels outside the source keep them.
Bytes render(Render function, Bytes line, const Image* src, int32_t x, int32_t y, int32_t dx,
             int32_t dy = 0) {
    std::vector<uint8_t> bytes(line.begin(), line.end());
    EXPECT_EQ(function(bytes.data(), static_cast<int32_t>(bytes.size()), src, x, y, dx, dy), kOk);
    return {bytes.begin(), bytes.end()};
}

Bytes blend(Blend function, Bytes line, const Image* src, int32_t x, int32_t dx, uint16_t w0, uint16_t w1) {
    std::vector<uint8_t> bytes(line.begin(), line.end());
    EXPECT_EQ(function(bytes.data(), static_cast<int32_t>(bytes.size()), src, x, 0, dx, 0, w0, w1), kOk);
    return {bytes.begin(), bytes.end()};
}

TEST(CanvasLines, LumaIsBilinearInsideAndKeptOutside) {
    TestImage src(kUint8, 3, 2);
    src.fill([](int32_t x, int32_t y) { return 10 + 20 * x + 100 * y; });
    // The positions are -0.5, 0, 0.5, 1, 1.5 and 2 at a quarter of a row down. Position 0 gives 10
    // + 100 / 4 = 35. Position 2 is the last column, but it has no neighbour to its right and so
    // counts as outside.
    EXPECT_EQ(render(QP4R_render_line_uint8, {7, 7, 7, 7, 7, 7}, src, -kPixel / 2, kPixel / 4, kPixel / 2),
              (Bytes{7, 35, 45, 55, 65, 7}));
    EXPECT_EQ(render(QP4R_render_line_uint8, {7, 7}, src, 0, -1, kPixel), (Bytes{7, 7}));
    // The last row has no row below it to mix with, so it is outside as well.
    EXPECT_EQ(render(QP4R_render_line_uint8, {7, 7}, src, 0, kPixel, kPixel), (Bytes{7, 7}));
    // The second position does not fit into 32 bits and must not wrap round into the image.
    EXPECT_EQ(render(QP4R_render_line_uint8, {7, 7}, src, INT32_MAX, 0, INT32_MAX), (Bytes{7, 7}));
    EXPECT_EQ(render(QP4R_render_line_uint8, {7, 7}, src, 0, 0, INT32_MAX), (Bytes{10, 7}));
}

TEST(CanvasLines, RefuseRowsThatRunBackwards) {
    TestImage src(kUint88, 40, 8);
    // The rows are still all in memory, only in reverse: plane0 moves to the last of the 8 rows
    // and the pitch turns negative. What gets refused is the direction, not the range.
    src->plane0 = rowOf(src, 7);
    src->pitch0 = -src->pitch0;
    uint8_t line[32] = {};
    for (Render function :
         {QP4R_render_line_uint8, QP4R_render_line_uint8_nocare, QP4R_render_line_uint88_nocare,
          QP4R_render_line_uint88nn, QP4R_render_line_uint88nn_nocare})
        EXPECT_EQ(function(line, 32, src, 0, 0, kPixel, 0), kInvalidArgument);
    for (Blend function :
         {QP4R_blend_line_uint8, QP4R_blend_line_uint8_nocare, QP4R_blend_line_uint88,
          QP4R_blend_line_uint88_nocare, QP4R_blend_line_uint88nn, QP4R_blend_line_uint88nn_nocare})
        EXPECT_EQ(function(line, 32, src, 0, 0, kPixel, 0, 0, 32768), kInvalidArgument);
}

TEST(CanvasLines, OnlyFourEmptyNeighboursGiveAnEmptyPixel) {
    TestImage src(kUint8, 3, 2);
    src.at(2, 1) = 1;
    // At x = 1 the whole weight lies on a pixel of value 0, but one of the four neighbours is 1,
    // so the result is raised to 1 to stay covered. The nocare function does not look for empty
    // neighbours and raises both pixels.
    EXPECT_EQ(render(QP4R_render_line_uint8, {7, 7}, src, 0, 0, kPixel), (Bytes{0, 1}));
    EXPECT_EQ(render(QP4R_render_line_uint8_nocare, {7, 7}, src, 0, 0, kPixel), (Bytes{1, 1}));
}

TEST(CanvasLines, NearestPairsReachTheLastColumn) {
    TestImage src(kUint88, 2, 1);
    src.fill([](int32_t x, int32_t) { return 10 * x; });
    // The four pairs lie at -1, 0, 1 and 2. Pair 1 is the last one and is still drawn, in an image
    // of a single row, because the nearest pair needs no neighbours.
    EXPECT_EQ(render(QP4R_render_line_uint88nn, Bytes(8, 7), src, -kPixel, 0, kPixel),
              (Bytes{7, 7, 0, 10, 20, 30, 7, 7}));
    // Half a pixel rounds up to pair 1.
    EXPECT_EQ(render(QP4R_render_line_uint88nn_nocare, {7, 7}, src, kPixel / 2, 0, kPixel), (Bytes{20, 30}));
}

TEST(CanvasLines, BlendsRampTheWeight) {
    TestImage luma(kUint8, 5, 2), pairs(kUint88, 5, 2);
    luma.set(200);
    pairs.fill([](int32_t x, int32_t) { return x % 2 ? 200 : 100; });
    // The weight grows by 32768 / 4 for each pixel and does not reach its end value: 0, 1/4, 1/2,
    // 3/4. Pixel 1 becomes 100 + 100 / 4 = 125. Pixel 2 was empty, so it takes the source's 200
    // whatever its weight.
    for (Blend function : {QP4R_blend_line_uint8, QP4R_blend_line_uint8_nocare})
        EXPECT_EQ(blend(function, {100, 100, 0, 100}, luma, 0, kPixel, 0, 32768),
                  (Bytes{100, 125, 200, 175}));
    // Pairs have no empty value: a 0 is blended like any other level, so the first channel climbs
    // 0, 25, 50, 75.
    for (Blend function : {QP4R_blend_line_uint88, QP4R_blend_line_uint88_nocare, QP4R_blend_line_uint88nn,
                           QP4R_blend_line_uint88nn_nocare})
        EXPECT_EQ(blend(function, {0, 100, 0, 100, 0, 100, 0, 100}, pairs, 0, kPixel, 0, 32768),
                  (Bytes{0, 100, 25, 125, 50, 150, 75, 175}));
    // Pixels that are left out still count for the weight.
    EXPECT_EQ(blend(QP4R_blend_line_uint8, {100, 100, 100, 100}, luma, -2 * kPixel, kPixel, 0, 32768),
              (Bytes{100, 100, 150, 175}));
}

TEST(CanvasLines, GroupsStayWithinALevelOfSinglePixels) {
    TestImage luma(kUint8, 64, 16), pairs(kUint88, 64, 16);
    luma.fill([](int32_t x, int32_t y) { return 20 + 3 * x + 2 * y; });
    pairs.fill([](int32_t x, int32_t y) { return 20 + x + 2 * y; });
    for (int32_t dy : {-900, 0, 900, 9000}) {
        for (int32_t dx : {0, 20000, 33000, 48000}) {
            // The nocare functions read without testing bounds, so the line must stay inside. The
            // longest steps end at column 52.9 and row 14.9, which leaves the neighbours in column
            // 53 and row 15.
            const int32_t y = 5 * kPixel + 123;
            const Bytes exact = render(QP4R_render_line_uint8, Bytes(37, 0), luma, 4321, y, dx, dy);
            const Bytes quick = render(QP4R_render_line_uint8_nocare, Bytes(37, 0), luma, 4321, y, dx, dy);
            // The old pixels are 0 and therefore take the source in full, even at weight 0. This
            // shows the bare samples of the blend, here along row 0.
            const Bytes full = blend(QP4R_blend_line_uint8_nocare, Bytes(37, 0), luma, 4321, dx, 0, 0);
            for (size_t i = 0; i < exact.size(); ++i) {
                EXPECT_NEAR(exact[i], quick[i], 2) << i << " " << dx << " " << dy;
                EXPECT_NEAR(full[i], 20 + 3 * (4321.0 + dx * static_cast<double>(i)) / kPixel, 2) << i;
            }
            const Bytes chroma = render(QP4R_render_line_uint88_nocare, Bytes(38, 0), pairs, 4321, y, dx, dy);
            for (int32_t i = 0; i < 38; ++i) {
                // The pairs rise by 1 with every byte, so by 2 with every pair, and the second
                // channel lies 1 above the first.
                const double x = (4321.0 + dx * (i / 2)) / kPixel,
                             at = (y + dy * static_cast<double>(i / 2)) / kPixel;
                EXPECT_NEAR(chroma[i], 20 + 2 * x + i % 2 + 2 * at, 2) << i << " " << dx << " " << dy;
            }
        }
    }
}

enum class Form { kLuma, kPairs, kNearestPairs };

// Describes one function under test to plainByte. Either `render` or `blend` is null, and the
// other is the one that gets called.
struct LineFunction {
    Render render;
    Blend blend;
    Form form;
    bool testsBounds;
    int32_t groupsBelow;  // the step along the row; 0: no groups
};

// The limits are 1.75 pixels for 57344 and 1.5 for 49152. From there on, and for negative steps,
// pixels are worked out singly.
constexpr LineFunction kLineFunctions[] = {
    {QP4R_render_line_uint8, nullptr, Form::kLuma, true, 0},
    {QP4R_render_line_uint8_nocare, nullptr, Form::kLuma, false, 57344},
    {QP4R_render_line_uint88_nocare, nullptr, Form::kPairs, false, 49152},
    {QP4R_render_line_uint88nn, nullptr, Form::kNearestPairs, true, 0},
    {QP4R_render_line_uint88nn_nocare, nullptr, Form::kNearestPairs, false, 0},
    {nullptr, QP4R_blend_line_uint8, Form::kLuma, true, 0},
    {nullptr, QP4R_blend_line_uint8_nocare, Form::kLuma, false, 49152},
    {nullptr, QP4R_blend_line_uint88, Form::kPairs, true, 0},
    {nullptr, QP4R_blend_line_uint88_nocare, Form::kPairs, false, 0},
    {nullptr, QP4R_blend_line_uint88nn, Form::kNearestPairs, true, 0},
    {nullptr, QP4R_blend_line_uint88nn_nocare, Form::kNearestPairs, false, 0},
};

// What becomes of a byte of pixel or pair `n` of `count`. The source's weight starts at w0 and grows by dw.
int32_t plainByte(const LineFunction& f, int32_t old, const PlainPlane& src, const LinePath& line, int32_t n,
                  int32_t count, int32_t w0, int32_t dw) {
    const LinePath at = line.from(n);
    // The nearest pair needs just its own sample; the other forms mix with the neighbours to the
    // right and below, so these must exist too.
    if (f.form == Form::kNearestPairs ? !src.holds(at.centred()) : !src.holds(at, 1, 1)) return old;
    // Only whole groups of eight are drawn as groups: of 21 pixels the first 16, while the last 5
    // are single. A negative answer means that pixel n is not part of a group.
    const int32_t inGroup = src.ifGrouped(line, n, line.dx >= 0 && line.dx < f.groupsBelow ? count & ~7 : 0);
    if (f.form != Form::kLuma) {
        const int32_t sample = inGroup >= 0 ? inGroup
                               : f.form == Form::kNearestPairs
                                   ? src.under(at.centred())
                                   : src.fine(at, f.blend && !f.testsBounds ? 1 << 19 : 0);
        const int32_t weight = f.blend ? w0 + n * dw : 32768;
        // Rounded to the nearest at 15 bits. Old 100 and sample 200 at weight 8192 give 125. At
        // 32768, as for a plain render, the sample comes out unchanged.
        return (old * (32768 - weight) + sample * weight + 16384) >> 15;
    }
    const int32_t sample = inGroup >= 0 ? inGroup : src.coarse(at);
    if (f.render) return f.testsBounds && src.isEmptyAround(at) ? 0 : std::max(sample, 1);
    // Luma weights are cut down to 0..128. A group halves its start weight and the growth within
    // it separately, which can round differently: w0 = 254 and dw = 1 give 1 for n = 1, where a
    // single pixel gets 255 >> 8 = 0.
    const int32_t share =
        inGroup >= 0 ? (((w0 + (n & ~7) * dw) >> 1) + ((1 + n % 8 * dw) >> 1)) >> 7 : (w0 + n * dw) >> 8;
    return mixed(sample, old, old == 0 ? 128 : std::clamp(share, 0, 128));
}

TEST(CanvasLines, GiveTheBytesOfPlainLoops) {
    for (int32_t round = 0; round < 3 * kRounds; ++round) {
        // The round is the seed, so a failing round can be repeated by its number alone.
        Dice dice(round);
        const LineFunction& f = kLineFunctions[round % std::size(kLineFunctions)];
        const int32_t count = dice.roll(1, 150), channels = f.form == Form::kLuma ? 1 : 2;
        LinePath line = {dice.roll(0, 3 * kPixel), dice.roll(0, 3 * kPixel), toInt32(dice.zoom() * kPixel),
                         toInt32(dice.slope() * kPixel)};
        const int32_t across = (count - 1) * line.dx, down = (count - 1) * std::abs(line.dy);

        // The source just holds the line, or a little more; where bounds are tested, maybe less.
        const auto reach = [&](int32_t end) {
            // One more than the last position's whole part for the neighbour, and one more to turn
            // an index into a size: a line ending at 10.5 needs columns 10 and 11, so 12 of them.
            return std::max((end >> 15) + 2 + dice.roll(f.testsBounds ? -4 : 0, 5), 1);
        };
        const int32_t size[] = {reach(line.x + across), reach(line.y + down)};
        // A rising line starts lower by its full height, so it ends where it would have begun and
        // stays within the rows counted above. The turn to the left below does the same with the
        // columns.
        if (line.dy < 0) line.y += down;
        if (dice.oneIn(10)) line = {line.x + across, line.y, -line.dx, line.dy};
        if (f.testsBounds) line = line.from(-dice.roll(0, 5));
        const uint32_t limit = dice.oneIn(4) ? 2 : 256;  // with empty pixels
        const FencedImage src(
            TestImage(channels == 1 ? kUint8 : kUint88, size[0], size[1]).noise(round, limit));
        // The second row and the gap behind each row are not part of the line; they show any write
        // past its end.
        TestImage dst(kUint8, count * channels, 2, kWideGap);
        TestImage expected = dst.noise(2, limit);

        const auto w0 = static_cast<uint16_t>(dice.roll(0, kPixel)),
                   w1 = static_cast<uint16_t>(dice.roll(0, kPixel));
        ASSERT_EQ(f.render ? f.render(dst->plane0, dst->width, src, line.x, line.y, line.dx, line.dy)
                           : f.blend(dst->plane0, dst->width, src, line.x, line.y, line.dx, line.dy, w0, w1),
                  kOk);
        for (int32_t i = 0; i < dst->width; ++i) {
            uint8_t& byte = expected.at(i, 0);
            // The weight's step is divided by pixels or pairs, not bytes, and the division drops
            // the remainder: from 0 to 32767 over 150 pixels it is 218, so the last weight is 149
            // * 218 = 32482.
            byte = toByte(plainByte(f, byte, PlainPlane::first(src, i % channels), line, i / channels, count,
                                    w0, (w1 - w0) / count));
        }
        ASSERT_TRUE(haveSameBytes(dst, expected)) << "round " << round;
    }
}

TEST(CanvasLines, EveryMachineGivesTheSameBytes) {
    TestImage luma(kUint8, 90, 20), pairs(kUint88, 90, 20), out(kUint8, 70, 11);
    out.set(99);
    luma.noise();
    pairs.noise();
    int32_t row = 0;
    // Every call takes the next of the 11 rows, one for each function, so the hash depends on the
    // order of the calls below.
    const auto line = [&] { return &out.at(0, row++); };
    for (Render function : {QP4R_render_line_uint8, QP4R_render_line_uint8_nocare})
        function(line(), 70, luma, 5000, 9 * kPixel, 35000, 2222);
    for (Render function :
         {QP4R_render_line_uint88_nocare, QP4R_render_line_uint88nn, QP4R_render_line_uint88nn_nocare})
        function(line(), 70, pairs, 5000, 9 * kPixel, 35000, 2222);

    for (Blend function : {QP4R_blend_line_uint8, QP4R_blend_line_uint8_nocare})
        function(line(), 70, luma, 5000, 9 * kPixel, 35000, 2222, 30000, 700);
    for (Blend function : {QP4R_blend_line_uint88, QP4R_blend_line_uint88_nocare, QP4R_blend_line_uint88nn,
                           QP4R_blend_line_uint88nn_nocare})
        function(line(), 70, pairs, 5000, 9 * kPixel, 35000, 2222, 30000, 700);
    EXPECT_EQ(out.hash(), 2019301878u);
}

}  // namespace
}  // namespace KAV_ENGINE
