/*
 * Estimates block displacements by least squares: products of the base's gradients form a tensor
 * for each block, products of gradient and grey difference form a right-hand side, and the
 * inverted tensor turns the latter into a displacement. Both sums are smoothed over 7 x 7 blocks
 * before they meet, so a block borrows evidence from its neighbours, and the common scale of the
 * smoothing cancels. analyseBlocks must therefore run before measureBlocks, with the same base and
 * mask. On wide grids the displacements are also pooled into weighted groups, where strong corners
 * that match well dominate.
 */
#include "qpanorama4/camera/align_kernels.h"

#include <algorithm>
#include <cstdlib>

#include "concurrent/bands.h"
#include "core/numbers.h"
#include "math/raw_double.h"
#include "qpanorama4/canvas/blur.h"

namespace KAV_ENGINE {
namespace {

// The taps add up to 27, so smoothing both ways multiplies by 27 * 27 = 729, and 256 * 729 =
// 186624.
constexpr float kRegularisation = 186624.0f;  // 256 for each unit that the smoothing multiplies by
constexpr int32_t kWidestPlain = 32;          // blocks across from which on they are pooled in groups
// Five floats. A row of groups is stored as a plain float image, and this is the step with which
// `smooth` keeps the five sums apart.
constexpr int32_t kGroupValues = sizeof(BlockGroup) / sizeof(float);

template <class T>
T* valuesOf(const Image* image, int32_t row) {
    return reinterpret_cast<T*>(rowOf(image, row));
}

// 1, 3, 6, 7, 6, 3, 1: the sum stays unnormalised, so that integers stay exact.
template <class T>
T sevenTaps(T a, T b, T c, T d, T e, T f, T g) {
    return (a + g) + T{3} * (b + f) + T{6} * (c + e) + T{7} * d;
}

// Across a row of tuples of `step` values, whose ends repeat.
template <class T>
void smoothRow(T* __restrict dst, const T* __restrict src, int32_t width, int32_t step) {
    const int32_t margin = 3 * step;
    // Clamps to the first or last tuple but keeps the place within it, so that values of different
    // kinds never mix. With a step of 3 and a width of 12, x = 4 is the second value of its tuple:
    // two tuples back clamps to 1, three ahead to 10. The width has to be a multiple of the step.
    const auto atEdge = [&](int32_t x) {
        const auto tap = [&](int32_t tuples) {
            const int32_t position = x + tuples * step, own = x % step;
            return src[std::clamp(position, own, width - step + own)];
        };
        dst[x] = sevenTaps(tap(-3), tap(-2), tap(-1), tap(0), tap(1), tap(2), tap(3));
    };
    // The inner part reads three tuples either way without clamping. In a row too short for that
    // it is empty: with a width of 12 and a margin of 9 both bounds are 9, and the edge loops
    // cover all.
    const int32_t innerBegin = std::min(margin, width), innerEnd = std::max(innerBegin, width - margin);
    for (int32_t x = 0; x < innerBegin; ++x) atEdge(x);
    for (int32_t x = innerBegin; x < innerEnd; ++x) {
        const T* s = src + x;
        dst[x] = sevenTaps(s[-margin], s[-2 * step], s[-step], s[0], s[step], s[2 * step], s[margin]);
    }
    for (int32_t x = innerEnd; x < width; ++x) atEdge(x);
}

// Smooths an image of tuples over 7 x 7 of them, in place.
template <class T>
Status smooth(const AlignWorkers& workers, Image* image, int32_t step) {
    // The width counts values, not tuples. Integers fit 32 bits: 16 pixels with products up to 255
    // * 255 make 1040400, and 729 times that is 758451600.
    const int32_t width = image->width, height = image->height;
    ScopedImage across(workers.heap);
    const Status status = across.init(image->format, width, height);
    if (failed(status)) return status;
    forBands(workers.pel, height, [&](Band band) {
        for (int32_t y = band.begin; y < band.end; ++y) {
            smoothRow(valuesOf<T>(across, y), valuesOf<T>(image, y), width, step);
        }
        return kOk;
    });
    // Needs rows above and below its band, so the pass across has to be finished for the whole
    // image first. Only then may `image` be overwritten.
    return forBands(workers.pel, height, [&](Band band) {
        for (int32_t y = band.begin; y < band.end; ++y) {
            const T* rows[7];
            for (int32_t n = 0; n < 7; ++n)
                rows[n] = valuesOf<T>(across, std::clamp(y + n - 3, 0, height - 1));
            T* __restrict out = valuesOf<T>(image, y);
            for (int32_t x = 0; x < width; ++x) {
                out[x] = sevenTaps(rows[0][x], rows[1][x], rows[2][x], rows[3][x], rows[4][x], rows[5][x],
                                   rows[6][x]);
            }
        }
        return kOk;
    });
}

// Twice the derivatives.
struct Gradient {
    int32_t x, y;

    Gradient(const uint8_t* pixel, int32_t pitch)
        : x(pixel[1] - pixel[-1]), y(pixel[pitch] - pixel[-pitch]) {}
};

// Calls visit(base pixel, target pixel) for the 16 pixels of a block.
template <class Visit>
void forPixels(const Image* base, const Image* target, int32_t column, int32_t row, const Visit& visit) {
    // Block (3, 1) covers x from 14 to 17 and y from 6 to 9. The gradients reach one pixel
    // further, which the margin of BlockGrid leaves room for.
    for (int32_t y = 4 * row + 2; y < 4 * row + 6; ++y) {
        const uint8_t *b = rowOf(base, y) + 4 * column + 2, *t = rowOf(target, y) + 4 * column + 2;
        for (int32_t x = 0; x < 4; ++x) visit(b + x, t + x);
    }
}

// Anything short of 255 rules a block out, so partial cover is not enough.
bool isMasked(const Image* mask, int32_t column, int32_t row) {
    return mask && rowOf(mask, row)[column] != 255;
}

// One row of gradient tensors, stored as xx, xy, yy. A masked block adds zeros, so after the
// smoothing it holds only what its neighbours contribute.
void sumTensors(int32_t* tensors, const Image* base, const Image* mask, int32_t columns, int32_t row) {
    for (int32_t column = 0; column < columns; ++column, tensors += 3) {
        int32_t xx = 0, xy = 0, yy = 0;
        if (!isMasked(mask, column, row)) {
            forPixels(base, base, column, row, [&](const uint8_t* pixel, const uint8_t*) {
                const Gradient g(pixel, base->pitch0);
                xx += g.x * g.x;
                xy += g.x * g.y;
                yy += g.y * g.y;
            });
        }
        tensors[0] = xx;
        tensors[1] = xy;
        tensors[2] = yy;
    }
}

void invertTensors(float* inverse, uint8_t* strength, const int32_t* tensors, int32_t columns) {
    for (int32_t column = 0; column < columns; ++column, tensors += 3, inverse += 3) {
        const auto xx = static_cast<float>(tensors[0]), xy = static_cast<float>(tensors[1]);
        const auto yy = static_cast<float>(tensors[2]);
        // The Harris measure, determinant minus 0.06 times the squared trace. Flat blocks give 0
        // and straight edges a negative value; both end at the lowest strength of 1, which keeps
        // the weights in poolGroups positive.
        const float corner = (xx * yy - xy * xy - 0.06f * ((xx + yy) * (xx + yy))) * 5.8665087e-11f;
        strength[column] = static_cast<uint8_t>(std::clamp(toInt32(corner), 1, 255));
        // Added to the diagonal, this keeps the determinant above 0 even without any texture, and
        // draws weakly supported displacements towards 0.
        const float a = xx + kRegularisation, c = yy + kRegularisation;
        const float scale = 128.0f / (a * c - xy * xy);
        // The order is that of the tensor, not of its inverse: the factor for x in the x equation
        // is c * scale, in the third place. solveFlow reads it that way.
        inverse[0] = a * scale;
        inverse[1] = -xy * scale;
        inverse[2] = c * scale;
    }
}

// The right-hand side: base gradient times grey difference, summed over a block. It has to skip
// the same blocks as sumTensors, or the two sums would describe different pixels.
void sumDifferences(int32_t* sums, const Image* base, const Image* target, const Image* mask, int32_t columns,
                    int32_t row) {
    for (int32_t column = 0; column < columns; ++column, sums += 2) {
        int32_t x = 0, y = 0;
        if (!isMasked(mask, column, row)) {
            forPixels(base, target, column, row, [&](const uint8_t* b, const uint8_t* t) {
                const Gradient g(b, base->pitch0);
                x += g.x * (*t - *b);
                y += g.y * (*t - *b);
            });
        }
        sums[0] = x;
        sums[1] = y;
    }
}

// The gradients are doubled and the inverse carries 128, so that the product is 64 times the displacement.
void solveFlow(uint8_t* flow, const float* inverse, const int32_t* sums, int32_t columns) {
    for (int32_t column = 0; column < columns; ++column, flow += 2, inverse += 3, sums += 2) {
        const auto x = static_cast<float>(sums[0]), y = static_cast<float>(sums[1]);
        // Suppose the base rises by 10 grey levels a pixel along x and the target is displaced by
        // 1. A block then sums 16 * 20 * 20 = 6400 in the tensor and 16 * 20 * 10 = 3200 here. If
        // all neighbours agree, 128 * 3200 / (6400 + 256) = 61.5, which is stored as 190 and means
        // 0.97 pixels; the regularisation takes the rest.
        flow[0] = flowByte(inverse[2] * x + inverse[1] * y + 128.5);
        flow[1] = flowByte(inverse[1] * x + inverse[0] * y + 128.5);
    }
}

// What the displacement leaves of the difference. Two grey levels cost nothing.
void sumResiduals(uint8_t* residual, const Image* base, const Image* target, const uint8_t* flow,
                  int32_t columns, int32_t row) {
    for (int32_t column = 0; column < columns; ++column, flow += 2) {
        const int32_t dx = flow[0] - 128, dy = flow[1] - 128;
        int32_t sum = 0;
        forPixels(base, target, column, row, [&](const uint8_t* b, const uint8_t* t) {
            const Gradient g(b, base->pitch0);
            // In units of 1/128 grey level: dx is 64 times the displacement and g.x twice the
            // derivative, so their product matches the 128 of the difference.
            const int32_t rest = 128 * (*t - *b) - dx * g.x - dy * g.y;
            // The shift leaves 8 units for a grey level, so 16 are the two levels that cost
            // nothing. If all 16 pixels are off by 5 levels, each adds 40 - 16 = 24, and 384 >> 3
            // gives a residual of 48.
            sum += std::max((std::abs(rest) >> 4) - 16, 0);
        });
        residual[column] = static_cast<uint8_t>(std::min(sum >> 3, 255));
    }
}

Status poolGroups(const AlignWorkers& workers, BlockMotion* motion, const Image* strength,
                  const float* weights) {
    const int32_t across = motion->flow->width / 4, down = motion->flow->height / 4;
    // Blocks that do not fill a group are left out on both sides. Of 38 blocks across, 9 groups
    // take 1 to 36, and blocks 0 and 37 belong to none.
    const int32_t left = motion->flow->width % 4 / 2, top = motion->flow->height % 4 / 2;
    const Status status = motion->groups.init(kFloat, across * kGroupValues, down);
    if (failed(status)) return status;
    return forItems(workers.pel, down, [&](int32_t row) {
        auto* group = valuesOf<BlockGroup>(motion->groups, row);
        for (int32_t column = 0; column < across; ++column, ++group) {
            BlockGroup sum = {};
            for (int32_t n = 0; n < 16; ++n) {
                const int32_t x = left + 4 * column + n % 4, y = top + 4 * row + n / 4;
                const uint8_t* flow = rowOf(motion->flow, y) + 2 * x;
                // Strength is at least 1 and a residual weight at least 1, so a block weighs 0.2
                // or more and the sums can be divided by the total weight.
                const float weight = (static_cast<float>(rowOf(strength, y)[x]) - 0.8f) *
                                     weights[rowOf(motion->residual, y)[x]];
                sum.x += static_cast<float>(x) * weight;
                sum.y += static_cast<float>(y) * weight;
                // From bytes to pixels: 64 units are one pixel.
                sum.dx += static_cast<float>(flow[0] - 128) * weight / 64.0f;
                sum.dy += static_cast<float>(flow[1] - 128) * weight / 64.0f;
                sum.weight += weight;
            }
            *group = sum;
        }
        return kOk;
    });
}

}  // namespace

uint8_t flowByte(double value) {
    return toByte(toInt32(value));
}

ResidualWeights::ResidualWeights() {
    for (int32_t i = 0; i < 256; ++i) {
        // Falls from 1025 at residual 0 over about 622 at 16 to practically 1 at 255. The added 1
        // keeps the weight from vanishing, so a group of failures still has a mean.
        of[i] = static_cast<float>(1.0 + 1024.0 * RawDouble_exp(-(i * i) * 0.001953125));
    }
}

Status blurForBlocks(const AlignWorkers& workers, Image* dst, const Image* src) {
    return QPanorama4ImageFunc_blur_uint8(workers.executor, workers.heap, dst, src, 1.0);
}

Status analyseBlocks(const AlignWorkers& workers, Image* tensorInv, Image* strength, const Image* base,
                     const Image* mask) {
    const BlockGrid grid(base->width, base->height);
    ScopedImage tensors(workers.heap);
    Status status = tensors.init(kInt32, 3 * grid.columns, grid.rows);
    status |= Image_init(tensorInv, 3 * grid.columns, grid.rows, nullptr, kFloat);
    status |= Image_init(strength, grid.columns, grid.rows, nullptr, kUint8);
    // The outputs are initialised even if the image is too small for a block. BlockGrid sets
    // columns and rows to 0 together, so testing the rows is enough.
    if (failed(status) || grid.rows == 0) return status;
    forItems(workers.pel, grid.rows, [&](int32_t row) {
        sumTensors(valuesOf<int32_t>(tensors, row), base, mask, grid.columns, row);
        return kOk;
    });
    // Between the two loops, because inverting needs the sums of the neighbouring rows as well.
    status = smooth<int32_t>(workers, tensors, 3);
    if (failed(status)) return status;
    return forItems(workers.pel, grid.rows, [&](int32_t row) {
        invertTensors(valuesOf<float>(tensorInv, row), rowOf(strength, row), valuesOf<int32_t>(tensors, row),
                      grid.columns);
        return kOk;
    });
}

Status measureBlocks(const AlignWorkers& workers, BlockMotion* motion, const Image* tensorInv,
                     const Image* strength, const Image* base, const Image* target, const Image* mask,
                     const float* weights) {
    const BlockGrid grid(base->width, base->height);
    ScopedImage sums(workers.heap);
    Status status = sums.init(kInt32, 2 * grid.columns, grid.rows);
    status |= motion->flow.init(kUint88, grid.columns, grid.rows);
    status |= motion->residual.init(kUint8, grid.columns, grid.rows);
    if (failed(status) || grid.rows == 0) return status;
    forItems(workers.pel, grid.rows, [&](int32_t row) {
        sumDifferences(valuesOf<int32_t>(sums, row), base, target, mask, grid.columns, row);
        return kOk;
    });
    // The same smoothing as for the tensors, so that its factor of 729 cancels in solveFlow.
    status = smooth<int32_t>(workers, sums, 2);
    if (failed(status)) return status;
    forItems(workers.pel, grid.rows, [&](int32_t row) {
        uint8_t* flow = rowOf(motion->flow, row);
        solveFlow(flow, valuesOf<float>(tensorInv, row), valuesOf<int32_t>(sums, row), grid.columns);
        sumResiduals(rowOf(motion->residual, row), base, target, flow, grid.columns, row);
        return kOk;
    });
    // Leaves `groups` uninitialised, and resampleFlow goes by its height to choose the single
    // blocks. Pooling starts at 33 blocks, an image 136 pixels wide, and needs 4 rows for one row
    // of groups.
    if (grid.columns <= kWidestPlain || grid.rows < 4) return kOk;

    Image* residual = motion->residual;
    // Spreads a bad residual to the blocks around it, which then count less in the groups too.
    status = QPanorama4ImageFunc_blur_uint8(workers.executor, workers.heap, residual, residual, 1.8);
    if (!failed(status)) status = poolGroups(workers, motion, strength, weights);
    // Each pass reaches 3 groups either way, the two together 6 groups or 96 pixels. The sums grow
    // with each pass, so they mean something only once divided by the weight.
    for (int32_t pass = 0; pass < 2 && !failed(status); ++pass) {
        status = smooth<float>(workers, motion->groups, kGroupValues);
    }
    return status;
}

}  // namespace KAV_ENGINE
