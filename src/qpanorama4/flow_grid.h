// Drawing frames straight into the canvas, through a grid of displacements.
#pragma once

#include "core/status.h"

namespace KAV_ENGINE {

struct Image;
struct QPanorama4;

// In place of the stitcher, for the sweeps kAxisXFlow and kAxisYFlow.
Status QPanorama4_addImageDOF2(QPanorama4* panorama, Image* frame) KAV_SYMBOL(QPanorama4_addImageDOF2);
Status QPanorama4_addImageDOF2_(QPanorama4* panorama, Image* frame) KAV_SYMBOL(QPanorama4_addImageDOF2_);
// Gives back what the two keep in panorama->flowPath, if anything.
void releaseFlowPath(QPanorama4* panorama);

}  // namespace KAV_ENGINE
