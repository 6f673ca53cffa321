// The encode of a run: the strips and their parts, which the workers take one by one, and the thumbnail that
// goes before them.
#pragma once

#include "interface/jpeg_rovel/context.h"

namespace KAV_ENGINE {

struct JpegRovelEncodeStrip;

// A part of a strip: MCU rows that one worker writes, with an encoder of their own.
struct JpegRovelEncodeTask {
    JpegEnc* encoder;  // `clone`, or the instance's
    const Image* image;
    JpegRovelEncodeStrip* strip;
    int32_t firstRow, endRow;  // of MCUs; the last strip may leave parts without any
    OStreamBlocks stream;
    JpegEnc clone;
};

struct JpegRovelEncodeStrip {
    JpegRovelEncodeTask* parts;
    int32_t partCount;
    int32_t openParts;      // that are still being written
    int32_t restartMarker;  // that stands behind the strip, or -1
    Status status;          // of its streams, once it is finished
};

Status JpegRovel_encodeKernelTask(JpegRovelEncodeTask* tasks, int32_t index, PelWorkerContext* worker)
    KAV_SYMBOL(JpegRovel_encodeKernelTask);
Status JpegRovel_encodeKernelLoop(PelWorkerContext* context, void* tasks, int32_t* next, int32_t end,
                                  uint32_t mask, int32_t* pinned) KAV_SYMBOL(JpegRovel_encodeKernelLoop);

// Writes the whole output: the thumbnail where one is requested, and the picture.
Status encode(JpegRovelContext* context);

// Readies the encoder for the main picture, with the parameters that are set now.
Status beginPicture(JpegRovelContext* context);

// MCU rows [firstRow, endRow) of the image, from left to right.
Status writeMcuRows(JpegEnc* encoder, const Image* image, int32_t firstRow, int32_t endRow);

constexpr Status kCallAgain = 1;

// Makes the thumbnail picture and readies the encoder for it.
Status JpegRovel_prepareThumbnail(JpegRovelContext* context) KAV_SYMBOL(JpegRovel_prepareThumbnail);
// Encodes the thumbnail, and writes it, with the EXIF segment around it, once it fits into the segment.
// kCallAgain: it did not fit, and the next call tries a lower quality.
Status JpegRovel_encodeThumbnailStep(JpegRovelContext* context, int32_t* progress)
    KAV_SYMBOL(JpegRovel_encodeThumbnailStep);

}  // namespace KAV_ENGINE
