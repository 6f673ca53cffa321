#include "jpeg/streams/bit_writer.h"

#include <algorithm>

#include "core/env.h"

namespace KAV_ENGINE {

Status construct_JpegBitOStream(JpegBitOStream* writer, Env* env) {
    *writer = {};
    writer->freeBits = 64;
    writer->env = env;
    if (!allocateArray(&writer->buffer, &env->heap, kBitBufferBytes)) return kOutOfMemory;
    writer->write = writer->buffer;
    writer->bufferEnd = writer->buffer + kBitBufferBytes;
    return kOk;
}

Status destruct_JpegBitOStream(JpegBitOStream* writer) {
    if (writer->env) Heap2_free(&writer->env->heap, writer->buffer);
    writer->buffer = writer->write = writer->bufferEnd = nullptr;
    writer->stream = nullptr;
    return kOk;
}

Status JpegBitOStream_open(JpegBitOStream* writer, OStream* stream) {
    writer->stream = stream;
    writer->position = stream->tell(stream->self);
    writer->accumulator = 0;
    writer->freeBits = 64;
    writer->write = writer->buffer;
    return kOk;
}

void makeRoom(JpegBitOStream* writer, int32_t room) {
    if (writer->bufferEnd - writer->write >= room) return;
    const auto count = static_cast<int32_t>(writer->write - writer->buffer);
    writer->stream->write(writer->stream->self, writer->buffer, count);
    writer->position += count;
    writer->write = writer->buffer;
}

Status JpegBitOStream_fill_code(JpegBitOStream* writer) {
    const int32_t padding = writer->freeBits % 8;
    {
        BitPacker bits(writer);
        bits.put((1u << padding) - 1, padding);
        bits.storeBytes();
    }
    makeRoom(writer, kBitBufferBytes);
    return kOk;
}

Status JpegBitOStream_close(JpegBitOStream* writer) {
    return JpegBitOStream_fill_code(writer);
}

void JpegBitOStream_append(JpegBitOStream* writer, OStreamBlocks* source, int32_t bits) {
    constexpr int32_t kAtOnce = 200;
    static_assert(2 * (kAtOnce + 8) <= BitPacker::kMostBytes);
    int32_t wholeBytes = bits / 8, rest = bits % 8;
    bool stuffed = false;  // the next byte is the zero behind an FF
    for (; source->first; OStreamBlocks_dropFirst(source)) {
        const uint8_t* bytes = source->first->bytes();
        const int32_t count = std::min(source->first->length, wholeBytes);
        for (int32_t i = 0; i < count;) {
            BitPacker packer(writer);
            for (const int32_t end = std::min(i + kAtOnce, count); i < end; ++i) {
                if (!stuffed) packer.put(bytes[i], 8);
                stuffed = bytes[i] == 0xFF;
            }
        }
        wholeBytes -= count;
        if (wholeBytes == 0 && count < source->first->length) {
            BitPacker(writer).put(bytes[count] >> (8 - rest), rest);
            rest = 0;
        }
    }
}

int32_t JpegBitOStream_pos(JpegBitOStream* writer) {
    BitPacker(writer).storeBytes();
    const auto buffered = static_cast<int32_t>(writer->write - writer->buffer);
    return (writer->position + buffered) * 8 + 64 - writer->freeBits;
}

}  // namespace KAV_ENGINE
