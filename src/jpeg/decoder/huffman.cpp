/*
 * Turns the entropy-coded bits of a block into coefficients, for blocks coded in one go and for
 * the first and refining passes of progressive pictures. Each decoder copies the reader's bit
 * register into a BlockBits, refills it ahead of the codes and gives it back on return, so the
 * next block resumes at the right bit. The DC predictor and the count of blocks left in an
 * end-of-band run belong to the caller and carry over, so blocks must be decoded in scan order.
 */
#include "jpeg/decoder/huffman.h"

#include <algorithm>
#include <cstring>

#include "jpeg/decoder/decoder.h"

namespace KAV_ENGINE {

namespace {

constexpr int32_t kInvalidCode = -1;
constexpr int32_t kZeroRun = 0xF0;  // the symbol for sixteen zeros

// The reader's bits, held in registers for the length of a block.
class BlockBits {
  public:
    BlockBits(JpegBitIStream* reader, int32_t* failsToRead)
        : reader_(reader), fails_(failsToRead), bits_(reader->bits), count_(reader->bitCount) {}
    ~BlockBits() {
        // Must come first: readPastEnd looks at the reader, which is out of date until the copies
        // are stored.
        store();
        if (readPastEnd(reader_)) *fails_ = 1;
    }

    // At most 32 bits may be taken after each call.
    void fill() {
        if (count_ >= 32) return;
        if (reader_->next + 4 <= reader_->end) {
            uint32_t word;
            std::memcpy(&word, reader_->window + reader_->next, 4);
            // An FF may be followed by a stuffed zero or start a marker, so such words go to
            // fillBits, as do the last bytes of the window.
            if (!hasByteFF(word)) {
                // Fewer than 32 bits are left, so the shift pushes out used ones only. The swap
                // makes the first byte in the stream the most significant.
                bits_ = bits_ << 32 | __builtin_bswap32(word);
                count_ += 32;
                reader_->next += 4;
                return;
            }
        }
        store();
        fillBits(reader_);
        bits_ = reader_->bits;
        count_ = reader_->bitCount;
    }

    int32_t take(int32_t count) {
        count_ -= count;
        // Bits above count_ are used already and must be masked off. A count of 0 gives 0.
        return static_cast<int32_t>(bits_ >> count_) & ((1 << count) - 1);
    }

    // Refills by itself, since refining a band can take more single bits than one fill() promises.
    int32_t takeOne() {
        if (count_ == 0) fill();
        return take(1);
    }

    void skip(int32_t count) { count_ -= count; }

    // The next Huffman symbol, or kInvalidCode.
    int32_t symbol(const JpegHuffmanDec* table) {
        const int32_t entry = table->entries[bits_ >> (count_ - 8) & 0xFF];
        if (!entry) return longSymbol(table);
        count_ -= entry & 0xFF;
        return entry >> 8;
    }

    int32_t value(int32_t size) { return signedValue(take(size), size); }

    // A short symbol together with its value, as in JpegHuffmanDec::pairs, or 0.
    int32_t pair(const JpegHuffmanDec* table) {
        // Without a pair the entry is 0 and nothing is consumed, so symbol() can read the same
        // bits again.
        const int32_t pair = table->pairs[bits_ >> (count_ - kPairBits) & ((1 << kPairBits) - 1)];
        count_ -= pair & 0xFF;
        return pair;
    }

    void fail() { *fails_ = 1; }

  private:
    int32_t longSymbol(const JpegHuffmanDec* table) {
        const int32_t next = bits_ >> (count_ - 16) & 0xFFFF;
        for (int32_t length = 9; length <= 16; ++length) {
            const int32_t code = next >> (16 - length);
            if (code < table->codeEnd[length]) {
                count_ -= length;
                // Codes of one length start at twice the end of the length before: if codeEnd[8]
                // is 254, the first 9-bit code is 508 and code 510 has index 2.
                const int32_t index = code - 2 * table->codeEnd[length - 1];
                return table->entries[table->valueStart[length] + index] >> 8;
            }
        }
        fail();
        return kInvalidCode;
    }

    void store() {
        reader_->bits = bits_;
        reader_->bitCount = count_;
    }

    JpegBitIStream* reader_;
    int32_t* fails_;
    uint64_t bits_;
    int32_t count_;
};

int32_t decodeDifference(BlockBits& in, const JpegHuffmanDec* dcTable) {
    in.fill();
    const int32_t size = in.symbol(dcTable);
    if (size > 15) in.fail();
    // One fill() is enough: at most 16 bits of code and 15 of value.
    return size > 0 && size <= 15 ? in.value(size) : 0;
}

// Damaged data can push a predictor out of any range.
int32_t wrappingSum(int32_t a, int32_t b) {
    return static_cast<int32_t>(static_cast<uint32_t>(a) + static_cast<uint32_t>(b));
}

// Size 2 with the bits 01 gives 4 + 1 = 5 blocks, the present one included.
int32_t takeEobRun(BlockBits& in, int32_t size) {
    return (1 << size) + in.take(size);
}

}  // namespace

Status JpegDecHuffmanFuncBaseline_decodeHuffman(int16_t block[64], int32_t* failsToRead, int32_t* dcPredictor,
                                                int32_t*, JpegBitIStream* reader, const JpegScanDec*,
                                                const JpegHuffmanDec* dcTable, const JpegHuffmanDec* acTable,
                                                const uint8_t zigzag[80], int32_t limit) {
    // With a limit of 1 only block[0] is written, and the others keep what they held.
    if (limit > 1) std::memset(block, 0, 64 * sizeof(int16_t));
    BlockBits in(reader, failsToRead);
    *dcPredictor = wrappingSum(*dcPredictor, decodeDifference(in, dcTable));
    block[0] = static_cast<int16_t>(*dcPredictor);

    int32_t k = 1;
    for (; k < limit; ++k) {
        in.fill();
        if (const int32_t pair = in.pair(acTable)) {
            // k can reach 63 + 15 = 78 here, which is why zigzag has 80 entries.
            k += pair >> 8 & 15;
            block[zigzag[k]] = static_cast<int16_t>(pair >> 16);
            continue;
        }
        const int32_t symbol = in.symbol(acTable);
        const int32_t size = symbol & 15;
        if (size && symbol > 0) {
            k += symbol >> 4;
            block[zigzag[k]] = static_cast<int16_t>(in.value(size));
        } else if (symbol == kZeroRun) {
            // The loop's own step makes the sixteenth zero.
            k += 15;
        } else {
            return kOk;
        }
    }
    // Coefficients from `limit` on are not stored, but their bits must be passed so that the next
    // block starts at its own code.
    for (; k < 64; ++k) {
        in.fill();
        const int32_t symbol = in.symbol(acTable);
        if (symbol < 0 || (!(symbol & 15) && symbol != kZeroRun)) return kOk;
        k += symbol >> 4;
        in.skip(symbol & 15);
    }
    return kOk;
}

Status JpegDecHuffmanFuncProgressiveFirst_decodeHuffman(int16_t block[64], int32_t* failsToRead,
                                                        int32_t* dcPredictor, int32_t* eobRun,
                                                        JpegBitIStream* reader, const JpegScanDec* scan,
                                                        const JpegHuffmanDec* dcTable,
                                                        const JpegHuffmanDec* acTable,
                                                        const uint8_t zigzag[80], int32_t limit) {
    const int32_t shift = scan->header.shift;
    const int32_t last = scan->header.lastCoefficient;
    int32_t k = scan->header.firstCoefficient;
    BlockBits in(reader, failsToRead);
    if (k == 0) {
        // Only a scan that starts at coefficient 0 clears the block; the others add their band to
        // what earlier scans stored.
        std::memset(block, 0, 64 * sizeof(int16_t));
        *dcPredictor = wrappingSum(*dcPredictor, decodeDifference(in, dcTable) * (1 << shift));
        block[0] = static_cast<int16_t>(*dcPredictor);
        k = 1;
    }
    if (k > last) return kOk;
    if (*eobRun > 0) {
        --*eobRun;
        return kOk;
    }
    for (; k <= last; ++k) {
        in.fill();
        const int32_t symbol = in.symbol(acTable);
        if (symbol < 0) return kOk;
        const int32_t run = symbol >> 4;
        const int32_t size = symbol & 15;
        // Runs of 0 to 14 without a value end the band for one or more blocks; 15 stands for
        // sixteen zeros.
        if (!size && run < 15) {
            *eobRun = takeEobRun(in, run) - 1;
            return kOk;
        }
        k += run;
        if (!size) continue;
        const int32_t value = in.value(size);
        // The value has been read even if it is not stored, which keeps the reader in step.
        if (k < limit) block[zigzag[k]] = static_cast<int16_t>(value * (1 << shift));
    }
    return kOk;
}

Status JpegDecHuffmanFuncProgressiveRefine_decodeHuffman(int16_t block[64], int32_t* failsToRead, int32_t*,
                                                         int32_t* eobRun, JpegBitIStream* reader,
                                                         const JpegScanDec* scan, const JpegHuffmanDec*,
                                                         const JpegHuffmanDec* acTable,
                                                         const uint8_t zigzag[80], int32_t) {
    const int32_t one = 1 << scan->header.shift;
    const int32_t end = scan->header.lastCoefficient + 1;
    int32_t k = scan->header.firstCoefficient;
    BlockBits in(reader, failsToRead);
    const auto refine = [&](int16_t& value) {
        // Moves away from zero: with `one` at 2, 12 becomes 14 and -12 becomes -14.
        if (in.takeOne()) value = static_cast<int16_t>(value > 0 ? value + one : value - one);
    };

    if (k == 0) {
        // The DC value is refined as two's complement, so OR suits negative values too: -8 | 2 is
        // -6.
        if (in.takeOne()) block[0] = static_cast<int16_t>(block[0] | one);
        k = 1;
    }
    for (; k < end && *eobRun == 0; ++k) {
        in.fill();
        // As symbol 0 it gives a run of 1 + 0 = 1, which the tail below uses up on this block.
        const int32_t symbol = std::max(in.symbol(acTable), 0);  // an invalid code ends the band
        int32_t zeros = symbol >> 4;
        int32_t fresh = 0;
        if (symbol & 15) {
            fresh = in.take(1) ? one : -one;
        } else if (zeros < 15) {
            *eobRun = takeEobRun(in, zeros);
            break;
        }
        // Coefficients that are known already are refined on the way and do not count as zeros.
        for (; k < end; ++k) {
            int16_t& value = block[zigzag[k]];
            if (value) {
                refine(value);
            } else if (--zeros < 0) {
                // After a run of sixteen zeros `fresh` is 0: fifteen are passed and the sixteenth
                // is rewritten as 0.
                value = static_cast<int16_t>(fresh);
                break;
            }
        }
    }
    // Within a run no new coefficients appear, but known ones still have a bit each. In a DC scan
    // k equals `end`, and the run stays untouched.
    if (*eobRun > 0 && k < end) {
        for (; k < end; ++k) {
            if (block[zigzag[k]]) refine(block[zigzag[k]]);
        }
        --*eobRun;
    }
    return kOk;
}

}  // namespace KAV_ENGINE
