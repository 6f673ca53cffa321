// The operations that work out every pixel by itself, along paths in Q12.
#include "core/numbers.h"
#include "image/image.h"
#include "qpanorama4/canvas_lines.h"
#include "qpanorama4/quad_path.h"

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
    int32_t luma(int32_t x, int32_t y) const { return rowOf(map, row(y))[column(x)]; }
    const uint8_t* pair(int32_t x, int32_t y) const { return pairAt(map, column(x), row(y)); }
};

int32_t sampleLuma(const Image* frame, int32_t x, int32_t y) {
    const int32_t fx = (x >> 5) & 127, fy = (y >> 5) & 127;
    const uint8_t* top = rowOf(frame, y >> 12) + (x >> 12);
    const uint8_t* bottom = top + frame->pitch0;
    return ((128 - fy) * ((128 - fx) * top[0] + fx * top[1]) +
            fy * ((128 - fx) * bottom[0] + fx * bottom[1]) + 8192) >>
           14;
}

// Calls pixel(column, row, x, y) for every pixel of the rectangle, with its source position in Q12.
template <class Pixel>
void forPixels(const Rectangle& to, const int32_t* srcX, const int32_t* srcY, const Pixel& pixel) {
    if (to.empty()) return;
    for (int32_t row = 0; row < to.height; ++row) {
        LinePath at = exactRowPath(to, srcX, srcY, row);
        for (int32_t column = 0; column < to.width; ++column, at = at.from(1)) pixel(column, row, at.x, at.y);
    }
}

struct Blend {
    bool testsBounds;
    bool keepsCovered;  // stores a result of 0 as 1
    int32_t rounding;   // of the weight (0 to 255) that becomes a factor of 128
};
constexpr Blend kPlain{true, true, 1}, kOriginal{false, false, 0};

template <Blend how, bool corrects>
Status blendPixels(Image* canvas, const int32_t* dstX, const int32_t* dstY, const Image* frame,
                   const int32_t* srcX, const int32_t* srcY, const ScaledMap& weights,
                   const ScaledMap& colours) {
    const Rectangle to = rectangleOf(dstX, dstY);
    forPixels(to, srcX, srcY, [&](int32_t column, int32_t row, int32_t x, int32_t y) {
        const int32_t ix = x >> 12, iy = y >> 12;
        if (how.testsBounds && (ix < 0 || iy < 0 || ix >= frame->width - 1 || iy >= frame->height - 1))
            return;
        uint8_t& luma = rowOf(canvas, to.top + row)[to.left + column];
        const int32_t a = luma == 0 ? 128 : (weights.luma(ix, iy) + how.rounding) >> 1;
        const auto mix = [&](int32_t old, int32_t sample, int32_t offset) {
            return (old * (128 - a) + a * (sample + offset - 128) + 64) >> 7;
        };
        const int32_t blended = mix(luma, sampleLuma(frame, x, y), corrects ? colours.luma(ix, iy) : 128);
        luma = static_cast<uint8_t>(std::clamp(blended, how.keepsCovered ? 1 : 0, 255));
        if ((row | column) & 1) return;
        uint8_t* pair = pairAt(canvas, to.left + column, to.top + row);
        const uint8_t* sample = pairAt(frame, ix, iy);
        for (int32_t c = 0; c < 2; ++c)
            pair[c] = toByte(mix(pair[c], sample[c], corrects ? colours.pair(ix, iy)[c] : 128));
    });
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
    forPixels(to, srcX, srcY, [&](int32_t column, int32_t row, int32_t x, int32_t y) {
        uint8_t& luma = rowOf(canvas, to.top + row)[to.left + column];
        if (luma != 0) return;
        const int32_t ix = advance(x, 2048) >> 12, iy = advance(y, 2048) >> 12;
        if (ix < 0 || iy < 0 || ix >= src->width || iy >= src->height) return;
        luma = rowOf(src, iy)[ix];
        if (luma != 0 && ((row | column) & 1) == 0) {
            const uint8_t* sample = pairAt(src, ix, iy);
            std::copy(sample, sample + 2, pairAt(canvas, to.left + column, to.top + row));
        }
    });
    return kOk;
}

Status QPanorama4ImageFunc_blendPartial(Image* canvas, const int32_t* dstX, const int32_t* dstY,
                                        const Image* frame, const int32_t* srcX, const int32_t* srcY,
                                        const Image* weightMap, int32_t sx, int32_t sy) {
    return blendPixels<kPlain, false>(canvas, dstX, dstY, frame, srcX, srcY, {weightMap, sx, sy}, {});
}

Status QPanorama4ImageFunc_blendPartial_wCC(Image* canvas, const int32_t* dstX, const int32_t* dstY,
                                            const Image* frame, const int32_t* srcX, const int32_t* srcY,
                                            const Image* weightMap, int32_t sx, int32_t sy,
                                            const Image* ccMap, int32_t ccsx, int32_t ccsy) {
    return blendPixels<kPlain, true>(canvas, dstX, dstY, frame, srcX, srcY, {weightMap, sx, sy},
                                     {ccMap, ccsx, ccsy});
}

Status QPanorama4ImageFunc_blendPartial_nocare_org(Image* canvas, const int32_t* dstX, const int32_t* dstY,
                                                   const Image* frame, const int32_t* srcX,
                                                   const int32_t* srcY, const Image* weightMap, int32_t sx,
                                                   int32_t sy) {
    return blendPixels<kOriginal, false>(canvas, dstX, dstY, frame, srcX, srcY, {weightMap, sx, sy}, {});
}

Status QPanorama4ImageFunc_blendPartial_nocare2(Image* canvas, const int32_t* dstX, const int32_t* dstY,
                                                const Image* frame, const int32_t* srcX, const int32_t* srcY,
                                                const Image* weightMap, int32_t sx, int32_t sy) {
    const Rectangle to = rectangleOf(dstX, dstY);
    if (to.empty()) return kOk;
    const ScaledMap weights{weightMap, sx, sy};
    Image chroma = {};
    Image_initSubImageUV(&chroma, frame, 0, 0, frame->width, frame->height);
    for (int32_t row = 0; row < to.height; ++row) {
        const LinePath at = exactRowPath(to, srcX, srcY, row);
        const Position end = sidePosition(to, srcX, srcY, kTopRight, row);
        const uint16_t w0 = weightAt(weights, at.x, at.y), w1 = weightAt(weights, end.x, end.y);
        const int32_t y = to.top + row, dx = at.dx * 8, dy = at.dy * 8;
        if (row % 2 == 0)
            QP4R_blend_line_uint88nn_nocare(pairAt(canvas, to.left, y), to.width, &chroma, at.x * 4, at.y * 4,
                                            dx, dy, w0, w1);
        QP4R_blend_line_uint8_nocare(rowOf(canvas, y) + to.left, to.width, frame, at.x * 8, at.y * 8, dx, dy,
                                     w0, w1);
    }
    return kOk;
}

}  // namespace KAV_ENGINE
