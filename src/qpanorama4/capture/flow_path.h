// Drawing frames straight into the canvas, without the stitcher: for the sweeps kAxisXFlow and kAxisYFlow.
#pragma once

#include "core/status.h"

namespace KAV_ENGINE {

struct Image;
struct QPanorama4;

// Measures how far a 4:2:0 semi-planar frame has moved since the last one, and draws it there as seen on a
// cylinder. The first frame lies where the sweep starts.
Status QPanorama4_addImageDOF2(QPanorama4* panorama, Image* frame) KAV_SYMBOL(QPanorama4_addImageDOF2);
// The same, with the motion from the rotation estimator.
Status QPanorama4_addImageDOF2_(QPanorama4* panorama, Image* frame) KAV_SYMBOL(QPanorama4_addImageDOF2_);
// Gives back what the two keep in panorama->flowPath, if anything.
void releaseFlowPath(QPanorama4* panorama);

}  // namespace KAV_ENGINE
