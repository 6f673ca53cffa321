// Forward DCT with quantisation. Blocks and tables are laid out as in dct_tables.h.
#pragma once

#include <cstdint>

#include "core/engine.h"
#include "core/status.h"

namespace KAV_ENGINE {

// Reciprocals of the quantisation table that also take out the transform's own scale.
void makeDivisors(int32_t divisors[64], const int32_t quantisation[64]);

// `samples` are 64 bytes by rows; `constants` are not read.
Status JpegEncFunc_forwardDCT_SIMD(int16_t* coefficients, const uint8_t* samples, const int32_t* divisors,
                                   const int16_t* constants) KAV_SYMBOL(JpegEncFunc_forwardDCT_SIMD);

}  // namespace KAV_ENGINE
