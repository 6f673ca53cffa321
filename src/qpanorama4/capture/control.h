// What happens to one frame of a capture.
#pragma once

#include "core/status.h"

namespace KAV_ENGINE {

struct Image;
struct QPanorama4;

// Frames are kYuv420Planar or have the work format. Those that lie less than `drawThreshold` degrees from the
// frames drawn before are not drawn. Sets *stop to 1 when the camera turns across the sweep; it is not
// written otherwise.
Status QPanorama4_addImage(QPanorama4* panorama, int32_t* stop, Image* frame, double drawThreshold)
    KAV_SYMBOL(QPanorama4_addImage);

}  // namespace KAV_ENGINE
