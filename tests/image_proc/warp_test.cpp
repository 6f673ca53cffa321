#include "image_proc/warp.h"

#include "image_proc/image_proc_test.h"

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
            const double w = kTilted[6] * x + kTilted[7] * y + 1;
            const double sx = (kTilted[0] * x + kTilted[1] * y + kTilted[2]) / w;
            const double sy = (kTilted[3] * x + kTilted[4] * y + kTilted[5]) / w;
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

TEST_F(Warp, CopiesThroughTheIdentity) {
    for (const ImageFormat format : {kUint8, kInt32, kBgra8888, kYvu420Semiplanar}) {
        TestImage src(format, 150, 60), dst(format, 150, 60);
        ASSERT_EQ(kOk, ImageProc_render(&proc_, dst, src.noise(3), kIdentity));
        EXPECT_EQ(src.plane(), dst.plane()) << format;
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
