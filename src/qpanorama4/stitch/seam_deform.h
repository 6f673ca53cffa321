// Bending a frame's middle band towards the frame that is drawn over it next, so that they meet at the seam.
#pragma once

#include "core/status.h"

namespace KAV_ENGINE {

struct QPanorama4ImageQueue;
struct QPanorama4ImageQueueSlot;

// Changes the middle 64 rows of the frame. Frames below 64 x 64 pixels stay as they are.
Status deformSeam(QPanorama4ImageQueue* queue, QPanorama4ImageQueueSlot* slot,
                  const QPanorama4ImageQueueSlot* next);

}  // namespace KAV_ENGINE
