// The last touches to a finished panorama.
#pragma once

#include "core/status.h"

namespace KAV_ENGINE {

struct Env;
struct Image;
struct ParallelExecutor;
struct Pel;

// What the interface finishes with, at the end of a capture and on a caller's picture alike.
constexpr double kUnsharpSigmaA = 1.8, kUnsharpSigmaB = 1.2;
constexpr int32_t kDenoiseLength = 41;
constexpr int32_t kLoopSearchPercent = 250, kLoopKeepsItsWidth = 0;

// Sharpen and smooth a rectangle of a 4:2:0 semi-planar image in place. An empty rectangle is left alone.
// Noise is reduced in the chroma first, then in the luma over lines of `length` pixels; each of
// the two is left out for a rectangle too small for it.
Status QPanorama4Util_unsharp(ParallelExecutor* executor, Env* env, const int32_t* rect, Image* image,
                              double sigmaA, double sigmaB, double strength)
    KAV_SYMBOL(QPanorama4Util_unsharp);
Status QPanorama4Util_denoise(ParallelExecutor* executor, Pel* pel, Env* env, const int32_t* rect,
                              Image* image, double level, int32_t length) KAV_SYMBOL(QPanorama4Util_denoise);
Status QPanorama4Util_denoise_unsharp(ParallelExecutor* executor, Pel* pel, Env* env, const int32_t* rect,
                                      Image* image, double level, int32_t strength)
    KAV_SYMBOL(QPanorama4Util_denoise_unsharp);

}  // namespace KAV_ENGINE
