#include "image_proc/running_sums.h"

#include <algorithm>
#include <random>

#include "support/test_env.h"
#include "support/test_image.h"
#include "support/test_pel.h"

namespace KAV_ENGINE {
namespace {

// Every window summed by itself; `stride` samples lie between the places of a line.
template <class Sum, class In>
Sum slowSum(const In* line, int32_t stride, int32_t length, int32_t place, int32_t radius) {
    Sum sum = 0;
    for (int32_t i = place - radius; i <= place + radius; ++i)
        sum += line[std::clamp(i, 0, length - 1) * stride];
    return sum;
}

class RunningSums : public testing::Test {
  protected:
    // On random sizes, among them rows of several pieces and stripes, and lines shorter than their window.
    template <class Sum, class In, int kChannels>
    void expectPlainSums() {
        for (int32_t round = 0; round < 24; ++round) {
            const int32_t width = round < 2 ? 2100 : below(70) + 1, height = below(round < 2 ? 4 : 40) + 1;
            const int32_t samples = width * kChannels;
            const Window window = {below(round % 3 ? 6 : 80), below(2) == 0};
            SCOPED_TRACE(testing::Message() << width << "x" << height << " radius " << window.radius);
            TestImage src(kUint8, samples * sizeof(In), height, 3);
            TestImage rows(kUint8, samples * sizeof(Sum), height, 5), columns(rows);
            src.noise(round)->width = width;
            Pel* pel = below(2) ? pel_.get() : nullptr;
            ASSERT_EQ(kOk, (sumRows<Sum, Sum, In, kChannels>(pel, rows, src, window)));
            ASSERT_EQ(kOk, (sumColumns<Sum, Sum, In, kChannels>(pel, columns, src, window)));

            const std::vector<In> in = src.plane<In>();
            std::vector<Sum> rowSums, columnSums;
            for (int32_t y = 0; y < height; ++y) {
                for (int32_t i = 0; i < samples; ++i) {
                    const In* row = &in[y * samples + i % kChannels];
                    rowSums.push_back(slowSum<Sum>(row, kChannels, width, i / kChannels, window.radius));
                    columnSums.push_back(slowSum<Sum>(&in[i], samples, height, y, window.radius));
                }
            }
            ASSERT_EQ(rowSums, rows.plane<Sum>());
            ASSERT_EQ(columnSums, columns.plane<Sum>());
        }
    }

    int32_t below(int32_t limit) { return static_cast<int32_t>(random_() % limit); }

    TestEnv env_;
    TestPel pel_{env_, 3};
    std::mt19937 random_;
};

TEST_F(RunningSums, AreThePlainSumsOfTheirWindows) {
    expectPlainSums<uint16_t, uint8_t, 1>();
    expectPlainSums<uint16_t, uint8_t, 2>();
    expectPlainSums<uint16_t, uint8_t, 3>();
    expectPlainSums<uint32_t, uint16_t, 2>();
    expectPlainSums<uint32_t, uint8_t, 1>();
    expectPlainSums<uint64_t, uint32_t, 1>();
}

TEST_F(RunningSums, TakeTheLargestRadiusInTheirStride) {
    TestImage src(kUint8, 2, 2), rows(kInt32, 2, 2), columns(rows);
    src.set(std::vector<uint8_t>{1, 0, 0, 0});
    ASSERT_EQ(kOk, (sumRows<uint32_t, uint32_t, uint8_t>(pel_.get(), rows, src, {INT32_MAX})));
    ASSERT_EQ(kOk, (sumColumns<uint32_t, uint32_t, uint8_t>(pel_.get(), columns, src, {INT32_MAX})));
    EXPECT_EQ((std::vector<uint32_t>{0x80000000, 0x7FFFFFFF, 0, 0}), rows.plane<uint32_t>());
    EXPECT_EQ((std::vector<uint32_t>{0x80000000, 0, 0x7FFFFFFF, 0}), columns.plane<uint32_t>());
}

// A reciprocal fails first where the quotient steps up.
template <class Sum>
void expectExactSteps(uint32_t divisor) {
    const ExactMean<Sum> mean(divisor);
    const uint32_t highest = std::numeric_limits<Sum>::max() / 2 / divisor;
    for (const uint32_t quotient : {1u, std::min(255u, highest), highest}) {
        const auto first = static_cast<Sum>(quotient * divisor - divisor / 2);
        EXPECT_EQ(quotient, mean(first)) << divisor;
        EXPECT_EQ(quotient - 1, mean(first - 1)) << divisor;
    }
}

TEST(ExactMean, IsTheRoundedQuotient) {
    for (uint32_t divisor = 1; divisor < 32768; divisor += divisor / 200 + 1) {
        expectExactSteps<uint16_t>(divisor);
        expectExactSteps<uint32_t>(divisor);
        expectExactSteps<uint32_t>(divisor * divisor);
    }
}

}  // namespace
}  // namespace KAV_ENGINE
