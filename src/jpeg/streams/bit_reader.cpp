#include "jpeg/streams/bit_reader.h"

#include <algorithm>
#include <cstring>

#include "core/env.h"
#include "jpeg/streams/streams.h"

namespace KAV_ENGINE {

namespace {

void empty(JpegBitIStream* reader) {
    reader->next = reader->end = 0;
    reader->bitCount = reader->paddingBits = 0;
    reader->bits = 0;
}

// Reads the window that begins at a stream position; false when nothing is there.
bool readWindow(JpegBitIStream* reader, int64_t position) {
    IStream* stream = reader->stream;
    reader->base = position;
    reader->end = 0;
    if (!stream) return false;
    if (!reader->noSeek) stream->seek(stream->self, static_cast<int32_t>(position));
    reader->end = std::clamp(stream->read(stream->self, reader->window, kBitWindow), 0, kBitWindow);
    return reader->end > 0;
}

constexpr int32_t kEndOfData = -1;

int32_t nextByte(JpegBitIStream* reader) {
    if (reader->next == reader->end) {
        if (reader->paddingBits) return kEndOfData;
        reader->next = 0;
        if (!readWindow(reader, reader->base + reader->end)) return kEndOfData;
    }
    return reader->window[reader->next++];
}

int64_t nextPosition(const JpegBitIStream* reader) {
    return reader->base + reader->next;
}

void takeByte(JpegBitIStream* reader) {
    const int32_t byte = nextByte(reader);
    reader->bitCount += 8;
    reader->bits = reader->bits << 8 | std::max(byte, 0);
    if (byte == kEndOfData) reader->paddingBits += 8;
    if (byte != 0xFF) return;
    const int64_t behind = nextPosition(reader);
    while (nextByte(reader) == 0xFF) continue;
    reader->dropped[reader->ffCount++ % kHeldBytes] = static_cast<int32_t>(nextPosition(reader) - behind);
}

}  // namespace

Status construct_JpegBitIStream(JpegBitIStream* reader, Env* env) {
    *reader = {};
    reader->noSeek = 1;
    reader->env = env;
    return allocateArray(&reader->window, &env->heap, kBitWindow) ? kOk : kOutOfMemory;
}

Status destruct_JpegBitIStream(JpegBitIStream* reader) {
    if (reader->window) releaseArray(&reader->window, &reader->env->heap);
    return kOk;
}

Status JpegBitIStream_open(JpegBitIStream* reader, IStream* stream, int32_t noSeek) {
    if (!stream) return kInvalidArgument;
    JpegBitIStream_close(reader);
    reader->stream = stream;
    reader->base = stream->tell(stream->self);
    reader->noSeek = noSeek;
    fillBits(reader);
    return reader->paddingBits == reader->bitCount ? kBadStream : kOk;
}

Status JpegBitIStream_close(JpegBitIStream* reader) {
    reader->stream = nullptr;
    reader->base = 0;
    empty(reader);
    return kOk;
}

void fillBits(JpegBitIStream* reader) {
    while (reader->bitCount < 32) {
        if (reader->next + 4 <= reader->end) {
            uint32_t word;
            std::memcpy(&word, reader->window + reader->next, 4);
            if (!hasByteFF(word)) {
                reader->bits = reader->bits << 32 | __builtin_bswap32(word);
                reader->bitCount += 32;
                reader->next += 4;
                return;
            }
        }
        takeByte(reader);
    }
}

uint64_t JpegBitIStream_pos(JpegBitIStream* reader) {
    const int32_t unread = std::max(reader->bitCount - reader->paddingBits, 0);
    const int32_t bytes = (unread + 7) / 8;
    uint64_t held = reader->bits >> (reader->bitCount - unread);
    int64_t position = nextPosition(reader) - bytes;
    uint32_t ff = reader->ffCount;
    for (int32_t i = 0; i < bytes; ++i, held >>= 8) {
        if ((held & 0xFF) == 0xFF) position -= reader->dropped[--ff % kHeldBytes];
    }
    return 8 * position + (8 * bytes - unread);
}

Status JpegBitIStream_setPos(JpegBitIStream* reader, uint64_t bitPosition) {
    const int64_t position = static_cast<int64_t>(bitPosition / 8);
    const int64_t distance = position - reader->base;
    const bool inWindow = distance >= 0 && distance < reader->end;
    if (inWindow) {
        reader->next = static_cast<int32_t>(distance);
    } else {
        IStream* stream = reader->stream;
        if (stream) stream->seek(stream->self, static_cast<int32_t>(position));
        reader->next = 0;
        readWindow(reader, position);
    }
    reader->bitCount = reader->paddingBits = 0;
    reader->bits = 0;
    fillBits(reader);
    reader->bitCount -= static_cast<int32_t>(bitPosition % 8);
    return kOk;
}

Status JpegBitIStream_copy(JpegBitIStream* destination, const JpegBitIStream* source) {
    if (!destination || !source) return kInvalidArgument;
    if (destination == source) return kOk;
    IStream* stream = destination->stream;
    uint8_t* window = destination->window;
    Env* env = destination->env;
    *destination = *source;
    destination->stream = stream;
    destination->window = window;
    destination->env = env;
    std::memcpy(window, source->window, source->end);
    return kOk;
}

}  // namespace KAV_ENGINE
