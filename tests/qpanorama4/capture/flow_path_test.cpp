/*
 * Drives the panorama capture with frames of a virtual camera and compares the painted canvas with
 * the scene the camera saw. Capture sets up a panorama for one sweep direction, shoots frames
 * along it and turns degrees into canvas columns. Most tests run over several directions, two of
 * them also over both ways to add a frame. An output image has to be set before those take a
 * frame; passing null is enough.
 */
#include "qpanorama4/capture/flow_path.h"

#include <cmath>
#include <memory>

#include "qpanorama4/camera/angles.h"
#include "qpanorama4/capture/control.h"
#include "qpanorama4/capture/qpanorama4.h"
#include "support/test_env.h"
#include "support/test_image.h"
#include "support/test_pel.h"
#include "support/timing_log.h"
#include "support/virtual_camera.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kWidth = 320, kHeight = 240;
constexpr double kAovx = 60.0, kRadian = 180.0 / kPi;

using AddFrame = decltype(&QPanorama4_addImageDOF2);
// Both have the same signature, so one loop can test either.
constexpr AddFrame kPaths[] = {QPanorama4_addImageDOF2, QPanorama4_addImageDOF2_};

// Level sweeps of a camera that is held as the output rotation says.
struct Direction {
    int32_t rotation, sense;
    int32_t sign;  // 1: to the right
};
constexpr Direction kToTheRight = {0, kSceneLeft, 1}, kUprightToTheRight = {90, kSceneDown, 1};

// Owns the environment and the panorama. The settings are written between construction and
// QPanorama4_init. env is declared first, so it exists before pel_, which is built on it.
class Capture {
  public:
    explicit Capture(Direction direction = kToTheRight) : pel_(env, 2), direction_(direction) {
        construct_QPanorama4(panorama_.get(), env);
        panorama_->pel = pel_;
        panorama_->shrinkRatio = 2.0;
        panorama_->imageStage.maxSweep = 150.0;
        panorama_->outputRotation = direction.rotation;
        panorama_->sweepSense = direction.sense;
        panorama_->sweepAxis = movesAlongX(direction.sense) ? kAxisXFlow : kAxisYFlow;
        // init takes the angle over the diagonal. 60 degrees across 320 pixels mean a focal length
        // of 160 / tan(30) = 277 pixels, and the diagonal has 400 pixels.
        const double aov =
            angleOfView(std::hypot(kWidth, kHeight), kWidth * 0.5 / std::tan(kAovx * 0.5 / kRadian));
        EXPECT_EQ(kOk, QPanorama4_init(panorama_.get(), kWidth, kHeight, aov, kYuv420Semiplanar));
    }
    ~Capture() { destruct_QPanorama4(panorama_.get()); }
    operator QPanorama4*() { return panorama_.get(); }
    QPanorama4* operator->() { return panorama_.get(); }

    // `pose.yaw` counts along the sweep.
    TestImage shoot(Pose pose) const {
        // The sign turns progress along the sweep into a real yaw, and the roll holds the camera
        // as the output rotation says.
        pose.yaw *= direction_.sign;
        pose.roll += direction_.rotation;
        TestImage frame(kYuv420Semiplanar, kWidth, kHeight);
        const Picture picture = VirtualCamera(kWidth, kHeight, kAovx).shoot(pose);
        frame.fill([&](int32_t x, int32_t y) { return picture.luma(x, y); });
        // In the picture's bytes the interleaved chroma follows the luma rows directly, with rows
        // of the same width.
        frame.fill([&](int32_t x, int32_t y) { return picture.bytes[(kHeight + y) * kWidth + x]; }, 1);
        return frame;
    }

    const Image* canvas() const { return panorama_->imageStage.canvas; }
    // Where the cylinder shows what lies so many degrees behind the first frame's centre.
    int32_t columnOf(double degrees) const {
        // The first frame begins at the canvas edge where the sweep starts, so its centre lies
        // half a frame length in. A sweep to the left counts from the other edge.
        const auto along = static_cast<int32_t>(length() / 2 + std::lround(degrees * pixelsPerDegree()));
        return direction_.sign > 0 ? along : canvas()->width - along;
    }
    // The mean difference of that column from the scene, `reach` rows up and down from the horizon: the least
    // one within `slack` pixels. The first frame looked at `start`.
    double errorAt(double degrees, int32_t reach, int32_t slack, double start = 0.0) const {
        // The angle is rounded to a whole column, so the scene is looked up exactly where
        // columnOf() reads. Without this, up to half a pixel of offset would count as an error.
        const double yaw =
            direction_.sign * (start + std::round(degrees * pixelsPerDegree()) / pixelsPerDegree());
        double least = 255.0;
        for (int32_t dx = -slack; dx <= slack; ++dx) {
            for (int32_t dy = -slack; dy <= slack; ++dy) {
                // Moving the column and the horizon separately forgives a small misplacement but
                // not a wrong scale, which no shift makes good over the whole height. horizon and
                // reach must stay within the canvas.
                const int32_t x = columnOf(degrees) + dx, horizon = canvas()->height / 2 + dy;
                double sum = 0.0;
                for (int32_t up = -reach; up < reach; ++up) {
                    // On a cylinder the height is the focal length times the tangent of the pitch,
                    // so rows turn back into angles through atan.
                    const double pitch = std::atan(up / panorama_->focal) * kRadian;
                    sum +=
                        std::abs(rowOf(canvas(), horizon - up)[x] - VirtualCamera::scene().luma(yaw, pitch));
                }
                least = std::min(least, sum / (2 * reach));
            }
        }
        return least;
    }

    TestEnv env;

  private:
    // When the camera is held upright, the sweep runs along the frame's shorter side.
    int32_t length() const { return isTurned(direction_.rotation) ? kHeight : kWidth; }
    double pixelsPerDegree() const { return length() / angleOfView(length(), panorama_->focal); }

    TestPel pel_;
    Direction direction_;
    std::unique_ptr<QPanorama4> panorama_ = std::make_unique<QPanorama4>();
};

TEST(FlowPath, KeepsTheScaleAndLeavesNoHolesAlongASwayingSweep) {
    constexpr Direction kDirections[] = {
        kToTheRight, {0, kSceneRight, -1}, kUprightToTheRight, {270, kSceneDown, -1}};
    for (const AddFrame add : kPaths) {
        for (const Direction& direction : kDirections) {
            SCOPED_TRACE(testing::Message() << "path " << (add != kPaths[0]) << ", rotation "
                                            << direction.rotation << ", sense " << direction.sense);
            Capture capture(direction);
            QPanorama4_setOutputImage(capture, nullptr);
            for (int32_t i = 0; i <= 20; ++i) {
                // The sweep covers 70 degrees in 21 frames, while the pitch sways by up to 0.7 and
                // the roll by up to 1 degree.
                TestImage frame = capture.shoot({3.5 * i, 0.7 * std::sin(0.6 * i), std::sin(0.5 * i)});
                const uint32_t before = frame.hash();
                ASSERT_EQ(kOk, add(capture, frame));
                // Adding a frame must not write into it.
                ASSERT_EQ(before, frame.hash());
            }
            // The range reaches beyond the first and the last centre, 0 and 70, but stays within
            // half a view of them, which is 23.4 degrees when the camera is upright.
            for (const double degrees : {-20.0, 0.0, 30.0, 60.0, 90.0}) {
                EXPECT_LT(capture.errorAt(degrees, 80, 6), 8.0) << degrees;
            }
            const Image* canvas = capture.canvas();
            int32_t holes = 0;
            // The end is tested with != because columns fall when the sweep goes left.
            for (int32_t x = capture.columnOf(-15.0); x != capture.columnOf(85.0); x += direction.sign) {
                int32_t pieces = 0;
                for (int32_t y = 1; y < canvas->height; ++y)
                    pieces += rowOf(canvas, y)[x] && !rowOf(canvas, y - 1)[x];
                // A piece begins where a covered pixel follows an empty one going down. A column
                // with a border at the top and no gap has one; a second one means a hole.
                holes += pieces > 1;
                // The row is made even, so that y / 2 is its chroma row, and the column is rounded
                // down to the first byte of its pair.
                const int32_t y = canvas->height / 4 * 2, even = x & ~1;  // colours follow the brightness
                // In this scene that byte is 64 plus half the luma, so colours painted in another
                // place than the brightness would stand out.
                ASSERT_NEAR(64 + rowOf(canvas, y)[even] / 2, rowOf(canvas, y / 2, 1)[even], 12) << x;
            }
            EXPECT_EQ(0, holes);
        }
    }
}

TEST(FlowPath, DrawsTheFirstFrameWholeAfterAnOpenSweep) {
    Capture capture;
    // Overrides the direction that Capture chose, so the panorama has to find the axis from the
    // motion.
    capture->sweepAxis = kAxisOpenFlow;
    capture->sweepSense = kSenseOpen;
    int32_t stop = 0, width = 0, height = 0;
    for (const double yaw : {0.0, 4.0})
        ASSERT_EQ(kOk, QPanorama4_addImage(capture, &stop, capture.shoot({yaw}), 1.0));
    ASSERT_EQ(kAxisXFlow, capture->sweepAxis);
    // The size is asked for after the axis is settled, and the canvas is handed over before the
    // next frame.
    ASSERT_EQ(kOk, QPanorama4_getRecommendedOutputSize(capture, &width, &height));
    TestImage canvas(kYuv420Semiplanar, width, height);
    QPanorama4_setOutputImage(capture, canvas);
    // This frame, at 8 degrees, is the first to be painted. It counts as the origin for errorAt(),
    // hence the start of 8.0 below.
    ASSERT_EQ(kOk, QPanorama4_addImage(capture, &stop, capture.shoot({8.0}), 1.0));
    // Half a view is 30 degrees, so 27 to either side is close to both ends of the frame.
    for (const double degrees : {-27.0, 27.0})
        EXPECT_LT(capture.errorAt(degrees, 80, 1, 8.0), 5.0) << degrees;
}

// A tilt widens one end of the seam and narrows the other, which no shift makes up for.
TEST(FlowPath, BendsATiltedFrameOntoTheSeam) {
    // Unbent, the errors are 3.6 and 2.2.
    for (const auto& [direction, limit] : {std::pair{kToTheRight, 2.9}, {kUprightToTheRight, 1.6}}) {
        // Both limits lie below the errors without bending, so the test fails if the bending is
        // lost.
        Capture capture(direction);
        QPanorama4_setOutputImage(capture, nullptr);
        ASSERT_EQ(kOk, QPanorama4_addImageDOF2_(capture, capture.shoot({})));
        ASSERT_EQ(kOk, QPanorama4_addImageDOF2_(capture, capture.shoot({.yaw = 4.0, .pitch = 5.0})));
        // The slack is 0, because a search for the best shift could hide part of the error.
        EXPECT_LT(capture.errorAt(8.0, 95, 0), limit) << direction.rotation;
    }
}

TEST(FlowPath, PaintsThePreviewLikeTheCanvas) {
    constexpr int32_t kShrink = 2;
    for (const Direction& direction : {kToTheRight, kUprightToTheRight}) {
        Capture capture(direction);
        const CanvasSize size = cylinderCanvas(capture);
        // The factor 2 matches the shrinkRatio that Capture sets.
        TestImage preview(kRgba8888, size.width / kShrink, size.height / kShrink);
        QPanorama4_setOutputImage(capture, nullptr);
        QPanorama4_setPreviewImage(capture, preview);
        for (int32_t i = 0; i <= 10; ++i) {
            TestImage frame = capture.shoot({4.0 * i});
            // Neutral chroma makes the frame grey, so a colour byte of the preview can be compared
            // with the canvas luma.
            ASSERT_EQ(kOk, QPanorama4_addImageDOF2_(capture, frame.set(128, 1)));
        }
        double sum = 0.0;
        const int32_t left = capture.columnOf(0.0), right = capture.columnOf(40.0), y = size.height / 2;
        for (int32_t x = left; x < right; ++x) {
            // Four bytes make a preview pixel: column 101 of the canvas is pixel 50, which starts
            // at byte 200.
            sum += std::abs(rowOf(capture.canvas(), y)[x] - preview.at(x / kShrink * 4, y / kShrink));
        }
        EXPECT_LT(sum / (right - left), 7.0);
        // The fourth byte is the alpha: opaque where a frame was painted, and 0 at 80 degrees,
        // where the last frame, centred at 40, does not reach.
        EXPECT_EQ(255, preview.at(capture.columnOf(-20.0) / kShrink * 4 + 3, y / kShrink));
        EXPECT_EQ(0, preview.at(capture.columnOf(80.0) / kShrink * 4 + 3, y / kShrink));
    }
}

TEST(FlowPath, BeginsWithTheFirstFrameThatHasACanvasAndMemory) {
    for (const AddFrame add : kPaths) {
        Capture capture;
        TestImage frame = capture.shoot({}), planar(kYuv420Planar, kWidth, kHeight),
                  small(kYuv420Semiplanar, 64, 48);
        // There is no canvas yet, so the frame is refused whatever its format.
        EXPECT_EQ(kInvalidState, add(capture, frame));
        QPanorama4_setOutputImage(capture, nullptr);
        EXPECT_EQ(kUnsupported, add(capture, planar));
        EXPECT_EQ(kInvalidArgument, add(capture, small));

        Status status = kOutOfMemory;
        std::vector<void*> taken;
        while (void* block = Heap2_malloc(capture.env.heap(), 20000)) taken.push_back(block);
        for (; !taken.empty(); taken.pop_back()) {
            // Stops trying after the first success, but the loop goes on to free the remaining
            // blocks.
            if (status == kOutOfMemory) status = add(capture, frame);
            Heap2_free(capture.env.heap(), taken.back());
        }
        ASSERT_EQ(kOk, status);
        // None of the failed attempts may count as a frame or leave a half-finished start behind.
        EXPECT_EQ(1, capture->processedFrames);
        EXPECT_LT(capture.errorAt(-27.0, 80, 1), 5.0);

        const bool isVariant = add == QPanorama4_addImageDOF2_;
        // The two paths size their canvas differently: the variant from the cylinder, the other
        // from the size stored for a sweep along x.
        const CanvasSize size = isVariant ? cylinderCanvas(capture) : capture->imageStage.canvasSize.alongX;
        EXPECT_EQ(size.width, capture.canvas()->width);
        EXPECT_EQ(size.height, capture.canvas()->height);
        // The name in the timing log shows that the frame really went through the path under test.
        const TimingLog log([&] { EXPECT_EQ(kOk, add(capture, frame)); });
        EXPECT_GT(
            log.countOf(isVariant ? "kav_zlv3_QPanorama4_addImageDOF2_" : "kav_zlv3_QPanorama4_addImageDOF2"),
            0);
    }
}

}  // namespace
}  // namespace KAV_ENGINE
