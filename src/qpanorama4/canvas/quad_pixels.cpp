// The operations that work out every pixel by itself, along paths in Q12.
#include <algorithm>
#include <cstring>
#include <type_traits>

#include "core/numbers.h"
#include "image/image.h"
#include "image_proc/planes.h"
#include "qpanorama4/canvas/lines.h"
#include "qpanorama4/canvas/quad_path.h"

namespace KAV_ENGINE {
namespace {

// The chroma pair that covers a pixel.
uint8_t* pairAt(const Image* image, int32_t x, int32_t y) {
    return rowOf(image, y >> 1, 1) + (x & ~1);
}

// A map and its size over the frame's, Q15.
struct ScaledMap {
    const Image* map;
    int32_t scaleX, scaleY;

    int32_t column(int32_t x) const { return static_cast<int32_t>((int64_t{x} * scaleX) >> 15); }
    int32_t row(int32_t y) const { return static_cast<int32_t>((int64_t{y} * scaleY) >> 15); }
    const uint8_t* pairUnder(const LinePath& at) const {
        return pairAt(map, column(at.x >> 12), row(at.y >> 12));
    }

    // The luma under each pixel of a path in Q12, which seldom changes rows.
    void readLuma(uint8_t* __restrict line, int32_t length, LinePath at) const {
        int32_t frameRow = at.y >> 12;
        const uint8_t* luma = rowOf(map, row(frameRow));
        for (int32_t i = 0; i < length; ++i, at = at.from(1)) {
            if (at.y >> 12 != frameRow) {
                frameRow = at.y >> 12;
                luma = rowOf(map, row(frameRow));
            }
            line[i] = luma[column(at.x >> 12)];
        }
    }
};

// The same path with positions in Q15 instead of Q12.
LinePath finePath(const LinePath& path) {
    const auto fine = [](int32_t value) { return advance(0, value, 8); };
    return {fine(path.x), fine(path.y), fine(path.dx), fine(path.dy)};
}

struct Blend {
    int32_t rounding;  // of a weight up to 255 to a factor up to 128
    int32_t darkest;   // what a covered pixel holds at least
};
constexpr Blend kPlain{1, 1}, kOriginal{0, 0};

// Part of a row of the canvas under a path (Q12) inside the frame.
template <Blend how, bool corrects>
class RowBlender {
  public:
    static constexpr int32_t kWidth = 64;

    RowBlender(const Image* frame, const ScaledMap& weights, const ScaledMap& colours)
        : frame_(frame), weights_(weights), colours_(colours) {}

    void blendLuma(uint8_t* __restrict line, int32_t length, const LinePath& path) {
        uint8_t samples[kWidth], offsets[kWidth];
        sampleLine(samples, length, frame_, finePath(path));
        if (corrects) colours_.readLuma(offsets, length, path);
        weights_.readLuma(factors_, length, path);
        for (int32_t i = 0; i < length; ++i) {
            const auto factor = static_cast<uint8_t>(line[i] == 0 ? 128 : (factors_[i] + how.rounding) >> 1);
            const Sum mixed = mix(line[i], samples[i], corrects ? offsets[i] : 128, factor);
            line[i] = static_cast<uint8_t>(std::clamp<Sum>(mixed, how.darkest, 255));
            factors_[i] = factor;
        }
    }

    // After blendLuma, with its factors: the chroma pairs that cover pixels i, i + 2 and so on.
    void blendPairs(uint8_t* __restrict pairs, int32_t i, int32_t length, LinePath at) const {
        uint8_t samples[kWidth + 1], offsets[kWidth + 1], factors[kWidth + 1];
        int32_t count = 0;
        for (; i < length; i += 2, count += 2, at = at.from(2)) {
            std::memcpy(samples + count, pairAt(frame_, at.x >> 12, at.y >> 12), 2);
            if (corrects) std::memcpy(offsets + count, colours_.pairUnder(at), 2);
            factors[count] = factors[count + 1] = factors_[i];
        }
        for (int32_t k = 0; k < count; ++k) {
            const Sum mixed = mix(pairs[k], samples[k], corrects ? offsets[k] : 128, factors[k]);
            pairs[k] = static_cast<uint8_t>(std::clamp<Sum>(mixed, 0, 255));
        }
    }

  private:
    using Sum = std::conditional_t<corrects, int32_t, int16_t>;  // uncorrected, 16 bits hold it

    static Sum mix(uint8_t old, uint8_t sample, uint8_t offset, uint8_t factor) {
        const auto sum = static_cast<Sum>(old * (128 - factor) + factor * (sample + offset - 128) + 64);
        return static_cast<Sum>(sum >> 7);
    }

    const Image* frame_;
    ScaledMap weights_, colours_;
    uint8_t factors_[kWidth];
};

template <Blend how, bool corrects>
Status blendQuad(Image* canvas, const int32_t* dstX, const int32_t* dstY, const Image* frame,
                 const int32_t* srcX, const int32_t* srcY, const ScaledMap& weights,
                 const ScaledMap& colours) {
    const Rectangle to = rectangleOf(dstX, dstY);
    if (to.empty()) return kOk;
    if (isUpsideDown(frame)) return kInvalidArgument;
    RowBlender<how, corrects> blender(frame, weights, colours);
    for (int32_t row = 0; row < to.height; ++row) {
        const int32_t y = to.top + row;
        const LinePath path = exactRowPath(to, srcX, srcY, row);
        const Span span = spanInside(path, to.width, frame->width - 1, frame->height - 1, 12);
        for (int32_t begin = span.begin; begin < span.end; begin += blender.kWidth) {
            const int32_t end = std::min(begin + blender.kWidth, span.end);
            blender.blendLuma(rowOf(canvas, y) + to.left + begin, end - begin, path.from(begin));
            const int32_t even = alignUp(begin, 2);
            if (row % 2 == 0 && even < end) {
                blender.blendPairs(pairAt(canvas, to.left + even, y), even - begin, end - begin,
                                   path.from(even));
            }
        }
    }
    return kOk;
}

// The map's weight under a frame position (Q12), bilinear and in Q15.
uint16_t weightAt(const ScaledMap& weights, int32_t x, int32_t y) {
    const Image* map = weights.map;
    const double wx = static_cast<double>(x) * weights.scaleX / 134217728.0;
    const double wy = static_cast<double>(y) * weights.scaleY / 134217728.0;
    const int32_t left = std::clamp(toInt32(wx), 0, std::max(map->width - 2, 0));
    const int32_t above = std::clamp(toInt32(wy), 0, std::max(map->height - 2, 0));
    const int32_t right = std::min(left + 1, map->width - 1), below = std::min(above + 1, map->height - 1);
    const double fx = wx - left, fy = wy - above;
    const auto mixed = [&](int32_t row) {
        return rowOf(map, row)[left] * (1.0 - fx) + rowOf(map, row)[right] * fx;
    };
    const double weight = mixed(above) * (1.0 - fy) + mixed(below) * fy;
    return static_cast<uint16_t>(std::clamp(toInt32(weight * (32768.0 / 255.0)), 0, 32768));
}

}  // namespace

Status QPanorama4ImageFunc_drawPartial(Image* canvas, const int32_t* dstX, const int32_t* dstY,
                                       const Image* src, const int32_t* srcX, const int32_t* srcY) {
    const Rectangle to = rectangleOf(dstX, dstY);
    if (to.empty()) return kOk;
    for (int32_t row = 0; row < to.height; ++row) {
        const int32_t y = to.top + row;
        uint8_t* line = rowOf(canvas, y) + to.left;
        LinePath at = exactRowPath(to, srcX, srcY, row);
        for (int32_t i = 0; i < to.width; ++i, at = at.from(1)) {
            if (line[i] != 0) continue;
            const int32_t ix = advance(at.x, 2048) >> 12, iy = advance(at.y, 2048) >> 12;
            if (ix < 0 || iy < 0 || ix >= src->width || iy >= src->height) continue;
            line[i] = rowOf(src, iy)[ix];
            if (line[i] != 0 && row % 2 == 0 && i % 2 == 0)
                std::memcpy(pairAt(canvas, to.left + i, y), pairAt(src, ix, iy), 2);
        }
    }
    return kOk;
}

Status QPanorama4ImageFunc_blendPartial(Image* canvas, const int32_t* dstX, const int32_t* dstY,
                                        const Image* frame, const int32_t* srcX, const int32_t* srcY,
                                        const Image* weightMap, int32_t sx, int32_t sy) {
    return blendQuad<kPlain, false>(canvas, dstX, dstY, frame, srcX, srcY, {weightMap, sx, sy}, {});
}

Status QPanorama4ImageFunc_blendPartial_wCC(Image* canvas, const int32_t* dstX, const int32_t* dstY,
                                            const Image* frame, const int32_t* srcX, const int32_t* srcY,
                                            const Image* weightMap, int32_t sx, int32_t sy,
                                            const Image* ccMap, int32_t ccsx, int32_t ccsy) {
    return blendQuad<kPlain, true>(canvas, dstX, dstY, frame, srcX, srcY, {weightMap, sx, sy},
                                   {ccMap, ccsx, ccsy});
}

Status QPanorama4ImageFunc_blendPartial_nocare_org(Image* canvas, const int32_t* dstX, const int32_t* dstY,
                                                   const Image* frame, const int32_t* srcX,
                                                   const int32_t* srcY, const Image* weightMap, int32_t sx,
                                                   int32_t sy) {
    return blendQuad<kOriginal, false>(canvas, dstX, dstY, frame, srcX, srcY, {weightMap, sx, sy}, {});
}

Status QPanorama4ImageFunc_blendPartial_nocare2(Image* canvas, const int32_t* dstX, const int32_t* dstY,
                                                const Image* frame, const int32_t* srcX, const int32_t* srcY,
                                                const Image* weightMap, int32_t sx, int32_t sy) {
    const Rectangle to = rectangleOf(dstX, dstY);
    if (to.empty()) return kOk;
    if (isUpsideDown(frame)) return kInvalidArgument;
    const ScaledMap weights{weightMap, sx, sy};
    Image chroma = {};
    Image_initSubImageUV(&chroma, frame, 0, 0, frame->width, frame->height);
    for (int32_t row = 0; row < to.height; ++row) {
        const LinePath at = exactRowPath(to, srcX, srcY, row);
        const Position end = sidePosition(to, srcX, srcY, kTopRight, row);
        const uint16_t w0 = weightAt(weights, at.x, at.y), w1 = weightAt(weights, end.x, end.y);
        const LinePath fine = finePath(at);
        const int32_t y = to.top + row;
        if (row % 2 == 0)
            QP4R_blend_line_uint88nn_nocare(pairAt(canvas, to.left, y), to.width, &chroma, at.x * 4, at.y * 4,
                                            fine.dx, fine.dy, w0, w1);
        QP4R_blend_line_uint8_nocare(rowOf(canvas, y) + to.left, to.width, frame, fine.x, fine.y, fine.dx,
                                     fine.dy, w0, w1);
    }
    return kOk;
}

}  // namespace KAV_ENGINE
