// The noise reducer: takes spikes, luma noise and chroma noise out of a YUV image, in place.
//
//   construct_Denoiser(&denoiser, heap);
//   Denoiser_setParallelExecutor(&denoiser, executor);
//   denoiser.lumaLevel = 0;
//   Denoiser_reduceNoise(&denoiser, image, image);
#pragma once

#include "image/image.h"

namespace KAV_ENGINE {

struct Heap2;
struct ParallelExecutor;

struct Denoiser {
    Heap2* heap;
    ParallelExecutor* executor;

    // Settings. Levels above the highest become the highest.
    int32_t removeSpikeNoise;  // 0 or 1
    int32_t lumaLevel;         // 0: none, to 4
    int32_t chromaLevel;       // 0: none, to 3
    int32_t chromaStrength;    // samples that differ by less are averaged

    // Replace what the levels and the strength say, when they are not 0; the shift counts with a threshold
    // only.
    int32_t lumaThresholdOverride;
    int32_t lumaShiftOverride;
    int32_t chromaStrengthOverride;
};

// The heap that one Denoiser_reduceNoise takes at most.
int32_t Denoiser_getBufferSize() KAV_SYMBOL(Denoiser_getBufferSize);
Status construct_Denoiser(Denoiser* denoiser, Heap2* heap) KAV_SYMBOL(construct_Denoiser);
Status destruct_Denoiser(Denoiser* denoiser) KAV_SYMBOL(destruct_Denoiser);
Status Denoiser_setParallelExecutor(Denoiser* denoiser, ParallelExecutor* executor)
    KAV_SYMBOL(Denoiser_setParallelExecutor);

// `dst` and `src` show the same pixels: 4:2:0, or 4:2:2 with luma in every other byte. Sides of less than 40
// pixels (10 without chroma, 2 with spikes alone) give kUnsupported. There must be an executor.
Status Denoiser_reduceNoise(Denoiser* denoiser, Image* dst, Image* src) KAV_SYMBOL(Denoiser_reduceNoise);

}  // namespace KAV_ENGINE
