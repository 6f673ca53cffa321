#include "image_stab4/sample_pattern.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "core/numbers.h"
#include "math/raw_double.h"

namespace KAV_ENGINE {
namespace {

constexpr SampleOffset operator+(SampleOffset a, SampleOffset b) {
    return {a.x + b.x, a.y + b.y};
}

// The direction between two points in steps of 22.5 degrees; opposite directions are one.
int32_t directionBetween(SampleOffset a, SampleOffset b) {
    int32_t x = b.x - a.x, y = b.y - a.y;
    if (y < 0) {
        x = -x;
        y = -y;
    }
    float quarter = 0.0f;
    if (x < 0) {
        std::swap(x, y);
        y = -y;
        quarter = 1.5707964f;
    }
    const float t = static_cast<float>(y) / (static_cast<float>(x + y) + 1e-9f);
    const float angle = 0.81975359f * t + 2.2531283f * t * t - 1.5020854f * t * t * t;  // from 0 to pi / 2
    return toInt32((angle + quarter) * 8.0f * 0.31830987f + 8.5) & 7;
}

}  // namespace

void SamplePattern::Tally::add(SampleOffset sum, int32_t pairs, int32_t pairsX, int32_t pairsY) {
    total = total + sum;
    most = std::max(most, pairs);
    mostX = std::max(mostX, pairsX);
    mostY = std::max(mostY, pairsY);
}

void SamplePattern::start(int32_t passes) {
    passes_ = passes;
    pass_ = 0;
    std::memset(pairs_, 0, sizeof pairs_);
    std::memset(pairsX_, 0, sizeof pairsX_);
    std::memset(pairsY_, 0, sizeof pairsY_);
    std::memset(directions_, 0, sizeof directions_);
}

const SampleOffset* SamplePattern::next(int32_t radius, int32_t samples) {
    constexpr SampleOffset kFixedPoints[kFixed] = {{0, 0}, {-1, 0}, {1, 0}, {0, -1}, {0, 1}};
    std::copy(kFixedPoints, kFixedPoints + kFixed, points_);
    tally_ = {};
    for (int32_t k = 0; k < samples; ++k) {
        // Four samples in a row lie a quarter turn apart; each pass turns the ring a little further.
        const double turn = (k / 4 + 0.25 * (k % 4 * samples)) / samples + 0.125 * pass_ / passes_;
        const double angle = 6.283185307179586 * turn;
        const SampleOffset onRing = {toInt32(RawDouble_floor(0.5 + radius * RawDouble_cos(angle))),
                                     toInt32(RawDouble_floor(0.5 + radius * RawDouble_sin(angle)))};
        place(kFixed + k, onRing);
    }
    ++pass_;
    return points_ + kFixed;
}

// Makes point `index` the best one within four steps of `start`.
void SamplePattern::place(int32_t index, SampleOffset start) {
    constexpr int32_t kSteps = 4;
    double bestScore = 1e100;
    for (int32_t y = -kSteps; y <= kSteps; ++y) {
        const int32_t reach = kSteps - std::abs(y);
        for (int32_t x = -reach; x <= reach; ++x) {
            const SampleOffset candidate = start + SampleOffset{x, y};
            const double candidateScore = score(index, candidate) + 0.001 * (std::abs(x) + std::abs(y));
            if (candidateScore < bestScore) {
                bestScore = candidateScore;
                points_[index] = candidate;
            }
        }
    }
    for (int32_t i = 0; i < index; ++i) {
        const SampleOffset sum = points_[i] + points_[index];
        const int32_t direction = directionBetween(points_[index], points_[i]);
        tally_.add(sum, ++pairs_[sum.y + kReach][sum.x + kReach], ++pairsX_[sum.x + kReach],
                   ++pairsY_[sum.y + kReach]);
        directions_[(direction + 7) & 7] += 1;
        directions_[direction] += 2;
        directions_[(direction + 1) & 7] += 1;
    }
}

// How common the pairs are that `point` makes with the first `count` points.
int32_t SamplePattern::score(int32_t count, SampleOffset point) const {
    Tally tally = tally_;
    int32_t result = 0;
    for (int32_t i = 0; i < count; ++i) {
        const SampleOffset sum = points_[i] + point;
        const int32_t pairs = pairs_[sum.y + kReach][sum.x + kReach], pairsX = pairsX_[sum.x + kReach],
                      pairsY = pairsY_[sum.y + kReach];
        const int32_t direction = directionBetween(point, points_[i]);
        result += 2 * (pairs + pairsX + pairsY) + 2 * directions_[(direction + 7) & 7] +
                  4 * directions_[direction] + 2 * directions_[(direction + 1) & 7];
        tally.add(sum, pairs + 1, pairsX + 1, pairsY + 1);
    }
    result += tally.most * tally.most + tally.mostX * tally.mostX + tally.mostY * tally.mostY;
    if (count % 4 == 0) result += std::abs(tally.total.x) + std::abs(tally.total.y);
    return result;
}

}  // namespace KAV_ENGINE
