// The decode of a run, and the pieces of it that the workers take one by one.
#pragma once

#include "interface/jpeg_rovel/context.h"

namespace KAV_ENGINE {

struct JpegRovelDecodeTask {
    JpegDec* decoder;  // the instance's for the first task, then `clone`
    Image* image;
    int32_t placementX, placementY;
    int32_t firstRow, endRow;  // of MCUs
    uint32_t position;         // of the first segment's data in the stream
    JpegInput input;
    JpegDec clone;
};

Status JpegRovel_decodeKernelTask(JpegRovelDecodeTask* tasks, int32_t index, PelWorkerContext* worker)
    KAV_SYMBOL(JpegRovel_decodeKernelTask);
Status JpegRovel_decodeKernelLoop(PelWorkerContext* context, void* tasks, int32_t* next, int32_t end,
                                  uint32_t mask, int32_t* pinned) KAV_SYMBOL(JpegRovel_decodeKernelLoop);

// Decodes the picture whose header was read into the output image.
Status decode(JpegRovelContext* context);

}  // namespace KAV_ENGINE
