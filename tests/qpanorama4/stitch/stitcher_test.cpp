/*
 * Runs the whole stitcher: frames go in with their rotations, pass through the queue and end up on
 * a canvas, in a clipping rectangle or in a preview. The Stitcher fixture sets up the image with
 * its heap and workers but leaves init to the test, because the canvas sizes are known only after
 * it. A canvas is attached next, and QPanorama4Image_end must come before the pixels are checked,
 * as the last frames are still waiting until then.
 */
#include "qpanorama4/stitch/stitcher.h"

#include <cmath>
#include <memory>

#include "qpanorama4/camera/angles.h"
#include "support/test_env.h"
#include "support/test_image.h"
#include "support/test_pel.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kWidth = 320, kHeight = 240, kShrink = 2;
constexpr double kAov = 77.0;

// A stitcher for a sweep to the right.
class Stitcher {
  public:
    explicit Stitcher(int32_t rotation = 0, int32_t workers = 0) : env_(12 << 20), pel_(env_, workers) {
        construct_ImageProc(&proc_, env_.heap());
        construct_QPanorama4Image(&image, env_.heap());
        image.proc = &proc_;
        image.pel = pel_;
        image.format = kYuv420Semiplanar;
        image.rotation = rotation;
        image.shrinkRatio = kShrink;
        image.maxSweep = 180.0;
        image.calcseamPixnum = 8100;
        image.axis = kAxisX;
        image.sense = kSceneLeft;
    }
    // Runs before the members are destroyed, so the heap and the workers still exist while the
    // image is torn down.
    ~Stitcher() {
        destruct_QPanorama4Image(&image);
        destruct_ImageProc(&proc_);
    }

    Status init() { return QPanorama4Image_init(&image, kWidth, kHeight, kAov); }
    void attach(Image* canvas) {
        image.canvas = canvas;
        image.outputAttached = 1;
        EXPECT_EQ(kOk, QPanorama4ImageQueue_setOutput(&image.queue, canvas));
    }
    Status add(uint8_t luma, const Mvec8Real& rotation) {
        TestImage frame(kYuv420Semiplanar, kWidth, kHeight);
        // The stitcher gets each frame twice, at full size and reduced by shrinkRatio, here 160 x
        // 120.
        TestImage work(kYuv420Semiplanar, kWidth / kShrink, kHeight / kShrink);
        return QPanorama4Image_addImage(&image, frame.set(luma), work.set(luma), &rotation);
    }

    QPanorama4Image image;

  private:
    TestEnv env_;
    TestPel pel_;
    ImageProc proc_;
};

Mvec8Real turnedRight(double degrees) {
    return aboutY(-degrees * kPi / 180.0);
}

TEST(Stitcher, QueuesAFrameWithItsOwnDeformationMapOrNone) {
    Stitcher stitcher;
    QPanorama4Image& image = stitcher.image;
    ASSERT_EQ(kOk, stitcher.init());
    image.useDeformMap = 1;
    // Adds a frame and returns the map stored with it. The slot is worked out from the frame
    // number, so the calls have to go through the numbers in order, starting at 0 and without
    // repeats.
    const auto queuedMap = [&](int32_t frame) {
        EXPECT_EQ(kOk, stitcher.add(100, turnedRight(5.0 * frame)));
        return &image.queue.slots[frame % kQueueSlots].deformMap;
    };
    EXPECT_EQ(0, queuedMap(0)->width);  // the first frame meets nothing

    const Image *map = queuedMap(1), *view = &image.deformView;
    ASSERT_EQ(kUint88, map->format);
    ASSERT_EQ(view->width, map->width);
    ASSERT_EQ(view->height, map->height);
    // The slot needs a copy of its own: the frame is drawn later, and deformView belongs to the
    // image, not to one frame.
    EXPECT_NE(view->plane0, map->plane0);
    for (int32_t y = 0; y < map->height; ++y)
        EXPECT_EQ(0, memcmp(rowOf(view, y), rowOf(map, y), 2 * map->width));

    // A width of 0 marks a frame without a map. Slots are used in turn, so when one comes round
    // again, the map of its earlier frame must not survive.
    image.calcseamPixnum = 0;  // nothing is measured any more
    for (int32_t frame = 2; frame < 6; ++frame) EXPECT_EQ(0, queuedMap(frame)->width) << frame;
}

TEST(Stitcher, DrawsTheFramesOfASweepAlikeWithAnyWorkers) {
    constexpr int32_t kFrames = 5;
    constexpr double kStep = 34.0;  // no frame reaches its neighbour's middle
    uint32_t expected = 0;
    for (int32_t run = 0; run < 100; ++run) {
        // Cycles through 0 to 4 workers. Run 0 has none and gives the reference hash, and the
        // positions are checked only there, since equal hashes carry the result over to the other
        // runs.
        Stitcher stitcher(0, run % 5);
        ASSERT_EQ(kOk, stitcher.init());
        const CanvasSizes& size = stitcher.image.canvasSize;
        TestImage canvas(kYuv420Semiplanar, size.alongX.width, size.alongX.height);
        stitcher.attach(canvas);
        for (int32_t i = 0; i < kFrames; ++i) {
            ASSERT_EQ(kOk, stitcher.add(50 + 40 * i, turnedRight(kStep * i)));
        }
        ASSERT_EQ(kOk, QPanorama4Image_end(&stitcher.image));
        if (run > 0) {
            ASSERT_EQ(expected, canvas.hash()) << "run " << run;
            continue;
        }
        expected = canvas.hash();
        for (int32_t i = 0; i < kFrames; ++i) {
            double x, y;
            const Mvec8Real rotation = turnedRight(kStep * i);
            ASSERT_EQ(kOk, QPanorama4Image_getCenter(&stitcher.image, &x, &y, &rotation));
            // Frame 0 is centred half a frame, 160 columns, from the canvas's left end, and each
            // further frame adds 34 / 360 of a full turn's columns.
            EXPECT_NEAR(kWidth / 2 + kStep * i * size.turnColumns / 360.0, x, 0.2);
            EXPECT_NEAR(size.alongX.height / 2, y, 1e-6);
            EXPECT_EQ(50 + 40 * i, canvas.at(static_cast<int32_t>(x), size.alongX.height / 2))
                << "frame " << i;
        }
        int32_t rect[4];
        ASSERT_EQ(kOk, QPanorama4Image_getClippingRect(&stitcher.image, rect, canvas));
        EXPECT_LT(rect[kLeft], kWidth / 4);
        EXPECT_GT(rect[kRight], kWidth * 3 / 2);
        EXPECT_LT(rect[kTop], kHeight / 4);
        EXPECT_GT(rect[kBottom], kHeight * 3 / 4);
    }
}

TEST(Stitcher, PaintsTheFrameIntoThePreview) {
    for (const int32_t rotation : {0, 90}) {
        Stitcher stitcher(rotation);
        ASSERT_EQ(kOk, stitcher.init());
        TestImage canvas(kYuv420Semiplanar, 800, 400);
        TestImage frame(kYuv420Semiplanar, kWidth / kShrink, kHeight / kShrink);
        TestImage blendMap(kUint8, kWidth / kShrink, kHeight / kShrink);
        frame.set(100);
        blendMap.set(128);
        std::vector<uint8_t> pixels(160 * 80 * 4, 50);
        Image preview = {};
        ASSERT_EQ(kOk, Image_init(&preview, 160, 80, pixels.data(), kRgba8888));
        const auto red = [&](int32_t x, int32_t y) { return pixels[(y * 160 + x) * 4]; };
        const auto paint = [&](double x) {
            return QPanorama4Image_rendPreview(&stitcher.image, &preview, kWidth, kHeight, x, 200.0, frame,
                                               blendMap, nullptr);
        };
        EXPECT_EQ(kOk, paint(400.0));
        // Without an attached canvas the call succeeds but paints nothing.
        EXPECT_EQ(50, red(80, 40)) << "without a canvas";
        stitcher.attach(canvas);
        // Centres far off either side are no error, and comparing the whole buffer shows that not
        // even a border pixel was touched.
        EXPECT_EQ(kOk, paint(-5000.0));
        EXPECT_EQ(kOk, paint(5000.0));
        EXPECT_EQ(std::vector<uint8_t>(160 * 80 * 4, 50), pixels) << "beside the preview";

        EXPECT_EQ(kOk, paint(400.0));
        // The preview is a fifth of the 800 x 400 canvas, so the 320 x 240 frame covers 64 x 48
        // pixels around (80, 40). A rotation of 90 swaps the sides.
        const int32_t halfWidth = rotation == 0 ? 32 : 24, halfHeight = rotation == 0 ? 24 : 32;
        // 50 + (100 - 50) * 128 / 255 is about 75.
        EXPECT_EQ(75, red(80, 40));
        EXPECT_EQ(255, pixels[(40 * 160 + 80) * 4 + 3]);
        // Unturned, the left edge lies at 80 - 32 = 48: column 51 must be painted and column 47
        // not. The gap leaves room for rounding at the edge.
        EXPECT_EQ(75, red(80 - halfWidth + 3, 40));
        EXPECT_EQ(50, red(80 - halfWidth - 1, 40));
        EXPECT_EQ(75, red(80, 40 - halfHeight + 2));
        EXPECT_EQ(50, red(80, 40 - halfHeight - 2));
    }
}

TEST(Stitcher, ReportsAnExhaustedHeap) {
    // 262,144 bytes hold two full frames of 115,200 bytes but not three.
    TestEnv env(1 << 18);
    ImageProc proc;
    construct_ImageProc(&proc, env.heap());
    const auto image = std::make_unique<QPanorama4Image>();
    construct_QPanorama4Image(image.get(), env.heap());
    image->proc = &proc;
    image->format = kYuv420Semiplanar;
    EXPECT_EQ(kOutOfMemory, QPanorama4Image_init(image.get(), kWidth, kHeight, kAov));
    // An init that failed halfway still has to leave an image that can be destructed.
    destruct_QPanorama4Image(image.get());
    destruct_ImageProc(&proc);
}

}  // namespace
}  // namespace KAV_ENGINE
