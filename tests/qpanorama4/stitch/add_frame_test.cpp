#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>

#include "motion/gyro_scene.h"
#include "qpanorama4/camera/angles.h"
#include "qpanorama4/stitch/blend_map.h"
#include "qpanorama4/stitch/deform_map.h"
#include "qpanorama4/stitch/stitcher.h"
#include "support/test_env.h"
#include "support/test_image.h"
#include "support/test_pel.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kWidth = 160, kHeight = 120;
constexpr double kAov = 77.0;

// How the camera turns for each sense, with the new part of the view at the top, bottom, left and right.
Mvec8Real turned(int32_t sense, double degrees) {
    const double angle = (sense == kSceneUp || sense == kSceneRight ? 1 : -1) * degrees * kPi / 180;
    return movesAlongX(sense) ? aboutY(angle) : aboutX(angle);
}

// A stitcher whose frames have work resolution.
class FrameStitch {
  public:
    explicit FrameStitch(int32_t sense, Pel* pel = nullptr)
        : env_(24 << 20), blendMap(kUint8, kWidth, kHeight) {
        construct_ImageProc(&proc_, env_.heap());
        construct_QPanorama4Image(&image, env_.heap());
        image.proc = &proc_;
        image.pel = pel;
        image.format = kYuv420Semiplanar;
        image.shrinkRatio = 1.0;
        image.maxSweep = 180.0;
        image.calcseamPixnum = 32400;
        image.axis = movesAlongX(sense) ? kAxisX : kAxisY;
        image.sense = sense;
        EXPECT_EQ(kOk, QPanorama4Image_init(&image, kWidth, kHeight, kAov));
    }
    ~FrameStitch() {
        destruct_QPanorama4Image(&image);
        destruct_ImageProc(&proc_);
    }

    // From the pixels of a frame to those of one that is not turned.
    static Mvec8Real toRest(const Mvec8Real& rotation) {
        const Camera camera = cameraOf(kWidth, kHeight, kAov);
        Mvec8Real motion = {};
        homographyOfRotation(motion.m, rotation.m, camera);
        Mvec8Real_inv(&motion, &motion);
        return motion;
    }
    static TestImage frameAt(const Mvec8Real& rotation) {
        const Camera camera = cameraOf(kWidth, kHeight, kAov);
        const Mvec8Real motion = toRest(rotation);
        TestImage frame(kYuv420Semiplanar, kWidth, kHeight);
        frame.fill([&](int32_t x, int32_t y) { return 40 + 0.6 * see(camera, motion, x, y); });
        return frame;
    }
    Status add(TestImage frame, const Mvec8Real& rotation) {
        return QPanorama4Image_render(&image, blendMap, frame, &rotation);
    }
    Status add(const Mvec8Real& rotation) { return add(frameAt(rotation), rotation); }

  private:
    TestEnv env_;
    ImageProc proc_;

  public:
    QPanorama4Image image;
    TestImage blendMap;
};

TEST(FrameStitch, SeamRunsThroughTheOverlap) {
    for (int32_t i = 0; i < 8; ++i) {
        const int32_t direction = i / 2 + 1, sense = i % 2 ? direction : 0;
        FrameStitch stitch(sense);
        ASSERT_EQ(kOk, stitch.add(turned(direction, 0)));
        EXPECT_EQ(255, stitch.blendMap.at(0, 0));
        const Mvec8Real rotation = turned(direction, 15), toFirst = FrameStitch::toRest(rotation);
        ASSERT_EQ(kOk, stitch.add(rotation));

        int32_t lostPixels = 0, keptPixels = 0;  // that only the second frame shows, and that both show
        for (int32_t y = 0; y < kHeight; ++y) {
            for (int32_t x = 0; x < kWidth; ++x) {
                double u, v;
                Mvec8Real_trans2DReal(&toFirst, &u, &v, x, y);
                const bool isNew = direction <= 2 ? v < 0 || v > kHeight - 1 : u < 0 || u > kWidth - 1;
                lostPixels += isNew && stitch.blendMap.at(x, y) < 250;
                keptPixels += !isNew && stitch.blendMap.at(x, y) == 0;
            }
        }
        EXPECT_EQ(lostPixels, 0) << direction << ' ' << sense;
        EXPECT_GT(keptPixels, kWidth * kHeight / 5) << direction << ' ' << sense;
    }
}

// Somebody stands in the middle of the second frame who was not there before.
TEST(FrameStitch, SeamGoesAroundWhatHasMoved) {
    for (int32_t sense = kSceneDown; sense <= kSceneLeft; ++sense) {
        FrameStitch stitch(sense);
        ASSERT_EQ(kOk, stitch.add(turned(sense, 0)));
        const Mvec8Real rotation = turned(sense, 5);
        TestImage frame = FrameStitch::frameAt(rotation);
        constexpr int32_t kLeft = 74, kRight = 90, kTop = 54, kBottom = 70;
        for (int32_t y = kTop; y < kBottom; ++y) {
            for (int32_t x = kLeft; x < kRight; ++x) frame.at(x, y) = (x ^ y) & 4 ? 250 : 5;
        }
        ASSERT_EQ(kOk, stitch.add(frame, rotation));
        const int32_t side = stitch.blendMap.at(kLeft + 8, kTop + 8);
        EXPECT_TRUE(side == 0 || side == 255) << sense;
        for (int32_t y = kTop + 1; y < kBottom - 1; ++y) {
            for (int32_t x = kLeft + 1; x < kRight - 1; ++x) {
                EXPECT_NEAR(side, stitch.blendMap.at(x, y), 40) << sense << ": " << x << ' ' << y;
            }
        }
    }
}

// Even a step of 3 levels is a band in a sky.
TEST(FrameStitch, EvensOutBrightness) {
    for (const auto& test : {std::pair(20, 4), std::pair(3, 1)}) {
        const int32_t step = test.first, tolerance = test.second;
        FrameStitch stitch(4);
        stitch.image.useLuminanceCorrection = 1;
        ASSERT_EQ(kOk, stitch.add(turned(4, 0)));
        EXPECT_EQ(nullptr, stitch.image.colorView.plane0);
        const Mvec8Real rotation = turned(4, 10);
        TestImage darker = FrameStitch::frameAt(rotation);
        darker.fill([&](int32_t x, int32_t y) { return darker.at(x, y) - step; });
        ASSERT_EQ(kOk, stitch.add(darker, rotation));
        const Image& colors = stitch.image.colorView;
        ASSERT_NE(nullptr, colors.plane0);
        const uint8_t* row = rowOf(&colors, colors.height / 2);
        EXPECT_NEAR(128 + step, row[colors.width / 2], tolerance);
        EXPECT_NEAR(128, row[0], 1);
        EXPECT_NEAR(128, row[colors.width - 1], 1);
    }
}

// What the faces have kept of a slow sweep agrees with the last frame, in place and in colour.
TEST(FrameStitch, StaysTrueOverManyFrames) {
    for (int32_t sense = kSceneDown; sense <= kSceneLeft; ++sense) {
        FrameStitch stitch(sense);
        stitch.image.useLuminanceCorrection = 1;
        int32_t strongest = 0;
        for (int32_t i = 0; i < 16; ++i) {
            ASSERT_EQ(kOk, stitch.add(turned(sense, 2.5 * i)));
            const Image& colors = stitch.image.colorView;
            for (int32_t y = 0; i > 0 && y < colors.height; ++y) {
                for (int32_t x = 0; x < colors.width; ++x)
                    strongest = std::max(strongest, std::abs(rowOf(&colors, y)[x] - 128));
            }
        }
        const Image *panorama = &stitch.image.seamImages[kPanoramaView],
                    *frame = &stitch.image.seamImages[kFrameView];
        double difference = 0.0;
        int32_t count = 0;
        for (int32_t y = 0; y < frame->height; ++y) {
            for (int32_t x = 0; x < frame->width; ++x) {
                const int32_t a = rowOf(panorama, y)[x], b = rowOf(frame, y)[x];
                if (a == 0 || b == 0) continue;
                difference += std::abs(a - b);
                ++count;
            }
        }
        EXPECT_LE(strongest, 2) << sense;
        EXPECT_LT(difference / count, 6.0) << sense;
    }
}

// Without a search the frame takes the half that the sweep moves into.
TEST(FrameStitch, SplitsTheViewWhenItCannotSearch) {
    const struct {
        int32_t pixels;
        double ratio;
        bool isStraight;
        Status status = kOk;
    } cases[] = {{0, 0.6, true},
                 {-5, 0.6, true},
                 {500, 0.6, true},
                 {INT32_MAX, 0.6, true, kOutOfMemory},
                 {32400, 0, true},
                 {32400, -7, true},
                 {32400, std::numeric_limits<double>::quiet_NaN(), true},
                 {32400, 0.001, false},
                 {32400, 1e9, false}};
    const Mvec8Real rotations[] = {turned(4, 0), turned(4, 1)};
    const TestImage frames[] = {FrameStitch::frameAt(rotations[0]), FrameStitch::frameAt(rotations[1])};
    for (int32_t sense = kSenseOpen; sense <= kSceneLeft; ++sense) {
        for (const auto& c : cases) {
            FrameStitch stitch(sense);
            stitch.image.calcseamPixnum = c.pixels;
            stitch.image.seamsearchRatio = c.ratio;
            ASSERT_EQ(kOk, stitch.add(frames[0], rotations[0]));
            ASSERT_EQ(c.status, stitch.add(frames[1], rotations[1]));
            if (!c.isStraight || (sense == kSenseOpen && c.pixels == 32400)) continue;
            const int32_t corners[][2] = {{255, 255}, {255, 0}, {0, 255}, {255, 0}, {0, 255}};
            const int32_t x = movesAlongX(sense) ? kWidth - 1 : kWidth / 2,
                          y = movesAlongX(sense) ? kHeight / 2 : kHeight - 1;
            EXPECT_EQ(corners[sense][0], stitch.blendMap.at(kWidth - 1 - x, kHeight - 1 - y)) << sense;
            EXPECT_EQ(corners[sense][1], stitch.blendMap.at(x, y)) << sense;
            if (sense == kSenseOpen) continue;
            const int32_t beforeX = movesAlongX(sense) ? kWidth / 2 - 4 : 5,
                          beforeY = movesAlongX(sense) ? 5 : kHeight / 2 - 4;
            EXPECT_EQ(corners[sense][0], stitch.blendMap.at(beforeX, beforeY)) << sense << ' ' << c.pixels;
        }
    }
}

TEST(FrameStitch, GivesTheSameWithAnyWorkers) {
    TestEnv env(24 << 20);
    const TestPel pel(env, 3);
    for (const int32_t sense : {2, 4}) {
        uint32_t hashes[2][2];
        for (int32_t i = 0; i < 2; ++i) {
            FrameStitch stitch(sense, i == 0 ? nullptr : pel.get());
            stitch.image.useLuminanceCorrection = stitch.image.useDeformMap = 1;
            for (const double degrees : {0, 12, 27}) ASSERT_EQ(kOk, stitch.add(turned(sense, degrees)));
            hashes[i][0] = stitch.blendMap.hash();
            const Image& face = stitch.image.faces[4];
            TestImage copy(face.format, face.width, face.height);
            ASSERT_EQ(kOk, Image_copy(copy, &face));
            hashes[i][1] = copy.hash();
        }
        EXPECT_EQ(hashes[0][0], hashes[1][0]);
        EXPECT_EQ(hashes[0][1], hashes[1][1]);
        EXPECT_EQ(sense == kSceneUp ? 2536171587 : 1647270533, hashes[0][0]) << "on every machine";
    }
}

TEST(FrameStitch, MeasuresShiftsAlongTheSweep) {
    for (const int32_t sense : {1, 3}) {
        for (const int32_t shift : {-2, 0, 1}) {
            FrameStitch stitch(sense);
            TestImage panorama(kYuv420Semiplanar, kWidth, kHeight), frame = panorama;
            panorama.noise().fill([&](int32_t x, int32_t y) { return panorama.at(x, y) & 128 ? 240 : 20; });
            frame.fill([&](int32_t x, int32_t y) {
                const int32_t u = std::clamp(sense == kSceneRight ? x - shift : x, 0, kWidth - 1);
                return panorama.at(u, std::clamp(sense == kSceneDown ? y - shift : y, 0, kHeight - 1));
            });
            const int32_t band[] = {sense == kSceneRight ? 32 : 0, sense == kSceneDown ? 32 : 0,
                                    sense == kSceneRight ? 128 : kWidth, sense == kSceneDown ? 88 : kHeight};
            std::copy_n(band, 4, stitch.image.seamBand);
            stitch.image.useDeformMap = 1;
            ASSERT_EQ(kOk, measureDeformMap(&stitch.image, panorama, frame));
            const uint8_t* pair = rowOf(&stitch.image.deformWork, kHeight / 2 - 4) + 2 * (kWidth / 2 - 4);
            EXPECT_NEAR(128 + (sense == kSceneRight ? 32 * shift : 0), pair[0], 2);
            EXPECT_NEAR(128 + (sense == kSceneDown ? 32 * shift : 0), pair[1], 2);

            stitch.image.buildDeformMap = 1;
            TestImage map(kUint8, kWidth, kHeight);
            ASSERT_EQ(kOk, QPanorama4Image_getBlendmap(&stitch.image, map, panorama, frame));
            EXPECT_EQ(255, map.at(2, 2));
            EXPECT_EQ(0, map.at(kWidth - 2, kHeight - 2));
        }
    }
}

}  // namespace
}  // namespace KAV_ENGINE
