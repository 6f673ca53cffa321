/*
 * Pins down the byte counts, row counts and pitches that image formats give for a width and
 * height, along with the names, families and channel orders of the formats. The checks are lookups
 * that need no image and no heap, so the tests share no state. The size table goes from name to
 * format number to size, so a broken name lookup shows up there as well. Two expectations depend
 * on kImageFormats, because YUV9_44_UV is known only where there are 68 formats.
 */
#include "image/format.h"

#include <gtest/gtest.h>

#include <array>

namespace KAV_ENGINE {
namespace {

// Odd sizes are rounded up to whole chroma blocks first: 5 x 3 in YUV420_SEMIPLANAR counts as 6 x
// 4, which makes 24 bytes of luma and 2 rows of 6 bytes of chroma, 36 in total. A plane the format
// lacks, a negative or empty size and a total above INT32_MAX give 0. The limit applies to the
// value asked for, so the pitch of 30000 RGBA pixels is still answered.
TEST(ImageFormat, Sizes) {
    const struct {
        const char* format;
        int32_t width, height, what, size;
    } cases[] = {
        {"YUV420_SEMIPLANAR", 640, 480, kTotalBytes, 460800},
        {"YUV420_SEMIPLANAR", 5, 3, kTotalBytes, 36},
        {"YUV420_SEMIPLANAR", 5, 3, 1, 4},
        {"YUV420_SEMIPLANAR", 5, 3, kBytes0, 24},
        {"YUV420_SEMIPLANAR", 5, 3, kPitch0, 6},
        {"YUV420_SEMIPLANAR", 5, 3, 11, 12},
        {"YUV420_SEMIPLANAR", 5, 3, 12, 2},
        {"YUV420_SEMIPLANAR", 5, 3, 13, 6},
        {"YUV420_SEMIPLANAR", 5, 3, 14, 0},
        {"YUV420_SEMIPLANAR", 5, 3, kBytes2, 0},
        {"YUV420_PLANAR", 5, 3, kPitch2, 3},
        {"YUV422_PLANAR", 5, 3, kTotalBytes, 36},
        {"YUV422_PLANAR", 5, 3, kRows1, 3},
        {"YUV422_YUYV", 5, 1, kPitch0, 12},
        {"BAYER10_M8L2PACKED_RGGB", 6, 2, kTotalBytes, 20},
        {"LAB", 2, 2, kTotalBytes, 48},
        {"YUV9_44_UV", 5, 5, kTotalBytes, kImageFormats == 68 ? 72 : 0},
        {"RGBA8888", -1, 5, kTotalBytes, 0},
        {"RGBA8888", 0, 0, kTotalBytes, 0},
        {"RGBA8888", 30000, 30000, kTotalBytes, 0},  // beyond 31 bits
        {"RGBA8888", 30000, 30000, kPitch0, 120000},
        {"LAB", INT32_MAX, INT32_MAX, kTotalBytes, 0},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Image_getSize(c.width, c.height, Image_getImageFormat(c.format), c.what), c.size)
            << c.format << ' ' << c.width << " x " << c.height << ", " << c.what;
    }
}

TEST(ImageFormat, Names) {
    // Going from number to name and back also fails if two formats share a name, since the lookup
    // can return just one of them.
    for (ImageFormat format = 0; format < kImageFormats; ++format) {
        EXPECT_EQ(Image_getImageFormat(Image_getImageFormatStr(format)), format);
    }
    EXPECT_EQ(Image_getImageFormat("YUV420_SEMIPLANAR"), kYuv420Semiplanar);
    EXPECT_EQ(Image_getImageFormat("INT16"), kInt16);
    EXPECT_EQ(Image_getImageFormat("BAYER16_BGGR"), kBayer16Rggb + 3);
    for (const char* unknown :
         {"yuv420_semiplanar", "YUV420_SEMIPLANAR ", "", static_cast<const char*>(nullptr)}) {
        EXPECT_EQ(Image_getImageFormat(unknown), kNoFormat);
    }
    EXPECT_STREQ(Image_getImageFormatStr(66), kImageFormats == 68 ? "YUV9_44_UV" : "(unknown)");
    EXPECT_STREQ(Image_getImageFormatStr(-1), "(unknown)");
}

TEST(ImageFormat, Families) {
    EXPECT_FALSE(Image_isYuv422(kYvu422Semiplanar));
    EXPECT_TRUE(Image_isYvu422(kYvu422Semiplanar));
    EXPECT_TRUE(Image_isYvuSemiplanar(kYvu422Semiplanar));
    EXPECT_FALSE(Image_isYuv420(kYvu420Semiplanar));
    EXPECT_TRUE(Image_isYuv444(kYuv444Planar));
    EXPECT_FALSE(Image_isYuv444Interleaved(kYuv444Planar));
    EXPECT_TRUE(Image_isBayerUnpacked(kBayer16Rggb));
    EXPECT_FALSE(Image_isBayerUnpacked(kBayer10M8L2PackedRggb));
    EXPECT_FALSE(Image_isRgb(-1));
}

TEST(ImageFormat, ChannelPositions) {
    // No channel sits at position -7, so the value shows that a refused call leaves its outputs
    // alone.
    int32_t a = -7, b = -7, c = -7, d = -7;
    EXPECT_EQ(ImageUint8888_getUint8888Index(&a, &b, &c, &d, kBgr888), kUnsupported);
    EXPECT_EQ(ImageYuv422Interleaved_getYuvIndex(&a, &b, &c, &d, kYuv422Planar), kUnsupported);
    EXPECT_EQ(ImageYuv444Interleaved_getYuvIndex(&a, &b, &c, kYuv422Planar), kUnsupported);
    EXPECT_EQ(a, -7);
    EXPECT_EQ(ImageUint8888_getUint8888Index(&a, &b, &c, &d, kAgrb8888), kOk);
    EXPECT_EQ((std::array{a, b, c, d}), (std::array{3, 1, 2, 0}));  // B, G, R, A
    EXPECT_EQ(ImageYuv422Interleaved_getYuvIndex(&a, &b, &c, &d, kYuv422Vyuy), kOk);
    EXPECT_EQ((std::array{a, b, c, d}), (std::array{1, 3, 2, 0}));  // Y0, Y1, U, V
    EXPECT_EQ(ImageYuv444Interleaved_getYuvIndex(&a, &b, &c, kYuv444Vyu), kOk);
    EXPECT_EQ((std::array{a, b, c}), (std::array{1, 2, 0}));
}

}  // namespace
}  // namespace KAV_ENGINE
