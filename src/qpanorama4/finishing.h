// The last touches to a rectangle of a finished panorama, in place. An empty rectangle is left alone.
#pragma once

#include "core/status.h"

namespace KAV_ENGINE {

struct Heap2;
struct Image;
struct ParallelExecutor;
struct Pel;

Status QPanorama4Util_unsharp(ParallelExecutor* executor, Heap2* heap, const int32_t* rect, Image* image,
                              double sigmaA, double sigmaB, double strength)
    KAV_SYMBOL(QPanorama4Util_unsharp);
Status QPanorama4Util_denoise(ParallelExecutor* executor, Pel* pel, Heap2* heap, const int32_t* rect,
                              Image* image, double level, int32_t radius) KAV_SYMBOL(QPanorama4Util_denoise);
Status QPanorama4Util_denoise_unsharp(ParallelExecutor* executor, Pel* pel, Heap2* heap, const int32_t* rect,
                                      Image* image, double level, int32_t strength)
    KAV_SYMBOL(QPanorama4Util_denoise_unsharp);

// Not supported: leaves the image alone.
Status QPanorama4Util_panorama360fillBlank(ParallelExecutor* executor, Pel* pel, Heap2* heap,
                                           const int32_t* content, Image* image, int32_t, double, double)
    KAV_SYMBOL(QPanorama4Util_panorama360fillBlank);

}  // namespace KAV_ENGINE
