// What all solvers share: the list of operations that each exports under its own name, and the rules for
// image numbers.
#pragma once

#include "core/status.h"
#include "motion/motion_matrix.h"

// OPERATION(Solver, name, parameters, arguments) for each; Solver is the record's name and the functions'
// prefix.
#define KAV_SOLVER_OPERATIONS(OPERATION, Solver)                                                             \
    OPERATION(Solver, memClear, (Solver * s), (s))                                                           \
    OPERATION(Solver, init, (Solver * s, int32_t imageNum), (s, imageNum))                                   \
    OPERATION(Solver, clear, (Solver * s), (s))                                                              \
    OPERATION(Solver, changeImageNum, (Solver * s, int32_t imageNum), (s, imageNum))                         \
    OPERATION(Solver, copy, (Solver * s, const Solver* source), (s, source))                                 \
    OPERATION(Solver, add,                                                                                   \
              (Solver * s, int32_t i, int32_t xi, int32_t yi, int32_t j, int32_t xj, int32_t yj, int32_t w), \
              (s, i, xi, yi, j, xj, yj, w))                                                                  \
    OPERATION(Solver, addF32,                                                                                \
              (Solver * s, int32_t i, int32_t xi, int32_t yi, int32_t j, int32_t xj, int32_t yj, int32_t w), \
              (s, i, xi, yi, j, xj, yj, w))                                                                  \
    OPERATION(Solver, addReal,                                                                               \
              (Solver * s, int32_t i, double xi, double yi, int32_t j, double xj, double yj, double w),      \
              (s, i, xi, yi, j, xj, yj, w))                                                                  \
    OPERATION(Solver, solve, (Solver * s), (s))                                                              \
    OPERATION(Solver, getFailureCode, (Solver * s, int32_t * code), (s, code))                               \
    OPERATION(Solver, clearBlock, (Solver * s, int32_t i, int32_t j), (s, i, j))

#define KAV_DECLARE_OPERATION(Solver, name, parameters, arguments) \
    Status Solver##_##name parameters KAV_SYMBOL(Solver##_##name);

namespace KAV_ENGINE {

constexpr double kQ15 = 1.0 / 32768.0;

constexpr bool isPair(int32_t i, int32_t j, int32_t imageNum) {
    return i != j && i >= 0 && j >= 0 && i < imageNum && j < imageNum;
}

// The place of the pair i < j among all pairs. It does not depend on the number of images, so the pairs of
// the first images always come first.
constexpr int64_t pairIndex(int32_t i, int32_t j) {
    return static_cast<int64_t>(j) * (j - 1) / 2 + i;
}
constexpr int64_t pairCount(int32_t imageNum) {
    return pairIndex(0, imageNum);
}

}  // namespace KAV_ENGINE
