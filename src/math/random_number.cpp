#include "math/random_number.h"

#include "core/env.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kScratchWords = 4096;

// The generator that spreads the seed over the state.
constexpr uint32_t nextSeed(uint32_t x) {
    return x * (2 * x + 3) + 1;
}

constexpr RandomNumber kParameters[] = {
    {32, 351, 397, 31, 0x80000000, 0x7FFFFFFF, 11, 17, 7, 15, 0xCCAB8EE7, 0x31B6AB00, 0xFFE50000, 0, nullptr,
     0, nullptr},
    {32, 624, 397, 31, 0x80000000, 0x7FFFFFFF, 11, 18, 7, 15, 0x9908B0DF, 0x9D2C5680, 0xEFC60000, 0, nullptr,
     1, nullptr},
};

// 32 bits of one draw, then 21 of the next.
uint64_t draw53Bits(RandomNumber* generator) {
    const uint64_t high = RandomNumber_get(generator);
    return high << 21 | RandomNumber_get(generator) >> 11;
}

}  // namespace

Status construct_RandomNumber(RandomNumber* generator, Env* env) {
    generator->env = env;
    generator->state = nullptr;
    generator->type = 1;
    return kOk;
}

Status destruct_RandomNumber(RandomNumber* generator) {
    if (generator->state && !failed(Heap2_free(&generator->env->heap, generator->state)))
        generator->state = nullptr;
    return kOk;
}

int32_t RandomNumber_getBufferSize() {
    return static_cast<int32_t>((kParameters[1].stateWords + kScratchWords) * sizeof(uint32_t));
}

Status RandomNumber_init(RandomNumber* generator, uint32_t seed) {
    destruct_RandomNumber(generator);
    if (generator->type != 0 && generator->type != 1) return kFailure;
    Env* const env = generator->env;
    *generator = kParameters[generator->type];
    generator->env = env;

    const int32_t words = generator->stateWords;
    generator->state =
        static_cast<uint32_t*>(Heap2_malloc(&env->heap, static_cast<uint32_t>(words * sizeof(uint32_t))));
    if (!generator->state) return kOutOfMemory;
    HeapBlock<uint32_t> scratch(&env->heap, kScratchWords);
    if (!scratch) return kOutOfMemory;
    uint32_t x = seed;
    for (int32_t i = 0; i < kScratchWords; ++i) {
        const uint32_t next = nextSeed(x);
        scratch[i] = (next & 0xFFFF0000) | x >> 16;
        x = nextSeed(next);
    }
    for (int32_t i = 0; i < words; ++i) {
        generator->state[i] = scratch[x >> 20];
        x = nextSeed(x);
    }
    return kOk;
}

uint32_t RandomNumber_get(RandomNumber* generator) {
    uint32_t* const state = generator->state;
    const int32_t i = generator->index, words = generator->stateWords;
    const int32_t next = (i + 1) % words;
    const uint32_t y = (state[i] & generator->upperMask) | (state[next] & generator->lowerMask);
    state[i] = state[(i + generator->middle) % words] ^ y >> 1 ^ (y & 1 ? generator->twist : 0);
    generator->index = next;

    uint32_t z = state[i];
    z ^= z >> generator->shiftU;
    z ^= z << generator->shiftS & generator->maskB;
    z ^= z << generator->shiftT & generator->maskC;
    return z ^ z >> generator->shiftL;
}

int32_t RandomNumber_nextInt32(RandomNumber* generator, int32_t low, int32_t high) {
    if (high <= low) return static_cast<int32_t>(RandomNumber_get(generator));
    const int64_t span = int64_t{high} - low;
    if (span > INT32_MAX) {
        for (;;) {
            const int32_t value = static_cast<int32_t>(RandomNumber_get(generator));
            if (low <= value && value < high) return value;
        }
    }
    if ((span & (span - 1)) == 0) {
        return low + static_cast<int32_t>(((RandomNumber_get(generator) >> 1) * span) >> 31);
    }
    for (;;) {  // a draw from the last, incomplete run of `span` values would favour the small ones
        const int64_t draw = RandomNumber_get(generator) >> 1;
        const int64_t value = draw % span;
        if (draw - value + span - 1 <= INT32_MAX) return low + static_cast<int32_t>(value);
    }
}

float RandomNumber_nextFloat32(RandomNumber* generator) {
    return static_cast<float>(RandomNumber_get(generator) >> 8) / 16777215.0f;
}

float RandomNumber_nextFloat32ex(RandomNumber* generator) {
    return static_cast<float>(RandomNumber_get(generator) >> 8) * 0x1p-24f;
}

double RandomNumber_nextFloat64(RandomNumber* generator) {
    return static_cast<double>(draw53Bits(generator)) / 9007199254740991.0;
}

double RandomNumber_nextFloat64ex(RandomNumber* generator) {
    return static_cast<double>(draw53Bits(generator)) * 0x1p-53;
}

}  // namespace KAV_ENGINE
