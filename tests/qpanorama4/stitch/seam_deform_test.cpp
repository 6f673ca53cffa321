/*
 * Checks that deformSeam bends two neighbouring frames together around the middle row. The fixture
 * draws one texture into two slots of a bare queue, the second time shifted, and measures the mean
 * luma difference of a row before and after the call. The difference has to shrink in the middle
 * and stay as it was 32 rows above it.
 */
#include "qpanorama4/stitch/seam_deform.h"

#include <cmath>

#include "qpanorama4/stitch/frame_queue.h"
#include "support/test_env.h"
#include "support/test_image.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kWidth = 640, kHeight = 240, kTop = kHeight / 2 - 32;

// Two frames of the same smooth texture, the second one moved.
class SeamDeform : public testing::Test {
  protected:
    SeamDeform() {
        construct_ImageProc(&proc_, env_.heap());
        construct_QPanorama4ImageQueue(&queue_, env_.heap());
        queue_.proc = &proc_;
        queue_.focal = 600.0;
    }
    ~SeamDeform() override {
        destruct_QPanorama4ImageQueue(&queue_);
        destruct_ImageProc(&proc_);
    }

    static void draw(Image* image, double dx, double dy) {
        ASSERT_EQ(kOk, Image_init(image, kWidth, kHeight, nullptr, kYuv420Semiplanar));
        for (int32_t y = 0; y < kHeight; ++y) {
            for (int32_t x = 0; x < kWidth; ++x) {
                const double u = x - dx, v = y - dy;
                // The sum stays within 28 and 228, so the cast never wraps. The waves repeat after
                // some 27 and 30 pixels, so shifts of up to 8 pixels stay below half a wave and
                // have one nearest match.
                rowOf(image, y)[x] = static_cast<uint8_t>(128 + 50 * std::sin(u * 0.23 + v * 0.05) +
                                                          50 * std::sin(v * 0.21 - u * 0.03));
                rowOf(image, y / 2, 1)[x] = 128;
            }
        }
    }
    // The mean difference of the two frames in a row, the ends left out.
    double differenceIn(int32_t row) {
        double sum = 0.0;
        for (int32_t x = 100; x < kWidth - 200; ++x) {
            sum += std::abs(rowOf(&slot().frame, row)[x] - rowOf(&next().frame, row)[x]);
        }
        // Columns 100 to 439 are summed, which makes 340 or kWidth - 300.
        return sum / (kWidth - 300);
    }
    QPanorama4ImageQueueSlot& slot() { return queue_.slots[0]; }
    QPanorama4ImageQueueSlot& next() { return queue_.slots[1]; }

    TestEnv env_;
    ImageProc proc_;
    QPanorama4ImageQueue queue_;
};

TEST_F(SeamDeform, MovesTheMiddleRowOntoTheNextFrame) {
    // With an identity rotation unmoved frames already fit, so the shift comes from draw alone.
    Mvec8Real_setIdentity(&next().rotation);
    for (const auto& [dx, dy] : {std::pair{0, 4}, {0, -8}, {4, 4}, {-4, 0}}) {
        SCOPED_TRACE(testing::Message() << dx << ", " << dy);
        // Both frames are drawn afresh for each shift, so that no earlier deformation carries
        // over.
        draw(&slot().frame, 0, 0);
        draw(&next().frame, dx, dy);
        const double middle = differenceIn(kHeight / 2), edge = differenceIn(kTop);
        ASSERT_EQ(kOk, deformSeam(&queue_, &slot(), &next()));
        EXPECT_LT(differenceIn(kHeight / 2), middle * 0.3);
        EXPECT_NEAR(edge, differenceIn(kTop), 0.1);
    }
}

TEST_F(SeamDeform, LeavesFramesThatFitAndSmallFramesAlone) {
    Mvec8Real_setIdentity(&next().rotation);
    draw(&slot().frame, 0, 0);
    draw(&next().frame, 0, 0);
    ASSERT_EQ(kOk, deformSeam(&queue_, &slot(), &next()));
    EXPECT_EQ(0.0, differenceIn(kHeight / 2));
    EXPECT_EQ(0.0, differenceIn(kHeight / 2 + 9));

    for (Image* frame : {&slot().frame, &next().frame}) {
        // The middle of 62 rows is row 31, so a band reaching 32 rows up would start outside the
        // frame. The call still has to succeed.
        ASSERT_EQ(kOk, Image_init(frame, 200, 62, nullptr, kYuv420Semiplanar));
    }
    EXPECT_EQ(kOk, deformSeam(&queue_, &slot(), &next()));
}

}  // namespace
}  // namespace KAV_ENGINE
