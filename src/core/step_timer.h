// Prints to the standard error stream how long each step of an operation took.
#pragma once

#include <cstdint>

#include "core/engine.h"

namespace KAV_ENGINE {

// Times run from construction, in milliseconds. `line` names the step to those who
// compare logs: a number of its own, which stays when the code moves, or else the caller's source line.
class StepTimer {
  public:
    StepTimer(const char* file, const char* operation);

    // "file : operation : line step total"
    void print(int32_t line = __builtin_LINE());
    // "file : operation:(tag)line step total"
    void print(const char* tag, int32_t line = __builtin_LINE());

    static bool isQuiet;  // prints nothing: for tests

  private:
    double step();  // since the last line; adds to the total

    const char* file_;
    const char* operation_;
    uint64_t last_;  // from Env_getTick
    double total_ = 0.0;
};

}  // namespace KAV_ENGINE
