#include "core/step_timer.h"

#include <cstdio>

#include "core/env.h"

namespace KAV_ENGINE {

bool StepTimer::isQuiet = false;

StepTimer::StepTimer(const char* file, const char* operation)
    : file_(file), operation_(operation), last_(Env_getTick(nullptr)) {}

double StepTimer::step() {
    const uint64_t now = Env_getTick(nullptr);
    const double milliseconds = static_cast<double>(now - last_) * 1e-6;
    last_ = now;
    total_ += milliseconds;
    return milliseconds;
}

void StepTimer::print(int32_t line) {
    const double milliseconds = step();
    if (!isQuiet) fprintf(stderr, "%s : %s : %d %f %f\n", file_, operation_, line, milliseconds, total_);
}

void StepTimer::print(const char* tag, int32_t line) {
    const double milliseconds = step();
    if (!isQuiet)
        fprintf(stderr, "%s : %s:(%s)%d %f %f\n", file_, operation_, tag, line, milliseconds, total_);
}

}  // namespace KAV_ENGINE
