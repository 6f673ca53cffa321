// What ImageProc is to the image operations, for the tone mapping's guided filter: it carries the Pel that
// runs the filter's kernels. None of its functions can fail.
#pragma once

#include <cstdint>

#include "core/engine.h"
#include "core/status.h"

namespace KAV_ENGINE {

struct Heap2;
struct Pel;

struct ImageProcGF {
    Heap2* heap;
    Pel* pel;  // null: the kernels run on the calling thread
};

Status construct_ImageProcGF(ImageProcGF* gf, Heap2* heap) KAV_SYMBOL(construct_ImageProcGF);
Status destruct_ImageProcGF(ImageProcGF* gf) KAV_SYMBOL(destruct_ImageProcGF);  // keeps the heap
Status ImageProcGF_init(ImageProcGF* gf) KAV_SYMBOL(ImageProcGF_init);
Status ImageProcGF_setPel(ImageProcGF* gf, Pel* pel) KAV_SYMBOL(ImageProcGF_setPel);

// 32 bytes for each pixel, as a product of 32 bits.
int32_t ImageProcGF_getBufferSize(int32_t width, int32_t height) KAV_SYMBOL(ImageProcGF_getBufferSize);

}  // namespace KAV_ENGINE
