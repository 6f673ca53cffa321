// The operations that render two rows at a time, line by line, along paths in Q15.
#include <algorithm>
#include <cstring>

#include "core/numbers.h"
#include "core/wide_vectors.h"
#include "image/image.h"
#include "image_proc/planes.h"
#include "qpanorama4/canvas/line_samples.h"
#include "qpanorama4/canvas/lines.h"
#include "qpanorama4/canvas/quad_path.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kWidestBlend = 128;

// An image that a block is sampled from, with windows for kPixels, or for half as many chroma pairs.
template <int32_t kPixels>
struct Source {
    const Image* luma;
    Image chroma;          // no pixels when the image is not semi-planar
    bool isInner = false;  // see BlockLines

    explicit Source(const Image* image) : luma(image), chroma{} {
        if (image) Image_initSubImageUV(&chroma, image, 0, 0, image->width, image->height);
    }
    Source(const Image* image, const RowPairPath& path, int32_t width) : Source(image) {
        constexpr int32_t kRowsBelow = 8;                // four in chroma
        constexpr int32_t kNarrowest = 16;               // rows that hold a window
        const auto isInside = [&](const LinePath& at) {  // an odd last column has no pair
            return at.x >= 0 && at.x >> 15 < (image->width & ~1) - 2 && at.y >= 0 &&
                   at.y >> 15 < image->height - kRowsBelow;
        };
        isInner = image && image->width >= kNarrowest && width % 32 == 0 &&
                  path.isTrueForAll([&](const LinePath& line) {
                      return PixelFinder<1, kPixels>::isFlat(line) &&
                             PixelFinder<2, kPixels / 2>::isFlat(line) && isInside(line) &&
                             isInside(line.from(width - 1));
                  });
    }

    BlockLines lumaLines(int32_t width, int32_t count) const { return {width, count, isInner}; }
    BlockLines chromaLines(int32_t width, int32_t count) const {
        return {(width + 1) / 2, count, isInner && chroma.plane0};
    }
};
using Frame = Source<8>;
using Map = Source<kLanes>;  // smaller than a frame, so steps are short

// The rows 0, 2, 4 ... or 1, 3, 5 ... of a rectangle, or the chroma rows that belong to them.
struct Rows {
    uint8_t* first;
    ptrdiff_t pitch;
    int32_t count;

    uint8_t* operator[](int32_t row) const { return first + row * pitch; }
};

// An odd last row takes the one below it along, if the image has one.
Rows lumaRows(const Image* image, const Rectangle& area, int32_t first) {
    return {rowOf(image, area.top + first) + area.left, 2 * ptrdiff_t{image->pitch0},
            std::min(area.height + 1, image->height - area.top + 1 - first) / 2};
}
Rows chromaRows(const Image* image, const Rectangle& area) {
    if (image->format == kUint8) return {};
    return {rowOf(image, area.top >> 1, 1) + (area.left & ~1), pitchOf(image, 1), (area.height + 1) / 2};
}

// Samples the frame's luma where the frame covers it. Without `testsBounds` it covers all.
template <bool testsBounds, class PathOf, class Write>
[[gnu::always_inline]] inline void sampleFrame(const Frame& frame, int32_t width, int32_t count,
                                               const PathOf& pathOf, const Write& write) {
    if constexpr (testsBounds) {
        sampleLuma<Zero::kLiftUnlessEmpty>(frame.luma, frame.lumaLines(width, count), pathOf, write);
        return;
    }
    for (int32_t line = 0; line < count; ++line) {
        for (int32_t n = 0; n < width; n += kLanes) {
            const int32_t pixels = std::min(width - n, kLanes);
            const LinePath at = pathOf(line).from(n);
            uint8_t samples[kLanes];
            QP4R_render_line_uint8_nocare(samples, pixels, frame.luma, at.x, at.y, at.dx, at.dy);
            write(line, n, loadNumbers(samples), pixels);
        }
    }
}

// Samples luma and chroma for a rectangle. writerOf(rows, isChroma) gives what writes to rows of it, see
// sampleLuma.
template <bool testsBounds, class WriterOf>
[[gnu::always_inline]] inline void sampleRows(const Image* dst, const Rectangle& to, const Frame& frame,
                                              const RowPairPath& path, const WriterOf& writerOf) {
    for (int32_t i = 0; i < 2; ++i) {
        const Rows rows = lumaRows(dst, to, i);
        sampleFrame<testsBounds>(
            frame, to.width, rows.count, [&](int32_t pair) { return path.luma(pair, i); },
            writerOf(rows, false));
    }
    const Rows rows = chromaRows(dst, to);
    sampleNearestPairs(
        &frame.chroma, frame.chromaLines(to.width, rows.count),
        [&](int32_t pair) { return chromaPath(path.luma(pair, 0)); }, writerOf(rows, true));
}

[[gnu::always_inline]] inline Words clamped(Words samples, int16_t least, int16_t most) {
    const auto numbers = reinterpret_cast<Shorts>(samples);
    const Shorts low = Shorts{} + least, high = Shorts{} + most;
    return reinterpret_cast<Words>(numbers < low ? low : numbers > high ? high : numbers);
}

// Without `keepsZero`, samples are at least 1.
template <bool keepsZero>
struct RowWriter {
    Rows rows;

    [[gnu::always_inline]] void operator()(int32_t row, int32_t n, Words samples, int32_t count) const {
        storeBytes(rows[row] + n, keepsZero ? samples : clamped(samples, 1, 255), count);
    }
};

template <bool testsBounds, bool keepsZero = true>
KAV_WIDE_VECTORS void renderQuad(Image* dst, const Rectangle& to, const Image* src, const int32_t* srcX,
                                 const int32_t* srcY) {
    if (to.empty()) return;
    const RowPairPath path(srcX, srcY, to.width, to.height);
    sampleRows<testsBounds>(dst, to, Frame(src, path, to.width), path,
                            [](const Rows& rows, bool) { return RowWriter<keepsZero>{rows}; });
}

constexpr int32_t kPairsAtOnce = 16;

// A map and the line that each row pair takes through it.
struct MapLines {
    Map map;
    LinePath lines[kPairsAtOnce];
};

// A number for each column of each row pair.
struct Columns {
    alignas(32) uint16_t numbers[kPairsAtOnce][kWidestBlend + kLanes];

    [[gnu::always_inline]] Words at(int32_t pair, int32_t n) const {
        Words words;
        std::memcpy(&words, numbers[pair] + n, sizeof words);
        return words;
    }
    [[gnu::always_inline]] void set(int32_t pair, int32_t n, Words words, int32_t count = kLanes) {
        std::memcpy(numbers[pair] + n, &words, 2 * count);
    }
};

// How a colour map changes a frame. Corrected samples are at least 1, even if all offsets are 0.
enum class Correction { kNone, kZero, kOffsets };

// Blends row pairs of a frame into a canvas through a blend map and, if there is one, a colour map.
class RowPairBlender {
  public:
    template <bool testsBounds>
    void blend(Image* canvas, const Rectangle& to, const Frame& frame, const RowPairPath& path,
               const MapLines& weights, const MapLines& colours, Correction correction) {
        makeFactors(canvas, to, weights);
        if (correction == Correction::kNone) {
            mix<testsBounds, Correction::kNone>(canvas, to, frame, path);
        } else if (correction == Correction::kZero) {
            mix<testsBounds, Correction::kZero>(canvas, to, frame, path);
        } else {
            makeOffsets(to, colours);
            mix<testsBounds, Correction::kOffsets>(canvas, to, frame, path);
        }
    }

  private:
    // Luma along the first row of each pair, 128 outside the map.
    [[gnu::always_inline]] static void sampleMap(Columns& values, const Rectangle& to, const MapLines& map) {
        const int32_t pairs = (to.height + 1) / 2;
        if (!map.map.isInner)
            for (int32_t pair = 0; pair < pairs; ++pair)
                std::fill(values.numbers[pair], values.numbers[pair] + to.width, 128);
        const auto set = [&](int32_t pair, int32_t n, Words samples, int32_t count)
            __attribute__((always_inline)) {
            values.set(pair, n, samples, count);
        };
        sampleLuma<Zero::kLiftUnlessEmpty, kLanes>(
            map.map.luma, map.map.lumaLines(to.width, pairs), [&](int32_t pair) { return map.lines[pair]; },
            set);
    }

    // The frame's share of each column, negative, in 1/128: all where the canvas is empty in one of the rows.
    KAV_WIDE_VECTORS void makeFactors(const Image* canvas, const Rectangle& to, const MapLines& weights) {
        sampleMap(factors_, to, weights);
        const Rows first = lumaRows(canvas, to, 0), second = lumaRows(canvas, to, 1);
        for (int32_t pair = 0; pair < first.count; ++pair) {
            const uint8_t *above = first[pair], *below = pair < second.count ? second[pair] : above;
            for (int32_t n = 0; n < to.width; n += kLanes) {
                const int32_t count = std::min(to.width - n, kLanes);
                const Words a = loadNumbers(above + n, count), b = loadNumbers(below + n, count);
                const Words share = (factors_.at(pair, n) + 1) >> 1;
                factors_.set(pair, n, (a < b ? a : b) == 0 ? -128 : -share);
            }
            factors_.numbers[pair][to.width] = 0;  // the second byte of an odd width's last pair stays
        }
    }

    // The colour map's luma, and its chroma pairs: bilinear, 128 outside the map, the last column and row as
    // they are.
    KAV_WIDE_VECTORS void makeOffsets(const Rectangle& to, const MapLines& colours) {
        sampleMap(lumaOffsets_, to, colours);
        const Image* map = &colours.map.chroma;
        const BlockLines lines = colours.map.chromaLines(to.width, (to.height + 1) / 2);
        const auto pathOf = [&](int32_t pair) { return chromaPath(colours.lines[pair]); };
        for (int32_t pair = 0; !lines.isInner && pair < lines.count; ++pair) {
            const LinePath path = pathOf(pair);
            const Span inside = spanInside(path, lines.width, map->width, map->height);
            uint16_t* line = chromaOffsets_.numbers[pair];
            std::fill(line, line + 2 * lines.width, 128);
            for (int32_t i = inside.begin; i < inside.end; ++i) {
                const LinePath at = path.from(i);
                const uint8_t* from = rowOf(map, at.y >> 15) + 2 * (at.x >> 15);
                line[2 * i] = from[0];
                line[2 * i + 1] = from[1];
            }
        }
        const auto set = [&](int32_t pair, int32_t n, Words samples, int32_t count)
            __attribute__((always_inline)) {
            chromaOffsets_.set(pair, n, samples, count);
        };
        samplePairs<0, kLanes / 2>(map, lines, pathOf, set);
    }

    // Mixes samples into rows.
    template <Correction correction>
    struct Mixer {
        Rows rows;
        const Columns &factors, &offsets;

        [[gnu::always_inline]] void operator()(int32_t row, int32_t n, Words samples, int32_t count) const {
            uint8_t* to = rows[row] + n;
            __builtin_prefetch(to + kAhead, 1);
            if (correction == Correction::kOffsets) samples += offsets.at(row, n) - 128;
            if (correction != Correction::kNone) samples = clamped(samples, 1, 255);
            const Words old = loadNumbers(to, count);
            storeBytes(to, old + roundedProducts(old - samples, factors.at(row, n) * 256), count);
        }
    };

    template <bool testsBounds, Correction correction>
    KAV_WIDE_VECTORS void mix(const Image* canvas, const Rectangle& to, const Frame& frame,
                              const RowPairPath& path) const {
        sampleRows<testsBounds>(canvas, to, frame, path, [&](const Rows& rows, bool isChroma) {
            return Mixer<correction>{rows, factors_, isChroma ? chromaOffsets_ : lumaOffsets_};
        });
    }

    static constexpr int32_t kAhead = 64;  // bytes to the canvas that the next block blends into

    Columns factors_, lumaOffsets_, chromaOffsets_;
};

// Blends a rectangle. findLines(pair, weights, colours) gives the lines that a row pair takes through the
// maps.
template <bool testsBounds, class FindLines>
void blendRows(Image* canvas, const Rectangle& to, const Frame& frame, const RowPairPath& path,
               MapLines& weights, MapLines& colours, Correction correction, const FindLines& findLines) {
    RowPairBlender blender;
    const int32_t pairs = (to.height + 1) / 2;
    for (int32_t first = 0; first < pairs; first += kPairsAtOnce) {
        const int32_t count = std::min(pairs - first, kPairsAtOnce);
        for (int32_t i = 0; i < count; ++i) findLines(first + i, weights.lines[i], colours.lines[i]);
        const Rectangle part = {to.left, to.top + 2 * first, to.width,
                                std::min(to.height - 2 * first, 2 * count)};
        blender.blend<testsBounds>(canvas, part, frame, path.from(first), weights, colours, correction);
    }
}

// A map's corner positions, Q12.
struct MapQuad {
    const Image* map;
    const int32_t *x, *y;
};

// Whether a map's plane has one value all over a block. `bits` is how many fraction bits the corners have
// there.
bool isEven(const Image* plane, const MapQuad& quad, int32_t bits, uint8_t value) {
    const auto [minX, maxX] = std::minmax_element(quad.x, quad.x + 4);
    const auto [minY, maxY] = std::minmax_element(quad.y, quad.y + 4);
    const int32_t left = (*minX >> bits) - 1, right = (*maxX >> bits) + 2;  // with all neighbours
    const int32_t top = (*minY >> bits) - 1, bottom = (*maxY >> bits) + 2;
    if (left < 0 || top < 0 || right >= plane->width || bottom >= plane->height) return false;
    const int32_t channels = plane->format == kUint88 ? 2 : 1, bytes = (right - left + 1) * channels;
    for (int32_t y = top; y <= bottom; ++y) {
        const uint8_t* row = rowOf(plane, y) + left * channels;
        if (row[0] != value || std::memcmp(row, row + 1, bytes - 1) != 0) return false;
    }
    return true;
}

// Whether a colour map changes nothing in a block, but that samples of 0 become 1.
bool isNeutral(const MapQuad& colours) {
    const Map map(colours.map);
    return isEven(map.luma, colours, 12, 128) && isEven(&map.chroma, colours, 13, 128);
}

template <bool testsBounds>
Status renderBlock(Image* canvas, const Rectangle& to, const Image* frame, const int32_t* srcX,
                   const int32_t* srcY, const MapQuad& weights, const MapQuad& colours) {
    if (to.empty()) return kOk;
    if (isUpsideDown(frame) || isUpsideDown(weights.map) || isUpsideDown(colours.map))
        return kInvalidArgument;
    if (!weights.map) {
        if (colours.map) return kInvalidArgument;
        renderQuad<testsBounds>(canvas, to, frame, srcX, srcY);
        return kOk;
    }
    if (to.width > kWidestBlend) return kInvalidArgument;

    // Most of a frame has its full weight and is not corrected.
    const Correction correction = !colours.map         ? Correction::kNone
                                  : isNeutral(colours) ? Correction::kZero
                                                       : Correction::kOffsets;
    if (correction != Correction::kOffsets && to.width % 2 == 0 && isEven(weights.map, weights, 12, 255)) {
        correction == Correction::kNone ? renderQuad<testsBounds>(canvas, to, frame, srcX, srcY)
                                        : renderQuad<testsBounds, false>(canvas, to, frame, srcX, srcY);
        return kOk;
    }

    const RowPairPath path(srcX, srcY, to.width, to.height),
        weightPath(weights.x, weights.y, to.width, to.height),
        colourPath = colours.map ? RowPairPath(colours.x, colours.y, to.width, to.height) : weightPath;
    MapLines weightLines = {Map(weights.map, weightPath, to.width), {}},
             colourLines = {Map(colours.map, colourPath, to.width), {}};
    blendRows<testsBounds>(canvas, to, Frame(frame, path, to.width), path, weightLines, colourLines,
                           correction, [&](int32_t pair, LinePath& weight, LinePath& colour) {
                               weight = weightPath.luma(pair, 0);
                               colour = colourPath.luma(pair, 0);
                           });
    return kOk;
}

// A map and its size over the frame's, Q15.
struct ScaledMap {
    const Image* map;
    int32_t scaleX, scaleY;
    bool centres;  // adds the offset between the pixel centres of map and frame, in units of the position

    LinePath path(const LinePath& at, const Image* frame) const {
        const double sx = scaleX / 32768.0, sy = scaleY / 32768.0;
        const auto offset = [&](int32_t mapSize, int32_t frameSize) {
            return centres ? (mapSize - frameSize) / (2.0 * frameSize) : 0.0;
        };
        return {toInt32(at.x * sx + offset(map->width, frame->width)),
                toInt32(at.y * sy + offset(map->height, frame->height)), toInt32(at.dx * sx),
                toInt32(at.dy * sy)};
    }
};

template <bool testsBounds>
Status blendQuad(Image* canvas, const int32_t* dstX, const int32_t* dstY, const Image* frame,
                 const int32_t* srcX, const int32_t* srcY, const ScaledMap& weights,
                 const ScaledMap& colours) {
    const Rectangle to = rectangleOf(dstX, dstY);
    if (to.empty()) return kOk;
    if (isUpsideDown(frame) || isUpsideDown(weights.map) || isUpsideDown(colours.map))
        return kInvalidArgument;
    if (to.width > kWidestBlend) return kInvalidArgument;
    const RowPairPath path(srcX, srcY, to.width, to.height);
    MapLines weightLines = {Map(weights.map), {}}, colourLines = {Map(colours.map), {}};
    const Correction correction = colours.map ? Correction::kOffsets : Correction::kNone;
    blendRows<testsBounds>(canvas, to, Frame(frame, path, to.width), path, weightLines, colourLines,
                           correction, [&](int32_t pair, LinePath& weight, LinePath& colour) {
                               weight = weights.path(path.luma(pair, 1), frame);
                               if (colours.map) colour = colours.path(path.luma(pair, 0), frame);
                           });
    return kOk;
}

}  // namespace

Status QPanorama4ImageFunc_renderPartial(Image* dst, const int32_t* dstX, const int32_t* dstY,
                                         const Image* src, const int32_t* srcX, const int32_t* srcY) {
    if (!isSemiplanar420(dst->format) && dst->format != kUint8) return kUnsupported;
    if (isUpsideDown(src)) return kInvalidArgument;
    renderQuad<true>(dst, rectangleOf(dstX, dstY), src, srcX, srcY);
    return kOk;
}

Status QPanorama4ImageFunc_drawPartial_nocare(Image* dst, const int32_t* dstX, const int32_t* dstY,
                                              const Image* src, const int32_t* srcX, const int32_t* srcY) {
    if (isUpsideDown(src)) return kInvalidArgument;
    renderQuad<false>(dst, rectangleOf(dstX, dstY), src, srcX, srcY);
    return kOk;
}

Status QPanorama4ImageFunc_blendPartial_(Image* canvas, const int32_t* dstX, const int32_t* dstY,
                                         const Image* frame, const int32_t* srcX, const int32_t* srcY,
                                         const Image* weightMap, int32_t sx, int32_t sy) {
    return blendQuad<true>(canvas, dstX, dstY, frame, srcX, srcY, {weightMap, sx, sy, false}, {});
}

Status QPanorama4ImageFunc_blendPartial_nocare(Image* canvas, const int32_t* dstX, const int32_t* dstY,
                                               const Image* frame, const int32_t* srcX, const int32_t* srcY,
                                               const Image* weightMap, int32_t sx, int32_t sy) {
    return blendQuad<false>(canvas, dstX, dstY, frame, srcX, srcY, {weightMap, sx, sy, true}, {});
}

Status QPanorama4ImageFunc_blendPartial_wCC_nocare(Image* canvas, const int32_t* dstX, const int32_t* dstY,
                                                   const Image* frame, const int32_t* srcX,
                                                   const int32_t* srcY, const Image* weightMap, int32_t sx,
                                                   int32_t sy, const Image* ccMap, int32_t ccsx,
                                                   int32_t ccsy) {
    return blendQuad<false>(canvas, dstX, dstY, frame, srcX, srcY, {weightMap, sx, sy, true},
                            {ccMap, ccsx, ccsy, true});
}

Status QPanorama4ImageFunc_blockRender(Image* canvas, int32_t left, int32_t top, int32_t width,
                                       int32_t height, const Image* frame, const int32_t* srcX,
                                       const int32_t* srcY, const Image* weightMap, const int32_t* weightX,
                                       const int32_t* weightY, const Image* ccMap, const int32_t* ccX,
                                       const int32_t* ccY) {
    return renderBlock<true>(canvas, {left, top, width, height}, frame, srcX, srcY,
                             {weightMap, weightX, weightY}, {ccMap, ccX, ccY});
}

Status QPanorama4ImageFunc_blockRender_nocare(Image* canvas, int32_t left, int32_t top, int32_t width,
                                              int32_t height, const Image* frame, const int32_t* srcX,
                                              const int32_t* srcY, const Image* weightMap,
                                              const int32_t* weightX, const int32_t* weightY,
                                              const Image* ccMap, const int32_t* ccX, const int32_t* ccY) {
    return renderBlock<false>(canvas, {left, top, width, height}, frame, srcX, srcY,
                              {weightMap, weightX, weightY}, {ccMap, ccX, ccY});
}

Status QPanorama4ImageFunc_blockRenderSteps(QPanorama4BlockSteps* out, const int32_t* xs, const int32_t* ys,
                                            int32_t width, int32_t height) {
    if (width < 1 || height < 1) return kInvalidArgument;
    const RowPairPath path(xs, ys, width, height);
    const LinePath first = path.luma(0, 0), second = path.luma(0, 1), change = path.luma(1, 0) - first;
    *out = {change.x, change.y, change.dx, change.dy, first.dx, first.dy, second.dx, second.dy};
    return kOk;
}

}  // namespace KAV_ENGINE
