/*
 * Checks how the focal length, the frame size and the turn of the output fix the canvas, and how
 * camera rotations become canvas positions. The queue serves only as a holder of settings here:
 * queueOf fills it in and lays out the canvas, without images or workers. The tests then read
 * sizes and start offsets from it, follow a centre through two turns, and send a centre back
 * through its ray to the camera.
 */
#include "qpanorama4/stitch/canvas_geometry.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "qpanorama4/stitch/frame_queue.h"

namespace KAV_ENGINE {
namespace {

// 100 x 60 pixels of 90 degrees across and 61.9 down.
QPanorama4ImageQueue queueOf(int32_t rotation, int32_t axis, int32_t sense) {
    QPanorama4ImageQueue queue = {};
    queue.focal = 50.0;
    queue.rotation = rotation;
    queue.axis = axis;
    queue.sense = sense;
    layOutCanvas(&queue, 100, 60, 180.0, 0.9);
    return queue;
}

TEST(CanvasGeometry, LaysOutTheCanvasAsTheOutputIsTurned) {
    const struct {
        int32_t rotation;
        std::vector<int32_t> size;
    } cases[] = {
        {0, {112, 192, 160, 80, 313, 348}},
        {180, {112, 192, 160, 80, 313, 348}},
        {90, {80, 160, 192, 112, 360, 400}},
        {270, {80, 160, 192, 112, 360, 400}},
    };
    for (const auto& c : cases) {
        const QPanorama4ImageQueue queue = queueOf(c.rotation, 1, 1);
        // The binding compiles only while canvasSize has exactly four members, so a new member has
        // to be dealt with here.
        const auto& [alongY, alongX, columns, rows] = queue.canvasSize;
        EXPECT_EQ(c.size,
                  (std::vector{alongY.width, alongY.height, alongX.width, alongX.height, columns, rows}))
            << c.rotation;
        EXPECT_EQ((std::vector<int32_t>{30, -30, -50, 50}),
                  std::vector<int32_t>(queue.halfOffset, queue.halfOffset + 4));
    }
}

// The first frame stands at one end of the canvas, with its leading half inside.
TEST(CanvasGeometry, StartsTheCanvasAtTheFirstFrame) {
    // At rotation 0 the canvas along X is 160 wide and half a frame is 50, so one sense starts at
    // 50 and the opposite one at 160 - 50 = 110. Turning the output by 180 swaps the two ends. A
    // sense of 0 gives the offset 0.
    const struct {
        int32_t rotation, axis, sense, offset;
    } cases[] = {
        {0, 1, 4, 50},    {0, 1, 3, 160 - 50}, {0, 2, 2, -30},       {0, 2, 1, 30 - 192},
        {180, 1, 4, 110}, {180, 2, 1, -30},    {90, 1, 1, 30},       {90, 1, 2, 192 - 30},
        {270, 1, 1, 162}, {270, 2, 3, -50},    {90, 2, 3, 50 - 160}, {0, 1, 0, 0},
    };
    for (const auto& c : cases) {
        const QPanorama4ImageQueue queue = queueOf(c.rotation, c.axis, c.sense);
        EXPECT_EQ(c.offset, panoramaOffset(&queue)) << c.rotation << ", " << c.axis << ", " << c.sense;
    }
}

TEST(CanvasGeometry, FollowsTheFrameAroundTheCircle) {
    for (const int32_t axis : {kAxisX, kAxisY}) {
        QPanorama4ImageQueue queue = queueOf(0, axis, axis == kAxisX ? kSceneLeft : kSceneUp);
        const double turn = axis == kAxisX ? queue.canvasSize.turnColumns : queue.canvasSize.turnRows;
        const double start = axis == kAxisX ? 50.0 : 30.0;
        double x = -1.0, y = -1.0;
        for (int32_t degrees = 0; degrees <= 720; degrees += 30) {
            const double angle = degrees * kPi / 180.0;
            const Mvec8Real rotation = axis == kAxisX ? aboutY(-angle) : aboutX(angle);
            // The centre just found goes in as the previous one, which lets the position run on
            // past a full turn: along X, 720 degrees end near 50 + 2 * 313 = 676 and do not wrap
            // round to 50.
            ASSERT_EQ(kOk, QPanorama4ImageQueue_getCenter(&queue, &x, &y, x, y, axis == kAxisX, &rotation));
            EXPECT_NEAR(start + turn * degrees / 360.0, axis == kAxisX ? x : y, 1.5) << degrees;
            EXPECT_NEAR(axis == kAxisX ? 40.0 : 56.0, axis == kAxisX ? y : x, 1e-6);
        }
    }
}

// A canvas position seen by the camera leads back to itself.
TEST(CanvasGeometry, RaysAndCentersAgree) {
    QPanorama4ImageQueue queue = queueOf(0, 1, 4);
    queue.pitchOffset = 0.1;
    const Mvec8Real rotation = aboutX(0.2) * aboutY(-0.7);
    double centerX, centerY;
    QPanorama4ImageQueue_getCenter(&queue, &centerX, &centerY, -1.0, -1.0, 1, &rotation);
    const Ray ray = rayAlongX(&queue, centerX, centerY, panoramaOffset(&queue), 58.3);
    Ray seen;
    const Mvec8Real camera = cameraOfCanvas(&queue, &rotation);
    Mvec8Real_trans3DReal(&camera, &seen.x, &seen.y, &seen.z, ray.x, ray.y, ray.z);
    // The ray through a frame's centre has to come out as the camera's own axis, a unit vector
    // along z, despite the pitch offset and the turn about two axes.
    EXPECT_NEAR(0.0, seen.x, 1e-9);
    EXPECT_NEAR(0.0, seen.y, 1e-9);
    EXPECT_NEAR(1.0, seen.z, 1e-9);
}

}  // namespace
}  // namespace KAV_ENGINE
