// A twister generator of random numbers whose parameters are fields of the record.
#pragma once

#include <cstdint>

#include "core/engine.h"
#include "core/status.h"

namespace KAV_ENGINE {

struct Env;

struct RandomNumber {
    int32_t wordSize;    // 32
    int32_t stateWords;  // n
    int32_t middle;      // m
    int32_t separation;  // r, the bits of the lower mask
    uint32_t upperMask, lowerMask;
    int32_t shiftU, shiftL, shiftS, shiftT;
    uint32_t twist, maskB, maskC;
    int32_t index;  // the next state word to renew
    uint32_t* state;
    int32_t type;  // the parameter set that RandomNumber_init takes: 0 or 1
    Env* env;
};

Status construct_RandomNumber(RandomNumber* generator, Env* env) KAV_SYMBOL(construct_RandomNumber);
Status destruct_RandomNumber(RandomNumber* generator) KAV_SYMBOL(destruct_RandomNumber);
int32_t RandomNumber_getBufferSize() KAV_SYMBOL(RandomNumber_getBufferSize);

// Can be called again with another seed.
Status RandomNumber_init(RandomNumber* generator, uint32_t seed) KAV_SYMBOL(RandomNumber_init);

uint32_t RandomNumber_get(RandomNumber* generator) KAV_SYMBOL(RandomNumber_get);

// In [low, high); any 32 bits when that is empty.
int32_t RandomNumber_nextInt32(RandomNumber* generator, int32_t low, int32_t high)
    KAV_SYMBOL(RandomNumber_nextInt32);

// In [0, 1], and in [0, 1).
float RandomNumber_nextFloat32(RandomNumber* generator) KAV_SYMBOL(RandomNumber_nextFloat32);
float RandomNumber_nextFloat32ex(RandomNumber* generator) KAV_SYMBOL(RandomNumber_nextFloat32ex);
double RandomNumber_nextFloat64(RandomNumber* generator) KAV_SYMBOL(RandomNumber_nextFloat64);
double RandomNumber_nextFloat64ex(RandomNumber* generator) KAV_SYMBOL(RandomNumber_nextFloat64ex);

}  // namespace KAV_ENGINE
