#include "image_stab4/colour.h"

#include <algorithm>

#include "concurrent/bands.h"
#include "core/numbers.h"
#include "image/image.h"
#include "image_proc/colour_difference.h"
#include "image_proc/planes.h"
#include "math/raw_double.h"

namespace KAV_ENGINE {
namespace {

// The places of U and V in a pair of chroma samples.
struct ChromaOrder {
    int32_t u, v;

    explicit ChromaOrder(ImageFormat format) : u(format == kYuv420Semiplanar ? 0 : 1), v(1 - u) {}
};

using Curve = uint8_t[256];

struct Colour {
    int32_t red, green, blue;
};

constexpr int32_t product(int32_t value, int32_t factor) {
    return (value * factor + 16384) >> 15;
}

// What chroma adds to the luma, with three fraction bits. `u` and `v` are differences from 128. In groups of
// eight columns, each product is rounded by itself.
Colour colourOffsets(int32_t u, int32_t v, bool isGrouped) {
    u *= 16;
    v *= 16;
    const int32_t green =
        isGrouped ? product(v, -11698) + product(u, -5636) : (-11698 * v - 5636 * u + 16384) >> 15;
    return {product(v, 22970), green, product(u, 29032)};
}

// The curves' values for a colour, with four fraction bits. `luma` has three.
Colour mapColour(const Curve* curves, int32_t luma, const Colour& offsets) {
    const auto map = [&](const Curve& curve, int32_t offset) {
        return 16 * curve[toByte((luma + offset + 4) >> 3)];
    };
    return {map(curves[0], offsets.red), map(curves[1], offsets.green), map(curves[2], offsets.blue)};
}

uint8_t weigh(const Colour& colour, int32_t base, int32_t red, int32_t green, int32_t blue) {
    const int32_t sum = product(colour.red, red) + product(colour.green, green) + product(colour.blue, blue);
    return toByte((8 * base + sum + 4) >> 3);
}

// Maps two rows with the chroma row between them. Both may be the last one.
void mapRowPair(Image* dst, const Image* src, int32_t pair, const Curve* curves) {
    const ChromaOrder order(src->format);
    const int32_t width = src->width, grouped = width & ~7;
    const int32_t rows[2] = {2 * pair, std::min(2 * pair + 1, src->height - 1)};
    for (int32_t x = 0; x < width; x += 2) {
        const bool isGrouped = x < grouped;
        const int32_t columns[2] = {x, std::min(x + 1, width - 1)};
        const uint8_t* chroma = rowOf(src, pair, 1) + x;
        const Colour offsets = colourOffsets(chroma[order.u] - 128, chroma[order.v] - 128, isGrouped);
        int32_t lumas[2][2], sum = 0;
        for (int32_t i = 0; i < 4; ++i) sum += lumas[i / 2][i % 2] = rowOf(src, rows[i / 2])[columns[i % 2]];
        for (int32_t i = 0; i < 4; ++i) {
            const Colour mapped = mapColour(curves, 8 * lumas[i / 2][i % 2], offsets);
            rowOf(dst, rows[i / 2])[columns[i % 2]] = weigh(mapped, 0, 4898, 9617, 1867);
        }
        // The chroma is that of the mean luma; after the groups, of the first pixel.
        const Colour mapped = mapColour(curves, isGrouped ? 2 * sum : 8 * lumas[0][0], offsets);
        uint8_t* out = rowOf(dst, pair, 1) + x;
        out[order.u] = weigh(mapped, 128, -2768, -5423, 8192);
        out[order.v] = weigh(mapped, 128, 8192, -6864, -1327);
    }
}

Status mapImage(ParallelExecutor* executor, Image* dst, const Image* src, const Curve* curves) {
    if (!isSemiplanar420(src->format) || dst->format != src->format || !haveOneSize(dst, src)) {
        return kInvalidArgument;
    }
    return forBands(executor, (src->height + 1) / 2, [&](Band band) {
        for (int32_t pair = band.begin; pair < band.end; ++pair) mapRowPair(dst, src, pair, curves);
        return kOk;
    });
}

// The colour difference with the weights of the channels: that of red counts twice over, with its own weight
// and with that of green.
int32_t weightedDifference(int32_t y, int32_t u, int32_t v, const int32_t* weights) {
    const int64_t red = std::abs(y + product(v, 45940));
    const int64_t green = std::abs(y + product(v, -23396) + product(u, -11272));
    const int64_t blue = std::abs(y + product(u, 58064));
    const int64_t redOrGreen = weights[1] * std::max(weights[0] * red >> 13, green) >> 13;
    return static_cast<int32_t>(std::clamp<int64_t>(std::max(redOrGreen, weights[2] * blue >> 13), 0, 255));
}

void diffRow(Image* dst, const Image* a, const Image* b, int32_t row, const int32_t* weights) {
    const ChromaOrder order(a->format);
    const uint8_t *lumaA = rowOf(a, row), *lumaB = rowOf(b, row);
    const uint8_t *pairsA = rowOf(a, row / 2, 1), *pairsB = rowOf(b, row / 2, 1);
    uint8_t* out = rowOf(dst, row);
    for (int32_t x = 0; x < dst->width; ++x) {
        const int32_t pair = x & ~1, y = lumaA[x] - lumaB[x];
        const int32_t u = pairsA[pair + order.u] - pairsB[pair + order.u];
        const int32_t v = pairsA[pair + order.v] - pairsB[pair + order.v];
        const int32_t difference = a->format == kYuv420Semiplanar
                                       ? std::min(225 * ColourDifference(y, u, v).largest() >> 8, 255)
                                       : weightedDifference(y, u, v, weights);
        out[x] = static_cast<uint8_t>(difference);
    }
    if (dst->width > 1 && dst->width % 2 != 0) out[dst->width - 1] = out[dst->width - 2];
}

}  // namespace

Status ImageStab4ImageFunc_table(Pel* pel, Image* dst, const Image* src, const uint8_t* table) {
    if (!covers(src, dst)) return kInvalidArgument;
    return forBands(pel, dst->height, [&](Band band) {
        for (int32_t y = band.begin; y < band.end; ++y) {
            const uint8_t* in = rowOf(src, y);
            std::transform(in, in + dst->width, rowOf(dst, y), [=](uint8_t sample) { return table[sample]; });
        }
        return kOk;
    });
}

Status ImageStab4ImageFunc_gamma(ParallelExecutor* executor, Image* dst, const Image* src,
                                 const ImageStab4ImageFuncGammaParam* param) {
    uint8_t points[33];  // every eighth value, with straight lines between them
    for (int32_t i = 0; i < 33; ++i) {
        const double x = i * 8.0 / 255.0;
        points[i] = toByte(
            toInt32(param->offset + RawDouble_incomplete_pow(x, param->exponent) * (param->gain * 255.0)));
    }
    Curve curves[3];
    for (int32_t i = 0; i < 256; ++i) {
        const int32_t k = i >> 3, part = i & 7;
        curves[0][i] = static_cast<uint8_t>((points[k] * (8 - part) + points[k + 1] * part + 4) >> 3);
        curves[1][i] = curves[2][i] = curves[0][i];
    }
    return mapImage(executor, dst, src, curves);
}

Status ImageStab4ImageFunc_gammaRGB(ParallelExecutor* executor, Image* dst, const Image* src,
                                    const ImageStab4ImageFuncGammaRGBParam* red,
                                    const ImageStab4ImageFuncGammaRGBParam* green,
                                    const ImageStab4ImageFuncGammaRGBParam* blue) {
    const ImageStab4ImageFuncGammaRGBParam* params[3] = {red, green, blue};
    Curve curves[3];
    for (int32_t c = 0; c < 3; ++c) {
        const ImageStab4ImageFuncGammaRGBParam& param = *params[c];
        for (int32_t i = 0; i < 256; ++i) {
            const double power = RawDouble_incomplete_pow(i / 255.0 + param.inputOffset, param.exponent);
            curves[c][i] = toByte(toInt32(255.0 * (param.outputOffset + param.gain * power)));
        }
    }
    return mapImage(executor, dst, src, curves);
}

Status ImageStab4ImageFunc_diff(ParallelExecutor* executor, Image* dst, const Image* a, const Image* b,
                                const int32_t* weights) {
    if (!isSemiplanar420(a->format)) return kUnsupported;
    if (b->format != a->format || !covers(a, dst) || !covers(b, dst)) return kInvalidArgument;
    return forBands(executor, dst->height, [&](Band band) {
        for (int32_t y = band.begin; y < band.end; ++y) diffRow(dst, a, b, y, weights);
        return kOk;
    });
}

}  // namespace KAV_ENGINE
