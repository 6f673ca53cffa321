#include "core/step_timer.h"

#include <cstdio>

#include "core/env.h"

namespace KAV_ENGINE {

bool StepTimer::isQuiet = false;

StepTimer::StepTimer(const char* file, const char* operation)
    : file_(file), operation_(operation), last_(Env_getTick(nullptr)) {}

void StepTimer::print(int32_t line) {
    print(nullptr, line);
}

void StepTimer::print(const char* tag, int32_t line) {
    if (isQuiet || !operation_) return;
    const uint64_t now = Env_getTick(nullptr);
    const double step = static_cast<double>(now - last_) * 1e-6;
    last_ = now;
    total_ += step;
    if (tag) {
        fprintf(stderr, "%s : %s:(%s)%d %f %f\n", file_, operation_, tag, line, step, total_);
    } else {
        fprintf(stderr, "%s : %s : %d %f %f\n", file_, operation_, line, step, total_);
    }
}

void StepTimer::print(std::initializer_list<int32_t> lines) {
    for (const int32_t line : lines) print(line);
}

void StepTimer::printSteps(int32_t count, const char* tag, int32_t line) {
    for (int32_t i = 0; i < count; ++i) print(tag, line);
}

}  // namespace KAV_ENGINE
