#include "jpeg/streams/streams.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "jpeg/streams/file_streams.h"
#include "support/test_env.h"

namespace KAV_ENGINE {
namespace {

TEST(Streams, NumbersInBothByteOrders) {
    TestEnv env;
    struct Case {
        Status (*write)(OStream*, const void*);
        Status (*read)(IStream*, void*);
        uint64_t value;
        std::vector<uint8_t> bytes;
    };
    const Case cases[] = {
        {OStream_write16BE, IStream_read16BE, 0x1234, {0x12, 0x34}},
        {OStream_write16LE, IStream_read16LE, 0x1234, {0x34, 0x12}},
        {OStream_write32BE, IStream_read32BE, 0x11223344, {0x11, 0x22, 0x33, 0x44}},
        {OStream_write32LE, IStream_read32LE, 0x11223344, {0x44, 0x33, 0x22, 0x11}},
        {OStream_write64BE, IStream_read64BE, 0x0102030405060708, {1, 2, 3, 4, 5, 6, 7, 8}},
        {OStream_write64LE, IStream_read64LE, 0x0102030405060708, {8, 7, 6, 5, 4, 3, 2, 1}},
    };
    for (const Case& c : cases) {
        std::vector<uint8_t> bytes(c.bytes.size());
        OStreamMemory out;
        construct_OStreamMemory(&out, env);
        OStreamMemory_setMemory(&out, bytes.data(), bytes.data() + bytes.size());
        EXPECT_EQ(kOk, c.write(&out, &c.value));
        EXPECT_EQ(c.bytes, bytes);
        EXPECT_EQ(kBadStream, c.write(&out, &c.value)) << "the memory is full";
        destruct_OStreamMemory(&out);

        IStreamMemory in;
        construct_IStreamMemory(&in, env);
        IStreamMemory_setMemory(&in, bytes.data(), bytes.data() + bytes.size());
        uint64_t value = 0;
        c.read(&in, &value);
        EXPECT_EQ(c.value, value);
        c.read(&in, &value);
        EXPECT_EQ(0u, value) << "bytes behind the end count as 0";
    }
}

TEST(Streams, MemoryEndsWhereItEnds) {
    TestEnv env;
    uint8_t bytes[10] = {};
    OStreamMemory out;
    construct_OStreamMemory(&out, env);
    OStreamMemory_setMemory(&out, bytes, bytes + 10);
    EXPECT_EQ(kOk, OStreamMemory_open(&out, "a"));
    EXPECT_EQ(10, out.write(&out, "0123456789abcdef", 16));
    EXPECT_EQ(kBadStream, out.failure);
    EXPECT_EQ(kBadStream, out.seek(&out, 11));
    EXPECT_EQ(kOk, out.seek(&out, 4));
    EXPECT_EQ(kOk, OStreamMemory_open(&out, "a")) << "rewinds and keeps the content";
    EXPECT_EQ(0, out.tell(&out));
    EXPECT_EQ(bytes + 10, out.highWater);
    destruct_OStreamMemory(&out);

    IStreamMemory in;
    construct_IStreamMemory(&in, env);
    IStreamMemory_setMemory(&in, bytes, bytes + 10);
    in.seek(&in, 20);
    EXPECT_EQ(10, in.tell(&in));
    EXPECT_EQ(0, in.read(&in, bytes, 1));
}

std::string contentOf(const OStreamBlocks& stream) {
    std::string content;
    for (StreamBlock* block = stream.first; block; block = block->next) {
        content.append(reinterpret_cast<const char*>(block->bytes()), block->length);
    }
    return content;
}

TEST(Streams, BlocksGrowJoinAndTakeCorrections) {
    TestEnv env;
    OStreamBlocks a, b;
    construct_OStreamBlocks(&a, env);
    construct_OStreamBlocks(&b, env);
    std::string expected(100000, 'a');
    EXPECT_EQ(100000, a.write(&a, expected.data(), 100000));
    EXPECT_EQ(3, b.write(&b, "bbb", 3));
    OStreamBlocks_append(&a, &b);
    EXPECT_EQ(4, a.write(&a, "cccc", 4));
    EXPECT_EQ(100007, a.tell(&a));

    EXPECT_EQ(kOk, a.seek(&a, 99998));  // over the seam of the two
    EXPECT_EQ(6, a.write(&a, "------", 6));
    EXPECT_EQ(kBadStream, a.seek(&a, 100008));
    expected = expected.substr(0, 99998) + "------ccc";
    EXPECT_EQ(expected, contentOf(a));
    EXPECT_EQ(100007, a.size);

    std::vector<char> copy(expected.size());
    OStreamMemory out;
    construct_OStreamMemory(&out, env);
    OStreamMemory_setMemory(&out, copy.data(), copy.data() + copy.size());
    EXPECT_EQ(kOk, OStreamBlocks_writeTo(&a, &out));
    EXPECT_EQ(expected, std::string(copy.begin(), copy.end()));
    out.seek(&out, 1);
    EXPECT_EQ(kBadStream, OStreamBlocks_writeTo(&a, &out));
    destruct_OStreamMemory(&out);
    a.close(&a);

    std::string tooMuch(20 << 20, 'x');
    EXPECT_LT(a.write(&a, tooMuch.data(), 20 << 20), 20 << 20);
    EXPECT_EQ(kOutOfMemory, a.failure);
    a.close(&a);
}

// A file in memory that notes how it was used.
struct Disk {
    std::string file;
    std::string calls;  // o, c, r, w, s
    size_t position = 0;
    size_t room = SIZE_MAX;
    bool refusesToOpen = false;

    static Disk* of(void* context) { return static_cast<Disk*>(context); }
    Disk* note(char call) {
        calls += call;
        return this;
    }
    static kavori_JpegRovel_Callback callbacks(Disk* disk) {
        kavori_JpegRovel_Callback table = IF_JpegRovel_STD_CALLBACK;
        table.userContext = disk;
        table.createHandle = [](void* context, void*) -> void* { return context; };
        table.destroyHandle = [](void*, void*) {};
        table.open = [](void* context, const char*, const char* mode, void*, int32_t) {
            Disk* disk = of(context)->note('o');
            disk->position = 0;
            if (*mode == 'w') disk->file.clear();
            return disk->refusesToOpen ? -1 : 0;
        };
        table.close = [](void* context, void*) { return of(context)->note('c') ? 0 : 0; };
        table.seek = [](void* context, void*, int32_t offset) {
            of(context)->note('s')->position = offset;
            return 0;
        };
        table.read = [](void* context, void* buffer, int32_t count, void*) {
            Disk* disk = of(context)->note('r');
            const size_t delivered = disk->file.copy(static_cast<char*>(buffer), count, disk->position);
            disk->position += delivered;
            return static_cast<int32_t>(delivered);
        };
        table.write = [](void* context, const void* buffer, int32_t count, void*) {
            Disk* disk = of(context)->note('w');
            const size_t accepted =
                std::min<size_t>(count, disk->room - std::min(disk->room, disk->position));
            disk->file.resize(std::max(disk->file.size(), disk->position + accepted));
            disk->file.replace(disk->position, accepted, static_cast<const char*>(buffer), accepted);
            disk->position += accepted;
            return static_cast<int32_t>(accepted);
        };
        return table;
    }
};

class FileStreams : public testing::Test {
  protected:
    FileStreams() { static_cast<Env*>(env)->extra = Disk::callbacks(&disk); }
    Disk disk;
    TestEnv env;
};

TEST_F(FileStreams, ReadThroughOneBuffer) {
    for (int32_t i = 0; i < 40000; ++i) disk.file += static_cast<char>(i * i >> 7);
    for (const int32_t mode : {0, 1}) {
        disk.calls.clear();
        std::vector<uint8_t> block(30000);
        IStreamFile in;
        construct_IStreamFile(&in, env);
        EXPECT_EQ(kOk, IStreamFile_setMode(&in, mode));
        EXPECT_EQ(mode == 1 ? kOk : kInvalidState, IStreamFile_setBuffer(&in, block.data(), 30000));
        ASSERT_EQ(kOk, IStreamFile_open(&in, "a"));
        const auto expectAt = [&](int32_t position, int32_t count) {
            std::string bytes(count, 0);
            in.seek(&in, position);
            const int32_t delivered = in.read(&in, bytes.data(), count);
            EXPECT_EQ(disk.file.substr(position, count), bytes.substr(0, delivered));
        };
        expectAt(0, 10);
        expectAt(10, 6);
        expectAt(2, 4);
        EXPECT_EQ("or", disk.calls) << "mode " << mode;
        expectAt(100, 20000);
        expectAt(29990, 20);  // over the end of the compound block
        expectAt(39990, 20);
        expectAt(39999, 5);
        destruct_IStreamFile(&in);
    }
}

TEST_F(FileStreams, WriteInOrderAndBack) {
    OStreamFile out;
    construct_OStreamFile(&out, env);
    ASSERT_EQ(kOk, OStreamFile_open(&out, "a"));
    const std::string hundred(100, 'a'), large(40000, 'b');
    out.write(&out, hundred.data(), 100);
    out.seek(&out, 50);
    out.write(&out, "----------", 10);
    EXPECT_EQ("o", disk.calls) << "still buffered";
    out.seek(&out, 100);
    out.write(&out, large.data(), 40000);
    out.seek(&out, 4);
    out.write(&out, "++", 2);
    out.seek(&out, 40100);
    for (int32_t i = 0; i < 20000; ++i) out.write(&out, "c", 1);
    EXPECT_EQ(60100, out.tell(&out));
    EXPECT_EQ(kOk, destruct_OStreamFile(&out));
    std::string expected = hundred + large + std::string(20000, 'c');
    expected.replace(50, 10, "----------").replace(4, 2, "++");
    EXPECT_EQ(expected, disk.file);
}

TEST_F(FileStreams, TellOfLostBytes) {
    disk.room = 20000;
    const std::string bytes(10000, 'a');
    for (const int32_t count : {2, 3}) {
        OStreamFile out;
        construct_OStreamFile(&out, env);
        ASSERT_EQ(kOk, OStreamFile_open(&out, "a"));
        for (int32_t i = 0; i < count; ++i) out.write(&out, bytes.data(), 10000);
        EXPECT_EQ(count == 2 ? kOk : kBadStream, destruct_OStreamFile(&out)) << count;
    }
    disk.refusesToOpen = true;
    OStreamFile out;
    construct_OStreamFile(&out, env);
    EXPECT_EQ(kBadStream, OStreamFile_open(&out, "a"));
    EXPECT_EQ(kBadStream, OStreamFile_open(&out, "a")) << "a failed name is forgotten";
    EXPECT_EQ(0, out.write(&out, "a", 1));
    EXPECT_EQ(kBadStream, destruct_OStreamFile(&out));
}

}  // namespace
}  // namespace KAV_ENGINE
