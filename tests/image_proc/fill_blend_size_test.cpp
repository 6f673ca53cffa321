/*
 * Pins down filling, blending and size arithmetic with literal expected values. The fixture
 * supplies proc_, which works on the calling thread, and parallel_, which hands its bands to
 * workers; the plane fills run on both, and the chroma blend on parallel_. Inputs come from
 * ImageProc_clear or explicit byte lists, and results are read back plane by plane. The size
 * functions need no ImageProc and answer through two pointers, which a small helper turns into a
 * pair.
 */
#include "image_proc/image_proc_test.h"

namespace KAV_ENGINE {
namespace {

using Bytes = std::vector<uint8_t>;

class FillAndBlend : public ImageProcTest {};

TEST_F(FillAndBlend, FillsEveryPlaneOfOddSizesAndNoGap) {
    for (const ImageFormat format : {kYuv420Planar, kYuv420Semiplanar, kYvu420Semiplanar}) {
        for (ImageProc* proc : {&proc_, &parallel_}) {
            TestImage image(format, 7, 35, 5);
            ASSERT_EQ(kOk, ImageProc_clear(proc, image, 0, 128, 128));
            EXPECT_EQ(Bytes(7 * 35, 0), image.plane(0));
            // The expected length is taken from the plane itself, so this checks the values and
            // not how large the chroma is.
            EXPECT_EQ(Bytes(image.plane(1).size(), 128), image.plane(1));
            EXPECT_EQ(Bytes(image.plane(2).size(), 128), image.plane(2));
            // Values are cut to the sample's low byte, not clamped: 272 - 256 = 16.
            ASSERT_EQ(kOk, ImageProc_clear(proc, image, 272, 10, 20));
            EXPECT_EQ(16, image.plane(0).back());
            EXPECT_EQ(10, image.plane(1).front());
            // Both semiplanar orders expect 10 in the first byte and 20 in the last, so the two
            // chroma arguments go by their place in the pair and not by U and V.
            EXPECT_EQ(20, format == kYuv420Planar ? image.plane(2).back() : image.plane(1).back());
        }
    }
}

TEST_F(FillAndBlend, FillsScalarsWithTheirOwnType) {
    TestImage bytes(kUint8, 3, 1), words(kUint16, 3, 1), ints(kInt32, 3, 1), floats(kFloat, 3, 1);
    // The unary plus turns each lambda into a plain function pointer; two lambdas have different
    // types and could not share one initializer list.
    for (const auto fill :
         {+[](ImageProc*proc, Image*image, int32_t value) {
              return ImageProc_clear(proc, image, value, 1, 2);
          },
          +[](ImageProc*proc, Image*image, int32_t value) { return ImageProc_clearY(proc, image, value); }}) {
        // The statuses are joined with a bitwise OR, so that one comparison covers all four fills.
        EXPECT_EQ(kOk, fill(&proc_, bytes, 300) | fill(&proc_, words, 70000) | fill(&proc_, ints, 1 << 20) |
                           fill(&proc_, floats, -3));
        // Integers wrap to the width of the sample: 300 - 256 = 44, and 70000 - 65536 = 4464. The
        // float image gets the converted number, not the bits of the integer.
        EXPECT_EQ(Bytes(3, 44), bytes.plane());
        EXPECT_EQ(std::vector<uint16_t>(3, 4464), words.plane<uint16_t>());
        EXPECT_EQ(std::vector<int32_t>(3, 1 << 20), ints.plane<int32_t>());
        EXPECT_EQ(std::vector<float>(3, -3), floats.plane<float>());
        EXPECT_EQ(kInvalidArgument, fill(&proc_, TestImage(kYvu422Semiplanar, 2, 2), 0));
    }
    EXPECT_EQ(kInvalidArgument, ImageProc_clearY(&proc_, TestImage(kYuv420Planar, 2, 2), 0));
    EXPECT_EQ(kOk, ImageProc_ImageFloat_clearY(&proc_, floats, 0.5f));
    EXPECT_EQ(std::vector<float>(3, 0.5f), floats.plane<float>());
}

TEST_F(FillAndBlend, RoundsOnlySemiplanarBlends) {
    // A weight of 128 takes the first image whole and 0 the second. 255 against 0 at weight 64 is
    // 16320 / 128 = 127.5, which kUint8 cuts to 127 and the semiplanar format rounds to 128.
    const Bytes a = {1, 200, 255, 7}, b = {0, 100, 0, 9}, weights = {64, 32, 64, 128};
    TestImage alpha(kUint8, 4, 1);
    alpha.set(weights);
    for (const ImageFormat format : {kUint8, kYuv420Semiplanar}) {
        TestImage first(format, 4, 1), second(format, 4, 1);
        first.set(a);
        second.set(b);
        // The first source is also the destination, so the blend has to work in place.
        ASSERT_EQ(kOk, ImageProc_blend(&proc_, first, first, second, alpha));
        EXPECT_EQ(format == kUint8 ? (Bytes{0, 125, 127, 7}) : (Bytes{1, 125, 128, 7}), first.plane());
    }
}

// Each chroma byte takes the weight above it in the even row; the last one of an odd width that of its pair.
TEST_F(FillAndBlend, WeighsChromaByTheEvenRows) {
    TestImage a(kYuv420Semiplanar, 3, 3), b(kYuv420Semiplanar, 3, 3), dst(kYuv420Semiplanar, 3, 3),
        alpha(kUint8, 3, 3);
    ASSERT_EQ(kOk, ImageProc_clear(&proc_, a, 1, 2, 3) | ImageProc_clear(&proc_, b, 11, 12, 13));
    alpha.set(Bytes{0, 128, 128, 0, 0, 0, 128, 128, 0});
    ASSERT_EQ(kOk, ImageProc_blend(&parallel_, dst, a, b, alpha));
    EXPECT_EQ((Bytes{11, 1, 1, 11, 11, 11, 1, 1, 11}), dst.plane(0));
    // Row 0 of alpha is 0, 128, 128, and its last weight serves twice: U from b (12), V from a
    // (3), then U and V from a (2, 3). The second chroma row uses row 2 of alpha, 128, 128, 0, and
    // skips row 1.
    EXPECT_EQ((Bytes{12, 3, 2, 3, 2, 3, 12, 13}), dst.plane(1));
}

TEST_F(FillAndBlend, BlendsRgbByPixelOrByByte) {
    // The width of alpha decides how it is read: 2 weights cover whole pixels, 6 cover the single
    // bytes of the same two pixels.
    TestImage a(kRgb888, 2, 1), b(kRgb888, 2, 1), dst(kRgb888, 2, 1), byPixel(kUint8, 2, 1),
        byByte(kUint8, 6, 1);
    a.set(Bytes{10, 20, 30, 40, 50, 60});
    b.set(Bytes{0, 1, 2, 3, 4, 5});
    byPixel.set(Bytes{128, 0});
    byByte.set(Bytes{128, 0, 128, 0, 128, 0});
    ASSERT_EQ(kOk, ImageProc_blend(&proc_, dst, a, b, byPixel));
    EXPECT_EQ((Bytes{10, 20, 30, 3, 4, 5}), dst.bytes());
    ImageProcBlendArgs args = {&proc_, dst, a, b, byByte};
    ASSERT_EQ(kOk, ImageProc_blendImageWrapper(&args));
    EXPECT_EQ((Bytes{10, 1, 30, 3, 50, 5}), dst.bytes());
    // The wrapper wants a weight for each byte, so it refuses the same per-pixel alpha that
    // ImageProc_blend accepted above.
    args.alpha = byPixel;
    EXPECT_EQ(kInvalidArgument, ImageProc_blendImageWrapper(&args)) << "too few weights";
    EXPECT_EQ(kInvalidArgument, ImageProc_blend(&proc_, TestImage(kBgr888, 2, 1), a, b, byPixel));
    EXPECT_EQ(kInvalidArgument, ImageProc_blend(&proc_, dst, a, TestImage(kUint8, 2, 1), byPixel));
    EXPECT_EQ(kInvalidArgument, ImageProc_blend(&proc_, dst, a, b, TestImage(kUint8, 1, 1)));
}

TEST(ImageSizes, KeepTheShape) {
    using Size = std::pair<int32_t, int32_t>;
    // Failure is reported as 0x0. Starting from -1 exposes a function that returns kOk without
    // writing its results.
    const auto call = [](auto function, auto... arguments) {
        Size size = {-1, -1};
        return function(&size.first, &size.second, arguments...) == kOk ? size : Size{0, 0};
    };
    EXPECT_EQ(Size(640, 480), call(ImageProc_getSizeFit, 4000, 3000, 640, 640));
    // Fit takes the smaller of the two scales: 480 / 1920 = 0.25, hence 1080 * 0.25 = 270.
    EXPECT_EQ(Size(270, 480), call(ImageProc_getSizeFit, 1080, 1920, 640, 480));
    EXPECT_EQ(Size(8, 6), call(ImageProc_getSizeFit, 4, 3, 8, 6));
    // Max takes the larger scale, so one side may exceed its bound: 4000 * 640 / 3000 = 853.3, cut
    // to 853.
    EXPECT_EQ(Size(853, 640), call(ImageProc_getSizeMax, 4000, 3000, 640, 640));
    EXPECT_EQ(Size(640, 1137), call(ImageProc_getSizeMax, 1080, 1920, 640, 480));
    EXPECT_EQ(Size(0, 0), call(ImageProc_getSizeMax, 1080, 1920, 640, 0));
    EXPECT_EQ(Size(1109, 832), call(ImageProc_getSizeArea, 4000, 3000, 921600));
    EXPECT_EQ(Size(1280, 720), call(ImageProc_getSizeArea, 1920, 1080, 921600));
    EXPECT_EQ(Size(7, 15), call(ImageProc_getSizeArea, 3, 7, 100));
    // Enlargement is capped: 1000x1000 would have the requested area, but 10x10 stops at 320x320.
    EXPECT_EQ(Size(320, 320), call(ImageProc_getSizeArea, 10, 10, 1000000));
    EXPECT_EQ(Size(0, 0), call(ImageProc_getSizeArea, 10, 10, 0));
}

TEST(ImageSizes, OfWorkBuffers) {
    EXPECT_EQ(1044, ImageProc_filterRank_getBufferSize(100, 10, kUint8));
    EXPECT_EQ(10949056u, ImageProc_getBufferSize(1920, 1080, kUint8));
    EXPECT_EQ(3000u * 4010 * 4 + 2000 * 1500 + 1056256, ImageProc_getBufferSize(4000, 3000, kUint8));
}

}  // namespace
}  // namespace KAV_ENGINE
