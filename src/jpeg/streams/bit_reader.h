// Reads the entropy-coded data of a scan bit by bit through a window over a byte stream.
#pragma once

#include <cstdint>

#include "core/engine.h"
#include "core/status.h"

namespace KAV_ENGINE {

struct Env;
struct IStream;

constexpr int32_t kHeldBytes = sizeof(uint64_t);

// Every FF is taken as data. Further FF bytes behind it are fill and are dropped, as is the byte behind them,
// be it a stuffed 0 or the code of a marker.
struct JpegBitIStream {
    IStream* stream;      // null while closed
    int64_t base;         // stream position of the window's first byte
    int32_t bitCount;     // unread bits, at the bottom of `bits`; the consumed ones stay above them
    int32_t paddingBits;  // zero bits supplied since the data ended
    uint64_t bits;
    int32_t next, end;  // in the window
    // How many bytes were dropped behind each FF that `bits` may hold: a ring, in which ffCount is the next
    // place.
    int32_t dropped[kHeldBytes];
    uint32_t ffCount;
    uint8_t* window;
    int32_t noSeek;  // 0: several readers share the stream, so seek it before every refill
    Env* env;
};

constexpr int32_t kBitWindow = 4096;

Status construct_JpegBitIStream(JpegBitIStream* reader, Env* env) KAV_SYMBOL(construct_JpegBitIStream);
Status destruct_JpegBitIStream(JpegBitIStream* reader) KAV_SYMBOL(destruct_JpegBitIStream);

// Starts reading at the stream's position. kBadStream when nothing is left there.
Status JpegBitIStream_open(JpegBitIStream* reader, IStream* stream, int32_t noSeek)
    KAV_SYMBOL(JpegBitIStream_open);
Status JpegBitIStream_close(JpegBitIStream* reader) KAV_SYMBOL(JpegBitIStream_close);

// The position of the next unread bit, in bits from the start of the stream.
uint64_t JpegBitIStream_pos(JpegBitIStream* reader) KAV_SYMBOL(JpegBitIStream_pos);
Status JpegBitIStream_setPos(JpegBitIStream* reader, uint64_t bitPosition) KAV_SYMBOL(JpegBitIStream_setPos);

// `destination` goes on where `source` stands, on its own stream.
Status JpegBitIStream_copy(JpegBitIStream* destination, const JpegBitIStream* source)
    KAV_SYMBOL(JpegBitIStream_copy);

// Tops the unread bits up to at least 32. After the end of the data it supplies zero bits.
void fillBits(JpegBitIStream* reader);

// Whether one of the four bytes is FF.
constexpr bool hasByteFF(uint32_t word) {
    return (~word - 0x01010101u) & word & 0x80808080u;
}

// Whether zero bits from beyond the end of the data have been consumed.
inline bool readPastEnd(const JpegBitIStream* reader) {
    return reader->bitCount < reader->paddingBits;
}

}  // namespace KAV_ENGINE
