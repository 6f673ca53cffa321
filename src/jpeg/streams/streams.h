// Byte streams: the input and output records through which the codec moves every byte, numbers in either byte
// order, and streams over memory.
#pragma once

#include <cstdint>
#include <cstring>

#include "core/engine.h"
#include "core/status.h"

namespace KAV_ENGINE {

struct Env;

// Call operations with `self` as the first argument: stream->read(stream->self, buffer, count).
struct IStream {
    IStream* self;
    Status (*open)(IStream* self, const char* name);
    Status (*openExt)(IStream* self, const char* name, int32_t flags);
    Status (*close)(IStream* self);
    int32_t (*read)(IStream* self, void* buffer, int32_t count);  // bytes delivered; 0 at the end or on error
    int32_t (*tell)(IStream* self);
    Status (*seek)(IStream* self, int32_t position);  // absolute
};

struct OStream {
    OStream* self;
    Status (*open)(OStream* self, const char* name);
    Status (*close)(OStream* self);
    int32_t (*write)(OStream* self, const void* buffer, int32_t count);  // bytes accepted
    int32_t (*tell)(OStream* self);
    Status (*seek)(OStream* self, int32_t position);  // absolute
    Status (*sync)(OStream* self, void* argument);
    Status failure;  // set by the first write that lost bytes, and kept until the stream is opened again
};

// One stream call for each value. Bytes that the stream does not deliver read as 0; the result is always 0.
Status IStream_read16BE(IStream* stream, void* value) KAV_SYMBOL(IStream_read16BE);
Status IStream_read32BE(IStream* stream, void* value) KAV_SYMBOL(IStream_read32BE);
Status IStream_read64BE(IStream* stream, void* value) KAV_SYMBOL(IStream_read64BE);
Status IStream_read16LE(IStream* stream, void* value) KAV_SYMBOL(IStream_read16LE);
Status IStream_read32LE(IStream* stream, void* value) KAV_SYMBOL(IStream_read32LE);
Status IStream_read64LE(IStream* stream, void* value) KAV_SYMBOL(IStream_read64LE);

// kBadStream unless the stream accepted the whole value.
Status OStream_write16BE(OStream* stream, const void* value) KAV_SYMBOL(OStream_write16BE);
Status OStream_write32BE(OStream* stream, const void* value) KAV_SYMBOL(OStream_write32BE);
Status OStream_write64BE(OStream* stream, const void* value) KAV_SYMBOL(OStream_write64BE);
Status OStream_write16LE(OStream* stream, const void* value) KAV_SYMBOL(OStream_write16LE);
Status OStream_write32LE(OStream* stream, const void* value) KAV_SYMBOL(OStream_write32LE);
Status OStream_write64LE(OStream* stream, const void* value) KAV_SYMBOL(OStream_write64LE);

// A heap copy of the name; null for a null name or without room.
char* copyStreamName(Env* env, const char* name);
inline bool hasStreamName(const char* held, const char* name) {
    return held && name && std::strcmp(held, name) == 0;
}

// Reads the caller's bytes [start, end). A seek past the end stops there.
struct IStreamMemory : IStream {
    const uint8_t* start;
    const uint8_t* end;
    const uint8_t* current;
    Env* env;
};

Status construct_IStreamMemory(IStreamMemory* stream, Env* env) KAV_SYMBOL(construct_IStreamMemory);
Status destruct_IStreamMemory(IStreamMemory* stream) KAV_SYMBOL(destruct_IStreamMemory);
Status IStreamMemory_setMemory(IStreamMemory* stream, const void* begin, const void* end)
    KAV_SYMBOL(IStreamMemory_setMemory);
Status IStreamMemory_open(IStream* self, const char* name) KAV_SYMBOL(IStreamMemory_open);
Status IStreamMemory_openExt(IStream* self, const char* name, int32_t flags)
    KAV_SYMBOL(IStreamMemory_openExt);
Status IStreamMemory_close(IStream* self) KAV_SYMBOL(IStreamMemory_close);
int32_t IStreamMemory_read(IStream* self, void* buffer, int32_t count) KAV_SYMBOL(IStreamMemory_read);
int32_t IStreamMemory_tell(IStream* self) KAV_SYMBOL(IStreamMemory_tell);
Status IStreamMemory_seek(IStream* self, int32_t position) KAV_SYMBOL(IStreamMemory_seek);

// Writes into the caller's bytes [start, end) and accepts nothing beyond them. Opening it under the name that
// it has already rewinds it and keeps what it holds.
struct OStreamMemory : OStream {
    char* name;
    uint8_t* start;
    uint8_t* end;
    uint8_t* current;
    uint8_t* highWater;  // the furthest position written or sought to
    int32_t synced;
    Env* env;
};

Status construct_OStreamMemory(OStreamMemory* stream, Env* env) KAV_SYMBOL(construct_OStreamMemory);
Status destruct_OStreamMemory(OStreamMemory* stream) KAV_SYMBOL(destruct_OStreamMemory);
Status OStreamMemory_setMemory(OStreamMemory* stream, void* begin, void* end)
    KAV_SYMBOL(OStreamMemory_setMemory);
Status OStreamMemory_open(OStream* self, const char* name) KAV_SYMBOL(OStreamMemory_open);
Status OStreamMemory_close(OStream* self) KAV_SYMBOL(OStreamMemory_close);
int32_t OStreamMemory_write(OStream* self, const void* buffer, int32_t count) KAV_SYMBOL(OStreamMemory_write);
int32_t OStreamMemory_tell(OStream* self) KAV_SYMBOL(OStreamMemory_tell);
Status OStreamMemory_seek(OStream* self, int32_t position) KAV_SYMBOL(OStreamMemory_seek);
// Copies the written bytes once into a file of the stream's name, through the file callbacks.
Status OStreamMemory_sync(OStream* self, void* argument) KAV_SYMBOL(OStreamMemory_sync);

// A block of a growing stream; its bytes stand right behind it.
struct StreamBlock {
    StreamBlock* next;
    int32_t length;
    int32_t capacity;
    uint8_t* bytes() { return reinterpret_cast<uint8_t*>(this + 1); }
};

// Writes into heap blocks and grows as far as the heap goes. Closing it releases them.
struct OStreamBlocks : OStream {
    StreamBlock* first;
    StreamBlock* last;
    StreamBlock* current;  // where the next byte goes, with its offset there
    int32_t offset;
    int32_t currentStart;  // stream position of the current block's first byte
    int32_t size;
    Env* env;
};

void construct_OStreamBlocks(OStreamBlocks* stream, Env* env);
// Moves all of `source` behind the end of `stream` without copying; `source` is empty afterwards.
void OStreamBlocks_append(OStreamBlocks* stream, OStreamBlocks* source);
// Releases the first block, of a stream that is only read from now on.
void OStreamBlocks_dropFirst(OStreamBlocks* stream);
// Writes everything that the stream holds to `destination`; kBadStream when it does not take all of it.
Status OStreamBlocks_writeTo(const OStreamBlocks* stream, OStream* destination);

}  // namespace KAV_ENGINE
