// Huffman code tables of the encoder, and the coding of one quantised block.
#pragma once

#include "jpeg/streams/bit_writer.h"

namespace KAV_ENGINE {

struct HuffmanCode {
    uint32_t code;   // right-aligned
    int32_t length;  // 0: the symbol has no code
    // The code with room behind it for the bits of the value that it announces, and the length of both.
    uint32_t roomyCode;
    int32_t roomyLength;
};

struct JpegHuffmanEnc {
    HuffmanCode* codes;    // by symbol
    HuffmanCode** sorted;  // the used symbols by code length, then by value
    int32_t symbolCount;
    Env* env;
};

Status construct_JpegHuffmanEnc(JpegHuffmanEnc* table, Env* env) KAV_SYMBOL(construct_JpegHuffmanEnc);
Status destruct_JpegHuffmanEnc(JpegHuffmanEnc* table) KAV_SYMBOL(destruct_JpegHuffmanEnc);
Status JpegHuffmanEnc_init(JpegHuffmanEnc* table) KAV_SYMBOL(JpegHuffmanEnc_init);
Status JpegHuffmanEnc_begin(JpegHuffmanEnc* table) KAV_SYMBOL(JpegHuffmanEnc_begin);
Status JpegHuffmanEnc_startLuminanceDC(JpegHuffmanEnc* table) KAV_SYMBOL(JpegHuffmanEnc_startLuminanceDC);
Status JpegHuffmanEnc_startChrominanceDC(JpegHuffmanEnc* table) KAV_SYMBOL(JpegHuffmanEnc_startChrominanceDC);
Status JpegHuffmanEnc_startLuminanceAC(JpegHuffmanEnc* table) KAV_SYMBOL(JpegHuffmanEnc_startLuminanceAC);
Status JpegHuffmanEnc_startChrominanceAC(JpegHuffmanEnc* table) KAV_SYMBOL(JpegHuffmanEnc_startChrominanceAC);
// As a DHT segment lists the table: 16 counts by code length, then the symbols in code order.
Status JpegHuffmanEnc_getHuffmanTable(const JpegHuffmanEnc* table, uint8_t* bits, uint8_t* values)
    KAV_SYMBOL(JpegHuffmanEnc_getHuffmanTable);

// Whether the tables can code the block: coefficients of 8-bit samples always have codes.
bool hasHuffmanCodes(const JpegHuffmanEnc* dc, const JpegHuffmanEnc* ac, const int16_t* block,
                     int16_t predictor);

// `predictor` is the component's last DC value; `zigzag` gives the block index of each coefficient in coding
// order.
Status JpegEncFunc_huffmanEncBaseline(JpegBitOStream* writer, int16_t* predictor, const JpegHuffmanEnc* dc,
                                      const JpegHuffmanEnc* ac, const int16_t* block, const uint8_t* zigzag)
    KAV_SYMBOL(JpegEncFunc_huffmanEncBaseline);

}  // namespace KAV_ENGINE
