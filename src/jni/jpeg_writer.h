// Writes a picture as a JPEG file with EXIF data and a thumbnail, to a path or to a descriptor that the
// application has opened.
#pragma once

#include <cstdint>

#include "kavori/image_data.h"

extern "C" {
#pragma GCC visibility push(default)

// The callbacks' user context is an array of these.
struct JpegRovelAppSegment {
    const void* data;  // as the file receives it, with marker and length
    int32_t size;
    int32_t fd;  // of the first record: what the name "_dummy4fd" opens
};

// A null `path` writes to `fd`, from where it stands and without seeking; it stays open. `orientation` is the
// EXIF value or null, `segments` may be null. Returns the first failure of the codec.
int32_t jpegRovel_encodeImage(const kavori_ImageData* image, const char* format, const char* path,
                              int32_t pathLength, int32_t fd, int32_t* outSize, const uint16_t* orientation,
                              JpegRovelAppSegment* segments, int32_t segmentCount);

// The entries of kavori_JpegRovel_Callback, over the C library's files. A cell holds one stream, or null.
void* jpegRovel_Create(void* context, void* environment);
int32_t jpegRovel_Destroy(void* context, void* cell);
int32_t jpegRovel_Fopen(void* context, const char* name, const char* mode, void* cell, int32_t reserved);
int32_t jpegRovel_Fclose(void* context, void* cell);
int32_t jpegRovel_Fread(void* context, void* buffer, int32_t count, void* cell);
int32_t jpegRovel_Fwrite(void* context, const void* buffer, int32_t count, void* cell);
int32_t jpegRovel_Fseek(void* context, void* cell, int32_t offset);
int32_t jpegRovel_Ftell(void* context, void* cell);
int32_t jpegRovel_getAppSegmentData(void* context, void* buffer, int32_t* size, int32_t index);

#pragma GCC visibility pop
}
