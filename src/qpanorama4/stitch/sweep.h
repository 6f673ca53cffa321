// Which way a sweep runs, and how large its canvas is.
#pragma once

#include <cstdint>

#include "core/engine.h"

namespace KAV_ENGINE {

// How the view moves over the frame. The stitcher's axis is that of the canvas: on an output turned by 90 or
// 270 degrees the two are exchanged.
enum SweepAxis : int32_t {
    kAxisOpen = 0,
    kAxisX = 1,
    kAxisY = 2,
    kAxisOpenFlow = 3,  // the same three for frames that are drawn through a flow grid
    kAxisXFlow = 4,
    kAxisYFlow = 5,
};

// Where the scene moves in the frames; the camera turns the other way.
enum SweepSense : int32_t {
    kSenseOpen = 0,
    kSceneDown = 1,
    kSceneUp = 2,
    kSceneRight = 3,
    kSceneLeft = 4,
};

constexpr bool isStitcherAxis(int32_t axis) {
    return axis == kAxisX || axis == kAxisY;
}
constexpr bool isFlowAxis(int32_t axis) {
    return axis == kAxisXFlow || axis == kAxisYFlow;
}

constexpr bool movesAlongX(int32_t sense) {
    return sense == kSceneRight || sense == kSceneLeft;
}
constexpr bool movesAlongY(int32_t sense) {
    return sense == kSceneDown || sense == kSceneUp;
}
constexpr bool isKnownSense(int32_t sense) {
    return movesAlongX(sense) || movesAlongY(sense);
}
// Whether what is new comes in at the frame's top or left edge.
constexpr bool entersAtOrigin(int32_t sense) {
    return sense == kSceneDown || sense == kSceneRight;
}

// Whether an output rotation makes the frames' columns the rows of the canvas.
constexpr bool isTurned(int32_t outputRotation) {
    return outputRotation == 90 || outputRotation == 270;
}

struct CanvasSize {
    int32_t width, height;
};

// For a sweep along either axis of the canvas.
struct CanvasSizes {
    CanvasSize alongY, alongX;
    int32_t turnColumns, turnRows;  // that make 360 degrees
};

}  // namespace KAV_ENGINE
