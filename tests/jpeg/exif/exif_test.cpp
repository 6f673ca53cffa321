/*
 * Exercises the store for Exif tags: setting entries, writing them as a segment and reading such a
 * segment back. A Store holds one Exif per IFD; entries go in by IFD number, while the writer and
 * the reader take the same objects as a list of pointers. The tests compare segments byte for
 * byte, send values round in both byte orders, press against the limits of size and count, and
 * feed the reader damaged copies. Throughout, ifdSize has to stay in step with the entries.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "jpeg/exif/store.h"
#include "jpeg/streams/streams.h"
#include "support/test_env.h"

namespace KAV_ENGINE {
namespace {

class ExifStore : public testing::Test {
  protected:
    struct Store {
        explicit Store(Env* env) {
            for (int32_t i = 0; i < kIfdCount; ++i) {
                construct_Exif(&ifds[i], env);
                Exif_init(&ifds[i], i, kExifEntries);
                list[i] = &ifds[i];
            }
        }
        ~Store() {
            for (Exif& ifd : ifds) destruct_Exif(&ifd);
        }
        Exif ifds[kIfdCount];
        // Points into this object's own ifds, so a Store must not be copied or moved.
        Exif* list[kIfdCount];
    };

    std::vector<uint8_t> written(const Store& from, int32_t bigEndian) {
        // Enough for the largest segment, which is 65535 bytes and the 2 of its marker.
        std::vector<uint8_t> bytes(70000);
        OStreamMemory out;
        construct_OStreamMemory(&out, env);
        OStreamMemory_setMemory(&out, bytes.data(), bytes.data() + bytes.size());
        ExifList_write(from.list, &out, bigEndian);
        bytes.resize(out.tell(&out));
        return bytes;
    }

    // `segment` begins with its marker.
    Status read(Store* into, const std::vector<uint8_t>& segment) {
        IStreamMemory in;
        construct_IStreamMemory(&in, env);
        IStreamMemory_setMemory(&in, segment.data(), segment.data() + segment.size());
        // Skips the marker and the two length bytes; the reader is told the size of the rest
        // instead.
        in.seek(&in, 4);
        return Exif_read(into->list, &thumbnail, &byteOrder, &in, static_cast<int32_t>(segment.size()) - 4);
    }

    Status add(uint32_t type, int32_t count, int32_t ifd = kIfd0, uint32_t tag = 1000) {
        static const uint8_t zeros[70000] = {};
        return Exif_setEntry(store.ifds, ifd, type, tag, zeros, count);
    }

    TestEnv env;
    Store store{env};
    ExifThumbnailInfo thumbnail = {};
    int32_t byteOrder = -1;
};

TEST_F(ExifStore, WritesOneTagByteForByte) {
    const uint16_t upright = 1;
    ASSERT_EQ(kOk, Exif_setEntry(store.ifds, kIfd0, kExifShort, 274, &upright, 1));
    // The length 34 is 2 for itself, 6 for the Exif header, 8 for the TIFF header, 2 for the entry
    // count, 12 for the entry and 4 for the link to the next IFD. Marker and length stay big
    // endian in both versions, and the short stands at the front of its 4 byte field.
    const std::vector<uint8_t> big = {0xFF, 0xE1, 0, 34, 'E', 'x', 'i', 'f', 0, 0,  'M', 'M',
                                      0,    42,   0, 0,  0,   8,   0,   1,   1, 18, 0,   3,
                                      0,    0,    0, 1,  0,   1,   0,   0,   0, 0,  0,   0};
    const std::vector<uint8_t> little = {0xFF, 0xE1, 0, 34, 'E', 'x', 'i', 'f', 0,  0, 'I', 'I',
                                         42,   0,    8, 0,  0,   0,   1,   0,   18, 1, 3,   0,
                                         1,    0,    0, 0,  1,   0,   0,   0,   0,  0, 0,   0};
    EXPECT_EQ(big, written(store, 1));
    EXPECT_EQ(little, written(store, 0));
}

TEST_F(ExifStore, ReadsBackWhatItWrote) {
    uint8_t data[200];
    // No byte is zero, so a text made from this data has no terminator of its own.
    for (int32_t i = 0; i < 200; ++i) data[i] = static_cast<uint8_t>(i + 1);
    for (const int32_t count : {1, 3, 20}) {
        for (uint32_t type = kExifByte; type <= kExifDouble; ++type) {
            const int32_t ifd = static_cast<int32_t>(type) % kIfdCount;
            // Counts are below 100, so no two tags collide: type 3 with count 20 is tag 320.
            ASSERT_EQ(kOk, Exif_setEntry(store.ifds, ifd, type, 100 * type + count, data, count));
        }
    }
    // Set to 0 here, yet the position expected below is the first byte behind the segment, so the
    // writer has to fill in the offset.
    const uint32_t unknown = 0;
    ASSERT_EQ(kOk, Exif_setEntry(store.ifds, kIfd1, kExifLong, kTagThumbnailOffset, &unknown, 1));
    const uint32_t length = 2;
    ASSERT_EQ(kOk, Exif_setEntry(store.ifds, kIfd1, kExifLong, kTagThumbnailLength, &length, 1));

    for (const int32_t bigEndian : {0, 1}) {
        std::vector<uint8_t> segment = written(store, bigEndian);
        EXPECT_EQ(segment.size() - 2, segment[2] << 8 | segment[3]);
        segment.push_back(0xFF);  // the thumbnail
        segment.push_back(0xD8);
        Store copy(env);
        ASSERT_EQ(kOk, read(&copy, segment));
        EXPECT_EQ(bigEndian, byteOrder);
        EXPECT_EQ(2, thumbnail.kind);
        EXPECT_EQ(static_cast<int32_t>(segment.size()) - 2, thumbnail.position);
        EXPECT_EQ(kNotFound, Exif_findExistence(&copy.ifds[kIfd0], kTagExifIfd)) << "links are not handed on";
        for (const int32_t count : {1, 3, 20}) {
            for (uint32_t type = kExifByte; type <= kExifDouble; ++type) {
                const Exif& ifd = copy.ifds[type % kIfdCount];
                const int32_t index = Exif_find(&ifd, 100 * type + count);
                ASSERT_LT(index, ifd.count) << "type " << type;
                const ExifData& entry = ifd.entries[index];
                const uint32_t size = count * ExifDataType_componentSize(type);
                ASSERT_EQ(size, entry.size);
                EXPECT_EQ(0, std::memcmp(data, entry.data, size)) << "type " << type << ", count " << count;
                EXPECT_TRUE(type != kExifAscii || entry.data[size] == 0)
                    << "a text without a terminator gets one";
            }
        }
    }
}

TEST_F(ExifStore, LinksIfdsOnce) {
    // The first entry puts a link into the Exif IFD, which in turn needs a link from IFD 0. Later
    // entries must not repeat them: the Exif IFD ends with its link and one tag, IFD 0 with its
    // link alone.
    ASSERT_EQ(kOk, add(kExifByte, 1, kIfdInteroperability, 1));
    ASSERT_EQ(kOk, add(kExifByte, 1, kIfdInteroperability, 1));
    ASSERT_EQ(kOk, add(kExifByte, 1, kIfdExif, 1));
    EXPECT_EQ(2, store.ifds[kIfdInteroperability].count) << "the same tag again is another entry";
    EXPECT_EQ(2, store.ifds[kIfdExif].count);
    EXPECT_EQ(1, store.ifds[kIfd0].count);
}

TEST_F(ExifStore, RefusesWhatDoesNotFit) {
    EXPECT_EQ(kInvalidArgument, add(13, 1));
    EXPECT_EQ(kInvalidArgument, add(kExifByte, 65536));
    // 0x20000001 * 8 is 0x100000008, which would wrap to a harmless looking 8.
    EXPECT_EQ(kInvalidArgument, add(kExifDouble, 0x20000001)) << "the size passes 32 bits";
    // A segment with one entry takes 34 bytes besides the value, so 65501 bytes of value make
    // 65535, the most that its 16 bit length can tell.
    EXPECT_EQ(kInvalidArgument, add(kExifByte, 65536 - 34));
    EXPECT_EQ(0, store.ifds[kIfd0].ifdSize);
    EXPECT_EQ(kOk, add(kExifByte, 65536 - 35)) << "a segment of 65535 bytes";
    EXPECT_EQ(65535u + 2, written(store, 1).size());

    // A new value that does not fit leaves the old one.
    const uint8_t value = 7;
    EXPECT_EQ(kInvalidArgument,
              Exif_setReEntry(store.ifds, kIfd0, kExifByte, 1000, written(store, 1).data(), 65530));
    EXPECT_EQ(65536u - 35, store.ifds[kIfd0].entries[0].size);
    EXPECT_EQ(kOk, Exif_setReEntry(store.ifds, kIfd0, kExifByte, 1000, &value, 1));
    // A single byte sits in the 12 byte entry itself, so the total falls from 12 + 65501 to 12.
    EXPECT_EQ(12, store.ifds[kIfd0].ifdSize);

    for (int32_t i = 1; i < kExifEntries; ++i) ASSERT_EQ(kOk, add(kExifByte, 1));
    EXPECT_EQ(kInvalidArgument, add(kExifByte, 1));
    // IFD 0 is full by now. The entry and its link go in together or not at all.
    EXPECT_EQ(kInvalidArgument, add(kExifByte, 1, kIfdGps)) << "no room for the link to it";
    EXPECT_EQ(0, store.ifds[kIfdGps].count);
}

// Whatever the bytes are, reading ends in a status code and leaves totals that fit the entries.
TEST_F(ExifStore, SurvivesDamage) {
    for (int32_t i = 0; i < kIfdCount; ++i) {
        // One value that fits into its entry and one of 16 bytes outside it, so that damage hits
        // offsets too.
        ASSERT_EQ(kOk, add(kExifShort, 1, i));
        ASSERT_EQ(kOk, add(kExifRational, 2, i));
    }
    const std::vector<uint8_t> good = written(store, 1);
    const auto expectSound = [&](const std::vector<uint8_t>& segment) {
        Store copy(env);
        read(&copy, segment);
        for (const Exif& ifd : copy.ifds) {
            int32_t size = 0;
            for (int32_t i = 0; i < ifd.count; ++i) size += 12 + exifLongValueBytes(ifd.entries[i].size);
            EXPECT_EQ(size, ifd.ifdSize);
        }
    };
    for (size_t size = 4; size < good.size(); ++size) expectSound({good.begin(), good.begin() + size});
    // Starts behind the marker and the length, which read() skips.
    for (size_t i = 4; i < good.size(); ++i) {
        for (const uint8_t byte : {0x00, 0x01, 0x7F, 0xFF}) {
            std::vector<uint8_t> bad = good;
            bad[i] = byte;
            expectSound(bad);
        }
    }
}

}  // namespace
}  // namespace KAV_ENGINE
