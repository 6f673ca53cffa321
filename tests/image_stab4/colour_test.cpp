#include "image_stab4/colour.h"

#include <algorithm>
#include <numeric>

#include "support/test_image.h"

namespace KAV_ENGINE {
namespace {

TEST(ToneCurves, TableReplacesEachSample) {
    uint8_t negative[256];
    std::iota(negative, negative + 256, 0);
    std::reverse(negative, negative + 256);
    TestImage image(kUint8, 19, 3), result(kUint8, 19, 3);
    image.noise();
    EXPECT_EQ(ImageStab4ImageFunc_table(nullptr, result, image, negative), kOk);
    for (int32_t x = 0; x < 19; ++x) EXPECT_EQ(result.at(x, 2), 255 - image.at(x, 2));
}

TEST(ToneCurves, MapGrey) {
    struct Case {
        ImageStab4ImageFuncGammaParam param;
        int32_t grey, result;
    };
    const Case cases[] = {{{1, 1, 0}, 80, 80},    {{0, 1, 0}, 80, 0},     {{0, 1, 300}, 80, 255},
                          {{2, 1, 0}, 40, 80},    {{1, 2, 0}, 128, 64},   {{1, 1, -20}, 16, 0},
                          {{1, 0.5, 0}, 64, 127}, {{-1, 1, 255}, 64, 191}};
    for (const Case& c : cases) {
        for (const ImageFormat format : {kYuv420Semiplanar, kYvu420Semiplanar}) {
            TestImage image(format, 13, 5);
            image.set(static_cast<uint8_t>(c.grey));
            ASSERT_EQ(ImageStab4ImageFunc_gamma(nullptr, image, image, &c.param), kOk);
            for (int32_t x = 0; x < 13; ++x) EXPECT_NEAR(image.at(x, 4), c.result, 1) << c.param.exponent;
            EXPECT_EQ(image.row(2, 1), std::vector<int32_t>(14, 128));
        }
    }
}

TEST(ToneCurves, TakeEachChannelByItself) {
    const ImageStab4ImageFuncGammaRGBParam same = {1, 1, 0, 0}, none = {0, 1, 0, 0}, broken = {1, 0.5, -2, 0};
    TestImage yuv(kYuv420Semiplanar, 13, 4), yvu(kYvu420Semiplanar, 13, 4), luma(kUint8, 13, 4);
    yuv.set(200);
    yvu.set(200);
    EXPECT_EQ(ImageStab4ImageFunc_gammaRGB(nullptr, yuv, yuv, &same, &none, &broken), kOk);
    EXPECT_EQ(ImageStab4ImageFunc_gammaRGB(nullptr, yvu, yvu, &same, &none, &broken), kOk);
    for (int32_t x = 0; x < 13; x += 2) {  // pure red of 200
        EXPECT_NEAR(yuv.at(x, 3), 0.299 * 200, 1);
        EXPECT_NEAR(yuv.at(x, 1, 1), 128 - 0.169 * 200, 1);
        EXPECT_NEAR(yuv.at(x + 1, 1, 1), 128 + 0.5 * 200, 1);
        EXPECT_EQ(yvu.at(x, 1, 1), yuv.at(x + 1, 1, 1));
        EXPECT_EQ(yvu.at(x + 1, 1, 1), yuv.at(x, 1, 1));
    }
    EXPECT_EQ(ImageStab4ImageFunc_gammaRGB(nullptr, luma, luma, &same, &same, &same), kInvalidArgument);
}

TEST(ColourDifference, TakesTheChannelThatDiffersMost) {
    struct Case {
        ImageFormat format;
        int32_t y, u, v, weights[3], result;
    };
    constexpr ImageFormat kUv = kYuv420Semiplanar, kVu = kYvu420Semiplanar;
    const Case cases[] = {
        {kUv, 0, 0, 0, {8192, 8192, 8192}, 0},
        {kUv, 100, 0, 0, {}, 87},
        {kUv, -100, 0, 0, {}, 87},
        {kUv, 0, 50, 0, {}, 78},  // blue: 89
        {kUv, 0, 0, 50, {}, 61},
        {kVu, 100, 0, 0, {8192, 8192, 8192}, 100},
        {kVu, 0, 50, 0, {8192, 8192, 8192}, 89},
        {kVu, 0, 0, 50, {8192, 8192, 8192}, 70},
        {kVu, 100, 0, 0, {8192, 0, 4096}, 50},
        {kVu, 100, 0, 0, {16384, 4096, 0}, 100},
        {kVu, 100, 0, 0, {1 << 30, 1 << 30, 0}, 255},
    };
    for (const Case& c : cases) {
        TestImage a(c.format, 5, 3), b(c.format, 5, 3), difference(kUint8, 5, 3);
        const int32_t uAt = c.format == kUv ? 0 : 1;
        a.set(static_cast<uint8_t>(100 + c.y));
        b.set(100);
        a.fill([&](int32_t x, int32_t) { return 128 + (x % 2 == uAt ? c.u : c.v); }, 1);
        ASSERT_EQ(ImageStab4ImageFunc_diff(nullptr, difference, a, b, c.weights), kOk);
        for (int32_t y = 0; y < 3; ++y) {
            EXPECT_EQ(difference.row(y), std::vector<int32_t>(5, c.result)) << &c - cases;
        }
    }
    TestImage luma(kUint8, 5, 3), yuv(kUv, 5, 3), yvu(kVu, 5, 3);
    const int32_t weights[3] = {};
    EXPECT_EQ(ImageStab4ImageFunc_diff(nullptr, luma, luma, luma, weights), kUnsupported);
    EXPECT_EQ(ImageStab4ImageFunc_diff(nullptr, luma, yuv, yvu, weights), kInvalidArgument);
}

}  // namespace
}  // namespace KAV_ENGINE
