#include "containers/array_list.h"

#include <gtest/gtest.h>

#include <vector>

#include "support/test_env.h"

namespace KAV_ENGINE {
namespace {

class ArrayListTest : public testing::Test {
  protected:
    ArrayListTest() { construct_ArrayList(&list, env, sizeof(int32_t)); }
    ~ArrayListTest() override { destruct_ArrayList(&list); }

    void fill(int32_t count) {
        for (int32_t i = 0; i < count; ++i) ASSERT_EQ(kOk, ArrayList_add(&list, &i));
    }
    std::vector<int32_t> values() const {
        const auto* data = static_cast<const int32_t*>(list.data);
        return {data, data + list.size};
    }

    TestEnv env{4096};
    std::vector<void*> leftovers;
    ArrayList list;
};

TEST_F(ArrayListTest, FollowsItsSizeInPowersOfTwo) {
    const int32_t steps[][2] = {{1, 4},   {4, 4},   {5, 8},  {8, 8}, {9, 16},
                                {16, 16}, {17, 32}, {8, 32}, {7, 8}, {0, 4}};
    for (const auto& [size, capacity] : steps) {
        ASSERT_EQ(kOk, ArrayList_resize(&list, size));
        EXPECT_EQ(capacity, list.capacity) << size;
    }
}

TEST_F(ArrayListTest, InsertsAndErases) {
    fill(5);
    const int32_t value = 9;
    EXPECT_EQ(kOk, ArrayList_insert(&list, 1, &value));
    EXPECT_EQ(kOk, ArrayList_insert(&list, 6, &value));
    EXPECT_EQ(kOk, ArrayList_erase(&list, 0));
    EXPECT_EQ((std::vector<int32_t>{9, 1, 2, 3, 4, 9}), values());
    EXPECT_EQ(kInvalidArgument, ArrayList_insert(&list, 7, &value));
    EXPECT_EQ(kInvalidArgument, ArrayList_erase(&list, 6));
    EXPECT_EQ(kInvalidArgument, ArrayList_resize(&list, -1));
}

TEST_F(ArrayListTest, TakesItsOwnElements) {
    const auto scribble = [](void* element) { return *static_cast<int32_t*>(element) = -1, kOk; };
    ArrayList_setElementFunc(&list, nullptr, nullptr, scribble, nullptr);
    for (const int32_t value : {700, 701, 702, 703}) ASSERT_EQ(kOk, ArrayList_add(&list, &value));
    EXPECT_EQ(kOk, ArrayList_add(&list, elementAt(&list, 1))) << "the storage moves";
    EXPECT_EQ(kOk, ArrayList_insert(&list, 0, elementAt(&list, 3))) << "the element moves";
    EXPECT_EQ((std::vector<int32_t>{703, 700, 701, 702, 703, 701}), values());
}

TEST_F(ArrayListTest, KeepsItsElementsWhenTheHeapIsExhausted) {
    fill(4);
    HeapBlock<uint8_t> rest(env.heap(), Heap2_getFreeSize(env.heap()));
    const int32_t value = 4;
    EXPECT_EQ(kOutOfMemory, ArrayList_add(&list, &value));
    EXPECT_EQ(kOutOfMemory, ArrayList_resize(&list, 0x7FFFFFF0));
    EXPECT_EQ((std::vector<int32_t>{0, 1, 2, 3}), values());
}

TEST_F(ArrayListTest, ShrinksInPlaceWhenTheHeapIsExhausted) {
    fill(17);
    HeapBlock<uint8_t> rest(env.heap(), Heap2_getFreeSize(env.heap()));
    while (void* block = Heap2_malloc(env.heap(), 1)) leftovers.push_back(block);
    EXPECT_EQ(kOk, ArrayList_resize(&list, 2));
    EXPECT_EQ((std::vector<int32_t>{0, 1}), values());
    for (void* block : leftovers) Heap2_free(env.heap(), block);
}

int32_t living;

TEST_F(ArrayListTest, PreparesAndReleasesEveryElementOnce) {
    living = 0;
    ArrayList_setElementFunc(
        &list, nullptr, [](void*, void*) { return ++living, kOk; }, [](void*) { return --living, kOk; },
        nullptr);
    fill(5);
    EXPECT_EQ(5, living);
    ArrayList_erase(&list, 2);
    EXPECT_EQ(4, living);
    ArrayList_clear(&list);
    EXPECT_EQ(0, living);
}

TEST_F(ArrayListTest, CopiesOnlyItsLike) {
    fill(6);
    ArrayList other;
    construct_ArrayList(&other, env, sizeof(int32_t));
    EXPECT_EQ(kOk, ArrayList_copy(&other, &list));
    std::swap(list, other);
    EXPECT_EQ((std::vector<int32_t>{0, 1, 2, 3, 4, 5}), values());
    other.elementSize = 8;
    EXPECT_EQ(kInvalidArgument, ArrayList_copy(&list, &other));
    destruct_ArrayList(&other);
}

}  // namespace
}  // namespace KAV_ENGINE
