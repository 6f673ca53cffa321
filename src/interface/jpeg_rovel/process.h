// The pieces of a run that the workers take one by one, and the thumbnail that goes before them.
#pragma once

#include "interface/jpeg_rovel/context.h"

namespace KAV_ENGINE {

struct JpegRovelEncodeTask {
    JpegEnc* encoder;  // `clone`, or the instance's
    const Image* image;
    const StripPlan* plan;
    int32_t firstRow, endRow;  // of MCUs; the last strip may leave tasks without any
    int32_t openParts;         // of the strip, counted in its first task
    OStreamBlocks stream;
    JpegEnc clone;
};

struct JpegRovelDecodeTask {
    JpegDec* decoder;  // the instance's for the first task, then `clone`
    Image* image;
    int32_t placementX, placementY;
    int32_t firstRow, endRow;  // of MCUs
    uint32_t position;         // of the first segment's data in the stream
    JpegInput input;
    JpegDec clone;
};

Status JpegRovel_encodeKernelTask(JpegRovelEncodeTask* tasks, int32_t index, PelWorkerContext* worker)
    KAV_SYMBOL(JpegRovel_encodeKernelTask);
Status JpegRovel_decodeKernelTask(JpegRovelDecodeTask* tasks, int32_t index, PelWorkerContext* worker)
    KAV_SYMBOL(JpegRovel_decodeKernelTask);
Status JpegRovel_encodeKernelLoop(PelWorkerContext* context, void* tasks, int32_t* next, int32_t end,
                                  uint32_t mask, int32_t* pinned) KAV_SYMBOL(JpegRovel_encodeKernelLoop);
Status JpegRovel_decodeKernelLoop(PelWorkerContext* context, void* tasks, int32_t* next, int32_t end,
                                  uint32_t mask, int32_t* pinned) KAV_SYMBOL(JpegRovel_decodeKernelLoop);

constexpr Status kCallAgain = 1;

// Makes the thumbnail picture and readies the encoder for it.
Status JpegRovel_prepareThumbnail(JpegRovelContext* context) KAV_SYMBOL(JpegRovel_prepareThumbnail);
// Encodes the thumbnail, and writes it, with the EXIF segment around it, once it fits into the segment.
// kCallAgain: it did not fit, and the next call tries a lower quality.
Status JpegRovel_encodeThumbnailStep(JpegRovelContext* context, int32_t* progress)
    KAV_SYMBOL(JpegRovel_encodeThumbnailStep);

}  // namespace KAV_ENGINE
