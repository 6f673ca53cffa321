// Prints to the standard error stream how long each step of an operation took.
#pragma once

#include <cstdint>
#include <initializer_list>

#include "core/engine.h"

namespace KAV_ENGINE {

// Times run from construction, in milliseconds. `line` names the step to those who compare logs: a number of
// its own, which stays when the code moves, or else the caller's source line.
//
// Logs keep a line for every step, also where the code does several in one go: the first of these lines
// carries the time.
class StepTimer {
  public:
    StepTimer() = default;  // prints nothing
    StepTimer(const char* file, const char* operation);

    // "file : operation : line step total"
    void print(int32_t line = __builtin_LINE());
    // "file : operation:(tag)line step total"
    void print(const char* tag, int32_t line = __builtin_LINE());

    // Several steps in one go: by their numbers, or so many without one.
    void print(std::initializer_list<int32_t> lines);
    void printSteps(int32_t count, const char* tag = nullptr, int32_t line = __builtin_LINE());

    static bool isQuiet;  // prints nothing: for tests

  private:
    const char* file_ = nullptr;
    const char* operation_ = nullptr;
    uint64_t last_ = 0;  // from Env_getTick
    double total_ = 0.0;
};

}  // namespace KAV_ENGINE
