/*
 * Checks the reduction of a rectangle of an image to a smaller 8-bit luma image by a whole factor.
 * A known luma pattern is written into source formats with different byte layouts, and the result
 * is compared with a model of the sampling in expectedLuma, so the formats have to agree with each
 * other. The refusals are tested along with what they leave behind in the target, because some
 * come before the target is set up and some after.
 */
#include "image/luma_shrink.h"

#include <algorithm>
#include <string>

#include "image/bayer.h"
#include "support/test_env.h"

namespace KAV_ENGINE {
namespace {

// A pattern in which every pixel of a small neighbourhood differs; a multiple of 4, which RGB565 can hold.
int32_t lumaAt(int32_t x, int32_t y) {
    return (x * 36 + y * 52) % 252;
}

// Factor 2 averages a pixel with its diagonal neighbour, factors 3 and 4 average four pixels two
// apart, and the others take one pixel. The shifts cut off fractions. At (4, 3) with factor 2 the
// values are 48 and 136, which gives 92.
int32_t expectedLuma(int32_t x, int32_t y, int32_t factor) {
    if (factor == 2) return (lumaAt(x, y) + lumaAt(x + 1, y + 1)) >> 1;
    if (factor != 3 && factor != 4) return lumaAt(x, y);
    return (lumaAt(x, y) + lumaAt(x + 2, y) + lumaAt(x, y + 2) + lumaAt(x + 2, y + 2)) >> 2;
}

TEST(LumaShrink, SamplesEveryFormatAlike) {
    const struct {
        ImageFormat format;
        // Positions count from byte x * bytes. In VUYY the second luma is byte 3 of the group; the
        // odd pixel starts at byte 2, so its position is 1.
        int32_t bytes, position;  // of the luma of an even pixel; of an odd one with 4:2:2 groups
        int32_t oddPosition;
    } cases[] = {
        {kUint8, 1, 0, 0},      {kYuv420Semiplanar, 1, 0, 0}, {kYuv444Planar, 1, 0, 0},
        {kRgb888, 3, 1, 1},     {kAgrb8888, 4, 1, 1},         {kYuv444Uvy, 3, 2, 2},
        {kYuv422Uyvy, 2, 1, 1}, {kYuv422Vuyy, 2, 2, 1},       {kRgb565, 2, 0, 0},
    };
    TestEnv heap;
    for (const auto& c : cases) {
        SCOPED_TRACE(Image_getImageFormatStr(c.format));
        ScopedImage source(heap), small(heap);
        ASSERT_EQ(source.init(c.format, 50, 30), kOk);
        // With the rest of the plane at 0, reading a chroma or colour byte instead of luma gives a
        // wrong result.
        std::fill_n(source->plane0, source->pitch0 * 30, 0);
        for (int32_t y = 0; y < 30; ++y) {
            for (int32_t x = 0; x < 50; ++x) {
                const int32_t luma = lumaAt(x, y);
                uint8_t* pixel = rowOf(source, y) + x * c.bytes;
                if (c.format == kRgb565) {
                    // The six bits of green are split between the bytes: luma 148 is green 37,
                    // whose low bits 5 go to the top of the first byte and whose high bits 4 go to
                    // the bottom of the second.
                    pixel[0] = static_cast<uint8_t>(luma / 4 << 5);
                    pixel[1] = static_cast<uint8_t>(luma / 4 >> 3);
                } else {
                    pixel[x % 2 ? c.oddPosition : c.position] = static_cast<uint8_t>(luma);
                }
            }
        }
        // 45 x 27 isn't a multiple of most factors, so the rest is dropped: factor 7 gives 6 x 3.
        // With factor 3 the last sample is pixel (48, 29), the very corner of the rectangle.
        const int32_t rect[] = {4, 3, 49, 30};
        for (int32_t factor = 1; factor <= 7; ++factor) {
            ASSERT_EQ(Image_toYUint8Shrink(small, source, rect, factor), kOk);
            ASSERT_EQ(small->width, 45 / factor);
            ASSERT_EQ(small->height, 27 / factor);
            for (int32_t y = 0; y < small->height; ++y) {
                for (int32_t x = 0; x < small->width; ++x) {
                    ASSERT_EQ(rowOf(small, y)[x], expectedLuma(4 + x * factor, 3 + y * factor, factor))
                        << "factor " << factor << " at " << x << ", " << y;
                }
            }
        }
    }
}

TEST(LumaShrink, StartsAtTheGroup) {
    TestEnv heap;
    ScopedImage source(heap), small(heap);
    ASSERT_EQ(source.init(kYuv422Yuyv, 6, 1), kOk);
    for (int32_t x = 0; x < 6; ++x) source->plane0[2 * x] = static_cast<uint8_t>(x);
    // Column 3 is the second pixel of its group, so sampling starts at column 2. The width stays
    // 3, which gives columns 2 to 4.
    const int32_t rect[] = {3, 0, 6, 1};
    ASSERT_EQ(Image_toYUint8Shrink(small, source, rect, 1), kOk);
    EXPECT_EQ(std::string(small->plane0, small->plane0 + 3), "\2\3\4");
}

TEST(LumaShrink, Refuses) {
    TestEnv heap;
    ScopedImage source(heap), small(heap);
    ASSERT_EQ(source.init(kUint8, 8, 8), kOk);
    ASSERT_EQ(small.init(kUint8, 3, 3), kOk);
    const int32_t all[] = {0, 0, 8, 8};
    const int32_t outside[][4] = {{-1, 0, 8, 8}, {0, 0, 9, 8}, {0, -1, 8, 8}, {0, 0, 8, 9}, {5, 0, 4, 8}};
    for (const auto& rect : outside)
        EXPECT_EQ(Image_toYUint8Shrink(small, source, rect, 1), kInvalidArgument);
    EXPECT_EQ(Image_toYUint8Shrink(small, source, all, 0), kInvalidArgument);
    EXPECT_EQ(Image_toYUint8Shrink(small, source, all, -2), kInvalidArgument);
    // The view points into the block of source and must not be used once source is set up again
    // further down.
    Image view = {};
    ASSERT_EQ(Image_initSubImage(&view, source, 0, 0, 8, 8), kOk);
    for (const Image* same : {static_cast<Image*>(source), &view})
        EXPECT_EQ(Image_toYUint8Shrink(source, same, all, 2), kInvalidArgument) << "its pixels would be gone";
    for (ImageFormat format : {kBgr888, kInt32, kFloat}) {
        ASSERT_EQ(source.init(format, 8, 8), kOk);
        EXPECT_EQ(Image_toYUint8Shrink(small, source, all, 2), kUnsupported);
    }
    // The refused formats left the target as it was.
    EXPECT_EQ(small->width, 3);
    // Called directly, this conversion sets up the target before it refuses the format: the width
    // is now 8 / 2.
    EXPECT_EQ(ImageYuv422Interleaved_toYUint8Shrink(small, source, all, 2), kInvalidArgument);
    EXPECT_EQ(small->width, 4);
    // 8 / 9 is 0, and an empty result is reported as kOutOfMemory rather than as a bad argument.
    EXPECT_EQ(ImageUint8_toYUint8Shrink(small, source, all, 9), kOutOfMemory);
}

}  // namespace
}  // namespace KAV_ENGINE
