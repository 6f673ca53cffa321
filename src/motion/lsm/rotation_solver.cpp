#include "motion/lsm/rotation_solver.h"

#include <cmath>

#include "core/numbers.h"
#include "math/raw_double.h"
#include "motion/lsm/fixed_trig.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kRaySums = 6;
constexpr int32_t kPairSums = 9;
constexpr int32_t kFixedLimit = 80;  // the largest image whose rays fit the integer sums

// The upper triangle of a ray's products with itself.
constexpr int32_t kTriangle[kRaySums][2] = {{0, 0}, {0, 1}, {0, 2}, {1, 1}, {1, 2}, {2, 2}};
constexpr int32_t kSymmetric[3][3] = {{0, 1, 2}, {1, 3, 4}, {2, 4, 5}};

// How the two solvers differ. One turns about Y last, the other about Z.
struct Method {
    int32_t order[3];  // of the angles, from the left factor to the right
    int32_t steps;
    bool fixedPoint;  // sines and matrices have 15 fraction bits
    double damping;   // added to the diagonal of three and more images
};
constexpr Method kExact = {{0, 1, 2}, 100, false, 1e-16};
constexpr Method kFixed = {{2, 1, 0}, 1, true, 0.0};

// An image's rotation, and its derivatives by the three angles.
struct Rotation {
    Rot3DR value;
    Rot3DR derivative[3];
};

constexpr Rotation kNoRotation = {{{1, 0, 0, 0, 1, 0, 0, 0, 1}}, {}};

// About Y (angle 0), X (1) or Z (2); `one` is 0 in a derivative.
Rot3DR aboutAxis(int32_t angle, double c, double s, double one) {
    if (angle == 0) return {{c, 0, s, 0, one, 0, -s, 0, c}};
    if (angle == 1) return {{one, 0, 0, 0, c, -s, 0, s, c}};
    return {{c, -s, 0, s, c, 0, 0, 0, one}};
}

Rot3DR product(const Rot3DR* const factors[3], bool fixedPoint) {
    Rot3DR result;
    Rot3DR_mult(&result, factors[0], factors[1]);
    Rot3DR_mult(&result, &result, factors[2]);
    if (fixedPoint) {
        for (double& entry : result.r) entry = fromQ15(roundToInt32(entry * 32768.0));
    }
    return result;
}

void rotate(Rotation* rotation, const double* angles, const Method& method) {
    Rot3DR turn[3], derivative[3];
    for (int32_t n = 0; n < 3; ++n) {
        double c, s;
        if (method.fixedPoint) {
            int32_t sine, cosine;
            mi_lsm_sincos(&sine, &cosine, roundToInt32(angles[n] * 32768.0));
            s = fromQ15(sine);
            c = fromQ15(cosine);
        } else {
            s = RawDouble_sin(angles[n]);
            c = RawDouble_cos(angles[n]);
        }
        turn[n] = aboutAxis(n, c, s, 1.0);
        derivative[n] = aboutAxis(n, -s, c, 0.0);
    }
    const Rot3DR* factors[3] = {&turn[method.order[0]], &turn[method.order[1]], &turn[method.order[2]]};
    rotation->value = product(factors, method.fixedPoint);
    for (int32_t place = 0; place < 3; ++place) {
        const int32_t angle = method.order[place];
        factors[place] = &derivative[angle];
        rotation->derivative[angle] = product(factors, method.fixedPoint);
        factors[place] = &turn[angle];
    }
}

// The weighted sum of (a u) . (b v) over the correspondences whose products u v^T have these sums.
double sumOfProducts(const Rot3DR& a, const double* sums, const Rot3DR& b) {
    double sum = 0.0;
    for (int32_t m = 0; m < 3; ++m) {
        for (int32_t n = 0; n < 3; ++n) {
            const double overRows = a.r[m] * b.r[n] + a.r[m + 3] * b.r[n + 3] + a.r[m + 6] * b.r[n + 6];
            sum += overRows * sums[3 * m + n];
        }
    }
    return sum;
}

// The normal equations of the cost: the weighted sum of |R_i u - R_j v|^2.
void buildSystem(double* matrix, double* right, const MILsm8R& s, const Rotation* rotations) {
    const int64_t order = 3 * (s.imageNum - 1);
    std::fill_n(matrix, order * order, 0.0);
    std::fill_n(right, order, 0.0);
    for (int32_t j = 1; j < s.imageNum; ++j) {
        const Rotation& rj = rotations[j];
        const int32_t atJ = 3 * (j - 1);
        double own[9];
        for (int32_t n = 0; n < 9; ++n) own[n] = s.imageSums[(j - 1) * kRaySums + kSymmetric[n / 3][n % 3]];
        for (int32_t a = 0; a < 3; ++a) {
            double* row = matrix + (atJ + a) * order + atJ;
            for (int32_t b = a; b < 3; ++b) row[b] = sumOfProducts(rj.derivative[a], own, rj.derivative[b]);
            right[atJ + a] -= sumOfProducts(rj.value, own, rj.derivative[a]);
        }
        for (int32_t i = 0; i < j; ++i) {
            const Rotation& ri = rotations[i];
            const double* sums = s.pairSums + pairIndex(i, j) * kPairSums;
            for (int32_t b = 0; b < 3; ++b) right[atJ + b] += sumOfProducts(ri.value, sums, rj.derivative[b]);
            if (i == 0) continue;
            const int32_t atI = 3 * (i - 1);
            for (int32_t a = 0; a < 3; ++a) {
                right[atI + a] += sumOfProducts(ri.derivative[a], sums, rj.value);
                double* row = matrix + (atI + a) * order + atJ;
                for (int32_t b = 0; b < 3; ++b)
                    row[b] = -sumOfProducts(ri.derivative[a], sums, rj.derivative[b]);
            }
        }
    }
}

// Solves the one rotation of two images by the adjugate. False when the matrix is singular.
bool solveRotation(const double* h, double* g) {
    const double xx = h[4] * h[8] - h[5] * h[5], xy = h[2] * h[5] - h[1] * h[8],
                 xz = h[1] * h[5] - h[2] * h[4];
    const double yy = h[0] * h[8] - h[2] * h[2], yz = h[1] * h[2] - h[0] * h[5],
                 zz = h[0] * h[4] - h[1] * h[1];
    const double determinant = h[0] * xx + h[1] * xy + h[2] * xz;
    if (!(std::fabs(determinant) >= 1e-8)) return false;
    const double x = g[0], y = g[1], z = g[2];
    g[0] = (xx * x + xy * y + xz * z) / determinant;
    g[1] = (xy * x + yy * y + yz * z) / determinant;
    g[2] = (xz * x + yz * y + zz * z) / determinant;
    return true;
}

Status solve(MILsm8R* s, const Method& method) {
    if (!s) return kInvalidArgument;
    if (!s->params) return kInvalidState;
    const int32_t order = 3 * (s->imageNum - 1);
    HeapBlock<double> matrix(s->heap, int64_t{order} * order), step(s->heap, order);
    HeapBlock<Rotation> rotations(s->heap, s->imageNum);
    if (!matrix || !step || !rotations) {
        s->failureCode = kNoWorkMemory;
        return kOutOfMemory;
    }
    rotations[0] = kNoRotation;
    for (int32_t count = 0; count < method.steps; ++count) {
        for (int32_t k = 1; k < s->imageNum; ++k) rotate(&rotations[k], s->params + 3 * (k - 1), method);
        buildSystem(matrix.get(), step.get(), *s, rotations.get());
        if (s->imageNum == 2) {
            if (!solveRotation(matrix.get(), step.get())) {
                s->failureCode = kSingularRotation;
                return kOk;
            }
        } else {
            for (int32_t n = 0; n < order; ++n) matrix[n * (int64_t{order} + 1)] += method.damping;
            if (!solveSymmetric(matrix.get(), step.get(), order, 1e-16, false)) {
                s->failureCode = kSingular;
                return kOk;
            }
        }
        double largest = 0.0;
        for (int32_t n = 0; n < order; ++n) {
            const double angle = s->params[n] += step[n];
            largest = std::max(largest, std::fabs(step[n]) / std::max(angle, 1.0));
        }
        if (method.steps == 1 || largest < s->tolerance) {
            s->failureCode = kSolved;
            return kOk;
        }
    }
    s->failureCode = kNotConverged;
    return kOk;
}

Status solve(MILsm8R* s) {
    return solve(s, kExact);
}
Status solve(MILsm8RFixedPoint* s) {
    return solve(s, kFixed);
}

Status construct(MILsm8R* s, Heap2* heap) {
    *s = {};
    s->failureCode = kNeverSolved;
    s->camera = {250.0, 160.0, 160.0};
    s->tolerance = 1e-12;
    s->heap = heap;
    return kOk;
}

Status construct(MILsm8RFixedPoint* s, Heap2* heap) {
    if (!s || !heap) return kInvalidArgument;
    *s = {};
    construct(static_cast<MILsm8R*>(s), heap);
    s->fixedSums = 1;
    return kOk;
}

Status clear(MILsm8R* s) {
    if (!s) return kInvalidArgument;
    if (!s->params) return kInvalidState;
    fillBuffers(s);
    return Mvec8Real_setIdentity(&s->base);
}

Status init(MILsm8R* s, int32_t imageNum) {
    if (!s) return kInvalidArgument;
    releaseBuffers(s);
    if (imageNum < MILsm8R::kFewestImages) return kInvalidArgument;
    const Status status = allocateBuffers(s, imageNum);
    return failed(status) ? status : clear(s);
}

// Everything but the outcome of the last solve; each keeps its own buffers.
template <class Solver>
Status copy(Solver* s, const Solver* source) {
    if (!s || !source) return kInvalidArgument;
    if (!s->params || s->imageNum != source->imageNum) return kInvalidState;
    copyBuffers(s, source);
    const Solver own = *s;
    *s = *source;
    s->failureCode = own.failureCode;
    s->tolerance = own.tolerance;
    s->params = own.params;
    s->imageSums = own.imageSums;
    s->pairSums = own.pairSums;
    s->heap = own.heap;
    return kOk;
}

// The sums of the images, for a correspondence that has been added to those of its pair.
void addRay(MILsm8R* s, int32_t image, const double* ray, double weight) {
    if (image == 0) return;
    double* sums = s->imageSums + int64_t{image - 1} * kRaySums;
    for (int32_t n = 0; n < kRaySums; ++n) sums[n] += weight * ray[kTriangle[n][0]] * ray[kTriangle[n][1]];
}

void normalize(double* ray) {
    const double scale = 1.0 / RawDouble_sqrt(ray[0] * ray[0] + ray[1] * ray[1] + ray[2] * ray[2]);
    for (int32_t n = 0; n < 3; ++n) ray[n] *= scale;
}

// Rays of any length.
Status addRays(MILsm8R* s, int32_t i, const double* u, int32_t j, const double* v, double weight) {
    const Status status = checkPair(s, i, j);
    if (failed(status)) return status;
    if (i > j) return addRays(s, j, v, i, u, weight);
    double rays[2][3];
    std::copy_n(u, 3, rays[0]);
    std::copy_n(v, 3, rays[1]);
    normalize(rays[0]);
    normalize(rays[1]);
    addRay(s, i, rays[0], weight);
    addRay(s, j, rays[1], weight);
    double* sums = s->pairSums + pairIndex(i, j) * kPairSums;
    for (int32_t n = 0; n < kPairSums; ++n) sums[n] += weight * rays[0][n / 3] * rays[1][n % 3];
    return kOk;
}

Status addReal(MILsm8R* s, int32_t i, double xi, double yi, int32_t j, double xj, double yj, double weight) {
    if (!s) return kInvalidArgument;
    const auto [f, cx, cy] = s->camera;
    const double u[3] = {xi - cx, yi - cy, f}, v[3] = {xj - cx, yj - cy, f};
    return addRays(s, i, u, j, v, weight);
}

// A pixel in Q15 as a ray in Q5.
struct FixedRay {
    int32_t r[3];
};

FixedRay fixedRay(const MILsm8RFixedPoint* s, int32_t x, int32_t y) {
    return {{(x >> 10) - s->cxQ5, (y >> 10) - s->cyQ5, s->focalQ5}};
}

// Two coordinates and a weight, all in Q5, give Q7.
int32_t fixedProduct(int32_t a, int32_t b, int32_t weight) {
    return static_cast<int32_t>((int64_t{a} * b * weight) >> 8);
}

Status addFixed(MILsm8RFixedPoint* s, int32_t i, const int32_t pi[2], int32_t j, const int32_t pj[2],
                int32_t weight) {
    const Status status = checkPair(s, i, j);
    if (failed(status)) return status;
    if (i > j) return addFixed(s, j, pj, i, pi, weight);
    const int32_t images[2] = {i, j};
    const int32_t* const points[2] = {pi, pj};
    for (int32_t side = 0; side < 2; ++side) {
        if (images[side] == 0) continue;
        int32_t own[kRaySums] = {};
        MILsm8RFixedPoint_accumDiagF32(s, own, points[side][0], points[side][1], weight);
        double* sums = s->imageSums + int64_t{images[side] - 1} * kRaySums;
        for (int32_t n = 0; n < kRaySums; ++n) sums[n] += own[n];
    }
    const FixedRay u = fixedRay(s, pi[0], pi[1]), v = fixedRay(s, pj[0], pj[1]);
    double* sums = s->pairSums + pairIndex(i, j) * kPairSums;
    for (int32_t n = 0; n < kPairSums; ++n) sums[n] += fixedProduct(u.r[n / 3], v.r[n % 3], weight >> 10);
    return kOk;
}

Status addReal(MILsm8RFixedPoint* s, int32_t i, double xi, double yi, int32_t j, double xj, double yj,
               double weight) {
    if (!s) return kInvalidArgument;
    if (!s->fixedSums) return addReal(static_cast<MILsm8R*>(s), i, xi, yi, j, xj, yj, weight);
    const int32_t pi[2] = {roundToInt32(xi * 32768.0), roundToInt32(yi * 32768.0)};
    const int32_t pj[2] = {roundToInt32(xj * 32768.0), roundToInt32(yj * 32768.0)};
    return addFixed(s, i, pi, j, pj, roundToInt32(weight * 32768.0));
}

Status clearBlock(MILsm8R*, int32_t, int32_t) {
    return kUnsupported;
}

void toFixed(Mvec8F32* out, const Mvec8Real& motion) {
    for (int32_t n = 0; n < 9; ++n) out->m[n] = roundToInt32(motion.m[n] * 32768.0);
}

// The motion of image k, whose angles turn in the order of Rz Rx Ry or, inverted, the other way.
Status output(const MILsm8R* s, Mvec8Real* out, int32_t k, bool inverted) {
    if (!s || !out) return kInvalidArgument;
    if (!s->params) return kInvalidState;
    if (k < 0 || k >= s->imageNum) return kInvalidArgument;
    if (k == 0) return Mvec8Real_setIdentity(out);
    const double* a = s->params + 3 * (k - 1);
    const double sign = inverted ? 1.0 : -1.0;
    const Status status = Mvec8Real_setRotationAngle(out, sign * a[0], sign * a[1], sign * a[2], s->width,
                                                     s->height, s->aov, inverted);
    for (int32_t n = 0; n < 3; ++n) out->angle[n] = -a[n];
    return status;
}

}  // namespace

SolverBuffers buffersOf(MILsm8R* s, int32_t imageNum) {
    const int64_t free = int64_t{imageNum} - 1;
    return {{{&s->params, 3 * free},
             {&s->imageSums, kRaySums * free},
             {&s->pairSums, kPairSums * pairCount(imageNum)}}};
}

void fillBuffers(MILsm8R* s) {
    for (const SolverBuffer& buffer : buffersOf(s, s->imageNum)) std::fill_n(*buffer.data, buffer.count, 0.0);
}

KAV_DEFINE_SOLVER(MILsm8R, construct(s, heap))
KAV_DEFINE_SOLVER(MILsm8RFixedPoint, construct(s, heap))

Status MILsm8R_addRealOnSphere(MILsm8R* s, int32_t i, double xi, double yi, double zi, int32_t j, double xj,
                               double yj, double zj, double weight) {
    const double u[3] = {xi, yi, zi}, v[3] = {xj, yj, zj};
    return addRays(s, i, u, j, v, weight);
}

Status MILsm8R_setCameraParam(MILsm8R* s, int32_t width, int32_t height, double aov) {
    s->width = width;
    s->height = height;
    s->aov = aov;
    s->camera = cameraOf(width, height, aov);
    return kOk;
}

Status MILsm8R_setInitialMvec(MILsm8R*, const Mvec8F32*, int32_t) {
    return kOk;
}

Status MILsm8R_setInitialMvecReal(MILsm8R* s, const Mvec8Real* m, int32_t k) {
    if (!s->params) return kInvalidState;
    if (k < 0 || k >= s->imageNum) return kInvalidArgument;
    if (k == 0) {
        s->base = *m;
        return kOk;
    }
    Mvec8Real relative;
    Mvec8Real_inv(&relative, &s->base);
    Mvec8Real_mult(&relative, m, &relative);
    double* a = s->params + 3 * (k - 1);
    Mvec8Real_estimateRotationAngle(&a[0], &a[1], &a[2], &relative, s->width, s->height, s->aov);
    for (int32_t n = 0; n < 3; ++n) a[n] = -a[n];
    return kOk;
}

Status MILsm8R_outputMvecReal(MILsm8R* s, Mvec8Real* out, int32_t k) {
    return output(s, out, k, false);
}

Status MILsm8R_outputMvec(MILsm8R* s, Mvec8F32* out, int32_t k) {
    Mvec8Real motion;
    const Status status = MILsm8R_outputMvecReal(s, &motion, k);
    if (!failed(status)) toFixed(out, motion);
    return status;
}

Status MILsm8R_outputRotationMatrix(MILsm8R* s, Rot3DR* out, int32_t k) {
    if (!s->params) return kInvalidState;
    if (k < 0 || k >= s->imageNum) return kInvalidArgument;
    if (k == 0) return Rot3DR_setIdentity(out);
    const double* a = s->params + 3 * (k - 1);
    return Rot3DR_setYXZ(out, a[0], a[1], a[2]);
}

Status MILsm8R_calcRotMat(MILsm8R* s, Mvec8Real* rotation, const Mvec8Real* h) {
    if (!s || !rotation || !h) return kInvalidArgument;
    rotationOfHomography(rotation->m, h->m, s->camera);
    return kOk;
}

Status MILsm8RFixedPoint_accumDiagF32(MILsm8RFixedPoint* s, int32_t* sums, int32_t x, int32_t y,
                                      int32_t weight) {
    if (!s || !sums) return kInvalidArgument;
    const FixedRay ray = fixedRay(s, x, y);
    for (int32_t n = 0; n < kRaySums; ++n) {
        sums[n] += fixedProduct(ray.r[kTriangle[n][0]], ray.r[kTriangle[n][1]], weight >> 10);
    }
    return kOk;
}

Status MILsm8RFixedPoint_setCameraParam(MILsm8RFixedPoint* s, int32_t width, int32_t height, double aov) {
    if (!s) return kInvalidArgument;
    MILsm8R_setCameraParam(s, width, height, aov);
    s->focalQ5 = toInt32(s->camera.focal * 32.0 + 0.5);
    s->cxQ5 = toInt32(s->camera.cx * 32.0 + 0.5);
    s->cyQ5 = toInt32(s->camera.cy * 32.0 + 0.5);
    if (width > kFixedLimit || height > kFixedLimit) s->fixedSums = 0;
    return kOk;
}

Status MILsm8RFixedPoint_setInitialMvec(MILsm8RFixedPoint*, const Mvec8F32*, int32_t) {
    return kOk;
}

Status MILsm8RFixedPoint_setInitialMvecReal(MILsm8RFixedPoint* s, const Mvec8Real* m, int32_t k) {
    if (!s || !m) return kInvalidArgument;
    if (!s->params) return kInvalidState;
    if (k < 0 || k >= s->imageNum) return kInvalidArgument;
    if (k == 0) return kOk;
    double* a = s->params + 3 * (k - 1);
    Mvec8Real back;
    Status status = Mvec8Real_estimateRotationAngle(&a[0], &a[1], &a[2], m, s->width, s->height, s->aov);
    status |= Mvec8Real_setRotationAngle(&back, a[0], a[1], a[2], s->width, s->height, s->aov, 1);
    return status | Mvec8Real_estimateRotationAngle(&a[0], &a[1], &a[2], &back, s->width, s->height, s->aov);
}

Status MILsm8RFixedPoint_outputMvecReal(MILsm8RFixedPoint* s, Mvec8Real* out, int32_t k) {
    return output(s, out, k, true);
}

Status MILsm8RFixedPoint_outputMvec(MILsm8RFixedPoint* s, Mvec8F32* out, int32_t k) {
    if (!out) return kInvalidArgument;
    Mvec8Real motion;
    const Status status = MILsm8RFixedPoint_outputMvecReal(s, &motion, k);
    if (!failed(status)) toFixed(out, motion);
    return status;
}

Status MILsm8RFixedPoint_calcRotMat(MILsm8RFixedPoint* s, Mvec8Real* rotation, const Mvec8Real* h) {
    return MILsm8R_calcRotMat(s, rotation, h);
}

}  // namespace KAV_ENGINE
