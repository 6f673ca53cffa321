// Prints to the standard error stream how long each step of an operation took.
#pragma once

#include <cstdint>

#include "core/engine.h"

namespace KAV_ENGINE {

// Times run from construction, in milliseconds of the raw monotonic clock. A line names the place that it was
// printed from by a number: the caller's source line, unless it gives a fixed one.
class StepTimer {
  public:
    StepTimer(const char* file, const char* operation);

    // "file : operation : line step total"
    void print(int32_t line = __builtin_LINE());
    // "file : operation:(tag)line step total"
    void print(const char* tag, int32_t line = __builtin_LINE());

  private:
    double step();  // since the last line; adds to the total

    const char* file_;
    const char* operation_;
    int64_t last_;  // nanoseconds
    double total_ = 0.0;
};

}  // namespace KAV_ENGINE
