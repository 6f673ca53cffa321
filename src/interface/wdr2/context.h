// The instance behind the tone mapping's C interface.
#pragma once

#include <cstdint>

#include "concurrent/pel.h"
#include "core/env.h"
#include "kavori/wdr2.h"
#include "wdr2/core.h"
#include "wdr2/parameters.h"

namespace KAV_ENGINE {

enum Wdr2State : uint32_t { kWdr2Initialised = 1, kWdr2Started = 2 };

struct Wdr2Levels {
    int32_t gamma, filterSizeRate, sigma, shadowContrast, highlightContrast, gain;
};

// Stands at the start of the work buffer; the heap has the rest.
struct Wdr2Instance {
    Env env;
    Pel pel;
    Wdr2Parameters parameters;
    Wdr2 wdr;
    uint32_t state;  // Wdr2State bits
    Wdr2Levels levels;
};

}  // namespace KAV_ENGINE

// The gamma level has no part in it.
extern "C" __attribute__((visibility("default"))) void kavori_Wdr2_levelsToExecParams(
    const KAV_ENGINE::Wdr2Levels* levels, KAV_ENGINE::Wdr2ExecParams* exec);
