/*
 * Reverses small values in place and computes hashes of byte ranges. Both hashes absorb whole
 * blocks, then a tail whose missing bytes count as zeros, then the length, and finish by mixing
 * the bits. Words are assembled byte by byte, so the data needs no alignment and the result does
 * not depend on the processor's byte order.
 */
#include "core/bytes.h"

#include <algorithm>
#include <bit>

namespace KAV_ENGINE {
namespace {

Status reverse(void* value, int32_t size) {
    if (!value) return kInvalidArgument;
    auto* bytes = static_cast<uint8_t*>(value);
    // Bytes 11 22 33 44 become 44 33 22 11; a second call restores them.
    std::reverse(bytes, bytes + size);
    return kOk;
}

uint32_t scramble(uint32_t word, uint32_t before, int rotation, uint32_t after) {
    return std::rotl(word * before, rotation) * after;
}

// Spreads every bit of the hash over all of its bits.
uint32_t finish(uint32_t hash) {
    // Each step can be undone, so different inputs never give the same result; 0 stays 0.
    hash = (hash ^ hash >> 16) * 0x85EBCA6B;
    hash = (hash ^ hash >> 13) * 0xC2B2AE35;
    return hash ^ hash >> 16;
}

// Up to four bytes, the first one lowest.
uint32_t readWord(const uint8_t* data, uint32_t size) {
    uint32_t word = 0;
    for (uint32_t i = 0; i < size; ++i) word |= uint32_t{data[i]} << 8 * i;
    return word;
}

// What tells the four lanes of the 128-bit hash apart.
struct Lane {
    uint32_t before;
    int wordRotation;
    uint32_t after;
    int hashRotation;
    uint32_t addend;
};
// Each lane's second factor is the first factor of the next lane, the last one wrapping round to
// lane 0.
constexpr Lane kLanes[4] = {{0x239B961B, 15, 0xAB0E9789, 19, 0x561CCD1B},
                            {0xAB0E9789, 16, 0x38B34AE5, 17, 0x0BCAA747},
                            {0x38B34AE5, 17, 0xA1E38B93, 15, 0x96CD1C35},
                            {0xA1E38B93, 18, 0x239B961B, 13, 0x32AC3B17}};

void mixLanes(uint32_t* hash) {
    // Lane 0 must hold the full sum before the others add it.
    hash[0] += hash[1] + hash[2] + hash[3];
    for (int i = 1; i < 4; ++i) hash[i] += hash[0];
}

}  // namespace

Status swapbo2(void* value) {
    return reverse(value, 2);
}
Status swapbo4(void* value) {
    return reverse(value, 4);
}
Status swapbo8(void* value) {
    return reverse(value, 8);
}

void fasthash32(uint32_t* hash, const void* data, uint32_t length) {
    const auto* bytes = static_cast<const uint8_t*>(data);
    uint32_t h = *hash;
    uint32_t left = length;
    for (; left >= 4; left -= 4, bytes += 4) {
        h ^= scramble(readWord(bytes, 4), 0xCC9E2D51, 15, 0x1B873593);
        h = std::rotl(h, 13) * 5 + 0xE6546B64;
    }
    // With no bytes left the word is 0, scrambles to 0 and changes nothing.
    h ^= scramble(readWord(bytes, left), 0xCC9E2D51, 15, 0x1B873593);
    *hash = finish(h ^ length);
}

void fasthash128(uint32_t* hash, const void* data, uint32_t length) {
    const auto* bytes = static_cast<const uint8_t*>(data);
    const auto absorb = [&](int i, uint32_t word) {
        hash[i] ^= scramble(word, kLanes[i].before, kLanes[i].wordRotation, kLanes[i].after);
    };
    uint32_t left = length;
    for (; left >= 16; left -= 16, bytes += 16) {
        for (int i = 0; i < 4; ++i) {
            absorb(i, readWord(bytes + 4 * i, 4));
            // The order of the lanes matters: lane 0 adds the old value of lane 1, while lane 3
            // adds the new value of lane 0.
            hash[i] = std::rotl(hash[i], kLanes[i].hashRotation) + hash[(i + 1) % 4];
            hash[i] = hash[i] * 5 + kLanes[i].addend;
        }
    }
    // Six bytes left give lane 0 four and lane 1 two; the other lanes absorb nothing.
    for (uint32_t i = 0; 4 * i < left; ++i) absorb(i, readWord(bytes + 4 * i, std::min(left - 4 * i, 4u)));

    for (int i = 0; i < 4; ++i) hash[i] ^= length;
    mixLanes(hash);
    for (int i = 0; i < 4; ++i) hash[i] = finish(hash[i]);
    mixLanes(hash);
}

}  // namespace KAV_ENGINE
