/* What the examples share: the check of status codes, and opening and closing the JPEG codec. */
#ifndef EXAMPLES_CODEC_H
#define EXAMPLES_CODEC_H

#include <stdio.h>
#include <stdlib.h>

#include "kavori/jpeg_rovel.h"

/* Every call of the library returns 0 or a negative status code. */
#define CHECK(call)                                                              \
    do {                                                                         \
        const int32_t status = (call);                                           \
        if (status != 0) {                                                       \
            fprintf(stderr, "%s: status 0x%08X\n", #call, (unsigned int)status); \
            exit(1);                                                             \
        }                                                                        \
    } while (0)

/* The codec works inside one buffer, made for pictures up to width x height. `callbacks` can be NULL. */
static inline void* openCodec(kavori_JpegRovel* codec, const char* format, int32_t width, int32_t height,
                              int32_t function, const kavori_JpegRovel_Callback* callbacks) {
    const int32_t size = kavori_JpegRovel_getBufferSize(format, width, height, 0, 0, function);
    void* buffer = malloc(size);
    CHECK(kavori_JpegRovel_initialize(codec, buffer, size, callbacks));
    CHECK(kavori_JpegRovel_setImageFormat(codec, format));
    CHECK(kavori_JpegRovel_setFunction(codec, function));
    return buffer;
}

static inline void closeCodec(kavori_JpegRovel* codec, void* buffer) {
    CHECK(kavori_JpegRovel_stop(codec));
    CHECK(kavori_JpegRovel_finalize(codec));
    free(buffer);
}

#endif
