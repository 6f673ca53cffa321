// Drawing a frame straight into the canvas, line by line, through a flow grid.
#pragma once

#include "core/status.h"
#include "motion/motion_matrix.h"

namespace KAV_ENGINE {

struct Image;
struct Pel;
struct QP4Flow;

constexpr uint8_t kFrameOnly = 128;  // the weight that leaves nothing of the canvas

struct FlowFrame {
    const Image* frame;    // 4:2:0 semi-planar; luma 0 around the picture, and nowhere in it
    const Image* weights;  // kUint8, of the frame's size
    Mvec8Real toFrame;     // from the canvas to where the flow takes over
    const QP4Flow* flow;
};

// The rectangle of the canvas that the frame's corners span, and a little more. Its edges are even.
void findWindow(int32_t* window, const Image* canvas, const FlowFrame& source);

// `window` is a rectangle of the canvas, with an even left edge.
Status drawThroughFlow(Pel* pel, Image* canvas, const int32_t* window, const FlowFrame& source);

}  // namespace KAV_ENGINE
