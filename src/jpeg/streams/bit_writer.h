// Packs variable-length codes into bytes, with a zero byte after every 0xFF.
#pragma once

#include "jpeg/streams/streams.h"

namespace KAV_ENGINE {

constexpr int32_t kBitBufferBytes = 512;

struct JpegBitOStream {
    OStream* stream;
    int32_t position;      // stream position of the buffer's first byte
    int32_t freeBits;      // of the accumulator's 64
    uint64_t accumulator;  // the last pending bit is the lowest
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

// Puts the first `bits` bits of `source`, stuffed bytes included in the count, behind the writer's own.
// Empties `source` on the way.
void JpegBitOStream_append(JpegBitOStream* writer, OStreamBlocks* source, int32_t bits);

// Hands the buffer to the stream when fewer than `room` bytes are left in it.
void makeRoom(JpegBitOStream* writer, int32_t room);

// Puts the codes of one block, with the writer's state in registers.
class BitPacker {
  public:
    // 64 codes of at most 27 bits behind what is pending, each byte stuffed.
    static constexpr int32_t kMostBytes = 2 * (64 * 27 / 8 + 8);
    static_assert(kMostBytes < kBitBufferBytes);

    explicit BitPacker(JpegBitOStream* writer) : writer_(writer) {
        makeRoom(writer, kMostBytes);
        write_ = writer->write;
        bits_ = writer->accumulator;
        free_ = writer->freeBits;
    }
    ~BitPacker() {
        writer_->write = write_;
        writer_->accumulator = bits_;
        writer_->freeBits = free_;
    }
    BitPacker(const BitPacker&) = delete;
    BitPacker& operator=(const BitPacker&) = delete;

    // `code` has no bits above `length`.
    void put(uint32_t code, int32_t length) {
        free_ -= length;
        if (free_ >= 0) {
            bits_ = bits_ << length | code;
        } else {
            // The code's first bits fill the word; the others begin the next one, where bits above them do no
            // harm.
            storeWord(bits_ << (length + free_) | code >> -free_);
            bits_ = code;
            free_ += 64;
        }
    }

    // Writes the pending bits as far as they make whole bytes.
    void storeBytes() {
        for (; free_ <= 56; free_ += 8) store(static_cast<uint8_t>(bits_ >> (56 - free_)));
    }

  private:
    void store(uint8_t byte) {
        *write_++ = byte;
        if (byte == 0xFF) *write_++ = 0;
    }
    void storeWord(uint64_t word) {
        constexpr uint64_t kOnes = 0x0101010101010101;
        const bool holdsFF = (~word - kOnes) & word & (kOnes << 7);  // a zero byte in the complement
        if (holdsFF) {
            for (int32_t shift = 56; shift >= 0; shift -= 8) store(static_cast<uint8_t>(word >> shift));
        } else {
            for (int32_t i = 0; i < 8; ++i) write_[i] = static_cast<uint8_t>(word >> (56 - 8 * i));
            write_ += 8;
        }
    }

    JpegBitOStream* writer_;
    uint8_t* write_;
    uint64_t bits_;
    int32_t free_;
};

}  // namespace KAV_ENGINE
