#include "image_proc/image_proc_test.h"

namespace KAV_ENGINE {
namespace {

TEST(ImageSizes, KeepTheShape) {
    using Size = std::pair<int32_t, int32_t>;
    const auto call = [](auto function, auto... arguments) {
        Size size = {-1, -1};
        return function(&size.first, &size.second, arguments...) == kOk ? size : Size{0, 0};
    };
    EXPECT_EQ(Size(640, 480), call(ImageProc_getSizeFit, 4000, 3000, 640, 640));
    EXPECT_EQ(Size(270, 480), call(ImageProc_getSizeFit, 1080, 1920, 640, 480));
    EXPECT_EQ(Size(8, 6), call(ImageProc_getSizeFit, 4, 3, 8, 6));
    EXPECT_EQ(Size(853, 640), call(ImageProc_getSizeMax, 4000, 3000, 640, 640));
    EXPECT_EQ(Size(640, 1137), call(ImageProc_getSizeMax, 1080, 1920, 640, 480));
    EXPECT_EQ(Size(0, 0), call(ImageProc_getSizeMax, 1080, 1920, 640, 0));
    EXPECT_EQ(Size(1109, 832), call(ImageProc_getSizeArea, 4000, 3000, 921600));
    EXPECT_EQ(Size(1280, 720), call(ImageProc_getSizeArea, 1920, 1080, 921600));
    EXPECT_EQ(Size(7, 15), call(ImageProc_getSizeArea, 3, 7, 100));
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
