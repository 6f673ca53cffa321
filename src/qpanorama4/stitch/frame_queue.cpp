/*
 * Keeps accepted frames in a ring of four slots, so that each can be fitted to its successor
 * before it is drawn. Adding a frame first ends the running draw, then levels the columns, copies
 * the input into the slot at the tail and, once the ring is full, starts to draw the oldest.
 * Workers read that slot and the column offsets after the call has returned, so code that changes
 * or frees them must call finishDraw first. Calls without a frame empty the ring, one frame each.
 */
#include "qpanorama4/stitch/frame_queue.h"

#include <algorithm>
#include <array>

#include "concurrent/pel_kernel.h"
#include "core/numbers.h"
#include "core/step_timer.h"
#include "image_proc/planes.h"
#include "qpanorama4/canvas/planes.h"
#include "qpanorama4/canvas/warp.h"
#include "qpanorama4/stitch/canvas_geometry.h"
#include "qpanorama4/stitch/frame_draw.h"
#include "qpanorama4/stitch/seam_deform.h"

namespace KAV_ENGINE {

namespace {

int32_t following(int32_t slot) {
    return (slot + 1) % kQueueSlots;
}

std::array<Image*, 4> imagesOf(QPanorama4ImageQueueSlot* slot) {
    return {&slot->frame, &slot->blendMap, &slot->colorMap, &slot->deformMap};
}

// On an output turned by 90 or 270 degrees, shifts the columns ahead of the frame so that the sweep comes
// back to the middle row: the further ahead, the more.
void levelColumns(QPanorama4ImageQueue* queue, const Mvec8Real* rotation) {
    if (!queue->canvas || !isTurned(queue->rotation)) return;
    const CanvasPoint previous = {static_cast<double>(queue->prevCenterX),
                                  static_cast<double>(queue->prevCenterY)};
    const CanvasPoint center = levelCenter(queue, previous, true, rotation);
    const double toMiddle = queue->canvas->height / 2 - center.y;
    const int32_t count = queue->columnCount;
    const auto level = [&](int32_t column, int32_t distance) {
        float& offset = queue->columnOffsets[column];
        // The sum offset + toMiddle is what a column still lacks, and one call takes off less than
        // a fifth of it. With 100 columns, distance 50, offset 0 and toMiddle 40 the share is 0.1,
        // and the offset becomes -4.
        offset -= static_cast<float>(0.2 * distance / count * (offset + toMiddle));
    };
    if (queue->sense == kSceneDown) {
        // With 32 pixels to a column, center.x = 100 gives begin 5. That column has distance 0 and
        // keeps its offset; the change grows from there to the right.
        const int32_t begin = std::clamp(toInt32(1.0 + (center.x + 31.0) / kNodeStep), 0, count);
        for (int32_t i = begin; i < count; ++i) level(i, i - begin);
    } else if (queue->sense == kSceneUp) {
        // The mirrored case: center.x = 100 gives end 2, so column 1 keeps its offset and column 0
        // has distance 1.
        const int32_t end = std::clamp(toInt32(center.x / kNodeStep - 1.0), 0, count);
        for (int32_t i = 0; i < end; ++i) level(i, end - 1 - i);
    }
}

// Into the queue's format, without luma 0.
Status copyFrame(QPanorama4ImageQueue* queue, Image* dst, const Image* frame) {
    Status status = Image_init(dst, frame->width, frame->height, nullptr, queue->format);
    if (status != kOk) return status;
    // Luma 0 means "no content" to the seam search, so black pixels of the frame have to be raised
    // to 1.
    status = QP4_max1(queue->pel, dst, frame);
    Image chroma = planeView(dst, 1);
    const Image first = planeView(frame, 1);
    if (frame->format == kYuv420Planar) {
        const Image second = planeView(frame, 2);
        // The planar frame holds U before V; the queue's format decides which of them comes first
        // in each merged pair.
        const bool isUFirst = queue->format == kYuv420Semiplanar;
        status |= QPanorama4ImageFunc_mergeUV(queue->pel, &chroma, isUFirst ? &first : &second,
                                              isUFirst ? &second : &first);
    } else {
        status |= QPanorama4ImageFunc_cpy_uint88(queue->pel, &chroma, &first);
    }
    repeatLastChroma(dst);
    return status;
}

// A map that is not given leaves an empty image.
Status copyMap(Image* dst, const Image* map) {
    // Slots are reused, so a missing map must replace the one that an earlier frame left here.
    const bool isGiven = map && map->width != 0 && map->height != 0;
    return isGiven ? Image_copy(dst, map) : Image_init(dst, 0, 0, nullptr, kNoFormat);
}

// Leaves out of the frame's blend map what the next frame covers completely. Along the next frame's edges it
// stays: there the next frame draws no block that reaches beyond them.
Status handOverBlend(QPanorama4ImageQueue* queue, QPanorama4ImageQueueSlot* slot,
                     const QPanorama4ImageQueueSlot* next) {
    constexpr int32_t kRim = 2;
    Image* blendMap = &slot->blendMap;
    const int32_t innerWidth = next->blendMap.width - 2 * kRim;
    const int32_t innerHeight = next->blendMap.height - 2 * kRim;
    // A next frame of 4 pixels or less on a side has nothing inside its rim, and the blend map
    // stays whole.
    if (innerWidth < 1 || innerHeight < 1) return kOk;
    Image inner = {};
    Image_initSubImage(&inner, &next->blendMap, kRim, kRim, innerWidth, innerHeight);
    ScopedImage covering(queue->heap);
    Status status = covering.init(kUint8, blendMap->width, blendMap->height);
    if (status != kOk) return status;
    // Applied from right to left: out of this blend map, into the next one, then 2 pixels back on
    // both axes, because pixel (2, 2) of the next map is (0, 0) of `inner`.
    const Mvec8Real toNext = translation(-kRim, -kRim) * next->homography * inverse(slot->homography);
    status = QPanorama4ImageFunc_render(queue->pel, queue->heap, covering, &inner, &toNext);
    if (status != kOk) return status;
    return forItems(queue->pel, blendMap->height, [&](int32_t y) {
        uint8_t* __restrict blend = rowOf(blendMap, y);
        const uint8_t* __restrict cover = rowOf(covering, y);
        // Only full cover removes a pixel. A blend value of 200 becomes 0 under 255 but stays 200
        // under 254, since the canvas still shows through there.
        for (int32_t x = 0; x < blendMap->width; ++x) blend[x] = cover[x] == 255 ? 0 : blend[x];
        return kOk;
    });
}

// While the sweep goes on, the frame is fitted to the next one and its draw only started.
Status drawOldest(QPanorama4ImageQueue* queue, bool isFlush, StepTimer* timer) {
    QPanorama4ImageQueueSlot* oldest = &queue->slots[queue->head];
    // The head moves before the draw starts, so from here on it names the next frame. The oldest
    // slot counts as free although workers will still read it; the finishDraw at the start of the
    // next add protects it.
    queue->head = following(queue->head);
    timer->printSteps(3);
    Status status = kOk;
    // A flush may be drawing the last frame, which has no successor. Otherwise the ring was full,
    // and the head is sure to hold one.
    if (!isFlush) {
        const QPanorama4ImageQueueSlot* next = &queue->slots[queue->head];
        if (queue->useDeform == 1) status = deformSeam(queue, oldest, next);
        status |= handOverBlend(queue, oldest, next);
    }
    timer->print();
    // Both steps above write into the slot, so they must be over before workers read it. If one
    // fails, the frame is drawn all the same and the failure goes into the returned status.
    status |= startDraw(queue, oldest);
    timer->print();
    if (isFlush) status |= finishDraw(queue);
    timer->print();
    return status;
}

}  // namespace

// Overwrites all fields without freeing anything, so it must not run on a queue that still owns
// memory. `pel`, `executor` and `proc` come out null, and QPanorama4ImageQueue_init already uses
// `proc`.
Status construct_QPanorama4ImageQueue(QPanorama4ImageQueue* queue, Heap2* heap) {
    *queue = {};
    queue->heap = heap;
    queue->prevCenterX = queue->prevCenterY = -1;
    construct_QPanorama4DistortionCorrection(&queue->lens, heap);
    for (QPanorama4ImageQueueSlot& slot : queue->slots) {
        for (Image* image : imagesOf(&slot)) construct_Image(image, heap);
        Mvec8Real_setIdentity(&slot.rotation);
    }
    return kOk;
}

Status destruct_QPanorama4ImageQueue(QPanorama4ImageQueue* queue) {
    // Workers may still read the slots, the nodes and the offsets that are freed below.
    finishDraw(queue);
    destruct_QPanorama4DistortionCorrection(&queue->lens);
    for (QPanorama4ImageQueueSlot& slot : queue->slots) {
        for (Image* image : imagesOf(&slot)) destruct_Image(image);
    }
    Heap2_free(queue->heap, queue->draw.nodes);
    Heap2_free(queue->heap, queue->columnOffsets);
    queue->draw.nodes = nullptr;
    queue->columnOffsets = nullptr;
    return kOk;
}

// Sets the format that copyFrame converts to, and gives each slot a frame with luma 0 and neutral
// chroma. The head and the tail are not reset, and the first failure ends the loop with the later
// slots untouched.
Status QPanorama4ImageQueue_init(QPanorama4ImageQueue* queue, int32_t width, int32_t height, int32_t format) {
    queue->format = format;
    for (QPanorama4ImageQueueSlot& slot : queue->slots) {
        Status status = Image_init(&slot.frame, width, height, nullptr, format);
        if (status == kOk) status = ImageProc_clear(queue->proc, &slot.frame, 0, 128, 128);
        if (status != kOk) return status;
    }
    return kOk;
}

Status QPanorama4ImageQueue_setOutput(QPanorama4ImageQueue* queue, Image* canvas) {
    finishDraw(queue);
    queue->canvas = canvas;
    if (!canvas) return kOk;
    const int32_t count = canvas->width / kNodeStep + 1;
    // With an equal count the offsets keep their values, so detaching a canvas and attaching one
    // of like width does not lose the levelling. A width of 1000 gives 31 + 1 = 32 columns.
    if (queue->columnOffsets && queue->columnCount == count) return kOk;
    Heap2_free(queue->heap, queue->columnOffsets);
    queue->columnOffsets = HeapBlock<float>(queue->heap, count).release();
    queue->columnCount = queue->columnOffsets ? count : 0;
    if (!queue->columnOffsets) {
        // Without offsets the canvas is dropped too, so the two are never out of step.
        queue->canvas = nullptr;
        return kOutOfMemory;
    }
    std::fill_n(queue->columnOffsets, count, 0.0f);
    return kOk;
}

Status QPanorama4ImageQueue_add(QPanorama4ImageQueue* queue, const Image* frame, const Image* blendMap,
                                const Image* colorMap, const Image* deformMap, const Mvec8Real* rotation,
                                const Mvec8Real* homography) {
    StepTimer timer(kQueueFile, "kav_zlv3_QPanorama4ImageQueue_add");
    // The last draw still reads the columns' offsets, and the slot that the new frame is to take.
    Status status = finishDraw(queue);
    timer.print();
    if (!frame) return queue->head == queue->tail ? status : status | drawOldest(queue, true, &timer);

    if (queue->columnOffsets) {
        levelColumns(queue, rotation);
        timer.print();
    }
    QPanorama4ImageQueueSlot* slot = &queue->slots[queue->tail];
    status = copyFrame(queue, &slot->frame, frame);
    timer.printSteps(2);
    if (status == kOk) status = Image_copy(&slot->blendMap, blendMap);
    timer.print();
    if (status == kOk) status = copyMap(&slot->deformMap, deformMap);
    timer.print();
    if (status == kOk) status = copyMap(&slot->colorMap, colorMap);
    // The tail has not moved yet, so after a failed copy the queue holds the same frames as before
    // and the next add writes over this slot.
    if (status != kOk) return status;
    slot->rotation = *rotation;
    slot->homography = *homography;
    queue->tail = following(queue->tail);
    timer.printSteps(2);

    // Starting from head 0, the fourth frame brings the tail back to 0. drawOldest then moves the
    // head to 1, which leaves three waiting, so between calls equal indices can only mean an empty
    // queue.
    if (queue->tail == queue->head) return drawOldest(queue, false, &timer);  // all slots are taken
    timer.printSteps(3);
    return kOk;
}

}  // namespace KAV_ENGINE
