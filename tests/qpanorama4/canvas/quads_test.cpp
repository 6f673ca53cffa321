/*
 * Checks the functions that draw a quadrilateral of a camera frame into a panorama canvas, against
 * pixels worked out by hand, a bilinear reference or a hash. Corners come as four x and four y in
 * 1/4096 pixel, in the order top left, top right, bottom left, bottom right. A luma of 0 marks a
 * canvas pixel as empty: the fills write there, and the blends take the frame there at full
 * strength. The small cases share canvas() and frame(), whose luma tells which source pixel was
 * read. The block cases each start from a fresh Block, because a render changes its canvas.
 */
#include "qpanorama4/canvas/quads.h"

#include <algorithm>

#include "support/test_image.h"

namespace KAV_ENGINE {
namespace {

using Bytes = std::vector<int32_t>;

constexpr Quad rectangle(int32_t left, int32_t top, int32_t width, int32_t height) {
    return Quad::rectangle(left, top, width, height);
}

TestImage canvas(int32_t width, int32_t height, uint8_t luma = 0) {
    TestImage image(kYuv420Semiplanar, width, height);
    image.set(luma);
    return image;
}

// Luma 10 * column + row, chroma 100 and 200.
TestImage frame(int32_t width, int32_t height) {
    // The constant 10 in front keeps pixel (0, 0) from being 0, which would make it an empty
    // source pixel.
    TestImage image(kYuv420Semiplanar, width, height);
    image.fill([](int32_t x, int32_t y) { return 10 + 10 * x + y; });
    image.fill([](int32_t x, int32_t) { return x % 2 ? 200 : 100; }, 1);
    return image;
}

TEST(CanvasQuads, DrawFillsEmptyPixelsOnly) {
    TestImage to = canvas(6, 4), from = frame(4, 4);
    to.at(2, 0) = 77;   // covered: its block keeps its chroma
    from.at(1, 1) = 0;  // empty source pixel
    // Both rectangles are two columns wider than the frame, so columns 4 and 5 have no source and
    // must stay empty.
    const Quad target = rectangle(0, 0, 6, 4), source = rectangle(0, 0, 6, 4);
    EXPECT_EQ(QPanorama4ImageFunc_drawPartial(to, target.x, target.y, from, source.x, source.y), kOk);
    EXPECT_EQ(to.row(0), (Bytes{10, 20, 77, 40, 0, 0}));
    EXPECT_EQ(to.row(1), (Bytes{11, 0, 31, 41, 0, 0}));
    // The second block keeps 128 because one of its four pixels was covered. The first takes the
    // frame's colours although its pixel (1, 1) got no luma.
    EXPECT_EQ(to.row(0, 1), (Bytes{100, 200, 128, 128, 128, 128}));
    EXPECT_EQ(to.row(1, 1), (Bytes{100, 200, 100, 200, 128, 128}));
}

TEST(CanvasQuads, RenderShiftsAndLeavesWhatLiesOutside) {
    TestImage to = canvas(8, 6, 5), from = frame(8, 6);
    const Quad target = rectangle(2, 2, 6, 4);
    // The source starts half a pixel in and three rows down, so the horizontal mix of neighbours
    // is tested along with the shift.
    const Quad source = {{2048, 6 * 4096 + 2048, 2048, 6 * 4096 + 2048},
                         {3 * 4096, 3 * 4096, 7 * 4096, 7 * 4096}};
    EXPECT_EQ(QPanorama4ImageFunc_renderPartial(to, target.x, target.y, from, source.x, source.y), kOk);
    EXPECT_EQ(to.row(1), Bytes(8, 5));
    // Column 2 reads x = 0.5 and y = 3, which gives 10 + 10 * 0.5 + 3 = 18.
    EXPECT_EQ(to.row(2), (Bytes{5, 5, 18, 28, 38, 48, 58, 68}));
    EXPECT_EQ(to.row(3), (Bytes{5, 5, 19, 29, 39, 49, 59, 69}));
    // Target row 4 maps to source row 5. That is the frame's last row, with no row below it to mix
    // with, and it already counts as outside.
    EXPECT_EQ(to.row(4), Bytes(8, 5));
    // Chroma row 1 belongs to luma rows 2 and 3, and its bytes alternate between the two colours,
    // so the target's left edge at column 2 is also the start of a pair.
    EXPECT_EQ(to.row(1, 1), (Bytes{128, 128, 100, 200, 100, 200, 100, 200}));

    TestImage grey(kUint8, 8, 6), planar(kYuv420Semiplanar, 8, 6);
    EXPECT_EQ(QPanorama4ImageFunc_renderPartial(grey, target.x, target.y, from, source.x, source.y), kOk);
    // A target without colour takes the luma of a semiplanar frame. Its untouched pixels are still
    // 0 from construction.
    EXPECT_EQ(grey.row(2), (Bytes{0, 0, 18, 28, 38, 48, 58, 68}));
    planar->format = kYuv420Planar;
    EXPECT_EQ(QPanorama4ImageFunc_renderPartial(planar, target.x, target.y, from, source.x, source.y),
              kUnsupported);
}

// The second row of the last pair exists only while it lies inside the canvas.
TEST(CanvasQuads, OddHeightsEndWithTheCanvas) {
    TestImage to = canvas(4, 5), from = frame(8, 8);
    const Quad source = rectangle(0, 0, 4, 3);
    // From top 0 the three rows end in the pair 2 and 3, which fits. From top 2 they end in the
    // pair 4 and 5, and a canvas of five rows has no row 5.
    for (int32_t top : {0, 2}) {
        const Quad target = rectangle(0, top, 4, 3);
        EXPECT_EQ(QPanorama4ImageFunc_drawPartial_nocare(to, target.x, target.y, from, source.x, source.y),
                  kOk);
        EXPECT_EQ(QPanorama4ImageFunc_blockRender(to, 0, top, 4, 3, from, source.x, source.y, nullptr,
                                                  nullptr, nullptr, nullptr, nullptr, nullptr),
                  kOk);
    }
    // Row 4 is the third row of the lower target, so it shows source row 2: 10 + 10 * x + 2.
    EXPECT_EQ(to.row(4), (Bytes{12, 22, 32, 42}));
}

// A quadrilateral whose sides all have slopes of their own, against the bilinear mix of its corners.
TEST(CanvasQuads, PathsFollowTheCorners) {
    TestImage from(kUint8, 100, 100), to(kUint8, 32, 32);
    // The values run from 10 to 208, so neither the empty mark nor the clamp at 255 can disturb
    // the comparison.
    from.fill([](int32_t x, int32_t y) { return 10 + x + y; });
    const Quad target = rectangle(0, 0, 32, 32);
    const double xs[4] = {10, 50.5, 5, 60}, ys[4] = {20, 12.25, 61, 70};
    Quad source;
    for (int32_t i = 0; i < 4; ++i) {
        source.x[i] = static_cast<int32_t>(xs[i] * 4096);
        source.y[i] = static_cast<int32_t>(ys[i] * 4096);
    }
    EXPECT_EQ(QPanorama4ImageFunc_renderPartial(to, target.x, target.y, from, source.x, source.y), kOk);
    for (int32_t y = 0; y < 32; ++y) {
        for (int32_t x = 0; x < 32; ++x) {
            const double u = x / 32.0, v = y / 32.0;
            const auto mix = [&](const double* c) {
                // Corners 0 and 1 span the top side, 2 and 3 the bottom. In the middle, at u = v =
                // 0.5, x is (10 + 50.5 + 5 + 60) / 4 = 31.375 and y is 40.8125, so about 82.2 is
                // expected.
                return (c[0] * (1 - u) + c[1] * u) * (1 - v) + (c[2] * (1 - u) + c[3] * u) * v;
            };
            // Luma is linear in x and y, so any error in the position shows up at the same size in
            // the brightness. A tolerance of 1 bounds the drift of the fixed-point steps over the
            // whole block.
            EXPECT_NEAR(to.at(x, y), 10 + mix(xs) + mix(ys), 1.0) << x << " " << y;
        }
    }
}

TEST(CanvasQuads, StepsOfABlock) {
    const int32_t xs[] = {0, 40960, 4096, 49152}, ys[] = {8192, 4096, 28672, 32768};
    QPanorama4BlockSteps s;
    ASSERT_EQ(QPanorama4ImageFunc_blockRenderSteps(&s, xs, ys, 10, 6), kOk);
    // Steps carry three more bits than corners, and rows advance in pairs. Six rows are three
    // pairs: pairStepX = 4096 * 8 / 3 = 10922, and dx0 = 40960 * 8 / 10 = 32768 per pixel. The
    // bottom side is 4096 longer than the top, so the step grows by 4096 * 8 / (10 * 3) = 1092 per
    // pair. The pair's second row gets half of that: dx1 = 32768 + 546 = 33314. Divisions cut
    // towards zero, as dy0 = -3276.8 shows.
    EXPECT_EQ((Bytes{s.pairStepX, s.pairStepY, s.stepGrowX, s.stepGrowY, s.dx0, s.dy0, s.dx1, s.dy1}),
              (Bytes{10922, 54613, 1092, 2184, 32768, -3276, 33314, -2184}));
    // A height of 0 would leave no row pairs to divide by.
    EXPECT_EQ(QPanorama4ImageFunc_blockRenderSteps(&s, xs, ys, 10, 0), kInvalidArgument);
}

using Blend = Status (*)(Image*, const int32_t*, const int32_t*, const Image*, const int32_t*, const int32_t*,
                         const Image*, int32_t, int32_t);

TEST(CanvasQuads, BlendsWeighFrameAgainstCanvas) {
    // One blend with one uniform weight, and what it must leave in a covered pixel: the luma and
    // the two chroma bytes of a pair.
    struct Case {
        Blend blend;
        int32_t weight, luma, first, second;  // of a canvas of 50 and 128 under a frame of 150, 100 and 200
    };
    constexpr Blend kExact = QPanorama4ImageFunc_blendPartial,
                    kOrg = QPanorama4ImageFunc_blendPartial_nocare_org,
                    kRamp = QPanorama4ImageFunc_blendPartial_nocare2,
                    kLines = QPanorama4ImageFunc_blendPartial_,
                    kFast = QPanorama4ImageFunc_blendPartial_nocare;
    // For kExact the numbers fit a share of (weight + 1) / 256, with 0 left at 0. Weight 127 is
    // then half: 50 + 50 = 100, 128 - 14 = 114, 128 + 36 = 164. Weight 1 gives 50.78 and 128.56,
    // hence 51 and 129. kOrg does not quite reach the frame at 255, which is why it has
    // expectations of its own.
    const Case cases[] = {
        {kExact, 255, 150, 100, 200}, {kExact, 0, 50, 128, 128},    {kExact, 127, 100, 114, 164},
        {kExact, 1, 51, 128, 129},    {kOrg, 255, 149, 100, 199},   {kOrg, 1, 50, 128, 128},
        {kRamp, 255, 150, 100, 200},  {kRamp, 0, 50, 128, 128},     {kLines, 255, 150, 100, 200},
        {kLines, 0, 50, 128, 128},    {kLines, 127, 100, 114, 164}, {kFast, 255, 150, 100, 200},
        {kFast, 127, 100, 114, 164},
    };
    TestImage from = frame(16, 16);
    from.set(150);
    const Quad area = rectangle(4, 4, 8, 4);
    for (const Case& c : cases) {
        TestImage to = canvas(16, 16, 50), weights(kUint8, 8, 8);
        weights.set(static_cast<uint8_t>(c.weight));
        // One empty pixel among covered ones. It must come out as the frame's 150 at every weight,
        // even 0.
        to.at(5, 4) = 0;
        // The weight map has half the frame's size, which goes with the scale 16384; maps as large
        // as the frame are passed with 32768.
        EXPECT_EQ(c.blend(to, area.x, area.y, from, area.x, area.y, weights, 16384, 16384), kOk);
        // kLines and kFast decide for two rows at once, so the empty pixel in row 4 makes them
        // treat row 5 below it as empty too. The others judge each pixel alone.
        const int32_t partner =
            c.blend == kLines || c.blend == kFast ? 150 : c.luma;  // under the empty pixel
        EXPECT_EQ(to.row(4), (Bytes{50, 50, 50, 50, c.luma, 150, c.luma, c.luma, c.luma, c.luma, c.luma,
                                    c.luma, 50, 50, 50, 50}))
            << &c - cases;
        EXPECT_EQ(to.at(5, 5), partner) << &c - cases;
        // Chroma row 2 belongs to luma rows 4 and 5. Columns 6 and 7 are read because columns 4
        // and 5 share a block with the emptied pixel.
        EXPECT_EQ(to.at(6, 2, 1), c.first) << &c - cases;
        EXPECT_EQ(to.at(7, 2, 1), c.second) << &c - cases;
        // Chroma row 4 belongs to luma rows 8 and 9, just below the area, and must keep its 128.
        EXPECT_EQ(to.at(6, 4, 1), 128);
    }
}

TEST(CanvasQuads, BlendKeepsCoveredPixelsCoveredAndClampsColours) {
    const Quad area = rectangle(0, 0, 4, 2);
    TestImage weights(kUint8, 8, 8), dark = frame(8, 8), bright = frame(8, 8), offsets = canvas(8, 8, 255);
    weights.set(255);
    TestImage to = canvas(8, 8, 1);
    dark.set(0);
    QPanorama4ImageFunc_blendPartial(to, area.x, area.y, dark, area.x, area.y, weights, 32768, 32768);
    // At full weight the black frame would give 0 and turn a covered pixel into an empty one, so
    // the result stops at 1.
    EXPECT_EQ(to.at(0, 0), 1);

    bright.set(200);
    // Offsets are centred on 128, so these bytes mean -128 and +127, and the luma offset of 255
    // means +127 on top of 200.
    offsets.fill([](int32_t x, int32_t) { return x % 2 ? 255 : 0; }, 1);
    const auto expectClamped = [&](int32_t darkest) {
        EXPECT_EQ(to.at(0, 0), 255);
        EXPECT_EQ(to.at(0, 0, 1), darkest);  // 100 - 128
        EXPECT_EQ(to.at(1, 0, 1), 255);      // 200 + 127
    };
    QPanorama4ImageFunc_blendPartial_wCC(to, area.x, area.y, bright, area.x, area.y, weights, 32768, 32768,
                                         offsets, 32768, 32768);
    expectClamped(0);
    to.set(1);
    // This variant ends its chroma at 1 where the exact one reaches 0, hence the parameter of
    // expectClamped.
    QPanorama4ImageFunc_blendPartial_wCC_nocare(to, area.x, area.y, bright, area.x, area.y, weights, 32768,
                                                32768, offsets, 32768, 32768);
    expectClamped(1);
}

// A canvas, a frame and two maps of the same size, with one quadrilateral for all of them. A test
// changes what it needs and then calls render(). The offsets start at 128, which corrects nothing.
struct Block {
    TestImage to = canvas(16, 8, 50), from = frame(16, 8), weights{kUint8, 16, 8},
              offsets = canvas(16, 8, 128);
    Quad area = rectangle(4, 2, 8, 4);
    // Copied from area, which therefore has to be declared before it. A test can move either one
    // alone afterwards.
    Quad source = area;

    Block() { from.set(150); }
    Status render(bool hasWeights = true, bool hasOffsets = false, int32_t width = 8) {
        // Unlike the other functions, this one takes its target as a corner and a size. The casts
        // give both branches of each conditional the pointer type.
        return QPanorama4ImageFunc_blockRender(
            to, 4, 2, width, 4, from, source.x, source.y, hasWeights ? static_cast<Image*>(weights) : nullptr,
            area.x, area.y, hasOffsets ? static_cast<Image*>(offsets) : nullptr, area.x, area.y);
    }
};

TEST(CanvasQuads, BlockBlendsThroughItsMaps) {
    Block block;
    // The map steps from 0 to 255 at column 8, in the middle of the target's columns 4 to 11.
    block.weights.fill([](int32_t x, int32_t) { return x < 8 ? 0 : 255; });
    block.to.at(5, 3) = 0;  // empties the column for both rows of the pair
    EXPECT_EQ(block.render(), kOk);
    // A weight of 0 beside others counts as 1, as luma does.
    const Bytes pair = {50, 50, 50, 50, 50, 150, 50, 51, 150, 150, 150, 150, 50, 50, 50, 50};
    EXPECT_EQ(block.to.row(2), pair);
    EXPECT_EQ(block.to.row(3), pair);
    // Rows 4 and 5 are the next pair, where nothing was emptied, so column 5 keeps its 50.
    EXPECT_EQ(block.to.row(4), (Bytes{50, 50, 50, 50, 50, 50, 50, 51, 150, 150, 150, 150, 50, 50, 50, 50}));
    // Each chroma byte follows its own column. Column 5 was emptied and takes the frame's 200,
    // while its partner in column 4 stays at 128.
    EXPECT_EQ(block.to.row(1, 1),
              (Bytes{128, 128, 128, 128, 128, 200, 128, 129, 100, 200, 100, 200, 128, 128, 128, 128}));

    Block corrected;
    corrected.weights.set(255);
    // The luma offset is 28 - 128 = -100, so 150 becomes 50. The chroma offset below is 138 - 128
    // = +10, so 100 and 200 become 110 and 210.
    corrected.offsets.set(28);
    corrected.offsets.set(138, 1);
    EXPECT_EQ(corrected.render(true, true), kOk);
    EXPECT_EQ(corrected.to.at(4, 2), 50);
    EXPECT_EQ(corrected.to.row(1, 1),
              (Bytes{128, 128, 128, 128, 110, 210, 110, 210, 110, 210, 110, 210, 128, 128, 128, 128}));
}

TEST(CanvasQuads, BlockLeavesPixelsThatTheFrameDoesNotCover) {
    for (bool hasOffsets : {false, true}) {
        Block block;
        // The target reads columns 10 to 17 of a frame with 16. Column 15 has no right neighbour,
        // so 10 to 14 remain, and target columns 4 to 8 are drawn.
        block.source = rectangle(10, 2, 8, 4);  // five columns lie inside the frame
        block.weights.set(255);
        block.offsets.set(200);
        // An empty pixel beyond the frame's end must stay empty, and must not be filled with a
        // bare offset or a neighbour's value.
        block.to.at(11, 2) = 0;
        EXPECT_EQ(block.render(true, hasOffsets), kOk);
        // With offsets of 200 the frame's 150 becomes 150 + (200 - 128) = 222.
        const int32_t drawn = hasOffsets ? 222 : 150;
        EXPECT_EQ(block.to.row(2),
                  (Bytes{50, 50, 50, 50, drawn, drawn, drawn, drawn, drawn, 50, 50, 0, 50, 50, 50, 50}));
    }
}

TEST(CanvasQuads, BlockRefusesWhatItCannotBlend) {
    Block block;
    const TestImage before = block.to;
    // Offsets without weights and a width of 129 are errors, while a width of 0 is a valid block
    // with nothing to draw. The canvas must come through all three unchanged.
    EXPECT_EQ(block.render(false, true), kInvalidArgument);
    EXPECT_EQ(block.render(true, false, 129), kInvalidArgument);
    EXPECT_EQ(block.render(true, true, 0), kOk);
    EXPECT_TRUE(block.to == before);
}

// The part of an image that a quadrilateral needs, up to its lower right end.
TestImage croppedTo(TestImage image, const Quad& needed) {
    const auto sizeOf = [](const int32_t* corners) {
        // At least two columns or rows remain behind the pixel of the farthest corner, enough for
        // its neighbour, and the size is even for the chroma pairs. A corner at 10.5 gives 10 + 4
        // = 14, one at 11.5 gives 15, cut to 14.
        return ((*std::max_element(corners, corners + 4) >> 12) + 4) & ~1;
    };
    TestImage part(image->format, sizeOf(needed.x), sizeOf(needed.y));
    for (int32_t plane = 0; plane < 2; ++plane)
        part.fill([&](int32_t x, int32_t y) { return image.at(x, y, plane); }, plane);
    return part;
}

// Blocks well inside a frame, and those whose maps are even, take short cuts.
TEST(CanvasQuads, BlocksDoNotDependOnWhatLiesAroundThem) {
    const struct {
        double zoom, roll;
        bool hasEvenMaps;
    } cases[] = {{1, 0, false},       {1.02, 0.03, false}, {0.97, -0.08, false}, {1.7, 0.01, false},
                 {0.3, -0.02, false}, {1, 0.2, false},     {2.5, 0, false},      {1.01, 0.02, true}};
    for (const auto& c : cases) {
        TestImage to(kYuv420Semiplanar, 40, 40), frame(kYuv420Semiplanar, 200, 160), weights(kUint8, 100, 80),
            offsets(kYuv420Semiplanar, 100, 80);
        to.noise(1, 40);  // some of it is empty
        frame.noise(2, c.hasEvenMaps ? 3 : 256);
        weights.noise(3);
        offsets.noise(4);
        if (c.hasEvenMaps) {
            // Full weight and zero correction everywhere: the maps are even, yet the result must
            // not depend on how much of them lies around the block.
            weights.set(255);
            offsets.set(128);
        }
        Quad source, half;
        for (int32_t i = 0; i < 4; ++i) {
            // The keystone moves the last corner alone by 0.7 pixels, so opposite sides differ and
            // the steps change from row to row.
            const double x = i % 2 * 32 * c.zoom, y = i / 2 * 32 * c.zoom, keystone = i == 3 ? 0.7 : 0;
            source.x[i] = static_cast<int32_t>(4096 * (20.3 + x - y * c.roll + keystone));
            source.y[i] = static_cast<int32_t>(4096 * (15.9 + y + x * c.roll));
            // The maps have half the frame's width and height, so the same place in them has half
            // the coordinates.
            half.x[i] = source.x[i] / 2;
            half.y[i] = source.y[i] / 2;
        }
        // No map, then weights, then weights and offsets; offsets alone would be refused.
        for (int32_t maps = 0; maps < 3; ++maps) {
            const auto render = [&](TestImage from, TestImage blend, TestImage correct) {
                // Each render works on its own copy, so both start from the same partly empty
                // canvas.
                TestImage canvas = to;
                EXPECT_EQ(QPanorama4ImageFunc_blockRender(
                              canvas, 4, 6, 32, 32, from, source.x, source.y,
                              maps > 0 ? static_cast<Image*>(blend) : nullptr, half.x, half.y,
                              maps > 1 ? static_cast<Image*>(correct) : nullptr, half.x, half.y),
                          kOk);
                return canvas;
            };
            // The cropped images end right behind the block, so a path that needs more room has to
            // give way to the careful one there. Both must produce the same bytes.
            EXPECT_TRUE(render(frame, weights, offsets) ==
                        render(croppedTo(frame, source), croppedTo(weights, half), croppedTo(offsets, half)))
                << c.zoom << " " << c.roll << " " << maps;
        }
    }
}

TEST(CanvasQuads, BlocksReadNothingBehindANarrowFrame) {
    TestImage to = canvas(32, 32), from(kYuv420Semiplanar, 4, 40, 0);
    from.set(70);
    constexpr int32_t kTop = 31 * 4096, kBottom = kTop + 2048;
    // The block reads one pixel across and half a pixel down, at row 31 of a frame four pixels
    // wide. Steps are 1/32 pixel across, and since the frame has one brightness, every mix must be
    // 70.
    const Quad source = {{0, 4096, 0, 4096}, {kTop, kTop, kBottom, kBottom}};
    EXPECT_EQ(QPanorama4ImageFunc_blockRender(to, 0, 0, 32, 32, from, source.x, source.y, nullptr, nullptr,
                                              nullptr, nullptr, nullptr, nullptr),
              kOk);
    EXPECT_EQ(to.row(31), Bytes(32, 70));
}

TEST(CanvasQuads, BlocksTakeHalfTheFrameWhereTheBlendMapEnds) {
    Block block;
    // Target and frame still match; the map is read from column 12 on, and it has 16.
    block.area = rectangle(12, 2, 8, 4);  // four columns of the map are left
    block.weights.set(255);
    EXPECT_EQ(block.render(), kOk);
    // Map columns 12 to 14 give full weight. From column 15, the map's last, the blend takes half:
    // (50 + 150) / 2 = 100.
    EXPECT_EQ(block.to.row(2),
              (Bytes{50, 50, 50, 50, 150, 150, 150, 100, 100, 100, 100, 100, 50, 50, 50, 50}));
}

TEST(CanvasQuads, EveryMachineGivesTheSameBytes) {
    TestImage to(kYuv420Semiplanar, 64, 64), from(kYuv420Semiplanar, 90, 80), weights(kUint8, 45, 40),
        offsets(kYuv420Semiplanar, 45, 40);
    to.noise(2);
    from.noise(3);
    weights.noise(4);
    offsets.noise(5);
    const Quad source = {{9000, 170000, 3000, 180000}, {8000, 15000, 150000, 140000}};
    // Halved corners address the half-size maps in blockRender. The other functions take the scale
    // 16384 instead of map corners.
    Quad half = source;
    for (int32_t i = 0; i < 4; ++i) half.x[i] /= 2, half.y[i] /= 2;
    for (int32_t part = 0; part < 4; ++part) {
        // The parts are the four quarters of one canvas, so a single hash covers four functions.
        // The block is 31 wide, so an odd width is covered as well.
        const int32_t left = part % 2 * 32, top = part / 2 * 32;
        const Quad target = rectangle(left, top, 32, 32);
        if (part == 0)
            QPanorama4ImageFunc_blockRender(to, left, top, 31, 32, from, source.x, source.y, weights, half.x,
                                            half.y, offsets, half.x, half.y);
        if (part == 1)
            QPanorama4ImageFunc_blendPartial_wCC(to, target.x, target.y, from, source.x, source.y, weights,
                                                 16384, 16384, offsets, 16384, 16384);
        if (part == 2)
            QPanorama4ImageFunc_blendPartial_wCC_nocare(to, target.x, target.y, from, source.x, source.y,
                                                        weights, 16384, 16384, offsets, 16384, 16384);
        if (part == 3)
            QPanorama4ImageFunc_blendPartial_nocare2(to, target.x, target.y, from, source.x, source.y,
                                                     weights, 16384, 16384);
    }
    EXPECT_EQ(to.hash(), 1436761106u);
}

}  // namespace
}  // namespace KAV_ENGINE
