#include "core/step_timer.h"

#include <cstdio>
#include <ctime>

namespace KAV_ENGINE {
namespace {

int64_t nanoseconds() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC_RAW, &now);
    return static_cast<int64_t>(now.tv_sec) * 1000000000 + now.tv_nsec;
}

}  // namespace

bool StepTimer::isQuiet = false;

StepTimer::StepTimer(const char* file, const char* operation)
    : file_(file), operation_(operation), last_(nanoseconds()) {}

double StepTimer::step() {
    const int64_t now = nanoseconds();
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
