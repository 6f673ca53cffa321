#include <algorithm>

#include "image_proc/image_proc_test.h"
#include "support/plain_samples.h"

namespace KAV_ENGINE {
namespace {

using Bytes = std::vector<uint8_t>;

class Resize : public ImageProcTest {
  protected:
    template <class Sample>
    std::vector<Sample> resize(ImageFormat format, int32_t width, int32_t height,
                               const std::vector<Sample>& samples, int32_t newWidth, int32_t newHeight) {
        TestImage src(format, width, height), dst(format, newWidth, newHeight);
        src.set(samples);
        EXPECT_EQ(kOk, ImageProc_resizeImage(&proc_, dst, src));
        return dst.plane<Sample>();
    }
};

TEST_F(Resize, AlignsCentresAndRepeatsEdges) {
    EXPECT_EQ((Bytes{0, 64, 191, 255}), resize<uint8_t>(kUint8, 2, 1, {0, 255}, 4, 1));
    EXPECT_EQ((Bytes{15, 35}), resize<uint8_t>(kUint8, 4, 1, {10, 20, 30, 40}, 2, 1));
    EXPECT_EQ((Bytes{0, 0, 13, 38, 63, 88, 100, 100}), resize<uint8_t>(kUint8, 1, 2, {0, 100}, 1, 8));
    EXPECT_EQ((Bytes{0, 100, 64, 125, 191, 175, 255, 200}),
              resize<uint8_t>(kUint88, 2, 1, {0, 100, 255, 200}, 4, 1));
    EXPECT_EQ(Bytes(40000, 7), resize<uint8_t>(kUint8, 1, 1, {7}, 40000, 1));
    EXPECT_EQ((std::vector<float>{0, 0.25f, 0.75f, 1}), resize<float>(kFloat, 2, 1, {0, 1}, 4, 1));
    EXPECT_EQ((std::vector<int32_t>{-2000000000, -1000000000, 1000000000, 2000000000}),
              resize<int32_t>(kInt32, 2, 1, {-2000000000, 2000000000}, 4, 1));
}

// Columns 1 to 8 form a group with 7-bit weights, which gives 116 in column 4 where 15 bits give 117; and a
// group of columns takes 7-bit weights between rows.
TEST_F(Resize, RoundsGroupsOfEightByTheirOwnRule) {
    EXPECT_EQ((Bytes{0, 21, 53, 85, 116, 148, 180, 212, 90, 20, 51, 83, 115, 147, 179, 210, 140, 18, 50, 71}),
              resize<uint8_t>(kUint8, 12, 1, {0, 53, 106, 159, 212, 9, 62, 115, 168, 221, 18, 71}, 20, 1));
    for (const int32_t width : {7, 8}) {
        Bytes samples(width, 0);
        samples.resize(2 * width, 255);
        const Bytes result = resize(kUint8, width, 2, samples, width, 5);
        EXPECT_EQ(width == 8 ? 26 : 25, result[width]);
        EXPECT_EQ(128, result[2 * width]);
    }
}

// Column `x` of a row that is stretched to `width`; of pairs, with five fraction bits.
int32_t stretched(const PlainPlane& src, int32_t row, int32_t x, int32_t width) {
    const int32_t step = src.width * 32768 / width, start = (src.width - width) * 32768 / (2 * width);
    const int32_t position = std::clamp(start + x * step, 0, (src.width - 1) * 32768);
    const int32_t left = start < 0 ? (step - 1 - start) / step : 0, first = x - (x - left) % 8;
    if (src.channels == 1 && width >= src.width && x >= left && first < width - 262144 / step) {
        const int32_t at = ((start + first * step) >> 8) + (((x - first) * step + 128) >> 8);
        return mixed(src.at((at >> 7) + 1, row), src.at(at >> 7, row), at & 127);
    }
    const int32_t weight = position & 32767;
    const int32_t sum =
        src.at(position >> 15, row) * (32768 - weight) + src.at((position >> 15) + 1, row) * weight;
    return src.channels == 1 ? (sum + 16384) >> 15 : (sum + 512) >> 10;
}

int32_t resized(const PlainPlane& src, int32_t x, int32_t y, int32_t width, int32_t height) {
    const int32_t position = ((2 * y + 1) * src.height - height) * 32768 / (2 * height),
                  weight = position & 32767;
    const auto line = [&](int32_t row) {
        return stretched(src, std::clamp(row, 0, src.height - 1), x, width);
    };
    const int32_t a = line(position >> 15), b = line((position >> 15) + 1);
    const int32_t sum = a * (32768 - weight) + b * weight, half = (weight + 2) >> 1;
    if (src.channels == 1) return x < (width & ~7) ? mixed(b, a, (weight + 128) >> 8) : (sum + 16384) >> 15;
    return x < (width & ~3) ? ((a * (16384 - half) >> 15) + (b * half >> 15) + 8) >> 4 : (sum + 524288) >> 20;
}

TEST_F(Resize, GivesTheBytesOfPlainLoops) {
    for (int32_t round = 0; round < kRounds; ++round) {
        Dice dice(round);
        const int32_t channels = 1 + round % 2, width = dice.roll(1, 200), height = dice.roll(2, 6);
        const ImageFormat format = channels == 1 ? kUint8 : kUint88;
        const int32_t size[] = {std::max(toInt32(width * dice.zoom()), 1), height + (dice.oneIn(2) ? 3 : -1)};
        const FencedImage src(TestImage(format, size[0], size[1]).noise(round));
        TestImage dst(format, width, height, kWideGap), expected = dst;
        ASSERT_EQ(kOk, ImageProc_resizeImage(&proc_, dst, src));
        expected.fill([&](int32_t x, int32_t y) {
            return resized(PlainPlane::first(src, x % channels), x / channels, y, width, height);
        });
        ASSERT_TRUE(haveSameBytes(dst, expected)) << "round " << round;
    }
}

TEST_F(Resize, TruncatesTheOtherChannelOrders) {
    const Bytes samples = {10, 20, 30, 40, 13, 25, 37, 49};
    EXPECT_EQ((Bytes{10, 20, 30, 40, 11, 21, 32, 42, 12, 24, 35, 47, 13, 25, 37, 49}),
              resize(kRgba8888, 2, 1, samples, 4, 1));
    EXPECT_EQ((Bytes{10, 20, 30, 40, 10, 21, 31, 42, 12, 23, 35, 46, 13, 25, 37, 49}),
              resize(kBgra8888, 2, 1, samples, 4, 1));
}

TEST_F(Resize, RefusesFormatsThatDoNotFit) {
    TestImage luma(kUint8, 4, 4), rgb(kRgb888, 8, 8), semiplanar(kYuv420Semiplanar, 8, 8);
    TestImage planar(kYuv422Planar, 4, 4), planarSource(kYuv422Planar, 8, 8);
    EXPECT_EQ(kInvalidArgument, ImageProc_resizeImage(&proc_, luma, rgb));
    EXPECT_EQ(kUnsupported, ImageProc_resizeImage(&proc_, TestImage(kRgb565, 4, 4), rgb));
    EXPECT_EQ(kPlanarYuvRoutes ? kOk : kUnsupported, ImageProc_resizeImage(&proc_, planar, planarSource));

    semiplanar.noise(3);
    const Bytes chroma = semiplanar.plane(1);
    EXPECT_EQ(kOk, ImageProc_resizeImage(&proc_, semiplanar, luma.noise(4)));
    EXPECT_EQ(chroma, semiplanar.plane(1)) << "a source without chroma gives the luma only";
}

TEST_F(Resize, ShrinksByAreaWithinTheTypesRange) {
    const auto shrink = [&]<class Sample>(ImageFormat format, int32_t width, int32_t height,
                                          const std::vector<Sample>& samples, int32_t newWidth,
                                          int32_t newHeight) {
        TestImage src(format, width, height), dst(format, newWidth, newHeight);
        src.set(samples);
        EXPECT_EQ(kOk, ImageProc_shrinkImage(&proc_, dst, src));
        return dst.plane<Sample>();
    };
    EXPECT_EQ((Bytes{35, 55, 115, 135}),
              shrink(kUint8, 4, 4,
                     Bytes{10, 20, 30, 40, 50, 60, 70, 80, 90, 100, 110, 120, 130, 140, 150, 160}, 2, 2));
    EXPECT_EQ((Bytes{10, 50, 100, 140}), shrink(kUint8, 6, 1, Bytes{0, 30, 60, 90, 120, 150}, 4, 1));
    EXPECT_EQ((Bytes{35, 55}), shrink(kUint8, 4, 2, Bytes{10, 20, 30, 40, 50, 60, 70, 80}, 2, 1));
    EXPECT_EQ((Bytes{255}), shrink(kUint8, 200, 200, Bytes(40000, 255), 1, 1));
    EXPECT_EQ((std::vector<uint16_t>{60000}), shrink(kUint16, 3, 3, std::vector<uint16_t>(9, 60000), 1, 1));
    EXPECT_EQ((std::vector<int32_t>{-2000000000}),
              shrink(kInt32, 2, 1, std::vector<int32_t>{-2000000000, -2000000000}, 1, 1));
    for (const int32_t sample : {INT32_MIN, -1234567891, INT32_MAX})
        EXPECT_EQ(std::vector{sample}, shrink(kInt32, 300, 300, std::vector(90000, sample), 1, 1));
    EXPECT_EQ((std::vector<int32_t>{-98048}),
              shrink(kInt32, 3, 1, std::vector<int32_t>{-300000, 5000, 1245}, 1, 1));
    EXPECT_EQ((std::vector<float>{0.5f}), shrink(kFloat, 4, 1, std::vector<float>(4, 0.5f), 1, 1));
    EXPECT_EQ((Bytes{85, 2, 1}), shrink(kRgb888, 3, 1, Bytes{0, 1, 1, 0, 2, 1, 255, 3, 1}, 1, 1));

    TestImage small(kUint8, 2, 2), large(kUint8, 4, 4), none(kUint8, 0, 2);
    EXPECT_EQ(kInvalidArgument, ImageProc_shrinkImage(&proc_, large, small));
    EXPECT_EQ(kInvalidArgument, ImageProc_shrinkImage(&proc_, none, small));
    EXPECT_EQ(kFailure, ImageProc_shrinkImage(&proc_, small, TestImage(kUint16, 4, 4)));
}

}  // namespace
}  // namespace KAV_ENGINE
