// The pixels that the decoder's output makes of given samples.
#include <algorithm>

#include "jpeg/decoding.h"

namespace KAV_ENGINE {
namespace {

struct Colour {
    uint8_t y, cb, cr;
    uint8_t rgb[3];
    uint16_t rgb565;
};

constexpr Colour kColours[] = {
    {0, 128, 128, {0, 0, 0}, 0x0000},         {255, 128, 128, {255, 255, 255}, 0xFFFF},
    {128, 128, 128, {128, 128, 128}, 0x8410}, {76, 85, 255, {254, 0, 0}, 0xF800},
    {255, 128, 255, {255, 164, 255}, 0xFD3F}, {150, 44, 21, {0, 255, 1}, 0x07E0},
};

void neutralCurve(int32_t curve[256]) {
    for (int32_t i = 0; i < 256; ++i) curve[i] = i * 32768;
}

TEST(JpegBlockConverters, ConvertColours) {
    TestEnv env;
    int32_t curve[256], bent[256];
    neutralCurve(curve);
    neutralCurve(bent);
    bent[1] += 1;  // too little to show, but not neutral any more
    for (const Colour& colour : kColours) {
        uint8_t luma[64], cb[64], cr[64];
        std::fill_n(luma, 64, colour.y);
        std::fill_n(cb, 64, colour.cb);
        std::fill_n(cr, 64, colour.cr);
        for (const int32_t* table : {curve, bent}) {
            ScopedImage packed(env), rgb(env), argb(env);
            ASSERT_EQ(packed.init(kRgb565, 10, 9), kOk);
            ASSERT_EQ(rgb.init(kRgb888, 10, 9), kOk);
            ASSERT_EQ(argb.init(kArgb8888, 10, 9), kOk);
            std::fill_n(rgb->plane0, 10 * 9 * 3, 0x11);
            JpegDecFunc_Yuv420toImageRgb565_NEON(packed, luma, cb, cr, 1, 1, table);
            JpegDecFunc_Yuv422HtoImageRgb888_NEON(rgb, luma, cb, cr, 1, 1, 0, 1, 2, table);
            JpegDecFunc_Yuv444toImageUint8888_NEON(argb, luma, cb, cr, 1, 1, 1, 2, 3, 0, table);
            for (int32_t y = 1; y < 9; ++y) {
                for (int32_t x = 1; x < 9; ++x) {
                    const uint8_t* word = rowOf(packed, y) + 2 * x;
                    ASSERT_EQ(word[0] | word[1] << 8, colour.rgb565);
                    for (int32_t c = 0; c < 3; ++c) {
                        ASSERT_EQ(rowOf(rgb, y)[3 * x + c], colour.rgb[c]);
                        ASSERT_EQ(rowOf(argb, y)[4 * x + 1 + c], colour.rgb[c]);
                    }
                    ASSERT_EQ(rowOf(argb, y)[4 * x], 255);
                }
                EXPECT_EQ(rowOf(rgb, y)[2], 0x11);
                EXPECT_EQ(rowOf(rgb, y)[27], 0x11);
            }
        }
    }
}

// Four generators take turns over the columns of a block, and are sixteen steps on at its end.
TEST(JpegBlockConverters, Dither) {
    TestEnv env;
    ScopedImage image(env);
    ASSERT_EQ(image.init(kRgb565, 8, 8), kOk);
    int32_t curve[256];
    neutralCurve(curve);
    uint8_t luma[64], chroma[64];
    std::fill_n(luma, 64, 100);
    std::fill_n(chroma, 64, 128);
    uint32_t seeds[4] = {0xFF000000, 0, 0xFF000000, 0};
    uint32_t expected = seeds[0];
    for (int32_t i = 0; i < 16; ++i) expected = expected * 69069 + 1;
    JpegDecFunc_Yuv422VtoImageRgb565WithDither_NEON(image, luma, chroma, chroma, 0, 0, curve, 1020, seeds);
    EXPECT_EQ(image->plane0[0] | image->plane0[1] << 8, 0x6B4D);  // 107
    EXPECT_EQ(image->plane0[2] | image->plane0[3] << 8, 0x632C);  // 100
    EXPECT_EQ(image->plane0[4], image->plane0[0]);
    EXPECT_EQ(seeds[0], expected);
}

// Where pixels share chroma in the output only: the mean of the upper pair, or, with uncommon sampling, the
// left pixel's first byte, the right one's second, and the lower row.
TEST(JpegDecoder, ThinsOutChroma) {
    for (const char* name : {"444", "uneven"}) {
        Decoding decoding(testData(name));
        ScopedImage full(decoding.env), shared(decoding.env), planar(decoding.env);
        ASSERT_EQ(decoding.decode(full, kYuv444Yuv), kOk);
        ASSERT_EQ(decoding.decode(shared, kYuv420Semiplanar), kOk);
        ASSERT_EQ(decoding.decode(planar, kYuv420Planar), kOk);
        const bool common = name == std::string("444");
        for (int32_t y = 0; y < kTestHeight / 2; ++y) {
            for (int32_t x = 0; x < kTestWidth / 2; ++x) {
                const uint8_t* upper = rowOf(full, 2 * y) + 6 * x;
                const uint8_t* lower = rowOf(full, 2 * y + 1) + 6 * x;
                const uint8_t* pair = rowOf(shared, y, 1) + 2 * x;
                ASSERT_EQ(pair[0], common ? (upper[1] + upper[4]) >> 1 : lower[1]) << name << x << "," << y;
                ASSERT_EQ(pair[1], common ? (upper[2] + upper[5]) >> 1 : lower[5]) << name << x << "," << y;
                ASSERT_EQ(rowOf(planar, y, 1)[x], common ? (upper[1] + upper[4]) >> 1 : upper[1]);
                ASSERT_EQ(rowOf(planar, y, 2)[x], common ? (upper[2] + upper[5]) >> 1 : upper[2]);
            }
        }
        // The spare row below an odd height repeats the last one.
        EXPECT_TRUE(std::equal(rowOf(shared, kTestHeight), rowOf(shared, kTestHeight) + kTestWidth,
                               rowOf(shared, kTestHeight - 1)));
    }
}

// The curve keeps black, white and the middle, steepens what lies between, and leaves chroma alone.
TEST(JpegDecoder, EnhancesLuma) {
    Decoding decoding(testData("444"));
    ASSERT_EQ(decoding.open(), kOk);
    decoding.dec.chromaEnhance = 255;
    JpegDec_makeEnhanceCurveYuv(&decoding.dec);
    const int32_t* curve = decoding.dec.enhanceCurve;
    EXPECT_EQ(curve[0], 0);
    EXPECT_EQ(curve[127], 127);
    EXPECT_EQ(curve[128], 128);
    EXPECT_EQ(curve[255], 255);
    EXPECT_GT(curve[160], 180);
    EXPECT_EQ(curve[95], 255 - curve[160]);
    decoding.dec.chromaEnhance = 0;
    JpegDec_makeEnhanceCurveRgb(&decoding.dec);
    for (int32_t i = 0; i < 256; ++i) ASSERT_EQ(curve[i], i * 32768);
}

}  // namespace
}  // namespace KAV_ENGINE
