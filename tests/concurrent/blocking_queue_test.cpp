/*
 * Tests LinkedBlockingQueue for its order, its limits and the hand-over between threads. The
 * fixture only constructs the queue, so each test initialises it with the capacity that it needs.
 * The destructor expects kOk, which a queue that still holds an item doesn't give, so every test
 * has to end with an empty one. The queue carries pointers into the fixture's array, and it is
 * mostly these addresses that are compared.
 */
#include "concurrent/blocking_queue.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "support/test_env.h"

namespace KAV_ENGINE {
namespace {

class BlockingQueueTest : public testing::Test {
  protected:
    BlockingQueueTest() { construct_LinkedBlockingQueue(&queue, env); }
    ~BlockingQueueTest() override { EXPECT_EQ(kOk, destruct_LinkedBlockingQueue(&queue)); }

    TestEnv env;
    LinkedBlockingQueue queue;
    int32_t items[1000];
};

TEST_F(BlockingQueueTest, KeepsTheOrderWhileItsNodesGoRound) {
    ASSERT_EQ(kOk, LinkedBlockingQueue_init(&queue, 3));
    int32_t in = 0;
    int32_t out = 0;
    while (in < 1000) {
        // The batch size is fixed when the loop starts: 1 at in = 0, 2 at in = 1, 1 again at in =
        // 3. Batches of 1 and 2 stay within the capacity of 3, so no offer may be refused.
        for (int32_t wanted = in % 3 + 1; wanted > 0 && in < 1000; --wanted) {
            ASSERT_EQ(1, LinkedBlockingQueue_offer(&queue, &items[in++]));
        }
        while (out < in) ASSERT_EQ(&items[out++], LinkedBlockingQueue_poll(&queue));
    }
    EXPECT_EQ(nullptr, LinkedBlockingQueue_poll(&queue));
}

TEST_F(BlockingQueueTest, GivesUpAtItsBounds) {
    EXPECT_EQ(0, LinkedBlockingQueue_getCapacity(&queue));
    EXPECT_EQ(0, LinkedBlockingQueue_put(&queue, items)) << "not initialised";
    EXPECT_EQ(nullptr, LinkedBlockingQueue_take(&queue)) << "not initialised";
    // A failed init leaves the queue uninitialised, as the refused offer shows, and doesn't
    // prevent the successful init further down.
    EXPECT_EQ(kInvalidArgument, LinkedBlockingQueue_init(&queue, 0));
    EXPECT_EQ(kOutOfMemory, LinkedBlockingQueue_init(&queue, 1 << 30));
    EXPECT_EQ(0, LinkedBlockingQueue_offer(&queue, items));

    ASSERT_EQ(kOk, LinkedBlockingQueue_init(&queue, 1));
    // Null can't be an item, since it is what an empty queue returns.
    EXPECT_EQ(0, LinkedBlockingQueue_offer(&queue, nullptr));
    // A negative time is accepted and ends like one that runs out.
    EXPECT_EQ(nullptr, LinkedBlockingQueue_pollMillis(&queue, -5));
    EXPECT_EQ(nullptr, LinkedBlockingQueue_pollMillis(&queue, 5));
    // Takes the only place, so the three offers after it have to be refused.
    EXPECT_EQ(1, LinkedBlockingQueue_put(&queue, items));
    EXPECT_EQ(0, LinkedBlockingQueue_offer(&queue, items));
    EXPECT_EQ(0, LinkedBlockingQueue_offerMillis(&queue, items, -5));
    EXPECT_EQ(0, LinkedBlockingQueue_offerMillis(&queue, items, 5));

    // The refusal must leave the queue working: the take after it still gets the item, and the
    // fixture's destructor then succeeds.
    EXPECT_EQ(kInvalidState, destruct_LinkedBlockingQueue(&queue)) << "an item is queued";
    EXPECT_EQ(items, LinkedBlockingQueue_take(&queue));
    EXPECT_EQ(-1, LinkedBlockingQueue_size(nullptr));
    EXPECT_EQ(544, LinkedBlockingQueue_getBufferSize(64));
}

TEST_F(BlockingQueueTest, HandsEveryItemFromManyThreadsToMany) {
    // Two places for 1000 items, so that producers and consumers often have to wait for each
    // other.
    ASSERT_EQ(kOk, LinkedBlockingQueue_init(&queue, 2));
    for (int32_t& item : items) item = 0;
    std::vector<std::thread> threads;
    for (int32_t part = 0; part < 2; ++part) {
        threads.emplace_back([this, part] {
            // One producer takes the even indices and the other the odd ones, 500 each.
            for (int32_t i = part; i < 1000; i += 2) LinkedBlockingQueue_put(&queue, &items[i]);
        });
        threads.emplace_back([this] {
            // The two consumers take exactly the 1000 items that are put, so none is left waiting.
            // A lost item would keep its 0, and one handed out twice would show 2.
            for (int32_t i = 0; i < 500; ++i) ++*static_cast<int32_t*>(LinkedBlockingQueue_take(&queue));
        });
    }
    for (std::thread& thread : threads) thread.join();
    for (const int32_t item : items) ASSERT_EQ(1, item);
}

}  // namespace
}  // namespace KAV_ENGINE
