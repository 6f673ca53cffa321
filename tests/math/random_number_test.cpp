#include "math/random_number.h"

#include <random>
#include <sstream>

#include "support/test_env.h"

namespace KAV_ENGINE {
namespace {

class RandomNumberTest : public testing::Test {
  protected:
    RandomNumberTest() { construct_RandomNumber(&generator, heap); }
    ~RandomNumberTest() override { destruct_RandomNumber(&generator); }

    TestEnv heap;
    RandomNumber generator;
};

// The same state gives the same numbers as the standard library's generator.
TEST_F(RandomNumberTest, IsTheStandardTwister) {
    ASSERT_EQ(RandomNumber_init(&generator, 12345), kOk);
    std::stringstream state;
    for (int32_t i = 0; i < 624; ++i) state << generator.state[i] << ' ';
    state << 624;
    std::mt19937 reference;
    state >> reference;
    for (int32_t i = 0; i < 2000; ++i) ASSERT_EQ(RandomNumber_get(&generator), reference()) << i;
}

TEST_F(RandomNumberTest, Seeds) {
    for (int32_t type : {0, 1}) {
        generator.type = type;
        ASSERT_EQ(RandomNumber_init(&generator, 7), kOk);
        const uint32_t first = RandomNumber_get(&generator);
        EXPECT_EQ(first, type == 0 ? 1700515165 : 4170660953);
        ASSERT_EQ(RandomNumber_init(&generator, 8), kOk);
        EXPECT_NE(RandomNumber_get(&generator), first);
        ASSERT_EQ(RandomNumber_init(&generator, 7), kOk);
        EXPECT_EQ(RandomNumber_get(&generator), first);
    }
    generator.type = 2;
    EXPECT_EQ(RandomNumber_init(&generator, 7), kFailure);
}

TEST_F(RandomNumberTest, Ranges) {
    ASSERT_EQ(RandomNumber_init(&generator, 99), kOk);
    const int32_t ranges[][2] = {
        {0, 8}, {-5, 5}, {INT32_MIN, INT32_MAX}, {-2000000000, 2000000000}, {0, INT32_MAX}};
    for (const auto& range : ranges) {
        bool lowHalf = false, highHalf = false;
        for (int32_t i = 0; i < 200; ++i) {
            const int32_t value = RandomNumber_nextInt32(&generator, range[0], range[1]);
            ASSERT_GE(value, range[0]);
            ASSERT_LT(value, range[1]);
            const int64_t middle = (int64_t{range[0]} + range[1]) / 2;
            (value < middle ? lowHalf : highHalf) = true;
        }
        EXPECT_TRUE(lowHalf && highHalf);
    }
    double sum = 0;
    for (int32_t i = 0; i < 1000; ++i) {
        const double values[] = {RandomNumber_nextFloat32(&generator), RandomNumber_nextFloat32ex(&generator),
                                 RandomNumber_nextFloat64(&generator),
                                 RandomNumber_nextFloat64ex(&generator)};
        for (double value : values) {
            ASSERT_GE(value, 0);
            ASSERT_LE(value, 1);
            sum += value;
        }
    }
    EXPECT_NEAR(sum / 4000, 0.5, 0.03);
}

TEST(RandomNumber, NeedsRoom) {
    TestEnv heap(4096);  // for the state alone
    RandomNumber generator;
    construct_RandomNumber(&generator, heap);
    EXPECT_EQ(RandomNumber_init(&generator, 1), kOutOfMemory);
    EXPECT_EQ(RandomNumber_getBufferSize(), 18880);
    destruct_RandomNumber(&generator);
}

}  // namespace
}  // namespace KAV_ENGINE
