// Huffman decoding tables: codes of up to 8 bits by one look-up, longer ones by their length.
#pragma once

#include <cstdint>

#include "core/engine.h"
#include "core/status.h"

namespace KAV_ENGINE {

struct Env;

constexpr int32_t kPairBits = 10;

struct JpegHuffmanDec {
    int32_t entryCount;
    int32_t valueStart[17];  // by code length from 9 on: index in `entries` of the length's first symbol
    int32_t codeEnd[17];     // by code length: one past the last code of that length
    // Code length | symbol << 8. The first 256 are indexed by the next 8 bits and are 0 where the code is
    // longer; the symbols of the longer codes follow in code order.
    int32_t entries[512];
    // By the next kPairBits bits, for a code and the value behind it that both fit into them: their length |
    // zeros before the value << 8 | value << 16. Else 0.
    int32_t pairs[1 << kPairBits];
    Env* env;
};

Status construct_JpegHuffmanDec(JpegHuffmanDec* table, Env* env) KAV_SYMBOL(construct_JpegHuffmanDec);
Status destruct_JpegHuffmanDec(JpegHuffmanDec* table) KAV_SYMBOL(destruct_JpegHuffmanDec);

// Builds the table from the number of codes of each length 1 to 16 and the symbols in code order. kBadStream
// when the lengths ask for more codes than there are.
Status JpegHuffmanDec_init(JpegHuffmanDec* table, const uint8_t counts[16], const uint8_t symbols[])
    KAV_SYMBOL(JpegHuffmanDec_init);

// A value of `size` bits, the smaller half of which stand for negative numbers.
constexpr int32_t signedValue(int32_t bits, int32_t size) {
    const int32_t negative = (bits - (1 << size >> 1)) >> 31;
    return bits + (negative & (1 - (1 << size)));
}

}  // namespace KAV_ENGINE
