/*
 * Manages the buffer between the bit packer and the output stream. The writer is constructed once
 * and opened on a stream; codes then collect in the buffer, which goes to the stream when room
 * runs short or the bits are padded to a byte. Closing pads and hands over, but keeps the memory.
 */
#include "jpeg/bit_writer.h"

#include "core/env.h"

namespace KAV_ENGINE {

Status construct_JpegBitOStream(JpegBitOStream* writer, Env* env) {
    *writer = {};
    writer->freeBits = 64;
    writer->env = env;
    writer->buffer = static_cast<uint8_t*>(Heap2_malloc(&env->heap, kBitBufferBytes));
    if (!writer->buffer) return kOutOfMemory;
    writer->write = writer->buffer;
    writer->bufferEnd = writer->buffer + kBitBufferBytes;
    return kOk;
}

// Bytes still in the buffer are dropped, so close the writer first.
Status destruct_JpegBitOStream(JpegBitOStream* writer) {
    if (writer->env) Heap2_free(&writer->env->heap, writer->buffer);
    writer->buffer = writer->write = writer->bufferEnd = nullptr;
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

// `position` grows by what was handed over, so it still names the stream position of the buffer's
// first byte.
void makeRoom(JpegBitOStream* writer, int32_t room) {
    if (writer->bufferEnd - writer->write >= room) return;
    const auto count = static_cast<int32_t>(writer->write - writer->buffer);
    writer->stream->write(writer->stream->self, writer->buffer, count);
    writer->position += count;
    writer->write = writer->buffer;
}

Status JpegBitOStream_fill_code(JpegBitOStream* writer) {
    // With 3 bits pending the remainder is 5, so five 1-bits complete the byte; on a byte boundary
    // it is 0.
    const int32_t padding = writer->freeBits % 8;
    {
        // The packer works on copies of the writer's state and stores them back in its destructor,
        // so it must be gone before makeRoom reads `write`.
        BitPacker bits(writer);
        bits.put((1u << padding) - 1, padding);
        bits.storeBytes();
    }
    // Asking for the whole buffer empties it unless it is empty already.
    makeRoom(writer, kBitBufferBytes);
    return kOk;
}

Status JpegBitOStream_close(JpegBitOStream* writer) {
    return JpegBitOStream_fill_code(writer);
}

int32_t JpegBitOStream_pos(JpegBitOStream* writer) {
    BitPacker(writer).storeBytes();
    const auto buffered = static_cast<int32_t>(writer->write - writer->buffer);
    return (writer->position + buffered) * 8 + 64 - writer->freeBits;
}

}  // namespace KAV_ENGINE
