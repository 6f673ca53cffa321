// What seams between two pictures are made with: the differences of their colours, and the cheapest path down
// an image of costs.
#pragma once

#include <algorithm>
#include <cstdint>

#include "image/image.h"

namespace KAV_ENGINE {

struct Pel;

// Two rows of a 4:2:0 semi-planar image, in blocks of 2 x 2 pixels. A block is known by its first column.
struct BlockRows {
    uint8_t* rows[3];  // two of luma, one of chroma

    BlockRows(const Image* image, int32_t y)
        : rows{rowOf(image, y), rowOf(image, y + 1), rowOf(image, y / 2, 1)} {}

    uint8_t& sample(int32_t x, int32_t i) const { return rows[i / 2][x + i % 2]; }
    bool isCovered(int32_t x) const { return sample(x, 0) && sample(x, 1) && sample(x, 2) && sample(x, 3); }
};
constexpr int32_t kBlockSamples = 6;

constexpr uint8_t kNoDifference = 128;

// Writes kNoDifference + a - b, at most 48 either way, for each block that both pictures cover, and
// kNoDifference for the others. All three are 4:2:0 semi-planar and of one size, with even sides.
Status measureColourOffsets(Pel* pel, Image* offsets, const Image* a, const Image* b);

// A cell of a path table holds 8 times the lowest cost of a path to it, plus the place in kSeamSteps of the
// step that led there from the row above.
constexpr int32_t kSeamSteps[] = {0, -1, 1, -2, 2};
constexpr int32_t kSeamStepBits = 7;
constexpr int32_t kSeamWall = 1 << 20;  // what no path crosses

struct SeamColumns {
    int32_t begin, end;
};

// Fills a row of a path table, and returns its lowest cost. Going straight down is cheapened by that of the
// row above. `rule` says what a path pays: at(cost, x) in a pixel, and for each column that it moves to the
// side kSideStep and kCrossing times the costs there.
template <class Rule>
int32_t extendPaths(int32_t* __restrict cells, const int32_t* __restrict above,
                    const uint8_t* __restrict cost, const uint8_t* __restrict costBelow, SeamColumns columns,
                    int32_t lowestAbove, Rule rule) {
    int32_t lowest = INT32_MAX;
    for (int32_t x = columns.begin; x < columns.end; ++x) {
        const auto crossed = [&](int32_t i) {
            return Rule::kCrossing * (cost[i] + costBelow[i]) + Rule::kSideStep;
        };
        const auto pathTo = [&](int32_t i) { return above[i] & ~kSeamStepBits; };
        const int32_t here = rule.at(cost, x);
        const int32_t left = here + crossed(x - 1), right = here + crossed(x + 1);
        int32_t best = pathTo(x) + 8 * here - lowestAbove;
        best = std::min(best, pathTo(x - 1) + 8 * left + 1);
        best = std::min(best, pathTo(x + 1) + 8 * right + 2);
        best = std::min(best, pathTo(x - 2) + 8 * (left + crossed(x - 2)) + 3);
        best = std::min(best, pathTo(x + 2) + 8 * (right + crossed(x + 2)) + 4);
        cells[x] = best;
        lowest = std::min(lowest, best);
    }
    return lowest & ~kSeamStepBits;
}

// Follows the path that ends in column `end` back to the top. The seam's first and last row continue their
// neighbours. cellsOf(y) gives a row of the table.
template <class CellsOf>
void traceSeam(int32_t* seam, int32_t height, int32_t end, const CellsOf& cellsOf) {
    seam[height - 1] = seam[height - 2] = end;
    for (int32_t y = height - 3; y > 0; --y) {
        seam[y] = seam[y + 1] + kSeamSteps[cellsOf(y + 1)[seam[y + 1]] & kSeamStepBits];
    }
    seam[0] = seam[1];
}

}  // namespace KAV_ENGINE
