/*
 * Checks the blending of two images by a third that holds weights from 0 to 128, where 128 gives
 * the first image alone and 0 the second. The tests use small images with results that can be
 * worked out by hand. They cover the rounding, the choice of weights for chroma, and RGB with one
 * weight per pixel or per byte.
 */
#include "image_proc/image_proc_test.h"

namespace KAV_ENGINE {
namespace {

using Bytes = std::vector<uint8_t>;

class Blend : public ImageProcTest {};

TEST_F(Blend, RoundsOnlySemiplanarBlends) {
    // The first pixel is (1 * 64 + 0 * 64) / 128 = 0.5, which is cut to 0 for grey and rounded to
    // 1 for semiplanar luma. The third, 127.5, shows the same.
    const Bytes a = {1, 200, 255, 7}, b = {0, 100, 0, 9}, weights = {64, 32, 64, 128};
    TestImage alpha(kUint8, 4, 1);
    alpha.set(weights);
    for (const ImageFormat format : {kUint8, kYuv420Semiplanar}) {
        TestImage first(format, 4, 1), second(format, 4, 1);
        first.set(a);
        second.set(b);
        ASSERT_EQ(kOk, ImageProc_blend(&proc_, first, first, second, alpha));
        EXPECT_EQ(format == kUint8 ? (Bytes{0, 125, 127, 7}) : (Bytes{1, 125, 128, 7}), first.plane());
    }
}

// Each chroma byte takes the weight above it in the even row; the last one of an odd width that of its pair.
TEST_F(Blend, WeighsChromaByTheEvenRows) {
    TestImage a(kYuv420Semiplanar, 3, 3), b(kYuv420Semiplanar, 3, 3), dst(kYuv420Semiplanar, 3, 3),
        alpha(kUint8, 3, 3);
    ASSERT_EQ(kOk, ImageProc_clear(&proc_, a, 1, 2, 3) | ImageProc_clear(&proc_, b, 11, 12, 13));
    // The middle row of zeros affects luma alone. The first chroma row takes weights 0, 128, 128
    // and again 128, so it reads 12, 3, 2, 3.
    alpha.set(Bytes{0, 128, 128, 0, 0, 0, 128, 128, 0});
    ASSERT_EQ(kOk, ImageProc_blend(&parallel_, dst, a, b, alpha));
    EXPECT_EQ((Bytes{11, 1, 1, 11, 11, 11, 1, 1, 11}), dst.plane(0));
    EXPECT_EQ((Bytes{12, 3, 2, 3, 2, 3, 12, 13}), dst.plane(1));
}

TEST_F(Blend, BlendsRgbByPixelOrByByte) {
    TestImage a(kRgb888, 2, 1), b(kRgb888, 2, 1), dst(kRgb888, 2, 1), byPixel(kUint8, 2, 1),
        byByte(kUint8, 6, 1);
    a.set(Bytes{10, 20, 30, 40, 50, 60});
    b.set(Bytes{0, 1, 2, 3, 4, 5});
    byPixel.set(Bytes{128, 0});
    byByte.set(Bytes{128, 0, 128, 0, 128, 0});
    ASSERT_EQ(kOk, ImageProc_blend(&proc_, dst, a, b, byPixel));
    EXPECT_EQ((Bytes{10, 20, 30, 3, 4, 5}), dst.bytes());
    // The wrapper wants a weight for each byte, six for two RGB pixels, either as a wider grey
    // image or as an RGB image of the same size.
    ImageProcBlendArgs args = {&proc_, dst, a, b, byByte};
    ASSERT_EQ(kOk, ImageProc_blendImageWrapper(&args));
    EXPECT_EQ((Bytes{10, 1, 30, 3, 50, 5}), dst.bytes());
    TestImage byChannel(kRgb888, 2, 1);
    args.alpha = byChannel.set(Bytes{0, 128, 0, 128, 0, 128});
    ASSERT_EQ(kOk, ImageProc_blendImageWrapper(&args));
    EXPECT_EQ((Bytes{0, 20, 2, 40, 4, 60}), dst.bytes());
    args.alpha = byPixel;
    EXPECT_EQ(kInvalidArgument, ImageProc_blendImageWrapper(&args)) << "too few weights";
    // A destination with another channel order, a source of another format and a weight image that
    // is too narrow are each refused.
    EXPECT_EQ(kInvalidArgument, ImageProc_blend(&proc_, TestImage(kBgr888, 2, 1), a, b, byPixel));
    EXPECT_EQ(kInvalidArgument, ImageProc_blend(&proc_, dst, a, TestImage(kUint8, 2, 1), byPixel));
    EXPECT_EQ(kInvalidArgument, ImageProc_blend(&proc_, dst, a, b, TestImage(kUint8, 1, 1)));
}

}  // namespace
}  // namespace KAV_ENGINE
