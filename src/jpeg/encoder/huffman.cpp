#include "jpeg/encoder/huffman.h"

#include <bit>
#include <cstring>

#include "core/env.h"

namespace KAV_ENGINE {

namespace {

constexpr int32_t kSymbols = 256;
constexpr int32_t kLongestCode = 16;
constexpr int32_t kEndOfBlock = 0x00, kSixteenZeros = 0xF0;

// The example tables of the JPEG standard: how many codes of 1, 2, ... bits, and their symbols in that order.
// The AC tables hold a symbol for each run of 0 to 15 zeros and each size of 1 to 10 bits; those not listed
// here have codes of 16 bits.
struct CodeLengths {
    uint8_t counts[kLongestCode];
    uint8_t symbols[43];
    bool isAc;
};

constexpr CodeLengths kLuminanceDc = {
    {0, 1, 5, 1, 1, 1, 1, 1, 1}, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11}, false};
constexpr CodeLengths kChrominanceDc = {
    {0, 3, 1, 1, 1, 1, 1, 1, 1, 1, 1}, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11}, false};
constexpr CodeLengths kLuminanceAc = {
    {0, 2, 1, 3, 3, 2, 4, 3, 5, 5, 4, 4, 0, 0, 1},
    {0x01, 0x02, 0x03, 0x00, 0x04, 0x11, 0x05, 0x12, 0x21, 0x31, 0x41, 0x06, 0x13,
     0x51, 0x61, 0x07, 0x22, 0x71, 0x14, 0x32, 0x81, 0x91, 0xA1, 0x08, 0x23, 0x42,
     0xB1, 0xC1, 0x15, 0x52, 0xD1, 0xF0, 0x24, 0x33, 0x62, 0x72, 0x82},
    true};
constexpr CodeLengths kChrominanceAc = {
    {0, 2, 1, 2, 4, 4, 3, 4, 7, 5, 4, 4, 0, 1, 2},
    {0x00, 0x01, 0x02, 0x03, 0x11, 0x04, 0x05, 0x21, 0x31, 0x06, 0x12, 0x41, 0x51, 0x07, 0x61,
     0x71, 0x13, 0x22, 0x32, 0x81, 0x08, 0x14, 0x42, 0x91, 0xA1, 0xB1, 0xC1, 0x09, 0x23, 0x33,
     0x52, 0xF0, 0x15, 0x62, 0x72, 0xD1, 0x0A, 0x16, 0x24, 0x34, 0xE1, 0x25, 0xF1},
    true};

void setLengths(HuffmanCode* codes, const CodeLengths& lengths) {
    for (int32_t symbol = 0; symbol < kSymbols; ++symbol) {
        const int32_t size = symbol % 16;
        codes[symbol] = {0, lengths.isAc && size >= 1 && size <= 10 ? kLongestCode : 0, 0, 0};
    }
    const uint8_t* symbol = lengths.symbols;
    for (int32_t length = 1; length <= kLongestCode; ++length) {
        for (int32_t i = 0; i < lengths.counts[length - 1]; ++i) codes[*symbol++].length = length;
    }
}

// Canonical codes: they count up within a length and gain a zero bit at each longer one.
Status start(JpegHuffmanEnc* table, const CodeLengths& lengths) {
    setLengths(table->codes, lengths);
    table->symbolCount = 0;
    uint32_t code = 0;
    for (int32_t length = 1; length <= kLongestCode; ++length, code <<= 1) {
        for (int32_t symbol = 0; symbol < kSymbols; ++symbol) {
            HuffmanCode& entry = table->codes[symbol];
            if (entry.length != length) continue;
            const int32_t size = symbol % 16;  // of the value, in bits
            entry.code = code++;
            entry.roomyCode = entry.code << size;
            entry.roomyLength = length + size;
            table->sorted[table->symbolCount++] = &entry;
        }
    }
    return kOk;
}

// Bit k tells whether values[k] is not 0.
uint64_t nonZeros(const int16_t values[64]) {
    uint8_t flags[64];
    for (int32_t k = 0; k < 64; ++k) flags[k] = values[k] != 0;
    uint64_t result = 0;
    for (int32_t i = 0; i < 8; ++i) {
        uint64_t eight;
        std::memcpy(&eight, flags + 8 * i, sizeof eight);
        result |= (eight * 0x0102040810204080) >> 56 << (8 * i);  // byte n of the eight moves to bit n
    }
    return result;
}

constexpr int32_t bitsOf(int32_t value) {
    return std::bit_width(static_cast<uint32_t>(value < 0 ? -value : value));
}

constexpr uint32_t kLowBits[] = {0,   1,    3,    7,    15,   31,    63,    127,  255,
                                 511, 1023, 2047, 4095, 8191, 16383, 32767, 65535};

// The value's low bits behind its code; negative values count up from 0.
void putValue(BitPacker& bits, const HuffmanCode& code, int32_t value, int32_t size) {
    const auto low = static_cast<uint32_t>(value + (value >> 31)) & kLowBits[size];
    bits.put(code.roomyCode | low, code.roomyLength);
}

}  // namespace

Status construct_JpegHuffmanEnc(JpegHuffmanEnc* table, Env* env) {
    *table = {};
    table->env = env;
    return kOk;
}

Status destruct_JpegHuffmanEnc(JpegHuffmanEnc* table) {
    releaseArray(&table->codes, &table->env->heap);
    releaseArray(&table->sorted, &table->env->heap);
    return kOk;
}

Status JpegHuffmanEnc_init(JpegHuffmanEnc* table) {
    destruct_JpegHuffmanEnc(table);
    Heap2* heap = &table->env->heap;
    const bool hasCodes = allocateArray(&table->codes, heap, kSymbols);
    return allocateArray(&table->sorted, heap, kSymbols) && hasCodes ? kOk : kOutOfMemory;
}

Status JpegHuffmanEnc_begin(JpegHuffmanEnc* table) {
    for (int32_t symbol = 0; symbol < kSymbols; ++symbol) {
        table->codes[symbol] = {};
        table->sorted[symbol] = nullptr;
    }
    table->symbolCount = 0;
    return kOk;
}

Status JpegHuffmanEnc_startLuminanceDC(JpegHuffmanEnc* table) {
    return start(table, kLuminanceDc);
}
Status JpegHuffmanEnc_startChrominanceDC(JpegHuffmanEnc* table) {
    return start(table, kChrominanceDc);
}
Status JpegHuffmanEnc_startLuminanceAC(JpegHuffmanEnc* table) {
    return start(table, kLuminanceAc);
}
Status JpegHuffmanEnc_startChrominanceAC(JpegHuffmanEnc* table) {
    return start(table, kChrominanceAc);
}

Status JpegHuffmanEnc_getHuffmanTable(const JpegHuffmanEnc* table, uint8_t* bits, uint8_t* values) {
    for (int32_t i = 0; i < kLongestCode; ++i) bits[i] = 0;
    for (int32_t i = 0; i < table->symbolCount; ++i) {
        const HuffmanCode* entry = table->sorted[i];
        ++bits[entry->length - 1];
        values[i] = static_cast<uint8_t>(entry - table->codes);
    }
    return kOk;
}

bool hasHuffmanCodes(const JpegHuffmanEnc* dc, const JpegHuffmanEnc* ac, const int16_t* block,
                     int16_t predictor) {
    if (dc->codes[bitsOf(block[0] - predictor)].length == 0) return false;
    for (int32_t i = 1; i < 64; ++i) {
        const int32_t size = bitsOf(block[i]);
        if (size > 15 || (size > 0 && ac->codes[size].length == 0)) return false;
    }
    return true;
}

Status JpegEncFunc_huffmanEncBaseline(JpegBitOStream* writer, int16_t* predictor, const JpegHuffmanEnc* dc,
                                      const JpegHuffmanEnc* ac, const int16_t* block, const uint8_t* zigzag) {
    BitPacker bits(writer);
    const int32_t difference = block[0] - *predictor;
    *predictor = block[0];
    const int32_t dcSize = bitsOf(difference);
    putValue(bits, dc->codes[dcSize], difference, dcSize);

    int16_t ordered[64];
    for (int32_t k = 0; k < 64; ++k) ordered[k] = block[zigzag[k]];
    int32_t previous = 0;
    for (uint64_t left = nonZeros(ordered) & ~uint64_t{1}; left != 0; left &= left - 1) {
        const int32_t k = std::countr_zero(left);
        int32_t run = k - previous - 1;
        for (; run > 15; run -= 16) {
            bits.put(ac->codes[kSixteenZeros].code, ac->codes[kSixteenZeros].length);
        }
        const int32_t value = ordered[k];
        const int32_t size = 32 - __builtin_clz(value < 0 ? -value : value);  // it is not 0
        putValue(bits, ac->codes[16 * run + size], value, size);
        previous = k;
    }
    if (previous < 63) bits.put(ac->codes[kEndOfBlock].code, ac->codes[kEndOfBlock].length);
    return kOk;
}

}  // namespace KAV_ENGINE
