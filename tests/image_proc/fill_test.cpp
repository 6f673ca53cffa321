/*
 * Checks constant fills in multi-plane and single-sample formats, on the calling thread and, for
 * the plane fills, on workers too. Each image is filled through the API and read back by plane,
 * and unsuitable formats must be refused.
 */
#include "image_proc/image_proc_test.h"

namespace KAV_ENGINE {
namespace {

using Bytes = std::vector<uint8_t>;

class Fill : public ImageProcTest {};

TEST_F(Fill, FillsEveryPlaneOfOddSizesAndNoGap) {
    for (const ImageFormat format : {kYuv420Planar, kYuv420Semiplanar, kYvu420Semiplanar}) {
        for (ImageProc* proc : {&proc_, &parallel_}) {
            TestImage image(format, 7, 35, 5);
            ASSERT_EQ(kOk, ImageProc_clear(proc, image, 0, 128, 128));
            EXPECT_EQ(Bytes(7 * 35, 0), image.plane(0));
            EXPECT_EQ(Bytes(image.plane(1).size(), 128), image.plane(1));
            EXPECT_EQ(Bytes(image.plane(2).size(), 128), image.plane(2));
            // The second fill overwrites the first with distinct values, so swapped chroma shows;
            // 272 is stored as 272 - 256 = 16.
            ASSERT_EQ(kOk, ImageProc_clear(proc, image, 272, 10, 20));
            EXPECT_EQ(16, image.plane(0).back());
            EXPECT_EQ(10, image.plane(1).front());
            EXPECT_EQ(20, format == kYuv420Planar ? image.plane(2).back() : image.plane(1).back());
        }
    }
}

TEST_F(Fill, FillsScalarsWithTheirOwnType) {
    TestImage bytes(kUint8, 3, 1), words(kUint16, 3, 1), ints(kInt32, 3, 1), floats(kFloat, 3, 1);
    // Both entry points must treat a scalar image alike, so they run through one list of function
    // pointers.
    for (const auto fill :
         {+[](ImageProc*proc, Image*image, int32_t value) {
              return ImageProc_clear(proc, image, value, 1, 2);
          },
          +[](ImageProc*proc, Image*image, int32_t value) { return ImageProc_clearY(proc, image, value); }}) {
        EXPECT_EQ(kOk, fill(&proc_, bytes, 300) | fill(&proc_, words, 70000) | fill(&proc_, ints, 1 << 20) |
                           fill(&proc_, floats, -3));
        EXPECT_EQ(Bytes(3, 44), bytes.plane());
        // 70000 keeps its low 16 bits, 4464.
        EXPECT_EQ(std::vector<uint16_t>(3, 4464), words.plane<uint16_t>());
        EXPECT_EQ(std::vector<int32_t>(3, 1 << 20), ints.plane<int32_t>());
        EXPECT_EQ(std::vector<float>(3, -3), floats.plane<float>());
        EXPECT_EQ(kInvalidArgument, fill(&proc_, TestImage(kYvu422Semiplanar, 2, 2), 0));
    }
    // ImageProc_clearY takes no planar YUV, although ImageProc_clear does.
    EXPECT_EQ(kInvalidArgument, ImageProc_clearY(&proc_, TestImage(kYuv420Planar, 2, 2), 0));
    EXPECT_EQ(kOk, ImageProc_ImageFloat_clearY(&proc_, floats, 0.5f));
    EXPECT_EQ(std::vector<float>(3, 0.5f), floats.plane<float>());
}

}  // namespace
}  // namespace KAV_ENGINE
