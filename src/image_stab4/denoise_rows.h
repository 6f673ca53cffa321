// The denoiser's work on single rows. A row is written to another plane than it is read from, so that rows
// may run in any order. Beyond a plane, its edge repeats.
#pragma once

#include "image/image.h"
#include "image_stab4/sample_pattern.h"

namespace KAV_ENGINE {

// Settings of a smoothing pass. Of the strength map, a byte counts for 8 x 8 pixels.
struct SmoothingPass {
    const Image* strengthMap;
    const SampleOffset* ring;
    int32_t samples;       // on the ring
    int32_t centerWeight;  // weight + samples: at most 124
    int32_t strength;      // from 0 to 255
    int32_t smoothBias;    // of luma, from 0 to 255
};

// Pulls single pixels that stand out towards the mean of their neighbours. `factor` is at most 255.
void dampSpikes(const Image* dst, const Image* src, const Image* strengthMap, int32_t factor, int32_t y);

void smoothLumaRow(const Image* dst, const Image* src, const SmoothingPass& pass, int32_t y);

// Writes the mean of each 2 x 2 pixels of `luma`, which guides the smoothing of the chroma.
void halveLumaRow(const Image* guide, const Image* luma, int32_t y);

// Rows of pairs. The row below the last one, which an odd height leaves over, may be smoothed as well.
void smoothChromaRow(const Image* dst, const Image* src, const Image* guide, const SmoothingPass& pass,
                     int32_t y);

}  // namespace KAV_ENGINE
