/*
 * Drives the frame queue as a panorama sweep would and checks what reaches the canvas. Sweep owns
 * the heap, the workers and the canvas, turns an angle into the rotation and homography that the
 * queue expects, and feeds it frames of one luma, so that a pixel tells which frame drew it. Added
 * frames wait in slots while three more arrive, so a test has to flush before it can see the last
 * ones. Canvas hashes compare whole results, such as those of different worker counts.
 */
#include "qpanorama4/stitch/frame_queue.h"

#include <cmath>
#include <memory>

#include "qpanorama4/stitch/canvas_geometry.h"
#include "qpanorama4/stitch/frame_draw.h"
#include "support/test_env.h"
#include "support/test_image.h"
#include "support/test_pel.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kWidth = 160, kHeight = 120, kMapWidth = 40, kMapHeight = 30;
constexpr double kFocal = 150.0;

// Which way the frames follow each other on the canvas.
struct Direction {
    int32_t axis, sense;
    // The signs of the rotation angle and of the centre's movement along the canvas. A camera
    // turning right sees the scene move left, turns by a negative angle about Y and moves towards
    // higher columns.
    int32_t cameraSign, canvasSign;
};
constexpr Direction kRight = {kAxisX, kSceneLeft, -1, 1}, kLeft = {kAxisX, kSceneRight, 1, -1},
                    kDown = {kAxisY, kSceneUp, 1, 1}, kUp = {kAxisY, kSceneDown, -1, -1};

// A queue with workers and a canvas.
class Sweep {
  public:
    explicit Sweep(Direction direction, int32_t workers = 0, int32_t rotation = 0)
        : direction_(direction), env_(24 << 20), pel_(env_, workers) {
        construct_ImageProc(&proc_, env_.heap());
        construct_QPanorama4ImageQueue(&queue, env_.heap());
        queue.pel = pel_;
        queue.proc = &proc_;
        queue.focal = kFocal;
        queue.rotation = rotation;
        queue.axis = direction.axis;
        queue.sense = direction.sense;
        // The layout needs the focal length and rotation set above, and the canvas below takes its
        // size from the layout.
        layOutCanvas(&queue, kWidth, kHeight, 200.0, 1.0);
        EXPECT_EQ(kOk, QPanorama4ImageQueue_init(&queue, kWidth, kHeight, kYuv420Semiplanar));
        const CanvasSize size = direction.axis == kAxisX ? queue.canvasSize.alongX : queue.canvasSize.alongY;
        canvas = std::make_unique<TestImage>(kYuv420Semiplanar, size.width, size.height);
        EXPECT_EQ(kOk, QPanorama4ImageQueue_setOutput(&queue, *canvas));
    }
    // The queue is torn down in the body because env_ and pel_, whose heap and workers it uses,
    // are destroyed only after the body has run.
    ~Sweep() {
        destruct_QPanorama4ImageQueue(&queue);
        destruct_ImageProc(&proc_);
    }

    // A frame of one luma, `degrees` along the sweep.
    Status add(uint8_t luma, double degrees = 0.0, uint8_t blend = 255) {
        TestImage blendMap(kUint8, kMapWidth, kMapHeight);
        return add(luma, degrees, blendMap.set(blend));
    }
    Status add(uint8_t luma, double degrees, const TestImage& blendMap) {
        // The frame is gone when this returns, yet its luma is expected on the canvas several
        // calls later, so the queue has to keep pixels of its own.
        TestImage frame(kYuv420Semiplanar, kWidth, kHeight);
        return add(frame.set(luma), degrees, blendMap);
    }
    Status add(const Image* frame, double degrees, const Image* blendMap) {
        const double angle = direction_.cameraSign * degrees * kPi / 180.0;
        const Mvec8Real rotation = direction_.axis == kAxisX ? aboutY(angle) : aboutX(angle);
        // Leads to pixels of the small maps, not of the frame: the focal length shrinks with the
        // width, 150 * 40 / 160 = 37.5, and an unturned camera's axis lands on the map's middle,
        // (20, 15).
        const Mvec8Real homography = translation(kMapWidth * 0.5, kMapHeight * 0.5) *
                                     rotationInPixels(rotation, kFocal * kMapWidth / kWidth);
        return QPanorama4ImageQueue_add(&queue, frame, blendMap, nullptr, nullptr, &rotation, &homography);
    }
    Status flush() {
        return QPanorama4ImageQueue_add(&queue, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
    }
    // Three calls empty the queue, since no more than three frames wait after an add. The operands
    // of | may run in any order, which is harmless with identical calls.
    Status flushAll() { return flush() | flush() | flush(); }

    // On the canvas's middle line, counted along the sweep's axis.
    uint8_t middle(int32_t along) {
        const Image* image = *canvas;
        return direction_.axis == kAxisX ? canvas->at(along, image->height / 2)
                                         : canvas->at(image->width / 2, along);
    }

    QPanorama4ImageQueue queue;
    std::unique_ptr<TestImage> canvas;

  protected:
    Direction direction_;
    TestEnv env_;
    TestPel pel_;
    ImageProc proc_;
};

TEST(FrameQueue, DrawsEveryFrameAtItsPlaceAndInOrder) {
    constexpr int32_t kFrames = 9;
    constexpr double kStep = 13.0;  // degrees
    const auto luma = [](int32_t frame) { return static_cast<uint8_t>(40 + 20 * frame); };
    // Along the canvas every pixel is the same angle, the one that a frame's height has on average.
    const double pixelsPerRadian = kHeight / (2.0 * std::atan(kHeight * 0.5 / kFocal));

    for (const Direction& direction : {kRight, kLeft, kDown, kUp}) {
        const bool alongX = direction.axis == kAxisX;
        const int32_t sign = direction.canvasSign, size = alongX ? kWidth : kHeight;
        // Each frame keeps the canvas in its last quarter.
        TestImage blendMap(kUint8, kMapWidth, kMapHeight);
        blendMap.fill([&](int32_t x, int32_t y) {
            // The leading zeros or ones cut the map into four strips of 10 columns when moving
            // along X. The strip on the side of the earlier frames gets 0, so their pixels stay
            // visible there.
            const int32_t quarters = alongX ? 4 * x / kMapWidth : 4 * y / kMapHeight;
            return quarters == (sign > 0 ? 0 : 3) ? 0 : 255;
        });
        uint32_t expected = 0;
        for (int32_t run = 0; run < 25; ++run) {
            // Run 0 draws without workers and sets the expected hash. The later runs use 0 to 8
            // workers and have to match it to the byte, so the order in which blocks finish must
            // not show.
            Sweep sweep(direction, run % 9);
            for (int32_t i = 0; i < kFrames; ++i) ASSERT_EQ(kOk, sweep.add(luma(i), kStep * i, blendMap));
            ASSERT_EQ(kOk, sweep.flushAll());
            if (run > 0) {
                ASSERT_EQ(expected, sweep.canvas->hash()) << "with " << run % 9 << " workers";
                continue;
            }
            expected = sweep.canvas->hash();
            const Image* canvas = *sweep.canvas;
            const double first = sign > 0 ? size / 2 : (alongX ? canvas->width : canvas->height) - size / 2;
            // Distance from a frame's centre to the edge of its kept quarter. Along X it is
            // atan(40 / 150) * 157.7, about 41 pixels, so frame 0 begins near 80 - 41 = 39. The
            // next one begins 13 degrees or about 35.8 pixels later, which is why samples up to 29
            // pixels behind the seam still belong to the same frame.
            const double seam = std::atan(size / 4 / kFocal) * pixelsPerRadian;
            for (int32_t i = 0; i < kFrames; ++i) {
                const double begin = first + sign * (i * kStep * kPi / 180.0 * pixelsPerRadian - seam);
                for (const int32_t behind : {7, 18, 29}) {
                    EXPECT_EQ(luma(i), sweep.middle(static_cast<int32_t>(begin) + sign * behind))
                        << "frame " << i << ", axis " << direction.axis << ", sense " << direction.sense;
                }
            }
        }
    }
}

TEST(FrameQueue, DrawsThreeFramesBehindAndNothingThatIsCoveredNext) {
    Sweep sweep(kRight);
    const int32_t along = 100;
    EXPECT_EQ(kOk, sweep.flush());  // nothing waits
    sweep.add(50);
    sweep.add(100, 0.0, 128);
    sweep.add(200);
    EXPECT_EQ(0, sweep.middle(along));
    sweep.add(220);
    EXPECT_EQ(50, sweep.middle(along));
    sweep.add(230);
    EXPECT_EQ(50, sweep.middle(along)) << "the next frame covers all of the half transparent one";
    // This draws the third frame although the fourth covers it too. The second frame left its
    // blocks to the third, which therefore may not pass them on again.
    sweep.flush();
    EXPECT_EQ(200, sweep.middle(along));
}

// A block that a frame leaves to the next one is drawn by the next one.
TEST(FrameQueue, LeavesNoHoleBetweenTwoFrames) {
    const auto covered = [](Direction direction, std::initializer_list<double> angles) {
        Sweep sweep(direction);
        for (const double degrees : angles) sweep.add(100, degrees);
        sweep.flushAll();
        return *sweep.canvas;
    };
    for (const Direction& direction : {kRight, kLeft, kDown, kUp}) {
        for (double step = -8.0; step < 8.0; step += 0.4) {
            const TestImage first = covered(direction, {10.0}), next = covered(direction, {10.0 + step});
            // The second position is added three times, so that frames which cover each other
            // fully also get the chance to leave blocks to one another. Negative steps do the same
            // for a sweep that moves back.
            const TestImage both = covered(direction, {10.0, 10.0 + step, 10.0 + step, 10.0 + step});
            int32_t lost = 0;
            const Image *a = first, *b = next, *c = both;
            for (int32_t y = 0; y < a->height; ++y) {
                for (int32_t x = 0; x < a->width; ++x)
                    lost += (rowOf(a, y)[x] || rowOf(b, y)[x]) && !rowOf(c, y)[x];
            }
            EXPECT_EQ(0, lost) << "sense " << direction.sense << ", " << step << " degrees";
        }
    }
}

TEST(FrameQueue, MixesByTheBlendMap) {
    Sweep sweep(kRight);
    sweep.add(50);
    sweep.add(150, 0.0, 128);
    sweep.flushAll();
    // 50 + (150 - 50) * 128 / 255 is about 100.2.
    EXPECT_NEAR(100, sweep.middle(100), 1);
}

TEST(FrameQueue, DrawsASlotAtOnceWithoutItsColourMap) {
    TestImage frame(kYuv420Semiplanar, kWidth, kHeight), blendMap(kUint8, kMapWidth, kMapHeight);
    TestImage brighter(kYuv420Semiplanar, kMapWidth, kMapHeight);
    frame.noise();
    blendMap.set(255);
    for (const Direction& direction : {kRight, kUp}) {
        Sweep queued(direction), atOnce(direction, 3);
        for (Sweep* sweep : {&queued, &atOnce}) ASSERT_EQ(kOk, sweep->add(frame, 30.0, blendMap));
        ASSERT_EQ(kOk, queued.flush());

        QPanorama4DrawContext context = {};
        context.queue = &atOnce.queue;
        context.slot = &atOnce.queue.slots[0];
        // The slot's colour map is replaced by a plainly different one. If drawFull used it, the
        // canvas would no longer equal the one drawn through the queue.
        ASSERT_EQ(kOk, Image_copy(&atOnce.queue.slots[0].colorMap, brighter.set(150)));
        const uint32_t empty = atOnce.canvas->hash();
        ASSERT_EQ(kOk, drawFull(&context));
        EXPECT_NE(empty, atOnce.canvas->hash());
        EXPECT_EQ(queued.canvas->hash(), atOnce.canvas->hash());
        // Drawing a slot directly must leave the queue's record of the previous centre as it was.
        EXPECT_EQ(-1, atOnce.queue.prevCenterX);
    }
}

TEST(FrameQueue, StoresFramesSemiplanarWithoutEmptyPixels) {
    Sweep sweep(kRight);
    TestImage blendMap(kUint8, kMapWidth, kMapHeight);
    uint8_t luma[] = {0, 1, 2, 3}, u = 10, v = 20;
    void* planes[] = {luma, &u, &v};
    Image frame = {};
    ASSERT_EQ(kOk, Image_init(&frame, 2, 2, planes, kYuv420Planar));
    for (const ImageFormat format : {kYuv420Semiplanar, kYvu420Semiplanar}) {
        sweep.queue.format = format;
        // Taken before the add, because the add moves tail on to the next slot.
        const Image* stored = &sweep.queue.slots[sweep.queue.tail].frame;
        ASSERT_EQ(kOk, sweep.add(&frame, 0.0, blendMap));
        // A luma of 0 would look like an empty canvas pixel, so it is stored as 1, while 3 stays
        // 3.
        EXPECT_EQ(1, stored->plane0[0]);
        EXPECT_EQ(3, stored->plane0[3]);
        EXPECT_EQ(format == kYuv420Semiplanar ? 10 : 20, stored->plane1[0]);
        EXPECT_EQ(format == kYuv420Semiplanar ? 20 : 10, stored->plane1[1]);
    }
}

TEST(FrameQueue, ChangesTheCanvasBetweenFrames) {
    Sweep sweep(kRight, 3);
    for (int32_t i = 0; i < 4; ++i) sweep.add(100);
    TestImage larger(kYuv420Semiplanar, (*sweep.canvas)->width + 240, (*sweep.canvas)->height + 64);
    ASSERT_EQ(kOk, QPanorama4ImageQueue_setOutput(&sweep.queue, larger));
    // Hashed only after the switch: a worker still drawing into the old canvas at this point would
    // change the hash and fail the comparison below.
    const uint32_t before = sweep.canvas->hash();
    EXPECT_EQ(kOk, sweep.flushAll());
    EXPECT_EQ(before, sweep.canvas->hash());
    EXPECT_EQ(100, larger.at(100, kHeight / 2));
}

TEST(FrameQueue, KeepsWaitingFramesWhenMemoryRunsOut) {
    Sweep sweep(kRight);
    sweep.add(100);
    TestImage huge(kYuv420Semiplanar, 5000, 4000);
    // The frame alone needs 5000 * 4000 * 3 / 2 = 30,000,000 bytes, more than the 25,165,824 of
    // the test heap. The failed add must not advance tail, so the next frame takes slot 1.
    EXPECT_EQ(kOutOfMemory, sweep.add(huge, 0.0, huge));
    EXPECT_EQ(1, sweep.queue.tail);
    EXPECT_EQ(kOk, sweep.add(150));
    EXPECT_EQ(kOk, sweep.flushAll());
    EXPECT_EQ(150, sweep.middle(100));
}

// On a turned output, columns ahead of the frame come to meet its height: the furthest the soonest.
TEST(FrameQueue, LevelsTheColumnsAheadOfTheFrame) {
    const struct {
        int32_t sense, nearest, furthest, distance;  // columns
    } cases[] = {{1, 3, 18, 15}, {2, 14, 0, 14}};
    for (const auto& c : cases) {
        Sweep sweep({1, c.sense, 1, 1}, 0, 90);
        const float* offsets = sweep.queue.columnOffsets;
        sweep.add(100, 5.0);
        const double tooLow = 5.0 * kPi / 180.0 / sweep.queue.radAcross1;
        EXPECT_EQ(19, sweep.queue.columnCount);
        EXPECT_FLOAT_EQ(0.0f, offsets[c.nearest]);
        // One add closes 0.2 * distance / 19 of the gap, for sense 1 about 0.158 of it. If further
        // adds close the same share of what is left, a hundred of them leave practically nothing,
        // as the last check expects.
        EXPECT_NEAR(0.2 * c.distance / 19 * tooLow, std::fabs(offsets[c.furthest]), 0.01);
        for (int32_t i = 0; i < 100; ++i) sweep.add(100, 5.0);
        EXPECT_NEAR(tooLow, std::fabs(offsets[c.furthest]), 0.01);
    }
}

}  // namespace
}  // namespace KAV_ENGINE
