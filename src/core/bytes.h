// Byte order and hashes.
#pragma once

#include <cstdint>

#include "core/engine.h"
#include "core/status.h"

namespace KAV_ENGINE {

// Reverse the 2, 4 or 8 bytes at `value`, which needs no alignment.
Status swapbo2(void* value) KAV_SYMBOL(swapbo2);
Status swapbo4(void* value) KAV_SYMBOL(swapbo4);
Status swapbo8(void* value) KAV_SYMBOL(swapbo8);

// MurmurHash3, x86 variants. `hash` holds the seed (one word, or one for each of the four lanes) and receives
// the result.
void fasthash32(uint32_t* hash, const void* data, uint32_t length) KAV_SYMBOL(fasthash32);
void fasthash128(uint32_t* hash, const void* data, uint32_t length) KAV_SYMBOL(fasthash128);

}  // namespace KAV_ENGINE
