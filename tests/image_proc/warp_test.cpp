#include "image_proc/warp.h"

#include "image_proc/image_proc_test.h"
#include "image_proc/warp_region.h"
#include "support/plain_samples.h"

namespace KAV_ENGINE {
namespace {

using Bytes = std::vector<uint8_t>;

class Warp : public ImageProcTest {
  protected:
    static constexpr int32_t kOne = 32768;

    // Warps the rectangle at the origin of `dst` from the upright source rectangle between two Q15 points.
    Status fromRectangle(Image* dst, const Image* src, int32_t left, int32_t top, int32_t right,
                         int32_t bottom) {
        const int32_t dstX[] = {0, 0, dst->width * kOne, dst->width * kOne};
        const int32_t dstY[] = {0, dst->height * kOne, 0, dst->height * kOne};
        const int32_t srcX[] = {left, left, right, right}, srcY[] = {top, bottom, top, bottom};
        return ImageProc_render_with4Points(&proc_, dst, dstX, dstY, src, srcX, srcY);
    }
};

constexpr double kIdentity[] = {1, 0, 0, 0, 1, 0, 0, 0, 1};
constexpr double kTilted[] = {0.9, 0.12, 3, -0.1, 0.95, 9, 0.0004, 0.0003, 1};

std::pair<double, double> tilted(int32_t x, int32_t y) {
    const double w = kTilted[6] * x + kTilted[7] * y + 1;
    return {(kTilted[0] * x + kTilted[1] * y + kTilted[2]) / w,
            (kTilted[3] * x + kTilted[4] * y + kTilted[5]) / w};
}

TEST_F(Warp, GivesTheSameBytesOnWorkersAndBetweenGaps) {
    for (const ImageFormat format : {kUint8, kYuv420Semiplanar, kInt32, kRgba8888}) {
        for (const int32_t options : {0b0000, 0b0111, 0b1011, 0b0110}) {
            const int32_t flags[] = {options & 1, options >> 1 & 1, options >> 2 & 1, options >> 3 & 1};
            TestImage src(format, 151, 140), padded(format, 151, 140, 7), dst(format, 171, 163),
                banded(format, 171, 163, 7);
            ASSERT_EQ(kOk, ImageProc_render_wParam(&proc_, flags, dst.noise(7), src.noise(1), kTilted));
            ASSERT_EQ(kOk,
                      ImageProc_render_wParam(&parallel_, flags, banded.noise(7), padded.noise(1), kTilted));
            EXPECT_EQ(dst.bytes(), banded.bytes()) << format << " " << options;
        }
    }
}

// A smooth source shows every misplaced pixel: its value tells where it comes from.
TEST_F(Warp, TakesEachPixelFromItsPlace) {
    constexpr int32_t kSide = 240;
    TestImage src(kUint8, kSide, kSide), ints(kInt32, kSide, kSide);
    Bytes samples;
    std::vector<int32_t> wide;
    for (int32_t y = 0; y < kSide; ++y) {
        for (int32_t x = 0; x < kSide; ++x) {
            samples.push_back(static_cast<uint8_t>((x + y) / 2));
            wide.push_back((x * 1000 + y) * 1000);
        }
    }
    TestImage dst(kUint8, 200, 200), wideDst(kInt32, 200, 200);
    ASSERT_EQ(kOk, ImageProc_render(&parallel_, dst, src.set(samples), kTilted));
    ASSERT_EQ(kOk, ImageProc_render(&parallel_, wideDst, ints.set(wide), kTilted));
    const Bytes result = dst.plane();
    const std::vector<int32_t> wideResult = wideDst.plane<int32_t>();
    int32_t drawn = 0;
    for (int32_t y = 0; y < 200; ++y) {
        for (int32_t x = 0; x < 200; ++x) {
            const auto [sx, sy] = tilted(x, y);
            const int32_t at = y * 200 + x;
            if (sx < 2 || sy < 2 || sx > kSide - 10 || sy > kSide - 10) {
                EXPECT_TRUE((sx > -2 && sy > -2) || result[at] == 0);
                continue;
            }
            ++drawn;
            // Inside a block the corners are mixed linearly: up to two pixels beside the exact place.
            ASSERT_NEAR((sx + sy) / 2, result[at], 2.0) << x << " " << y;
            ASSERT_NEAR((sx * 1000 + sy) * 1000, wideResult[at], 2e6) << x << " " << y;
        }
    }
    EXPECT_GT(drawn, 20000);
}

// The same for chroma: the first byte of a pair tells its column, the second its row.
TEST_F(Warp, TakesEachPairFromItsPlace) {
    TestImage src(kYuv420Semiplanar, 240, 240), dst(kYuv420Semiplanar, 200, 200);
    src.fill([](int32_t x, int32_t y) { return x % 2 ? 2 * y : x; }, 1);
    for (const int32_t interpolates : {0, 1}) {
        const int32_t options[] = {1, 1, interpolates, 0};
        ASSERT_EQ(kOk, ImageProc_render_wParam(&parallel_, options, dst.noise(), src, kTilted));
        for (int32_t y = 0; y < 200; y += 2) {
            for (int32_t x = 0; x < 200; ++x) {
                const auto [sx, sy] = tilted(x & ~1, y);
                const int32_t found = dst.at(x, y / 2, 1);
                if (sy < -2) {
                    ASSERT_EQ(128, found) << x << " " << y;
                } else if (sy > 4) {
                    ASSERT_NEAR((x % 2 ? sy : sx) - 1 + interpolates, found, 3.5) << x << " " << y;
                }
            }
        }
    }
}

// A row of an 8-bit block, sample by sample.
struct PlainRow {
    const Image* src;
    const WarpBlock& block;
    WarpRow row;
    ImageProcRenderParam flags;

    LinePath at(int32_t x) const {
        const WarpRow r = row.from(x - block.left);
        return {static_cast<int32_t>(r.x), static_cast<int32_t>(r.y), static_cast<int32_t>(r.dx),
                static_cast<int32_t>(r.dy)};
    }

    // Column `x` of a run from `begin` to `end`.
    int32_t interpolated(int32_t x, int32_t begin, int32_t end) const {
        const PlainPlane luma = PlainPlane::first(src);
        if (row.dx > 65534 || x >= end - (end - begin) % 8) return luma.fine(at(x));
        const int32_t sample = luma.ifGrouped(at(begin), x - begin, end - begin, 0);
        return sample >= 0 ? sample : luma.coarse(at(x));
    }
    int32_t copied(int32_t x, int32_t begin, int32_t end) const {
        const PlainPlane luma = PlainPlane::first(src);
        const int32_t n = (x - begin) % 8;
        const LinePath first = at(x - n);
        if (row.dx > 65534 || x - n + 8 > end || !luma.keepsRows(first)) return luma.under(at(x));
        return luma.at(((first.x >> 8) + ((128 + n * first.dx) >> 8)) >> 7, first.y >> 15);
    }

    void drawLuma(uint8_t* out) const {
        const WarpRegions r = findRegions(row, lumaLimits(src), block);
        for (int32_t x = block.left; x < block.right; ++x) {
            if (flags.bilinear && x >= r.linearBegin && x < r.linearEnd) {
                out[x] = toByte(interpolated(x, r.linearBegin, r.linearEnd));
            } else if (x < r.begin || x >= r.end || flags.edgeAsOutside) {
                if (flags.fillOutside) out[x] = 0;
            } else if (flags.bilinear && x < r.linearBegin) {
                out[x] = toByte(PlainPlane::first(src).under(at(x)));
            } else {
                out[x] = toByte(copied(x, flags.bilinear ? r.linearEnd : r.begin, r.end));
            }
        }
    }

    LinePath pairAt(int32_t x) const { return {at(x).x >> 1, at(x).y >> 1, at(x).dx, at(x).dy}; }

    // Returns the column behind the pairs that it has drawn: four with the 5-bit weights of the first, or
    // one.
    int32_t interpolatePairs(uint8_t* out, int32_t x, int32_t end) const {
        const LinePath p = pairAt(x);
        const int32_t ex = (32768 - (p.x & 32767)) >> 10, ey = (32768 - (p.y & 32767)) >> 10;
        const bool follow = (p.from(4).x >> 15) - (p.x >> 15) == 4 && p.from(4).y >> 15 == p.y >> 15;
        const int32_t bytes = follow && x + 8 < end ? 8 : 2;
        for (int32_t i = 0; i < bytes; ++i) {
            const PlainPlane chroma = PlainPlane::chroma(src, i % 2);
            const auto down = [&](int32_t n) {
                const int32_t column = (p.x >> 15) + n;
                return (chroma.at(column, p.y >> 15) * ey + chroma.at(column, (p.y >> 15) + 1) * (32 - ey) +
                        4) >>
                       3;
            };
            out[x + i] = toByte(x + 8 < end ? (down(i / 2) * ex + down(i / 2 + 1) * (32 - ex) + 64) >> 7
                                            : chroma.fine(p));
        }
        return x + bytes;
    }

    void drawChroma(uint8_t* out) const {
        WarpRegions r = findRegions(row, chromaLimits(src), block);
        const int32_t odd = block.liesWellInside ? 1 : 0;  // a last half pair is drawn only there
        r = {alignUp(r.begin, 2), alignUp(r.linearBegin, 2), (r.linearEnd + odd) & ~1, (r.end + odd) & ~1};
        const bool interpolates = flags.bilinearChroma && (flags.bilinear || !block.liesWellInside);
        for (int32_t x = block.left; x < alignUp(block.right, 2);) {
            if (interpolates && x >= r.linearBegin && x < r.linearEnd) {
                x = interpolatePairs(out, x, r.linearEnd);
                continue;
            }
            if (x >= r.begin && x < r.end) {
                out[x] = toByte(PlainPlane::chroma(src, x % 2).under(pairAt(x & ~1)));
            } else if (flags.fillOutside) {
                out[x] = 128;
            }
            ++x;
        }
    }
};

TEST_F(Warp, GivesTheBytesOfPlainLoops) {
    for (int32_t round = 0; round < 2 * kRounds; ++round) {
        Dice dice(round);
        const ImageProcRenderParam flags = {!dice.oneIn(4), dice.oneIn(2), dice.oneIn(2), dice.oneIn(8)};
        const WarpArea area = {2, 1, 2 + dice.roll(1, 150), 5};
        const int32_t width = area.right - area.left;
        const int32_t across = toInt32(width * dice.zoom() * kOne),
                      down = toInt32(width * dice.slope() * kOne);
        const WarpCorner a = {dice.roll(-2 * kOne, 6 * kOne), dice.roll(-kOne, 4 * kOne) - std::min(down, 0)};
        const WarpCorner b = {a.x + dice.roll(-kOne, kOne), a.y + 4 * kOne};
        const ImageProcRenderQuad from = {a, b, {a.x + across, a.y + down}, {b.x + across, b.y + down}};
        const ImageProcRenderQuad to = {
            {area.left * kOne, area.top * kOne}, {0, area.bottom * kOne}, {area.right * kOne, 0}, {}};
        const int32_t size[] = {std::max(across / kOne + dice.roll(-2, 20), 2),
                                std::abs(down) / kOne + dice.roll(4, 24)};
        const FencedImage src(TestImage(kYuv420Semiplanar, size[0], size[1]).noise(round));
        TestImage dst(kYuv420Semiplanar, area.right, 8, kWideGap);
        TestImage expected = dst.noise(2);

        ASSERT_EQ(kOk, ImageProc_renderBlockUint8(dst, &to, src, &from, &flags));
        const WarpBlock block(area, from, src);
        for (int32_t y = area.top; y < area.bottom; ++y) {
            const PlainRow row = {src, block, block.row(y), flags};
            row.drawLuma(rowOf(expected, y));
            if (y % 2 == 0) row.drawChroma(rowOf(expected, y / 2, 1));
        }
        ASSERT_TRUE(haveSameBytes(dst, expected)) << "round " << round;
    }
}

TEST_F(Warp, DrawsBlocksOfEachKindOfSource) {
    const std::pair<ImageFormat, decltype(&ImageProc_renderBlockUint8)> kinds[] = {
        {kUint8, ImageProc_renderBlockUint8},
        {kArgb8888, ImageProc_renderBlockUint8888},
        {kInt32, ImageProc_renderBlockInt32},
        {kUint16, ImageProc_renderBlockUint16}};
    const ImageProcRenderQuad all = {{0, 0}, {0, 3 * kOne}, {20 * kOne, 0}, {20 * kOne, 3 * kOne}};
    const ImageProcRenderParam flags = {.bilinear = true};
    for (const auto& [format, ownSampler] : kinds) {
        TestImage src(format, 20, 3), dst = src;
        src.noise();
        for (const auto& [other, sampler] : kinds)
            EXPECT_EQ(other == format ? kOk : kInvalidArgument, sampler(dst, &all, src, &all, &flags));
        EXPECT_TRUE(dst == src) << format;
    }
}

TEST_F(Warp, ProjectsPointsUpToItsReach) {
    constexpr double kMatrix[] = {4, 0, 0, 0, 1, -3, 0, -0.25, 1};
    WarpCorner out = {};
    const auto project = [&](WarpCorner in) { return ImageProc_projectPointQ15(&out, &in, kMatrix); };
    EXPECT_EQ(kOk, project({1 << 28, 0}));
    EXPECT_EQ(kOk, project({kOne / 2, 2 * kOne}));
    EXPECT_EQ(kFailure, project({(1 << 28) + 1, 0}));
    EXPECT_EQ(kFailure, project({0, 4 * kOne}));
    EXPECT_EQ(4 * kOne, out.x);
    EXPECT_EQ(-2 * kOne + 1, out.y) << "half a unit is added, and the sum truncated";
}

TEST_F(Warp, CopiesThroughTheIdentity) {
    for (const ImageFormat format : {kUint8, kInt32, kBgra8888, kYvu420Semiplanar}) {
        TestImage src(format, 150, 60), dst(format, 150, 60);
        ASSERT_EQ(kOk, ImageProc_render(&proc_, dst, src.noise(3), kIdentity));
        EXPECT_EQ(src.plane(), dst.plane()) << format;
        if (format != kYvu420Semiplanar) continue;
        for (int32_t y = 0; y < 29; ++y)  // chroma ends two or three pairs and one row early
            for (int32_t x = 0; x < 146; ++x) ASSERT_EQ(src.at(x, y, 1), dst.at(x, y, 1)) << x << " " << y;
    }
}

// The last columns inside the source come one region further out than their place alone would say.
TEST_F(Warp, EndsItsRegionsOneColumnEarly) {
    TestImage src(kUint8, 40, 40), dst(kUint8, 8, 1), skipping(kUint8, 8, 1);
    Bytes samples;
    for (int32_t i = 0; i < 1600; ++i) samples.push_back(static_cast<uint8_t>(100 + i % 40));
    src.set(samples);
    ASSERT_EQ(kOk, fromRectangle(dst, src, 36 * kOne + kOne / 2, 20 * kOne, 44 * kOne + kOne / 2, 21 * kOne));
    EXPECT_EQ((Bytes{136, 137, 138, 0, 0, 0, 0, 0}), (dst.plane())) << "the first is interpolated, truncated";

    // From right to left nothing is drawn.
    const Bytes before = skipping.noise(1).plane();
    ASSERT_EQ(kOk, fromRectangle(skipping, src, 30 * kOne, 20 * kOne, 22 * kOne, 21 * kOne));
    EXPECT_EQ(before, skipping.plane());
}

// A rotation so slight that a group's second row gets a weight just below 0.
TEST_F(Warp, KeepsBlackAboveABrightRow) {
    TestImage src(kUint8, 64, 64), dst(kUint8, 32, 1);
    Bytes samples(64 * 64, 0);
    std::fill(samples.begin() + 21 * 64, samples.begin() + 22 * 64, 255);
    src.set(samples);
    const int32_t dstX[] = {0, 0, 32 * kOne, 32 * kOne}, dstY[] = {0, kOne, 0, kOne};
    const int32_t srcX[] = {10 * kOne, 10 * kOne, 42 * kOne, 42 * kOne};
    const int32_t srcY[] = {20 * kOne + 180, 21 * kOne + 180, 20 * kOne - 460, 21 * kOne - 460};
    ASSERT_EQ(kOk, ImageProc_render_with4Points(&proc_, dst, dstX, dstY, src, srcX, srcY));
    for (const uint8_t sample : dst.plane()) EXPECT_LE(sample, 2);
}

TEST_F(Warp, RefusesWhatItCannotSample) {
    TestImage luma(kUint8, 64, 64), words(kUint16, 64, 64), rgba(kRgba8888, 64, 64),
        yuv(kYuv420Semiplanar, 64, 64);
    EXPECT_EQ(kFailure, ImageProc_render(&proc_, words, words, kIdentity));
    EXPECT_EQ(kOk, fromRectangle(words, TestImage(kUint16, 64, 64), 0, 0, 64 * kOne, 64 * kOne));
    EXPECT_EQ(kOutOfMemory, fromRectangle(rgba, rgba, 0, 0, 64 * kOne, 64 * kOne));
    EXPECT_EQ(kInvalidArgument, ImageProc_render(&proc_, luma, rgba, kIdentity));
    EXPECT_EQ(kInvalidArgument, ImageProc_render(&proc_, yuv, luma, kIdentity)) << "no chroma to sample";
    const int32_t dstX[] = {0, 0, 65 * kOne, 65 * kOne}, dstY[] = {0, kOne, 0, kOne};
    EXPECT_EQ(kInvalidArgument, ImageProc_render_with4Points(&proc_, luma, dstX, dstY, luma, dstX, dstY));

    // Blocks that cannot be projected stay as they are.
    const Bytes before = luma.noise(1).plane();
    for (const double w : {-1.0, 0.0, std::numeric_limits<double>::quiet_NaN()}) {
        const double behind[] = {1, 0, 0, 0, 1, 0, 0, 0, w};
        EXPECT_EQ(kOk, ImageProc_render(&proc_, luma, TestImage(kUint8, 64, 64), behind));
        EXPECT_EQ(before, luma.plane());
    }
}

}  // namespace
}  // namespace KAV_ENGINE
