// The shader texts. They are the .glsl files of this folder, which the build stores enciphered.
#pragma once

#include <cstdint>

#include "core/heap.h"
#include "core/status.h"

namespace KAV_ENGINE {

// Each writes its text into a buffer of `size` bytes, with zeros behind it up to a multiple of 8, and tells
// that number of bytes in `needed`, which may be null. A buffer that is null or too small is left alone, and
// that is no failure.
Status Wdr2Gles30Vertex_glsl(Heap2* heap, int32_t size, char* buffer, int32_t* needed)
    KAV_SYMBOL(Wdr2Gles30Vertex_glsl);
Status Wdr2Gles30FragmentRgbY_glsl(Heap2* heap, int32_t size, char* buffer, int32_t* needed)
    KAV_SYMBOL(Wdr2Gles30FragmentRgbY_glsl);
Status Wdr2Gles30FragmentRgbUv_glsl(Heap2* heap, int32_t size, char* buffer, int32_t* needed)
    KAV_SYMBOL(Wdr2Gles30FragmentRgbUv_glsl);

}  // namespace KAV_ENGINE
