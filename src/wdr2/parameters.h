// The parameters of an instance: those that stay for its life, those that each exec sets, and what follows
// from both.
#pragma once

#include <cstdint>

#include "core/engine.h"
#include "kavori/wdr2.h"

namespace KAV_ENGINE {

using Wdr2InitParams = ::kavori_Wdr2_InitParams;

struct Wdr2ExecParams {
    float gain;                             // the most that a pixel is brightened by; 0: no limit
    float shadowPercent, highlightPercent;  // of the pixels, which the stretch makes black and white
    float filterSizePercent;                // of the shorter side
    float sigma;  // differences well below it are smoothed away; luma runs from 0 to 1
};

struct Wdr2Parameters {
    Wdr2InitParams init;
    Wdr2ExecParams exec;
    float inverseMovingAverageLength, inverseBlurScale, inverseAnalysisScale;
    int32_t smallFilterSize;  // the side of all windows, in reduced pixels: odd, and at least 3
    int32_t filterSize;       // the same in pixels of the picture
    float epsilon;            // sigma squared, with luma from 0 to 255
};

void Wdr2Parameters_getInitParamsDefault(Wdr2InitParams* init)
    KAV_SYMBOL(Wdr2Parameters_getInitParamsDefault);
void Wdr2Parameters_getExecParamsDefault(Wdr2ExecParams* exec)
    KAV_SYMBOL(Wdr2Parameters_getExecParamsDefault);

// The setters derive the rest, for pictures of width x height.
void Wdr2Parameters_setInitParamsValue(Wdr2Parameters* parameters, const Wdr2InitParams* init,
                                       const Wdr2ExecParams* exec, int32_t width, int32_t height)
    KAV_SYMBOL(Wdr2Parameters_setInitParamsValue);
void Wdr2Parameters_setExecParamsValue(Wdr2Parameters* parameters, const Wdr2ExecParams* exec, int32_t width,
                                       int32_t height) KAV_SYMBOL(Wdr2Parameters_setExecParamsValue);
void Wdr2Parameters_derive(Wdr2Parameters* parameters, int32_t width, int32_t height)
    KAV_SYMBOL(Wdr2Parameters_derive);

// Does nothing: a place for a breakpoint.
void Wdr2Parameters_printValue(Wdr2Parameters* parameters) KAV_SYMBOL(Wdr2Parameters_printValue);

}  // namespace KAV_ENGINE
