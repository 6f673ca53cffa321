// Blocks against plain loops.
#include "qpanorama4/canvas/quads.h"

#include <algorithm>

#include "support/plain_samples.h"

namespace KAV_ENGINE {
namespace {

// Both are even, so the block begins on a whole chroma pair and a whole chroma row.
constexpr int32_t kLeftEdge = 4, kTopEdge = 2;  // of the block in its canvas

// A frame or a map, and the corners of a block in it.
struct Sampled {
    // Corners in the order top left, top right, bottom left, bottom right, with 12 fraction bits.
    Quad quad;
    QPanorama4BlockSteps steps;
    FencedImage image;

    // The path of one of the two rows in a pair of rows. Corners have 12 fraction bits and paths
    // 15, hence the factor 8: 4096 becomes 32768, one pixel. The second row starts half a pair's
    // step further on and has a step of its own, and both steps grow from pair to pair.
    LinePath line(int32_t pair, int32_t row) const {
        const QPanorama4BlockSteps& s = steps;
        return {quad.x[0] * 8 + pair * s.pairStepX + row * (s.pairStepX >> 1),
                quad.y[0] * 8 + pair * s.pairStepY + row * (s.pairStepY >> 1),
                (row ? s.dx1 : s.dx0) + pair * s.stepGrowX, (row ? s.dy1 : s.dy0) + pair * s.stepGrowY};
    }
    // Both rows of a pair share one line of chroma, which follows the first row. Chroma has half
    // the size, so the start is halved; the step stays, because one chroma pair stands for two
    // pixels. x counts bytes, so x / 2 is the pair.
    LinePath pairAt(int32_t pair, int32_t x) const {
        const LinePath luma = line(pair, 0);
        return LinePath{luma.x >> 1, luma.y >> 1, luma.dx, luma.dy}.from(x / 2);
    }

    // A result of 0 stands for an empty pixel, so a covered one is raised to at least 1. `outside`
    // lets the caller tell a missing sample from both.
    int32_t luma(int32_t pair, int32_t row, int32_t x, int32_t outside) const {
        const PlainPlane plane = PlainPlane::first(image);
        const LinePath at = line(pair, row).from(x);
        if (!plane.holds(at, 1, 1)) return outside;
        return plane.isEmptyAround(at) ? 0 : std::max(plane.coarse(at), 1);
    }
    // The counterpart without bounds: it needs a path that stays inside the image, does not look
    // for empty pixels and gives at least 1. Steps from 0 to below 57344, 1.75 pixels, may be
    // drawn in groups, and a negative sample means that this pixel was not.
    int32_t uncheckedLuma(int32_t pair, int32_t row, int32_t x, int32_t width) const {
        const PlainPlane plane = PlainPlane::first(image);
        const LinePath path = line(pair, row);
        const int32_t sample = plane.ifGrouped(path, x, path.dx >= 0 && path.dx < 57344 ? width : 0);
        return std::max(sample >= 0 ? sample : plane.coarse(path.from(x)), 1);
    }
    int32_t nearestChroma(int32_t pair, int32_t x, int32_t outside) const {
        const PlainPlane plane = PlainPlane::chroma(image, x % 2);
        const LinePath at = pairAt(pair, x).centred();
        return plane.holds(at) ? plane.under(at) : outside;
    }
    int32_t chromaOffset(int32_t pair, int32_t x) const {
        const PlainPlane plane = PlainPlane::chroma(image, x % 2);
        const LinePath at = pairAt(pair, x);
        // At the last row or column the neighbours are missing and the nearest sample has to do.
        // Beyond that 128 is neutral, since blendPlainly takes 128 off the offset again.
        return plane.holds(at, 1, 1) ? plane.fine(at) : plane.holds(at) ? plane.under(at) : 128;
    }
};

// An image that ends close behind a block, or with `leastRoom` below 0 maybe within it. It is noise, or
// `even` but for a pixel or two.
Sampled sampledAtRandom(Dice& dice, ImageFormat format, int32_t width, int32_t height, double scale,
                        int32_t leastRoom, int32_t even = -1) {
    const double zoom = scale * dice.zoom(), slope = scale * dice.slope();
    // A slope moves the lower corners to the left when positive and the right corners up when
    // negative. The margin grows by that much, so with `leastRoom` at 0 or more no corner falls
    // below 0.
    const double left = dice.between(leastRoom, 4) + std::max(slope * height, 0.0),
                 top = dice.between(leastRoom, 4) - std::min(slope * width, 0.0);
    Quad quad;
    for (int32_t i = 0; i < 4; ++i) {
        const int32_t x = i % 2 * width, y = i / 2 * height;
        // The small random shift differs between the corners, so opposite sides are not quite
        // parallel and the steps change from one pair of rows to the next.
        quad.x[i] = toInt32(4096 * (left + x * zoom - y * slope + dice.between(0, 0.2)));
        quad.y[i] = toInt32(4096 * (top + y * scale + x * slope + dice.between(0, 0.2)));
    }
    QPanorama4BlockSteps steps;
    // The steps come from the function that belongs to the renderer, so the plain loops check what
    // is drawn with them and not the steps themselves.
    EXPECT_EQ(QPanorama4ImageFunc_blockRenderSteps(&steps, quad.x, quad.y, width, height), kOk);

    const auto reach = [&](const int32_t* corners, int32_t mostRoom) {
        // Whole part of the farthest corner, plus one for the neighbour and one to make it a size.
        // A negative `leastRoom` can take that away again.
        return std::max((*std::max_element(corners, corners + 4) >> 12) + 2 + dice.roll(leastRoom, mostRoom),
                        2);
    };
    const int32_t size[] = {reach(quad.x, dice.oneIn(2) ? 2 : 16), reach(quad.y, 24)};
    TestImage image(format, size[0], size[1]);
    image.noise(size[0], dice.oneIn(4) ? 2 : 256);
    if (even >= 0) {
        image.set(static_cast<uint8_t>(even));
        for (int32_t i = dice.roll(0, 2); i > 0; --i) {
            const int32_t plane = format == kUint8 ? 0 : dice.roll(0, 1), x = dice.roll(0, size[0] - 1);
            image.at(x, dice.roll(0, size[1] - 1) >> plane, plane) = 0;
        }
        if (format != kUint8)
            image.fill([&](int32_t x, int32_t y) { return image.at(x, y, 1) ? even : 0; }, 1);
    }
    return {quad, steps, FencedImage(image)};
}

// Either map may be null.
void blendPlainly(TestImage& canvas, int32_t width, int32_t pair, const Sampled& frame,
                  const Sampled* weights, const Sampled* colours, bool testsBounds) {
    const int32_t y = kTopEdge + 2 * pair;
    // Chroma is written in pairs, so without weights an odd width gets one byte more: 6 for a
    // width of 5. With weights it ends at 5.
    for (int32_t x = 0; x < (weights ? width : alignUp(width, 2)); ++x) {
        // Has to be read before the blends below overwrite these two pixels. If either of them is
        // empty, the frame goes in at full share.
        const bool isCovered = canvas.at(kLeftEdge + x, y) && canvas.at(kLeftEdge + x, y + 1);
        // Turns a weight of 0..255 into a share of 0..128: 255 gives 128. Pixels outside the map
        // count as 128, which gives 64, one half.
        const int32_t share = weights && isCovered ? (weights->luma(pair, 0, x, 128) + 1) >> 1 : 128;
        // A negative sample lies outside the frame and leaves the byte alone. A colour offset is
        // measured from 128 and the sum is held to 1..255, so 250 with offset 140 gives 255, and a
        // correction cannot make a pixel empty.
        const auto blend = [&](uint8_t& byte, int32_t sample, int32_t offset) {
            if (sample >= 0)
                byte = mixed(colours ? std::clamp(sample + offset - 128, 1, 255) : sample, byte, share);
        };
        // Both rows use the weight and the colour found for the first one.
        for (int32_t row = 0; row < 2 && x < width; ++row) {
            blend(canvas.at(kLeftEdge + x, y + row),
                  testsBounds ? frame.luma(pair, row, x, -1) : frame.uncheckedLuma(pair, row, x, width),
                  colours ? colours->luma(pair, 0, x, 128) : 0);
        }
        blend(canvas.at(kLeftEdge + x, y / 2, 1), frame.nearestChroma(pair, x, -1),
              colours ? colours->chromaOffset(pair, x) : 0);
    }
}

TEST(CanvasBlocks, GiveTheBytesOfPlainLoops) {
    for (int32_t round = 0; round < 2 * kRounds; ++round) {
        Dice dice(round);
        const bool testsBounds = !dice.oneIn(4), hasEvenMaps = dice.oneIn(4);
        const int32_t width = dice.oneIn(2) ? 32 * dice.roll(1, 2) : dice.roll(1, 128),
                      height = dice.roll(2, 36);
        // The function without bounds gets at least 2 pixels of room, as it must not leave the
        // frame. The two maps below may end within the block in either case.
        const Sampled frame =
            sampledAtRandom(dice, kYuv420Semiplanar, width, height, 1, testsBounds ? -2 : 2);
        // An even 255 means full share and an even 128 in the other map means no correction, apart
        // from the few emptied pixels.
        const Sampled blend = sampledAtRandom(dice, kUint8, width, height, 0.3, -1, hasEvenMaps ? 255 : -1);
        const Sampled correct =
            sampledAtRandom(dice, kYuv420Semiplanar, width, height, 0.3, -1, hasEvenMaps ? 128 : -1);
        // Of four rounds the first has no maps, the second only weights, and the last two have
        // both.
        const Sampled *weights = round % 4 > 0 ? &blend : nullptr,
                      *colours = round % 4 > 1 ? &correct : nullptr;
        // An odd height is drawn up to the next even one, and the rows below that have to stay
        // untouched.
        TestImage canvas(kYuv420Semiplanar, kLeftEdge + alignUp(width, 2), kTopEdge + height + 3, kWideGap);
        TestImage expected = canvas.noise(2, 40);  // some of it is empty

        const auto imageOf = [](const Sampled* map) {
            return map ? static_cast<const Image*>(map->image) : nullptr;
        };
        const auto render =
            testsBounds ? QPanorama4ImageFunc_blockRender : QPanorama4ImageFunc_blockRender_nocare;
        ASSERT_EQ(render(canvas, kLeftEdge, kTopEdge, width, height, frame.image, frame.quad.x, frame.quad.y,
                         imageOf(weights), blend.quad.x, blend.quad.y, imageOf(colours), correct.quad.x,
                         correct.quad.y),
                  kOk);
        for (int32_t pair = 0; 2 * pair < height; ++pair)
            blendPlainly(expected, width, pair, frame, weights, colours, testsBounds);
        ASSERT_TRUE(haveSameBytes(canvas, expected)) << "round " << round;
    }
}

}  // namespace
}  // namespace KAV_ENGINE
