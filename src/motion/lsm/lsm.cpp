#include "motion/lsm/lsm.h"

#include "core/heap.h"
#include "motion/lsm/planar_solver.h"
#include "motion/lsm/rotation_solver.h"

namespace KAV_ENGINE {
namespace {

// A solver's function with the record behind a void pointer.
template <auto Function>
struct Erased;
template <class Solver, class... Args, Status (*Function)(Solver*, Args...)>
struct Erased<Function> {
    static Status call(void* solver, Args... args) { return Function(static_cast<Solver*>(solver), args...); }
    static Status copy(void* solver, const void* source) {
        return Function(static_cast<Solver*>(solver), static_cast<const Solver*>(source));
    }
};
template <auto Function>
constexpr auto erased = Erased<Function>::call;

struct SolverKind {
    uint32_t size;
    MILsmOperations operations;
};

// The operations that differ between the solvers stand between `solve` and `getFailureCode`.
#define KAV_SOLVER_KIND(Solver, ...)                                                                     \
    {                                                                                                    \
        sizeof(Solver), {                                                                                \
            .construct = erased<construct_##Solver>, .destruct = erased<destruct_##Solver>,              \
            .init = erased<Solver##_init>, .clear = erased<Solver##_clear>,                              \
            .changeImageNum = erased<Solver##_changeImageNum>, .copy = Erased<Solver##_copy>::copy,      \
            .add = erased<Solver##_add>, .addF32 = erased<Solver##_addF32>,                              \
            .addReal = erased<Solver##_addReal>, .solve = erased<Solver##_solve>, __VA_ARGS__,           \
            .getFailureCode = erased<Solver##_getFailureCode>, .clearBlock = erased<Solver##_clearBlock> \
        }                                                                                                \
    }

// clang-format off
constexpr SolverKind kKinds[] = {
    KAV_SOLVER_KIND(MILsm3R,
        .outputMvec = erased<MILsm3R_outputMvec8>,
        .outputMvecReal = erased<MILsm3R_outputMvec8Real>,
        .setInitialMvec = erased<MILsm3R_setInitialMvec>,
        .setInitialMvecReal = erased<MILsm3R_setInitialMvecReal>,
        .setCameraParam = nullptr),
    KAV_SOLVER_KIND(MILsm4,
        .outputMvec = erased<MILsm4_outputMvec8>,
        .outputMvecReal = erased<MILsm4_outputMvec8Real>,
        .setInitialMvec = nullptr,
        .setInitialMvecReal = nullptr,
        .setCameraParam = nullptr),
    KAV_SOLVER_KIND(MILsm8,
        .outputMvec = erased<MILsm8_outputMvec>,
        .outputMvecReal = erased<MILsm8_outputMvecReal>,
        .setInitialMvec = erased<MILsm8_setInitialMvec>,
        .setInitialMvecReal = erased<MILsm8_setInitialMvecReal>,
        .setCameraParam = nullptr),
    KAV_SOLVER_KIND(MILsm8St,
        .outputMvec = erased<MILsm8St_outputMvec>,
        .outputMvecReal = erased<MILsm8St_outputMvecReal>,
        .setInitialMvec = erased<MILsm8St_setInitialMvec>,
        .setInitialMvecReal = erased<MILsm8St_setInitialMvecReal>,
        .setCameraParam = nullptr),
    KAV_SOLVER_KIND(MILsm8R,
        .outputMvec = erased<MILsm8R_outputMvec>,
        .outputMvecReal = erased<MILsm8R_outputMvecReal>,
        .setInitialMvec = erased<MILsm8R_setInitialMvec>,
        .setInitialMvecReal = erased<MILsm8R_setInitialMvecReal>,
        .setCameraParam = erased<MILsm8R_setCameraParam>),
    KAV_SOLVER_KIND(MILsm8RFixedPoint,
        .outputMvec = erased<MILsm8RFixedPoint_outputMvec>,
        .outputMvecReal = erased<MILsm8RFixedPoint_outputMvecReal>,
        .setInitialMvec = erased<MILsm8RFixedPoint_setInitialMvec>,
        .setInitialMvecReal = erased<MILsm8RFixedPoint_setInitialMvecReal>,
        .setCameraParam = erased<MILsm8RFixedPoint_setCameraParam>),
};
// clang-format on

constexpr int32_t kKindCount = sizeof kKinds / sizeof kKinds[0];

// `notOffered` is the result where the solver lacks the operation.
template <class... Parameters, class... Args>
Status call(MILsm* m, Status (*MILsmOperations::*operation)(void*, Parameters...), Status notOffered,
            Args... args) {
    if (!m->ownedSolver) return kInvalidState;
    const auto function = m->operations.*operation;
    return function ? function(m->ownedSolver, args...) : notOffered;
}

using Operations = MILsmOperations;

}  // namespace

Status construct_MILsm(MILsm* m, Heap2* heap) {
    *m = {};
    m->heap = heap;
    return kOk;
}

Status destruct_MILsm(MILsm* m) {
    return MILsm_memClear(m);
}

Status MILsm_memClear(MILsm* m) {
    if (!m->ownedSolver) return kOk;
    m->operations.destruct(m->ownedSolver);
    Heap2_free(m->heap, m->ownedSolver);
    m->solver = m->ownedSolver = nullptr;
    return kOk;
}

Status MILsm_init(MILsm* m, int32_t type, int32_t imageNum) {
    MILsm_memClear(m);
    m->type = type;
    m->imageNum = imageNum;
    if (type < 0 || type >= kKindCount) return kInvalidArgument;
    m->solver = m->ownedSolver = Heap2_malloc(m->heap, kKinds[type].size);
    if (!m->ownedSolver) return kOutOfMemory;
    m->operations = kKinds[type].operations;
    return m->operations.construct(m->solver, m->heap) | m->operations.init(m->solver, imageNum);
}

Status MILsm_copy(MILsm* m, const MILsm* source) {
    if (m == source) return kOk;
    const Status status = MILsm_init(m, source->type, source->imageNum);
    if (!source->ownedSolver) return status | kInvalidState;
    return status | call(m, &Operations::copy, kInvalidState, source->ownedSolver);
}

Status MILsm_changeImageNum(MILsm* m, int32_t imageNum) {
    const Status status = call(m, &Operations::changeImageNum, kInvalidState, imageNum);
    m->imageNum = imageNum;
    return status;
}

Status MILsm_clear(MILsm* m) {
    return call(m, &Operations::clear, kInvalidState);
}

Status MILsm_add(MILsm* m, int32_t i, int32_t xi, int32_t yi, int32_t j, int32_t xj, int32_t yj,
                 int32_t weight) {
    return call(m, &Operations::add, kInvalidState, i, xi, yi, j, xj, yj, weight);
}

Status MILsm_addF32(MILsm* m, int32_t i, int32_t xi, int32_t yi, int32_t j, int32_t xj, int32_t yj,
                    int32_t weight) {
    return call(m, &Operations::addF32, kInvalidState, i, xi, yi, j, xj, yj, weight);
}

Status MILsm_addReal(MILsm* m, int32_t i, double xi, double yi, int32_t j, double xj, double yj,
                     double weight) {
    return call(m, &Operations::addReal, kUnsupported, i, xi, yi, j, xj, yj, weight);
}

Status MILsm_clearBlock(MILsm* m, int32_t i, int32_t j) {
    return call(m, &Operations::clearBlock, kInvalidState, i, j);
}

Status MILsm_setInitialMvec(MILsm* m, const Mvec8F32* motion, int32_t k) {
    return call(m, &Operations::setInitialMvec, kOk, motion, k);
}

Status MILsm_setInitialMvecReal(MILsm* m, const Mvec8Real* motion, int32_t k) {
    return call(m, &Operations::setInitialMvecReal, kOk, motion, k);
}

Status MILsm_setCameraParam(MILsm* m, int32_t width, int32_t height, double aov) {
    return call(m, &Operations::setCameraParam, kOk, width, height, aov);
}

Status MILsm_solve(MILsm* m) {
    return call(m, &Operations::solve, kInvalidState);
}

Status MILsm_outputMvec(MILsm* m, Mvec8F32* out, int32_t k) {
    return call(m, &Operations::outputMvec, kInvalidState, out, k);
}

Status MILsm_outputMvecReal(MILsm* m, Mvec8Real* out, int32_t k) {
    return call(m, &Operations::outputMvecReal, kInvalidState, out, k);
}

Status MILsm_getFailureCode(MILsm* m, int32_t* code) {
    return call(m, &Operations::getFailureCode, kInvalidState, code);
}

}  // namespace KAV_ENGINE
