/*
 * Pairs the features of two images by the distance of their descriptors. A pair has to be the best
 * choice in both directions and clearly better than the runner-up, which Best keeps track of.
 * FeatList_matching compares every candidate and filters by orientation, scale and expected
 * position, while FeatList_matching2 sorts the features into cells and looks only near the
 * expected position. In both, the backward search depends only on the feature found, so a feature
 * of either list appears in at most one pair.
 */
#include "qpanorama4/camera/feat_list.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "core/env.h"
#include "core/numbers.h"
#include "qpanorama4/camera/angles.h"
#include "qpanorama4/canvas/quads.h"

namespace KAV_ENGINE {

namespace {

static_assert(sizeof(Feat) == 276);

// Over every `step`-th byte of the descriptors.
template <int32_t step>
int32_t distance(const Feat& a, const Feat& b) {
    int32_t sum = 0;
    for (int32_t i = 0; i < kDescriptorBytes; i += step) sum += std::abs(a.descriptor[i] - b.descriptor[i]);
    return sum;
}

constexpr int32_t kNone = 0x40000000;

struct Best {
    int32_t distance = kNone, second = kNone, index = -1;

    // On a tie the earlier candidate stays and the later one becomes the second, which makes a
    // nonzero match unclear.
    void offer(int32_t candidate, int32_t candidateIndex) {
        if (candidate < distance) {
            second = distance;
            distance = candidate;
            index = candidateIndex;
        } else {
            second = std::min(second, candidate);
        }
    }
    // Whether it is below `percent` of the second best. Without a second there is nothing to tell by.
    bool isClear(int32_t percent) const {
        // In 64 bits, since the products can exceed 32. At 90 percent, 800 against 900 is clear
        // (81000 >= 80000), 800 against 880 is not (79200).
        return second != kNone && int64_t{percent} * second >= int64_t{100} * distance;
    }
};

// The scales may differ by a factor of 2 either way: 4 goes with 2 to 8. The test is symmetric, so
// both search directions admit the same pairs.
bool areAlike(const Feat& a, const Feat& b) {
    constexpr int32_t kMostTurn = 32;
    return std::abs(int64_t{a.orientation} - b.orientation) <= kMostTurn && 2 * int64_t{a.scale} >= b.scale &&
           2 * int64_t{b.scale} >= a.scale;
}

CanvasPoint follow(const Mvec8Real* motion, const Feat& feat) {
    CanvasPoint to = {0.0, 0.0};
    if (motion) Mvec8Real_trans2DReal(motion, &to.x, &to.y, feat.x, feat.y);
    return to;
}

// The features of an image, sorted into cells.
class FeatGrid {
  public:
    FeatGrid(Heap2* heap, const FeatList* list, int32_t width, int32_t height, int32_t cell)
        : list_(list),
          cell_(cell),
          columns_(width / cell + 1),
          rows_(height / cell + 1),
          ends_(heap, int64_t{columns_} * rows_ + 1),
          order_(heap, list->count) {
        if (!*this) return;
        std::fill_n(ends_.get(), columns_ * rows_ + 1, 0);
        // A counting sort. Counts go one entry up, so that the running sum yields where each cell
        // begins. Cells with 2, 0 and 1 features give 0, 2, 0, 1, then 0, 2, 2, 3, and after the
        // features are placed 2, 2, 3, 3.
        for (int32_t i = 0; i < list->count; ++i) ++ends_[cellOf(list->feats[i]) + 1];
        for (int32_t i = 0; i < columns_ * rows_; ++i) ends_[i + 1] += ends_[i];
        // Until now an entry told where its cell begins; each feature moves that on to its end.
        for (int32_t i = 0; i < list->count; ++i) order_[ends_[cellOf(list->feats[i])]++] = i;
    }
    // False if an allocation failed; the grid must not be searched then.
    explicit operator bool() const { return ends_ && order_; }

    // Among the cells whose centres surround the point.
    Best find(const Feat& feat, const CanvasPoint& at) const {
        // With cells of 64 and a position of 100, (100 - 32) / 64 gives column 1, so columns 1 and
        // 2 are searched, x from 64 to 191. Positions before the first centre start at cell 0.
        const auto first = [&](double position) {
            return std::max(toInt32((position - cell_ / 2) / cell_), 0);
        };
        const int32_t left = first(at.x), top = first(at.y);
        Best best;
        // Beyond the last row or column no cell is visited, and the result keeps the index -1,
        // which isClear rejects for want of a second.
        for (int32_t row = top; row < rows_ && row - top < 2; ++row) {
            for (int32_t column = left; column < columns_ && column - left < 2; ++column) {
                const int32_t cell = row * columns_ + column;
                // A cell begins where the one before it ends.
                for (int32_t i = cell > 0 ? ends_[cell - 1] : 0; i < ends_[cell]; ++i) {
                    best.offer(distance<2>(feat, list_->feats[order_[i]]), order_[i]);
                }
            }
        }
        return best;
    }

  private:
    int32_t cellOf(const Feat& feat) const {
        // Features outside the stated size go to the nearest border cell, so the index stays
        // within the table.
        return std::clamp(feat.y / cell_, 0, rows_ - 1) * columns_ +
               std::clamp(feat.x / cell_, 0, columns_ - 1);
    }

    // Borrowed: the list must outlive the grid and stay unchanged, as the order holds indices into
    // it.
    const FeatList* list_;
    // Declared before the blocks, because members are initialised in this order and the size of
    // `ends_` depends on the columns and rows.
    int32_t cell_, columns_, rows_;
    HeapBlock<int32_t> ends_, order_;  // where the features of each cell end in the order
};

}  // namespace

Status construct_FeatList(FeatList* list, Env* env) {
    *list = {nullptr, 0, env};
    return kOk;
}

Status destruct_FeatList(FeatList* list) {
    Heap2_free(&list->env->heap, list->feats);
    // Keeps the environment, so that the list can be initialised again.
    return construct_FeatList(list, list->env);
}

Status FeatList_init(FeatList* list, int32_t count) {
    HeapBlock<Feat> feats(&list->env->heap, count);
    if (!feats) return kOutOfMemory;
    std::memset(feats.get(), 0, count * sizeof(Feat));
    // The old features go only after the new block has been obtained, so running out of memory
    // leaves the list as it was.
    destruct_FeatList(list);
    list->feats = feats.release();
    list->count = count;
    return kOk;
}

// Compares all pairs, so the time grows with the product of the counts. `pairs` needs room for as
// many entries as features of `a` are used.
Status FeatList_matching(const void*, const void*, int32_t (*pairs)[2], int32_t* pairCount, const FeatList* a,
                         const FeatList* b, int32_t percent, const Mvec8Real* motion) {
    constexpr double kReach = 30.0;
    constexpr int32_t kMostDistance = 16384, kClear = 90;
    // Takes that share from the front of the list: 50 percent of 401 features are the first 200.
    // Odd percentages are limited to none or all.
    const auto used = [&](const FeatList* list) {
        return static_cast<int32_t>(
            std::clamp<int64_t>(int64_t{list->count} * percent / 100, 0, list->count));
    };
    const int32_t countA = used(a), countB = used(b);
    *pairCount = 0;
    for (int32_t i = 0; i < countA; ++i) {
        const Feat& feat = a->feats[i];
        const CanvasPoint expected = follow(motion, feat);
        Best match, back;
        for (int32_t j = 0; j < countB; ++j) {
            const Feat& other = b->feats[j];
            const double dx = other.x - expected.x, dy = other.y - expected.y;
            // Without a motion there is no expected position, and any feature of `b` that is alike
            // in turn and scale is a candidate.
            if (motion && dx * dx + dy * dy > kReach * kReach) continue;
            if (areAlike(feat, other)) match.offer(distance<2>(feat, other), j);
        }
        // Also catches the case without candidates, whose distance is still kNone, so that the
        // index below is valid.
        if (match.distance > kMostDistance || !match.isClear(kClear)) continue;
        const Feat& found = b->feats[match.index];
        for (int32_t k = 0; k < countA; ++k) {
            // The way back reads the full descriptors and ignores the motion, a stricter check
            // than the way there.
            if (areAlike(found, a->feats[k])) back.offer(distance<1>(found, a->feats[k]), k);
        }
        if (back.index != i || !back.isClear(kClear)) continue;
        pairs[*pairCount][0] = i;
        pairs[(*pairCount)++][1] = match.index;
    }
    return kOk;
}

Status FeatList_matching2(Env* env, const void*, int32_t (*pairs)[2], int32_t* pairCount, const FeatList* a,
                          int32_t widthA, int32_t heightA, const FeatList* b, int32_t widthB, int32_t heightB,
                          const Mvec8Real* motion, int32_t cell) {
    *pairCount = 0;
    if (cell < 1 || std::min({widthA, heightA, widthB, heightB}) < 0) return kInvalidArgument;
    const FeatGrid gridA(&env->heap, a, widthA, heightA, cell), gridB(&env->heap, b, widthB, heightB, cell);
    if (!gridA || !gridB) return kOutOfMemory;
    // Set only if there is a motion; otherwise `follow` gets null and never reads it.
    Mvec8Real inverse;
    if (motion) Mvec8Real_inv(&inverse, motion);

    // An exact match needs no other to compare with.
    const auto isClear = [](const Best& best) {
        constexpr int32_t kClear = 80;
        return best.distance == 0 || best.isClear(kClear);
    };
    for (int32_t i = 0; i < a->count; ++i) {
        const Best match = gridB.find(a->feats[i], follow(motion, a->feats[i]));
        if (!isClear(match)) continue;
        const Feat& found = b->feats[match.index];
        const Best back = gridA.find(found, follow(motion ? &inverse : nullptr, found));
        // The found feature must choose the one it came from, or the pair is dropped.
        if (back.index != i || !isClear(back)) continue;
        pairs[*pairCount][0] = i;
        pairs[(*pairCount)++][1] = match.index;
    }
    return kOk;
}

}  // namespace KAV_ENGINE
