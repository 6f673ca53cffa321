#include "motion/lsm/planar_solver.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "core/numbers.h"
#include "math/raw_double.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kMostParams = 8;
constexpr int32_t kMostSteps = 100;
constexpr double kLastStep = 1e-8;  // the largest change of a parameter that ends the iteration

struct Matrix {
    double m[9];
};

constexpr Matrix kIdentity = {{1, 0, 0, 0, 1, 0, 0, 0, 1}};

}  // namespace

// How the matrix that takes image k to the reference depends on its parameters.
struct PlanarModel {
    int32_t paramCount;
    double identity[kMostParams];
    void (*matrices)(Matrix* m, const double* params);  // the matrix, then its derivative by each parameter
    int32_t linearImages;  // up to this many images the residuals are linear, and one step solves them
    bool startsAtIdentity;
    bool restrained;
    double smallestPivot;
    bool refusesNegativePivots;
    double smallestDeterminant;  // of the upper left 2 x 2 of a matrix that has an inverse
    Status degenerateStatus;     // reported for one that has none
};

namespace {

void rigidMatrices(Matrix* m, const double* p) {
    const double c = RawDouble_cos(p[0]), s = RawDouble_sin(p[0]);
    m[0] = {{c, -s, p[1], s, c, p[2], 0, 0, 1}};
    m[1] = {{-s, -c, 0, c, -s, 0, 0, 0, 0}};
    m[2] = {{0, 0, 1, 0, 0, 0, 0, 0, 0}};
    m[3] = {{0, 0, 0, 0, 0, 1, 0, 0, 0}};
}

void similarityMatrices(Matrix* m, const double* p) {
    m[0] = {{p[0], -p[1], p[2], p[1], p[0], p[3], 0, 0, 1}};
    m[1] = {{1, 0, 0, 0, 1, 0, 0, 0, 0}};
    m[2] = {{0, -1, 0, 1, 0, 0, 0, 0, 0}};
    m[3] = {{0, 0, 1, 0, 0, 0, 0, 0, 0}};
    m[4] = {{0, 0, 0, 0, 0, 1, 0, 0, 0}};
}

void homographyMatrices(Matrix* m, const double* p) {
    std::copy_n(p, 8, m[0].m);
    m[0].m[8] = 1.0;
    for (int32_t n = 0; n < 8; ++n) {
        m[n + 1] = {};
        m[n + 1].m[n] = 1.0;
    }
}

constexpr int32_t kAnyNumber = std::numeric_limits<int32_t>::max();

constexpr PlanarModel kRigidModel = {.paramCount = 3,
                                     .identity = {0, 0, 0},
                                     .matrices = rigidMatrices,
                                     .linearImages = 0,
                                     .startsAtIdentity = true,
                                     .restrained = false,
                                     .smallestPivot = 1e-16,
                                     .refusesNegativePivots = false,
                                     .smallestDeterminant = 1e-8,
                                     .degenerateStatus = kFailure};
constexpr PlanarModel kSimilarityModel = {.paramCount = 4,
                                          .identity = {1, 0, 0, 0},
                                          .matrices = similarityMatrices,
                                          .linearImages = kAnyNumber,
                                          .startsAtIdentity = false,
                                          .restrained = false,
                                          .smallestPivot = 1e-16,
                                          .refusesNegativePivots = false,
                                          .smallestDeterminant = 1e-8,
                                          .degenerateStatus = kFailure};
constexpr PlanarModel kHomographyModel = {.paramCount = 8,
                                          .identity = {1, 0, 0, 0, 1, 0, 0, 0},
                                          .matrices = homographyMatrices,
                                          .linearImages = 2,
                                          .startsAtIdentity = false,
                                          .restrained = false,
                                          .smallestPivot = 1e-8,
                                          .refusesNegativePivots = true,
                                          .smallestDeterminant = 1e-16,
                                          .degenerateStatus = kOk};
constexpr PlanarModel kRestrainedModel = {.paramCount = 8,
                                          .identity = {1, 0, 0, 0, 1, 0, 0, 0},
                                          .matrices = homographyMatrices,
                                          .linearImages = 0,
                                          .startsAtIdentity = false,
                                          .restrained = true,
                                          .smallestPivot = 1e-8,
                                          .refusesNegativePivots = false,
                                          .smallestDeterminant = 1e-16,
                                          .degenerateStatus = kOk};

// Shifts are practically free, the perspective entries hardly move.
constexpr double kRestraint[kMostParams] = {1, 1, 1e10, 1, 1, 1e10, 0.001, 0.001};

// The sums of a pair are the weighted products of {1, x, y, xx, xy, yy}, of the point in image i < j, with
// {1, u, v, uu, uv, vv}, of the point in image j. With p = (x, y, 1), p[m] p[n] is number kSquare[m][n] of
// six.
constexpr int32_t kPowers = 6;
constexpr int32_t kSums = kPowers * kPowers;
constexpr int32_t kSquare[3][3] = {{3, 4, 1}, {4, 5, 2}, {1, 2, 0}};

void powersOf(double* powers, double x, double y) {
    const double values[kPowers] = {1.0, x, y, x * x, x * y, y * y};
    std::copy_n(values, kPowers, powers);
}

// A number for each correspondence: the sum of c[3 m + n] p[m] q[n].
struct Bilinear {
    double c[9];
};

// What separates the two points along one axis (0: x, 1: y) after a and b have taken them to the reference,
// times both denominators. Linear in a and in b, so that a derivative takes the place of its matrix.
Bilinear residual(const Matrix& a, const Matrix& b, int32_t axis) {
    const double *a0 = a.m + 3 * axis, *a2 = a.m + 6, *b0 = b.m + 3 * axis, *b2 = b.m + 6;
    Bilinear r;
    for (int32_t m = 0; m < 3; ++m) {
        for (int32_t n = 0; n < 3; ++n) r.c[3 * m + n] = a0[m] * b2[n] - a2[m] * b0[n];
    }
    return r;
}

// The weighted sum of r times s is the dot product of moments(r) and s.
Bilinear moments(const Bilinear& r, const double* sums) {
    Bilinear result = {};
    for (int32_t m = 0; m < 9; ++m) {
        for (int32_t n = 0; n < 9; ++n) {
            result.c[m] += sums[kSquare[m / 3][n / 3] * kPowers + kSquare[m % 3][n % 3]] * r.c[n];
        }
    }
    return result;
}

double dot(const Bilinear& a, const Bilinear& b) {
    double sum = 0.0;
    for (int32_t n = 0; n < 9; ++n) sum += a.c[n] * b.c[n];
    return sum;
}

// The normal equations of all parameters; only the upper triangle of the matrix is filled.
struct System {
    int32_t order;
    double* matrix;
    double* right;
};

// A pair's parameters and their places in the system; the reference has none.
struct PairUnknowns {
    int32_t count = 0;
    int32_t place[2 * kMostParams];
};

// Weighted products of the pair's residual [0] and its derivatives [1 and up], over both axes.
using PairProducts = double[1 + 2 * kMostParams][1 + 2 * kMostParams];

void multiplyResiduals(PairProducts products, const Matrix* a, int32_t aCount, const Matrix* b,
                       int32_t bCount, const double* sums) {
    const int32_t count = 1 + aCount + bCount;
    for (int32_t axis = 0; axis < 2; ++axis) {
        Bilinear r[1 + 2 * kMostParams];
        r[0] = residual(a[0], b[0], axis);
        for (int32_t n = 1; n <= aCount; ++n) r[n] = residual(a[n], b[0], axis);
        for (int32_t n = 1; n <= bCount; ++n) r[aCount + n] = residual(a[0], b[n], axis);
        for (int32_t m = 0; m < count; ++m) {
            const Bilinear weighted = moments(r[m], sums);
            for (int32_t n = m; n < count; ++n) products[m][n] += dot(weighted, r[n]);
        }
    }
}

// Holds the pair's images near their prior: the error e of the pair is multiplied by the exponential of
// sum ((p - prior) / scale)^2. Only derivatives of the exponent remain, g and 2 / scale^2: the exponential is
// a common factor of both sides.
void addRestraint(const System& system, const PlanarSolver& s, const double* params,
                  const PairUnknowns& unknowns, const PairProducts products) {
    const double e = products[0][0] / 2.0;
    const double* gradient = products[0] + 1;
    double g[2 * kMostParams];
    for (int32_t n = 0; n < unknowns.count; ++n) {
        const int32_t place = unknowns.place[n];
        const double curvature = 2.0 / (s.restraint[place] * s.restraint[place]);
        g[n] = curvature * (params[place] - s.prior[place]);
        system.matrix[int64_t{place} * system.order + place] += e * curvature;
        system.right[place] -= e * g[n];
    }
    for (int32_t m = 0; m < unknowns.count; ++m) {
        double* row = system.matrix + int64_t{unknowns.place[m]} * system.order;
        for (int32_t n = m; n < unknowns.count; ++n) {
            row[unknowns.place[n]] += gradient[m] * g[n] + g[m] * gradient[n] + e * g[m] * g[n];
        }
    }
}

void addPair(const System& system, const PlanarSolver& s, const double* params, int32_t i, int32_t j) {
    const int32_t paramCount = s.model->paramCount;
    Matrix a[1 + kMostParams] = {kIdentity}, b[1 + kMostParams];
    PairUnknowns unknowns;
    for (int32_t image : {i, j}) {
        if (image == 0) continue;
        const int32_t first = (image - 1) * paramCount;
        s.model->matrices(image == i ? a : b, params + first);
        for (int32_t n = 0; n < paramCount; ++n) unknowns.place[unknowns.count++] = first + n;
    }
    PairProducts products = {};
    multiplyResiduals(products, a, unknowns.count - paramCount, b, paramCount,
                      s.sums + pairIndex(i, j) * kSums);
    for (int32_t m = 0; m < unknowns.count; ++m) {
        double* row = system.matrix + int64_t{unknowns.place[m]} * system.order;
        for (int32_t n = m; n < unknowns.count; ++n) row[unknowns.place[n]] += products[m + 1][n + 1];
        system.right[unknowns.place[m]] -= products[0][m + 1];
    }
    if (s.model->restrained) addRestraint(system, s, params, unknowns, products);
}

// Takes the reference to the image whose matrix is h. False when there is no inverse whose last entry is 1.
bool invert(Matrix* inverse, const Matrix& h, double smallestDeterminant) {
    const double* m = h.m;
    const double determinant = m[0] * m[4] - m[1] * m[3];
    if (!(std::fabs(determinant) >= smallestDeterminant)) return false;
    *inverse = {{m[4] - m[5] * m[7], m[2] * m[7] - m[1], m[1] * m[5] - m[2] * m[4],  //
                 m[5] * m[6] - m[3], m[0] - m[2] * m[6], m[2] * m[3] - m[0] * m[5],  //
                 m[3] * m[7] - m[4] * m[6], m[1] * m[6] - m[0] * m[7], determinant}};
    for (double& entry : inverse->m) entry /= determinant;
    return true;
}

Status construct(PlanarSolver* s, Heap2* heap, const PlanarModel* model) {
    *s = {};
    s->model = model;
    s->heap = heap;
    s->failureCode = kNeverSolved;
    return kOk;
}

Status init(PlanarSolver* s, int32_t imageNum) {
    releaseBuffers(s);
    return imageNum < PlanarSolver::kFewestImages ? kInvalidArgument : allocateBuffers(s, imageNum);
}

Status clear(PlanarSolver* s) {
    if (!s->params) return kInvalidState;
    fillBuffers(s);
    return kOk;
}

Status copy(PlanarSolver* s, const PlanarSolver* source) {
    if (!source->params) return kInvalidState;
    const Status status = s->imageNum == source->imageNum ? kOk : init(s, source->imageNum);
    if (status == kOk) copyBuffers(s, source);
    return status;
}

Status addReal(PlanarSolver* s, int32_t i, double xi, double yi, int32_t j, double xj, double yj,
               double weight) {
    const Status status = checkPair(s, i, j);
    if (failed(status)) return status;
    if (i > j) return addReal(s, j, xj, yj, i, xi, yi, weight);
    double first[kPowers], second[kPowers];
    powersOf(first, xi, yi);
    powersOf(second, xj, yj);
    double* sums = s->sums + pairIndex(i, j) * kSums;
    for (int32_t m = 0; m < kPowers; ++m) {
        const double weighted = weight * first[m];
        for (int32_t n = 0; n < kPowers; ++n) sums[m * kPowers + n] += weighted * second[n];
    }
    return kOk;
}

Status clearBlock(PlanarSolver* s, int32_t i, int32_t j) {
    if (s->model == &kSimilarityModel) return kUnsupported;
    const Status status = checkPair(s, i, j);
    if (failed(status)) return status;
    std::fill_n(s->sums + pairIndex(std::min(i, j), std::max(i, j)) * kSums, kSums, 0.0);
    return kOk;
}

// Gauss-Newton steps on the parameters of all images at once. The record holds the last iterate that was
// found.
Status solve(PlanarSolver* s) {
    if (!s->params) return kInvalidState;
    const PlanarModel& model = *s->model;
    const int32_t order = model.paramCount * (s->imageNum - 1);
    HeapBlock<double> matrix(s->heap, int64_t{order} * order), step(s->heap, order), params(s->heap, order);
    if (!matrix || !step || !params) {
        s->failureCode = kNoWorkMemory;
        return kOutOfMemory;
    }
    const bool linear = s->imageNum <= model.linearImages;
    if (model.startsAtIdentity) {
        for (int32_t n = 0; n < order; ++n) s->params[n] = model.identity[n % model.paramCount];
    }
    // From all parameters 0, the one step of a linear fit is its solution.
    for (int32_t n = 0; n < order; ++n) params[n] = linear ? 0.0 : s->params[n];

    const System system = {order, matrix.get(), step.get()};
    for (int32_t count = 0; count < kMostSteps; ++count) {
        std::fill_n(system.matrix, int64_t{order} * order, 0.0);
        std::fill_n(system.right, order, 0.0);
        for (int32_t j = 1; j < s->imageNum; ++j) {
            for (int32_t i = 0; i < j; ++i) addPair(system, *s, params.get(), i, j);
        }
        if (!solveSymmetric(system.matrix, system.right, order, model.smallestPivot,
                            model.refusesNegativePivots)) {
            s->failureCode = kSingular;
            return kOk;
        }
        double largest = 0.0;
        for (int32_t n = 0; n < order; ++n) {
            params[n] += step[n];
            largest = std::max(largest, std::fabs(step[n]));
        }
        std::copy_n(params.get(), order, s->params);
        if (linear || largest < kLastStep) {
            s->failureCode = kSolved;
            return kOk;
        }
    }
    s->failureCode = kNotConverged;
    return kOk;
}

// The motion from the reference to image k; the identity when it has none.
Status output(const PlanarSolver* s, Matrix* motion, int32_t k) {
    *motion = kIdentity;
    if (!s->params) return kInvalidState;
    if (k < 0 || k >= s->imageNum) return kInvalidArgument;
    if (k == 0) return kOk;
    Matrix m[1 + kMostParams];
    s->model->matrices(m, s->params + int64_t{k - 1} * s->model->paramCount);
    return invert(motion, m[0], s->model->smallestDeterminant) ? kOk : s->model->degenerateStatus;
}

Status outputReal(const PlanarSolver* s, Mvec8Real* out, int32_t k) {
    Matrix motion;
    const Status status = output(s, &motion, k);
    *out = {};
    std::copy_n(motion.m, 9, out->m);
    return status;
}

Status outputFixed(const PlanarSolver* s, Mvec8F32* out, int32_t k) {
    Matrix motion;
    const Status status = output(s, &motion, k);
    for (int32_t n = 0; n < 9; ++n) out->m[n] = roundToInt32(motion.m[n] * 32768.0);
    return status;
}

Status outputRows(const PlanarSolver* s, int32_t* out, int32_t k) {
    Mvec8F32 motion;
    const Status status = outputFixed(s, &motion, k);
    if (status == kOk) std::copy_n(motion.m, 6, out);
    return status;
}

// A motion without an inverse leaves the parameters as they are.
Status setInitial(PlanarSolver* s, const double* motion, int32_t k) {
    if (k < 1 || k >= s->imageNum) return kInvalidArgument;
    double* params = s->params + int64_t{k - 1} * kMostParams;
    Matrix m, inverse;
    std::copy_n(motion, 8, m.m);
    m.m[8] = 1.0;
    if (invert(&inverse, m, s->model->smallestDeterminant)) std::copy_n(inverse.m, kMostParams, params);
    if (s->model->restrained) std::copy_n(params, kMostParams, s->prior + int64_t{k - 1} * kMostParams);
    return kOk;
}

Status setInitial(PlanarSolver* s, const Mvec8F32* motion, int32_t k) {
    double m[8];
    for (int32_t n = 0; n < 8; ++n) m[n] = fromQ15(motion->m[n]);
    return setInitial(s, m, k);
}

}  // namespace

SolverBuffers buffersOf(PlanarSolver* s, int32_t imageNum) {
    const int64_t params = int64_t{s->model->paramCount} * (imageNum - 1);
    if (!s->model->restrained) return {{{&s->sums, pairCount(imageNum) * kSums}, {&s->params, params}}};
    return {{{&s->sums, pairCount(imageNum) * kSums},
             {&s->params, params},
             {&s->prior, params},
             {&s->restraint, params}}};
}

void fillBuffers(PlanarSolver* s) {
    const int32_t count = s->model->paramCount;
    std::fill_n(s->sums, pairCount(s->imageNum) * kSums, 0.0);
    for (int32_t k = 0; k < s->imageNum - 1; ++k) {
        std::copy_n(s->model->identity, count, s->params + k * count);
        if (!s->model->restrained) continue;
        std::copy_n(s->model->identity, count, s->prior + k * count);
        std::copy_n(kRestraint, count, s->restraint + k * count);
    }
}

KAV_DEFINE_SOLVER(MILsm3R, construct(s, heap, &kRigidModel))
KAV_DEFINE_SOLVER(MILsm4, construct(s, heap, &kSimilarityModel))
KAV_DEFINE_SOLVER(MILsm8, construct(s, heap, &kHomographyModel))
KAV_DEFINE_SOLVER(MILsm8St, construct(s, heap, &kRestrainedModel))

KAV_SIMILARITY_MOTIONS(KAV_DEFINE_OPERATION, MILsm3R)
KAV_SIMILARITY_MOTIONS(KAV_DEFINE_OPERATION, MILsm4)
KAV_HOMOGRAPHY_MOTIONS(KAV_DEFINE_OPERATION, MILsm8)
KAV_HOMOGRAPHY_MOTIONS(KAV_DEFINE_OPERATION, MILsm8St)

Status MILsm3R_setInitialMvec(MILsm3R*, const Mvec8F32*, int32_t) {
    return kOk;
}

Status MILsm3R_setInitialMvecReal(MILsm3R*, const Mvec8Real*, int32_t) {
    return kOk;
}

Status MILsm8St_setRestraint(MILsm8St* s, const double* scales, int32_t k) {
    if (k < 1 || k >= s->imageNum || std::find(scales, scales + kMostParams, 0.0) != scales + kMostParams) {
        return kInvalidArgument;
    }
    std::copy_n(scales, kMostParams, s->restraint + int64_t{k - 1} * kMostParams);
    return kOk;
}

}  // namespace KAV_ENGINE
