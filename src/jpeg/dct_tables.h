// What encoding and decoding share about blocks of coefficients: horizontal frequency u and vertical
// frequency v stand at 8 * u + v.
#pragma once

#include <cstdint>

#include "core/engine.h"

namespace KAV_ENGINE {

// Where each coefficient stands, in coding order.
constexpr uint8_t kZigzag[64] = {0,  8,  1,  2,  9,  16, 24, 17, 10, 3,  4,  11, 18, 25, 32, 40,
                                 33, 26, 19, 12, 5,  6,  13, 20, 27, 34, 41, 48, 56, 49, 42, 35,
                                 28, 21, 14, 7,  15, 22, 29, 36, 43, 50, 57, 58, 51, 44, 37, 30,
                                 23, 31, 38, 45, 52, 59, 60, 53, 46, 39, 47, 54, 61, 62, 55, 63};

// The factors that the scaled transforms leave to the quantisation: 16384 * a(u) * a(v), a(0) = 1,
// a(k) = sqrt(2) * cos(k * pi / 16).
constexpr int32_t kDctScales[64] = {16384, 22725, 21407, 19266, 16384, 12873, 8867,  4520,  //
                                    22725, 31521, 29692, 26722, 22725, 17855, 12299, 6270,  //
                                    21407, 29692, 27969, 25172, 21407, 16819, 11585, 5906,  //
                                    19266, 26722, 25172, 22654, 19266, 15137, 10426, 5315,  //
                                    16384, 22725, 21407, 19266, 16384, 12873, 8867,  4520,  //
                                    12873, 17855, 16819, 15137, 12873, 10114, 6967,  3552,  //
                                    8867,  12299, 11585, 10426, 8867,  6967,  4799,  2446,  //
                                    4520,  6270,  5906,  5315,  4520,  3552,  2446,  1247};

}  // namespace KAV_ENGINE
