/*
 * Draws a slot's frame onto the canvas in two stages that share an array of nodes. mapNodeRow
 * works out where each grid node lies in the frame and how much the frame counts there;
 * renderBlockRow then draws the blocks between the nodes, and must not start before these are
 * done. startDraw queues both stages and returns. finishDraw has to be called before the next
 * startDraw, as both would use the queue's single context. drawFull does its work before it
 * returns, with nodes of its own.
 */
#include "qpanorama4/stitch/frame_draw.h"

#include <algorithm>

#include "concurrent/pel_kernel.h"
#include "core/numbers.h"
#include "math/raw_double.h"
#include "qpanorama4/canvas/quads.h"
#include "qpanorama4/stitch/canvas_geometry.h"
#include "qpanorama4/stitch/frame_queue.h"

namespace KAV_ENGINE {

// Where a node of the canvas grid lies in the frame.
struct QPanorama4DrawNode {
    int32_t x, y;   // Q12; -1 where the camera does not look
    int32_t blend;  // the blend map there, -1 outside the frame
};

namespace {

// Nodes stand at the first pixel of every block, and at the last pixel of the canvas.
int32_t nodeCount(int32_t size) {
    // A size of 100 gives five nodes, at 0, 32, 64, 96 and 99. A size of 97 puts the last two both
    // at 96, and renderBlockRow leaves out the block of width 0 between them.
    return (size + kNodeStep - 1) / kNodeStep + 1;
}
int32_t nodePosition(int32_t index, int32_t size) {
    return std::min(index * kNodeStep, size - 1);
}

// The nodes along one axis that a frame of this radius around `center` may reach.
void findNodes(int32_t* begin, int32_t* end, int32_t center, int32_t radius, int32_t count) {
    // In 64 bits, as a centre far off the canvas could overflow. A centre of 500 and a radius of
    // 100 give the nodes from 11 up to but not including 19. Well beside the canvas both ends are
    // clamped to the same value, and nothing is drawn.
    const int64_t first = (int64_t{center} - radius) / kNodeStep;
    const int64_t last = (int64_t{center} + radius) / kNodeStep;
    *begin = static_cast<int32_t>(std::clamp<int64_t>(first - 1, 0, count));
    *end = static_cast<int32_t>(std::clamp<int64_t>(last + 1, 0, count));
}

// From positions in the frame to those in one of its maps, which show the same view.
class MapScale {
  public:
    MapScale(const Image* map, const Image* frame)
        : x_(scaleOf(map->width, frame->width)),
          y_(scaleOf(map->height, frame->height)),
          frameX_(frame->width * 0.5),
          frameY_(frame->height * 0.5),
          mapX_(map->width * 0.5),
          mapY_(map->height * 0.5) {}

    Quad operator()(const Quad& inFrame) const {
        Quad inMap;
        for (int32_t k = 0; k < 4; ++k) {
            // Measured from the middles of both images. From a frame 640 wide to a map 320 wide,
            // 100 becomes (100 - 320) * 0.5 + 160 = 50.
            inMap.x[k] = toInt32((mapX_ + (inFrame.x[k] / 4096.0 - frameX_) * x_) * 4096.0);
            inMap.y[k] = toInt32((mapY_ + (inFrame.y[k] / 4096.0 - frameY_) * y_) * 4096.0);
        }
        return inMap;
    }

    static float scaleOf(int32_t mapSize, int32_t frameSize) {
        return static_cast<float>(mapSize) / static_cast<float>(frameSize);
    }

  private:
    float x_, y_;
    double frameX_, frameY_, mapX_, mapY_;
};

int32_t blendAt(const Image* blendMap, const Image* frame, double x, double y) {
    const double mapX = x * MapScale::scaleOf(blendMap->width, frame->width);
    const double mapY = y * MapScale::scaleOf(blendMap->height, frame->height);
    const int32_t row = std::clamp(toInt32(mapY), 0, blendMap->height - 1);
    return rowOf(blendMap, row)[std::clamp(toInt32(mapX), 0, blendMap->width - 1)];
}

Status mapNodeRow(QPanorama4DrawContext* draw, int32_t item, PelWorkerContext*) {
    constexpr double kLeastDepth = 0.4;  // 66 degrees off the optical axis
    QPanorama4ImageQueue* queue = draw->queue;
    const Image* frame = &draw->slot->frame;
    const double width = frame->width, height = frame->height;
    const double halfDiagonal = RawDouble_hypot(width * 0.5, height * 0.5);
    const int32_t row = draw->y0 + item;
    const double canvasY = nodePosition(row, queue->canvas->height);

    for (int32_t i = draw->x0; i < draw->x1; ++i) {
        QPanorama4DrawNode& node = draw->nodes[int64_t{row} * draw->columns + i];
        // Set before the depth test, because the array is reused and would otherwise still hold a
        // node of an earlier frame.
        node = {-1, -1, -1};
        const double canvasX = nodePosition(i, queue->canvas->width);
        // The canvas content is shifted up by columnOffset, so the shift is added back to find the
        // direction. QPanorama4ImageQueue_getCenter subtracts the same amount.
        const Ray ray = draw->alongX ? rayAlongX(queue, canvasX, canvasY + columnOffset(queue, i),
                                                 draw->offset, halfDiagonal)
                                     : rayAlongY(queue, canvasX, canvasY, draw->offset);
        Ray seen;
        Mvec8Real_trans3DReal(&draw->camera, &seen.x, &seen.y, &seen.z, ray.x, ray.y, ray.z);
        if (!(seen.z > kLeastDepth)) continue;
        // With a focal length of 800 and a width of 640, a slope of 0.1 lands at column 400.
        double x = queue->focal * seen.x / seen.z + width * 0.5;
        double y = queue->focal * seen.y / seen.z + height * 0.5;
        if (queue->lens.tableSize != 0) {
            QPanorama4DistortionCorrection_dcbackward(&queue->lens, &x, &y, x, y, width, height,
                                                      1.0 / halfDiagonal);
        }
        node.x = toInt32(x * 4096.0);
        node.y = toInt32(y * 4096.0);
        // A node outside keeps its position but has a blend of -1, which makes isDrawn drop the
        // blocks that touch it.
        if (x >= 0.0 && y >= 0.0 && x < width - 2.0 && y < height - 2.0) {
            node.blend = blendAt(&draw->slot->blendMap, frame, x, y);
        }
    }
    return kOk;
}

// Whether the frame covers the block and changes anything there.
bool isDrawn(const QPanorama4DrawNode* const (&corners)[4]) {
    // All four corners have to lie in the frame, so the drawn part ends at whole blocks. Only the
    // corners are looked at: a block with weight 0 at all of them is skipped whatever the map
    // holds in between.
    const auto isInside = [](const QPanorama4DrawNode* node) { return node->x > 0 && node->blend >= 0; };
    const auto isVisible = [](const QPanorama4DrawNode* node) { return node->blend > 0; };
    return std::all_of(corners, corners + 4, isInside) && std::any_of(corners, corners + 4, isVisible);
}

Status renderBlockRow(QPanorama4DrawContext* draw, int32_t item, PelWorkerContext*) {
    Image* canvas = draw->queue->canvas;
    const QPanorama4ImageQueueSlot* slot = draw->slot;
    const MapScale toBlendMap(&slot->blendMap, &slot->frame), toColorMap(&slot->colorMap, &slot->frame);
    const int32_t row = draw->y0 + item;
    const int32_t top = nodePosition(row, canvas->height);
    const int32_t height = nodePosition(row + 1, canvas->height) - top;
    // A row of blocks needs this row of nodes and the next, so there is one item less than in the
    // first stage.
    const QPanorama4DrawNode* nodes = draw->nodes + int64_t{row} * draw->columns;

    for (int32_t i = draw->x0; i + 1 < draw->x1; ++i) {
        const QPanorama4DrawNode* const corners[4] = {&nodes[i], &nodes[i + 1], &nodes[i + draw->columns],
                                                      &nodes[i + draw->columns + 1]};
        const int32_t left = nodePosition(i, canvas->width);
        const int32_t width = nodePosition(i + 1, canvas->width) - left;
        if (width < 1 || height < 1 || !isDrawn(corners)) continue;
        Quad inFrame;
        for (int32_t k = 0; k < 4; ++k) {
            inFrame.x[k] = corners[k]->x;
            inFrame.y[k] = corners[k]->y;
        }
        const Quad inBlendMap = toBlendMap(inFrame), inColorMap = toColorMap(inFrame);
        QPanorama4ImageFunc_blockRender(canvas, left, top, width, height, &slot->frame, inFrame.x, inFrame.y,
                                        &slot->blendMap, inBlendMap.x, inBlendMap.y, draw->colorMap,
                                        inColorMap.x, inColorMap.y);
    }
    return kOk;
}

Status fitNodes(QPanorama4DrawContext* draw, const Image* canvas, Heap2* heap) {
    const int32_t columns = nodeCount(canvas->width), rows = nodeCount(canvas->height);
    // After a failed allocation there are no nodes, so the next call tries again even for the same
    // size.
    if (draw->nodes && draw->columns == columns && draw->rows == rows) return kOk;
    Heap2_free(heap, draw->nodes);
    draw->nodes = HeapBlock<QPanorama4DrawNode>(heap, int64_t{columns} * rows).release();
    draw->columns = columns;
    draw->rows = rows;
    return draw->nodes ? kOk : kOutOfMemory;
}

bool canDraw(const QPanorama4ImageQueue* queue) {
    return queue->canvas && isStitcherAxis(queue->axis);
}

struct Center {
    int32_t x, y;
};

// Sets the draw up for the nodes around the frame's centre on the canvas, and returns that.
Center aim(QPanorama4DrawContext* draw, QPanorama4ImageQueue* queue, const QPanorama4ImageQueueSlot* slot) {
    draw->queue = queue;
    draw->slot = slot;
    draw->alongX = queue->axis == kAxisX;
    draw->offset = panoramaOffset(queue);
    draw->camera = cameraOfCanvas(queue, &slot->rotation);

    double x, y;
    // The previous centre selects among the turns around the circle, so startDraw may replace it
    // only after this call.
    QPanorama4ImageQueue_getCenter(queue, &x, &y, queue->prevCenterX, queue->prevCenterY, draw->alongX,
                                   &slot->rotation);
    const Center center = {toInt32(x), toInt32(y)};
    // Half the diagonal reaches the frame's corners however it is rolled.
    const int32_t radius = toInt32(RawDouble_hypot(slot->frame.width, slot->frame.height) * 0.5);
    // The ranges are clamped to the size of the grid, so fitNodes has to come first.
    findNodes(&draw->x0, &draw->x1, center.x, radius, draw->columns);
    findNodes(&draw->y0, &draw->y1, center.y, radius, draw->rows);
    return center;
}

bool reachesBlocks(const QPanorama4DrawContext* draw) {
    return draw->x1 - draw->x0 >= 2 && draw->y1 - draw->y0 >= 2;
}

// Queues both stages, the second to follow the first.
Status enqueueStages(QPanorama4DrawContext* draw, Pel* pel) {
    const int32_t rows = draw->y1 - draw->y0;
    PelEvent mapped = 0;
    Status status = Pel_enqueueKernel(pel, &perItem<mapNodeRow>, draw, rows, 0, nullptr, &mapped);
    if (status != kOk) return status;
    status = Pel_enqueueKernel(pel, &perItem<renderBlockRow>, draw, rows - 1, 1, &mapped, &draw->drawn);
    draw->isOutstanding = status == kOk;
    // The first stage may still be writing to the nodes, which a later call can free, so it has to
    // end before the error is returned.
    if (status != kOk) pelWait(pel, 1, &mapped);
    Pel_releaseEvent(pel, mapped);
    return status;
}

}  // namespace

// The workers read the slot after this returns, so it has to stay unchanged until finishDraw.
Status startDraw(QPanorama4ImageQueue* queue, const QPanorama4ImageQueueSlot* slot) {
    if (!canDraw(queue)) return kOk;
    QPanorama4DrawContext* draw = &queue->draw;
    const Status status = fitNodes(draw, queue->canvas, queue->heap);
    if (status != kOk) return status;
    const Center center = aim(draw, queue, slot);
    // Stored even if the frame reaches no block, so that the next one is still placed in the right
    // turn.
    queue->prevCenterX = center.x;
    queue->prevCenterY = center.y;
    draw->colorMap = slot->colorMap.width > 0 ? &slot->colorMap : nullptr;
    return reachesBlocks(draw) ? enqueueStages(draw, queue->pel) : kOk;
}

Status finishDraw(QPanorama4ImageQueue* queue) {
    QPanorama4DrawContext* draw = &queue->draw;
    if (!draw->isOutstanding) return kOk;
    const Status status = pelWait(queue->pel, 1, &draw->drawn);
    // Released and cleared even when the wait reports an error, so that no later call waits for
    // the same event again.
    Pel_releaseEvent(queue->pel, draw->drawn);
    draw->isOutstanding = 0;
    return status;
}

Status drawFull(const QPanorama4DrawContext* context) {
    QPanorama4ImageQueue* queue = context->queue;
    Status status = finishDraw(queue);  // frames reach the canvas in their order
    if (status != kOk || !canDraw(queue)) return status;
    // A context of its own leaves the queue's nodes alone, and the previous centre is read but not
    // replaced.
    QPanorama4DrawContext draw = {};
    status = fitNodes(&draw, queue->canvas, queue->heap);
    if (status != kOk) return status;
    aim(&draw, queue, context->slot);
    if (reachesBlocks(&draw)) {
        const int32_t rows = draw.y1 - draw.y0;
        // The order of the two loops takes the place of the event between the queued stages, and a
        // failure in the first skips the second. The nodes are freed either way.
        status = forItems(queue->pel, rows, [&](int32_t row) { return mapNodeRow(&draw, row, nullptr); });
        if (status == kOk) {
            status = forItems(queue->pel, rows - 1,
                              [&](int32_t row) { return renderBlockRow(&draw, row, nullptr); });
        }
    }
    Heap2_free(queue->heap, draw.nodes);
    return status;
}

}  // namespace KAV_ENGINE
