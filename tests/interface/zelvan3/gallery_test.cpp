// The segment that tells viewers where on the sphere a panorama lies.
#include <cstring>
#include <string>

#include "interface/zelvan3/panorama.h"

namespace KAV_ENGINE {
namespace {

class GalleryTest : public testing::Test {
  protected:
    static constexpr double kGoal = 130.0;

    explicit GalleryTest(int32_t direction = KAVORI_SWEEP_RIGHT)
        : panorama_({.direction = direction, .width = 320, .height = 240, .goalAngle = kGoal}) {
        int32_t outcome, height;
        EXPECT_EQ(kOk, kavori_Zelvan3_start(panorama_));
        EXPECT_EQ(kOk, kavori_Zelvan3_getRecommendedOutputSize(panorama_, &canvasWidth_, &height));
        EXPECT_EQ(kOk, kavori_Zelvan3_end(panorama_, KAVORI_END_OPEN, &outcome));
        panorama_.context().attachCount = 40;
    }
    Status write(const kavori_Zelvan3_Rect& rect, bool isPadded = false) {
        const auto write = isPadded ? kavori_Zelvan3_getGalleryData2 : kavori_Zelvan3_getGalleryData;
        size_ = sizeof buffer_;
        return write(panorama_, buffer_, &size_, &rect, "2026:01:02 03:04:05", "2026:01:02 03:05:06", &info_);
    }
    void pretendEnd(EndStatus status, int32_t clippedWidth) {
        panorama_.context().endStatus = status;
        panorama_.context().clipRect[kRight] = clippedWidth;
    }
    std::string text() const { return std::string(buffer_ + 33, buffer_ + size_); }
    void expectInfo(const kavori_Zelvan3_GalleryInfo& info) {
        EXPECT_EQ(info.wholeWidth, info_.wholeWidth);
        EXPECT_EQ(info.wholeHeight, info_.wholeHeight);
        EXPECT_EQ(info.cropLeft, info_.cropLeft);
        EXPECT_EQ(info.cropTop, info_.cropTop);
        EXPECT_EQ(info.cropWidth, info_.cropWidth);
        EXPECT_EQ(info.cropHeight, info_.cropHeight);
    }

    Panorama panorama_;
    int32_t canvasWidth_ = 0;
    uint8_t buffer_[4096];
    int32_t size_ = 0;
    kavori_Zelvan3_GalleryInfo info_ = {};
};

TEST_F(GalleryTest, DescribesAClosedLoop) {
    pretendEnd(kLoopClosed, 8000);
    ASSERT_EQ(kOk, write({0, 200, 8000, 1800}));
    expectInfo({8000, 4000, 0, 1200, 8000, 1600});
    ASSERT_EQ(995, size_);
    const uint8_t head[] = {0xFF, 0xE1, 0x03, 0xE1};
    EXPECT_EQ(0, std::memcmp(buffer_, head, 4));
    EXPECT_STREQ("http://ns.adobe.com/xap/1.0/", reinterpret_cast<char*>(buffer_ + 4));
    for (const char* line :
         {"GPano:UsePanoramaViewer=\"True\"\n", "GPano:CroppedAreaTopPixels=\"1200\"\n",
          "GPano:LastPhotoDate=\"2026:01:02 03:05:06\"\n", "Height=\"1600\"/>\n  </rdf:RDF>\n"}) {
        EXPECT_NE(std::string::npos, text().find(line)) << line;
    }
}

// A viewer has to show as much of the sphere as the canvas does.
TEST_F(GalleryTest, TakesTheScaleOfTheCanvasForAnOpenSweep) {
    ASSERT_EQ(kOk, write({0, 0, canvasWidth_, 200}));
    const int32_t whole = info_.wholeWidth;
    EXPECT_NEAR(kGoal, canvasWidth_ * 360.0 / whole, 4.0);
    const int32_t height = whole / 4 * 2;
    expectInfo({whole, height, (whole - canvasWidth_) / 2, (height - 200) / 2, canvasWidth_, 200});
    ASSERT_EQ(kOk, write({0, 0, canvasWidth_, 200}, true));
    expectInfo({whole, height, 0, 0, whole, height});
    ASSERT_EQ(kOk, write({0, 0, 12000, 1000}));
    expectInfo({12000, 6000, 0, 2500, 12000, 1000});
}

TEST_F(GalleryTest, TakesOnlyTheWholePictureForAFullTurn) {
    const int32_t turn = columnsOfTurn(panorama_.context());
    const struct {
        const char* name;
        EndStatus status;
        int32_t clipped, saved, whole;
    } cases[] = {
        {"a loop", kLoopClosed, 8002, 8002, 8002},
        {"a loop, rounded to even", kLoopClosed, 8002, 8000, 8000},
        {"a part of a loop", kLoopClosed, 8002, 7998, 8002},
        {"cut to a turn", kFinished, turn, turn, turn},
        {"cut to a turn, rounded to even", kFinished, turn, turn - 2, turn - 2},
        {"a part of a turn", kFinished, turn, 1000, turn},
        {"less than a turn", kFinished, 1000, 1000, turn},
    };
    panorama_.context().sweptAngle = 360.0;  // whatever the host says
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        pretendEnd(test.status, test.clipped);
        ASSERT_EQ(kOk, write({0, 0, test.saved, 200}));
        const int32_t height = test.whole / 4 * 2;
        expectInfo({test.whole, height, (test.whole - test.saved) / 2, (height - 200) / 2, test.saved, 200});
    }
}

TEST_F(GalleryTest, AsksForNoViewerForOneFrame) {
    panorama_.context().attachCount = 1;
    ASSERT_EQ(kOk, write({0, 0, 320, 200}));
    EXPECT_NE(std::string::npos, text().find("UsePanoramaViewer=\"False\""));
}

TEST_F(GalleryTest, KeepsDatesWithinTheirAttributes) {
    const kavori_Zelvan3_Rect rect = {0, 0, 1000, 200};
    size_ = sizeof buffer_;
    ASSERT_EQ(
        kOk, kavori_Zelvan3_getGalleryData(panorama_, buffer_, &size_, &rect, "1\" a=\"%d", "<b>&", nullptr));
    EXPECT_NE(std::string::npos, text().find("FirstPhotoDate=\"1&quot; a=&quot;%d\"\n"));
    EXPECT_NE(std::string::npos, text().find("LastPhotoDate=\"&lt;b>&amp;\"\n"));
}

class UprightGalleryTest : public GalleryTest {
  protected:
    UprightGalleryTest() : GalleryTest(KAVORI_SWEEP_UP) {}
};

TEST_F(UprightGalleryTest, TakesTheScaleOfTheFrames) {
    ASSERT_EQ(kOk, write({0, 0, 320, 600}));
    EXPECT_NEAR(60.0, 320 * 360.0 / info_.wholeWidth, 4.0);
}

TEST_F(UprightGalleryTest, GrowsTheSphereForALongSweep) {
    ASSERT_EQ(kOk, write({0, 0, 320, 1401}));
    expectInfo({2804, 1402, 1242, 0, 320, 1401});
    ASSERT_EQ(kOk, write({0, 0, 320, 1401}, true));
    expectInfo({2804, 1402, 0, 0, 2804, 1402});
}

TEST_F(GalleryTest, StaysWithinTheBuffer) {
    const std::string longDate(3500, '1');
    const kavori_Zelvan3_Rect rect = {0, 0, 6000, 1000};
    size_ = 4095;
    EXPECT_EQ(kInvalidArgument,
              kavori_Zelvan3_getGalleryData(panorama_, buffer_, &size_, &rect, "", "", nullptr));
    size_ = 4096;
    EXPECT_EQ(kInvalidArgument,
              kavori_Zelvan3_getGalleryData(panorama_, buffer_, &size_, &rect, "", nullptr, nullptr));
    EXPECT_EQ(kInvalidArgument, kavori_Zelvan3_getGalleryData(panorama_, buffer_, &size_, &rect,
                                                              longDate.c_str(), "", nullptr));
    EXPECT_EQ(4096, size_);
}

}  // namespace
}  // namespace KAV_ENGINE
