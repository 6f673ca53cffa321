/*
 * Checks how pixels of various image formats become the 8x8 luma and chroma blocks of one MCU.
 * Each test fills an image, has Mcu run the routine that encoderInput picks for the format, and
 * compares samples with values worked out from coordinates or colours. The YUV test paints one
 * picture in ten layouts and so shows errors of addressing, while the RGB tests fix the colour
 * arithmetic and the rounding, which depends on the MCU's shape and on whether the image fills it.
 */
#include "jpeg/encoder/input.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <vector>

#include "image/image.h"
#include "support/test_env.h"

namespace KAV_ENGINE {
namespace {

// An MCU's samples, taken from the top left corner of an image.
struct Mcu {
    uint8_t blocks[4][64] = {}, cb[64] = {}, cr[64] = {};

    Mcu(const Image* image, int32_t blocksX, int32_t blocksY, int32_t x = 0, int32_t y = 0) {
        uint8_t* luma[4] = {blocks[0], blocks[1], blocks[2], blocks[3]};
        encoderInput(image->format)(luma, cb, cr, image, image->width, image->height, x, y, blocksX, blocksY);
    }
    // Blocks lie in a grid of two columns whatever the MCU's shape: in one that is 1 block wide
    // and 2 high, row 8 is found in blocks[2], not blocks[1].
    uint8_t luma(int32_t x, int32_t y) const { return blocks[2 * (y / 8) + x / 8][8 * (y % 8) + x % 8]; }
};

// Every format describes the same picture: luma 10 x + y, and for each square of 2x2 pixels a chroma of its
// own.
uint8_t lumaAt(int32_t x, int32_t y) {
    return static_cast<uint8_t>(10 * x + y);
}
// Constant over 2x2 pixels, so subsampling returns it unchanged, whether by averaging or by
// picking. At x = 5, y = 3 it is 100 + 8 + 2 = 110, and V is 145.
uint8_t uAt(int32_t x, int32_t y) {
    return static_cast<uint8_t>(100 + 8 * (y / 2) + x / 2);
}
uint8_t vAt(int32_t x, int32_t y) {
    return static_cast<uint8_t>(200 - uAt(x, y) / 2);
}

void paint(Image* image) {
    const ImageFormat format = image->format;
    const bool vFirst = format == kYvu420Semiplanar || format == kYvu422Semiplanar;
    const int32_t rowShift =
        format == kYuv420Planar || format == kYuv420Semiplanar || format == kYvu420Semiplanar;
    for (int32_t y = 0; y < image->height; ++y) {
        for (int32_t x = 0; x < image->width; ++x) {
            if (format == kYuv444Yuv) {
                uint8_t* pixel = rowOf(image, y) + 3 * x;
                pixel[0] = lumaAt(x, y);
                pixel[1] = uAt(x, y);
                pixel[2] = vAt(x, y);
            } else if (Image_isYuv422Interleaved(format)) {
                uint8_t* group = rowOf(image, y) + 4 * (x / 2);
                group[channel(format, 'Y', x % 2)] = lumaAt(x, y);
                group[channel(format, 'U')] = uAt(x, y);
                group[channel(format, 'V')] = vAt(x, y);
            } else {
                rowOf(image, y)[x] = lumaAt(x, y);
                // Without a third plane U and V alternate in the second, hence the step of 2.
                // vFirst is then the offset of U in each pair and !vFirst that of V.
                const int32_t row = y >> rowShift, step = image->plane2 ? 1 : 2;
                uint8_t* v = image->plane2 ? rowOf(image, row, 2) : rowOf(image, row, 1) + !vFirst;
                rowOf(image, row, 1)[vFirst + step * (x / 2)] = uAt(x, y);
                v[step * (x / 2)] = vAt(x, y);
            }
        }
    }
}

TEST(EncoderInput, TakesEveryYuvLayout) {
    TestEnv env;
    const ImageFormat formats[] = {kYuv422Yuyv,       kYuv422Vyuy,   kYuv422Uvyy,       kYuv422Planar,
                                   kYuv422Semiplanar, kYuv420Planar, kYuv420Semiplanar, kYvu422Semiplanar,
                                   kYvu420Semiplanar, kYuv444Yuv};
    const int32_t sizes[][2] = {{16, 16}, {13, 11}, {7, 16}};
    for (const ImageFormat format : formats) {
        for (const auto& [width, height] : sizes) {
            ScopedImage image(env);
            ASSERT_EQ(kOk, image.init(format, width, height));
            paint(image);
            for (int32_t shape = 0; shape < 4; ++shape) {
                const int32_t blocksX = 1 + shape % 2, blocksY = 1 + shape / 2;
                const Mcu mcu(image, blocksX, blocksY);
                // Just pixels inside the image are compared; what fills the rest of the MCU is
                // left open.
                for (int32_t y = 0; y < std::min(height, 8 * blocksY); ++y) {
                    for (int32_t x = 0; x < std::min(width, 8 * blocksX); ++x) {
                        // The chroma block spans the whole MCU: if that is two blocks wide, pixels
                        // 12 and 13 share column 6; if it is one block wide, each pixel has a
                        // column of its own.
                        const int32_t sample = 8 * (y / blocksY) + x / blocksX;
                        ASSERT_EQ(lumaAt(x, y), mcu.luma(x, y))
                            << Image_getImageFormatStr(format) << x << ' ' << y;
                        ASSERT_EQ(uAt(x, y), mcu.cb[sample])
                            << Image_getImageFormatStr(format) << x << ' ' << y;
                        ASSERT_EQ(vAt(x, y), mcu.cr[sample])
                            << Image_getImageFormatStr(format) << x << ' ' << y;
                    }
                }
            }
        }
    }
}

TEST(EncoderInput, ConvertsColoursOfEveryRgbOrder) {
    struct Colour {
        uint8_t r, g, b;
        uint8_t y, cb, cr;
    };
    // Expected values are rounded down: for {10, 200, 90} luma is 2.99 + 117.4 + 10.26 = 130.65,
    // stored as 130.
    const Colour colours[] = {{255, 255, 255, 255, 128, 128}, {0, 0, 0, 0, 128, 128},
                              {0, 0, 255, 29, 255, 107},      {255, 255, 0, 225, 0, 148},
                              {255, 0, 0, 76, 84, 255},       {10, 200, 90, 130, 105, 41}};
    TestEnv env;
    std::vector<ImageFormat> formats = {kRgb888, kBgr888};
    for (ImageFormat format = kBgra8888; format <= kArgb8888; ++format) formats.push_back(format);
    for (const ImageFormat format : formats) {
        // Relies on the order of the enum, where the two formats of 3 bytes come before those of
        // 4.
        const int32_t bytes = format <= kBgr888 ? 3 : 4;
        ScopedImage image(env);
        ASSERT_EQ(kOk, image.init(format, 16, 16));
        for (const Colour& c : colours) {
            for (int32_t i = 0; i < 16 * 16; ++i) {
                uint8_t* pixel = image->plane0 + bytes * i;
                const int32_t red = format == kRgb888 ? 0 : format == kBgr888 ? 2 : channel(format, 'R');
                pixel[red] = c.r;
                pixel[bytes == 3 ? 1 : channel(format, 'G')] = c.g;
                pixel[bytes == 3 ? 2 - red : channel(format, 'B')] = c.b;
            }
            const Mcu mcu(image, 2, 2);
            ASSERT_EQ(c.y, mcu.luma(15, 15)) << Image_getImageFormatStr(format);
            ASSERT_EQ(c.cb, mcu.cb[63]) << Image_getImageFormatStr(format);
            ASSERT_EQ(c.cr, mcu.cr[63]) << Image_getImageFormatStr(format);
        }
    }
}

// Blue 0 to 3 in a square of four: the chroma is that of their average, or at an odd edge that of the last
// pixel.
TEST(EncoderInput, SharesTheChromaOfSquares) {
    TestEnv env;
    const auto blueMcu = [&](int32_t width) {
        ScopedImage image(env);
        EXPECT_EQ(kOk, image.init(kRgb888, width, 8));
        std::memset(image->plane0, 0, 3 * 8 * width);
        for (int32_t i = 0; i < 4; ++i) rowOf(image, i / 2)[3 * (i % 2) + 2] = static_cast<uint8_t>(60 * i);
        return Mcu(image, 1, 1);
    };
    // The blues are 0, 60, 120 and 180, on average 90, and blue adds half its value to Cb. An
    // image of width 7 cannot fill the block, and there samples 0 and 9 have the chroma of their
    // own pixels.
    const Mcu whole = blueMcu(8), odd = blueMcu(7);
    for (const int32_t sample : {0, 1, 8, 9}) EXPECT_EQ(128 + 90 / 2, whole.cb[sample]);
    EXPECT_EQ(128 + 0, odd.cb[0]);
    EXPECT_EQ(128 + 180 / 2, odd.cb[9]);
}

// Whole blocks of narrow MCUs read the channels without their half step, and take the chroma of even rows.
TEST(EncoderInput, Rgb565HasTwoRoundings) {
    TestEnv env;
    ScopedImage image(env);
    ASSERT_EQ(kOk, image.init(kRgb565, 16, 16));
    for (int32_t y = 0; y < 16; ++y) {
        const uint16_t pixel = y % 2 ? 31 : 31 << 11;  // blue below red
        for (int32_t x = 0; x < 16; ++x) std::memcpy(rowOf(image, y) + 2 * x, &pixel, 2);
    }
    // Red 31 is 248 without the half step and 252 with it, and an empty channel becomes 4, or 2
    // for green. Chroma row 1 of the narrow MCU comes from pixel row 2, which is red again; in the
    // single block it comes from row 1, which is blue. In the wide MCU red and blue both average
    // (252 + 4) / 2 = 128.
    const Mcu narrow(image, 1, 2), single(image, 1, 1), wide(image, 2, 2);
    EXPECT_EQ(9798 * 248 >> 15, narrow.luma(0, 0));
    EXPECT_EQ((16384 * 248 >> 15) + 128, narrow.cr[0]);
    EXPECT_EQ((16384 * 248 >> 15) + 128, narrow.cr[8]);
    EXPECT_EQ((-2654 * 248 >> 15) + 128, single.cr[8]);
    EXPECT_EQ((9798 * 252 + 19235 * 2 + 3735 * 4) >> 15, wide.luma(0, 0));
    EXPECT_EQ(((16384 - 2654) * 128 - 13730 * 2) / 32768 + 128, wide.cr[0]);
}

}  // namespace
}  // namespace KAV_ENGINE
