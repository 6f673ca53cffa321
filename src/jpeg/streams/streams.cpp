/*
 * Converts 2, 4 and 8 byte numbers between native and stream byte order, and implements three
 * streams: reading from a caller's memory range, writing into such a range, and writing into a
 * chain of heap blocks that grows on demand. Each stream carries its operations as function
 * pointers in its base struct, which is why the number helpers work over any of them. A stream
 * must be constructed before any other call, and the two memory streams deliver or accept bytes
 * only once setMemory has given them a range. Writers also keep a failure status that outlasts the
 * failed call, so bytes lost midway can still be noticed at the end.
 */
#include "jpeg/streams/streams.h"

#include <algorithm>
#include <bit>

#include "core/env.h"

namespace KAV_ENGINE {

namespace {

// Reads Bytes bytes in the given order and stores them in native order. The buffer starts zeroed
// and the count read is not passed on, so bytes the stream could not deliver count as zero: a 2
// byte big-endian read that gets only 0x12 yields 0x1200 and still returns kOk.
template <int32_t Bytes, std::endian Order>
Status readNumber(IStream* stream, void* value) {
    uint8_t bytes[Bytes] = {};
    stream->read(stream->self, bytes, Bytes);
    if (Order != std::endian::native) std::reverse(bytes, bytes + Bytes);
    std::memcpy(value, bytes, Bytes);
    return kOk;
}

// Mirror of readNumber, but a short write is reported as kBadStream. The bytes accepted before
// that stay in the stream.
template <int32_t Bytes, std::endian Order>
Status writeNumber(OStream* stream, const void* value) {
    uint8_t bytes[Bytes];
    std::memcpy(bytes, value, Bytes);
    if (Order != std::endian::native) std::reverse(bytes, bytes + Bytes);
    return stream->write(stream->self, bytes, Bytes) == Bytes ? kOk : kBadStream;
}

constexpr std::endian kBig = std::endian::big, kLittle = std::endian::little;

}  // namespace

// In all these readers value must have room for the full width; it need not be aligned, since the
// bytes are copied in with memcpy. The same holds for the source of the writers below.
Status IStream_read16BE(IStream* stream, void* value) {
    return readNumber<2, kBig>(stream, value);
}
Status IStream_read32BE(IStream* stream, void* value) {
    return readNumber<4, kBig>(stream, value);
}
Status IStream_read64BE(IStream* stream, void* value) {
    return readNumber<8, kBig>(stream, value);
}
Status IStream_read16LE(IStream* stream, void* value) {
    return readNumber<2, kLittle>(stream, value);
}
Status IStream_read32LE(IStream* stream, void* value) {
    return readNumber<4, kLittle>(stream, value);
}
Status IStream_read64LE(IStream* stream, void* value) {
    return readNumber<8, kLittle>(stream, value);
}

Status OStream_write16BE(OStream* stream, const void* value) {
    return writeNumber<2, kBig>(stream, value);
}
Status OStream_write32BE(OStream* stream, const void* value) {
    return writeNumber<4, kBig>(stream, value);
}
Status OStream_write64BE(OStream* stream, const void* value) {
    return writeNumber<8, kBig>(stream, value);
}
Status OStream_write16LE(OStream* stream, const void* value) {
    return writeNumber<2, kLittle>(stream, value);
}
Status OStream_write32LE(OStream* stream, const void* value) {
    return writeNumber<4, kLittle>(stream, value);
}
Status OStream_write64LE(OStream* stream, const void* value) {
    return writeNumber<8, kLittle>(stream, value);
}

// The copy belongs to the caller and comes from the environment's heap. Null is returned both for
// a null name and for a failed allocation, so a caller has to look at name to tell them apart.
char* copyStreamName(Env* env, const char* name) {
    if (!name) return nullptr;
    const uint32_t size = static_cast<uint32_t>(std::strlen(name)) + 1;
    char* copy = static_cast<char*>(Heap2_malloc(&env->heap, size));
    if (copy) std::memcpy(copy, name, size);
    return copy;
}

// --------------------------------------------------------------------------------------- IStreamMemory

Status construct_IStreamMemory(IStreamMemory* stream, Env* env) {
    *stream = {{stream, IStreamMemory_open, IStreamMemory_openExt, IStreamMemory_close, IStreamMemory_read,
                IStreamMemory_tell, IStreamMemory_seek},
               nullptr,
               nullptr,
               nullptr,
               env};
    return kOk;
}

// The stream only borrows its memory range and owns no allocation, so there is nothing to release.
Status destruct_IStreamMemory(IStreamMemory*) {
    return kOk;
}

// Reads from begin up to, but not including, end. The range is not copied and has to outlive its
// use by the stream.
Status IStreamMemory_setMemory(IStreamMemory* stream, const void* begin, const void* end) {
    IStreamMemory_close(stream);
    stream->start = stream->current = static_cast<const uint8_t*>(begin);
    stream->end = static_cast<const uint8_t*>(end);
    return kOk;
}

// The name is ignored: opening, like closing, just rewinds, and the range stays set.
Status IStreamMemory_open(IStream* self, const char*) {
    return IStreamMemory_seek(self, 0);
}

Status IStreamMemory_openExt(IStream* self, const char* name, int32_t) {
    return IStreamMemory_open(self, name);
}

Status IStreamMemory_close(IStream* self) {
    return IStreamMemory_seek(self, 0);
}

int32_t IStreamMemory_read(IStream* self, void* buffer, int32_t count) {
    auto* stream = static_cast<IStreamMemory*>(self);
    // Compared in 64 bits because the remaining range may exceed an int32_t; the result is never
    // above count, so it narrows without loss. With 10 bytes left, a request for 16 delivers 10; a
    // negative count delivers 0.
    const auto delivered = static_cast<int32_t>(std::min<int64_t>(count, stream->end - stream->current));
    if (delivered <= 0) return 0;
    std::memcpy(buffer, stream->current, delivered);
    stream->current += delivered;
    return delivered;
}

int32_t IStreamMemory_tell(IStream* self) {
    const auto* stream = static_cast<IStreamMemory*>(self);
    return static_cast<int32_t>(stream->current - stream->start);
}

Status IStreamMemory_seek(IStream* self, int32_t position) {
    auto* stream = static_cast<IStreamMemory*>(self);
    const auto size = static_cast<size_t>(stream->end - stream->start);
    // The unsigned cast turns a negative position into a huge one, so it is clamped to the end
    // like any other position too far: in a range of 100 bytes both -1 and 250 land at 100.
    // Seeking therefore never fails here.
    stream->current = stream->start + std::min<size_t>(static_cast<uint32_t>(position), size);
    return kOk;
}

// --------------------------------------------------------------------------------------- OStreamMemory

Status construct_OStreamMemory(OStreamMemory* stream, Env* env) {
    *stream = {};
    // Assigns only the base part; the stream's own fields keep the zeros set just before.
    static_cast<OStream&>(*stream) = {stream,
                                      OStreamMemory_open,
                                      OStreamMemory_close,
                                      OStreamMemory_write,
                                      OStreamMemory_tell,
                                      OStreamMemory_seek,
                                      OStreamMemory_sync,
                                      kOk};
    stream->env = env;
    return kOk;
}

Status destruct_OStreamMemory(OStreamMemory* stream) {
    return OStreamMemory_close(stream);
}

// Closing first frees the name of the previous use. The new range is borrowed, and highWater
// restarts with it, so a later sync covers only what is written or sought over from here on.
Status OStreamMemory_setMemory(OStreamMemory* stream, void* begin, void* end) {
    OStreamMemory_close(stream);
    stream->start = stream->current = stream->highWater = static_cast<uint8_t*>(begin);
    stream->end = static_cast<uint8_t*>(end);
    stream->failure = kOk;
    return kOk;
}

Status OStreamMemory_open(OStream* self, const char* name) {
    auto* stream = static_cast<OStreamMemory*>(self);
    stream->failure = kOk;
    stream->synced = 0;
    // Reopening under the same name rewinds but keeps highWater. After 500 bytes, a reopen and 20
    // new bytes, sync still writes 500.
    if (hasStreamName(stream->name, name)) return OStreamMemory_seek(self, 0);
    OStreamMemory_close(self);
    stream->highWater = stream->start;
    stream->name = copyStreamName(stream->env, name);
    // A null name is allowed and leaves the stream nameless; only a name that could not be copied
    // is an error.
    return name && !stream->name ? kOutOfMemory : kOk;
}

// Frees the name, which sync needs, so a sync has to come before the close. The bytes, highWater
// and failure are left as they are.
Status OStreamMemory_close(OStream* self) {
    auto* stream = static_cast<OStreamMemory*>(self);
    Heap2_free(&stream->env->heap, stream->name);
    stream->name = nullptr;
    stream->current = stream->start;
    return kOk;
}

int32_t OStreamMemory_write(OStream* self, const void* buffer, int32_t count) {
    auto* stream = static_cast<OStreamMemory*>(self);
    const auto accepted = static_cast<int32_t>(std::min<int64_t>(count, stream->end - stream->current));
    // With 10 bytes of room a write of 16 stores 10, returns 10 and sets failure, which then stays
    // until the next open or setMemory.
    if (accepted < count) stream->failure = kBadStream;
    if (accepted <= 0) return 0;
    std::memcpy(stream->current, buffer, accepted);
    stream->current += accepted;
    stream->highWater = std::max(stream->highWater, stream->current);
    return accepted;
}

int32_t OStreamMemory_tell(OStream* self) {
    const auto* stream = static_cast<OStreamMemory*>(self);
    return static_cast<int32_t>(stream->current - stream->start);
}

Status OStreamMemory_seek(OStream* self, int32_t position) {
    auto* stream = static_cast<OStreamMemory*>(self);
    if (position < 0 || position > stream->end - stream->start) return kBadStream;
    stream->current = stream->start + position;
    // Seeking forward counts as content: the bytes skipped over are part of what sync writes, with
    // whatever the memory held.
    stream->highWater = std::max(stream->highWater, stream->current);
    return kOk;
}

// Writes everything from start to highWater to the file named at open, regardless of the current
// position. It succeeds once per open; after a failure synced stays unset and the call can be
// repeated.
Status OStreamMemory_sync(OStream* self, void* argument) {
    auto* stream = static_cast<OStreamMemory*>(self);
    if (!stream->name || stream->synced) return kInvalidState;
    const kavori_JpegRovel_Callback& files = stream->env->extra;
    void* handle = files.createHandle(files.userContext, argument);
    if (!handle) return kInvalidState;

    Status status = kInvalidState;
    if (files.open(files.userContext, stream->name, "wb", handle, 0) == 0) {
        const auto size = static_cast<int32_t>(stream->highWater - stream->start);
        const bool complete = files.write(files.userContext, stream->start, size, handle) == size;
        // Closed before the results are combined, so that a short write does not leave the file
        // open.
        const bool closed = files.close(files.userContext, handle) >= 0;
        status = complete && closed ? kOk : kBadStream;
        stream->synced = status == kOk;
    }
    files.destroyHandle(files.userContext, handle);
    return status;
}

// --------------------------------------------------------------------------------------- OStreamBlocks

namespace {

// Together with its StreamBlock header a block is thus an allocation of 16352 bytes.
constexpr int32_t kBlockBytes = 16384 - sizeof(StreamBlock) - 32;  // leaves the heap's own header in 16 KB

// Only rewinds: the blocks and the size of earlier writes remain until closeBlocks.
Status openBlocks(OStream* self, const char*) {
    return self->seek(self, 0);
}

Status closeBlocks(OStream* self) {
    auto* stream = static_cast<OStreamBlocks*>(self);
    for (StreamBlock* block = stream->first; block;) {
        // The link has to be read before the block that holds it is freed.
        StreamBlock* next = block->next;
        Heap2_free(&stream->env->heap, block);
        block = next;
    }
    // Constructing anew clears the pointers to the freed blocks along with size, position and
    // failure, and leaves the stream ready for writing.
    construct_OStreamBlocks(stream, stream->env);
    return kOk;
}

// Makes the block after the current one the current one; adds it at the stream's end.
bool nextBlock(OStreamBlocks* stream) {
    StreamBlock* next = stream->current ? stream->current->next : stream->first;
    if (!next) {
        next = static_cast<StreamBlock*>(Heap2_malloc(&stream->env->heap, sizeof(StreamBlock) + kBlockBytes));
        // Nothing has been changed yet at this point, so a failed allocation leaves chain and
        // position intact.
        if (!next) return false;
        *next = {nullptr, 0, kBlockBytes};
        (stream->last ? stream->last->next : stream->first) = next;
        stream->last = next;
    }
    // currentStart is the sum of the lengths of all blocks before the current one, so it has to
    // grow by the old block's length before current moves on.
    if (stream->current) stream->currentStart += stream->current->length;
    stream->current = next;
    stream->offset = 0;
    return true;
}

// Fills the current block, then moves on through nextBlock until all is stored or the heap runs
// out, in which case the count returned is short. A write after a seek back overwrites existing
// blocks first and only then extends the chain.
int32_t writeBlocks(OStream* self, const void* buffer, int32_t count) {
    auto* stream = static_cast<OStreamBlocks*>(self);
    const auto* source = static_cast<const uint8_t*>(buffer);
    int32_t left = count;
    while (left > 0) {
        StreamBlock* block = stream->current;
        // Only the last block grows: the ones before it keep their length.
        const int32_t room = !block ? 0 : (block->next ? block->length : block->capacity) - stream->offset;
        if (room <= 0) {
            if (nextBlock(stream)) continue;
            stream->failure = kOutOfMemory;
            break;
        }
        const int32_t part = std::min(left, room);
        std::memcpy(block->bytes() + stream->offset, source, part);
        stream->offset += part;
        // Overwriting in the middle must not shorten the block or the stream, hence the maximum
        // here and for size.
        block->length = std::max(block->length, stream->offset);
        stream->size = std::max(stream->size, stream->currentStart + stream->offset);
        source += part;
        left -= part;
    }
    return count - left;
}

int32_t tellBlocks(OStream* self) {
    const auto* stream = static_cast<OStreamBlocks*>(self);
    return stream->currentStart + stream->offset;
}

// Walks the chain from the start. With blocks of length 100 and 50, position 120 gives offset 20
// in the second, while 100 stays at the end of the first. Stopping at that border keeps a seek to
// the stream's end in the last block, which can still grow, and since position is at most size the
// walk never allocates.
Status seekBlocks(OStream* self, int32_t position) {
    auto* stream = static_cast<OStreamBlocks*>(self);
    if (position < 0 || position > stream->size) return kBadStream;
    stream->current = stream->first;
    stream->currentStart = 0;
    while (stream->current && position - stream->currentStart > stream->current->length) nextBlock(stream);
    stream->offset = position - stream->currentStart;
    return kOk;
}

Status syncBlocks(OStream*, void*) {
    return kUnsupported;
}

}  // namespace

void construct_OStreamBlocks(OStreamBlocks* stream, Env* env) {
    *stream = {};
    static_cast<OStream&>(*stream) = {stream,     openBlocks, closeBlocks, writeBlocks,
                                      tellBlocks, seekBlocks, syncBlocks,  kOk};
    stream->env = env;
}

// Moves the blocks of source over without copying and leaves source empty but usable. The former
// last block keeps its length from now on, even if it was not full.
void OStreamBlocks_append(OStreamBlocks* stream, OStreamBlocks* source) {
    if (source->first) {
        (stream->last ? stream->last->next : stream->first) = source->first;
        stream->last = source->last;
        stream->size += source->size;
        // size has to be raised before this, as the seek rejects positions beyond it. Writing then
        // continues behind the appended data.
        seekBlocks(stream, stream->size);
    }
    stream->failure |= source->failure;
    // Drops the pointers without freeing: the blocks belong to stream now.
    construct_OStreamBlocks(source, source->env);
}

// Needs at least one block. Only first moves on; size, last and the write position are not
// adjusted.
void OStreamBlocks_dropFirst(OStreamBlocks* stream) {
    StreamBlock* first = stream->first;
    stream->first = first->next;
    Heap2_free(&stream->env->heap, first);
}

// Copies the chain from first to last whatever the write position, and stops at the first short
// write. Otherwise it returns the stream's own failure, so bytes lost while filling it show up
// here.
Status OStreamBlocks_writeTo(const OStreamBlocks* stream, OStream* destination) {
    for (StreamBlock* block = stream->first; block; block = block->next) {
        if (destination->write(destination->self, block->bytes(), block->length) != block->length) {
            return kBadStream;
        }
    }
    return stream->failure;
}

}  // namespace KAV_ENGINE
