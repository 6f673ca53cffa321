/*
 * Supplies the default parameters and computes what follows from them and the picture's size. The
 * init setter ends in the exec setter and that one in derive, so either call refreshes all derived
 * values. Whoever changes a field or the size by other means has to call derive again.
 */
#include "wdr2/parameters.h"

#include <algorithm>

#include "core/numbers.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kSmallestWindow = 3;

// Windows have a pixel at their centre.
int32_t oddWindow(float size) {
    // The minimum is applied before an even size loses one, so the result can't fall below 3: 4
    // becomes 3, and 86 becomes 85.
    const int32_t rounded = std::max(roundToInt32(size), kSmallestWindow);
    return rounded % 2 == 0 ? rounded - 1 : rounded;
}

}  // namespace

void Wdr2Parameters_getInitParamsDefault(Wdr2InitParams* init) {
    *init = {.movingAverageLength = 4,
             .gamma = 2.2f,
             .blurScale = 4.0f,
             .analysisScale = 4.0f,
             .debug = 0,
             .expandHistogram = 1,
             .format = -1,
             .reserved = {}};
}

void Wdr2Parameters_getExecParamsDefault(Wdr2ExecParams* exec) {
    *exec = {.gain = 4.0f,
             .shadowPercent = 2.0f,
             .highlightPercent = 2.0f,
             .filterSizePercent = 8.0f,
             .sigma = 0.2f};
}

void Wdr2Parameters_setInitParamsValue(Wdr2Parameters* parameters, const Wdr2InitParams* init,
                                       const Wdr2ExecParams* exec, int32_t width, int32_t height) {
    // Has to be stored first, as the call below derives from it.
    parameters->init = *init;
    Wdr2Parameters_setExecParamsValue(parameters, exec, width, height);
}

void Wdr2Parameters_setExecParamsValue(Wdr2Parameters* parameters, const Wdr2ExecParams* exec, int32_t width,
                                       int32_t height) {
    parameters->exec = *exec;
    Wdr2Parameters_derive(parameters, width, height);
}

void Wdr2Parameters_derive(Wdr2Parameters* parameters, int32_t width, int32_t height) {
    const Wdr2InitParams& init = parameters->init;
    const int32_t side = std::min(width, height);
    // 8 percent of a 1080 pixel side are 86.4, which gives a window of 85. At a blur scale of 4
    // the reduced window is then 21.
    const int32_t window = oddWindow(parameters->exec.filterSizePercent * 0.01f * static_cast<float>(side));
    // Keeps the window shorter than the side: a side of 3 gets 2.
    parameters->filterSize = window < side ? window : side - 1;
    parameters->smallFilterSize = oddWindow(static_cast<float>(parameters->filterSize) / init.blurScale);
    parameters->inverseMovingAverageLength = 1.0f / static_cast<float>(init.movingAverageLength);
    parameters->inverseBlurScale = 1.0f / init.blurScale;
    parameters->inverseAnalysisScale = 1.0f / init.analysisScale;
    // The default 0.2 becomes 51 on the byte scale, and epsilon 2601.
    const float sigma = parameters->exec.sigma * 255.0f;
    parameters->epsilon = sigma * sigma;
}

void Wdr2Parameters_printValue(Wdr2Parameters*) {}

}  // namespace KAV_ENGINE
