// The software gyro's pyramids: a frame's luma, shrunk to level 0 and halved from level to level. The
// coarsest level is made ready for the shift search.
#pragma once

#include "core/engine.h"
#include "core/status.h"

namespace KAV_ENGINE {

struct Image;
struct SoftGyro;

// `pyramid` is one of the gyro's two.
Image* coarsestOf(const SoftGyro* gyro, Image* pyramid);

// From a frame, or an image of another size, which is shrunk to the same level 0.
Status buildPyramid(SoftGyro* gyro, Image* pyramid, const Image* image);

// Makes the other levels anew from level 0 as it stands.
Status rebuildPyramid(SoftGyro* gyro, Image* pyramid);

}  // namespace KAV_ENGINE
