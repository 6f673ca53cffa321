// The step that pixels and coefficient output share.
#pragma once

#include <cstdint>

#include "jpeg/decoder/decoder.h"

namespace KAV_ENGINE {

// The coefficient blocks of the current MCU; unless they are `wanted` they may be incomplete. The decoder
// stays at the MCU until advanceMcu.
int16_t (*decodeCoefficients(JpegDec* dec, bool wanted))[64];
void advanceMcu(JpegDec* dec);

// Whether the headers have been read and begin has been called.
bool canDecode(const JpegDec* dec);

}  // namespace KAV_ENGINE
