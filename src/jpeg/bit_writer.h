// Packs variable-length codes into bytes, with a zero byte after every 0xFF.
#pragma once

#include "jpeg/streams.h"

namespace KAV_ENGINE {

constexpr int32_t kBitBufferBytes = 512;

struct JpegBitOStream {
    OStream* stream;
    int32_t position;  // stream position of the buffer's first byte
    int32_t freeBits;  // low bits of the accumulator without data
    uint32_t accumulator;
    uint8_t* buffer;
    uint8_t* write;
    uint8_t* bufferEnd;
    Env* env;
};

Status construct_JpegBitOStream(JpegBitOStream* writer, Env* env) KAV_SYMBOL(construct_JpegBitOStream);
Status destruct_JpegBitOStream(JpegBitOStream* writer) KAV_SYMBOL(destruct_JpegBitOStream);
Status JpegBitOStream_open(JpegBitOStream* writer, OStream* stream) KAV_SYMBOL(JpegBitOStream_open);
// Both pad to a byte with 1-bits and hand everything to the stream.
Status JpegBitOStream_fill_code(JpegBitOStream* writer) KAV_SYMBOL(JpegBitOStream_fill_code);
Status JpegBitOStream_close(JpegBitOStream* writer) KAV_SYMBOL(JpegBitOStream_close);
// Position in bits in the stream as written, stuffed bytes included.
int32_t JpegBitOStream_pos(JpegBitOStream* writer) KAV_SYMBOL(JpegBitOStream_pos);

}  // namespace KAV_ENGINE
