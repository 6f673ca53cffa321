#include "motion/block_tracker.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iterator>

#include "image/image.h"
#include "motion/packed_words.h"
#include "motion/square_spiral.h"
#include "motion/window.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kSide = 2 * kBlockReach + 1;

// Packed sizes, and the places of the words in the packed forms.
constexpr int32_t kMatcherBytes = 68, kGradientBytes = 136, kHybridBytes = 4 + kGradientBytes;
constexpr int32_t kMatcherWords = 52;
constexpr int32_t kGradientSums = 8, kGradientHighBits = 24, kGradientLowBits = 122;

// init refuses blocks whose sums of squared gradients do not reach this.
constexpr int32_t kLeastGradient = 32;

// ---- Block matching

// A position and its sum of absolute differences in 16.16 grey levels.
struct Match {
    int32_t x, y, difference;
};

constexpr int32_t kNoMatch = 49 * 256 << 16;

const uint8_t* blockAt(const Image* image, int32_t x, int32_t y) {
    return rowOf(image, y - kBlockReach) + x - kBlockReach;
}

// About sum / 49 in 16.16.
constexpr int32_t blockMean(int32_t sum) {
    return sum * 1337 + (sum * 15381 >> 15);
}

int32_t blockMean(const uint8_t* block, int32_t pitch) {
    int32_t sum = 0;
    for (int32_t r = 0; r < kSide; ++r, block += pitch) {
        for (int32_t c = 0; c < kSide; ++c) sum += block[c];
    }
    return blockMean(sum);
}

// The sum of absolute differences from the template after both means are taken away; as soon as a row brings
// it to `limit`, the sum so far.
int32_t compareBlock(const SoftGyroBlockBM7x7& record, const uint8_t* block, int32_t pitch, int32_t limit) {
    const int32_t brightness = blockMean(block, pitch) - record.mean;
    const uint8_t* tmpl = record.tmpl;
    int32_t difference = 0;
    for (int32_t r = 0; r < kSide && difference < limit; ++r, block += pitch, tmpl += kSide) {
        for (int32_t c = 0; c < kSide; ++c) {
            difference += std::abs(brightness + (tmpl[c] - block[c]) * 65536);
        }
    }
    return difference;
}

template <bool measuresReliability>
void matchBlock(const SoftGyroBlockBM7x7& record, const Image* image, int32_t* x, int32_t* y, int32_t radius,
                int32_t* reliability) {
    const int32_t x0 = *x >> 15, y0 = *y >> 15;
    if (!holdsWindow(image, x0, y0, kBlockReach + std::abs(int64_t{radius}))) return;

    Match best = {x0, y0, kNoMatch};
    Match second = best;
    forSquareSpiral(radius, [&](int32_t dx, int32_t dy) {
        const int32_t limit = measuresReliability ? second.difference : best.difference;
        const int32_t difference =
            compareBlock(record, blockAt(image, x0 + dx, y0 + dy), image->pitch0, limit);
        if (difference >= limit) return;
        Match match = {x0 + dx, y0 + dy, difference};
        if (match.difference < best.difference) std::swap(match, best);
        second = match;
    });
    *x = best.x * 32768;
    *y = best.y * 32768;
    if (measuresReliability) {
        *reliability = std::min((second.difference - best.difference + 65535) >> 16, 255);
    }
}

// ---- Lucas-Kanade

struct Point {
    int32_t x, y;
    bool operator==(const Point&) const = default;
};

// Sums over the block of each gradient times the pixel, for the block itself and its right, lower and lower
// right neighbour.
struct CornerSums {
    int32_t x[4] = {}, y[4] = {};
};

CornerSums sumCorners(const SoftGyroBlockICIA7x7& record, const uint8_t* block, int32_t pitch) {
    CornerSums sums;
    const int32_t(*grad)[2] = record.grad;
    for (int32_t r = 0; r < kSide; ++r, block += pitch, grad += kSide) {
        const uint8_t* below = block + pitch;
        for (int32_t c = 0; c < kSide; ++c) {
            const int32_t pixels[4] = {block[c], block[c + 1], below[c], below[c + 1]};
            for (int32_t corner = 0; corner < 4; ++corner) {
                sums.x[corner] += grad[c][0] * pixels[corner];
                sums.y[corner] += grad[c][1] * pixels[corner];
            }
        }
    }
    return sums;
}

// 32 times the sum at a place between the corners, in 1/32 pixel.
int32_t interpolate(const int32_t corners[4], Point at) {
    const int32_t top = (corners[0] * (32 - at.x) + corners[1] * at.x) >> 5;
    const int32_t bottom = (corners[2] * (32 - at.x) + corners[3] * at.x) >> 5;
    return top * (32 - at.y) + bottom * at.y;
}

// The step that brings `sum` to `target`, at most one pixel. A damaged target may wrap.
int32_t stepTowards(int32_t sum, int32_t target, int32_t hessian) {
    const auto excess = static_cast<int32_t>(static_cast<uint32_t>(sum) - static_cast<uint32_t>(target));
    return std::clamp(excess / hessian, -32, 32);
}

// Follows the block from `position`, its centre in 1/32 pixel, within `radius` pixels.
bool followBlock(const SoftGyroBlockICIA7x7& record, const Image* image, Point* position, int32_t radius) {
    const Point start = {position->x >> 5, position->y >> 5};
    constexpr Point kNowhere = {INT32_MIN, INT32_MIN};
    Point previous = kNowhere, beforePrevious = kNowhere;
    Point summed = kNowhere;
    CornerSums sums;
    for (int32_t iteration = 0; iteration < 20; ++iteration) {
        const Point block = {position->x >> 5, position->y >> 5};
        if (block != summed) {
            const bool isNear = std::max(std::abs(block.x - start.x), std::abs(block.y - start.y)) <= radius;
            // The corners take one more column and row.
            if (!isNear || !holdsWindow(image->width - 1, image->height - 1, block.x, block.y, kBlockReach))
                return false;
            sums = sumCorners(record, blockAt(image, block.x, block.y), image->pitch0);
            summed = block;
        }
        const Point fraction = {position->x & 31, position->y & 31};
        position->x += stepTowards(interpolate(sums.x, fraction), record.tgx, record.hxx);
        position->y += stepTowards(interpolate(sums.y, fraction), record.tgy, record.hyy);
        if (*position == previous) return true;
        if (*position == beforePrevious) return false;
        beforePrevious = previous;
        previous = *position;
    }
    return false;
}

// ---- Hybrid

Status initInner(SoftGyroBlockHybrid* record, int32_t type, const Image* image, int32_t x, int32_t y,
                 int32_t strength) {
    record->type = type;
    SoftGyroBlock_getFuncTbl(&record->tbl, type);
    return record->tbl.init(&record->inner, image, x, y, strength);
}

constexpr SoftGyroBlockFuncTbl kTrackers[] = {
    {SoftGyroBlockICIA7x7_init, SoftGyroBlockICIA7x7_alignment, SoftGyroBlockICIA7x7_getPackedSize,
     SoftGyroBlockICIA7x7_pack, SoftGyroBlockICIA7x7_unpack},
    {SoftGyroBlockBM7x7_init, SoftGyroBlockBM7x7_alignment, SoftGyroBlockBM7x7_getPackedSize,
     SoftGyroBlockBM7x7_pack, SoftGyroBlockBM7x7_unpack},
    {SoftGyroBlockHybrid_init, SoftGyroBlockHybrid_alignment, SoftGyroBlockHybrid_getPackedSize,
     SoftGyroBlockHybrid_pack, SoftGyroBlockHybrid_unpack},
    {SoftGyroBlockBM7x7_init, SoftGyroBlockBM7x7_alignmentWithRel, SoftGyroBlockBM7x7_getPackedSize,
     SoftGyroBlockBM7x7_pack, SoftGyroBlockBM7x7_unpack},
    {SoftGyroBlockHybrid_init2, SoftGyroBlockHybrid_alignment, SoftGyroBlockHybrid_getPackedSize,
     SoftGyroBlockHybrid_pack, SoftGyroBlockHybrid_unpack},
};

}  // namespace

Status SoftGyroBlock_getFuncTbl(SoftGyroBlockFuncTbl* tbl, int32_t type) {
    *tbl = {};
    if (type < 0 || type >= static_cast<int32_t>(std::size(kTrackers))) return kInvalidArgument;
    *tbl = kTrackers[type];
    return kOk;
}

Status SoftGyroBlockBM7x7_init(void* record, const Image* image, int32_t x, int32_t y, int32_t) {
    auto* matcher = static_cast<SoftGyroBlockBM7x7*>(record);
    if (!holdsWindow(image, x, y, kBlockReach)) return kFailure;
    const uint8_t* block = blockAt(image, x, y);
    matcher->mean = blockMean(block, image->pitch0);
    for (int32_t r = 0; r < kSide; ++r) {
        memcpy(matcher->tmpl + r * kSide, block + static_cast<ptrdiff_t>(r) * image->pitch0, kSide);
    }
    return kOk;
}

Status SoftGyroBlockBM7x7_alignment(void* record, const Image* image, int32_t* x, int32_t* y,
                                    const int32_t* params, int32_t*) {
    matchBlock<false>(*static_cast<SoftGyroBlockBM7x7*>(record), image, x, y, params[0], nullptr);
    return kOk;
}

Status SoftGyroBlockBM7x7_alignmentWithRel(void* record, const Image* image, int32_t* x, int32_t* y,
                                           const int32_t* params, int32_t* reliability) {
    matchBlock<true>(*static_cast<SoftGyroBlockBM7x7*>(record), image, x, y, params[0], reliability);
    return kOk;
}

int32_t SoftGyroBlockBM7x7_getPackedSize(const void*) {
    return kMatcherBytes;
}

Status SoftGyroBlockBM7x7_pack(void* record, void* out, int32_t baseX, int32_t baseY, int32_t strength) {
    auto* matcher = static_cast<SoftGyroBlockBM7x7*>(record);
    matcher->baseX = baseX;
    matcher->baseY = baseY;
    matcher->strength = strength;
    auto* bytes = static_cast<uint8_t*>(out);
    memcpy(bytes, matcher->tmpl, sizeof matcher->tmpl);
    memset(bytes + sizeof matcher->tmpl, 0, kMatcherWords - sizeof matcher->tmpl);
    const int32_t words[] = {baseX, baseY, strength, matcher->mean};
    for (int32_t i = 0; i < 4; ++i) putInt32(bytes + kMatcherWords + 4 * i, words[i]);
    return kOk;
}

Status SoftGyroBlockBM7x7_unpack(void* record, int32_t* baseX, int32_t* baseY, int32_t* strength,
                                 const void* in) {
    auto* matcher = static_cast<SoftGyroBlockBM7x7*>(record);
    const auto* bytes = static_cast<const uint8_t*>(in);
    const uint8_t* words = bytes + kMatcherWords;
    if (getInt32(words + 12) != blockMean(bytes, kSide)) return kInvalidArgument;
    memcpy(matcher->tmpl, bytes, sizeof matcher->tmpl);
    *baseX = matcher->baseX = getInt32(words);
    *baseY = matcher->baseY = getInt32(words + 4);
    *strength = matcher->strength = getInt32(words + 8);
    matcher->mean = getInt32(words + 12);
    return kOk;
}

Status SoftGyroBlockICIA7x7_init(void* record, const Image* image, int32_t x, int32_t y, int32_t) {
    auto* gradient = static_cast<SoftGyroBlockICIA7x7*>(record);
    const ptrdiff_t pitch = image->pitch0;
    int32_t sumXx = 0, sumYy = 0, sumTx = 0, sumTy = 0;
    for (int32_t i = 0; i < kSide * kSide; ++i) {
        const uint8_t* pixel = blockAt(image, x, y) + i / kSide * pitch + i % kSide;
        const int32_t gx = pixel[-1] - pixel[1];
        const int32_t gy = pixel[-pitch] - pixel[pitch];
        gradient->grad[i][0] = gx;
        gradient->grad[i][1] = gy;
        sumXx += gx * gx;
        sumYy += gy * gy;
        sumTx += *pixel * gx;
        sumTy += *pixel * gy;
    }
    const bool flat = sumXx < kLeastGradient || sumYy < kLeastGradient;
    const bool edge = sumYy < sumXx >> 5 || sumXx < sumYy >> 5;
    if (flat || edge) return kFailure;
    gradient->tgx = sumTx * 32;
    gradient->tgy = sumTy * 32;
    gradient->hxx = sumXx >> 1;
    gradient->hyy = sumYy >> 1;
    return kOk;
}

Status SoftGyroBlockICIA7x7_alignment(void* record, const Image* image, int32_t* x, int32_t* y,
                                      const int32_t* params, int32_t*) {
    Point position = {*x >> 10, *y >> 10};
    if (followBlock(*static_cast<SoftGyroBlockICIA7x7*>(record), image, &position, params[0])) {
        *x = position.x * 1024;
        *y = position.y * 1024;
    } else {
        *x = *y = kPointLost;
    }
    return kOk;
}

int32_t SoftGyroBlockICIA7x7_getPackedSize(const void*) {
    return kGradientBytes;
}

// Gradients have nine bits: the upper eight stand in a byte each, the lowest ones together, seven in a byte.
Status SoftGyroBlockICIA7x7_pack(void* record, void* out, int32_t baseX, int32_t baseY, int32_t strength) {
    const auto* gradient = static_cast<SoftGyroBlockICIA7x7*>(record);
    auto* bytes = static_cast<uint8_t*>(out);
    memset(bytes, 0, kGradientBytes);
    putInt16(bytes, baseX);
    putInt16(bytes + 2, baseY);
    putInt16(bytes + 4, strength);
    const int32_t sums[] = {gradient->tgx, gradient->tgy, gradient->hxx, gradient->hyy};
    for (int32_t i = 0; i < 4; ++i) putInt32(bytes + kGradientSums + 4 * i, sums[i]);
    for (int32_t i = 0; i < 2 * kSide * kSide; ++i) {
        const int32_t value = gradient->grad[i / 2][i % 2];
        bytes[kGradientHighBits + i] = static_cast<uint8_t>(value >> 1);
        bytes[kGradientLowBits + i / 7] |= (value & 1) << (6 - i % 7);
    }
    return kOk;
}

Status SoftGyroBlockICIA7x7_unpack(void* record, int32_t* baseX, int32_t* baseY, int32_t* strength,
                                   const void* in) {
    auto* gradient = static_cast<SoftGyroBlockICIA7x7*>(record);
    const auto* bytes = static_cast<const uint8_t*>(in);
    const int32_t hxx = getInt32(bytes + kGradientSums + 8), hyy = getInt32(bytes + kGradientSums + 12);
    if (std::min(hxx, hyy) < kLeastGradient >> 1) return kInvalidArgument;  // they divide
    gradient->tgx = getInt32(bytes + kGradientSums);
    gradient->tgy = getInt32(bytes + kGradientSums + 4);
    gradient->hxx = hxx;
    gradient->hyy = hyy;
    for (int32_t i = 0; i < 2 * kSide * kSide; ++i) {
        const int32_t lowBit = bytes[kGradientLowBits + i / 7] >> (6 - i % 7) & 1;
        gradient->grad[i / 2][i % 2] = static_cast<int8_t>(bytes[kGradientHighBits + i]) * 2 + lowBit;
    }
    *baseX = getInt16(bytes);
    *baseY = getInt16(bytes + 2);
    *strength = getInt16(bytes + 4);
    return kOk;
}

Status SoftGyroBlockHybrid_init(void* record, const Image* image, int32_t x, int32_t y, int32_t strength) {
    const int32_t type = strength <= 30 ? kTrackMatch : kTrackGradient;
    return initInner(static_cast<SoftGyroBlockHybrid*>(record), type, image, x, y, strength);
}

Status SoftGyroBlockHybrid_init2(void* record, const Image* image, int32_t x, int32_t y, int32_t strength) {
    const int32_t type = strength <= 50 ? kTrackMatchReliability : kTrackGradient;
    return initInner(static_cast<SoftGyroBlockHybrid*>(record), type, image, x, y, strength);
}

Status SoftGyroBlockHybrid_alignment(void* record, const Image* image, int32_t* x, int32_t* y,
                                     const int32_t* params, int32_t* reliability) {
    auto* hybrid = static_cast<SoftGyroBlockHybrid*>(record);
    const int32_t* radius = hybrid->type == kTrackGradient ? &params[0] : &params[1];
    return hybrid->tbl.alignment(&hybrid->inner, image, x, y, radius, reliability);
}

int32_t SoftGyroBlockHybrid_getPackedSize(const void*) {
    return kHybridBytes;
}

Status SoftGyroBlockHybrid_pack(void* record, void* out, int32_t baseX, int32_t baseY, int32_t strength) {
    auto* hybrid = static_cast<SoftGyroBlockHybrid*>(record);
    auto* bytes = static_cast<uint8_t*>(out);
    memset(bytes, 0, kHybridBytes);
    putInt32(bytes, hybrid->type);
    return hybrid->tbl.pack(&hybrid->inner, bytes + 4, baseX, baseY, strength);
}

Status SoftGyroBlockHybrid_unpack(void* record, int32_t* baseX, int32_t* baseY, int32_t* strength,
                                  const void* in) {
    auto* hybrid = static_cast<SoftGyroBlockHybrid*>(record);
    const auto* bytes = static_cast<const uint8_t*>(in);
    const int32_t type = getInt32(bytes);
    const bool isHybrid =
        type == kTrackHybrid || type == kTrackHybridReliability;  // would not fit into itself
    if (isHybrid || SoftGyroBlock_getFuncTbl(&hybrid->tbl, type) != kOk) return kInvalidArgument;
    hybrid->type = type;
    return hybrid->tbl.unpack(&hybrid->inner, baseX, baseY, strength, bytes + 4);
}

}  // namespace KAV_ENGINE
