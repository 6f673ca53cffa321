#include "motion/gyro_fit.h"

#include <algorithm>

#include "core/numbers.h"
#include "math/raw_double.h"
#include "motion/gyro_models.h"
#include "motion/soft_gyro.h"
#include "motion/window.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kPixel = 32768;  // in Q15

// ---- What a fit takes from the tracked points

enum class Weight { kEqual, kStrength, kPositiveStrength, kWholeStrength, kResidual };

struct FitRule {
    Weight weight = Weight::kEqual;
    int32_t droppedBits = 0;    // of the tracked positions, which are in Q15
    bool twoPasses = false;     // the second one without the outliers of the first
    bool allLevels = false;     // the coarser levels' points help
    bool marksInliers = false;  // a single pass takes every point for an inlier
    bool reportsStatus = true;
};

// By SoftGyroEstimator.
constexpr FitRule kFitRules[] = {
    {.weight = Weight::kEqual, .droppedBits = 15, .reportsStatus = false},
    {.weight = Weight::kPositiveStrength, .marksInliers = true},
    {},  // random sampling has no rule
    {.weight = Weight::kStrength, .twoPasses = true},
    {.weight = Weight::kResidual, .droppedBits = 10},
    {.weight = Weight::kWholeStrength, .droppedBits = 10, .twoPasses = true, .allLevels = true},
};

// In Q15: clear points count alike, and faint ones hardly. With a higher limit an object of strong contrast
// outweighs a soft landscape; without the cube the noise of a sky holds the camera back.
constexpr int32_t clearnessOf(int32_t strength) {
    constexpr int32_t kClear = 6;
    const int32_t capped = std::clamp(strength, -kClear, kClear);
    return 64 * capped * capped * capped;
}

// In Q15.
int32_t weightOf(const SoftGyro* gyro, const SoftGyroFPList* list, int32_t i, Weight weight) {
    const int32_t strength = list->strength[i];
    switch (weight) {
        case Weight::kEqual:
            return kPixel;
        case Weight::kStrength:
            return gyro->weighsByClearness ? clearnessOf(strength) : std::clamp(strength, -127, 127) * 256;
        case Weight::kPositiveStrength:
            return std::clamp(strength, 0, 127) * 256;
        case Weight::kWholeStrength:
            return strength * kPixel;
        case Weight::kResidual:
            break;
    }
    if (list->updateCount <= 2) return kPixel;
    const SoftGyroResidual& residual = list->residualStats[i];
    return std::max(256 - residual.sum / std::max(residual.count, 1), 1) * kPixel;
}

// A point in the base image and in the frame, in Q15 pixels of the fitted level.
struct Pair {
    int32_t baseX, baseY, x, y;
};

struct Fit {
    SoftGyro* gyro;
    const FitRule& rule;
    SoftGyroFPList* lists;
    int32_t listCount;
    MILsm* solver;
    int32_t w, h;
};

// Both ends of a pair without the lens distortion; fails near the border.
bool removeLens(const Fit& fit, Pair* pair) {
    const SoftGyro* gyro = fit.gyro;
    const double radiusScale = 1.0 / (RawDouble_hypot(fit.w, fit.h) * 0.5);
    const auto straighten = [&](int32_t* x, int32_t* y) {
        double px, py;
        gyro->lensForward(gyro->lensContext, &px, &py, *x / double{kPixel}, *y / double{kPixel}, fit.w, fit.h,
                          radiusScale);
        *x = toInt32(px * kPixel);
        *y = toInt32(py * kPixel);
        return holdsWindow(fit.w, fit.h, *x >> 15, *y >> 15, kBlockReach);
    };
    return straighten(&pair->baseX, &pair->baseY) && straighten(&pair->x, &pair->y);
}

bool usesLens(const Fit& fit) {
    return fit.gyro->lensContext && fit.gyro->estimator == kFitTwoPass;
}

// Calls visit(list, i, pair) for every tracked point, from the last to the first.
template <class Visit>
void forPairs(const Fit& fit, Visit visit) {
    const int32_t listCount = fit.rule.allLevels ? fit.listCount : 1;
    for (int32_t l = 0; l < listCount; ++l) {
        SoftGyroFPList* list = &fit.lists[l];
        const int32_t scale = 1 << l;
        for (int32_t i = list->count - 1; i >= 0; --i) {
            if (list->curX[i] < 0) continue;
            const int32_t kept = -(1 << fit.rule.droppedBits);
            Pair pair = {list->baseX[i] * scale * kPixel, list->baseY[i] * scale * kPixel,
                         (list->curX[i] & kept) * scale, (list->curY[i] & kept) * scale};
            if (usesLens(fit) && !removeLens(fit, &pair)) {
                list->inlier[i] = 0;
            } else {
                visit(list, i, pair);
            }
        }
    }
}

Status addPair(const Fit& fit, const SoftGyroFPList* list, int32_t i, const Pair& pair) {
    return MILsm_addF32(fit.solver, 0, pair.baseX, pair.baseY, 1, pair.x, pair.y,
                        weightOf(fit.gyro, list, i, fit.rule.weight));
}

// ---- Solving

struct Solution {
    Status status;
    bool solved;
};

Solution solve(MILsm* solver, const Mvec8Real& start, Mvec8Real* out) {
    int32_t code = kNeverSolved;
    Status status = MILsm_setInitialMvecReal(solver, &start, 1);
    status |= MILsm_solve(solver);
    status |= MILsm_outputMvecReal(solver, out, 1);
    status |= MILsm_getFailureCode(solver, &code);
    return {status, code == kSolved};
}

// The squared distance of a tracked point from where the model puts it, in 1/32 pixel.
int64_t residualOf(const Mvec8Real& model, const Pair& pair) {
    int32_t x, y;
    Mvec8Real_trans2DF32(&model, &x, &y, pair.baseX, pair.baseY);
    const int64_t dx = (int64_t{pair.x} - x) >> 10, dy = (int64_t{pair.y} - y) >> 10;
    return dx * dx + dy * dy;
}

bool isInlier(const Fit& fit, int64_t residual) {
    if (fit.rule.allLevels) return residual < 2048;  // 2 pixels^2
    if (usesLens(fit)) return residual < 6144;
    return residual >> 10 < fit.gyro->outlierLimit;
}

Status fitByRule(const Fit& fit, Mvec8Real* model) {
    const FitRule& rule = fit.rule;
    Status status = MILsm_clear(fit.solver);
    forPairs(fit, [&](SoftGyroFPList* list, int32_t i, const Pair& pair) {
        status |= addPair(fit, list, i, pair);
        if (rule.marksInliers) list->inlier[i] = 1;
    });
    Mvec8Real first = *model;
    Solution solution = solve(fit.solver, *model, &first);
    status |= solution.status;
    if (rule.twoPasses && solution.solved) {
        status |= MILsm_clear(fit.solver);
        forPairs(fit, [&](SoftGyroFPList* list, int32_t i, const Pair& pair) {
            list->inlier[i] = isInlier(fit, residualOf(first, pair));
            if (list->inlier[i]) status |= addPair(fit, list, i, pair);
        });
        const Mvec8Real start = rule.allLevels ? *model : first;
        solution = solve(fit.solver, start, model);
        status |= solution.status;
    } else if (!rule.twoPasses) {
        *model = first;
    }
    if (!solution.solved) fit.gyro->failureBits |= kGyroSolverFailed;
    return rule.reportsStatus ? status : kOk;
}

// ---- Random sampling

constexpr int32_t kSamplings = 256, kMostSamples = 16;

// Draws a tracked point. After as many misses as there are points, the next one in order is taken.
int32_t drawPoint(const SoftGyroFPList* list, uint32_t* seed) {
    const auto count = static_cast<uint32_t>(list->count);
    uint32_t index = 0;
    for (uint32_t draw = 0; draw < count; ++draw) {
        index = *seed % count;
        *seed = *seed * (*seed + 1) + 1;
        if (list->curX[index] >= 0) return static_cast<int32_t>(index);
    }
    while (list->curX[index] < 0) index = (index + 1) % count;
    return static_cast<int32_t>(index);
}

int32_t countNear(const SoftGyroFPList* list, const Mvec8Real& model) {
    int32_t near = 0;
    for (int32_t i = 0; i < list->count; ++i) {
        if (list->curX[i] < 0) continue;
        int32_t x, y;
        Mvec8Real_trans2D(&model, &x, &y, list->baseX[i], list->baseY[i]);
        const int64_t dx = (list->curX[i] - int64_t{x} * kPixel) >> 10;
        const int64_t dy = (list->curY[i] - int64_t{y} * kPixel) >> 10;
        near += dx * dx + dy * dy < 1024;
    }
    return near;
}

// Fits many models to a few points each and keeps the one that most points agree with. Always reports
// kUnsupported, which callers know.
Status fitSampled(SoftGyro* gyro, Mvec8Real* model, SoftGyroFPList* list, MILsm* solver) {
    Status status = kUnsupported;
    const bool any = std::any_of(list->curX, list->curX + list->count, [](int32_t x) { return x >= 0; });
    int32_t bestCount = 0;
    Mvec8Real best = *model;
    for (int32_t sampling = 0; any && sampling < kSamplings; ++sampling) {
        status |= MILsm_clear(solver);
        for (int32_t sample = 0; sample < std::min(list->count, kMostSamples); ++sample) {
            const int32_t i = drawPoint(list, &gyro->seed);
            status |= MILsm_addF32(solver, 0, list->baseX[i] * kPixel, list->baseY[i] * kPixel, 1,
                                   list->curX[i] & ~1023, list->curY[i] & ~1023, kPixel);
        }
        Mvec8Real candidate = *model;
        const Solution solution = solve(solver, *model, &candidate);
        status |= solution.status;
        const int32_t count = solution.solved ? countNear(list, candidate) : 0;
        if (count > bestCount) {
            bestCount = count;
            best = candidate;
        }
    }
    if (bestCount == 0) gyro->failureBits |= kGyroSolverFailed;
    *model = best;
    return status;
}

// ---- Luma residual

// Sums over the pixels of a cell in both images.
struct CellSums {
    int64_t base = 0, frame = 0, squares = 0, count = 0;

    void add(int32_t a, int32_t b) {
        base += a;
        frame += b;
        squares += (a - b) * (a - b);
        ++count;
    }
    // Without the difference of the means.
    int64_t energy() const { return count ? squares - (base - frame) * (base - frame) / count : 0; }
};

// Between four pixels; the position in Q15 lies at least one pixel inside the right and lower edge.
int32_t sampleBilinear(const Image* image, int32_t x, int32_t y, int32_t fractionBits) {
    const int32_t one = 1 << fractionBits;
    const int32_t fx = (x & 0x7FFF) >> (15 - fractionBits), fy = (y & 0x7FFF) >> (15 - fractionBits);
    const uint8_t* top = rowOf(image, y >> 15) + (x >> 15);
    const uint8_t* bottom = top + image->pitch0;
    const int32_t upper = top[0] * (one - fx) + top[1] * fx;
    const int32_t lower = bottom[0] * (one - fx) + bottom[1] * fx;
    if (fractionBits == 8) return (upper * (one - fy) + lower * fy) >> 16;
    return ((upper >> 15) * (one - fy) + (lower >> 15) * fy) >> 15;
}

struct Corner {
    int32_t x, y;

    bool within(const Image* image, int32_t margin) const {
        return x >= 0 && y >= 0 && x < int64_t{image->width - margin} * kPixel &&
               y < int64_t{image->height - margin} * kPixel;
    }
};

CellSums compareCell(const Image* base, const Image* frame, const Mvec8Real* model, int32_t left, int32_t top,
                     int32_t shift) {
    const int32_t side = 1 << shift;
    Corner corners[4];
    bool inside = true;
    for (int32_t i = 0; i < 4; ++i) {
        const int32_t x = left + (i & 1) * side, y = top + (i >> 1) * side;
        Mvec8Real_trans2DF32(model, &corners[i].x, &corners[i].y, x * kPixel, y * kPixel);
        inside = inside && corners[i].within(frame, 2);
    }
    const auto between = [&](int32_t Corner::*axis, int32_t u, int32_t v) {
        const int64_t upper = int64_t{corners[0].*axis} * (side - u) + int64_t{corners[1].*axis} * u;
        const int64_t lower = int64_t{corners[2].*axis} * (side - u) + int64_t{corners[3].*axis} * u;
        return static_cast<int32_t>((upper * (side - v) + lower * v) >> (2 * shift));
    };
    CellSums sums;
    for (int32_t v = 0; v < std::min(side, base->height - 1 - top); ++v) {
        const uint8_t* row = rowOf(base, top + v) + left;
        for (int32_t u = 0; u < std::min(side, base->width - 1 - left); ++u) {
            const Corner at = {between(&Corner::x, u, v), between(&Corner::y, u, v)};
            if (at.within(frame, 1)) sums.add(row[u], sampleBilinear(frame, at.x, at.y, inside ? 8 : 15));
        }
    }
    return sums;
}

}  // namespace

Status fitTrackedPoints(SoftGyro* gyro, Mvec8Real* model, SoftGyroFPList* lists, int32_t listCount,
                        MILsm* solver, int32_t w, int32_t h) {
    if (gyro->estimator == kFitSampled) return fitSampled(gyro, model, lists, solver);
    const bool known = gyro->estimator >= kFitPlain && gyro->estimator <= kFitLevelsTwoPass;
    return fitByRule({gyro, kFitRules[known ? gyro->estimator : kFitPlain], lists, listCount, solver, w, h},
                     model);
}

Status SoftGyro_recalcMvec(SoftGyro* gyro, Mvec8Real* out, int32_t modelType) {
    if (!gyro || !out) return kInvalidArgument;
    if (gyro->state != 2) return kInvalidState;
    const Image& level0 = gyro->currentPyramid[0];
    const SoftGyroFPList* list = &gyro->lists[0];
    MILsm solver;
    construct_MILsm(&solver, gyro->heap);
    Status status = MILsm_init(&solver, modelType, 2);
    status |= MILsm_setCameraParam(&solver, level0.width, level0.height, gyro->cameraAngle);
    for (int32_t i = 0; i < list->count; ++i) {
        if (list->curX[i] < 0 || !list->inlier[i]) continue;
        status |= MILsm_addF32(&solver, 0, list->baseX[i] * kPixel, list->baseY[i] * kPixel, 1, list->curX[i],
                               list->curY[i], weightOf(gyro, list, i, Weight::kStrength));
    }
    Mvec8Real model;
    const Solution solution = solve(&solver, gyro->model, &model);
    status |= solution.status;
    if (solution.solved) {
        status |= SoftGyroUtil_similarTransform(out, &model, gyro->source, gyro->ratio, 0);
    } else {
        gyro->failureBits |= kGyroSolverFailed;
    }
    destruct_MILsm(&solver);
    return status;
}

Status SoftGyro_calcYDiff(SoftGyro* gyro, int32_t* energy, const Mvec8Real* model, int32_t level,
                          int32_t cellSize, int32_t cellShift) {
    if (!gyro || !energy || !model || level < 0 || level >= gyro->levels || cellShift < 0 || cellShift > 15 ||
        cellSize != 1 << cellShift) {
        return kInvalidArgument;
    }
    const Image *base = &gyro->basePyramid[level], *frame = &gyro->currentPyramid[level];
    int64_t total = 0, count = 0;
    for (int32_t top = 0; top + cellSize <= base->height; top += cellSize) {
        for (int32_t left = 0; left + cellSize <= base->width; left += cellSize) {
            const CellSums sums = compareCell(base, frame, model, left, top, cellShift);
            total += sums.energy();
            count += sums.count;
        }
    }
    *energy = count ? static_cast<int32_t>(total / count) : 0x40000000;
    return kOk;
}

}  // namespace KAV_ENGINE
