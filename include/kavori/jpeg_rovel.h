/* The JPEG codec: decodes and encodes pictures inside a work buffer that the caller provides. */
#ifndef KAVORI_JPEG_ROVEL_H
#define KAVORI_JPEG_ROVEL_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* How the codec reaches files and asks for data. The user context is the first argument of every call. */
typedef struct kavori_JpegRovel_Callback {
    void* userContext;
    void* (*createHandle)(void* userContext, void* environment);
    void (*destroyHandle)(void* userContext, void* handle);
    int32_t (*open)(void* userContext, const char* path, const char* mode, void* handle, int32_t reserved);
    int32_t (*close)(void* userContext, void* handle);
    int32_t (*read)(void* userContext, void* buffer, int32_t count, void* handle);
    int32_t (*write)(void* userContext, const void* buffer, int32_t count, void* handle);
    int32_t (*seek)(void* userContext, void* handle, int32_t offset);
    int32_t (*tell)(void* userContext, void* handle);
    void* reserved[3];
    int32_t (*getMakerNote)(void* userContext, int32_t offset, void* buffer, int32_t* size);
    int32_t (*getAppSegmentData)(void* userContext, void* buffer, int32_t* size, int32_t index);
} kavori_JpegRovel_Callback;

#ifdef __cplusplus
}
#endif

#endif
