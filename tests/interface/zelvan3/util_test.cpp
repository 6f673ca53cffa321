// Work on finished pictures, with and without workers.
#include <numeric>
#include <random>

#include "interface/zelvan3/panorama.h"

namespace KAV_ENGINE {
namespace {

// Of neighbouring pixels: how rough a picture is.
double roughness(const Picture& picture) {
    double sum = 0.0;
    for (int32_t y = 8; y < picture.height - 8; ++y) {
        for (int32_t x = 8; x < picture.width - 8; ++x) {
            sum += std::abs(picture.luma(x, y) - picture.luma(x + 1, y));
        }
    }
    return sum;
}

TEST(Zelvan3Util, FiltersPictures) {
    Panorama panorama({.width = 320, .height = 240});
    Picture scene = panorama.camera.shoot({});
    uint32_t random = 1;
    for (int32_t i = 0; i < scene.width * scene.height; ++i) {
        random = random * 1664525 + 1013904223;
        scene.bytes[i] += random >> 28;
    }
    const auto filtered = [&](const auto& filter) {
        Picture picture = scene;
        ImageData record = picture.record();
        EXPECT_EQ(kOk, filter(&record));
        return picture;
    };
    const auto sharpen = [&](ImageData* image) { return kavori_Zelvan3_unsharpMask(panorama, image, 512); };
    const auto smooth = [&](ImageData* image) { return kavori_Zelvan3_noiseReduction(panorama, image, 100); };
    const auto both = [&](ImageData* image) {
        return kavori_Zelvan3_noiseReduction_unsharpMask(panorama, image, 20, 300);
    };
    const auto nothing = [&](ImageData* image) {
        return kavori_Zelvan3_unsharpMask(panorama, image, 0) |
               kavori_Zelvan3_noiseReduction(panorama, image, 0) |
               kavori_Zelvan3_noiseReduction_unsharpMask(panorama, image, 0, 0) |
               kavori_Zelvan3_makePanorama360internal(panorama, image);
    };
    const Picture sharpened = filtered(sharpen), smoothed = filtered(smooth), finished = filtered(both);
    EXPECT_GT(roughness(sharpened), roughness(scene));
    EXPECT_LT(roughness(smoothed), 0.9 * roughness(scene));
    EXPECT_NE(scene.bytes, finished.bytes);
    EXPECT_EQ(scene.bytes, filtered(nothing).bytes);

    ASSERT_EQ(kOk, kavori_Zelvan3_startForUtil(panorama));
    EXPECT_EQ(sharpened.bytes, filtered(sharpen).bytes);
    EXPECT_EQ(smoothed.bytes, filtered(smooth).bytes);
    EXPECT_EQ(finished.bytes, filtered(both).bytes);
}

// The chroma filter needs sides of 40 pixels, the luma filter fewer.
TEST(Zelvan3Util, LeavesOutFiltersThatAPictureIsTooSmallFor) {
    Panorama panorama;
    const struct {
        int32_t side;
        bool hasLumaFiltered, hasChromaFiltered;
    } cases[] = {
        {2, false, false}, {12, false, false}, {32, true, false}, {45, true, true}, {48, true, true}};
    for (const auto& test : cases) {
        SCOPED_TRACE(test.side);
        Picture picture(test.side, test.side);
        std::minstd_rand random;
        for (uint8_t& byte : picture.bytes) byte = 100 + random() % 5;
        const std::vector<uint8_t> before = picture.bytes, &after = picture.bytes;
        ImageData record = picture.record();
        EXPECT_EQ(kOk, kavori_Zelvan3_noiseReduction(panorama, &record, 100));
        const ptrdiff_t pixels = &picture.chroma(0, 0, 0) - picture.bytes.data();
        EXPECT_NE(test.hasLumaFiltered, std::equal(before.begin(), before.begin() + pixels, after.begin()));
        EXPECT_NE(test.hasChromaFiltered,
                  std::equal(before.begin() + pixels, before.end(), after.begin() + pixels));
        EXPECT_EQ(kOk, kavori_Zelvan3_noiseReduction_unsharpMask(panorama, &record, 20, 512));
        EXPECT_EQ(kOk, kavori_Zelvan3_unsharpMask(panorama, &record, 512));
    }
}

TEST(Zelvan3Util, RefusesPlanarPictures) {
    Panorama panorama({.inputFormat = "YUV420_PLANAR"});
    Picture picture(64, 48, true);
    ImageData record = picture.record();
    EXPECT_EQ(kUnsupported, kavori_Zelvan3_unsharpMask(panorama, &record, 512));
    EXPECT_EQ(kUnsupported, kavori_Zelvan3_noiseReduction(panorama, &record, 20));
    EXPECT_EQ(kUnsupported, kavori_Zelvan3_distortionCorrection(panorama, nullptr, &record));
}

TEST(Zelvan3Util, TakesTheLensDistortionOut) {
    constexpr double kDistortion = 0.08;
    Panorama panorama({.width = 320, .height = 240});
    panorama.camera.distortion = kDistortion;
    Picture frame = panorama.camera.shoot({}), corrected(320, 240);
    ImageData source = frame.record(), destination = corrected.record();
    kavori_Zelvan3_setDistortionCorrectionParam(panorama, kDistortion, 0.0, 0.0, 0.0);
    ASSERT_EQ(kOk, kavori_Zelvan3_distortionCorrection(panorama, &destination, &source));
    ASSERT_EQ(kOk, kavori_Zelvan3_distortionCorrection(panorama, nullptr, &source));

    // The picture is enlarged until its upper and lower edges, at 0.6 of the half diagonal, are filled.
    const double zoom = 1.0 + kDistortion * 0.6 * 0.6;
    const double halfAov = std::atan(std::tan(30.0 * M_PI / 180.0) * zoom) * 180.0 / M_PI;
    const Picture straight = VirtualCamera(320, 240, 2.0 * halfAov).shoot({});
    double difference = 0.0;
    int32_t changed = 0;
    for (int32_t y = 4; y < 236; ++y) {
        for (int32_t x = 4; x < 316; ++x) {
            difference += std::abs(corrected.luma(x, y) - straight.luma(x, y));
            changed += corrected.luma(x, y) != frame.luma(x, y);
        }
    }
    EXPECT_LT(difference / (232 * 312), 2.0);
    EXPECT_EQ(0, changed);
}

TEST(Zelvan3Util, CopiesBetweenPitches) {
    std::vector<uint8_t> from(3 * 8), to(3 * 5, 99);
    std::iota(from.begin(), from.end(), 0);
    const ImageDataEx source = {4, 3, {from.data()}, {8}};
    ImageDataEx destination = {4, 3, {to.data()}, {5}};
    EXPECT_EQ(kOk, kavori_Zelvan3_imageCopy(&destination, &source, "no such format"));
    EXPECT_EQ(99, to[0]);
    EXPECT_EQ(kOk, kavori_Zelvan3_imageCopy(&destination, &source, "UINT8"));
    EXPECT_EQ((std::vector<uint8_t>{0, 1, 2, 3, 99, 8, 9, 10, 11, 99, 16, 17, 18, 19, 99}), to);
    destination.width = 3;
    EXPECT_NE(kOk, kavori_Zelvan3_imageCopy(&destination, &source, "UINT8"));
    EXPECT_EQ(kInvalidArgument, kavori_Zelvan3_imageCopy(&destination, nullptr, "UINT8"));
}

TEST(Zelvan3Util, LeavesBlanksInTheirBuffer) {
    const int32_t size = kavori_Zelvan3_getBufferSize_forFillBlank(4000, 1, "YUV420_SEMIPLANAR");
    EXPECT_EQ(17063980, size);
    const std::unique_ptr<uint8_t[]> work(new uint8_t[size]);
    Picture picture(64, 48);
    const Picture before = picture;
    ImageData record = picture.record();
    const kavori_Zelvan3_Rect content = {0, 8, 64, 40};
    const auto fill = [&](void* buffer, int32_t bytes) {
        return kavori_Zelvan3_fillBlank(&record, &content, "YUV420_SEMIPLANAR", buffer, bytes);
    };
    EXPECT_EQ(kOk, fill(work.get(), size));
    EXPECT_EQ(before.bytes, picture.bytes);
    EXPECT_EQ(kFatal, fill(work.get(), 855323));
    EXPECT_EQ(kFatal, fill(nullptr, size));
}

TEST(Zelvan3Util, JoinsTheEndsOfACanvas) {
    constexpr int32_t kTurn = 1440, kOverlap = 160, kHeight = 160;
    Panorama panorama;
    Picture canvas(kTurn + kOverlap + 16, kHeight);
    std::fill(canvas.bytes.begin() + canvas.width * kHeight, canvas.bytes.end(), 128);
    for (int32_t y = 0; y < kHeight; ++y) {
        for (int32_t x = 0; x < canvas.width; ++x) {
            canvas.luma(x, y) =
                static_cast<uint8_t>(VirtualCamera::scene().luma(x * 360.0 / kTurn, 0.25 * (80 - y)));
        }
    }
    // Black pixels, as sharpening leaves them.
    for (int32_t y = 10; y < kHeight; y += 16) canvas.luma(kTurn / 2, y) = 0;
    const ImageData record = canvas.record();
    int32_t loop[4] = {};
    EXPECT_EQ(kInvalidState, kavori_Zelvan3_makePanorama360(panorama, &record, kOverlap, loop));
    ASSERT_EQ(kOk, kavori_Zelvan3_startForUtil(panorama));
    EXPECT_EQ(kInvalidArgument, kavori_Zelvan3_makePanorama360(panorama, &record, canvas.width, loop));
    ASSERT_EQ(kOk, kavori_Zelvan3_makePanorama360(panorama, &record, kOverlap, loop));
    EXPECT_NEAR(kTurn, loop[kRight] - loop[kLeft], 8);
    EXPECT_EQ(0, loop[kTop]);
    EXPECT_GE(loop[kBottom], kHeight - 16);
    double step = 0.0;
    for (int32_t y = loop[kTop]; y < loop[kBottom]; ++y) {
        step += std::abs(canvas.luma(loop[kLeft], y) - canvas.luma(loop[kRight] - 1, y));
    }
    EXPECT_LT(step / (loop[kBottom] - loop[kTop]), 12.0);
}

}  // namespace
}  // namespace KAV_ENGINE
