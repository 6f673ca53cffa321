// Drawing a queued frame into the canvas: a grid of nodes is mapped to the frame, then the blocks between the
// nodes are rendered.
#pragma once

#include "core/status.h"

namespace KAV_ENGINE {

struct QPanorama4DrawContext;
struct QPanorama4ImageQueue;
struct QPanorama4ImageQueueSlot;

// Returns while workers still draw. One frame is drawn at a time: end the last one first. Without a canvas or
// a sweep axis nothing is drawn.
Status startDraw(QPanorama4ImageQueue* queue, const QPanorama4ImageQueueSlot* slot);

// Waits until the frame stands in the canvas.
Status finishDraw(QPanorama4ImageQueue* queue);

// Draws the context's slot into the canvas of its queue at once, without the colour map. Nothing else of the
// context is read, and the queue keeps its previous centre.
Status drawFull(const QPanorama4DrawContext* context);

}  // namespace KAV_ENGINE
