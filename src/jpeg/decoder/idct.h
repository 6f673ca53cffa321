// The scaled inverse DCTs of the decoder and their sharpness gains.
#pragma once

#include <cstdint>

#include "core/engine.h"
#include "core/status.h"

namespace KAV_ENGINE {

// Turns a block of coefficients (horizontal frequency u, vertical frequency v at 8 * u + v) into rows of 8, 4
// or 2 samples, 8 bytes apart. `quant` holds the multipliers of dequantiser(), `gains` those of the matching
// initialiser, which the block takes in place. The fourth argument is unused.
using InverseDct = Status(uint8_t samples[64], int16_t block[64], const uint16_t quant[64], const void*,
                          const int32_t gains[64]);

InverseDct JpegDecFunc_inverseDCT8x8NEON KAV_SYMBOL(JpegDecFunc_inverseDCT8x8NEON);
InverseDct JpegDecFunc_inverseDCT4x4NEON KAV_SYMBOL(JpegDecFunc_inverseDCT4x4NEON);
InverseDct JpegDecFunc_inverseDCT2x2NEON KAV_SYMBOL(JpegDecFunc_inverseDCT2x2NEON);
InverseDct JpegDecFunc_inverseDCT1x1NEON KAV_SYMBOL(JpegDecFunc_inverseDCT1x1NEON);

// Fill the gains (256 is 1.0) for a sharpness of 0 to 255.
using SharpnessGain = Status(int32_t gains[64], int32_t sharpness);

SharpnessGain JpegDecIDCTFunc8x8_initSharpnessGain KAV_SYMBOL(JpegDecIDCTFunc8x8_initSharpnessGain);
SharpnessGain JpegDecIDCTFunc4x4_initSharpnessGain KAV_SYMBOL(JpegDecIDCTFunc4x4_initSharpnessGain);
SharpnessGain JpegDecIDCTFunc2x2_initSharpnessGain KAV_SYMBOL(JpegDecIDCTFunc2x2_initSharpnessGain);
SharpnessGain JpegDecIDCTFunc1x1_initSharpnessGain KAV_SYMBOL(JpegDecIDCTFunc1x1_initSharpnessGain);

// The multiplier of a quantisation step at a block position: it carries the transform's own scaling and two
// fraction bits.
uint16_t dequantiser(int32_t position, uint32_t step);

}  // namespace KAV_ENGINE
