/*
 * Tests the index that lets a JPEG be decoded from the middle: for each scan and group of MCUs it
 * holds a bit position and the decoder state needed there. A map is filled either by a recording
 * decoder or by hand, written to bytes, read into a second map and then used for decoding or
 * written again. Filling by hand has a fixed order: init, scan positions, MCU groups, begin, then
 * one saved state after another. The last test asks a map which bytes of the file cover a
 * rectangle.
 */
#include "jpeg/decoder/map.h"

#include <algorithm>

#include "jpeg/decoding.h"

namespace KAV_ENGINE {
namespace {

// The buffer has a fixed 16384 bytes, which a map under test must not exceed. The stream's final
// position tells how many were used, so it is asked before the stream is destructed.
Bytes writeMap(Env* env, const JpegMap* map) {
    Bytes bytes(1 << 14);
    OStreamMemory stream;
    construct_OStreamMemory(&stream, env);
    OStreamMemory_setMemory(&stream, bytes.data(), bytes.data() + bytes.size());
    EXPECT_EQ(JpegMap_write(map, &stream), kOk);
    bytes.resize(OStreamMemory_tell(&stream));
    destruct_OStreamMemory(&stream);
    return bytes;
}

// The status is returned rather than checked, since some callers feed broken bytes and expect a
// failure. The map must already be constructed and may have been read into before.
Status readMap(Env* env, JpegMap* map, const Bytes& bytes) {
    IStreamMemory stream;
    construct_IStreamMemory(&stream, env);
    IStreamMemory_setMemory(&stream, bytes.data(), bytes.data() + bytes.size());
    return JpegMap_read(map, &stream);
}

// Records an index while the picture is decoded, stores it, and fetches MCUs in any order with it.
TEST(JpegMap, LeadsToEveryMcu) {
    for (const char* name : {"444", "420_restart", "grey_restart_blocks", "progressive",
                             "progressive_restart", "separate_scans", "two_scans", "luma_dc_first"}) {
        for (const auto& [groupFactor, fillBytes] : {std::pair{1, 0}, {1, 2}, {3, 0}, {100, 0}}) {
            SCOPED_TRACE(testing::Message()
                         << name << ", group factor " << groupFactor << ", fill " << fillBytes);
            Decoding decoding(withFillBytes(testData(name), fillBytes));
            JpegDec* dec = &decoding.dec;
            JpegMap recorded, map;
            construct_JpegMap(&recorded, decoding.env);
            construct_JpegMap(&map, decoding.env);
            ScopedImage whole(decoding.env);
            ASSERT_EQ(whole.init(kRgb888, kTestWidth, kTestHeight), kOk);
            ASSERT_EQ(decoding.open(kDecodePixels | kRecordMap, &recorded, groupFactor), kOk);
            ASSERT_EQ(JpegDec_begin(dec, kRgb888, 0, 0), kOk);
            ASSERT_EQ(JpegDec_read(dec, whole, 0, 0), kOk);
            // The map passes through its stored form, so the second decoding depends on what was
            // written and not on the recorded object.
            ASSERT_EQ(readMap(decoding.env, &map, writeMap(decoding.env, &recorded)), kOk);

            ScopedImage image(decoding.env);
            ASSERT_EQ(image.init(kRgb888, kTestWidth, kTestHeight), kOk);
            ASSERT_EQ(decoding.open(kDecodePixels | kReadMap, &map, 0), kOk);
            ASSERT_EQ(JpegDec_begin(dec, kRgb888, 0, 0), kOk);
            const int32_t count = dec->picture.mcusPerRow * dec->picture.mcuRows;
            for (int32_t i = 0; i < count; ++i) {
                // Every MCU is reached because 17 has no factor in common with count. With a count
                // divisible by 17 the steps would repeat early and leave MCUs out.
                const int32_t mcu = i * 17 % count;  // back and forth; none is left out
                ASSERT_EQ(JpegDec_readMCU(dec, image, 0, 0, mcu % dec->picture.mcusPerRow,
                                          mcu / dec->picture.mcusPerRow),
                          kOk);
            }
            EXPECT_EQ(pixelsOf(image), pixelsOf(whole));

            // The picture is cleared so that pixels from the loop above cannot make the comparison
            // of the rectangle succeed.
            std::fill_n(image->plane0, kTestWidth * kTestHeight * 3, 0);
            // Left, top, right and bottom, the last two exclusive. Columns 20 to 29 are bytes 60
            // to 89 of an RGB row.
            const JpegDecRect area = {20, 10, 30, 20};
            ASSERT_EQ(JpegDec_readMCUs(dec, image, 0, 0, &area), kOk);
            for (int32_t y = area.y0; y < area.y1; ++y) {
                EXPECT_TRUE(std::equal(rowOf(image, y) + 60, rowOf(image, y) + 90, rowOf(whole, y) + 60))
                    << y;
            }
            destruct_JpegMap(&recorded);
            destruct_JpegMap(&map);
        }
    }
}

struct Group {
    uint32_t position;
    int16_t dc;
    uint32_t eobRun;
    Bytes bytes;  // position of both scans, DC of the first, end-of-band run of the second
};

// Every value takes the shortest form that can hold it.
TEST(JpegMap, StoresDifferencesBriefly) {
    // Positions and DC values are stored as differences from the group before, end-of-band runs as
    // they are. The largest pattern of a short form announces the next longer one: a position
    // difference of 65535 becomes FF FF and then four bytes. For DC the mark is the lowest value:
    // 1 - (-127) = 128 does not fit a signed byte, so 80 is followed by 00 80. The step to -32767
    // is -32768, itself the mark of the two-byte form, and needs all three.
    const Group groups[] = {
        {65534, -127, 254, {0xFF, 0xFE, 0x81, 0xFF, 0xFE, 254}},
        {65534 + 65535,
         1,
         255,
         {0xFF, 0xFF, 0, 0, 0xFF, 0xFF, 0x80, 0, 0x80, 0xFF, 0xFF, 0, 0, 0xFF, 0xFF, 0xFF, 0, 0xFF}},
        {131070,
         -32767,
         65535,
         {0, 1, 0x80, 0x80, 0x00, 0xFF, 0xFF, 0x80, 0x00, 0, 1, 0xFF, 0xFF, 0xFF, 0, 0, 0xFF, 0xFF}},
    };
    TestEnv heap;
    JpegMap map, copy;
    construct_JpegMap(&map, heap);
    construct_JpegMap(&copy, heap);
    // 24 by 8 pixels in MCUs of 8 by 8 make three MCUs, and with one MCU to a group each entry of
    // groups fills one.
    JpegMap_init(&map, 24, 8, 8, 8, 1);
    // Groups cannot be allocated before the scans are known. The refusal leaves the map usable,
    // and the same call succeeds further down.
    ASSERT_EQ(JpegMap_allocMCUGroup(&map, 1), kInvalidState);
    ASSERT_EQ(JpegMap_allocScanPos(&map, 2), kOk);
    EXPECT_EQ(JpegMap_addScanPos(&map, 0x11223344), kOk);
    EXPECT_EQ(JpegMap_addScanPos(&map, 5), kOk);
    EXPECT_EQ(JpegMap_addScanPos(&map, 6), kInvalidState);
    ASSERT_EQ(JpegMap_allocMCUGroup(&map, 1), kOk);
    JpegMap_begin(&map, nullptr);
    Bytes expected = {'J', 'P', 'M', '1',  0,    0,    0,    24, 0, 0, 0, 8, 8, 8, 1, 0,
                      0,   0,   2,   0x11, 0x22, 0x33, 0x44, 0,  0, 0, 5, 0, 0, 0, 1};
    for (const Group& group : groups) {
        const int16_t predictors[3] = {group.dc, 0, 0};
        const uint32_t eobRuns[2] = {0, group.eobRun};
        JpegMap_saveState4Enc(&map, group.position, predictors, eobRuns);
        expected.insert(expected.end(), group.bytes.begin(), group.bytes.end());
    }
    const Bytes bytes = writeMap(heap, &map);
    EXPECT_EQ(bytes, expected);

    ASSERT_EQ(readMap(heap, &copy, bytes), kOk);
    EXPECT_EQ(writeMap(heap, &copy), bytes);
    EXPECT_EQ(JpegMap_scanPos(&copy, 0), 0x11223344);
    EXPECT_EQ(JpegMap_scanPos(&copy, 2), -1);

    // A file that ends early, or says what cannot be.
    for (size_t length = 0; length < bytes.size(); ++length) {
        // Every shorter prefix has to fail, from no bytes at all to all but the last one.
        EXPECT_TRUE(failed(readMap(heap, &copy, Bytes(bytes.begin(), bytes.begin() + length)))) << length;
    }
    // These are the low bytes of width and height, the MCU's width and height, the number of
    // components, and the low bytes of the scan count and the group size. Each is the only nonzero
    // byte of its field, so clearing it makes the whole field zero.
    for (const size_t zeroed : {7, 11, 12, 13, 14, 18, 30}) {
        Bytes bad = bytes;
        bad[zeroed] = 0;
        EXPECT_EQ(readMap(heap, &copy, bad), kBadStream) << zeroed;
    }
    destruct_JpegMap(&copy);
    destruct_JpegMap(&map);
}

TEST(JpegMap, KnowsWhichBytesARectangleNeeds) {
    TestEnv heap;
    JpegMap map;
    construct_JpegMap(&map, heap);
    JpegMap_init(&map, 32, 64, 8, 8, 3);
    JpegMap_allocScanPos(&map, 1);
    JpegMap_addScanPos(&map, 0);
    ASSERT_EQ(JpegMap_allocMCUGroup(&map, 4), kOk);  // one for each MCU row
    JpegMap_begin(&map, nullptr);
    const int16_t predictors[3] = {};
    // Positions are given in bits but asked for in bytes. A group begins every 4 * 800 = 3200
    // bits, or 400 bytes, so row 2 starts at byte 800 and row 5 at byte 2000.
    for (uint32_t mcu = 0; mcu < 32; ++mcu) JpegMap_saveState4Enc(&map, 800 * mcu, predictors, nullptr);
    uint32_t start = 0, end = 0;
    const int32_t middle[4] = {8, 17, 16, 24};
    EXPECT_EQ(JpegMap_getPosition(&map, middle, &start, &end), kOk);
    EXPECT_EQ(start, 800u);  // row 2
    EXPECT_EQ(end, 2000u);   // the group after the next
    // The rectangle is cut to the picture. No group follows the last one to mark an end, so the
    // largest 32-bit integer stands for everything up to the end of the file.
    const int32_t outside[4] = {-5, -5, 1000, 1000};
    EXPECT_EQ(JpegMap_getPosition(&map, outside, &start, &end), kOk);
    EXPECT_EQ(start, 0u);
    EXPECT_EQ(end, 0x7FFFFFFFu);
    destruct_JpegMap(&map);
}

}  // namespace
}  // namespace KAV_ENGINE
