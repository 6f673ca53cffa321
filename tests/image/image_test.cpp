/*
 * Exercises the life of an image: allocating its planes, describing memory of the caller, making
 * views and copying pixels. An image either owns one block that holds its planes one behind the
 * other, or refers to memory that belongs to someone else, as views do. Much of what is refused
 * here follows from that difference, because setting up an owner again can release the block that
 * a view still points into. The fill level of the test heap shows when a block is taken, kept or
 * given back.
 */
#include "image/image.h"

#include <cstring>

#include "support/test_env.h"

namespace KAV_ENGINE {
namespace {

TEST(Image, OwnsOneBlock) {
    TestEnv heap;
    ScopedImage image(heap);
    ASSERT_EQ(image.init(kYuv420Semiplanar, 640, 480), kOk);
    uint8_t* const block = image->plane0;
    const uint32_t used = heap.used();
    EXPECT_GE(used, 460800u);
    EXPECT_EQ(image->plane1, block + 640 * 480);
    EXPECT_EQ(image->plane2, nullptr);
    EXPECT_EQ(image->pitch1, 640);

    // The same total size keeps the block, whatever else changes.
    ASSERT_EQ(image.init(kYuv420Planar, 480, 640), kOk);
    EXPECT_EQ(image->plane0, block);
    // The third plane follows 480 * 640 bytes of luma and a quarter of that for the first chroma
    // plane, hence 5 / 4.
    EXPECT_EQ(image->plane2, block + 480 * 640 * 5 / 4);
    ASSERT_EQ(image.init(kYuv420Semiplanar, 640, 482), kOk);
    // Two more rows cost 640 * 2 * 3 / 2 = 1920 bytes. The use grows by just that, within 32 bytes
    // of slack for the heap's own needs, so the old block must have been given back.
    EXPECT_NEAR(heap.used(), used + 462720 - 460800, 32);

    // An empty size is valid: it succeeds, releases the block and leaves no plane.
    ASSERT_EQ(image.init(kUint8, 0, 5), kOk);
    EXPECT_EQ(image->plane0, nullptr);
    EXPECT_EQ(heap.used(), 0u);
}

TEST(Image, RefusesWhatItCannotHold) {
    TestEnv heap;
    ScopedImage image(heap);
    EXPECT_EQ(image.init(kUint8, -1, 5), kInvalidArgument);
    EXPECT_EQ(image.init(kImageFormats, 5, 5), kInvalidArgument);
    EXPECT_EQ(Image_init(nullptr, 5, 5, nullptr, kUint8), kInvalidArgument);
    ASSERT_EQ(image.init(kUint8, 5, 5), kOk);
    EXPECT_EQ(image.init(kRgba8888, 32768, 32769), kOutOfMemory);  // 131072 bytes when cut to 32 bits
    // The 5 x 5 block is gone after the failed call, so a failure doesn't bring back the earlier
    // contents. The image can still be set up again.
    EXPECT_EQ(image->plane0, nullptr);
    EXPECT_EQ(image.init(kUint8, 5, 5), kOk);
    // The 25000000 bytes are a valid size, but more than the test heap can give.
    EXPECT_EQ(image.init(kUint8, 5000, 5000), kOutOfMemory);
    EXPECT_EQ(heap.used(), 0u);
}

TEST(Image, DescribesCallersPlanes) {
    TestEnv heap;
    ScopedImage image(heap);
    // Starting with a block of its own shows that taking over the caller's planes releases it.
    ASSERT_EQ(image.init(kUint8, 50, 50), kOk);
    // 5 x 3 is stored as 6 x 4, so luma takes 24 bytes and each chroma plane 2 rows of 3.
    uint8_t y[24], u[6], v[6];
    void* planes[] = {y, u, v};
    ASSERT_EQ(Image_init(image, 5, 3, planes, kYuv420Planar), kOk);
    EXPECT_EQ(heap.used(), 0u);
    EXPECT_EQ(image->plane2, v);
    EXPECT_EQ(image->pitch0, 6);
    EXPECT_EQ(image->pitch2, 3);
    EXPECT_EQ(image->external, 1);

    // The pitches follow directly behind the planes in the same array. This format has two planes,
    // so slots 2 and 3 are pitches; with three planes they would start at slot 3. A negative pitch
    // is taken as it is.
    void* withPitches[] = {y, u, pitchSlot(8), pitchSlot(-6)};
    ASSERT_EQ(Image_initWithPitch(image, 5, 3, withPitches, kYvu420Semiplanar), kOk);
    EXPECT_EQ(image->pitch0, 8);
    EXPECT_EQ(image->pitch1, -6);
    EXPECT_EQ(image->plane2, nullptr);
}

TEST(Image, ViewsStartAtTheirPixel) {
    // Distances of the pixel (7, 5) from the start of the planes.
    const struct {
        ImageFormat format;
        int32_t rows[3], bytes[3];
    } cases[] = {
        {kRgb565, {5}, {14}},
        {kRgb888, {5}, {21}},
        {kArgb8888, {5}, {28}},
        {kLab, {5}, {84}},
        {kYuv422Uyvy, {5}, {12}},
        {kBayer10M8L2PackedRggb, {5}, {8}},
        {kYuv422Planar, {5, 5, 5}, {7, 3, 3}},
        {kYuv420Planar, {5, 2, 2}, {7, 3, 3}},
        {kYuv444Planar, {5, 5, 5}, {7, 7, 7}},
        {kYvu422Semiplanar, {5, 5}, {7, 6}},
        {kYuv420Semiplanar, {5, 2}, {7, 6}},
    };
    TestEnv heap;
    for (const auto& c : cases) {
        ScopedImage image(heap), view(heap);
        ASSERT_EQ(image.init(c.format, 20, 10), kOk);
        ASSERT_EQ(Image_initSubImage(view, image, 7, 5, 12, 5), kOk);
        for (int32_t p = 0; p < planeCount(formatLayout(c.format)); ++p) {
            EXPECT_EQ(planeOf(view, p), rowOf(image, c.rows[p], p) + c.bytes[p])
                << Image_getImageFormatStr(c.format) << ", plane " << p;
            EXPECT_EQ(pitchOf(view, p), pitchOf(image, p));
        }
        // Four groups of five bytes from byte 8 on would end behind the row.
        EXPECT_EQ(Image_initSubImage(view, image, 7, 5, 13, 5),
                  c.format == kBayer10M8L2PackedRggb ? kInvalidArgument : kOk);
        EXPECT_EQ(Image_initSubImage(view, image, 8, 5, 12, 5), kOk);
        EXPECT_EQ(Image_initSubImage(view, image, 7, 5, 14, 5), kInvalidArgument);
        EXPECT_EQ(Image_initSubImage(view, image, -1, 5, 3, 5), kInvalidArgument);
        // Adding the width to this left edge overflows 32 bits, so a plain sum could turn negative
        // and pass the comparison with the image width.
        EXPECT_EQ(Image_initSubImage(view, image, INT32_MAX, 5, 3, 5), kInvalidArgument);
    }
}

TEST(Image, ViewsOfPlanes) {
    TestEnv heap;
    ScopedImage planar(heap), pairs(heap), rgb(heap), view(heap);
    ASSERT_EQ(planar.init(kYuv420Planar, 5, 3), kOk);
    ASSERT_EQ(pairs.init(kYuv420Semiplanar, 8, 8), kOk);
    ASSERT_EQ(rgb.init(kRgb888, 8, 8), kOk);

    // The size of a chroma view is halved and rounded down, 5 x 3 giving 2 x 1, although the plane
    // itself holds 3 x 2 samples.
    ASSERT_EQ(Image_initSubImageU(view, planar, 0, 0, 5, 3), kOk);
    EXPECT_EQ(view->plane0, planar->plane1);
    EXPECT_EQ(view->width, 2);
    EXPECT_EQ(view->height, 1);
    EXPECT_EQ(view->format, kUint8);
    ASSERT_EQ(Image_initSubImageV(view, planar, 2, 2, 3, 1), kOk);
    EXPECT_EQ(view->plane0, planar->plane2 + planar->pitch2 + 1);
    // Position (3, 3) falls into the chroma pair in row 1, column 1, which starts 2 bytes into the
    // row. The width of 2 counts pairs, not bytes.
    ASSERT_EQ(Image_initSubImageUV(view, pairs, 3, 3, 5, 5), kOk);
    EXPECT_EQ(view->plane0, pairs->plane1 + pairs->pitch1 + 2);
    EXPECT_EQ(view->width, 2);
    EXPECT_EQ(view->format, kUint88);
    ASSERT_EQ(Image_initSubImageY(view, pairs, 3, 3, 5, 5), kOk);
    EXPECT_EQ(view->plane0, pairs->plane0 + 3 * 8 + 3);

    EXPECT_EQ(Image_initSubImageU(view, pairs, 0, 0, 8, 8), kUnsupported);
    EXPECT_EQ(Image_initSubImageUV(view, planar, 0, 0, 2, 2), kUnsupported);
    EXPECT_EQ(Image_initSubImageY(view, rgb, 0, 0, 8, 8), kUnsupported);

    // A plane that is not there has no view.
    uint8_t luma[64];
    void* planes[] = {luma, nullptr};
    ASSERT_EQ(Image_init(pairs, 8, 8, planes, kYuv420Semiplanar), kOk);
    EXPECT_EQ(Image_initSubImageUV(view, pairs, 2, 2, 4, 4), kInvalidArgument);
}

TEST(Image, ViewOfItself) {
    TestEnv heap;
    ScopedImage owner(heap), view(heap);
    ASSERT_EQ(owner.init(kUint8, 8, 8), kOk);
    // An image that owns its block can't become a view of it, since that would release the pixels
    // it is to show. The refusal comes before any change, so the width stays 8.
    EXPECT_EQ(Image_initSubImage(owner, owner, 1, 1, 4, 4), kInvalidArgument);
    EXPECT_EQ(owner->width, 8);
    ASSERT_EQ(Image_initSubImage(view, owner, 1, 1, 6, 6), kOk);
    // A view owns nothing and may be narrowed in place. The offsets add up: (1, 1) within (1, 1)
    // is (2, 2) of the owner.
    ASSERT_EQ(Image_initSubImage(view, view, 1, 1, 4, 4), kOk);
    EXPECT_EQ(view->plane0, owner->plane0 + 2 * 8 + 2);
    EXPECT_EQ(Image_initSubImageY(owner, view, 0, 0, 2, 2), kInvalidArgument) << "its pixels would be gone";
    EXPECT_EQ(Image_copy(owner, view), kInvalidArgument);
    EXPECT_EQ(owner->width, 8);
}

TEST(Image, EmptyViews) {
    TestEnv heap;
    ScopedImage image(heap), view(heap);
    ASSERT_EQ(image.init(kYuv420Semiplanar, 8, 8), kOk);
    // kEmptyViewIsNull selects one of two behaviours. Where it is set, an empty rectangle gives a
    // null plane and keeps the height of 4 as passed; otherwise the view gets its normal address
    // and the halved height of 2.
    ASSERT_EQ(Image_initSubImageUV(view, image, 2, 2, 0, 4), kOk);
    EXPECT_EQ(view->plane0, kEmptyViewIsNull ? nullptr : image->plane1 + image->pitch1 + 2);
    EXPECT_EQ(view->height, kEmptyViewIsNull ? 4 : 2);
    // With kEmptyViewIsNull the empty rectangle is answered before the format is looked at, so
    // even a format without a separate U plane succeeds.
    EXPECT_EQ(Image_initSubImageU(view, image, 2, 2, 0, 4), kEmptyViewIsNull ? kOk : kUnsupported);
}

TEST(Image, CopiesPixelsOnly) {
    TestEnv heap;
    ScopedImage source(heap), copy(heap), wide(heap), target(heap);
    ASSERT_EQ(source.init(kYuv420Semiplanar, 5, 3), kOk);
    for (int32_t i = 0; i < 36; ++i) source->plane0[i] = static_cast<uint8_t>(i + 1);
    ASSERT_EQ(Image_copy(copy, source), kOk);
    EXPECT_EQ(copy->format, kYuv420Semiplanar);
    // Just 5 of the 6 stored luma bytes are compared, because the sixth is padding outside the
    // image. The chroma rows hold 3 pairs, and both rows of 6 bytes count in full.
    EXPECT_EQ(std::memcmp(copy->plane0, source->plane0, 5), 0);
    EXPECT_EQ(std::memcmp(copy->plane1, source->plane1, 12), 0);

    // Into the middle of a larger image: the bytes around stay.
    ASSERT_EQ(wide.init(kYuv420Semiplanar, 12, 8), kOk);
    std::memset(wide->plane0, 99, 12 * 12);
    ASSERT_EQ(Image_initSubImage(target, wide, 2, 2, 5, 3), kOk);
    ASSERT_EQ(Image_copy(target, source), kOk);
    // The view covers luma columns 2 to 6 and rows 2 to 4, so this is its last pixel. In the
    // chroma plane it covers rows 1 and 2, bytes 2 to 7, and the bytes just behind must still be
    // 99.
    EXPECT_EQ(rowOf(wide, 4)[6], source->plane0[2 * 6 + 4]);
    EXPECT_EQ(rowOf(wide, 4)[7], 99);
    EXPECT_EQ(rowOf(wide, 5)[2], 99);
    EXPECT_EQ(rowOf(wide, 2, 1)[7], source->plane1[6 + 5]);
    EXPECT_EQ(rowOf(wide, 2, 1)[8], 99);

    // A view can't be given another size, so a target of 5 x 4 for a source of 5 x 3 is refused
    // instead of being set up anew.
    ASSERT_EQ(Image_initSubImage(target, wide, 2, 2, 5, 4), kOk);
    EXPECT_EQ(Image_copy(target, source), kInvalidArgument);
    EXPECT_EQ(Image_copy(copy, copy), kOk);
    source.init(kUint8, 0, 0);
    EXPECT_EQ(Image_copy(copy, source), kInvalidArgument);
}

TEST(Image, PartialCopy) {
    TestEnv heap;
    ScopedImage source(heap), target(heap), other(heap);
    ASSERT_EQ(source.init(kYuv420Planar, 8, 8), kOk);
    ASSERT_EQ(target.init(kYuv420Planar, 8, 8), kOk);
    ASSERT_EQ(other.init(kUint8, 8, 8), kOk);
    for (int32_t i = 0; i < 96; ++i) source->plane0[i] = static_cast<uint8_t>(i);
    std::memset(target->plane0, 200, 96);

    // Left, top, right and bottom, the last two exclusive: 2 columns and 4 rows, which go to (0,
    // 4) in the target.
    const int32_t rect[] = {4, 2, 6, 6};
    ASSERT_EQ(Image_partialCopy(target, source, 0, 4, rect), kOk);
    EXPECT_EQ(rowOf(target, 4)[1], 2 * 8 + 5);
    EXPECT_EQ(rowOf(target, 4)[2], 200);
    // Chroma starts at row 2 in the target and at row 1, column 2 in the source, so the second row
    // written comes from source row 2.
    EXPECT_EQ(rowOf(target, 3, 2)[0], *(rowOf(source, 2, 2) + 2));
    // An odd target column would split a 4:2:0 chroma sample, row 6 leaves no room for 4 rows, and
    // the formats of both images have to match.
    EXPECT_EQ(Image_partialCopy(target, source, 1, 4, rect), kInvalidArgument);
    EXPECT_EQ(Image_partialCopy(target, source, 0, 6, rect), kInvalidArgument);
    EXPECT_EQ(Image_partialCopy(other, source, 0, 4, rect), kInvalidArgument);
    // An empty rectangle succeeds without looking at the odd target column. The other one is too
    // wide for 32 bits: right minus left would wrap to -1.
    const int32_t empty[] = {4, 2, 4, 6}, below[] = {INT32_MIN, 0, INT32_MAX, 2};
    EXPECT_EQ(Image_partialCopy(target, source, 1, 4, empty), kOk);
    EXPECT_EQ(Image_partialCopy(target, source, 0, 4, below), kInvalidArgument);
}

}  // namespace
}  // namespace KAV_ENGINE
