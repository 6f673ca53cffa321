/*
 * Compares the conversions between YUV, RGB and other pixel formats with worked-out bytes. Most
 * tests fill a source with known values, run a conversion into a target prepared with 7, and check
 * both the converted pixels and the bytes that have to stay untouched. Odd sizes recur because the
 * last column and row then have no partner for their shared chroma. Rectangles that get aligned
 * are written back to the caller, so the tests check the array after the call as well. Single
 * colours test the arithmetic, while patterns test which pixel is read.
 */
#include "image/pixel_convert.h"

#include <algorithm>
#include <vector>

#include "image/pixel_fill.h"
#include "support/test_env.h"

namespace KAV_ENGINE {
namespace {

using Bytes = std::vector<uint8_t>;
using Convert = Status(Image*, const Image*);

// Reads straight from memory without a bounds check, so count may reach past the image width. The
// tests use that to look at padding and at rows without gaps.
Bytes bytesOf(const Image* image, int32_t row, int32_t count, int32_t plane = 0) {
    const uint8_t* first = rowOf(image, row, plane);
    return Bytes(first, first + count);
}

void setBytes(Image* image, const Bytes& bytes, int32_t row = 0, int32_t plane = 0) {
    std::copy(bytes.begin(), bytes.end(), rowOf(image, row, plane));
}

// Fills the planes as one run of kTotalBytes from plane0. That holds for an image that owns its
// block, not for a view, whose rows have foreign bytes between them.
void setAll(Image* image, uint8_t value) {
    std::fill_n(image->plane0, Image_getSize(image->width, image->height, image->format, kTotalBytes), value);
}

Bytes repeated(const Bytes& pixel, int32_t count) {
    Bytes bytes;
    for (int32_t i = 0; i < count; ++i) bytes.insert(bytes.end(), pixel.begin(), pixel.end());
    return bytes;
}

// 4:2:0 rounds, the other formats cut off. 37 columns make a vector loop, its rest and a column without
// neighbour.
TEST(YuvToRgb, Colours) {
    const struct {
        // The second colour shows the rounding: blue lies about 1.77 above luma, which is 130 when
        // rounded and 129 when cut off. The last two run out of range, so red and blue must stop
        // at 0 and at 255 instead of wrapping.
        uint8_t y, u, v;
        Bytes from420, fromOthers;
    } cases[] = {
        {128, 128, 128, {128, 128, 128}, {128, 128, 128}},
        {128, 129, 129, {129, 127, 130}, {129, 127, 129}},
        {128, 127, 127, {127, 129, 126}, {126, 130, 126}},
        {76, 84, 255, {254, 1, 0}, {254, 1, 0}},
        {0, 0, 0, {0, 135, 0}, {0, 136, 0}},
        {255, 255, 255, {255, 121, 255}, {255, 121, 255}},
    };
    TestEnv heap;
    ScopedImage planar420(heap), pairs420(heap), pairs422(heap), groups(heap), pixels(heap), rgb(heap),
        argb(heap);
    ASSERT_EQ(planar420.init(kYuv420Planar, 37, 3), kOk);
    ASSERT_EQ(pairs420.init(kYuv420Semiplanar, 37, 3), kOk);
    ASSERT_EQ(pairs422.init(kYuv422Semiplanar, 37, 3), kOk);
    ASSERT_EQ(groups.init(kYuv422Uyvy, 37, 3), kOk);
    ASSERT_EQ(pixels.init(kYuv444Vyu, 37, 3), kOk);
    ASSERT_EQ(rgb.init(kRgb888, 37, 3), kOk);
    ASSERT_EQ(argb.init(kArgb8888, 37, 3), kOk);
    for (const auto& c : cases) {
        ImageYuv420Planar_clear(planar420, c.y, c.u, c.v);
        ImageYuv420Semiplanar_clear(pairs420, c.y, c.u, c.v);
        ImageYuv422Semiplanar_clear(pairs422, c.y, c.u, c.v);
        // The clear_sub calls take the bytes in memory order, so the arguments follow the layout:
        // U, Y, V, Y for UYVY here, and V, Y, U on the next line.
        ImageYuv422Interleaved_clear_sub(groups, c.u, c.y, c.v, c.y);
        ImageYuv444Interleaved_clear_sub(pixels, c.v, c.y, c.u);
        const struct {
            const Image* source;
            Convert *toRgb888, *toUint8888;
            const Bytes& expected;
        } families[] = {
            {planar420, ImageYuv420Planar_toRgb888, ImageYuv420Planar_toUint8888, c.from420},
            {pairs420, ImageYuv420Semiplanar_toRgb888, ImageYuv420Semiplanar_toUint8888, c.from420},
            {pairs422, ImageYuv422Semiplanar_toRgb888, ImageYuv422Semiplanar_toUint8888, c.fromOthers},
            {groups, ImageYuv422Interleaved_toRgb888, ImageYuv422Interleaved_toUint8888, c.fromOthers},
            {pixels, ImageYuv444Interleaved_toRgb888, nullptr, c.fromOthers},
        };
        for (const auto& family : families) {
            // Without the reset, pixels left by the previous family could pass as the result of
            // this one, since several expect the same colour.
            setAll(rgb, 7);
            setAll(argb, 7);
            ASSERT_EQ(family.toRgb888(rgb, family.source), kOk);
            EXPECT_EQ(bytesOf(rgb, 0, 37 * 3), repeated(family.expected, 37));
            // The third row is the last one of an odd height, so in 4:2:0 it has a chroma row
            // without a second luma row.
            EXPECT_EQ(bytesOf(rgb, 2, 37 * 3), repeated(family.expected, 37));
            if (!family.toUint8888) continue;
            ASSERT_EQ(family.toUint8888(argb, family.source), kOk);
            // Alpha is the first byte in kArgb8888, and the conversion sets it to 255.
            const Bytes opaque = {255, family.expected[0], family.expected[1], family.expected[2]};
            EXPECT_EQ(bytesOf(argb, 2, 37 * 4), repeated(opaque, 37));
            // The target needs four bytes per pixel, so the three-byte image is refused.
            EXPECT_EQ(family.toUint8888(rgb, family.source), kUnsupported);
        }
    }
    EXPECT_EQ(ImageYuv422Interleaved_toRgb888(rgb, planar420), kUnsupported);
    EXPECT_EQ(ImageYuv444Interleaved_toRgb888(rgb, planar420), kUnsupported);
}

TEST(YuvToRgb, PixelsTakeTheChromaOfTheirBlock) {
    TestEnv heap;
    ScopedImage planar(heap), pairs(heap), rgb(heap);
    ASSERT_EQ(planar.init(kYuv420Planar, 5, 3), kOk);
    ASSERT_EQ(pairs.init(kYuv420Semiplanar, 5, 3), kOk);
    ASSERT_EQ(rgb.init(kRgb888, 5, 3), kOk);
    setAll(planar, 128);
    setAll(pairs, 128);
    // A 5 x 3 image has 3 x 2 chroma samples. V runs from 128 to 153 in steps of 5, and with luma
    // and U in the middle just V moves red.
    for (int32_t row = 0; row < 2; ++row) {  // red above luma by 7 for every 5 of V
        const uint8_t first = static_cast<uint8_t>(128 + 15 * row);
        const uint8_t second = static_cast<uint8_t>(first + 5), third = static_cast<uint8_t>(first + 10);
        setBytes(planar, {first, second, third}, row, 2);
        setBytes(pairs, {128, first, 128, second, 128, third}, row, 1);
    }
    for (const Image* source : {static_cast<Image*>(planar), static_cast<Image*>(pairs)}) {
        ASSERT_EQ(
            (source == planar ? ImageYuv420Planar_toRgb888 : ImageYuv420Semiplanar_toRgb888)(rgb, source),
            kOk);
        for (int32_t y = 0; y < 3; ++y) {
            for (int32_t x = 0; x < 5; ++x) {
                // The term in brackets numbers the chroma blocks. Pixel (4, 2) lies in block 2 + 3
                // = 5, where V is 153, and so has red 128 + 35 = 163.
                EXPECT_EQ(rowOf(rgb, y)[3 * x], 128 + 7 * (x / 2 + 3 * (y / 2))) << x << ", " << y;
            }
        }
    }
}

TEST(YuvToRgb, WideRowsAreTheSameInBothPixelSizes) {
    const struct {
        ImageFormat format;
        Convert *toRgb888, *toUint8888;
    } cases[] = {{kYuv420Planar, ImageYuv420Planar_toRgb888, ImageYuv420Planar_toUint8888},
                 {kYuv420Semiplanar, ImageYuv420Semiplanar_toRgb888, ImageYuv420Semiplanar_toUint8888},
                 {kYuv422Vyuy, ImageYuv422Interleaved_toRgb888, ImageYuv422Interleaved_toUint8888}};
    TestEnv heap;
    for (const auto& c : cases) {
        SCOPED_TRACE(Image_getImageFormatStr(c.format));
        ScopedImage source(heap), rgb(heap), rgba(heap);
        ASSERT_EQ(source.init(c.format, 555, 2), kOk);
        ASSERT_EQ(rgb.init(kRgb888, 555, 2), kOk);
        // RGBA puts red, green and blue in the same order as RGB888, so the first three bytes of a
        // pixel can be compared directly.
        ASSERT_EQ(rgba.init(kRgba8888, 555, 2), kOk);
        const int32_t size = Image_getSize(555, 2, c.format, kTotalBytes);
        // The squares give luma and chroma that change from sample to sample; a single colour
        // would hide a pixel read from the wrong place.
        for (int32_t i = 0; i < size; ++i) source->plane0[i] = static_cast<uint8_t>(i * i / 7);
        ASSERT_EQ(c.toRgb888(rgb, source), kOk);
        ASSERT_EQ(c.toUint8888(rgba, source), kOk);
        for (int32_t i = 0; i < 2 * 555; ++i) {
            ASSERT_TRUE(std::equal(rgb->plane0 + 3 * i, rgb->plane0 + 3 * i + 3, rgba->plane0 + 4 * i)) << i;
        }
    }
}

TEST(YuvToRgb, Rectangles) {
    TestEnv heap;
    ScopedImage source(heap), target(heap), rgb(heap);
    ASSERT_EQ(source.init(kYuv420Semiplanar, 8, 6), kOk);
    ASSERT_EQ(target.init(kRgba8888, 8, 6), kOk);
    ASSERT_EQ(rgb.init(kRgb888, 8, 6), kOk);
    setAll(source, 128);
    // All four edges are rounded down to even numbers, the right and bottom ones too, so 7 becomes
    // 6 and the rectangle can lose a column. The last case reaches outside the image: the array
    // receives the aligned but unclipped values, and the pixels written still stay within the
    // image.
    const struct {
        int32_t given[4], aligned[4];
    } cases[] = {
        {{3, 1, 7, 5}, {2, 0, 6, 4}}, {{3, 3, 8, 6}, {2, 2, 8, 6}}, {{-3, -3, 99, 99}, {-4, -4, 98, 98}}};
    for (const auto& c : cases) {
        // A copy is needed because the call overwrites the rectangle with the aligned one, which
        // the loops below then use.
        int32_t rect[] = {c.given[0], c.given[1], c.given[2], c.given[3]};
        setAll(target, 7);
        ASSERT_EQ(ImageYuv420Semiplanar_toUint8888_withRect(target, source, rect), kOk);
        EXPECT_TRUE(std::equal(rect, rect + 4, c.aligned));
        for (int32_t y = 0; y < 6; ++y) {
            for (int32_t x = 0; x < 8; ++x) {
                const bool inside = x >= rect[0] && y >= rect[1] && x < rect[2] && y < rect[3];
                // The source is mid-grey, so a converted pixel has 128 in its first byte and an
                // untouched one keeps 7.
                EXPECT_EQ(rowOf(target, y)[4 * x], inside ? 128 : 7) << x << ", " << y;
            }
        }
    }
    int32_t rect[] = {1, 1, 3, 3};
    EXPECT_EQ(ImageYuv420Semiplanar_toUint8888_withRect(rgb, source, rect), kUnsupported);
    // The format is refused before the rectangle is aligned, so the array keeps its values.
    EXPECT_EQ(rect[0], 1);
}

// The rectangle is a window of the source stretched over the destination.
TEST(YuvToRgb, StretchesInterleaved444) {
    TestEnv heap;
    ScopedImage source(heap), target(heap);
    ASSERT_EQ(source.init(kYuv444Yuv, 8, 4), kOk);
    ASSERT_EQ(target.init(kRgb888, 4, 2), kOk);
    setAll(source, 128);
    // Luma is the number of the pixel, and neutral chroma makes the result grey, so the output
    // tells which source pixel was taken.
    for (int32_t i = 0; i < 32; ++i) source->plane0[3 * i] = static_cast<uint8_t>(i);
    const int32_t all[] = {0, 0, 4, 2}, corner[] = {2, 1, 4, 2}, outside[] = {-1, -1, 9, 9};
    // The source is twice as large both ways, so target row 1 reads source row 2, which starts at
    // 2 * 8 = 16, and takes every second pixel.
    ASSERT_EQ(ImageYuv444Interleaved_toRgb888_withRect(target, source, all), kOk);
    EXPECT_EQ(bytesOf(target, 1, 12), (Bytes{16, 16, 16, 18, 18, 18, 20, 20, 20, 22, 22, 22}));
    // The rectangle is given in units of the target, but the output starts at the target's first
    // pixel. Corner (2, 1) maps to source pixel (4, 2), number 2 * 8 + 4 = 20.
    ASSERT_EQ(ImageYuv444Interleaved_toRgb888_withRect(target, source, corner), kOk);
    EXPECT_EQ(bytesOf(target, 0, 6), (Bytes{20, 20, 20, 22, 22, 22}));
    EXPECT_EQ(ImageYuv444Interleaved_toRgb888_withRect(target, source, outside), kOk);
    ASSERT_EQ(source.init(kYuv444Yuv, 0, 4), kOk);
    EXPECT_EQ(ImageYuv444Interleaved_toRgb888_withRect(target, source, all), kInvalidArgument);
    ASSERT_EQ(target.init(kRgb888, 0, 0), kOk);
    // The source is still empty, which gave kInvalidArgument above. With an empty target and an
    // empty rectangle kFailure is the answer instead.
    const int32_t empty[] = {2, 1, 2, 2};
    EXPECT_EQ(ImageYuv444Interleaved_toRgb888_withRect(target, source, empty), kFailure);
}

// Red, blue and green above three black pixels; the third column and the third row have no neighbour.
TEST(RgbToYuv, PairsAndSinglePixels) {
    TestEnv heap;
    ScopedImage rgb(heap), rgba(heap);
    ASSERT_EQ(rgb.init(kRgb888, 3, 3), kOk);
    ASSERT_EQ(rgba.init(kArgb8888, 3, 3), kOk);
    setAll(rgb, 0);
    setBytes(rgb, {255, 0, 0, 0, 0, 255, 0, 255, 0});
    // The four-byte source is made by a conversion, so both sources show the same picture and
    // differences in the table come from the conversions to YUV.
    ASSERT_EQ(ImageRgb888_toUint8888(rgba, rgb), kOk);

    const struct {
        Convert* convert;
        const Image* source;
        ImageFormat format;
        // In 4:2:2 the first two pixels share chroma: U of red and blue is 84 and 255, on average
        // 170. The third column stands alone with 43. For 4:2:0 the RGB888 conversions also
        // average with the black row below, (170 + 128) / 2 = 149, while the four-byte ones take
        // chroma from the upper row alone and give 170 again. The RGB888 path to 4:2:0 also has 77
        // instead of 76 as the luma of red.
        Bytes luma, chroma, secondChroma;  // of the first row; planes 1 and 2
    } cases[] = {
        {ImageRgb888_toYuv422Planar, rgb, kYuv422Planar, {76, 29, 149}, {170, 43}, {181, 21}},
        {ImageRgb888_toYuv422Semiplanar, rgb, kYuv422Semiplanar, {76, 29, 149}, {170, 181, 43, 21}, {}},
        {ImageRgb888_toYvu422Semiplanar, rgb, kYvu422Semiplanar, {76, 29, 149}, {181, 170, 21, 43}, {}},
        {ImageRgb888_toYuv420Planar, rgb, kYuv420Planar, {77, 29, 149}, {149, 86}, {155, 75}},
        {ImageRgb888_toYuv420Semiplanar, rgb, kYuv420Semiplanar, {77, 29, 149}, {149, 155, 86, 75}, {}},
        {ImageRgb888_toYvu420Semiplanar, rgb, kYvu420Semiplanar, {77, 29, 149}, {155, 149, 75, 86}, {}},
        {ImageRgb888_toYuv444Planar, rgb, kYuv444Planar, {76, 29, 149}, {84, 255, 43}, {255, 107, 21}},
        {ImageUint8888_toYuv422Planar, rgba, kYuv422Planar, {76, 29, 149}, {170, 43}, {181, 21}},
        {ImageUint8888_toYuv422Semiplanar, rgba, kYuv422Semiplanar, {76, 29, 149}, {170, 181, 43, 21}, {}},
        {ImageUint8888_toYvu422Semiplanar, rgba, kYvu422Semiplanar, {76, 29, 149}, {181, 170, 21, 43}, {}},
        {ImageUint8888_toYuv420Planar, rgba, kYuv420Planar, {76, 29, 149}, {170, 43}, {181, 21}},
        {ImageUint8888_toYuv420Semiplanar, rgba, kYuv420Semiplanar, {76, 29, 149}, {170, 181, 43, 21}, {}},
        {ImageUint8888_toYvu420Semiplanar, rgba, kYvu420Semiplanar, {76, 29, 149}, {181, 170, 21, 43}, {}},
        {ImageUint8888_toYuv444Planar, rgba, kYuv444Planar, {76, 29, 149}, {84, 255, 43}, {255, 107, 21}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        // The target is a 3 x 3 view of an 8 x 4 image, so a conversion that ignores the pitch or
        // writes too much hits bytes that should be 7.
        ScopedImage whole(heap), yuv(heap);  // pitches wider than the rows
        ASSERT_EQ(whole.init(c.format, 8, 4), kOk);
        setAll(whole, 7);
        ASSERT_EQ(Image_initSubImage(yuv, whole, 0, 0, 3, 3), kOk);
        ASSERT_EQ(c.convert(yuv, c.source), kOk);
        EXPECT_EQ(bytesOf(yuv, 0, 3), c.luma);
        // The fourth byte lies behind the view and must not be written, even though the columns
        // are handled in pairs.
        EXPECT_EQ(bytesOf(yuv, 2, 4), (Bytes{0, 0, 0, 7}));
        const int32_t count = static_cast<int32_t>(c.chroma.size());
        EXPECT_EQ(bytesOf(yuv, 0, count, 1), c.chroma);
        EXPECT_EQ(bytesOf(yuv, 0, static_cast<int32_t>(c.secondChroma.size()), 2), c.secondChroma);
        // Three rows have two chroma rows in 4:2:0 and three in the other formats. The last
        // belongs to black pixels and is therefore neutral, 128.
        const int32_t lastRow = Image_isYuv420(c.format) || Image_isYvu420(c.format) ? 1 : 2;
        EXPECT_EQ(bytesOf(yuv, lastRow, count, 1), Bytes(c.chroma.size(), 128));
        EXPECT_EQ(rowOf(yuv, 0, 1)[count], 7);
    }
}

TEST(RgbToYuv, AlignsRectangles) {
    TestEnv heap;
    ScopedImage rgb(heap), yuv(heap);
    ASSERT_EQ(rgb.init(kRgb888, 10, 6), kOk);
    setAll(rgb, 255);
    const struct {
        Status (*convert)(Image*, const Image*, int32_t[4]);
        ImageFormat format;
        // 4:2:2 shares chroma between columns alone, so just left and right are made even; 4:2:0
        // aligns the rows too. Both lose column 8 but gain column 2.
        int32_t aligned[4];
    } cases[] = {{ImageRgb888_toYuv422Planar_withRect, kYuv422Planar, {2, 1, 8, 5}},
                 {ImageRgb888_toYuv420Semiplanar_withRect, kYuv420Semiplanar, {2, 0, 8, 4}}};
    for (const auto& c : cases) {
        ASSERT_EQ(yuv.init(c.format, 10, 6), kOk);
        setAll(yuv, 7);
        int32_t rect[] = {3, 1, 9, 5};
        ASSERT_EQ(c.convert(yuv, rgb, rect), kOk);
        EXPECT_TRUE(std::equal(rect, rect + 4, c.aligned));
        EXPECT_EQ(bytesOf(yuv, 3, 10), (Bytes{7, 7, 255, 255, 255, 255, 255, 255, 7, 7}));
        // The bottom edge is exclusive after aligning, so that row keeps its 7: row 5 for 4:2:2,
        // row 4 for 4:2:0.
        EXPECT_EQ(rowOf(yuv, c.aligned[3])[2], 7);
    }
}

// Interleaved destinations get their rows without gaps.
TEST(RgbToYuv, Interleaved) {
    TestEnv heap;
    ScopedImage rgb(heap), rgb565(heap), yuv(heap);
    ASSERT_EQ(rgb.init(kRgb888, 5, 2), kOk);
    for (int32_t i = 0; i < 10; ++i) {
        const uint8_t grey = static_cast<uint8_t>(10 * i);
        std::fill_n(rgb->plane0 + 3 * i, 3, grey);
    }
    // The target is wider than the results on purpose. Its pitch is 24 bytes, yet the second
    // converted row starts right behind the first.
    ASSERT_EQ(yuv.init(kYuv422Uyvy, 12, 4), kOk);

    // Columns 1 to 3 grow to 1 to 4, that is 8 bytes per row. Greys are 10 times the pixel number,
    // and row 1 starts at pixel 5, so its bytes 60 to 90 follow directly after 40.
    const int32_t rect[] = {1, 0, 4, 2};  // an odd width takes in the next column
    ASSERT_EQ(ImageRgb888_toYuv422Interleaved_withRect(yuv, rgb, rect), kOk);
    EXPECT_EQ(bytesOf(yuv, 0, 16),
              (Bytes{128, 10, 128, 20, 128, 30, 128, 40, 128, 60, 128, 70, 128, 80, 128, 90}));
    // At the full width of 5 there is no next column to take in. The row ends with 40 twice and is
    // 12 bytes long, so 50 starts at byte 12.
    ASSERT_EQ(ImageRgb888_toYuv422Interleaved(yuv, rgb), kOk);  // and the last one again at the edge
    EXPECT_EQ(bytesOf(yuv, 0, 16),
              (Bytes{128, 0, 128, 10, 128, 20, 128, 30, 128, 40, 128, 40, 128, 50, 128, 60}));
    EXPECT_EQ(ImageRgb888_toYuv422Interleaved(rgb565, rgb), kUnsupported);

    ASSERT_EQ(rgb565.init(kRgb565, 5, 1), kOk);
    ImageRgb565_clear(rgb565, 0xF800);
    // Two white pixels in front of three red ones. White expands to 248, 252, 248, which is why
    // its luma is 250 and not 255.
    rgb565->plane0[0] = rgb565->plane0[1] = 0xFF;
    rgb565->plane0[2] = rgb565->plane0[3] = 0xFF;
    // A null rectangle means the whole image. The fifth pixel has no partner, so the row ends with
    // a second copy of the group made from pixels 2 and 3.
    ASSERT_EQ(ImageRgb565_toYuv422Interleaved(yuv, rgb565, nullptr), kOk);  // repeats the last whole group
    EXPECT_EQ(bytesOf(yuv, 0, 12), (Bytes{126, 250, 126, 250, 86, 74, 252, 74, 86, 74, 252, 74}));

    ScopedImage bgr(heap), yuv444(heap);
    ASSERT_EQ(bgr.init(kBgr888, 3, 1), kOk);
    ASSERT_EQ(yuv444.init(kYuv444Vyu, 4, 1), kOk);
    // The colour is blue, with luma 29, U 255 and V 107, and the VYU layout puts V first.
    ImageRgb888_clear(bgr, 0, 0, 255);
    ASSERT_EQ(ImageRgb888_toYuv444Interleaved(yuv444, bgr), kOk);
    EXPECT_EQ(bytesOf(yuv444, 0, 9), repeated({107, 29, 255}, 3));
    EXPECT_EQ(ImageRgb888_toYuv444Interleaved(yuv, bgr), kUnsupported);
}

TEST(RgbToRgb, Pixels) {
    const struct {
        Convert* convert;
        ImageFormat from, to;
        // 16-bit values have their low byte first: 200, 100, 50 shrink to 25, 25, 6, packed as
        // 0xCB26. Going to 16 bits per channel moves the value into the high byte, and going back
        // takes that byte without rounding, so 0x01FF gives 1. From RGB565 the missing low bits
        // become 0, so white ends at 248, 252, 248. Alpha is dropped or set to 255.
        Bytes given, expected;
    } cases[] = {
        {ImageRgb888_toUint8888, kRgb888, kBgra8888, {10, 20, 30}, {30, 20, 10, 255}},
        {ImageRgb888_toUint8888, kBgr888, kRgba8888, {30, 20, 10}, {30, 20, 10, 255}},
        {ImageRgb888_toRgb565, kRgb888, kRgb565, {200, 100, 50}, {0x26, 0xCB}},
        {ImageRgb888_toRgb161616, kRgb888, kRgb161616, {255, 1, 2}, {0, 255, 0, 1, 0, 2}},
        {ImageUint8888_toRgb888, kBgra8888, kBgr888, {10, 20, 30, 40}, {30, 20, 10}},
        {ImageUint8888_toRgb565, kRgba8888, kRgb565, {8, 4, 8, 0}, {0x21, 0x08}},
        {ImageRgb565_toRgb888, kRgb565, kRgb888, {0xFF, 0xFF}, {248, 252, 248}},
        {ImageRgb565_toUint8888, kRgb565, kRgba8888, {0x00, 0xF8}, {248, 0, 0, 255}},
        {ImageUint8_toUint16, kUint8, kUint16, {255}, {0, 255}},
        {ImageUint16_toUint8, kUint16, kUint8, {0xFF, 0x01}, {1}},
    };
    TestEnv heap;
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        ScopedImage source(heap), target(heap);
        ASSERT_EQ(source.init(c.from, 19, 2), kOk);
        // The common part is 18 x 2: the source has one more column and the target one more row.
        ASSERT_EQ(target.init(c.to, 18, 3), kOk);  // what both have is converted
        setAll(target, 7);
        // The 38 pixels are written as one run across both rows, which works because these images
        // are stored without gaps between rows.
        setBytes(source, repeated(c.given, 38));
        ASSERT_EQ(c.convert(target, source), kOk);
        EXPECT_EQ(bytesOf(target, 1, 18 * static_cast<int32_t>(c.expected.size())), repeated(c.expected, 18));
        // The third row has no counterpart in the source and must keep its 7.
        EXPECT_EQ(rowOf(target, 2)[0], 7);
    }
}

}  // namespace
}  // namespace KAV_ENGINE
