/*
 * Compares what the Huffman coder and its bit writer put out with strings of '0' and '1'. The
 * fixture opens a writer on a stream of chained blocks and loads two tables with luminance codes;
 * a test writes through them and calls bits(), which pads the last byte and reads the whole chain
 * back. As the padding ends up in the stream, a test that goes on closes the stream and opens the
 * writer again first.
 */
#include "jpeg/encoder/huffman.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "jpeg/dct_tables.h"
#include "support/test_env.h"

namespace KAV_ENGINE {
namespace {

class HuffmanEncoder : public testing::Test {
  protected:
    HuffmanEncoder() {
        construct_OStreamBlocks(&stream, env);
        construct_JpegBitOStream(&writer, env);
        JpegBitOStream_open(&writer, &stream);
        for (JpegHuffmanEnc* table : {&dc, &ac}) {
            construct_JpegHuffmanEnc(table, env);
            JpegHuffmanEnc_init(table);
        }
        JpegHuffmanEnc_startLuminanceDC(&dc);
        JpegHuffmanEnc_startLuminanceAC(&ac);
    }
    ~HuffmanEncoder() {
        stream.close(&stream);
        destruct_JpegBitOStream(&writer);
        destruct_JpegHuffmanEnc(&dc);
        destruct_JpegHuffmanEnc(&ac);
    }

    // Everything written so far, in binary.
    std::string bits() {
        JpegBitOStream_fill_code(&writer);
        std::string text;
        for (StreamBlock* block = stream.first; block; block = block->next) {
            for (int32_t i = 0; i < 8 * block->length; ++i) {
                text += block->bytes()[i / 8] >> (7 - i % 8) & 1 ? '1' : '0';
            }
        }
        return text;
    }

    TestEnv env;
    OStreamBlocks stream;
    JpegBitOStream writer;
    JpegHuffmanEnc dc, ac;
};

// The expected codes are those of the standard's example tables.
TEST_F(HuffmanEncoder, CodesRunsAndValues) {
    struct Case {
        const char* name;
        std::vector<std::pair<int32_t, int16_t>> coefficients;  // by place in coding order
        std::string bits;
    };
    const std::string eob = "1010", zrl = "11111111001";
    // A value is coded as its size in bits, then the bits; a negative one has 2^size - 1 added, so
    // -1024 has size 11 and the bits of 1023. A run of 17 zeros is one zrl for 16 and a code for
    // run 1. A value in the last place needs no eob.
    const Case cases[] = {
        {"nothing", {}, "00" + eob},
        {"mean +1",
         {{0, 1}},
         "010"
         "1" +
             eob},
        {"mean -1",
         {{0, -1}},
         "010"
         "0" +
             eob},
        {"mean -1024",
         {{0, -1024}},
         "111111110"
         "01111111111" +
             eob},
        {"first across",
         {{1, 5}},
         "00"
         "100"
         "101" +
             eob},
        {"16 zeros",
         {{17, -1}},
         "00" + zrl +
             "00"
             "0" +
             eob},
        {"17 zeros",
         {{18, 3}},
         "00" + zrl +
             "11011"
             "11" +
             eob},
        {"the last one",
         {{63, 1}},
         "00" + zrl + zrl + zrl +
             "1111111111101011"
             "1"},
    };
    for (const Case& c : cases) {
        int16_t block[64] = {}, predictor = 0;
        for (const auto& [k, value] : c.coefficients) block[kZigzag[k]] = value;
        JpegEncFunc_huffmanEncBaseline(&writer, &predictor, &dc, &ac, block, kZigzag);
        EXPECT_EQ(block[0], predictor);
        // Padded with ones to a byte, and a zero byte behind each byte of ones.
        std::string expected = c.bits + std::string((8 - c.bits.size() % 8) % 8, '1');
        // The inserted zeros form the next group of eight, so the loop passes over them. For the
        // mean of -1024, the bytes FF 3F FA become FF 00 3F FA.
        for (size_t i = 0; i < expected.size(); i += 8) {
            if (expected.compare(i, 8, "11111111") == 0) expected.insert(i + 8, 8, '0');
        }
        EXPECT_EQ(expected, bits()) << c.name;
        stream.close(&stream);
        JpegBitOStream_open(&writer, &stream);
    }
}

TEST_F(HuffmanEncoder, CountsPositionsAsWritten) {
    EXPECT_EQ(0, JpegBitOStream_pos(&writer));
    std::string expected;
    uint32_t seed = 1;
    for (int32_t i = 0; i < 2000; ++i) {
        seed = seed * 1664525 + 1013904223;
        const auto length = static_cast<int32_t>(seed >> 28);
        // Every third code is all ones, to make bytes of ones frequent. Lengths run from 0 to 15,
        // so putting nothing is covered too.
        const uint32_t code = (seed >> 8 | (i % 3 ? 0 : ~0u)) & ((1u << length) - 1);
        BitPacker(&writer).put(code, length);
        for (int32_t bit = length - 1; bit >= 0; --bit) {
            expected += code >> bit & 1 ? '1' : '0';
            const size_t size = expected.size();
            // The position has to count the zero byte as soon as the byte of ones is full.
            if (size % 8 == 0 && expected.compare(size - 8, 8, "11111111") == 0) expected += "00000000";
        }
        if (i % 7 != 0) continue;
        ASSERT_EQ(static_cast<int32_t>(expected.size()), JpegBitOStream_pos(&writer));
    }
    EXPECT_EQ(expected, bits().substr(0, expected.size()));
}

// Wherever the codes are cut, and over the ends of the stream's blocks.
TEST_F(HuffmanEncoder, JoinsPartsBitByBit) {
    constexpr int32_t kCodes = 60000;
    // Code i depends on i alone, so the same codes come out however the range is divided.
    const auto put = [](JpegBitOStream* writer, int32_t from, int32_t to) {
        for (int32_t i = from; i < to; ++i) {
            const uint32_t random = static_cast<uint32_t>(i) * 2654435769u;
            const auto length = static_cast<int32_t>(random >> 28);
            BitPacker(writer).put((i % 3 ? random >> 8 : ~0u) & ((1u << length) - 1), length);
        }
    };
    put(&writer, 0, kCodes);
    const std::string whole = bits();
    stream.close(&stream);
    JpegBitOStream_open(&writer, &stream);

    // Code 0 has no bits, and 50000 to 50000 holds no codes, so those parts are empty. Code 1 has
    // nine bits, which puts the part after it off the byte boundary.
    const int32_t cuts[] = {0, 1, 2, 5, 700, 701, 50000, 50000, 59999, kCodes};
    for (size_t i = 0; i + 1 < std::size(cuts); ++i) {
        OStreamBlocks partStream;
        JpegBitOStream part;
        construct_OStreamBlocks(&partStream, env);
        construct_JpegBitOStream(&part, env);
        JpegBitOStream_open(&part, &partStream);
        put(&part, cuts[i], cuts[i + 1]);
        // Counted in bits, including the zero bytes that the part added at its own byte
        // boundaries. Joining shifts those boundaries, so the result matches the whole only if the
        // zeros are placed anew.
        const int32_t length = JpegBitOStream_pos(&part);
        JpegBitOStream_close(&part);
        JpegBitOStream_append(&writer, &partStream, length);
        destruct_JpegBitOStream(&part);
        partStream.close(&partStream);
    }
    // Compared inside EXPECT_TRUE, so a failure does not print two strings of several hundred
    // thousand characters.
    EXPECT_TRUE(whole == bits());
}

}  // namespace
}  // namespace KAV_ENGINE
