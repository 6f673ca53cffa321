/*
 * Checks conversions from and to Bayer mosaics: shrinking to grey by the greens, demosaicing to
 * RGB, and building mosaics from three-channel images. setSample() hides the layouts and
 * colourAt() names the colour at a position, so tests can fill a mosaic colour by colour. Flat
 * colours run through the four tile orders of an encoding, which the loops expect as consecutive
 * format values, and small images with distinct samples show which neighbours enter a result.
 */
#include "image/bayer.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "image/luma_shrink.h"
#include "support/test_env.h"

namespace KAV_ENGINE {
namespace {

using Bytes = std::vector<uint8_t>;

constexpr ImageFormat kEncodings[] = {kBayer8Rggb, kBayer10UnpackedRggb, kBayer10M8L2PackedRggb,
                                      kBayer12UnpackedRggb, kBayer16Rggb};

// Packed rows hold four pixels in five bytes, so x = 6 goes to byte 5 + 2 = 7; the fifth byte of
// each group is left alone. The word is copied because a row pointer need not be aligned for 16
// bits.
void setSample(Image* image, int32_t x, int32_t y, int32_t value) {
    uint8_t* row = rowOf(image, y);
    if (Image_isBayer8(image->format)) {
        row[x] = static_cast<uint8_t>(value);
    } else if (Image_isBayer10M8L2Packed(image->format)) {
        row[x / 4 * 5 + x % 4] = static_cast<uint8_t>(value);
    } else {
        const uint16_t word = static_cast<uint16_t>(value);
        std::memcpy(row + 2 * x, &word, 2);
    }
}

// The letter of the colour at (x, y), from the format's name.
char colourAt(ImageFormat format, int32_t x, int32_t y) {
    // The name ends in the tile's four letters, row by row: (1, 0) takes the second and (0, 1) the
    // third.
    const char* name = Image_getImageFormatStr(format);
    return name[std::strlen(name) - 4 + static_cast<size_t>(y % 2 * 2 + x % 2)];
}

TEST(Bayer, ShrinksReadOnlyGreens) {
    TestEnv heap;
    for (ImageFormat encoding : kEncodings) {
        for (ImageFormat format = encoding; format < encoding + 4; ++format) {
            SCOPED_TRACE(Image_getImageFormatStr(format));
            ScopedImage source(heap), small(heap);
            ASSERT_EQ(source.init(format, 25, 17), kOk);
            const bool isWord = Image_isBayerUnpacked(format);
            const int32_t bits = Image_isBayer10Unpacked(format)   ? 2
                                 : Image_isBayer12Unpacked(format) ? 4
                                                                   : 8;
            for (int32_t y = 0; y < 17; ++y) {
                for (int32_t x = 0; x < 25; ++x) {
                    // Words hold the green shifted up to their depth, so each encoding shrinks it
                    // to 100. Red and blue hold 0, 127 or 254, never 100, so that reading them
                    // shows.
                    const int32_t green = isWord ? 100 << bits : 100;
                    setSample(source, x, y, colourAt(format, x, y) == 'G' ? green : (x + y) % 3 * 127);
                }
            }
            const int32_t rect[] = {1, 0, 25, 17};
            for (int32_t factor = 1; factor <= 8; ++factor) {
                ASSERT_EQ(Image_toYUint8Shrink(small, source, rect, factor), kOk);
                EXPECT_EQ(small->width, 24 / factor);
                EXPECT_EQ(std::count(small->plane0, small->plane0 + small->width * small->height, 100),
                          small->width * small->height)
                    << "factor " << factor;
            }
        }
    }
}

// Which greens are read, on an image of 12 x 6 whose samples are their own index.
TEST(Bayer, ShrinksByTheirRules) {
    // At factor 1 a red or blue pixel takes a green beside it, to the left for bytes and to the
    // right for packed rows, except at the last column. Factor 3 takes the block's centre if that
    // is green, 13, or else its four neighbours: (4 + 15 + 17 + 28) / 4 = 16. Factor 6 averages
    // all 18 greens: 585 / 18 = 32.5, cut to 32.
    const struct {
        ImageFormat format;
        int32_t factor;
        Bytes firstRow;
    } cases[] = {
        {kBayer8Rggb + 1, 1, {0, 0, 2, 2, 4, 4, 6, 6, 8, 8, 10, 10}},
        {kBayer10M8L2PackedRggb + 1, 1, {0, 2, 2, 4, 4, 6, 6, 8, 8, 10, 10, 10}},
        {kBayer8Rggb,
         2,
         {(1 + 12) / 2, (3 + 14) / 2, (5 + 16) / 2, (7 + 18) / 2, (9 + 20) / 2, (11 + 22) / 2}},
        {kBayer8Rggb + 2, 3, {13, (4 + 15 + 17 + 28) / 4, 19, (10 + 21 + 23 + 34) / 4}},
        {kBayer8Rggb, 4, {(1 + 3 + 25 + 27) / 4, (5 + 7 + 29 + 31) / 4, (9 + 11 + 33 + 35) / 4}},
        {kBayer8Rggb, 5, {(12 + 14 + 38 + 40) / 4, (18 + 20 + 42 + 44) / 4}},
        {kBayer8Rggb + 1, 5, {(13 + 15 + 37 + 39) / 4, (17 + 19 + 43 + 45) / 4}},
        {kBayer10M8L2PackedRggb + 1, 5, {26, 31}},  // the mean of 13 greens, then of 12
        {kBayer8Rggb, 6, {(6 * (1 + 3 + 5) / 2 + 6 * (0 + 2 + 4) / 2 + 3 * 180) / 18, 38}},
    };
    TestEnv heap;
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        ScopedImage source(heap), small(heap);
        ASSERT_EQ(source.init(c.format, 12, 6), kOk);
        for (int32_t i = 0; i < 72; ++i) setSample(source, i % 12, i / 12, i);
        const int32_t rect[] = {0, 0, 12, 6};
        ASSERT_EQ(Image_toYUint8Shrink(small, source, rect, c.factor), kOk);
        EXPECT_EQ(Bytes(small->plane0, small->plane0 + small->width), c.firstRow);
    }
}

TEST(Bayer, ShrinksCheckTheirFormat) {
    TestEnv heap;
    ScopedImage source(heap), small(heap);
    ASSERT_EQ(source.init(kBayer10M8L2PackedRggb, 8, 8), kOk);
    const int32_t rect[] = {0, 0, 8, 8};
    EXPECT_EQ(ImageBayer10Unpacked_toYUint8Shrink(small, source, rect, 2), kInvalidArgument);
    EXPECT_EQ(small->plane0, nullptr);
    EXPECT_EQ(ImageBayer8_toYUint8Shrink(small, source, rect, 2), kInvalidArgument);
    // Unlike the call above, this one has already given the destination its size, 8 / 2 = 4, when
    // it refuses.
    EXPECT_EQ(small->width, 4);
}

TEST(Bayer, DemosaicsFlatColours) {
    TestEnv heap;
    for (ImageFormat encoding : {kBayer8Rggb, kBayer10UnpackedRggb, kBayer12UnpackedRggb, kBayer16Rggb}) {
        const int32_t bits = encoding == kBayer8Rggb            ? 0
                             : encoding == kBayer10UnpackedRggb ? 2
                             : encoding == kBayer12UnpackedRggb ? 4
                                                                : 8;
        for (ImageFormat format = encoding; format < encoding + 4; ++format) {
            SCOPED_TRACE(Image_getImageFormatStr(format));
            ScopedImage source(heap), rgb(heap);
            ASSERT_EQ(source.init(format, 6, 4), kOk);
            for (int32_t i = 0; i < 24; ++i) {
                const char colour = colourAt(format, i % 6, i / 6);
                setSample(source, i % 6, i / 6, (colour == 'R' ? 200 : colour == 'G' ? 100 : 50) << bits);
            }
            ASSERT_EQ((bits ? ImageBayer16_toRgb888 : ImageBayer8_toRgb888)(rgb, source), kOk);
            // A flat colour must survive at the borders too. Mirroring keeps the tile order there,
            // whereas repeating the edge pixel would mix two colours.
            for (int32_t i = 0; i < 24; ++i) {
                const uint8_t* pixel = rowOf(rgb, i / 6) + i % 6 * 3;
                EXPECT_EQ(Bytes(pixel, pixel + 3), (Bytes{200, 100, 50})) << "pixel " << i;
            }
        }
    }
}

TEST(Bayer, Demosaicing) {
    TestEnv heap;
    ScopedImage source(heap), rgb(heap);
    ASSERT_EQ(source.init(kBayer8Rggb, 4, 4), kOk);
    for (int32_t i = 0; i < 16; ++i) source->plane0[i] = static_cast<uint8_t>(i * i);
    // A destination of this size stays, unless its pixels have no room for three colours.
    ASSERT_EQ(rgb.init(kUint8, 4, 4), kOk);
    ASSERT_EQ(ImageBayer8_toRgb888(rgb, source), kOk);
    EXPECT_EQ(rgb->format, kRgb888);
    // Pixel (0, 1) is green: red comes from above and below, (0 + 64 + 1) / 2 = 32, and blue from
    // 25 on the right and its mirror image on the left. (1, 1) is blue and takes red from the four
    // diagonals, 42, and green from the four sides, 34.
    const uint8_t* pixel = rowOf(rgb, 1);
    EXPECT_EQ(Bytes(pixel, pixel + 6),
              (Bytes{(0 + 64 + 1) / 2, 16, 25, (0 + 4 + 64 + 100 + 2) / 4, (1 + 16 + 36 + 81 + 2) / 4, 25}));
    pixel = rowOf(rgb, 0);  // mirrored at the corner
    EXPECT_EQ(Bytes(pixel, pixel + 3), (Bytes{0, (2 * 1 + 2 * 16 + 2) / 4, 25}));

    // An exhausted heap leaves an image with its size and without pixels.
    ASSERT_EQ(rgb.init(kRgb888, 10000, 10000), kOutOfMemory);
    ASSERT_EQ(ImageBayer8_toRgb888(rgb, source), kOk);
    EXPECT_EQ(rowOf(rgb, 1)[1], 16);
    EXPECT_EQ(ImageBayer8_toRgb888(source, source), kInvalidArgument);

    // A single pixel has no neighbour to mirror, so only the status is checked.
    ASSERT_EQ(source.init(kBayer8Rggb, 1, 1), kOk);
    EXPECT_EQ(ImageBayer8_toRgb888(rgb, source), kOk);
    ASSERT_EQ(source.init(kBayer10M8L2PackedRggb, 4, 4), kOk);
    EXPECT_EQ(ImageBayer8_toRgb888(rgb, source), kInvalidArgument);
    EXPECT_EQ(ImageBayer16_toRgb888(rgb, source), kInvalidArgument);
}

TEST(Bayer, Settings) {
    TestEnv heap;
    ScopedImage source(heap), rgb(heap);
    ASSERT_EQ(source.init(kBayer10UnpackedRggb, 4, 4), kOk);
    // A raw value of 10 bits loses two: 512 gives 128. Gain 32768 means 1, so 65536 doubles 128 to
    // 256, which stops at 255. Black levels carry 15 fractional bits, so 64 << 15 removes the raw
    // value 64. The largest gain times 1023 needs more than 32 bits and must still end at 255.
    const struct {
        int32_t raw;
        void (*set)(ImageBayer16ConvParam*);
        Bytes expected;
    } cases[] = {
        {512, [](ImageBayer16ConvParam*) {}, {128, 128, 128}},
        {64, [](ImageBayer16ConvParam* p) { p->blackLevel[1] = 64 << 15; }, {16, 0, 16}},
        {512, [](ImageBayer16ConvParam* p) { p->gain[0] = 65536; }, {255, 128, 128}},
        {300,
         [](ImageBayer16ConvParam* p) {
             *p = {{}, {32768, 32768, 32768}, {}, {65536}};
         },
         {150, 0, 0}},
        {5000, [](ImageBayer16ConvParam*) {}, {255, 255, 255}},  // above the depth
        {1023, [](ImageBayer16ConvParam* p) { p->gain[2] = INT32_MAX; }, {255, 255, 255}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        for (int32_t i = 0; i < 16; ++i) setSample(source, i % 4, i / 4, c.raw);
        ImageBayer16ConvParam param;
        ImageBayer16ConvParam_init(&param);
        c.set(&param);
        ASSERT_EQ(ImageBayer16_toRgb888WithParam(rgb, source, &param), kOk);
        EXPECT_EQ(Bytes(rgb->plane0, rgb->plane0 + 3), c.expected);
    }
}

TEST(Bayer, Mosaics) {
    // Each source pixel is 10, 20, 30 in byte order, and these are copied unmixed. In words,
    // ImageRgb888_toBayer16 stores 30 as the bytes 30, 0, while Image_conv_Rgb888ToBayer16 stores
    // 10 << 8 as 0, 10 and takes the first byte as red even from kBgr888.
    const struct {
        Status (*convert)(Image*, const Image*);
        ImageFormat source, format;
        Bytes firstRow, secondRow;
    } cases[] = {
        {ImageRgb888_toBayer8, kRgb888, kBayer8Rggb, {10, 20, 10, 20}, {20, 30, 20, 30}},
        {ImageRgb888_toBayer8, kBgr888, kBayer8Rggb + 1, {20, 30, 20, 30}, {10, 20, 10, 20}},
        {ImageYuv444Interleaved_toBayer8, kYuv444Vuy, kBayer8Rggb + 2, {20, 30, 20, 30}, {10, 20, 10, 20}},
        {ImageRgb888_toBayer16, kRgb888, kBayer16Rggb + 3, {30, 0, 20, 0}, {20, 0, 10, 0}},
        {Image_conv_Rgb888ToBayer16, kBgr888, kBayer16Rggb, {0, 10, 0, 20}, {0, 20, 0, 30}},
    };
    TestEnv heap;
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        ScopedImage source(heap), mosaic(heap);
        // 5 x 3 does not split into whole tiles, so the last column and row are dropped and 4 x 2
        // remain.
        ASSERT_EQ(source.init(c.source, 5, 3), kOk);
        for (int32_t i = 0; i < 45; ++i) source->plane0[i] = static_cast<uint8_t>(10 + i % 3 * 10);
        // The destination's format chooses the tile order; its size is taken from the source.
        ASSERT_EQ(mosaic.init(c.format, 0, 0), kOk);
        ASSERT_EQ(c.convert(mosaic, source), kOk);
        EXPECT_EQ(mosaic->width, 4);
        EXPECT_EQ(mosaic->height, 2);
        EXPECT_EQ(Bytes(rowOf(mosaic, 0), rowOf(mosaic, 0) + 4), c.firstRow);
        EXPECT_EQ(Bytes(rowOf(mosaic, 1), rowOf(mosaic, 1) + 4), c.secondRow);
        // Without a Bayer format there is no tile order to follow, so the call refuses and leaves
        // the size alone.
        ASSERT_EQ(mosaic.init(kUint8, 2, 2), kOk);
        EXPECT_EQ(c.convert(mosaic, source), kInvalidArgument);
        EXPECT_EQ(mosaic->width, 2);
    }
}

}  // namespace
}  // namespace KAV_ENGINE
