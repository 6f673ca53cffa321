#include "containers/priority_queue.h"

#include <gtest/gtest.h>

#include <vector>

#include "support/test_env.h"

namespace KAV_ENGINE {
namespace {

struct Node {
    int32_t key;
    int32_t payload;
};

std::vector<int32_t> sorted(const std::vector<int32_t>& keys, ElementCompare compare) {
    TestEnv env;
    PriorityQueue queue;
    construct_PriorityQueue(&queue, env, sizeof(Node));
    PriorityQueue_setElementFunc(&queue, nullptr, nullptr, nullptr, nullptr, compare);
    for (const int32_t key : keys) {
        const Node node = {key, -key};
        EXPECT_EQ(kOk, PriorityQueue_add(&queue, &node));
    }
    std::vector<int32_t> result;
    while (queue.list.size > 0) {
        const auto* front = static_cast<const Node*>(PriorityQueue_front(&queue));
        EXPECT_EQ(-front->key, front->payload);
        result.push_back(front->key);
        EXPECT_EQ(kOk, PriorityQueue_pop(&queue));
    }
    EXPECT_EQ(kInvalidState, PriorityQueue_pop(&queue));
    destruct_PriorityQueue(&queue);
    return result;
}

TEST(PriorityQueue, GivesTheGreatestFirst) {
    EXPECT_EQ((std::vector<int32_t>{9, 9, 5, 3, 1}), sorted({5, 1, 9, 3, 9}, nullptr));
    const auto smallestFirst = [](const void* a, const void* b, int32_t, void*) -> int32_t {
        return static_cast<const Node*>(a)->key <= static_cast<const Node*>(b)->key ? 0 : -1;
    };
    EXPECT_EQ((std::vector<int32_t>{-4, 1, 3, 5, 9, 9}), sorted({5, 1, 9, 3, -4, 9}, smallestFirst));
}

}  // namespace
}  // namespace KAV_ENGINE
