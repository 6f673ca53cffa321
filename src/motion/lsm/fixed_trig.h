// Mathematics in Q15: arguments, angles (radians) and results are numbers times 32768.
#pragma once

#include <cstdint>

#include "core/engine.h"

namespace KAV_ENGINE {

int32_t mi_lsm_sin(int32_t x) KAV_SYMBOL(mi_lsm_sin);  // for |x| < 64 radians
// Returns the cosine too.
int32_t mi_lsm_sincos(int32_t* sinOut, int32_t* cosOut, int32_t x) KAV_SYMBOL(mi_lsm_sincos);
int32_t mi_lsm_tan(int32_t x) KAV_SYMBOL(mi_lsm_tan);
int32_t mi_lsm_tanh(int32_t x) KAV_SYMBOL(mi_lsm_tanh);
int32_t mi_lsm_asin(int32_t x) KAV_SYMBOL(mi_lsm_asin);               // beyond +-1 as at +-1
int32_t mi_lsm_atan2(int32_t y, int32_t x) KAV_SYMBOL(mi_lsm_atan2);  // y and x in any common scale
int32_t mi_lsm_log(int32_t x) KAV_SYMBOL(mi_lsm_log);
int32_t mi_lsm_sqrt(uint32_t v) KAV_SYMBOL(mi_lsm_sqrt);        // of a whole number, rounded down
int32_t mi_lsm_invsqrt(uint32_t x) KAV_SYMBOL(mi_lsm_invsqrt);  // 0 from 2^31 on

}  // namespace KAV_ENGINE
