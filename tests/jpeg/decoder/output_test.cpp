// The pixels that the decoder's output makes of given samples.
#include <algorithm>

#include "jpeg/decoding.h"
#include "support/random_cases.h"

namespace KAV_ENGINE {
namespace {

// A sample triple and what it must become, both as three bytes and packed into 16 bits.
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

// A curve gives the light of each luma value with 15 fraction bits, so that the chroma shares can
// be added before one final shift. 100 becomes 3276800, which shifts back to 100.
void neutralCurve(int32_t curve[256]) {
    for (int32_t i = 0; i < 256; ++i) curve[i] = i * 32768;
}

TEST(JpegBlockConverters, ConvertColours) {
    TestEnv env;
    int32_t curve[256], bent[256];
    neutralCurve(curve);
    neutralCurve(bent);
    // No colour in the list has a luma of 1, so the same results are expected with both tables.
    bent[1] += 1;  // too little to show, but not neutral any more
    for (const Colour& colour : kColours) {
        uint8_t luma[64], cb[64], cr[64];
        std::fill_n(luma, 64, colour.y);
        std::fill_n(cb, 64, colour.cb);
        std::fill_n(cr, 64, colour.cr);
        for (const int32_t* table : {curve, bent}) {
            ScopedImage packed(env), rgb(env), argb(env);
            // The block is placed at 1,1 of a 10 by 9 image, which leaves one column free on
            // either side.
            ASSERT_EQ(packed.init(kRgb565, 10, 9), kOk);
            ASSERT_EQ(rgb.init(kRgb888, 10, 9), kOk);
            ASSERT_EQ(argb.init(kArgb8888, 10, 9), kOk);
            std::fill_n(rgb->plane0, 10 * 9 * 3, 0x11);
            JpegDecFunc_Yuv420toImageRgb565_NEON(packed, luma, cb, cr, 1, 1, table);
            // The numbers before the table are the byte places of red, green and blue within a
            // pixel, and for four-byte pixels also that of alpha. With 1, 2, 3, 0 alpha comes
            // first, and it must be 255.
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
                // Bytes 2 and 27 lie directly before and behind the block's 24 bytes in the row
                // and must keep their filling.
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
    // The top byte of a generator times the scale is added to the light. For column 0 that is 255
    // * 1020 = 260100, nearly eight levels, so 100 becomes 107; column 1 starts from 0 and stays
    // at 100.
    uint32_t seeds[4] = {0xFF000000, 0, 0xFF000000, 0};
    uint32_t expected = seeds[0];
    // Each generator serves two of the eight columns in each of eight rows, which makes 16 steps.
    // The multiplication wraps in 32 bits, as it has to.
    for (int32_t i = 0; i < 16; ++i) expected = expected * 69069 + 1;
    JpegDecFunc_Yuv422VtoImageRgb565WithDither_NEON(image, luma, chroma, chroma, 0, 0, curve, 1020, seeds);
    EXPECT_EQ(image->plane0[0] | image->plane0[1] << 8, 0x6B4D);  // 107
    EXPECT_EQ(image->plane0[2] | image->plane0[3] << 8, 0x632C);  // 100
    // Column 2 belongs to the third generator, which starts from the same seed as the first.
    EXPECT_EQ(image->plane0[4], image->plane0[0]);
    EXPECT_EQ(seeds[0], expected);
}

// The converters for one way of sampling chroma. One chroma sample serves 1 << shiftX pixels
// across and 1 << shiftY down.
struct BlockConverters {
    int32_t shiftX, shiftY;
    BlockToRgb565* toRgb565;
    BlockToRgb565WithDither* withDither;
    BlockToRgb888* toRgb888;
    BlockToUint8888* toUint8888;
};

constexpr BlockConverters kBlockConverters[] = {
    {0, 0, JpegDecFunc_Yuv444toImageRgb565_NEON, JpegDecFunc_Yuv444toImageRgb565WithDither_NEON,
     JpegDecFunc_Yuv444toImageRgb888_NEON, JpegDecFunc_Yuv444toImageUint8888_NEON},
    {1, 0, JpegDecFunc_Yuv422HtoImageRgb565_NEON, JpegDecFunc_Yuv422HtoImageRgb565WithDither_NEON,
     JpegDecFunc_Yuv422HtoImageRgb888_NEON, JpegDecFunc_Yuv422HtoImageUint8888_NEON},
    {0, 1, JpegDecFunc_Yuv422VtoImageRgb565_NEON, JpegDecFunc_Yuv422VtoImageRgb565WithDither_NEON,
     JpegDecFunc_Yuv422VtoImageRgb888_NEON, JpegDecFunc_Yuv422VtoImageUint8888_NEON},
    {1, 1, JpegDecFunc_Yuv420toImageRgb565_NEON, JpegDecFunc_Yuv420toImageRgb565WithDither_NEON,
     JpegDecFunc_Yuv420toImageRgb888_NEON, JpegDecFunc_Yuv420toImageUint8888_NEON},
};

TEST(JpegBlockConverters, AgreeWithPlainLoops) {
    Dice dice(1);
    for (int32_t round = 0; round < kRounds; ++round) {
        const BlockConverters& converters = kBlockConverters[round % 4];
        const int32_t shiftX = converters.shiftX, shiftY = converters.shiftY;
        int32_t curve[256];
        neutralCurve(curve);
        // Half of the rounds use a curve of random entries, so a converter has to look up every
        // luma value and cannot rely on rising or evenly spaced ones.
        if (dice.oneIn(2)) std::generate_n(curve, 256, [&] { return dice.roll(0, 255 << 15); });
        // The gap fills up narrow chroma rows, so rows are eight bytes apart with every sampling.
        // The index k further down relies on this.
        TestImage luma(kUint8, 8, 8, 0), cb(kUint8, 8 >> shiftX, 8 >> shiftY, 8 - (8 >> shiftX)), cr(cb);
        const uint8_t *l = luma.noise(round)->plane0, *u = cb.noise(round + 1000)->plane0,
                      *v = cr.noise(round + 2000)->plane0;
        uint32_t order[4] = {0, 1, 2, 3}, seeds[4], generators[4];
        // Adding i makes the four seeds differ modulo 4. They stay different, because 69069 leaves
        // 1 when divided by 4 and so each step adds one to every remainder. A converter that mixes
        // up its generators therefore cannot go unnoticed.
        for (int32_t i = 0; i < 4; ++i) generators[i] = seeds[i] = 4u * dice.roll(0, 1 << 30) + i;
        const int32_t ditherScale = 4 * dice.roll(0, 255);

        const int32_t bytes = dice.roll(2, 4), width = dice.roll(8, 12), height = dice.roll(8, 9);
        // The whole block has to fit, so its corner may move only by what the image has beyond
        // eight pixels.
        const int32_t x = dice.roll(0, width - 8), y = dice.roll(0, height - 8);
        const bool dithers = bytes == 2 && dice.oneIn(2);
        // Only the first bytes entries are shuffled, so for RGB the places remain 0 to 2 in some
        // order. For two-byte pixels the shuffle changes nothing, since the same entry picks both
        // the place and the part of the word.
        for (int32_t i = 1; i < bytes; ++i) std::swap(order[i], order[dice.roll(0, i)]);
        TestImage found(bytes == 2 ? kRgb565 : bytes == 3 ? kRgb888 : kArgb8888, width, height, kWideGap + 1);
        // Both images start with the same noise, and the plain loop below changes only the block
        // in expected. Comparing all bytes thus also finds a stray write beside the block or in
        // the padding.
        TestImage expected = found.noise();
        const auto [r, g, b, a] = order;
        if (bytes == 2 && !dithers) converters.toRgb565(found, l, u, v, x, y, curve);
        if (dithers) converters.withDither(found, l, u, v, x, y, curve, ditherScale, seeds);
        if (bytes == 3) converters.toRgb888(found, l, u, v, x, y, r, g, b, curve);
        if (bytes == 4) converters.toUint8888(found, l, u, v, x, y, r, g, b, a, curve);

        for (int32_t i = 0; i < 64; ++i) {
            int32_t light = curve[l[i]];
            if (dithers) {
                // The light is raised before the chroma shares are added, so all three channels of
                // a pixel get the same amount. Pixels are visited row by row, which keeps each
                // generator in step with its columns.
                light += static_cast<int32_t>(generators[i % 4] >> 24) * ditherScale;
                generators[i % 4] = generators[i % 4] * 69069 + 1;
            }
            const auto level = [=](int32_t share) { return std::clamp((light + share) >> 15, 0, 255); };
            // With chroma halved both ways, pixel 27 is column 3 of row 3 and takes chroma sample
            // 1 * 8 + 1 = 9.
            const int32_t k = (i / 8 >> shiftY) * 8 + (i % 8 >> shiftX);
            // The weights have 15 fraction bits: 45941 / 32768 is about 1.402. The constants take
            // off the weight of neutral chroma except for a few units: 45941 * 128 - 5880414 = 34,
            // far below one level. For 76, 85, 255 red comes to 8324909, which shifts to 254.
            const int32_t channels[4] = {level(45941 * v[k] - 5880414),
                                         level(4437574 - 11272 * u[k] - 23396 * v[k]),
                                         level(58065 * u[k] - 7432307), 255};
            // Five bits of red, six of green and five of blue, stored with the low byte first.
            const int32_t word = channels[0] >> 3 << 11 | channels[1] >> 2 << 5 | channels[2] >> 3;
            uint8_t* pixel = &expected.at((x + i % 8) * bytes, y + i / 8);
            for (int32_t c = 0; c < bytes; ++c)
                pixel[order[c]] = bytes == 2 ? word >> 8 * order[c] : channels[c];
        }
        ASSERT_TRUE(haveSameBytes(found, expected)) << "round " << round;
        // The caller's seeds must end where the plain generators do, so that the next block
        // carries on the sequence. Without dithering both are still as they were.
        ASSERT_TRUE(std::equal(seeds, seeds + 4, generators)) << "round " << round;
    }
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
                // The full picture has three bytes to a pixel, so 6 * x is the left pixel of a
                // pair. Bytes 1 and 2 are its chroma, 4 and 5 that of its right neighbour.
                const uint8_t* upper = rowOf(full, 2 * y) + 6 * x;
                const uint8_t* lower = rowOf(full, 2 * y + 1) + 6 * x;
                const uint8_t* pair = rowOf(shared, y, 1) + 2 * x;
                ASSERT_EQ(pair[0], common ? (upper[1] + upper[4]) >> 1 : lower[1]) << name << x << "," << y;
                ASSERT_EQ(pair[1], common ? (upper[2] + upper[5]) >> 1 : lower[5]) << name << x << "," << y;
                // With uncommon sampling the planar output differs from the semiplanar one: both
                // chroma values come from the upper left pixel.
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
    decoding.dec.settings.chromaEnhance = 255;
    // A changed setting has no effect on the table until the curve is made again.
    JpegDec_makeEnhanceCurveYuv(&decoding.dec);
    // The pointer leads into the settings themselves, so it also shows the curve that is made
    // later in this test.
    const int32_t* curve = decoding.dec.settings.enhanceCurve;
    EXPECT_EQ(curve[0], 0);
    EXPECT_EQ(curve[127], 127);
    EXPECT_EQ(curve[128], 128);
    EXPECT_EQ(curve[255], 255);
    EXPECT_GT(curve[160], 180);
    // The curve is symmetric about the middle: 95 is as far from black as 160 is from white, and
    // so are their results.
    EXPECT_EQ(curve[95], 255 - curve[160]);
    decoding.dec.settings.chromaEnhance = 0;
    JpegDec_makeEnhanceCurveRgb(&decoding.dec);
    // The curve for RGB output has 15 fraction bits, whereas the one for YUV above holds plain
    // levels from 0 to 255. Strength 0 has to give exactly the neutral curve.
    for (int32_t i = 0; i < 256; ++i) ASSERT_EQ(curve[i], i * 32768);
}

}  // namespace
}  // namespace KAV_ENGINE
