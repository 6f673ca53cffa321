// Huffman decoding tables: codes of up to 8 bits by one look-up, longer ones by their length.
#pragma once

#include <cstdint>

#include "core/engine.h"
#include "core/status.h"

namespace KAV_ENGINE {

struct Env;

struct JpegHuffmanDec {
    int32_t entryCount;
    int32_t valueStart[17];  // by code length from 9 on: index in `entries` of the length's first symbol
    int32_t codeEnd[17];     // by code length: one past the last code of that length
    // Code length | symbol << 8. The first 256 are indexed by the next 8 bits and are 0 where the code is
    // longer; the symbols of the longer codes follow in code order.
    int32_t entries[512];
    Env* env;
};

Status construct_JpegHuffmanDec(JpegHuffmanDec* table, Env* env) KAV_SYMBOL(construct_JpegHuffmanDec);
Status destruct_JpegHuffmanDec(JpegHuffmanDec* table) KAV_SYMBOL(destruct_JpegHuffmanDec);

// Builds the table from the number of codes of each length 1 to 16 and the symbols in code order. kBadStream
// when the lengths ask for more codes than there are.
Status JpegHuffmanDec_init(JpegHuffmanDec* table, const uint8_t counts[16], const uint8_t symbols[])
    KAV_SYMBOL(JpegHuffmanDec_init);

}  // namespace KAV_ENGINE
