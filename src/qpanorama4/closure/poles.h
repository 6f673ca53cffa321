// Preparing a panorama of a full turn to be looked at as a sphere, whose poles lie above and below it.
#pragma once

#include "core/status.h"

namespace KAV_ENGINE {

// These two are known without a prefix.
#define KAV_POLES_SYMBOL(name) __asm__(#name) __attribute__((visibility("default")))

struct Env;
struct Image;
struct ParallelExecutor;
struct Pel;

// Blur `src` with one sigma in the middle and another towards the borders; poleblur2 goes through half of
// `sigmaOuter` on the way. The second argument is not read.
Status poleblur(ParallelExecutor* executor, const void*, Env* env, Image* dst, const Image* src,
                float sigmaOuter, float sigmaInner) KAV_POLES_SYMBOL(poleblur);
Status poleblur2(ParallelExecutor* executor, const void*, Env* env, Image* dst, const Image* src,
                 float sigmaOuter, float sigmaInner) KAV_POLES_SYMBOL(poleblur2);

#undef KAV_POLES_SYMBOL

// Continues the picture into the empty rows above and below it, more and more evenly towards the poles.
// `content` tells where the picture is; null: that is found out, on even rows. The first argument is not
// read.
Status QPanorama4Util_panorama360fillBlank2(const void*, Pel* pel, Env* env, const int32_t* content,
                                            Image* image) KAV_SYMBOL(QPanorama4Util_panorama360fillBlank2);
// Not supported: leaves the image alone.
Status QPanorama4Util_panorama360fillBlank(ParallelExecutor* executor, Pel* pel, Env* env,
                                           const int32_t* content, Image* image, int32_t, double, double)
    KAV_SYMBOL(QPanorama4Util_panorama360fillBlank);

}  // namespace KAV_ENGINE
