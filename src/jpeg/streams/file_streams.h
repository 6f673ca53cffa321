// File streams over the file callbacks of the environment, and the default callbacks over standard I/O.
#pragma once

#include "jpeg/streams/streams.h"
#include "kavori/jpeg_rovel.h"

namespace KAV_ENGINE {

enum class StreamBuffering : int32_t {
    normal = 0,
    compound = 1,  // the start of the file is kept in a block of the caller's and read only once
};

struct IStreamFile : IStream {
    void* handle;
    int32_t isOpen;
    Env* env;
    char* name;
    StreamBuffering mode;
    uint8_t* buffer;
    int32_t bufferSize;
    int32_t bufferStart;  // file position of the buffer's first byte
    int32_t bufferLength;
    int32_t position;
    int32_t handlePosition;
    uint8_t* block;  // compound mode: filled from the file's start on demand
    int32_t blockFilled;
    int32_t blockLimit;
    int32_t blockCapacity;
};

Status construct_IStreamFile(IStreamFile* stream, Env* env) KAV_SYMBOL(construct_IStreamFile);
Status destruct_IStreamFile(IStreamFile* stream) KAV_SYMBOL(destruct_IStreamFile);
// Opening the name that is open already only rewinds.
Status IStreamFile_open(IStream* self, const char* name) KAV_SYMBOL(IStreamFile_open);
Status IStreamFile_openExt(IStream* self, const char* name, int32_t flags) KAV_SYMBOL(IStreamFile_openExt);
Status IStreamFile_close(IStream* self) KAV_SYMBOL(IStreamFile_close);
int32_t IStreamFile_read(IStream* self, void* buffer, int32_t count) KAV_SYMBOL(IStreamFile_read);
int32_t IStreamFile_tell(IStream* self) KAV_SYMBOL(IStreamFile_tell);
Status IStreamFile_seek(IStream* self, int32_t position) KAV_SYMBOL(IStreamFile_seek);
// Only while closed; changeModeForce also while open, and back to normal mode then restarts at the file's
// start.
Status IStreamFile_setMode(IStreamFile* stream, int32_t mode) KAV_SYMBOL(IStreamFile_setMode);
Status IStreamFile_changeModeForce(IStreamFile* stream, int32_t mode) KAV_SYMBOL(IStreamFile_changeModeForce);
// On an open stream this restarts at the file's start.
Status IStreamFile_setBufferSize(IStreamFile* stream, int32_t size) KAV_SYMBOL(IStreamFile_setBufferSize);
Status IStreamFile_getBufferSize(IStreamFile* stream, int32_t* size) KAV_SYMBOL(IStreamFile_getBufferSize);
// The block of compound mode.
Status IStreamFile_setBuffer(IStreamFile* stream, void* memory, int32_t capacity)
    KAV_SYMBOL(IStreamFile_setBuffer);

struct OStreamFile : OStream {
    void* handle;
    int32_t isOpen;
    Env* env;
    char* name;
    uint8_t* buffer;
    int32_t bufferSize;
    int32_t bufferPosition;  // file position of the buffer's first byte
    int32_t buffered;
    int32_t position;
    int32_t handlePosition;
    int32_t memoryMode;  // everything stays in the buffer, no file is written
};

Status construct_OStreamFile(OStreamFile* stream, Env* env) KAV_SYMBOL(construct_OStreamFile);
Status destruct_OStreamFile(OStreamFile* stream) KAV_SYMBOL(destruct_OStreamFile);
Status OStreamFile_open(OStream* self, const char* name) KAV_SYMBOL(OStreamFile_open);
// kBadStream when bytes were lost, now or earlier.
Status OStreamFile_close(OStream* self) KAV_SYMBOL(OStreamFile_close);
int32_t OStreamFile_write(OStream* self, const void* buffer, int32_t count) KAV_SYMBOL(OStreamFile_write);
int32_t OStreamFile_tell(OStream* self) KAV_SYMBOL(OStreamFile_tell);
Status OStreamFile_seek(OStream* self, int32_t position) KAV_SYMBOL(OStreamFile_seek);
Status OStreamFile_sync(OStream* self, void* argument) KAV_SYMBOL(OStreamFile_sync);
Status OStreamFile_flushBuffer(OStreamFile* stream) KAV_SYMBOL(OStreamFile_flushBuffer);
// Closes the file and hands over the buffer: a block of the environment's heap, the caller's to free.
Status OStreamFile_closeAndProcessBuffer(OStreamFile* stream, void** data, int32_t* length)
    KAV_SYMBOL(OStreamFile_closeAndProcessBuffer);
// For the next open.
Status OStreamFile_setBufferSize(OStreamFile* stream, int32_t size, int32_t memoryMode)
    KAV_SYMBOL(OStreamFile_setBufferSize);

void* IF_JpegRovel_stdCreateHandle(void* context, void* environment) KAV_SYMBOL(IF_JpegRovel_stdCreateHandle);
void IF_JpegRovel_stdDestroyHandle(void* context, void* handle) KAV_SYMBOL(IF_JpegRovel_stdDestroyHandle);
int32_t IF_JpegRovel_stdOpen(void* context, const char* path, const char* mode, void* handle,
                             int32_t reserved) KAV_SYMBOL(IF_JpegRovel_stdOpen);
int32_t IF_JpegRovel_stdClose(void* context, void* handle) KAV_SYMBOL(IF_JpegRovel_stdClose);
int32_t IF_JpegRovel_stdRead(void* context, void* buffer, int32_t count, void* handle)
    KAV_SYMBOL(IF_JpegRovel_stdRead);
int32_t IF_JpegRovel_stdWrite(void* context, const void* buffer, int32_t count, void* handle)
    KAV_SYMBOL(IF_JpegRovel_stdWrite);
int32_t IF_JpegRovel_stdSeek(void* context, void* handle, int32_t offset) KAV_SYMBOL(IF_JpegRovel_stdSeek);
int32_t IF_JpegRovel_stdTell(void* context, void* handle) KAV_SYMBOL(IF_JpegRovel_stdTell);

extern const kavori_JpegRovel_Callback IF_JpegRovel_STD_CALLBACK KAV_SYMBOL(IF_JpegRovel_STD_CALLBACK);

}  // namespace KAV_ENGINE
