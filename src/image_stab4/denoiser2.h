// The denoiser of one finished picture: smooths luma and chroma in several passes, sharpens the luma and
// scales the chroma.
//
//   ImageStab4Denoiser2 denoiser;
//   construct_ImageStab4Denoiser2(&denoiser, heap);
//   denoiser.executor = executor;
//   denoiser.pel = pel;
//   ImageStab4Denoiser2_reduceNoise(&denoiser, image, image, strengthMap, &param);
#pragma once

#include "core/status.h"

namespace KAV_ENGINE {

struct Heap2;
struct Image;
struct ParallelExecutor;
struct Pel;

// Holds nothing that must be given back. Null workers leave the work to the calling thread.
struct ImageStab4Denoiser2 {
    Heap2* heap;
    ParallelExecutor* executor;
    Pel* pel;
};

constexpr int32_t kMostDenoisePasses = 10;

// A pass replaces each sample by the mean of those that resemble it among its neighbours and the samples of a
// ring around it. Of the arrays, as many entries count as there are passes.
struct ImageStab4Denoiser2Param {
    int32_t preFilter;  // strength of the filter against single pixels that stand out; 0: none
    int32_t lumaPasses;
    int32_t chromaPasses;
    int32_t lumaRadius[kMostDenoisePasses];  // of the ring, to 21
    int32_t chromaRadius[kMostDenoisePasses];
    int32_t lumaSamples[kMostDenoisePasses];  // on the ring
    int32_t chromaSamples[kMostDenoisePasses];
    int32_t chromaCenterWeight[kMostDenoisePasses];  // samples + weight: to 124
    int32_t lumaCenterWeight[kMostDenoisePasses];
    double lumaStrength[kMostDenoisePasses];  // how far samples may differ, to 255
    double chromaStrength[kMostDenoisePasses];
    int32_t lumaSmoothBias[kMostDenoisePasses];  // how much the centre is smoothed beforehand, to 255

    // The luma gains the difference of two Gaussians, sigma 2 minus sigma 1, times amount / 256; 0: none. A
    // sigma of 0.1 stands for the picture itself.
    int32_t sharpenAmount;
    double sharpenSigma2;
    double sharpenSigma1;
    double sharpenThreshold;  // grey levels that do not count

    int32_t chromaGain;  // 1024: unchanged
};

Status construct_ImageStab4Denoiser2(ImageStab4Denoiser2* denoiser, Heap2* heap)
    KAV_SYMBOL(construct_ImageStab4Denoiser2);
Status ImageStab4Denoiser2_setPel(ImageStab4Denoiser2* denoiser, Pel* pel)
    KAV_SYMBOL(ImageStab4Denoiser2_setPel);

// Both images are 4:2:0 semi-planar, of one format and size, and may be the same or show the same pixels;
// otherwise `src` is only read. A byte of `strengthMap` says how much the 8 x 8 pixels under it are smoothed.
Status ImageStab4Denoiser2_reduceNoise(ImageStab4Denoiser2* denoiser, Image* dst, Image* src,
                                       Image* strengthMap, const ImageStab4Denoiser2Param* param)
    KAV_SYMBOL(ImageStab4Denoiser2_reduceNoise);

}  // namespace KAV_ENGINE
