/*
 * Draws one destination row of a warped block: finds the line that the row follows through the
 * source, splits its columns into runs that lie outside, are copied or are interpolated, and
 * writes run after run. 32-bit RGB and the wider samples share a template that handles each pixel
 * alone. 8-bit planes go through a quicker path that works on groups of pixels with rounded
 * positions and falls back to smaller steps where a group does not fit; even rows of semi-planar
 * images then draw their chroma from the same line. Rows must step forward in the source, as the
 * search for the runs divides by that step.
 */
#include <algorithm>

#include "core/numbers.h"
#include "core/wide_vectors.h"
#include "image_proc/planes.h"
#include "image_proc/sample_groups.h"
#include "image_proc/warp_region.h"

namespace KAV_ENGINE {

namespace {

// A position on a plane: the row around it and the one below, the column, and the fractions.
struct Spot {
    // `below` is formed even for the last row of the plane; only interpolation may read it, which
    // is why that stops one row earlier than copying.
    const uint8_t *row, *below;
    int32_t column, fx, fy;

    // Positions are Q15 in the plane's own pixels, so on the chroma plane a column is a pair. An x
    // of 49152 gives column 1 and fx 16384, half a pixel.
    Spot(const Image* src, int32_t plane, int64_t x, int64_t y)
        : row(rowOf(src, static_cast<int32_t>(y >> 15), plane)),
          below(row + pitchOf(src, plane)),
          column(static_cast<int32_t>(x >> 15)),
          fx(static_cast<int32_t>(x & 32767)),
          fy(static_cast<int32_t>(y & 32767)) {}
};

// Samples of one width, kChannels to a pixel, each interpolated by itself.
template <class Sample, int kChannels, class Wide>
void warpSamples(const Image* dst, const Image* src, const WarpBlock& block, int32_t y,
                 ImageProcRenderParam flags) {
    const WarpRow row = block.row(y);
    // Must come before findRegions, which divides by dx.
    if (row.dx < 1) return;
    const WarpRegions regions = findRegions(row, lumaLimits(src), block);
    Stored<Sample>* out = samplesOf<Sample>(dst, y);

    const auto fill = [&](int32_t begin, int32_t end) {
        if (flags.fillOutside) std::fill(out + begin * kChannels, out + end * kChannels, Sample{0});
    };
    // Takes the pixel above and to the left of the position, with no rounding to the nearest one.
    const auto copy = [&](int32_t begin, int32_t end) {
        WarpRow at = row.from(begin - block.left);
        for (int32_t x = begin; x < end; ++x, at.x += at.dx, at.y += at.dy) {
            const Spot spot(src, 0, at.x, at.y);
            const auto* pixel = reinterpret_cast<const Stored<Sample>*>(spot.row) + spot.column * kChannels;
            for (int32_t c = 0; c < kChannels; ++c) out[x * kChannels + c] = pixel[c];
        }
    };
    const auto interpolate = [&](int32_t begin, int32_t end) {
        WarpRow at = row.from(begin - block.left);
        for (int32_t x = begin; x < end; ++x, at.x += at.dx, at.y += at.dy) {
            const Spot spot(src, 0, at.x, at.y);
            const auto* p0 = reinterpret_cast<const Stored<Sample>*>(spot.row) + spot.column * kChannels;
            const auto* p1 = reinterpret_cast<const Stored<Sample>*>(spot.below) + spot.column * kChannels;
            // Wide must hold a sample times 32768, since the two weights add up to that. For
            // samples 10 and 20 with fx = 16384, the sum 491520 shifts down to 15.
            const Wide fx = spot.fx, fy = spot.fy;
            for (int32_t c = 0; c < kChannels; ++c) {
                const Wide top = (p0[c] * (32768 - fx) + p0[c + kChannels] * fx) >> 15;
                const Wide bottom = (p1[c] * (32768 - fx) + p1[c + kChannels] * fx) >> 15;
                out[x * kChannels + c] = static_cast<Sample>((top * (32768 - fy) + bottom * fy) >> 15);
            }
        }
    };

    // The runs follow one another from left to right and cover the row. If nothing can be
    // interpolated, findRegions puts linearBegin and linearEnd at begin, and the last copy draws
    // everything inside.
    fill(block.left, regions.begin);
    copy(regions.begin, regions.linearBegin);
    flags.bilinear ? interpolate(regions.linearBegin, regions.linearEnd)
                   : copy(regions.linearBegin, regions.linearEnd);
    copy(regions.linearEnd, regions.end);
    fill(regions.end, block.right);
}

LinePath pathOf(const WarpRow& row) {
    // Narrows to 32 bits, so positions and steps have to stay within 65536 pixels of zero.
    return {static_cast<int32_t>(row.x), static_cast<int32_t>(row.y), static_cast<int32_t>(row.dx),
            static_cast<int32_t>(row.dy)};
}

// The runs of plane 0 of an 8-bit block. Eight pixels that lie between the same two source rows form a group,
// whose positions are rounded to 1/128 pixel from its first one.
class LumaRun {
  public:
    // `out` is the start of the destination row, not of the block, and columns count from there.
    // The row is kept by reference and must outlive the run.
    LumaRun(uint8_t* out, const Image* src, const WarpRow& row, int32_t left)
        : out_(out),
          src_(src),
          source_{src->plane0, src->pitch0, src->width, src->height},
          row_(row),
          left_(left),
          formsGroups_(row.dx <= 65534),
          steps_(groupSteps<1, Words8>(static_cast<int32_t>(row.dx))) {}

    void copy(int32_t begin, int32_t end) const {
        for (int32_t x = begin; x < end; ++x) {
            const Spot spot = spotAt(x);
            out_[x] = spot.row[spot.column];
        }
    }

    void copyGroups(int32_t begin, int32_t end) const {
        int32_t x = begin;
        for (; formsGroups_ && x + 8 <= end; x += 8) {
            // A group reads from a single source row, so eight pixels that would change rows are
            // copied one by one.
            if (!Groups::keepsRows(pathAt(x), 8)) {
                copy(x, x + 8);
                continue;
            }
            const Spot spot = spotAt(x);
            for (int32_t j = 0; j < 8; ++j) {
                // Both terms are in 1/128 pixel. A fraction of one half is 64; with a step of 192,
                // or 1.5 pixels, the sum 256 means two columns ahead.
                const int32_t ahead = ((spot.fx >> 8) + steps_[j]) >> 7;
                // The clamp keeps a rounded position from reading behind the last column.
                out_[x + j] = spot.row[std::min(spot.column + ahead, src_->width - 1)];
            }
        }
        copy(x, end);
    }

    KAV_WIDE_VECTORS void interpolate(int32_t begin, int32_t end) const {
        int32_t x = begin;
        // The grouped part is a whole number of eights: columns 3 to 30 give 27, so 24 columns are
        // grouped and 3 are left for the end.
        const int32_t grouped = formsGroups_ ? end - (end - begin) % 8 : begin;
        // Path, groups and counts all start at `begin` rather than at the block's left edge, so
        // moving `begin` moves the group borders and can change pixels.
        const LinePath path = pathAt(begin);
        const Groups groups(source_, path.dx, path.dy);
        const auto write = [&](int32_t n, Words samples) __attribute__((always_inline)) {
            storeBytes(out_ + begin + n, samples);
        };
        while (x < grouped) {
            // sampleRun returns the count at which it stopped. The columns there go through
            // sampleMixed, at most kLanes of them, and then the loop tries sampleRun again.
            x = begin + groups.sampleRun(path, x - begin, grouped - begin, write);
            const int32_t count = std::min(grouped - x, kLanes);
            if (count <= 0) break;
            uint8_t samples[kLanes];
            sampleMixed(samples, source_, path.from(x - begin), count, count, groups);
            // Goes through a buffer so that exactly `count` bytes reach the destination.
            std::memcpy(out_ + x, samples, count);
            x += count;
        }
        // The remainder of fewer than eight columns, or the whole run if the steps are too long
        // for groups, with the full fractions.
        for (; x < end; ++x) {
            const Spot spot = spotAt(x);
            out_[x] = fineSample(spot.row + spot.column, 1, source_.pitch, spot.fx, spot.fy);
        }
    }

  private:
    using Groups = GroupSampler<1, 0>;

    Spot spotAt(int32_t x) const {
        // Multiplies from the start of the row instead of adding up steps, so columns can be asked
        // for in any order.
        const WarpRow at = row_.from(x - left_);
        return Spot(src_, 0, at.x, at.y);
    }

    LinePath pathAt(int32_t x) const { return pathOf(row_.from(x - left_)); }

    uint8_t* const out_;
    const Image* const src_;
    const WarpSource source_;
    const WarpRow& row_;
    const int32_t left_;
    const bool formsGroups_;
    const Words8 steps_;  // of a group's pixels, in 1/128
};

void warpLumaRow(uint8_t* out, const WarpBlock& block, const Image* src, const WarpRow& row,
                 ImageProcRenderParam flags) {
    WarpRegions regions = findRegions(row, lumaLimits(src), block);
    const LumaRun run(out, src, row, block.left);
    if (flags.edgeAsOutside) {
        // Only columns that can be interpolated still count as inside, which leaves both copied
        // runs empty. Without interpolation there are none, and the whole row is outside, even in
        // a block that lies well inside.
        regions.begin = flags.bilinear ? regions.linearBegin : block.right;
        regions.end = flags.bilinear ? regions.linearEnd : block.right;
        regions.linearBegin = regions.begin;
        regions.linearEnd = regions.end;
    }
    if (flags.fillOutside) {
        std::fill(out + block.left, out + regions.begin, uint8_t{0});
        std::fill(out + regions.end, out + block.right, uint8_t{0});
    }
    if (flags.bilinear) {
        // The left edge is copied from exact positions and the right edge in groups with rounded
        // ones; exchanging the two can change pixels.
        run.copy(regions.begin, regions.linearBegin);
        run.interpolate(regions.linearBegin, regions.linearEnd);
        run.copyGroups(regions.linearEnd, regions.end);
    } else {
        run.copyGroups(regions.begin, regions.end);
    }
}

// Neighbouring source pairs with the weights of the first one, in 5 bits.
template <int kPairs>
void mixWithFirstWeights(uint8_t* __restrict out, const Spot& spot) {
    const uint8_t *p0 = spot.row + 2 * spot.column, *p1 = spot.below + 2 * spot.column;
    // Weights run from 0 to 32: a fraction of 0 gives 32, one half gives 16, and 32767 gives 0.
    const auto ex = static_cast<uint16_t>((32768 - spot.fx) >> 10);
    const auto ey = static_cast<uint16_t>((32768 - spot.fy) >> 10);
    // Reads one pair more than it writes, from both rows; b + 2 is the same channel of the next
    // pair. 16 bits are enough: 255 * 32 + 4 = 8164 shifts to 1020, and 1020 * 32 + 64 = 32704
    // shifts to 255.
    for (int32_t b = 0; b < 2 * kPairs; ++b) {
        const auto left = static_cast<uint16_t>(p0[b] * ey + p1[b] * (32 - ey) + 4);
        const auto right = static_cast<uint16_t>(p0[b + 2] * ey + p1[b + 2] * (32 - ey) + 4);
        out[b] = static_cast<uint8_t>(
            static_cast<uint16_t>((left >> 3) * ex + (right >> 3) * (32 - ex) + 64) >> 7);
    }
}

// Interpolates the chroma pairs of the columns from `begin` to `end`; `at` is the first one's position on the
// chroma plane. Four pairs that follow one another in the source are mixed at once.
void interpolatePairs(uint8_t* out, const Image* src, WarpRow at, int32_t begin, int32_t end) {
    int32_t x = begin;
    // The strict comparison leaves the last one to four pairs to the finer loop below.
    while (x + 8 < end) {
        const Spot spot(src, 1, at.x, at.y);
        const int64_t lastY = spot.fy + 4 * at.dy;
        // Four pairs go together if four steps advance exactly four source pairs and stay in one
        // source row. From fx = 0, a dx of 36000 gives 144000 >> 15 = 4 and passes; 41000 gives 5
        // and does not.
        if ((spot.fx + 4 * at.dx) >> 15 == 4 && lastY >= 0 && lastY <= 32767) {
            mixWithFirstWeights<4>(out + x, spot);
            x += 8;
            at = at.from(4);
        } else {
            mixWithFirstWeights<1>(out + x, spot);
            x += 2;
            at = at.from(1);
        }
    }
    for (; x < end; x += 2, at = at.from(1)) {
        const Spot spot(src, 1, at.x, at.y);
        const uint8_t* pair = spot.row + 2 * spot.column;
        out[x] = fineSample(pair, 2, src->pitch1, spot.fx, spot.fy);
        out[x + 1] = fineSample(pair + 1, 2, src->pitch1, spot.fx, spot.fy);
    }
}

// The nearest pairs above and to the left.
KAV_WIDE_VECTORS void copyPairs(uint8_t* out, const WarpSource& chroma, const LinePath& path, int32_t pairs) {
    const PixelFinder<2> finder(chroma);
    for (int32_t n = 0; n < pairs; n += kLanes) {
        // The last round stores just the pairs that are left, so nothing behind the run is
        // overwritten.
        const int32_t count = std::min(pairs - n, kLanes);
        const Words found = finder.find(path.from(n), count, {0}).bytes[0];
        std::memcpy(out + 2 * n, &found, 2 * count);
    }
}

void warpChromaRow(uint8_t* out, const WarpBlock& block, const Image* src, const WarpRow& row,
                   ImageProcRenderParam flags) {
    // A pair belongs to the block of its first column.
    const int32_t left = alignUp(block.left, 2), right = alignUp(block.right, 2);
    WarpRegions regions = {left, left, right, right};
    if (!block.liesWellInside) {
        const WarpRegions exact = findRegions(row, chromaLimits(src), block);
        // Starts round up and ends round down to even columns, which can cross: a row that is all
        // outside with a right edge of 129 has its begin at 130 and its end at 128. Raising the
        // end to 130 makes the run empty.
        regions.begin = alignUp(exact.begin, 2);
        regions.linearBegin = alignUp(exact.linearBegin, 2);
        regions.end = std::max(exact.end & ~1, regions.begin);
        regions.linearEnd = std::max(exact.linearEnd & ~1, regions.linearBegin);
    }
    const auto positionOf = [&](int32_t x) {
        WarpRow at = row.from(x - block.left);
        // Halving turns a luma position into one on the chroma plane, but the steps stay as they
        // are: the next pair is two columns on, and twice the step halved is the step again. From
        // here on, from(1) therefore moves by one pair.
        at.x >>= 1;
        at.y >>= 1;
        return at;
    };
    const auto copy = [&](int32_t begin, int32_t end) {
        copyPairs(out + begin, {src->plane1, src->pitch1, src->width / 2, src->height / 2},
                  pathOf(positionOf(begin)), (end - begin + 1) / 2);
    };
    if (flags.fillOutside) {
        // 128 is the neutral chroma value, so together with a luma of 0 the outside comes out
        // black.
        std::fill(out + left, out + regions.begin, uint8_t{128});
        std::fill(out + regions.end, out + right, uint8_t{128});
    }
    copy(regions.begin, regions.linearBegin);
    // With `bilinear` off, chroma is interpolated only in blocks that do not lie well inside.
    if (flags.bilinearChroma && (flags.bilinear || !block.liesWellInside)) {
        // Takes the start of the row and indexes it by column, whereas copyPairs gets a pointer to
        // its first pair.
        interpolatePairs(out, src, positionOf(regions.linearBegin), regions.linearBegin, regions.linearEnd);
    } else {
        copy(regions.linearBegin, regions.linearEnd);
    }
    copy(regions.linearEnd, regions.end);
}

// What the rows below will read for the first time.
void prefetchBelow(const Image* src, const WarpRow& row, int32_t columns, int32_t plane) {
    constexpr int32_t kRows = 4, kLine = 64;
    // One request for every 64 destination columns. A prefetch is a hint that does not fault, so
    // positions outside the source do no harm here.
    for (int32_t n = 0; n <= columns; n += kLine) {
        const WarpRow at = row.from(n);
        // Four rows ahead in luma are two in chroma. The luma column serves as the byte offset in
        // both planes: column 10 belongs to pair 5, which starts at byte 10.
        const int64_t y = (at.y >> (15 + plane)) + kRows / (1 + plane);
        __builtin_prefetch(rowOf(src, 0, plane) + y * pitchOf(src, plane) + (at.x >> 15));
    }
}

}  // namespace

void warpRow8(const Image* dst, const Image* src, const WarpBlock& block, int32_t y,
              ImageProcRenderParam flags) {
    const WarpRow row = block.row(y);
    if (row.dx < 1) return;
    prefetchBelow(src, row, block.right - block.left, 0);
    warpLumaRow(rowOf(dst, y), block, src, row, flags);
    // The destination decides: a kUint8 one takes just the luma of a semi-planar source. Chroma
    // row y / 2 is drawn with its even luma row, so odd rows have none to draw.
    if (y % 2 == 0 && isSemiplanar420(dst->format)) {
        prefetchBelow(src, row, block.right - block.left, 1);
        warpChromaRow(rowOf(dst, y / 2, 1), block, src, row, flags);
    }
}

void warpRow8888(const Image* dst, const Image* src, const WarpBlock& block, int32_t y,
                 ImageProcRenderParam flags) {
    // The four bytes of a pixel are treated alike, the fourth included.
    warpSamples<uint8_t, 4, int32_t>(dst, src, block, y, flags);
}

void warpRowInt32(const Image* dst, const Image* src, const WarpBlock& block, int32_t y,
                  ImageProcRenderParam flags) {
    // A 32-bit sample times 32768 needs up to 47 bits with its sign, hence the 64-bit sums.
    // Negative results round down, because the shift does.
    warpSamples<int32_t, 1, int64_t>(dst, src, block, y, flags);
}

void warpRowUint16(const Image* dst, const Image* src, const WarpBlock& block, int32_t y,
                   ImageProcRenderParam flags) {
    // 32 bits hold the largest sum, 65535 * 32768 = 2147450880.
    warpSamples<uint16_t, 1, uint32_t>(dst, src, block, y, flags);
}

}  // namespace KAV_ENGINE
