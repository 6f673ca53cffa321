// Packs variable-length codes into bytes, with a zero byte after every 0xFF.
#pragma once

#include "jpeg/streams.h"

namespace KAV_ENGINE {

constexpr int32_t kBitBufferBytes = 512;

// Between calls fewer than 8 bits are pending.
struct JpegBitOStream {
    OStream* stream;
    int32_t position;      // stream position of the buffer's first byte
    int32_t freeBits;      // low bits of the accumulator without data
    uint32_t accumulator;  // the first pending bit is the highest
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

// Hands the buffer to the stream.
void flushBits(JpegBitOStream* writer);

// Puts codes for the length of one block, with the writer's state in registers. The buffer must have room for
// kMost bytes: 64 codes of at most 27 bits, each byte stuffed.
class BitPacker {
  public:
    static constexpr int32_t kMost = 2 * (64 * 27 / 8 + 4);
    static_assert(kMost < kBitBufferBytes);

    explicit BitPacker(JpegBitOStream* writer) : writer_(writer) {
        if (writer->bufferEnd - writer->write < kMost) flushBits(writer);
        write_ = writer->write;
        pending_ = 32 - writer->freeBits;
        bits_ = pending_ > 0 ? writer->accumulator >> writer->freeBits : 0;
    }
    ~BitPacker() {
        while (pending_ >= 8) {
            pending_ -= 8;
            store(static_cast<uint8_t>(bits_ >> pending_));
        }
        writer_->write = write_;
        writer_->freeBits = 32 - pending_;
        writer_->accumulator = pending_ > 0 ? static_cast<uint32_t>(bits_ << (32 - pending_)) : 0;
    }
    BitPacker(const BitPacker&) = delete;
    BitPacker& operator=(const BitPacker&) = delete;

    // `code` has no bits above `length`, which is at most 27.
    void put(uint32_t code, int32_t length) {
        bits_ = bits_ << length | code;
        pending_ += length;
        if (pending_ >= 32) storeWord();
    }

  private:
    void store(uint8_t byte) {
        *write_++ = byte;
        if (byte == 0xFF) *write_++ = 0;
    }
    void storeWord() {
        pending_ -= 32;
        const auto word = static_cast<uint32_t>(bits_ >> pending_);
        const bool holdsFF = (~word - 0x01010101) & word & 0x80808080;  // a zero byte in the complement
        if (holdsFF) {
            for (int32_t shift = 24; shift >= 0; shift -= 8) store(static_cast<uint8_t>(word >> shift));
        } else {
            for (int32_t i = 0; i < 4; ++i) write_[i] = static_cast<uint8_t>(word >> (24 - 8 * i));
            write_ += 4;
        }
    }

    JpegBitOStream* writer_;
    uint8_t* write_;
    uint64_t bits_;  // the last pending bit is the lowest
    int32_t pending_;
};

}  // namespace KAV_ENGINE
