#include <cmath>
#include <limits>

#include "image_proc/image_proc_test.h"

namespace KAV_ENGINE {
namespace {

using Bytes = std::vector<uint8_t>;

class Convert : public ImageProcTest {
  protected:
    template <class Dst, class Src>
    std::vector<Dst> convert(ImageFormat to, ImageFormat from, const std::vector<Src>& samples) {
        const auto width = static_cast<int32_t>(samples.size());
        TestImage src(from, width, 1), dst(to, width, 1);
        EXPECT_EQ(kOk, ImageProc_cvt(&proc_, dst, src.set(samples)));
        return dst.plane<Dst>();
    }
    Status status(ImageFormat to, ImageFormat from) {
        return ImageProc_cvt(&proc_, TestImage(to, 4, 4), TestImage(from, 4, 4));
    }
};

TEST_F(Convert, KeepsTheRangesOfTheSampleTypes) {
    const std::vector<float> floats = {255.9f, 1e10f, -0.5f, NAN, 17.99f, 70000, -3e9f};
    EXPECT_EQ((Bytes{255, 255, 0, 0, 17, 255, 0}), convert<uint8_t>(kUint8, kFloat, floats));
    EXPECT_EQ((std::vector<uint16_t>{255, 65535, 0, 0, 17, 4464, 0}),
              convert<uint16_t>(kUint16, kFloat, floats));
    EXPECT_EQ((std::vector<int32_t>{255, 2147483647, 0, 0, 17, 70000, -2147483647 - 1}),
              convert<int32_t>(kInt32, kFloat, floats));
    EXPECT_EQ((Bytes{0, 255, 7}), convert<uint8_t>(kUint8, kInt32, std::vector<int32_t>{-5, 256, 7}));
    EXPECT_EQ((Bytes{44, 255}), convert<uint8_t>(kUint8, kUint16, std::vector<uint16_t>{300, 255}));
    EXPECT_EQ((std::vector<float>{16777216, -1}),
              convert<float>(kFloat, kInt32, std::vector<int32_t>{16777217, -1}));
    EXPECT_EQ((Bytes{77, 77, 77, 9, 9, 9}), convert<uint8_t>(kBgr888, kUint8, Bytes{77, 9}));
}

TEST_F(Convert, AcceptsExactlyItsPairs) {
    const ImageFormat kFormats[] = {kRgb565,
                                    kRgb888,
                                    kBgr888,
                                    kBgra8888,
                                    kRgba8888,
                                    kArgb8888,
                                    kYuv422Planar,
                                    kYuv422Semiplanar,
                                    kYuv420Planar,
                                    kYuv420Semiplanar,
                                    kYvu422Semiplanar,
                                    kYvu420Semiplanar,
                                    kYuv444Planar,
                                    kUint8,
                                    kInt32,
                                    kUint16,
                                    kFloat,
                                    kUint88};
    int32_t accepted = 0;
    for (const ImageFormat to : kFormats) {
        for (const ImageFormat from : kFormats) {
            const Status result = status(to, from);
            EXPECT_TRUE(result == kOk || result == kInvalidArgument);
            accepted += result == kOk;
        }
    }
    EXPECT_EQ(58, accepted);
    for (const auto& [to, from] : {std::pair{kRgb888, kRgb888},
                                   {kUint16, kYuv420Planar},
                                   {kBgra8888, kYvu420Semiplanar},
                                   {kYuv420Semiplanar, kYvu420Semiplanar}}) {
        EXPECT_EQ(kInvalidArgument, status(to, from));
    }
    EXPECT_EQ(kFailure, ImageProc_cvt(&proc_, TestImage(kRgb888, 4, 4), TestImage(kRgb888, 0, 4)));
    EXPECT_EQ(kUnsupported, ImageProc_cvtImageYvu420(&proc_, TestImage(kBgra8888, 4, 4),
                                                     TestImage(kYvu420Semiplanar, 4, 4)));
}

TEST_F(Convert, FollowsFullRangeYcbcr) {
    const struct {
        Bytes rgb, yuv;
    } kColours[] = {
        {{0, 0, 0}, {0, 128, 128}},     {{255, 255, 255}, {255, 128, 128}}, {{255, 0, 0}, {76, 85, 255}},
        {{0, 255, 0}, {150, 44, 21}},   {{0, 0, 255}, {29, 255, 107}},      {{255, 255, 0}, {226, 1, 149}},
        {{0, 255, 255}, {179, 171, 1}},
    };
    for (const auto& [rgb, yuv] : kColours) {
        TestImage src(kRgb888, 1, 1), dst(kYuv420Semiplanar, 1, 1), swapped(kYvu420Semiplanar, 1, 1);
        src.set(rgb);
        ASSERT_EQ(kOk, ImageProc_cvt(&proc_, dst, src));
        ASSERT_EQ(kOk, ImageProc_cvt(&proc_, swapped, src));
        EXPECT_EQ(yuv, dst.bytes());
        EXPECT_EQ((Bytes{yuv[0], yuv[2], yuv[1]}), swapped.bytes());
    }
    const struct {
        Bytes yuv, rgb;
    } kDecoded[] = {
        {{76, 85, 255}, {254, 0, 0}}, {{100, 0, 0}, {0, 235, 0}}, {{100, 255, 255}, {255, 0, 255}}};
    for (const auto& [yuv, rgb] : kDecoded) {
        TestImage src(kYvu420Semiplanar, 1, 1), dst(kBgr888, 1, 1), withAlpha(kRgba8888, 1, 1);
        src.set(Bytes{yuv[0]}).set(Bytes{yuv[2], yuv[1]}, 1);
        ASSERT_EQ(kOk, ImageProc_cvt(&proc_, dst, src));
        ASSERT_EQ(kOk, ImageProc_cvt(&proc_, withAlpha, src));
        EXPECT_EQ((Bytes{rgb[2], rgb[1], rgb[0]}), dst.bytes());
        EXPECT_EQ((Bytes{rgb[0], rgb[1], rgb[2], 255}), withAlpha.bytes());
    }
}

TEST_F(Convert, TakesChromaFromTheTopLeftPixelOfABlock) {
    TestImage src(kRgb888, 3, 3), dst(kYuv420Semiplanar, 3, 3);
    Bytes pixels(27, 0);
    pixels[3] = pixels[9 + 3] = pixels[9] = 255;            // red beside and below the first pixel
    pixels[6 + 2] = pixels[18 + 2] = pixels[24 + 2] = 255;  // blue in the half blocks
    ASSERT_EQ(kOk, ImageProc_cvt(&proc_, dst, src.set(pixels)));
    EXPECT_EQ((Bytes{128, 128, 255, 107, 255, 107, 255, 107}), dst.plane(1));
}

}  // namespace
}  // namespace KAV_ENGINE
