/*
 * Drives Heap2 through its C-style calls and through HeapBlock, mostly on the heap inside a
 * TestEnv. The tests watch the used and free sizes around each request to see how blocks are
 * rounded, split, reused and merged. One long random run and one with four threads look for blocks
 * that overlap. The last tests cover heaps without memory, impossible counts and pointers that
 * must stop the process.
 */
#include "core/heap.h"

#include <gtest/gtest.h>

#include <cstring>
#include <thread>
#include <vector>

#include "support/test_env.h"

namespace KAV_ENGINE {
namespace {

// Reads the used size while the block is still held, so on an otherwise unused heap the result is
// what this one request costs, overhead included.
uint32_t usedBy(Heap2* heap, uint32_t size) {
    void* block = Heap2_malloc(heap, size);
    const uint32_t used = Heap2_getUsedSize(heap);
    Heap2_free(heap, block);
    return used;
}

TEST(Heap, RoundsRequestsToBlocks) {
    TestEnv env;
    // The figures fit 8 bytes of overhead rounded up to a multiple of 16: 8 + 8 = 16 stays at 16,
    // 9 + 8 = 17 takes 32, and 25 + 8 = 33 takes 48. In the panorama column no block is smaller
    // than 32.
    const struct {
        uint32_t request, panorama, others;
    } cases[] = {{1, 32, 16}, {8, 32, 16}, {9, 32, 32}, {24, 32, 32}, {25, 48, 48}};
    for (const auto& c : cases)
        EXPECT_EQ(pick(c.panorama, c.others, c.others), usedBy(env.heap(), c.request));
}

TEST(Heap, ServesUpToItsFreeSize) {
    TestEnv env(1000);
    const uint32_t all = Heap2_getFreeSize(env.heap());
    EXPECT_GE(all, 950u);
    EXPECT_EQ(nullptr, Heap2_malloc(env.heap(), all + 1));
    // Adding 8 bytes of overhead to this size wraps to 7 in 32 bits, so it must be refused before
    // such a sum could pass for a tiny request.
    EXPECT_EQ(nullptr, Heap2_malloc(env.heap(), 0xFFFFFFFF));
    void* block = Heap2_malloc(env.heap(), all);
    ASSERT_NE(nullptr, block);
    EXPECT_EQ(0u, Heap2_getFreeSize(env.heap()));
    Heap2_free(env.heap(), block);
}

TEST(Heap, HandsOutARestTooSmallToSplit) {
    TestEnv env(1000);
    const uint32_t all = Heap2_getFreeSize(env.heap());
    // The rest would be kHeapMinBlock - 16 bytes, too little for a block, so the request is
    // charged for the whole heap. One line further the rest is exactly kHeapMinBlock and is split
    // off.
    EXPECT_EQ(all + 8, usedBy(env.heap(), all - (kHeapMinBlock - 16)));
    EXPECT_EQ(all + 8 - kHeapMinBlock, usedBy(env.heap(), all - kHeapMinBlock));
}

TEST(Heap, PrefersTheBlockFreedLast) {
    TestEnv env;
    void* blocks[4];
    for (void*& block : blocks) block = Heap2_malloc(env.heap(), 100);
    // Blocks 1 and 3 stay in use, which keeps 0 and 2 from merging into one free block.
    Heap2_free(env.heap(), blocks[0]);
    Heap2_free(env.heap(), blocks[2]);
    EXPECT_EQ(blocks[2], Heap2_malloc(env.heap(), 100));
    EXPECT_EQ(blocks[0], Heap2_malloc(env.heap(), 100));
    // The two requests above returned the old addresses of blocks 2 and 0, so the array again
    // names four live blocks and each is freed once.
    for (void* block : blocks) Heap2_free(env.heap(), block);
}

TEST(Heap, ARequestOfNothingTakesNothing) {
    TestEnv env;
    void* nothing = Heap2_malloc(env.heap(), 0);
    EXPECT_NE(nullptr, nothing);
    EXPECT_EQ(nothing, Heap2_malloc(env.heap(), 0));
    EXPECT_EQ(0u, Heap2_getMaxUsedSize(env.heap()));
    // Handed out twice but freed once: no memory stands behind this pointer, so nothing leaks.
    EXPECT_EQ(0, Heap2_free(env.heap(), nothing));
    EXPECT_EQ(0, Heap2_free(env.heap(), nullptr));
}

// Every block keeps its bytes, whatever a caller writes into it, and everything merges back into one block.
TEST(Heap, KeepsBlocksApart) {
    TestEnv env(64 * 1024);
    const uint32_t whole = Heap2_getFreeSize(env.heap());
    struct Block {
        uint8_t* data;
        uint32_t size;
        uint8_t fill;
    };
    std::vector<Block> blocks;
    uint32_t random = 1;
    for (int round = 0; round < 20000; ++round) {
        random = random * 1664525 + 1013904223;
        // The low bits of such a generator repeat after a few steps; the lowest one merely
        // alternates, which would make allocating and freeing take strict turns.
        const uint32_t choice = random >> 8;
        if (choice % 2 == 0 || blocks.empty()) {
            // The lowest bit of choice has already decided to allocate, so it is dropped before
            // the size, 1 to 2000, is drawn.
            const uint32_t size = 1 + choice / 2 % 2000;
            auto* data = static_cast<uint8_t*>(Heap2_malloc(env.heap(), size));
            // A full heap is no error here; later rounds free blocks again.
            if (!data) continue;
            ASSERT_EQ(0u, reinterpret_cast<uintptr_t>(data) % 16);
            blocks.push_back({data, size, static_cast<uint8_t>(choice % 3 ? choice : 0)});
            std::memset(data, blocks.back().fill, size);
        } else {
            // Moving the chosen block to the end lets pop_back remove it without shifting the
            // others.
            std::swap(blocks[choice / 2 % blocks.size()], blocks.back());
            const Block block = blocks.back();
            blocks.pop_back();
            ASSERT_EQ(block.fill, block.data[0]);
            // Comparing the block with itself one byte on proves that its bytes are equal, and the
            // line above ties the first one to fill. A block of size 1 compares nothing.
            ASSERT_EQ(0, std::memcmp(block.data, block.data + 1, block.size - 1));
            Heap2_free(env.heap(), block.data);
        }
    }
    EXPECT_EQ(1, Heap2_checks(env.heap()));
    for (const Block& block : blocks) Heap2_free(env.heap(), block.data);
    EXPECT_EQ(whole, Heap2_getFreeSize(env.heap()));
}

TEST(Heap, ServesSeveralThreads) {
    TestEnv env(64 * 1024);
    std::vector<std::thread> threads;
    for (uint8_t id = 1; id <= 4; ++id) {
        threads.emplace_back([&env, id] {
            for (int i = 0; i < 2000; ++i) {
                // Four blocks of at most 300 bytes fit into 64 KiB many times over, so a refusal
                // would not be for want of room.
                HeapBlock<uint8_t> block(env.heap(), 1 + i % 300);
                ASSERT_TRUE(block);
                std::memset(block.get(), id, 1 + i % 300);
                // Index i % 300 is the last byte of the block, and another id there would mean
                // that two threads share memory.
                ASSERT_EQ(id, block[i % 300]);
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(0u, Heap2_getUsedSize(env.heap()));
}

TEST(Heap, ReportsLeaks) {
    alignas(16) uint8_t buffer[256];
    Heap2 heap;
    ASSERT_EQ(kOk, construct_Heap2(&heap, buffer, sizeof buffer));
    ASSERT_NE(nullptr, Heap2_malloc(&heap, 10));
    // The status reports the block that was not given back, yet the heap is emptied all the same,
    // as the next line shows.
    EXPECT_EQ(kInvalidState, destruct_Heap2(&heap));
    EXPECT_EQ(0u, Heap2_getUsedSize(&heap));
}

TEST(Heap, IsEmptyWithoutABuffer) {
    alignas(16) uint8_t buffer[256];
    const struct {
        void* buffer;
        uint32_t size;
        Status status;
    } cases[] = {{nullptr, 0, kOk},
                 {nullptr, 100, kInvalidArgument},
                 {buffer, 0, kInvalidArgument},
                 {buffer, 7, kInvalidArgument},
                 {buffer, 31, kInvalidArgument}};
    // Even after a refused construction the heap must be in a defined state: it serves nothing,
    // and destruct_Heap2 accepts it.
    for (const auto& c : cases) {
        Heap2 heap;
        EXPECT_EQ(c.status, construct_Heap2(&heap, c.buffer, c.size)) << c.size;
        EXPECT_EQ(nullptr, Heap2_malloc(&heap, 1));
        EXPECT_EQ(0u, Heap2_getFreeSize(&heap));
        EXPECT_EQ(kOk, destruct_Heap2(&heap));
    }
}

TEST(HeapBlock, RefusesCountsThatCannotBe) {
    TestEnv env;
    // The sizes in bytes would wrap to zero: 4 * 2^30 is 2^32, zero in 32 bits, and 4 * 2^62 is
    // 2^64, zero in 64 bits. A count of 0 is valid, since a request of nothing gets a pointer that
    // is not null.
    for (const int64_t count : {int64_t{-1}, int64_t{1} << 30, int64_t{1} << 62}) {
        EXPECT_FALSE(HeapBlock<int32_t>(env.heap(), count)) << count;
    }
    EXPECT_TRUE(HeapBlock<int32_t>(env.heap(), 0));
}

TEST(HeapDeathTest, StopsAtDamage) {
    TestEnv env;
    auto* block = static_cast<uint8_t*>(Heap2_malloc(env.heap(), 100));
    // EXPECT_DEATH runs its statement in a child process, so the heap of this process is unharmed
    // and can still free the block below.
    EXPECT_DEATH(Heap2_free(env.heap(), block + 16), "");
    EXPECT_DEATH(Heap2_free(env.heap(), &env), "");
    Heap2_free(env.heap(), block);
    EXPECT_DEATH(Heap2_free(env.heap(), block), "");
    Heap2 unconstructed = {};
    EXPECT_DEATH(Heap2_malloc(&unconstructed, 1), "");
}

}  // namespace
}  // namespace KAV_ENGINE
