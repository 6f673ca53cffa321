/*
 * Rates how badly a frame and the panorama match, then divides the view into the frame's side and
 * the panorama's side. rateSeamPixels must run first and with the same sense, as it fills the cost
 * images in image->seamImages that cutSeam reads. With a known sense, searchSeam extends cheapest
 * paths row by row through a table and traces one line back, which writeSides turns into the map.
 * With an unknown sense, growSides floods a half-size map from both sides instead. Paths run down
 * the rows of kSearchCost, so for a level seam that image is a transposed copy of kFrameCost.
 */
#include "qpanorama4/stitch/seam_search.h"

#include <algorithm>
#include <cstdlib>

#include "concurrent/pel_kernel.h"
#include "containers/priority_queue.h"
#include "core/heap.h"
#include "core/step_timer.h"
#include "qpanorama4/stitch/deform_map.h"
#include "qpanorama4/stitch/seam.h"
#include "qpanorama4/stitch/stitcher.h"

namespace KAV_ENGINE {

namespace {

// Compared pixels cost at most 100, so the absent marks of 128 and 255 cannot be mistaken for a
// rating. Pixels outside the rated band keep 90, which a path can cross but at a high price.
constexpr uint8_t kUnknownCost = 90, kHighestCost = 100;
constexpr uint8_t kFrameAbsent = 128, kPanoramaAbsent = 255;

// For these senses the seam runs along the rows, and it is searched in a transposed image.
bool isLevelSeam(int32_t sense) {
    return movesAlongY(sense);
}

// Differences up to 9 are free, then every 2 add 1 until 208 reaches the limit of 100; a
// difference of 40 costs 16. The panorama is tested first, so a pixel that neither image covers
// counts as kPanoramaAbsent.
int32_t costOf(int32_t panoramaLuma, int32_t frameLuma, int32_t difference) {
    const int32_t cost = std::clamp<int32_t>((difference - 8) >> 1, 0, kHighestCost);
    return panoramaLuma == 0 ? kPanoramaAbsent : frameLuma == 0 ? kFrameAbsent : cost;
}

struct Views {
    Image cost, panorama, frame, correction;
};

// Gives the four pixels of a block the lowest cost among them. The frame's colours are corrected first.
template <bool kCorrects>
void rateRowPair(Views* views, int32_t y) {
    // Corrections are stored around 128. A stored 131 raises the frame by 3, so panorama 103 and
    // frame 100 then differ by 0.
    const auto correction = [&](int32_t x, int32_t row, int32_t plane) {
        return kCorrects ? rowOf(&views->correction, row, plane)[x] - 128 : 0;
    };
    const uint8_t* panoramaChroma = rowOf(&views->panorama, y / 2, 1);
    const uint8_t* frameChroma = rowOf(&views->frame, y / 2, 1);
    for (int32_t x = 0; x < views->cost.width; x += 2) {
        // Chroma has half the rows and its two values lie side by side, so columns x and x + 1 of
        // row y / 2 are the pair that the whole block shares. Their difference is added to that of
        // each luma pixel.
        int32_t chromaDifference = 0;
        for (int32_t i = x; i < x + 2; ++i) {
            chromaDifference += std::abs(panoramaChroma[i] - frameChroma[i] - correction(i, y / 2, 1));
        }
        // Starting at the highest mark lets a single pixel seen in both images give the block a
        // real cost. It stays kPanoramaAbsent only if the panorama has luma 0 in all four pixels.
        int32_t lowest = kPanoramaAbsent;
        for (int32_t row = y; row < y + 2; ++row) {
            for (int32_t i = x; i < x + 2; ++i) {
                const int32_t a = rowOf(&views->panorama, row)[i], b = rowOf(&views->frame, row)[i];
                const int32_t difference = std::abs(a - b - correction(i, row, 0)) + chromaDifference;
                lowest = std::min(lowest, costOf(a, b, difference));
            }
        }
        for (int32_t row = y; row < y + 2; ++row) {
            std::fill_n(rowOf(&views->cost, row) + x, 2, static_cast<uint8_t>(lowest));
        }
    }
}

// Prefers places where the deformation map is sure of itself and what it cannot mend is small.
void rateRowPairByShift(Views* views, const Image* deformMap, int32_t y) {
    const uint8_t* confidence = rowOf(deformMap, y);
    for (int32_t x = 0; x < views->cost.width; x += 2) {
        const uint8_t *a = rowOf(&views->panorama, y) + x, *b = rowOf(&views->frame, y) + x;
        const uint8_t *aBelow = a + views->panorama.pitch0, *bBelow = b + views->frame.pitch0;
        int32_t cost = kPanoramaAbsent;
        // Here the block's top left pixel alone decides whether the images cover it, unlike in
        // rateRowPair.
        if (a[0] != 0) cost = kFrameAbsent;
        if (a[0] != 0 && b[0] != 0) {
            // The map has two bytes per pixel, so indices 2 * x and 2 * x + 2 are the first bytes
            // of two neighbouring pixels. Values 5 and 7 with a mismatch of 10 cost (24 + 10) >> 1
            // = 17; larger bytes make the place dearer.
            const int32_t mismatch = lowestMismatch({a[0], a[1], aBelow[0]}, {b[0], b[1], bBelow[0]}, 2);
            cost = std::min<int32_t>((2 * (confidence[2 * x] + confidence[2 * x + 2]) + mismatch) >> 1,
                                     kHighestCost);
        }
        for (int32_t row = y; row < y + 2; ++row) {
            std::fill_n(rowOf(&views->cost, row) + x, 2, static_cast<uint8_t>(cost));
        }
    }
}

Status initCost(QPanorama4Image* image, Image* cost, int32_t width, int32_t height) {
    const Status status = Image_init(cost, width, height, nullptr, kUint8);
    return status == kOk ? ImageProc_clearY(image->proc, cost, kUnknownCost) : status;
}

// Column x of src becomes row x of dst, so dst must have been set up with width and height
// swapped.
void transpose(Image* dst, const Image* src) {
    for (int32_t y = 0; y < src->height; ++y) {
        const uint8_t* in = rowOf(src, y);
        uint8_t* out = dst->plane0 + y;
        for (int32_t x = 0; x < src->width; ++x) out[static_cast<ptrdiff_t>(x) * dst->pitch0] = in[x];
    }
}

// Leads paths towards the middle.
class PathRule {
  public:
    static constexpr int32_t kCrossing = 8, kSideStep = 128;

    // The pull towards the middle is a V across the row: 51 at the edges with a deformation map,
    // 76.5 without, and about 0 in the middle. With the map and a width of 200, step_ is 16711, so
    // column 50 pays 25 and column 100 pays 0.
    PathRule(const QPanorama4Image* image, int32_t width)
        : atEdge_(image->buildDeformMap ? 1671168 : 2506752), step_(2 * atEdge_ / width) {}

    // Reads up to 8 columns to either side, so x must stay at least that far from both ends of the
    // row. The neighbours make a path keep some distance from bad spots, not just avoid them.
    int32_t at(const uint8_t* cost, int32_t x) const {
        return 8 * cost[x] + cost[x - 2] + cost[x + 2] + cost[x - 4] + cost[x + 4] + cost[x - 8] +
               cost[x + 8] + (std::abs(atEdge_ - step_ * x) >> 15);
    }

  private:
    int32_t atEdge_, step_;  // Q15
};

// Finds the column of the seam in each row; it begins and ends in the middle.
Status searchSeam(QPanorama4Image* image, int32_t* seam, StepTimer* timer) {
    timer->print(2600);
    const int32_t* band = image->seamBand;
    // In the transposed cost image a column is a row of the frame, so the band's top and bottom
    // become the column limits.
    const SeamColumns columns = isLevelSeam(image->sense) ? SeamColumns{band[kTop], band[kBottom]}
                                                          : SeamColumns{band[kLeft], band[kRight]};
    const Image* cost = &image->seamImages[kSearchCost];
    Image* table = &image->seamImages[kPathTable];
    const int32_t width = cost->width, height = cost->height, middle = width / 2;
    const Status status = Image_init(table, width, height, nullptr, kInt32);
    if (status != kOk) return status;
    timer->print(2606);
    const auto cellsOf = [&](int32_t y) { return reinterpret_cast<int32_t*>(rowOf(table, y)); };

    // With every cell of the first row but the middle one walled off, all paths have to start
    // there.
    std::fill_n(cellsOf(0), width, kSeamWall);
    cellsOf(0)[middle] = 0;
    const PathRule rule(image, width);
    int32_t lowest = 0;
    for (int32_t y = 1; y < height - 1; ++y) {
        // Rows near the top and bottom borrow the costs of a row further in: with a height of 100,
        // rows 1 to 8 use row 8 and rows 91 to 98 use row 91. The height must be at least 17, or
        // the limits of the clamp cross.
        const int32_t costRow = std::clamp(y, 8, height - 9);
        int32_t* cells = cellsOf(y);
        // The columns are half open, so these are the two cells just outside on either side. They
        // are walled in each row so that they hold a defined, forbidding value whatever the buffer
        // contained.
        std::fill_n(cells + columns.begin - 2, 2, kSeamWall);
        std::fill_n(cells + columns.end, 2, kSeamWall);
        lowest = extendPaths(cells, cellsOf(y - 1), rowOf(cost, costRow), rowOf(cost, costRow + 1), columns,
                             lowest, rule);
    }
    timer->print(2756);

    traceSeam(seam, height, middle, cellsOf);
    timer->print(2802);
    return kOk;
}

// The value of a pixel that lies `distance` behind the last one before the seam. A frame that comes
// first lies left of the seam, or above it.
uint8_t sideOf(int32_t distance, bool isFrameFirst) {
    return distance == 0 ? 128 : (distance < 0) == isFrameFirst ? 255 : 0;
}

void writeSides(QPanorama4Image* image, Image* map, const int32_t* seam) {
    const bool isLevel = isLevelSeam(image->sense), frameFirst = entersAtOrigin(image->sense);
    const Image* cost = &image->seamImages[isLevel ? kFrameCost : kSearchCost];
    forItems(image->pel, map->height, [&](int32_t y) {
        uint8_t* sides = rowOf(map, y);
        const uint8_t* costs = rowOf(cost, y);
        for (int32_t x = 0; x < map->width; ++x) {
            // With a seam at 50, pixel 49 gets 128, and a frame that comes first gets 255 up to 48
            // while 0 starts at 50. A level seam has one entry per column of the map, hence
            // seam[x].
            const int32_t distance = isLevel ? y + 1 - seam[x] : x + 1 - seam[y];
            sides[x] = costs[x] == kFrameAbsent ? 255 : sideOf(distance, frameFirst);
        }
        return kOk;
    });
}

// The seam runs down the search cost; the map gets its sides as the frame lies.
Status cutAcrossSweep(QPanorama4Image* image, Image* map) {
    StepTimer timer(kStitcherFile, "get_seam_horizontal");
    const Image* cost = &image->seamImages[kSearchCost];
    // One entry per row of the search cost, which for a level seam means one per column of the
    // map.
    HeapBlock<int32_t> seam(image->heap, cost->height);
    if (!seam) return kOutOfMemory;
    // The straight seam needs no path table; the cost images must still exist, as their size and
    // marks are read here and in writeSides.
    if (seamSearchRatio(image) == 0.0) {
        std::fill_n(seam.get(), cost->height, cost->width / 2);
    } else {
        const Status status = searchSeam(image, seam.get(), &timer);
        if (status != kOk) return status;
    }
    writeSides(image, map, seam.get());
    timer.print(2835);
    return kOk;
}

struct SeamNode {
    int32_t priority;  // the greatest is served first
    int32_t side;
    int32_t depth;  // steps from the seed
    int32_t x, y;
};

// Taking the minimum keeps kPanoramaAbsent only where all four pixels have it. src must have at
// least twice the rows and columns of dst.
void halveByLowest(Image* dst, const Image* src) {
    for (int32_t y = 0; y < dst->height; ++y) {
        const uint8_t *top = rowOf(src, 2 * y), *bottom = rowOf(src, 2 * y + 1);
        uint8_t* out = rowOf(dst, y);
        for (int32_t x = 0; x < dst->width; ++x) {
            out[x] =
                std::min(std::min(top[2 * x], top[2 * x + 1]), std::min(bottom[2 * x], bottom[2 * x + 1]));
        }
    }
}

constexpr uint8_t kNoSide = 128;

// What only the frame shows is the frame's, the rest of the view's rim the panorama's.
void markKnownSides(Image* sides, const Image* cost) {
    // Two pixels at half size are four in the map, the same as kSeamMargin.
    constexpr int32_t kRim = 2;
    const int32_t width = sides->width, height = sides->height;
    for (int32_t y = 0; y < height; ++y) {
        for (int32_t x = 0; x < width; ++x) {
            const bool isRim = x < kRim || y < kRim || x >= width - kRim || y >= height - kRim;
            const bool isNew = rowOf(cost, y)[x] == kPanoramaAbsent;
            // Being new wins over being on the rim, so a frame that reaches into uncovered canvas
            // keeps that part right up to the edge.
            rowOf(sides, y)[x] = isNew ? 255 : isRim ? 0 : kNoSide;
        }
    }
}

// Before the sweep has a direction the two sides grow towards each other, fastest where the images differ, so
// that they meet where they agree.
Status growSides(QPanorama4Image* image, Image* map) {
    constexpr int32_t kSeedPriority = 32768;
    const int32_t width = map->width / 2, height = map->height / 2;
    ScopedImage cost(image->heap), sides(image->heap);
    const Status status = cost.init(kUint8, width, height) | sides.init(kUint8, width, height);
    if (status != kOk) return status;
    halveByLowest(cost, &image->seamImages[kSearchCost]);
    markKnownSides(sides, cost);

    PriorityQueue queue;
    construct_PriorityQueue(&queue, reinterpret_cast<Env*>(image->heap), sizeof(SeamNode));
    Status added = kOk;
    const auto growFrom = [&](const SeamNode& node) {
        constexpr int32_t kNeighbours[][2] = {{1, 0}, {-1, 0}, {0, 1}, {0, -1}};
        for (const auto& [dx, dy] : kNeighbours) {
            const int32_t x = node.x + dx, y = node.y + dy, depth = node.depth + 1;
            if (x < 0 || y < 0 || x >= width || y >= height || rowOf(sides, y)[x] != kNoSide) continue;
            // Priority adds up along the way, so growth hurries through high costs and slows with
            // depth. From a seed, a cost of 20 gives 32768 + 20 - 1 = 32787, and a cost of 5 after
            // it gives 32787 + 5 - 2 = 32790.
            const SeamNode next = {node.priority + rowOf(cost, y)[x] - depth, node.side, depth, x, y};
            // A failed add does not stop the growth; the error is collected and returned at the
            // end, after the queue has been destroyed.
            added |= PriorityQueue_add(&queue, &next);
        }
    };
    for (int32_t y = 0; y < height; ++y) {
        for (int32_t x = 0; x < width; ++x) {
            const int32_t side = rowOf(sides, y)[x];
            // Only queues the neighbours and leaves sides unchanged, so cells reached here are not
            // taken for seeds later in the scan.
            if (side != kNoSide) growFrom({kSeedPriority, side, 0, x, y});
        }
    }
    while (queue.list.size > 0) {
        // Copied out, because the pop and the additions that follow change the queue.
        const SeamNode node = *static_cast<const SeamNode*>(PriorityQueue_front(&queue));
        PriorityQueue_pop(&queue);
        uint8_t* side = rowOf(sides, node.y) + node.x;
        // A cell may be queued from several neighbours and from both sides. The first entry served
        // settles it and the later ones are dropped, so each cell grows once and the loop ends.
        if (*side != kNoSide) continue;
        *side = static_cast<uint8_t>(node.side);
        growFrom(node);
    }
    destruct_PriorityQueue(&queue);
    return added | ImageProc_resizeImage(image->proc, map, sides);
}

}  // namespace

double seamSearchRatio(const QPanorama4Image* image) {
    // Negative values and NaN fail the comparison and give 0, the straight seam.
    return image->seamsearchRatio > 0.0 ? std::min(image->seamsearchRatio, 1.0) : 0.0;
}

Status rateSeamPixels(QPanorama4Image* image, const Image* panorama, const Image* frame) {
    const bool isLevel = isLevelSeam(image->sense);
    const int32_t width = panorama->width, height = panorama->height;
    Image *searchCost = &image->seamImages[kSearchCost], *frameCost = &image->seamImages[kFrameCost];
    Status status =
        isLevel ? initCost(image, searchCost, height, width) | initCost(image, frameCost, width, height)
                : initCost(image, searchCost, width, height);
    // A straight seam needs no ratings, so the cost images stay at kUnknownCost throughout.
    if (status != kOk || seamSearchRatio(image) == 0.0) return status;

    const int32_t* band = image->seamBand;
    // The band is shrunk to even borders, so that blocks line up with the half-size chroma. Limits
    // of 13 and 51 become 14 and 50, a width of 36.
    const int32_t left = (band[kLeft] + 1) & ~1, top = (band[kTop] + 1) & ~1;
    const int32_t bandWidth = ((band[kRight] - 1) & ~1) - left, bandHeight = ((band[kBottom] - 1) & ~1) - top;
    Views views = {};
    const auto viewBand = [&](Image* view, const Image* whole) {
        status |= Image_initSubImage(view, whole, left, top, bandWidth, bandHeight);
    };
    viewBand(&views.cost, isLevel ? frameCost : searchCost);
    viewBand(&views.panorama, panorama);
    viewBand(&views.frame, frame);
    const bool corrects = image->useLuminanceCorrection != 0;
    if (corrects) viewBand(&views.correction, &image->colorMap);
    Image deformMap = {};
    if (image->buildDeformMap) viewBand(&deformMap, &image->deformMap);
    if (status != kOk) return status;

    // Each item writes just its own two rows of the cost, so the order in which items run does not
    // matter.
    forItems(image->pel, bandHeight / 2, [&](int32_t pair) {
        // The deformation map takes precedence: when it is built, the colour correction has no
        // part in the cost.
        if (image->buildDeformMap) {
            rateRowPairByShift(&views, &deformMap, 2 * pair);
        } else if (corrects) {
            rateRowPair<true>(&views, 2 * pair);
        } else {
            rateRowPair<false>(&views, 2 * pair);
        }
        return kOk;
    });
    // Must follow the rating, and copies the whole image, so the unrated surroundings are turned
    // along with the band.
    if (isLevel) transpose(searchCost, frameCost);
    return kOk;
}

Status cutSeam(QPanorama4Image* image, Image* map) {
    if (!isKnownSense(image->sense)) return growSides(image, map);
    // Both directions take the same path; level seams only get timing lines of their own.
    if (!isLevelSeam(image->sense)) return cutAcrossSweep(image, map);
    StepTimer timer(kStitcherFile, "make_blendmap_vertical");
    timer.print(2971);
    const Status status = cutAcrossSweep(image, map);
    timer.print({2973, 2977, 2979, 3006});
    return status;
}

}  // namespace KAV_ENGINE
