// What callers from C can ask of the writer, and Java cannot.
#include "jni/jpeg_writer.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

namespace {

constexpr auto kInvalidArgument = static_cast<int32_t>(0x80000001),
               kBadStream = static_cast<int32_t>(0x80000008);

class JpegWriter : public testing::Test {
  protected:
    ~JpegWriter() override { std::fclose(file_); }

    int32_t encode(const char* path, std::vector<JpegRovelAppSegment> segments = {}) {
        std::vector<uint8_t> grey(16 * 4 * 3 / 2, 128);
        const kavori_ImageData image = {16, 4, {&grey[0], &grey[16 * 4]}};
        return jpegRovel_encodeImage(&image, "YUV420_SEMIPLANAR", path, path ? std::strlen(path) : 0,
                                     fileno(file_), &size, nullptr, segments.data(), segments.size());
    }

    std::string written() {
        std::string bytes(1 << 17, 0);
        std::rewind(file_);
        bytes.resize(std::fread(bytes.data(), 1, bytes.size(), file_));
        return bytes;
    }

    int32_t size = 0;

  private:
    FILE* file_ = std::tmpfile();
};

// The last tables are the picture's own, behind those of its thumbnail.
TEST_F(JpegWriter, HalvesChromaAndCodesFinely) {
    ASSERT_EQ(0, encode(nullptr));
    const std::string jpeg = written();
    EXPECT_EQ(0x22, jpeg[jpeg.rfind("\xFF\xC0") + 11]);  // 2 x 2 blocks of luma for one of chroma
    EXPECT_EQ(4, jpeg[jpeg.rfind("\xFF\xDB") + 5]);      // the first step of luma
}

TEST_F(JpegWriter, PutsSegmentsInTheirOrder) {
    const std::string first("\xFF\xE4\0\5one", 7), second("\xFF\xE3\0\5two", 7);
    ASSERT_EQ(0, encode(nullptr, {{first.data(), 7, -1}, {second.data(), 7, -1}}));
    EXPECT_NE(std::string::npos, written().find(first + second));
    EXPECT_EQ(size, static_cast<int32_t>(written().size()));
}

TEST_F(JpegWriter, RefusesASegmentThatNoFileHolds) {
    const std::vector<uint8_t> segment(65538);
    EXPECT_EQ(kInvalidArgument, encode(nullptr, {{segment.data(), 65538, -1}}));
}

// The file is so small that the C library holds all of it back.
TEST_F(JpegWriter, TellsOfADiskThatIsFullOnlyAtTheClose) {
    EXPECT_EQ(kBadStream, encode("/dev/full"));
    EXPECT_GT(size, 0);
}

}  // namespace
