// Drawing frames straight into the canvas, without the stitcher: for the sweeps kAxisXFlow and kAxisYFlow.
//
// Frames are 4:2:0 semi-planar, and stay as they are. The first one lies where the sweep starts. After
// QPanorama4_setOutputImage with a null canvas they are drawn into one that the stitcher owns.
#pragma once

#include "core/status.h"
#include "qpanorama4/stitch/sweep.h"

namespace KAV_ENGINE {

struct Image;
struct QPanorama4;

// The canvas that holds the whole sweep.
CanvasSize cylinderCanvas(const QPanorama4* panorama);

// Rolls the frame onto a cylinder, measures how far it has moved there since the last one, and draws it.
Status QPanorama4_addImageDOF2(QPanorama4* panorama, Image* frame) KAV_SYMBOL(QPanorama4_addImageDOF2);
// Takes the motion from the rotation estimator, rolls the frame up while it draws it, and paints the preview.
Status QPanorama4_addImageDOF2_(QPanorama4* panorama, Image* frame) KAV_SYMBOL(QPanorama4_addImageDOF2_);
// Gives back what the two keep in panorama->flowPath, if anything.
void releaseFlowPath(QPanorama4* panorama);

}  // namespace KAV_ENGINE
