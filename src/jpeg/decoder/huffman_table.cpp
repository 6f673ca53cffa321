/*
 * Builds the look-up tables by handing out codes in ascending order, doubling the next code at
 * each longer length, and then derives `pairs` from the finished short entries.
 */
#include "jpeg/decoder/huffman_table.h"

#include <algorithm>

namespace KAV_ENGINE {

Status construct_JpegHuffmanDec(JpegHuffmanDec* table, Env* env) {
    *table = {};
    table->env = env;
    return kOk;
}

Status destruct_JpegHuffmanDec(JpegHuffmanDec*) {
    return kOk;
}

Status JpegHuffmanDec_init(JpegHuffmanDec* table, const uint8_t counts[16], const uint8_t symbols[]) {
    // Wipes the slot but keeps its env.
    construct_JpegHuffmanDec(table, table->env);
    table->entryCount = 256;
    int32_t code = 0;
    for (int32_t length = 1; length <= 16; ++length) {
        const int32_t end = code + counts[length - 1];
        if (end > 1 << length) return kBadStream;
        table->valueStart[length] = table->entryCount;
        for (; code < end; ++code) {
            const int32_t entry = length | *symbols++ << 8;
            if (length <= 8) {
                // A short code owns every 8-bit index that begins with it: a 2-bit code fills 64
                // entries.
                std::fill_n(table->entries + (code << (8 - length)), 1 << (8 - length), entry);
            } else {
                if (table->entryCount == 512) return kBadStream;
                table->entries[table->entryCount++] = entry;
            }
        }
        table->codeEnd[length] = end;
        code = end * 2;
    }
    for (int32_t bits = 0; bits < 1 << kPairBits; ++bits) {
        const int32_t entry = table->entries[bits >> (kPairBits - 8)];
        const int32_t size = entry >> 8 & 15;
        const int32_t length = (entry & 0xFF) + size;
        // Longer codes have entry 0, thus size 0, and drop out here too.
        if (size == 0 || length > kPairBits) continue;
        const int32_t value = signedValue(bits >> (kPairBits - length) & ((1 << size) - 1), size);
        // A 4-bit code for run 2 and size 1, then bit 0, gives length 5, run 2 and value -1.
        table->pairs[bits] = length | (entry >> 12) << 8 | value * 65536;
    }
    return kOk;
}

}  // namespace KAV_ENGINE
