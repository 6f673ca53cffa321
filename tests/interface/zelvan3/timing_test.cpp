// Logs of different versions are compared line by line: a frame prints the same lines on the same road.

#include "interface/zelvan3/panorama.h"
#include "support/timing_log.h"

namespace KAV_ENGINE {
namespace {

const std::string kControl = "kav_zlv3_QPanorama4_addImage", kStitcher = "kav_zlv3_QPanorama4Image_",
                  kQueue = "kav_zlv3_QPanorama4ImageQueue_add";

TimingLog attach(Panorama& panorama, const Pose& pose) {
    panorama.provideCanvas();
    return TimingLog([&] {
        int32_t stop;
        EXPECT_EQ(kOk, panorama.attach(pose, &stop));
    });
}

TEST(TimingLines, FollowWhatBecomesOfAFrame) {
    const std::string decided = "1361 1394 1476 1484 1501 1562 1606 1774 ";
    Panorama panorama({.direction = KAVORI_SWEEP_ANY});
    ASSERT_EQ(kOk, kavori_Zelvan3_start(panorama));
    const struct {
        const char* frame;
        double yaw;
        const char *control, *render;
        int32_t queue;
    } frames[] = {
        {"of an open sweep", 0.0, "1794 1868 1960 1979 2005", "", 0},
        {"first, without a canvas", 4.0, "1794 1868 1889 1925 1935 1957 1960 1979 2005", "5925 5998 6026",
         10},
        {"too near", 4.2, "1979 2005", "", 0},
        {"stitched", 9.0, "1794 1868 1889 1925 1935 1957 1960 1979 2005",
         "5758 5838 5842 5854 5864 5925 5998 6026", 11},
        {"gone back", 6.5, "1794 1868 1889 1960 1979 2005", "", 0},
    };
    for (const auto& f : frames) {
        SCOPED_TRACE(f.frame);
        const TimingLog log = attach(panorama, {.yaw = f.yaw});
        EXPECT_EQ(log.linesOf(kControl), decided + f.control);
        EXPECT_EQ(log.linesOf(kStitcher + "render"), f.render);
        EXPECT_EQ(log.countOf(kStitcher + "addImage"), f.queue > 0 ? 3 : 0);
        EXPECT_EQ(log.countOf(kQueue), f.queue);
    }
    attach(panorama, {.yaw = 11.0});
    panorama.context().qpanorama.imageStage.queue.useDeform = 1;
    const TimingLog draw = attach(panorama, {.yaw = 14.0});  // the fourth frame in the queue
    EXPECT_EQ(draw.countOf(kQueue), 14);
    EXPECT_GT(draw.countOf("dpdeform"), 0);
    EXPECT_GT(draw.countOf("dpdeform_shrink2"), 0);
    const TimingLog flush([&] { QPanorama4_end(&panorama.context().qpanorama); });
    EXPECT_EQ(flush.countOf(kQueue), 3 * 7);
}

TEST(TimingLines, FollowTheSettings) {
    using Stage = QPanorama4Image;
    const struct {
        int32_t direction;
        void (*set)(Stage*);
        std::string operation, lines;
    } cases[] = {
        {KAVORI_SWEEP_RIGHT, [](Stage*) {}, kStitcher + "getAlignedImage", "1910 2087 2133 2159"},
        {KAVORI_SWEEP_RIGHT, [](Stage*) {}, "get_seam_horizontal", "2600 2606 2756 2802 2835"},
        {KAVORI_SWEEP_RIGHT, [](Stage* s) { s->seamsearchRatio = 0.0; }, "get_seam_horizontal", "2835"},
        {KAVORI_SWEEP_RIGHT, [](Stage*) {}, "make_blendmap_vertical", ""},
        {KAVORI_SWEEP_UP, [](Stage*) {}, "make_blendmap_vertical", "2971 2973 2977 2979 3006"},
        {KAVORI_SWEEP_RIGHT, [](Stage* s) { s->calcseamPixnum = 0; }, kStitcher + "render",
         "5758 5925 5998 6026"},
        {KAVORI_SWEEP_RIGHT, [](Stage* s) { s->useLuminanceCorrection = 0; }, kStitcher + "getBlendmap",
         "5408 5414 5429 5438 5547 5564 5641"},
        {KAVORI_SWEEP_RIGHT, [](Stage* s) { s->useLuminanceCorrection = 1; }, kStitcher + "getBlendmap",
         "5399 5402 5408 5414 5429 5438 5547 5564 5641"},
        {KAVORI_SWEEP_RIGHT, [](Stage* s) { s->useDeformMap = 1; }, kStitcher + "createDeformmap",
         "5139 5196 5256 5280 5310 5321 5347"},
        {KAVORI_SWEEP_RIGHT,
         [](Stage* s) {
             constexpr float kLens[] = {0.01f, 0.0f, 0.0f, 0.0f};
             QPanorama4DistortionCorrection_setParam4(&s->queue.lens, kLens);
         },
         kControl,
         "1361 1394 1435 1461 1484 1501 1562 1606 1774 1794 1868 1889 1925 1935 1957 1960 1979 2005"},
    };
    for (const auto& c : cases) {
        Panorama panorama({.direction = c.direction});
        ASSERT_EQ(kOk, kavori_Zelvan3_start(panorama));
        c.set(&panorama.context().qpanorama.imageStage);
        attach(panorama, {});
        const Pose next = c.direction == KAVORI_SWEEP_UP ? Pose{.pitch = 4.0} : Pose{.yaw = 4.0};
        EXPECT_EQ(attach(panorama, next).linesOf(c.operation), c.lines) << c.operation;
    }
}

}  // namespace
}  // namespace KAV_ENGINE
