#include "core/bytes.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

namespace KAV_ENGINE {
namespace {

std::string swapped(Status (*swap)(void*)) {
    char bytes[] = "012345678";
    EXPECT_EQ(kOk, swap(bytes + 1));  // needs no alignment
    return bytes;
}

TEST(Bytes, SwapsInPlace) {
    EXPECT_EQ("021345678", swapped(swapbo2));
    EXPECT_EQ("043215678", swapped(swapbo4));
    EXPECT_EQ("087654321", swapped(swapbo8));
    for (const auto swap : {swapbo2, swapbo4, swapbo8}) EXPECT_EQ(kInvalidArgument, swap(nullptr));
}

// The published verification: hash the keys {}, {0}, {0, 1}, ... with the seeds 256, 255, 254, ..., then hash
// the hashes; the first word of that tells whether all were right.
template <int Words>
uint32_t verificationOf(void (*hash)(uint32_t*, const void*, uint32_t)) {
    uint8_t key[256];
    uint32_t hashes[256][Words];
    for (uint32_t i = 0; i < 256; ++i) {
        key[i] = static_cast<uint8_t>(i);
        for (uint32_t& word : hashes[i]) word = 256 - i;
        hash(hashes[i], key, i);
    }
    uint32_t result[Words] = {};
    hash(result, hashes, sizeof hashes);
    return result[0];
}

TEST(Bytes, HashesAsPublished) {
    EXPECT_EQ(0xB0F57EE3u, verificationOf<1>(fasthash32));
    EXPECT_EQ(0xB3ECE62Au, verificationOf<4>(fasthash128));
}

}  // namespace
}  // namespace KAV_ENGINE
