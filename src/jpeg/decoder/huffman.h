// The entropy decoders: each reads the coefficients that one scan holds of one block.
#pragma once

#include <cstdint>

#include "jpeg/decoder/huffman_table.h"
#include "jpeg/streams/bit_reader.h"

namespace KAV_ENGINE {

struct JpegScanDec;

// Zigzag coefficient k goes to block[zigzag[k]]; the entries from 64 on repeat the last, for runs that
// overshoot. Coefficients from `limit` on may be left out. `failsToRead` is set, never cleared, by an invalid
// code and by the end of the data; the result is always 0.
using DecodeHuffman = Status(int16_t block[64], int32_t* failsToRead, int32_t* dcPredictor, int32_t* eobRun,
                             JpegBitIStream* reader, const JpegScanDec* scan, const JpegHuffmanDec* dcTable,
                             const JpegHuffmanDec* acTable, const uint8_t zigzag[80], int32_t limit);

DecodeHuffman JpegDecHuffmanFuncBaseline_decodeHuffman KAV_SYMBOL(JpegDecHuffmanFuncBaseline_decodeHuffman);
DecodeHuffman JpegDecHuffmanFuncProgressiveFirst_decodeHuffman
    KAV_SYMBOL(JpegDecHuffmanFuncProgressiveFirst_decodeHuffman);
DecodeHuffman JpegDecHuffmanFuncProgressiveRefine_decodeHuffman
    KAV_SYMBOL(JpegDecHuffmanFuncProgressiveRefine_decodeHuffman);

}  // namespace KAV_ENGINE
