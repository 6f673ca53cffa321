#include "qpanorama4/closure/strip_align.h"

#include <algorithm>
#include <cstdlib>

#include "concurrent/pel_kernel.h"
#include "core/step_timer.h"
#include "image/image.h"
#include "math/raw_double.h"
#include "motion/soft_gyro.h"
#include "qpanorama4/camera/align_flow.h"
#include "qpanorama4/canvas/box_shrink.h"

namespace KAV_ENGINE {

namespace {

// A fraction in 1024ths.
constexpr int32_t partOf(int32_t length, int32_t part) {
    return static_cast<int32_t>(int64_t{length} * part >> 10);
}

// The motion from `base` to `target`, which have the same size. Pictures that tell too little give none.
Status measureMotion(const AlignWorkers& workers, Mvec8Real* motion, const Image* base, const Image* target,
                     int32_t* reliability) {
    SoftGyro gyro;
    construct_SoftGyro(&gyro, workers.heap);
    gyro.targetPixels = 518400;
    gyro.pointsPerLevel = 256;
    gyro.modelType = kRigid;
    gyro.estimator = kFitTwoPass;
    gyro.normalizeLevel0 = 0;
    gyro.executor = workers.executor;

    int32_t failure = 0;
    Status status = SoftGyro_init(&gyro, base->width, base->height);
    if (status == kOk) status = SoftGyro_setBaseImage(&gyro, base);
    if (status == kOk) status = SoftGyro_addImage(&gyro, target);
    if (status == kOk) status = SoftGyro_outputMvecReal(&gyro, motion);
    if (status == kOk) status = SoftGyro_getFailureCode(&gyro, &failure);
    if (status == kOk) {
        if (failure != 0) Mvec8Real_setIdentity(motion);
        *reliability = gyro.stats[0].reliability;
    }
    destruct_SoftGyro(&gyro);
    return status;
}

constexpr uint32_t kWorstScore = 255 * 256;

// How badly `pattern` matches the pixels of `area` from (x, y) on: the mean difference in 256ths of a grey
// level, apart from a common offset. Empty pixels do not count; more than half must remain.
uint32_t scoreAt(const Image* area, const Image* pattern, int32_t x, int32_t y) {
    constexpr int32_t kMostOffset = 16;
    const int32_t columns = std::min(pattern->width, area->width - x);
    const int32_t rows = std::min(pattern->height, area->height - y);
    int32_t covered = 0, offsets = 0;
    for (int32_t row = 0; row < rows; ++row) {
        const uint8_t* __restrict a = rowOf(area, y + row) + x, * __restrict b = rowOf(pattern, row);
        for (int32_t i = 0; i < columns; ++i) {
            const int32_t isCovered = a[i] != 0 && b[i] != 0;
            covered += isCovered;
            offsets += isCovered * std::clamp(a[i] - b[i], -kMostOffset, kMostOffset);
        }
    }
    if (covered == 0 || int64_t{rows} * columns > 2 * int64_t{covered}) return kWorstScore;

    const auto offset = static_cast<int32_t>(int64_t{offsets} * 256 / covered);
    uint64_t differences = 0;
    for (int32_t row = 0; row < rows; ++row) {
        const uint8_t* __restrict a = rowOf(area, y + row) + x, * __restrict b = rowOf(pattern, row);
        uint32_t sum = 0;
        for (int32_t i = 0; i < columns; ++i) {
            const int32_t isCovered = a[i] != 0 && b[i] != 0;
            sum += static_cast<uint32_t>(isCovered * std::abs((a[i] - b[i]) * 256 - offset));
        }
        differences += sum;
    }
    return static_cast<uint32_t>(differences / static_cast<uint32_t>(covered));
}

struct Match {
    int32_t x, y;
    uint32_t score;
};

// The best place of `pattern` within `area`; of equal ones the first.
Status findPattern(const AlignWorkers& workers, Match* best, const Image* area, const Image* pattern) {
    const int32_t columns = std::max(area->width - pattern->width, 0) + 1;
    const int32_t rows = std::max(area->height - pattern->height, 0) + 1;
    HeapBlock<Match> matches(workers.heap, rows);
    if (!matches) return kOutOfMemory;
    const Status status = forItems(workers.pel, rows, [&](int32_t y) {
        Match match = {0, y, scoreAt(area, pattern, 0, y)};
        for (int32_t x = 1; x < columns; ++x) {
            const uint32_t score = scoreAt(area, pattern, x, y);
            if (score < match.score) match = {x, y, score};
        }
        matches[y] = match;
        return kOk;
    });
    *best = *std::min_element(matches.get(), matches.get() + rows,
                              [](const Match& a, const Match& b) { return a.score < b.score; });
    return status;
}

// Finds the scene of `strip` in `area`, on pictures made as small as the search allows. (x, y) is the place
// in the area of the strip's top left corner, which may lie outside.
Status searchStrip(const AlignWorkers& workers, int32_t* x, int32_t* y, const Image* area,
                   const Image* strip) {
    constexpr int32_t kSmallestSide = 64, kMargin = 200, kMiddle = 600;  // the margins and the pattern
    StepTimer timer(kClosureFile, "roughalign");
    const int32_t side = std::min({area->width, strip->width, area->height, strip->height});
    const int32_t ratio = std::max((side - 1) / kSmallestSide, 1);

    ScopedImage smallArea(workers.heap), smallStrip(workers.heap);
    Status status = smallArea.init(kUint8, area->width / ratio, area->height / ratio);
    if (status == kOk) status = smallStrip.init(kUint8, strip->width / ratio, strip->height / ratio);
    timer.print();
    if (status != kOk) return status;
    status = QPanorama4ImageFunc_shrinkImage(workers.executor, workers.pel, smallArea, area);
    timer.print();
    status |= QPanorama4ImageFunc_shrinkImage(workers.executor, workers.pel, smallStrip, strip);
    timer.print();

    Image pattern;
    construct_Image(&pattern, nullptr);
    const int32_t left = partOf(smallStrip->width, kMargin), top = partOf(smallStrip->height, kMargin);
    status |= Image_initSubImageY(&pattern, smallStrip, left, top, partOf(smallStrip->width, kMiddle),
                                  partOf(smallStrip->height, kMiddle));
    timer.print();
    if (status != kOk) return status;
    Match best;
    status = findPattern(workers, &best, smallArea, &pattern);
    timer.print();
    if (status != kOk) return status;
    *x = ratio * (best.x - left);
    *y = ratio * (best.y - top);
    return kOk;
}

// The mean luma of a square; 0 when a pixel of it is empty.
double meanOf(const Image* image, int32_t left, int32_t top, int32_t side) {
    int32_t sum = 0, least = 255;
    for (int32_t y = top; y < top + side; ++y) {
        const uint8_t* row = rowOf(image, y) + left;
        for (int32_t x = 0; x < side; ++x) {
            sum += row[x];
            least = std::min<int32_t>(least, row[x]);
        }
    }
    return least != 0 ? static_cast<double>(sum) / (side * side) : 0.0;
}

Mvec8Real moved(const Mvec8Real& motion, double fromX, double fromY, double toX, double toY) {
    return translation(toX, toY) * motion * translation(-fromX, -fromY);
}

}  // namespace

Status matchStrips(const AlignWorkers& workers, Mvec8Real* motion, const Image* canvas, const int32_t* a,
                   const int32_t* b, int32_t searchPercent, int32_t* reliability) {
    StepTimer timer(kClosureFile, "get_mvec");
    Image strip, area;
    construct_Image(&strip, nullptr);
    construct_Image(&area, nullptr);
    Status status = viewLuma(&strip, canvas, a);
    if (searchPercent < 1) {
        status |= viewLuma(&area, canvas, b);
        timer.print();
        if (status == kOk) status = measureMotion(workers, motion, &strip, &area, reliability);
        if (status == kOk) timer.print();
        return status;
    }

    // Strip a itself lies outside: nothing would match it better.
    const int64_t margin = int64_t{b[kRight] - b[kLeft]} * searchPercent / 200;
    const bool isLeft = b[kLeft] < a[kLeft];
    const int64_t first = isLeft ? 0 : a[kRight], last = isLeft ? a[kLeft] : canvas->width;
    const int32_t searched[] = {static_cast<int32_t>(std::max(b[kLeft] - margin, first)), b[kTop],
                                static_cast<int32_t>(std::min(b[kRight] + margin, last)), b[kBottom]};
    status |= viewLuma(&area, canvas, searched);
    timer.print();
    int32_t x, y;
    if (status == kOk) status = searchStrip(workers, &x, &y, &area, &strip);
    timer.print();
    if (status != kOk) return status;
    x += searched[kLeft];
    y += searched[kTop];

    // Compare the middles, as far as the canvas shows both.
    constexpr int32_t kMiddle = 800;
    constexpr double kLeastShown = 0.6;
    const int32_t width = partOf(strip.width, kMiddle), height = partOf(strip.height, kMiddle);
    const int32_t left = x + (strip.width - width) / 2, top = y + (strip.height - height) / 2;
    const int32_t shown[] = {std::max(left, 0), std::max(top, 0), std::min(left + width, canvas->width),
                             std::min(top + height, canvas->height)};
    if (!(shown[kRight] - shown[kLeft] > kLeastShown * width &&
          shown[kBottom] - shown[kTop] > kLeastShown * height)) {
        return kFailure;
    }
    const int32_t dx = a[kLeft] - x, dy = a[kTop] - y;  // back to strip a
    const int32_t same[] = {shown[kLeft] + dx, shown[kTop] + dy, shown[kRight] + dx, shown[kBottom] + dy};
    status = viewLuma(&area, canvas, shown) | viewLuma(&strip, canvas, same);
    timer.print();
    if (status == kOk) status = measureMotion(workers, motion, &strip, &area, reliability);
    if (status != kOk) return status;
    timer.print();
    *motion = moved(*motion, same[kLeft] - a[kLeft], same[kTop] - a[kTop], shown[kLeft] - b[kLeft],
                    shown[kTop] - b[kTop]);
    return kOk;
}

bool showSameScene(const Image* a, const Image* b) {
    constexpr int32_t kCells = 64;
    constexpr double kLeastCorrelation = 0.5;
    constexpr double kNoise = 4.0;  // the variance along rows that show nothing, as those of a clear sky
    const int32_t side = std::max(std::min(a->width, a->height) / kCells, 1);
    double common = 0.0, varianceA = 0.0, varianceB = 0.0;
    for (int32_t top = 0; top + side <= a->height; top += side) {
        double count = 0.0, sumA = 0.0, sumB = 0.0, sumAB = 0.0, sumAA = 0.0, sumBB = 0.0;
        for (int32_t left = 0; left + side <= a->width; left += side) {
            const double p = meanOf(a, left, top, side), q = meanOf(b, left, top, side);
            if (p == 0.0 || q == 0.0) continue;
            ++count;
            sumA += p;
            sumB += q;
            sumAB += p * q;
            sumAA += p * p;
            sumBB += q * q;
        }
        if (count == 0.0) continue;
        common += sumAB - sumA * sumB / count + kNoise * count;
        varianceA += sumAA - sumA * sumA / count + kNoise * count;
        varianceB += sumBB - sumB * sumB / count + kNoise * count;
    }
    return common > kLeastCorrelation * RawDouble_sqrt(varianceA * varianceB);
}

Status StripMesh::fit(const AlignWorkers& workers, const Image* canvas, const Image* strip,
                      const Mvec8Real& motion) {
    StepTimer timer(kClosureFile, "deformalign2");
    if (!nodes_) return kOutOfMemory;
    QPanorama4AlignFlow flow;
    construct_QPanorama4AlignFlow(&flow, workers.heap);
    Status status = QPanorama4AlignFlow_init(&flow, columns_, rows_);
    timer.printSteps(2);

    QPanorama4Align align;
    construct_QPanorama4Align(&align, workers.heap);
    align.pel = workers.pel;
    align.executor = workers.executor;
    if (status == kOk) status = QPanorama4Align_init(&align, strip->width, strip->height, nullptr, 2);
    timer.print();
    if (status == kOk) status = QPanorama4Align_getFlow(&align, &flow, strip, canvas, &motion);
    timer.print();
    destruct_QPanorama4Align(&align);
    timer.printSteps(2);

    const int32_t middle = columns_ / 2;
    for (int32_t i = 0; i < columns_ * rows_ && status == kOk; ++i) {
        const int32_t column = i % columns_, row = i / columns_, off = column - middle;
        const auto weight = static_cast<float>(RawDouble_exp(-4.0 * off * off / (middle * middle)));
        CanvasPoint& node = nodes_[i];
        Mvec8Real_trans2DReal(&motion, &node.x, &node.y, std::min(column * kCell, strip->width),
                              std::min(row * kCell, strip->height));
        node.x -= weight * flow.vectors[2 * i];
        node.y -= weight * flow.vectors[2 * i + 1];
    }
    timer.printSteps(2);
    destruct_QPanorama4AlignFlow(&flow);
    return status;
}

}  // namespace KAV_ENGINE
