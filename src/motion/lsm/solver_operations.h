// What all solvers share: the operations that each exports under its own name, the life of their buffers, and
// the solution of their normal equations.
#pragma once

#include <algorithm>

#include "core/heap.h"
#include "core/status.h"
#include "motion/lsm/lsm.h"

// OPERATION(Solver, name, parameters, result) for each operation; Solver is the record's name and the prefix
// of its functions.
#define KAV_SOLVER_OPERATIONS(OPERATION, Solver)                                                             \
    OPERATION(Solver, memClear, (Solver * s), releaseBuffers(s))                                             \
    OPERATION(Solver, init, (Solver * s, int32_t imageNum), init(s, imageNum))                               \
    OPERATION(Solver, clear, (Solver * s), clear(s))                                                         \
    OPERATION(Solver, changeImageNum, (Solver * s, int32_t imageNum), changeImageNum(s, imageNum))           \
    OPERATION(Solver, copy, (Solver * s, const Solver* source), copy(s, source))                             \
    OPERATION(Solver, add,                                                                                   \
              (Solver * s, int32_t i, int32_t xi, int32_t yi, int32_t j, int32_t xj, int32_t yj, int32_t w), \
              addReal(s, i, xi, yi, j, xj, yj, w))                                                           \
    OPERATION(Solver, addF32,                                                                                \
              (Solver * s, int32_t i, int32_t xi, int32_t yi, int32_t j, int32_t xj, int32_t yj, int32_t w), \
              addReal(s, i, fromQ15(xi), fromQ15(yi), j, fromQ15(xj), fromQ15(yj), fromQ15(w)))              \
    OPERATION(Solver, addReal,                                                                               \
              (Solver * s, int32_t i, double xi, double yi, int32_t j, double xj, double yj, double w),      \
              addReal(s, i, xi, yi, j, xj, yj, w))                                                           \
    OPERATION(Solver, solve, (Solver * s), solve(s))                                                         \
    OPERATION(Solver, getFailureCode, (Solver * s, int32_t * code), getFailureCode(s, code))                 \
    OPERATION(Solver, clearBlock, (Solver * s, int32_t i, int32_t j), clearBlock(s, i, j))

#define KAV_DECLARE_OPERATION(Solver, name, parameters, result) \
    Status Solver##_##name parameters KAV_SYMBOL(Solver##_##name);
#define KAV_DEFINE_OPERATION(Solver, name, parameters, result) \
    Status Solver##_##name parameters {                        \
        return result;                                         \
    }

// The life of a solver, and the operations above.
#define KAV_DECLARE_SOLVER(Solver)                                                    \
    Status construct_##Solver(Solver* s, Heap2* heap) KAV_SYMBOL(construct_##Solver); \
    Status destruct_##Solver(Solver* s) KAV_SYMBOL(destruct_##Solver);                \
    KAV_SOLVER_OPERATIONS(KAV_DECLARE_OPERATION, Solver)
#define KAV_DEFINE_SOLVER(Solver, constructed)          \
    Status construct_##Solver(Solver* s, Heap2* heap) { \
        return constructed;                             \
    }                                                   \
    Status destruct_##Solver(Solver* s) {               \
        return releaseBuffers(s);                       \
    }                                                   \
    KAV_SOLVER_OPERATIONS(KAV_DEFINE_OPERATION, Solver)

namespace KAV_ENGINE {

constexpr double fromQ15(int32_t value) {
    return value / 32768.0;
}

constexpr int32_t kMostImages = 1 << 20;  // keeps the sizes of all buffers within 64 bits

// The place of the pair i < j among all pairs. It does not depend on the number of images, so the pairs among
// the first images always come first.
constexpr int64_t pairIndex(int32_t i, int32_t j) {
    return int64_t{j} * (j - 1) / 2 + i;
}
constexpr int64_t pairCount(int32_t imageNum) {
    return pairIndex(0, imageNum);
}

// Whether sums can be kept for images i and j.
template <class Solver>
Status checkPair(const Solver* s, int32_t i, int32_t j) {
    if (!s) return kInvalidArgument;
    if (!s->params) return kInvalidState;
    const bool valid = i != j && i >= 0 && j >= 0 && i < s->imageNum && j < s->imageNum;
    return valid ? kOk : kInvalidArgument;
}

// A solver names its buffers, and the number of values in each for a number of images, with buffersOf; the
// values of more images begin with those of fewer. fillBuffers sets them for a solver to which nothing was
// added.
struct SolverBuffer {
    double** data;
    int64_t count;
};
struct SolverBuffers {
    SolverBuffer list[4];
    const SolverBuffer* begin() const { return list; }
    const SolverBuffer* end() const {
        return std::find_if(list, list + 4, [](auto& b) { return !b.data; });
    }
};

template <class Solver>
Status releaseBuffers(Solver* s) {
    if (!s) return kInvalidArgument;
    for (const SolverBuffer& buffer : buffersOf(s, s->imageNum)) {
        Heap2_free(s->heap, *buffer.data);
        *buffer.data = nullptr;
    }
    s->imageNum = 0;
    return kOk;
}

template <class Solver>
Status allocateBuffers(Solver* s, int32_t imageNum) {
    if (imageNum > kMostImages) return kOutOfMemory;
    for (const SolverBuffer& buffer : buffersOf(s, imageNum)) {
        *buffer.data = HeapBlock<double>(s->heap, buffer.count).release();
        if (!*buffer.data) {
            releaseBuffers(s);
            return kOutOfMemory;
        }
    }
    s->imageNum = imageNum;
    fillBuffers(s);
    return kOk;
}

template <class Solver>
void copyBuffers(Solver* s, const Solver* source) {
    const int32_t images = std::min(s->imageNum, source->imageNum);
    const SolverBuffers from = buffersOf(const_cast<Solver*>(source), images);
    const SolverBuffer* next = from.begin();
    for (const SolverBuffer& to : buffersOf(s, images)) std::copy_n(*next++->data, to.count, *to.data);
}

template <class Solver>
Status changeImageNum(Solver* s, int32_t imageNum) {
    if (!s || imageNum < Solver::kFewestImages) return kInvalidArgument;
    if (!s->params) return kInvalidState;
    Solver changed = *s;
    for (const SolverBuffer& buffer : buffersOf(&changed, 0)) *buffer.data = nullptr;
    const Status status = allocateBuffers(&changed, imageNum);
    if (failed(status)) return status;
    copyBuffers(&changed, s);
    releaseBuffers(s);
    *s = changed;
    return kOk;
}

template <class Solver>
Status getFailureCode(const Solver* s, int32_t* code) {
    if (!s || !code) return kInvalidArgument;
    *code = s->failureCode;
    return kOk;
}

// Solves a x = b, where `a` is symmetric, of order n, and only its upper triangle is read. x replaces b, and
// `a` is lost. False when a pivot is smaller than smallestPivot, in magnitude or, when negative ones are
// refused, as it is.
bool solveSymmetric(double* a, double* b, int32_t n, double smallestPivot, bool refuseNegative);

}  // namespace KAV_ENGINE
