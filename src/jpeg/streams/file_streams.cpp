#include "jpeg/streams/file_streams.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "core/env.h"

namespace KAV_ENGINE {

namespace {

constexpr int32_t kBufferBytes = 16384;
constexpr int32_t kLargeChunk = 1048576;  // compound reads beyond the first 64 KB
constexpr int32_t kLargeChunkFrom = 65536;

template <class Stream>
bool hasFile(const Stream* stream) {
    return stream->env && stream->handle;
}

template <class Stream>
bool isReady(const Stream* stream) {
    return hasFile(stream) && stream->isOpen;
}

template <class Stream>
const kavori_JpegRovel_Callback& files(const Stream* stream) {
    return stream->env->extra;
}

template <class Stream>
void seekHandle(Stream* stream, int32_t position) {
    if (stream->handlePosition == position) return;
    files(stream).seek(files(stream).userContext, stream->handle, position);
    stream->handlePosition = position;
}

template <class Stream>
void releaseBuffer(Stream* stream) {
    if (stream->env) releaseArray(&stream->buffer, &stream->env->heap);
}

template <class Stream>
void releaseName(Stream* stream) {
    if (stream->env) releaseArray(&stream->name, &stream->env->heap);
}

template <class Stream>
Status closeHandle(Stream* stream) {
    stream->isOpen = 0;
    return files(stream).close(files(stream).userContext, stream->handle) < 0 ? kBadStream : kOk;
}

// Opens the file and gives the stream a buffer; the file is closed again without one.
template <class Stream>
Status openHandle(Stream* stream, const char* name, const char* mode, int32_t flags) {
    if (stream->isOpen) closeHandle(stream);
    if (files(stream).open(files(stream).userContext, name, mode, stream->handle, flags) != 0)
        return kBadStream;
    stream->isOpen = 1;
    releaseBuffer(stream);
    if (allocateArray(&stream->buffer, &stream->env->heap, stream->bufferSize)) return kOk;
    closeHandle(stream);
    return kOutOfMemory;
}

template <class Stream>
Status destroyHandle(Stream* stream) {
    if (hasFile(stream)) files(stream).destroyHandle(files(stream).userContext, stream->handle);
    stream->handle = nullptr;
    return kOk;
}

// ----------------------------------------------------------------------------------------- IStreamFile

void rewindFile(IStreamFile* stream) {
    stream->bufferStart = stream->bufferLength = 0;
    stream->position = stream->handlePosition = 0;
}

int32_t readHandle(IStreamFile* stream, void* buffer, int32_t count) {
    const int32_t delivered = files(stream).read(files(stream).userContext, buffer, count, stream->handle);
    stream->handlePosition += std::clamp(delivered, 0, count);
    return std::clamp(delivered, 0, count);
}

int32_t readNormal(IStream* self, void* buffer, int32_t count) {
    auto* stream = static_cast<IStreamFile*>(self);
    if (!isReady(stream) || count <= 0) return 0;
    const int32_t offset = stream->position - stream->bufferStart;
    if (offset >= 0 && stream->bufferLength - offset >= count) {
        std::memcpy(buffer, stream->buffer + offset, count);
        stream->position += count;
        return count;
    }
    seekHandle(stream, stream->position);
    int32_t delivered;
    if (count > stream->bufferSize) {
        delivered = readHandle(stream, buffer, count);
    } else {
        stream->bufferLength = readHandle(stream, stream->buffer, stream->bufferSize);
        stream->bufferStart = stream->position;
        delivered = std::min(stream->bufferLength, count);
        std::memcpy(buffer, stream->buffer, delivered);
    }
    stream->position += delivered;
    return delivered;
}

// Fills the compound block as far as the request needs, and in chunks that grow with the file.
int32_t readBlock(IStreamFile* stream, void* buffer, int32_t count) {
    const int32_t missing = stream->position + count - stream->blockFilled;
    if (missing > 0) {
        const int32_t chunk = stream->position < kLargeChunkFrom ? kBufferBytes : kLargeChunk;
        const int32_t wanted = std::min(std::max(missing, chunk), stream->blockLimit - stream->blockFilled);
        if (wanted > 0) {
            seekHandle(stream, stream->blockFilled);
            const int32_t delivered = readHandle(stream, stream->block + stream->blockFilled, wanted);
            stream->blockFilled += delivered;
            if (delivered < wanted) stream->blockLimit = stream->blockFilled;
        }
    }
    const int32_t delivered = std::clamp(stream->blockFilled - stream->position, 0, count);
    std::memcpy(buffer, stream->block + stream->position, delivered);
    stream->position += delivered;
    return delivered;
}

int32_t readCompound(IStream* self, void* buffer, int32_t count) {
    auto* stream = static_cast<IStreamFile*>(self);
    if (!isReady(stream) || count <= 0) return 0;
    if (stream->position >= stream->blockLimit) return readNormal(self, buffer, count);
    const int32_t inBlock = std::min(count, stream->blockLimit - stream->position);
    const int32_t delivered = readBlock(stream, buffer, inBlock);
    if (delivered < inBlock || inBlock == count) return delivered;
    return delivered + readNormal(self, static_cast<uint8_t*>(buffer) + delivered, count - delivered);
}

constexpr bool isKnown(StreamBuffering mode) {
    return mode == StreamBuffering::normal || mode == StreamBuffering::compound;
}

void forgetBlock(IStreamFile* stream) {
    stream->block = nullptr;
    stream->blockFilled = stream->blockLimit = stream->blockCapacity = 0;
}

}  // namespace

Status construct_IStreamFile(IStreamFile* stream, Env* env) {
    *stream = {};
    static_cast<IStream&>(*stream) = {stream,     IStreamFile_open, IStreamFile_openExt, IStreamFile_close,
                                      readNormal, IStreamFile_tell, IStreamFile_seek};
    stream->env = env;
    stream->bufferSize = kBufferBytes;
    stream->handle = files(stream).createHandle(files(stream).userContext, env);
    return kOk;
}

Status destruct_IStreamFile(IStreamFile* stream) {
    IStreamFile_close(stream);
    return destroyHandle(stream);
}

Status IStreamFile_open(IStream* self, const char* name) {
    return IStreamFile_openExt(self, name, 0);
}

Status IStreamFile_openExt(IStream* self, const char* name, int32_t flags) {
    auto* stream = static_cast<IStreamFile*>(self);
    if (hasStreamName(stream->name, name)) return IStreamFile_seek(self, 0);
    if (stream->name) IStreamFile_close(self);
    if (!hasFile(stream) || !isKnown(stream->mode)) return kInvalidState;
    if (stream->mode == StreamBuffering::compound && !stream->block) return kInvalidState;

    stream->name = copyStreamName(stream->env, name);
    const Status status = stream->name ? openHandle(stream, name, "rb", flags) : kOutOfMemory;
    if (status != kOk) releaseName(stream);
    rewindFile(stream);
    stream->blockFilled = 0;
    stream->blockLimit = stream->blockCapacity;
    return status;
}

Status IStreamFile_close(IStream* self) {
    auto* stream = static_cast<IStreamFile*>(self);
    const Status status = isReady(stream) && isKnown(stream->mode) ? kOk : kInvalidState;
    if (isReady(stream)) closeHandle(stream);
    releaseBuffer(stream);
    releaseName(stream);
    rewindFile(stream);
    return status;
}

int32_t IStreamFile_read(IStream* self, void* buffer, int32_t count) {
    switch (static_cast<IStreamFile*>(self)->mode) {
        case StreamBuffering::normal:
            return readNormal(self, buffer, count);
        case StreamBuffering::compound:
            return readCompound(self, buffer, count);
    }
    return kInvalidState;
}

int32_t IStreamFile_tell(IStream* self) {
    return static_cast<IStreamFile*>(self)->position;
}

Status IStreamFile_seek(IStream* self, int32_t position) {
    auto* stream = static_cast<IStreamFile*>(self);
    if (!isReady(stream) || position < 0) return kBadStream;
    stream->position = position;
    return kOk;
}

Status IStreamFile_setMode(IStreamFile* stream, int32_t mode) {
    if (stream->isOpen) return kInvalidState;
    const auto wanted = static_cast<StreamBuffering>(mode);
    if (stream->mode == wanted) return kOk;
    releaseBuffer(stream);
    if (stream->mode == StreamBuffering::compound) forgetBlock(stream);
    stream->mode = wanted;
    stream->bufferSize = isKnown(wanted) ? kBufferBytes : 0;
    if (isKnown(wanted)) stream->read = wanted == StreamBuffering::normal ? readNormal : readCompound;
    return kOk;
}

Status IStreamFile_changeModeForce(IStreamFile* stream, int32_t mode) {
    const auto wanted = static_cast<StreamBuffering>(mode);
    if (stream->mode == wanted) return kOk;
    if (!stream->isOpen) return IStreamFile_setMode(stream, mode);
    if (!isKnown(wanted)) return kInvalidState;
    stream->mode = wanted;
    stream->bufferStart = stream->bufferLength = 0;
    if (wanted == StreamBuffering::compound) {
        stream->read = readCompound;
        stream->blockFilled = 0;
        return kOk;
    }
    stream->read = readNormal;
    forgetBlock(stream);
    seekHandle(stream, 0);
    stream->position = 0;
    return kOk;
}

Status IStreamFile_setBufferSize(IStreamFile* stream, int32_t size) {
    if (size < 1) return kInvalidArgument;
    if (stream->isOpen && stream->bufferSize != size) {
        auto* buffer = static_cast<uint8_t*>(Heap2_malloc(&stream->env->heap, size));
        if (!buffer) return kOutOfMemory;
        releaseBuffer(stream);
        stream->buffer = buffer;
        seekHandle(stream, 0);
        rewindFile(stream);
    }
    stream->bufferSize = size;
    return kOk;
}

Status IStreamFile_getBufferSize(IStreamFile* stream, int32_t* size) {
    *size = stream->bufferSize;
    return kOk;
}

Status IStreamFile_setBuffer(IStreamFile* stream, void* memory, int32_t capacity) {
    if (stream->mode != StreamBuffering::compound) return kInvalidState;
    if (capacity < 0) return kInvalidArgument;
    if (stream->block != memory || stream->blockCapacity != capacity) {
        stream->bufferStart = stream->bufferLength = 0;
        stream->blockFilled = 0;
        stream->blockLimit = capacity;
    }
    stream->block = static_cast<uint8_t*>(memory);
    stream->blockCapacity = capacity;
    return kOk;
}

// ----------------------------------------------------------------------------------------- OStreamFile

namespace {

void resetOutput(OStreamFile* stream) {
    stream->bufferPosition = stream->buffered = 0;
    stream->position = stream->handlePosition = 0;
}

// False, and the stream remembers it, when the file did not take everything.
bool writeHandle(OStreamFile* stream, const uint8_t* bytes, int32_t count) {
    const int32_t written = files(stream).write(files(stream).userContext, bytes, count, stream->handle);
    stream->handlePosition += count;
    if (written != count) stream->failure = kBadStream;
    return written == count;
}

// Copies what fits behind the write position; the buffer takes over that position when it is empty.
int32_t fillBuffer(OStreamFile* stream, const uint8_t* bytes, int32_t count) {
    if (stream->buffered == 0) stream->bufferPosition = stream->position;
    const int32_t offset = stream->position - stream->bufferPosition;
    const int32_t part = std::min(stream->bufferSize - offset, count);
    std::memcpy(stream->buffer + offset, bytes, part);
    stream->position += part;
    stream->buffered = std::max(stream->buffered, offset + part);
    return part;
}

int32_t writeMemory(OStreamFile* stream, const void* bytes, int32_t count) {
    if (count > stream->bufferSize - stream->position) {
        stream->failure = kBadStream;
        return 0;
    }
    std::memcpy(stream->buffer + stream->position, bytes, count);
    stream->position += count;
    stream->buffered = std::max(stream->buffered, stream->position);
    return count;
}

// Flushes and closes the file; the buffer stays.
void finishFile(OStreamFile* stream) {
    if (!stream->memoryMode) {
        OStreamFile_flushBuffer(stream);
        stream->failure |= closeHandle(stream);
    }
    stream->isOpen = 0;
}

void restoreDefaults(OStreamFile* stream) {
    resetOutput(stream);
    stream->bufferSize = kBufferBytes;
    stream->memoryMode = 0;
}

}  // namespace

Status construct_OStreamFile(OStreamFile* stream, Env* env) {
    *stream = {};
    static_cast<OStream&>(*stream) = {
        stream,           OStreamFile_open, OStreamFile_close, OStreamFile_write,
        OStreamFile_tell, OStreamFile_seek, OStreamFile_sync,  kOk};
    stream->env = env;
    stream->bufferSize = kBufferBytes;
    stream->handle = files(stream).createHandle(files(stream).userContext, env);
    return kOk;
}

Status destruct_OStreamFile(OStreamFile* stream) {
    const Status status = OStreamFile_close(stream);
    destroyHandle(stream);
    return status;
}

Status OStreamFile_open(OStream* self, const char* name) {
    auto* stream = static_cast<OStreamFile*>(self);
    if (hasStreamName(stream->name, name)) return OStreamFile_seek(self, 0);
    if (stream->name) OStreamFile_close(self);
    resetOutput(stream);
    stream->failure = kOk;
    if (!hasFile(stream)) return stream->memoryMode ? kInvalidState : kOk;

    stream->name = copyStreamName(stream->env, name);
    Status status = stream->name ? kOk : kOutOfMemory;
    if (status == kOk && !stream->memoryMode) status = openHandle(stream, name, "wb", 0);
    if (status == kOk && stream->memoryMode) {
        releaseBuffer(stream);
        stream->isOpen = allocateArray(&stream->buffer, &stream->env->heap, stream->bufferSize);
        if (!stream->isOpen) status = kOutOfMemory;
    }
    if (status != kOk) releaseName(stream);
    return status;
}

int32_t OStreamFile_write(OStream* self, const void* buffer, int32_t count) {
    auto* stream = static_cast<OStreamFile*>(self);
    if (!isReady(stream) || !stream->buffer) {
        if (count > 0) stream->failure = kBadStream;
        return 0;
    }
    if (count <= 0) return 0;
    if (stream->memoryMode) return writeMemory(stream, buffer, count);

    const int32_t offset = stream->position - stream->bufferPosition;
    if (stream->buffered > 0 && (offset < 0 || offset > stream->buffered)) OStreamFile_flushBuffer(stream);

    const auto* bytes = static_cast<const uint8_t*>(buffer);
    if (count >= stream->bufferSize) {
        OStreamFile_flushBuffer(stream);
        seekHandle(stream, stream->position);
        if (!writeHandle(stream, bytes, count)) return 0;
        stream->position += count;
        return count;
    }
    const int32_t first = fillBuffer(stream, bytes, count);
    if (stream->buffered == stream->bufferSize) OStreamFile_flushBuffer(stream);
    if (first < count) fillBuffer(stream, bytes + first, count - first);
    return stream->failure == kOk ? count : 0;
}

int32_t OStreamFile_tell(OStream* self) {
    return static_cast<OStreamFile*>(self)->position;
}

Status OStreamFile_seek(OStream* self, int32_t position) {
    auto* stream = static_cast<OStreamFile*>(self);
    if (stream->memoryMode) {
        if (position < 0 || position > stream->bufferSize) return -1;
        stream->buffered = std::max(stream->buffered, position);
    }
    stream->position = position;
    return kOk;
}

Status OStreamFile_sync(OStream*, void*) {
    return kUnsupported;
}

Status OStreamFile_close(OStream* self) {
    auto* stream = static_cast<OStreamFile*>(self);
    if (isReady(stream)) finishFile(stream);
    releaseBuffer(stream);
    releaseName(stream);
    restoreDefaults(stream);
    return stream->failure;
}

Status OStreamFile_flushBuffer(OStreamFile* stream) {
    if (stream->buffered > 0) {
        seekHandle(stream, stream->bufferPosition);
        writeHandle(stream, stream->buffer, stream->buffered);
    }
    stream->bufferPosition = stream->buffered = 0;
    return stream->failure;
}

Status OStreamFile_closeAndProcessBuffer(OStreamFile* stream, void** data, int32_t* length) {
    *data = nullptr;
    *length = 0;
    if (isReady(stream) && stream->buffer) {
        const int32_t buffered = stream->buffered;
        finishFile(stream);
        *data = stream->buffer;
        *length = buffered;
        stream->buffer = nullptr;
    }
    restoreDefaults(stream);
    return stream->failure;
}

Status OStreamFile_setBufferSize(OStreamFile* stream, int32_t size, int32_t memoryMode) {
    if (size < 1) return kInvalidArgument;
    if (stream->isOpen) return kInvalidState;  // the buffer in use has the old size
    stream->bufferSize = size;
    stream->memoryMode = memoryMode;
    return kOk;
}

// ----------------------------------------------------------------------------------- default callbacks

namespace {

FILE*& fileOf(void* handle) {
    return *static_cast<FILE**>(handle);
}

}  // namespace

void* IF_JpegRovel_stdCreateHandle(void*, void*) {
    return std::calloc(1, sizeof(FILE*));
}

void IF_JpegRovel_stdDestroyHandle(void* context, void* handle) {
    if (!handle) return;
    IF_JpegRovel_stdClose(context, handle);
    std::free(handle);
}

int32_t IF_JpegRovel_stdOpen(void* context, const char* path, const char* mode, void* handle, int32_t) {
    IF_JpegRovel_stdClose(context, handle);
    fileOf(handle) = std::fopen(path, mode);
    return fileOf(handle) ? 0 : 1;
}

int32_t IF_JpegRovel_stdClose(void*, void* handle) {
    FILE* file = fileOf(handle);
    fileOf(handle) = nullptr;
    return file && std::fclose(file) != 0 ? -1 : 0;
}

int32_t IF_JpegRovel_stdRead(void*, void* buffer, int32_t count, void* handle) {
    return static_cast<int32_t>(std::fread(buffer, 1, count, fileOf(handle)));
}

int32_t IF_JpegRovel_stdWrite(void*, const void* buffer, int32_t count, void* handle) {
    return static_cast<int32_t>(std::fwrite(buffer, 1, count, fileOf(handle)));
}

int32_t IF_JpegRovel_stdSeek(void*, void* handle, int32_t offset) {
    return std::fseek(fileOf(handle), offset, SEEK_SET);
}

int32_t IF_JpegRovel_stdTell(void*, void* handle) {
    return static_cast<int32_t>(std::ftell(fileOf(handle)));
}

const kavori_JpegRovel_Callback IF_JpegRovel_STD_CALLBACK = {
    .userContext = nullptr,
    .createHandle = IF_JpegRovel_stdCreateHandle,
    .destroyHandle = IF_JpegRovel_stdDestroyHandle,
    .open = IF_JpegRovel_stdOpen,
    .close = IF_JpegRovel_stdClose,
    .read = IF_JpegRovel_stdRead,
    .write = IF_JpegRovel_stdWrite,
    .seek = IF_JpegRovel_stdSeek,
    .tell = IF_JpegRovel_stdTell,
    .reserved = {},
    .getMakerNote = nullptr,
    .getAppSegmentData = nullptr,
};

}  // namespace KAV_ENGINE
