#include "motion/gyro_shift.h"

#include <algorithm>
#include <cstdlib>
#include <type_traits>

#include "motion/gyro_models.h"
#include "motion/gyro_pyramid.h"
#include "motion/soft_gyro.h"
#include "motion/square_spiral.h"

namespace KAV_ENGINE {
namespace {

template <class Sample>
int64_t compareRows(const Sample* __restrict a, const Sample* __restrict b, int32_t count) {
    using Sum = std::conditional_t<sizeof(Sample) == 1, int32_t, int64_t>;
    Sum sum = 0;
    for (int32_t i = 0; i < count; ++i) sum += std::abs(static_cast<Sum>(a[i]) - b[i]);
    return sum;
}

// A shift and the sum of absolute differences over the `pixels` that overlap under it.
struct Shift {
    int32_t dx, dy;
    int64_t difference, pixels;
};

template <class Sample>
Shift searchShift(const Image* a, const Image* b, int32_t dx0, int32_t dy0, int32_t radius, int32_t worst) {
    const int64_t all = int64_t{a->width} * a->height;
    Shift best = {dx0, dy0, all * worst, all};
    forSquareSpiral(radius, [&](int32_t stepX, int32_t stepY) {
        const int32_t dx = dx0 + stepX, dy = dy0 + stepY;
        const int32_t left = std::max(0, -dx), right = std::min(a->width, b->width - dx);
        const int32_t top = std::max(0, -dy), bottom = std::min(a->height, b->height - dy);
        if (left >= right || top >= bottom) return;
        const int64_t pixels = int64_t{right - left} * (bottom - top);
        int64_t difference = 0;
        for (int32_t y = top; y < bottom; ++y) {
            difference +=
                compareRows(reinterpret_cast<const Sample*>(rowOf(a, y)) + left,
                            reinterpret_cast<const Sample*>(rowOf(b, y + dy)) + left + dx, right - left);
            if (difference * best.pixels >= best.difference * pixels) return;
        }
        best = {dx, dy, difference, pixels};
    });
    return best;
}

// Composes onto `model` the whole-pixel shift that carries image `a` best onto `b` near the model's own.
void addShift(SoftGyro* gyro, Mvec8Real* model, const Image* a, const Image* b) {
    const int32_t cx = a->width / 2, cy = a->height / 2;
    int32_t x, y;
    Mvec8Real_trans2D(model, &x, &y, cx, cy);
    if (x < 0 || x >= a->width || y < 0 || y >= a->height) return;

    const auto radius =
        static_cast<int32_t>(int64_t{std::min(a->width, a->height)} * gyro->searchRadius >> 15);
    Shift best = {x - cx, y - cy, 0, 1};
    int32_t fractionBits = 0;  // of the mean difference, which is compared in Q15 grey levels
    if (a->format == kUint8 && b->format == kUint8) {
        best = searchShift<uint8_t>(a, b, x - cx, y - cy, radius, 256);
        fractionBits = 15;
    } else if (a->format == kInt32 && b->format == kInt32) {
        best = searchShift<int32_t>(a, b, x - cx, y - cy, radius, 65536);
        fractionBits = 8;
    }
    if ((best.difference << fractionBits) / best.pixels >= gyro->shiftFailThreshold) {
        gyro->failureBits |= kGyroNoShift;
        return;
    }
    const double dx = best.dx - (x - cx), dy = best.dy - (y - cy);
    if (gyro->modelType == kCameraRotation) {
        SoftGyroUtil_shift8R(model, model, dx, dy, b->width, b->height, gyro->cameraAngle);
    } else {
        model->m[2] += dx;
        model->m[5] += dy;
    }
    gyro->lastShift[0] = dx;
    gyro->lastShift[1] = dy;
}

}  // namespace

Status preSearch(SoftGyro* gyro, Mvec8Real* model) {
    const Image* current = coarsestOf(gyro, gyro->currentPyramid);
    if (!gyro->preSearchFromPrevious) {
        addShift(gyro, model, coarsestOf(gyro, gyro->basePyramid), current);
        return kOk;
    }
    Mvec8Real shift;
    Mvec8Real_setIdentity(&shift);
    if (gyro->keptCoarsest.plane0)
        addShift(gyro, &shift, &gyro->keptCoarsest, current);  // if there was room for it
    return Image_copy(&gyro->keptCoarsest, current) | Mvec8Real_mult(model, model, &shift);
}

}  // namespace KAV_ENGINE
