// The bit reader and the Huffman tables by themselves.
#include <cstring>

#include "jpeg/decoding.h"

namespace KAV_ENGINE {
namespace {

// Unread bits lie at the low end of bits, the next one at place bitCount - 1. Refilling comes
// first because the shift needs count bits in the buffer, and the mask then drops the older bits
// above them. The mask is built in 32 bits, so count must stay below 31.
int32_t takeBits(JpegBitIStream* reader, int32_t count) {
    fillBits(reader);
    reader->bitCount -= count;
    return static_cast<int32_t>(reader->bits >> reader->bitCount) & ((1 << count) - 1);
}

// The heap is declared first because stream and reader are constructed with it. data is a copy, so
// the stream's pointers outlive a temporary argument.
struct BitReading {
    explicit BitReading(const Bytes& bytes) : data(bytes) {
        construct_IStreamMemory(&stream, heap);
        IStreamMemory_setMemory(&stream, data.data(), data.data() + data.size());
        construct_JpegBitIStream(&reader, heap);
    }
    ~BitReading() { destruct_JpegBitIStream(&reader); }

    TestEnv heap;
    Bytes data;
    IStreamMemory stream;
    JpegBitIStream reader;
};

// Every third byte is a stuffed FF, so that windows end between an FF and its 0.
TEST(JpegBitIStream, FindsEveryPositionAgain) {
    Bytes data;
    while (data.size() < 3 * kBitWindow) {
        data.insert(data.end(), {static_cast<uint8_t>(data.size() >> 4), 0xFF, 0});
    }
    BitReading in(data);
    JpegBitIStream& reader = in.reader;
    ASSERT_EQ(JpegBitIStream_open(&reader, &in.stream, 0), kOk);
    std::vector<uint64_t> positions;
    std::vector<int32_t> values;
    for (int32_t i = 0; i < 6000; ++i) {
        // The position is noted before the bits are taken, so entry i of both lists belongs
        // together and a later jump can be checked by reading again.
        positions.push_back(JpegBitIStream_pos(&reader));
        values.push_back(takeBits(&reader, 11));
    }
    EXPECT_EQ(positions[1], 11u);
    EXPECT_EQ(positions[2], 24u + 6);  // behind the stuffed byte
    for (const int32_t i : {5999, 0, 2975, 2976, 2977, 2978, 17, 4000}) {
        JpegBitIStream_setPos(&reader, positions[i]);
        EXPECT_EQ(JpegBitIStream_pos(&reader), positions[i]);
        EXPECT_EQ(takeBits(&reader, 11), values[i]) << i;
    }
}

TEST(JpegBitIStream, CountsFillBytesInItsPositions) {
    // A run of FF bytes and the byte that closes it, be it 0 or a restart marker, yields a single
    // FF of data. The position still moves over the whole run: FF FF D0 takes bytes 1 to 3, so the
    // next read starts at byte 4.
    BitReading in({0x12, 0xFF, 0xFF, 0xD0, 0xFF, 0, 0xFF, 0xFF, 0xFF, 0xD1, 0x34});
    ASSERT_EQ(JpegBitIStream_open(&in.reader, &in.stream, 0), kOk);
    for (const auto& [position, byte] :
         {std::pair{0u, 0x12}, {1u, 0xFF}, {4u, 0xFF}, {6u, 0xFF}, {10u, 0x34}}) {
        EXPECT_EQ(JpegBitIStream_pos(&in.reader), 8 * position);
        EXPECT_EQ(takeBits(&in.reader, 8), byte);
    }
}

TEST(JpegBitIStream, SuppliesZerosAfterTheEnd) {
    BitReading in({0xAB, 0xCD});
    ASSERT_EQ(JpegBitIStream_open(&in.reader, &in.stream, 0), kOk);
    EXPECT_EQ(takeBits(&in.reader, 16), 0xABCD);
    EXPECT_FALSE(readPastEnd(&in.reader));
    EXPECT_EQ(JpegBitIStream_pos(&in.reader), 16u);
    EXPECT_EQ(takeBits(&in.reader, 8), 0);
    EXPECT_TRUE(readPastEnd(&in.reader));
    EXPECT_EQ(JpegBitIStream_open(&in.reader, &in.stream, 0), kBadStream);
    EXPECT_EQ(JpegBitIStream_open(&in.reader, nullptr, 0), kInvalidArgument);
}

TEST(JpegHuffmanDec, PlacesShortAndLongCodes) {
    // The luminance DC table of the JPEG standard: lengths 2 to 9.
    const uint8_t counts[16] = {0, 1, 5, 1, 1, 1, 1, 1, 1};
    const uint8_t symbols[12] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11};
    JpegHuffmanDec table;
    construct_JpegHuffmanDec(&table, nullptr);
    ASSERT_EQ(JpegHuffmanDec_init(&table, counts, symbols), kOk);
    // An entry holds the code length in its low byte and the symbol above it. The next eight bits
    // are the index, so a short code owns every index that begins with it: 00 ends at 0x3F and 010
    // starts at 0x40.
    EXPECT_EQ(table.entries[0x3F], 2 | 0 << 8);  // 00
    EXPECT_EQ(table.entries[0x40], 3 | 1 << 8);  // 010
    EXPECT_EQ(table.entries[0xFE], 8 | 10 << 8);
    // Eight ones begin only the nine-bit code 111111110. The direct entry is therefore 0, and the
    // symbol follows the 256 direct entries, which makes 257.
    EXPECT_EQ(table.entries[0xFF], 0);
    EXPECT_EQ(table.entryCount, 257);
    EXPECT_EQ(table.entries[table.valueStart[9]], 9 | 11 << 8);

    // A single one-bit code leaves room for two codes of two bits, so three cannot fit.
    const uint8_t tooMany[16] = {1, 3};
    EXPECT_EQ(JpegHuffmanDec_init(&table, tooMany, symbols), kBadStream);
}

TEST(JpegDecHuffman, DecodesBlocks) {
    // DC: 0 is category 0, 10 category 4. AC: 0 ends the block, 10 is a run of 15 and a value of one bit, 110
    // sixteen zeros.
    const uint8_t dcCounts[16] = {1, 1}, dcSymbols[] = {0, 4};
    const uint8_t acCounts[16] = {1, 1, 1}, acSymbols[] = {0x00, 0xF1, 0xF0};
    JpegHuffmanDec dc, ac;
    construct_JpegHuffmanDec(&dc, nullptr);
    construct_JpegHuffmanDec(&ac, nullptr);
    JpegHuffmanDec_init(&dc, dcCounts, dcSymbols);
    JpegHuffmanDec_init(&ac, acCounts, acSymbols);
    uint8_t zigzag[80];
    // The order is left as it is. Entries 64 to 79 repeat 63, so an index up to sixteen past the
    // last coefficient still names a place in the block.
    for (int32_t k = 0; k < 80; ++k) zigzag[k] = std::min(k, 63);

    // -10, then coefficient 16 is 1; then 0 and an end; then a code that does not exist.
    BitReading in({0b10'0101'10, 0b1'0'0'0'10'11, 0b11'111111, 0xFF, 0});
    ASSERT_EQ(JpegBitIStream_open(&in.reader, &in.stream, 0), kOk);
    int16_t block[64];
    std::memset(block, 0x55, sizeof(block));
    int32_t fails = 0, predictor = 0, eobRun = 0;
    const auto decode = [&](int32_t limit) {
        JpegDecHuffmanFuncBaseline_decodeHuffman(block, &fails, &predictor, &eobRun, &in.reader, nullptr, &dc,
                                                 &ac, zigzag, limit);
    };
    decode(64);
    // The four bits 0101 are 5, which is below 8 and so stands for 5 - 15 = -10.
    EXPECT_EQ(block[0], -10);
    EXPECT_EQ(block[16], 1);
    for (int32_t i = 1; i < 64; ++i) EXPECT_EQ(block[i], i == 16);
    // Category 0 adds nothing to the predictor, so the -10 of the first block comes back.
    decode(3);
    EXPECT_EQ(block[0], -10);
    EXPECT_EQ(block[1], 0);
    EXPECT_EQ(fails, 0);
    decode(64);
    EXPECT_NE(fails, 0);
}

}  // namespace
}  // namespace KAV_ENGINE
