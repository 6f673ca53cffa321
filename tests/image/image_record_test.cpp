/*
 * Checks how a caller's record of size, planes and pitches becomes an image and is read back, and
 * then the pitch check and the size queries for the same formats. A record with planes makes the
 * image refer to the caller's memory, while one without planes makes it allocate its own. The heap
 * is declared before the image and therefore outlives it.
 */
#include "image/image_record.h"

#include "support/test_env.h"

namespace KAV_ENGINE {
namespace {

TEST(ImageRecord, BecomesImageAndBack) {
    TestEnv heap;
    ScopedImage image(heap);
    uint8_t y, uv, rest;
    const ImageData data = {5, 3, {&y, &uv, &rest}};
    ASSERT_EQ(IF_initImage(image, &data, kYuv420Semiplanar), kOk);
    EXPECT_EQ(image->plane1, &uv);
    EXPECT_EQ(image->plane2, nullptr);
    EXPECT_EQ(image->pitch1, 6);
    EXPECT_EQ(image->external, 1);

    // The address of heap is just a mark in the third slot, to show that the slot is not
    // overwritten with null.
    ImageData back = {0, 0, {nullptr, nullptr, &heap}};
    EXPECT_EQ(IF_initImageData(&back, image), kOk);
    EXPECT_EQ(back.height, 3);
    EXPECT_EQ(back.planes[1], &uv);
    EXPECT_EQ(back.planes[2], &heap);  // not a plane of this format

    const ImageDataEx withPitches = {5, 3, {&y, &uv, &rest}, {100, 50, 25}};
    ASSERT_EQ(IF_initImageEx(image, &withPitches, kYuv422Planar), kOk);
    EXPECT_EQ(image->plane2, &rest);
    EXPECT_EQ(image->pitch2, 25);
    EXPECT_EQ(IF_initImage(image, nullptr, kUint8), kInvalidArgument);
    EXPECT_EQ(IF_initImageEx(image, nullptr, kUint8), kInvalidArgument);

    const ImageData noPixels = {5, 3, {}};
    ASSERT_EQ(IF_initImage(image, &noPixels, kRgb888), kOk);
    EXPECT_EQ(image->external, 0);
    EXPECT_NE(image->plane0, nullptr);
}

// Pitches count here where the width is odd and columns share chroma: 641 needs 642 in both
// planes, and 5 needs 6, 3 and 3. An even width passes even with pitches of 1.
TEST(ImageRecord, ChecksPitchesOfOddWidths) {
    const struct {
        ImageFormat format;
        int32_t width, pitches[3], expected;
    } cases[] = {
        {kYvu420Semiplanar, 641, {641, 641}, 0},
        {kYvu420Semiplanar, 641, {642, 642}, 1},
        {kYuv420Planar, 5, {6, 3, 2}, 0},
        {kYuv420Planar, 5, {6, 3, 3}, 1},
        {kYuv420Planar, 640, {1, 1, 1}, 1},
        {kYuv444Planar, 5, {1, 1, 1}, 1},
        {kRgb888, 5, {1}, 1},
    };
    for (const auto& c : cases) {
        const ImageDataEx data = {c.width, 4, {}, {c.pitches[0], c.pitches[1], c.pitches[2]}};
        EXPECT_EQ(IF_isAvailableImageEx(&data, c.format), c.expected) << &c - cases;
    }
    EXPECT_EQ(IF_isAvailableImageEx(nullptr, kRgb888), 0);
}

TEST(ImageRecord, SizesAndModes) {
    EXPECT_EQ(IF_getImageSize(5, 3, "YUV420_SEMIPLANAR"), 36);
    EXPECT_EQ(IF_getImageSizeY(5, 3, "YUV420_SEMIPLANAR"), 24);
    EXPECT_EQ(IF_getImageSizeUV(5, 3, "YUV420_SEMIPLANAR"), 12);
    EXPECT_EQ(IF_getImageSizeU(640, 480, "YUV420_PLANAR"), 76800);
    EXPECT_EQ(IF_getImageSizeV(640, 480, "YUV420_SEMIPLANAR"), 0);
    EXPECT_EQ(IF_getImageSize(640, 480, "nothing"), 0);

    // One column less than a mode falls to the next one, so 1919 x 1080 gives 9 instead of 8. Tiny
    // and empty sizes give 23, and more than 7680 x 4320 gives 24. 65536 x 65536 is 2^32 pixels,
    // which cut to 32 bits would be 0 and look empty.
    const int32_t modes[][3] = {{1920, 1080, 8}, {1919, 1080, 9},  {4000, 3000, 1},
                                {7680, 4320, 0}, {7680, 4321, 24}, {128, 96, 22},
                                {64, 64, 23},    {0, 5, 23},       {65536, 65536, 24}};
    for (const auto& c : modes) EXPECT_EQ(IF_getDisplayMode(c[0], c[1]), c[2]) << c[0] << " x " << c[1];
    EXPECT_EQ(IF_getPixelSize(18), 307200);
    EXPECT_EQ(IF_getPixelSize(23), 0);
    EXPECT_EQ(IF_getPixelSize(-1), 0);
}

}  // namespace
}  // namespace KAV_ENGINE
