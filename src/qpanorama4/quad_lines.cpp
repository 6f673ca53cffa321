// The operations that render two rows at a time, line by line, along paths in Q15.
#include <cstring>
#include <type_traits>

#include "core/numbers.h"
#include "core/wide_vectors.h"
#include "image/image.h"
#include "image_proc/planes.h"
#include "image_proc/row_pair_warp.h"
#include "qpanorama4/canvas_lines.h"
#include "qpanorama4/line_samples.h"
#include "qpanorama4/quad_path.h"

namespace KAV_ENGINE {
namespace {

// The capacity of the line buffers in RowPairBlender. The blending functions refuse wider
// rectangles; plain drawing writes straight into the image and has no such limit.
constexpr int32_t kWidestBlend = 128;
constexpr int32_t kAhead = 64;  // bytes to the canvas that the next block blends into

// What a row pair of the rectangle covers in the destination.
struct RowPair {
    uint8_t* luma[2];  // the second is null below the image's last row
    uint8_t* chroma;   // null for an image without chroma
};

// `row` counts from the top of the rectangle. Whether there is a second row depends on the image,
// not on the rectangle: a rectangle of 5 rows is drawn as three pairs, 6 rows, where the image has
// them. A chroma row serves the pair that starts at an even y.
RowPair rowPairAt(const Image* dst, const Rectangle& to, int32_t row) {
    const int32_t y = to.top + row;
    // A chroma pair takes two bytes for two columns, so a left of 7 starts at byte 6, the pair
    // that pixels 6 and 7 share.
    return {{rowOf(dst, y) + to.left, y + 1 < dst->height ? rowOf(dst, y + 1) + to.left : nullptr},
            dst->format == kUint8 ? nullptr : rowOf(dst, y >> 1, 1) + (to.left & ~1)};
}

// An image that a block is sampled from.
struct Source {
    const Image* luma;
    Image chroma;                                 // no pixels when the image is not semi-planar
    bool holdsLuma = false, holdsChroma = false;  // the whole block, so that its lines need no tests

    // A null image leaves `luma` null, which is how the blender knows that there is no colour map.
    explicit Source(const Image* image) : luma(image), chroma{} {
        if (image) Image_initSubImageUV(&chroma, image, 0, 0, image->width, image->height);
    }
    // Tests the whole block once, so that lines can skip their own test. Without a path, as in the
    // other constructor, both flags stay false and lines are tested one by one.
    Source(const Image* image, const RowPairPath& path, int32_t width) : Source(image) {
        if (!image) return;
        // Bilinear samples also read the pixel to the right and the one below, so positions must
        // stay within width - 1 and height - 1. Chroma takes the nearest pair and may use the full
        // size.
        holdsLuma = path.liesIn(width, [&](const LinePath& at, int32_t length) {
            return spanInside(at, length, luma->width - 1, luma->height - 1);
        });
        holdsChroma = path.liesIn((width + 1) / 2, [&](const LinePath& at, int32_t pairs) {
            return spanNearest(chromaPath(at), pairs, chroma.width, chroma.height);
        });
    }
};

// Render a line of `width` pixels, or its chroma pairs, and return the bytes that the frame covers. Without
// `testsBounds` it covers all.
template <bool testsBounds, class Value>
[[gnu::always_inline]] inline Span renderFrameLuma(Value* line, int32_t width, const Source& frame,
                                                   const LinePath& at) {
    // The tested variant writes just the span that the frame covers and leaves the rest of the
    // line as it was, so callers must not read beyond the returned span. The other variant relies
    // on the caller for a frame that covers the whole line.
    if constexpr (testsBounds) {
        return renderLuma(line, width, frame.luma, at, frame.holdsLuma);
    } else {
        QP4R_render_line_uint8_nocare(line, width, frame.luma, at.x, at.y, at.dx, at.dy);
        return {0, width};
    }
}

template <bool testsBounds>
[[gnu::always_inline]] inline Span renderFrameChroma(uint8_t* line, int32_t width, const Source& frame,
                                                     const LinePath& at) {
    if constexpr (testsBounds) {
        const Span pairs = renderNearestPairs(line, (width + 1) / 2, &frame.chroma, at, frame.holdsChroma);
        // From pairs to bytes. A width of 7 renders 4 pairs, 8 bytes, but the span ends at 7,
        // since there are factors for 7 columns.
        return {2 * pairs.begin, std::min(2 * pairs.end, width)};
    } else {
        QP4R_render_line_uint88nn_nocare(line, width, &frame.chroma, at.x, at.y, at.dx, at.dy);
        return {0, width};
    }
}

// Draws without blending: lines go directly into the image, and pixels that the frame does not
// cover keep their old content when bounds are tested.
template <bool testsBounds>
KAV_WIDE_VECTORS void renderQuad(Image* dst, const Rectangle& to, const Image* src, const int32_t* srcX,
                                 const int32_t* srcY) {
    if (to.empty()) return;
    const RowPairPath path(srcX, srcY, to.width, to.height);
    const Source frame(src, path, to.width);
    for (int32_t pair = 0; 2 * pair < to.height; ++pair) {
        const RowPair rows = rowPairAt(dst, to, 2 * pair);
        // One chroma line serves both luma rows; its path is derived from that of the first.
        if (rows.chroma)
            renderFrameChroma<testsBounds>(rows.chroma, to.width, frame, chromaPath(path.luma(pair, 0)));
        for (int32_t i = 0; i < 2; ++i)
            if (rows.luma[i]) renderFrameLuma<testsBounds>(rows.luma[i], to.width, frame, path.luma(pair, i));
    }
}

// The colour map's chroma pairs along a line: bilinear, 128 outside the map, the last column and row as they
// are.
KAV_WIDE_VECTORS void renderOffsets(uint8_t* line, int32_t width, const Image* map, const LinePath& path) {
    const int32_t pairs = (width + 1) / 2;
    // 128 stands for no correction, as mix() subtracts it again. Pairs outside the map therefore
    // leave the chroma unchanged.
    std::memset(line, 128, 2 * pairs);
    // `inside` holds the pairs with a position in the map, `mixed` those that have a right and a
    // lower neighbour too. With 4 to 59 inside and 5 to 58 mixed, pairs 4 and 59 are copied and
    // the others interpolated.
    const Span inside = spanInside(path, pairs, map->width, map->height);
    const Span mixed = spanInside(path, pairs, map->width - 1, map->height - 1);
    const auto copy = [&](int32_t begin, int32_t end) {
        for (int32_t i = begin; i < end; ++i) {
            const LinePath at = path.from(i);
            // Drops the Q15 fraction: an x of 98304 is column 3, bytes 6 and 7 of the row.
            std::memcpy(line + 2 * i, rowOf(map, at.y >> 15) + 2 * (at.x >> 15), 2);
        }
    };
    // The minimum keeps this copy within the map where no pair can be mixed before `inside` ends.
    copy(inside.begin, std::min(mixed.begin, inside.end));
    copy(mixed.end, inside.end);
    const LinePath first = path.from(mixed.begin);
    warp::finePairs(line + 2 * mixed.begin, mixed.length(),
                    {map->plane0, map->pitch0, map->width, map->height}, {first.x, first.y},
                    {first.dx, first.dy});
}

// Blends row pairs of a frame into a canvas through a blend map and, if there is one, a colour map.
template <bool testsBounds>
class RowPairBlender {
  public:
    // Keeps references to the three sources, which must outlive the blender. The buffers are
    // reused from pair to pair.
    RowPairBlender(Image* canvas, const Rectangle& to, const Source& frame, const Source& weights,
                   const Source& colours)
        : canvas_(canvas), to_(to), frame_(frame), weights_(weights), colours_(colours) {}

    // The maps are sampled along one path for both rows.
    [[gnu::always_inline]] void blend(int32_t pair, const RowPairPath& path, const LinePath& weightPath,
                                      const LinePath& colourPath) {
        const RowPair rows = rowPairAt(canvas_, to_, 2 * pair);
        for (const uint8_t* line : {rows.luma[0], rows.luma[1], rows.chroma})
            if (line) __builtin_prefetch(line + kAhead, 1);
        const LinePath pairPath = chromaPath(path.luma(pair, 0));
        // Long before they are mixed: small writes take a while until they can be read as vectors.
        const Span pairs =
            rows.chroma ? renderFrameChroma<testsBounds>(pairSamples_, to_.width, frame_, pairPath) : Span{};
        // Must come before the luma rows are mixed: the factors depend on which canvas pixels are
        // still empty, and mixing fills them. Both luma rows and the chroma line share these
        // factors.
        makeFactors(rows, weightPath);
        if (colours_.luma) {
            // renderLuma writes just the part that the map covers; the columns beyond it keep 128,
            // no correction.
            std::fill(offsets_, offsets_ + to_.width, 128);
            renderLuma(offsets_, to_.width, colours_.luma, colourPath, colours_.holdsLuma);
        }
        for (int32_t i = 0; i < 2; ++i) {
            if (!rows.luma[i]) continue;
            // The buffer still holds the previous row outside this span, so mix() gets the span
            // and stays within it.
            const Span span = renderFrameLuma<testsBounds>(samples_, to_.width, frame_, path.luma(pair, i));
            mix(rows.luma[i], span, samples_, offsets_);
        }
        if (!rows.chroma) return;
        if (colours_.luma) renderOffsets(pairOffsets_, to_.width, &colours_.chroma, chromaPath(colourPath));
        // Byte i of the chroma line uses factor i, so the two values of a pair take the factors of
        // neighbouring columns.
        mix(rows.chroma, pairs, pairSamples_, pairOffsets_);
    }

  private:
    // One factor for each column, 0 to 128: whole where the canvas is empty in one of the rows.
    [[gnu::always_inline]] void makeFactors(const RowPair& rows, const LinePath& at) {
        // Columns outside the weight map start at 128, which is halved below to 64: frame and
        // canvas count equally there.
        if (!weights_.holdsLuma) std::fill(factors_, factors_ + to_.width, 128);
        renderLuma(factors_, to_.width, weights_.luma, at, weights_.holdsLuma);
        const uint8_t* first = rows.luma[0];
        // Without a second row the first is compared with itself, so it alone decides what is
        // empty.
        const uint8_t* second = rows.luma[1] ? rows.luma[1] : first;
        for (int32_t i = 0; i < to_.width; ++i) {
            // Brings map values of 0 to 255 to the range 0 to 128: 255 gives 128, 128 gives 64 and
            // 0 stays 0.
            const auto half = static_cast<uint16_t>((factors_[i] + 1) >> 1);
            // Mixing with an empty pixel would darken the result. As the rows share the factor, a
            // filled pixel above or below an empty one is replaced as well.
            factors_[i] = std::min(first[i], second[i]) == 0 ? 128 : half;
        }
    }

    template <class Sample, class Offset>
    [[gnu::always_inline]] void mix(uint8_t* __restrict line, Span span, const Sample* samples,
                                    const Offset* offsets) const {
        const auto blend = [&](int32_t i, int16_t sample) {
            // The factors add up to 128, so the sum is at most 255 * 128 + 64 = 32704 and fits 16
            // signed bits. A sample of 200 over a canvas value of 100 at factor 64 gives 19264 >>
            // 7 = 150. If both values are at least 1, so is the result, and no pixel turns empty.
            const auto sum = static_cast<int16_t>(sample * factors_[i] + line[i] * (128 - factors_[i]) + 64);
            line[i] = static_cast<uint8_t>(sum >> 7);
        };
        if (colours_.luma) {
            for (int32_t i = span.begin; i < span.end; ++i) {
                // An offset of 140 adds 12, so a sample of 250 comes to 262 and is cut to 255. The
                // lower bound of 1 keeps dark samples apart from 0, the mark of an empty pixel.
                const auto corrected = static_cast<int16_t>(samples[i] + offsets[i] - 128);
                blend(i, std::clamp<int16_t>(corrected, 1, 255));
            }
        } else {
            for (int32_t i = span.begin; i < span.end; ++i) blend(i, static_cast<int16_t>(samples[i]));
        }
    }

    Image* const canvas_;
    const Rectangle to_;
    const Source &frame_, &weights_, &colours_;
    // Tested lines are sampled in 16 bits, the width of the factors; the untested line function
    // writes bytes.
    std::conditional_t<testsBounds, uint16_t, uint8_t> samples_[kWidestBlend];
    uint16_t factors_[kWidestBlend], offsets_[kWidestBlend];
    // Even the widest line fits: 128 columns are 64 pairs, 128 bytes.
    uint8_t pairSamples_[kWidestBlend], pairOffsets_[kWidestBlend];
};

// A map's corner positions, Q12.
struct MapQuad {
    // A null map stands for none, and its positions are then not read.
    const Image* map;
    const int32_t *x, *y;
};

// Draws or blends a block whose maps have corner positions of their own, independent of the
// frame's.
template <bool testsBounds>
KAV_WIDE_VECTORS Status renderBlock(Image* canvas, const Rectangle& to, const Image* frame,
                                    const int32_t* srcX, const int32_t* srcY, const MapQuad& weights,
                                    const MapQuad& colours) {
    if (to.empty()) return kOk;
    if (!weights.map) {
        // Colours are corrected while blending, so a colour map without a weight map cannot be
        // honoured and is refused before anything is drawn.
        if (colours.map) return kInvalidArgument;
        renderQuad<testsBounds>(canvas, to, frame, srcX, srcY);
        return kOk;
    }
    if (to.width > kWidestBlend) return kInvalidArgument;
    // Without a colour map its path is just a copy of the weight map's; the blender does not
    // sample along it.
    const RowPairPath path(srcX, srcY, to.width, to.height),
        weightPath(weights.x, weights.y, to.width, to.height),
        colourPath = colours.map ? RowPairPath(colours.x, colours.y, to.width, to.height) : weightPath;
    const Source source(frame, path, to.width), weightMap(weights.map, weightPath, to.width),
        colourMap(colours.map, colourPath, to.width);
    RowPairBlender<testsBounds> blender(canvas, to, source, weightMap, colourMap);
    // Both maps are read along the path of the pair's first row.
    for (int32_t pair = 0; 2 * pair < to.height; ++pair)
        blender.blend(pair, path, weightPath.luma(pair, 0), colourPath.luma(pair, 0));
    return kOk;
}

// A map and its size over the frame's, Q15.
struct ScaledMap {
    const Image* map;
    int32_t scaleX, scaleY;
    bool centres;  // adds the offset between the pixel centres of map and frame, in units of the position

    // Turns a line through the frame into the matching line through the map. With a scale of
    // 16384, one half, frame position 65536, pixel 2, becomes 32768, pixel 1 of the map. The steps
    // are scaled too but get no offset, which moves all points of a line alike. The map must not
    // be null, as its size is read even without `centres`.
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

// Blends a rectangle whose maps follow the frame's own path by scale, where renderBlock takes
// separate corners for them.
template <bool testsBounds>
Status blendQuad(Image* canvas, const int32_t* dstX, const int32_t* dstY, const Image* frame,
                 const int32_t* srcX, const int32_t* srcY, const ScaledMap& weights,
                 const ScaledMap& colours) {
    const Rectangle to = rectangleOf(dstX, dstY);
    if (to.empty()) return kOk;
    if (to.width > kWidestBlend) return kInvalidArgument;
    const RowPairPath path(srcX, srcY, to.width, to.height);
    // The maps get no path here, so their lines are tested one by one, even when the frame's are
    // not.
    const Source source(frame, path, to.width), weightMap(weights.map), colourMap(colours.map);
    RowPairBlender<testsBounds> blender(canvas, to, source, weightMap, colourMap);
    for (int32_t pair = 0; 2 * pair < to.height; ++pair) {
        // The weights follow the pair's second row, the colours its first. A missing colour map
        // gets an empty path, because ScaledMap::path would read its size.
        blender.blend(pair, path, weights.path(path.luma(pair, 1), frame),
                      colours.map ? colours.path(path.luma(pair, 0), frame) : LinePath{});
    }
    return kOk;
}

}  // namespace

// Draws the part of the rectangle that the source covers. Formats other than 4:2:0 semi-planar and
// kUint8 are refused before a pixel is written.
Status QPanorama4ImageFunc_renderPartial(Image* dst, const int32_t* dstX, const int32_t* dstY,
                                         const Image* src, const int32_t* srcX, const int32_t* srcY) {
    if (!isSemiplanar420(dst->format) && dst->format != kUint8) return kUnsupported;
    renderQuad<true>(dst, rectangleOf(dstX, dstY), src, srcX, srcY);
    return kOk;
}

// Tests neither format nor bounds: the caller must make sure that the source covers the whole
// rectangle.
Status QPanorama4ImageFunc_drawPartial_nocare(Image* dst, const int32_t* dstX, const int32_t* dstY,
                                              const Image* src, const int32_t* srcX, const int32_t* srcY) {
    renderQuad<false>(dst, rectangleOf(dstX, dstY), src, srcX, srcY);
    return kOk;
}

// Blends where the frame covers the rectangle, with no colour map and no centre offset for the
// weights. The weight map must be given.
Status QPanorama4ImageFunc_blendPartial_(Image* canvas, const int32_t* dstX, const int32_t* dstY,
                                         const Image* frame, const int32_t* srcX, const int32_t* srcY,
                                         const Image* weightMap, int32_t sx, int32_t sy) {
    return blendQuad<true>(canvas, dstX, dstY, frame, srcX, srcY, {weightMap, sx, sy, false}, {});
}

// The frame must cover the whole rectangle; the weight map need not, and counts as one half
// outside.
Status QPanorama4ImageFunc_blendPartial_nocare(Image* canvas, const int32_t* dstX, const int32_t* dstY,
                                               const Image* frame, const int32_t* srcX, const int32_t* srcY,
                                               const Image* weightMap, int32_t sx, int32_t sy) {
    return blendQuad<false>(canvas, dstX, dstY, frame, srcX, srcY, {weightMap, sx, sy, true}, {});
}

// As above, with a colour map that has a scale of its own.
Status QPanorama4ImageFunc_blendPartial_wCC_nocare(Image* canvas, const int32_t* dstX, const int32_t* dstY,
                                                   const Image* frame, const int32_t* srcX,
                                                   const int32_t* srcY, const Image* weightMap, int32_t sx,
                                                   int32_t sy, const Image* ccMap, int32_t ccsx,
                                                   int32_t ccsy) {
    return blendQuad<false>(canvas, dstX, dstY, frame, srcX, srcY, {weightMap, sx, sy, true},
                            {ccMap, ccsx, ccsy, true});
}

// Without a weight map the block is drawn unblended, at any width.
Status QPanorama4ImageFunc_blockRender(Image* canvas, int32_t left, int32_t top, int32_t width,
                                       int32_t height, const Image* frame, const int32_t* srcX,
                                       const int32_t* srcY, const Image* weightMap, const int32_t* weightX,
                                       const int32_t* weightY, const Image* ccMap, const int32_t* ccX,
                                       const int32_t* ccY) {
    return renderBlock<true>(canvas, {left, top, width, height}, frame, srcX, srcY,
                             {weightMap, weightX, weightY}, {ccMap, ccX, ccY});
}

// Leaves out the bounds tests for the frame alone; lines of the maps are still limited to what the
// maps cover.
Status QPanorama4ImageFunc_blockRender_nocare(Image* canvas, int32_t left, int32_t top, int32_t width,
                                              int32_t height, const Image* frame, const int32_t* srcX,
                                              const int32_t* srcY, const Image* weightMap,
                                              const int32_t* weightX, const int32_t* weightY,
                                              const Image* ccMap, const int32_t* ccX, const int32_t* ccY) {
    return renderBlock<false>(canvas, {left, top, width, height}, frame, srcX, srcY,
                              {weightMap, weightX, weightY}, {ccMap, ccX, ccY});
}

}  // namespace KAV_ENGINE
