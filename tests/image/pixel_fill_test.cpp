/*
 * Checks the functions that fill an image with one colour, and above all where they stop writing.
 * A table pairs each format with a fill and the bytes it must leave at the start of a row, and one
 * loop runs the cases, each on a new image. The image is first set to a marker byte, then a
 * smaller view of it is filled. The result is read back through the larger image, whose rows run
 * on beyond the view.
 */
#include "image/pixel_fill.h"

#include <cstring>
#include <functional>
#include <vector>

#include "support/test_env.h"

namespace KAV_ENGINE {
namespace {

using Bytes = std::vector<uint8_t>;

// Fills a 5 x 3 view at the start of a larger image and compares the first and last row of each plane, up to
// the byte behind the last one that may change.
TEST(PixelFill, RowsAndSpareBytes) {
    // The last byte of each list is the untouched marker. The 16-bit fill drops the high bits, so
    // 0x12345 is stored as 0x2345, low byte first. YUYV comes in groups of two pixels, so a width
    // of 5 fills three groups, 12 bytes.
    const struct {
        ImageFormat format;
        std::function<Status(Image*)> fill;
        std::vector<Bytes> planes;
        // Three luma rows need 2 chroma rows in 4:2:0, rounded up, and 3 in 4:2:2. It is 0 where
        // there is one plane, and is then not read.
        int32_t chromaRows;
    } cases[] = {
        {kUint8, [](Image* i) { return ImageUint8_clear(i, 0x1FF); }, {{255, 255, 255, 255, 255, 7}}, 0},
        {kUint88,
         [](Image* i) { return ImageUint88_clear(i, 1, 2); },
         {{1, 2, 1, 2, 1, 2, 1, 2, 1, 2, 7}},
         0},
        {kUint16,
         [](Image* i) { return ImageUint16_clear(i, 0x12345); },
         {{0x45, 0x23, 0x45, 0x23, 0x45, 0x23, 0x45, 0x23, 0x45, 0x23, 7}},
         0},
        {kRgb888,
         [](Image* i) { return ImageRgb888_clear(i, 10, 20, 30); },
         {{10, 20, 30, 10, 20, 30, 10, 20, 30, 10, 20, 30, 10, 20, 30, 7}},
         0},
        {kBgr888,
         [](Image* i) { return ImageRgb888_clear(i, 10, 20, 30); },
         {{30, 20, 10, 30, 20, 10, 30, 20, 10, 30, 20, 10, 30, 20, 10, 7}},
         0},
        {kArgb8888,
         [](Image* i) { return ImageUint8888_clear(i, 1, 2, 3, 4); },
         {{4, 3, 2, 1, 4, 3, 2, 1, 4, 3, 2, 1, 4, 3, 2, 1, 4, 3, 2, 1, 7}},
         0},
        {kFloat,
         [](Image* i) { return ImageFloat_clear(i, -1.5f); },
         {{0, 0, 0xC0, 0xBF, 0, 0, 0xC0, 0xBF, 0, 0, 0xC0, 0xBF, 0, 0, 0xC0, 0xBF, 0, 0, 0xC0, 0xBF, 7}},
         0},
        {kYuv422Yuyv,
         [](Image* i) { return ImageYuv422Interleaved_clear_sub(i, 1, 2, 3, 4); },
         {{1, 2, 3, 4, 1, 2, 3, 4, 1, 2, 3, 4, 7}},
         0},
        {kYuv444Yuv,
         [](Image* i) { return ImageYuv444Interleaved_clear_sub(i, 1, 2, 3); },
         {{1, 2, 3, 1, 2, 3, 1, 2, 3, 1, 2, 3, 1, 2, 3, 7}},
         0},
        {kYuv420Planar,
         [](Image* i) { return ImageYuv420Planar_clear(i, 16, 1, 2); },
         {{16, 16, 16, 16, 16, 7}, {1, 1, 1, 7}, {2, 2, 2, 7}},
         2},
        {kYvu420Semiplanar,
         [](Image* i) { return ImageYuv420Semiplanar_clear(i, 16, 1, 2); },
         {{16, 16, 16, 16, 16, 7}, {1, 2, 1, 2, 1, 2, 7}},
         2},
        {kYuv422Semiplanar,
         [](Image* i) { return ImageYuv422Semiplanar_clear(i, 16, 1, 2); },
         {{16, 16, 16, 16, 16, 7}, {1, 2, 1, 2, 1, 2, 7}},
         3},
    };
    TestEnv heap;
    for (const auto& c : cases) {
        ScopedImage image(heap), view(heap);
        ASSERT_EQ(image.init(c.format, 12, 8), kOk);
        // No fill in the table writes a 7, so a byte that still holds it was not touched.
        std::memset(image->plane0, 7, static_cast<size_t>(Image_getSize(12, 8, c.format, kTotalBytes)));
        ASSERT_EQ(Image_initSubImage(view, image, 0, 0, 5, 3), kOk);
        ASSERT_EQ(c.fill(view), kOk);
        for (size_t p = 0; p < c.planes.size(); ++p) {
            const Bytes& expected = c.planes[p];
            const int32_t plane = static_cast<int32_t>(p), rows = p == 0 ? 3 : c.chromaRows;
            for (int32_t row : {0, rows - 1}) {
                const uint8_t* first = rowOf(image, row, plane);
                EXPECT_EQ(Bytes(first, first + expected.size()), expected)
                    << Image_getImageFormatStr(c.format) << ", plane " << plane << ", row " << row;
            }
            // The row just below the view must keep its first byte.
            EXPECT_EQ(*rowOf(image, rows, plane), 7);
        }
    }
}

}  // namespace
}  // namespace KAV_ENGINE
