#include "image_proc/image_proc_test.h"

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
    EXPECT_EQ((std::vector<float>{0.5f}), shrink(kFloat, 4, 1, std::vector<float>(4, 0.5f), 1, 1));
    EXPECT_EQ((Bytes{85, 2, 1}), shrink(kRgb888, 3, 1, Bytes{0, 1, 1, 0, 2, 1, 255, 3, 1}, 1, 1));

    TestImage small(kUint8, 2, 2), large(kUint8, 4, 4), none(kUint8, 0, 2);
    EXPECT_EQ(kInvalidArgument, ImageProc_shrinkImage(&proc_, large, small));
    EXPECT_EQ(kInvalidArgument, ImageProc_shrinkImage(&proc_, none, small));
    EXPECT_EQ(kFailure, ImageProc_shrinkImage(&proc_, small, TestImage(kUint16, 4, 4)));
}

}  // namespace
}  // namespace KAV_ENGINE
