#include "qpanorama4/camera/lens_model.h"

#include <algorithm>
#include <cmath>

#include "concurrent/pel_kernel.h"
#include "core/heap.h"
#include "core/numbers.h"
#include "image/image.h"
#include "math/raw_double.h"
#include "qpanorama4/canvas/quads.h"

namespace KAV_ENGINE {
namespace {

using Lens = QPanorama4DistortionCorrection;

constexpr int32_t kTableSize = 2048;
constexpr float kStepsPerRadius = 1000.0f;
constexpr int32_t kBlock = 32;  // the lens is evaluated at the corners of blocks of this size
constexpr float kStrongestSqueeze = 0.8f;

float lookUp(const float* table, int32_t size, float radius) {
    if (!table) return 1.0f;
    const float x = std::max(radius, 0.0f) * kStepsPerRadius;  // absurd coefficients turn the picture over
    const int32_t i = toInt32(x);
    if (i >= size - 1) return table[size - 1];
    const float part = x - static_cast<float>(i);
    return part * table[i + 1] + (1.0f - part) * table[i];
}

// By corrected radius, the factor back to the frame's. `corrected` are the radii of the picture by radius of
// the frame, as far as they grow.
void fillInverse(float* inverse, const float* corrected, int32_t count) {
    inverse[0] = 1.0f;
    int32_t k = 0;
    for (int32_t j = 1; j < kTableSize; ++j) {
        const float radius = static_cast<float>(j) / kStepsPerRadius;
        while (k < count - 1 && corrected[k + 1] <= radius) ++k;
        if (k >= count - 1) {  // the frame does not reach as far as this
            inverse[j] = inverse[j - 1];
            continue;
        }
        const float low = corrected[k], high = corrected[k + 1];
        const float steps =
            ((radius - low) * static_cast<float>(k + 1) + (high - radius) * static_cast<float>(k)) /
            (high - low);
        inverse[j] = steps / kStepsPerRadius / radius;
    }
}

// How much of its vertical offset a point keeps.
float squeeze(const Lens* lens, double dx, double centreX) {
    return std::max(kStrongestSqueeze,
                    static_cast<float>(1.0 - lens->translationCancel * std::fabs(dx) / centreX));
}

// What corrects an image: distances from the centre of `dst` grow by scaleAt in `src`.
struct Correction {
    const Lens* lens;
    Image* dst;
    const Image* src;
    int32_t dstX, dstY, srcX, srcY;  // the centres
    float radiusScale;               // 1 over half the diagonal of dst
    float ratio;                     // from dst to src
    float zoom;                      // keeps the corrected picture filled

    Correction(const Lens* l, Image* d, const Image* s)
        : lens(l),
          dst(d),
          src(s),
          dstX(d->width / 2),
          dstY(d->height / 2),
          srcX(s->width / 2),
          srcY(s->height / 2) {
        const double half = RawDouble_hypot(dstX, dstY);
        radiusScale = static_cast<float>(1.0 / half);
        ratio = static_cast<float>(RawDouble_hypot(srcX, srcY) / half);
        zoom = std::min({QPanorama4DistortionCorrection_get(lens, 1.0f),
                         QPanorama4DistortionCorrection_get(lens, static_cast<float>(dstX) * radiusScale),
                         QPanorama4DistortionCorrection_get(lens, static_cast<float>(dstY) * radiusScale)});
    }

    float scaleAt(float dx, float dy) const {
        const double radius = RawDouble_hypot(dx, dy) * radiusScale * zoom;
        return zoom * (ratio * QPanorama4DistortionCorrection_getinv(lens, static_cast<float>(radius)));
    }
};

bool isUpright(const Quad& q) {
    return q.x[kTopLeft] < q.x[kTopRight] && q.x[kBottomLeft] < q.x[kBottomRight] &&
           q.y[kTopLeft] < q.y[kBottomLeft] && q.y[kTopRight] < q.y[kBottomRight];
}

Status correctBand(const Correction& c, int32_t band) {
    const int32_t top = band * kBlock, height = std::min(kBlock, c.dst->height - top);
    Status status = kOk;
    for (int32_t left = 0; left < c.dst->width; left += kBlock) {
        const int32_t width = std::min(kBlock, c.dst->width - left);
        const Quad to = Quad::rectangle(left, top, width, height);
        Quad from;
        for (int32_t corner = 0; corner < 4; ++corner) {
            const auto dx = static_cast<float>(to.x[corner] / 4096 - c.dstX);
            const auto dy = static_cast<float>(to.y[corner] / 4096 - c.dstY);
            const float scale = c.scaleAt(dx, dy);
            from.x[corner] = toInt32((static_cast<float>(c.srcX) + dx * scale) * 4096.0f);
            from.y[corner] = toInt32((static_cast<float>(c.srcY) + dy * scale) * 4096.0f);
        }
        if (isUpright(from)) {
            status |= QPanorama4ImageFunc_renderPartial(c.dst, to.x, to.y, c.src, from.x, from.y);
        }
    }
    return status;
}

}  // namespace

Status construct_QPanorama4DistortionCorrection(Lens* lens, Heap2* heap) {
    *lens = {};
    lens->heap = heap;
    return kOk;
}

void destruct_QPanorama4DistortionCorrection(Lens* lens) {
    Heap2_free(lens->heap, lens->tables);
    lens->tables = nullptr;
    lens->tableSize = 0;
    lens->k1 = lens->k2 = lens->k3 = lens->k4 = 0.0f;
}

Status QPanorama4DistortionCorrection_setParam4(Lens* lens, const float* k) {
    const float k1 = k[0], k2 = k[1], k3 = k[2], k4 = k[3];
    destruct_QPanorama4DistortionCorrection(lens);
    HeapBlock<float> tables(lens->heap, 2 * kTableSize);
    if (!tables) return kOutOfMemory;
    lens->k1 = k1;
    lens->k2 = k2;
    lens->k3 = k3;
    lens->k4 = k4;
    float *inverse = tables.get(), *forward = inverse + kTableSize;

    // The corrected radii first, in the place of the forward table, which goes as far as they grow.
    int32_t count = 1;
    forward[0] = 0.0f;
    for (int32_t i = 1; i < kTableSize; ++i) {
        const float radius = static_cast<float>(i) / kStepsPerRadius;
        forward[i] = radius * QPanorama4DistortionCorrection_get(lens, radius);
        if (forward[i] > forward[i - 1]) count = i + 1;
    }
    fillInverse(inverse, forward, count);
    for (int32_t i = 0; i < kTableSize; ++i) {
        const auto radius = static_cast<float>(std::min(i, count - 1)) / kStepsPerRadius;
        forward[i] = QPanorama4DistortionCorrection_get(lens, radius);
    }
    lens->tables = tables.release();
    lens->tableSize = kTableSize;
    return kOk;
}

float QPanorama4DistortionCorrection_get(const Lens* lens, float radius) {
    const double r2 = static_cast<double>(radius) * radius, r4 = r2 * r2;
    return static_cast<float>(1.0 + lens->k1 * r2 + lens->k2 * r4 + lens->k3 * (r4 * r2) +
                              lens->k4 * (r4 * r4));
}

float QPanorama4DistortionCorrection_getf(const Lens* lens, float radius) {
    return lookUp(lens->tables ? lens->tables + lens->tableSize : nullptr, lens->tableSize, radius);
}

float QPanorama4DistortionCorrection_getinv(const Lens* lens, float radius) {
    return lookUp(lens->tables, lens->tableSize, radius);
}

Status QPanorama4DistortionCorrection_getPos(Lens*, ...) {
    return kOk;
}

Status QPanorama4DistortionCorrection_dcforward(void* lens, double* xOut, double* yOut, double x, double y,
                                                double width, double height, double radiusScale) {
    const auto* model = static_cast<const Lens*>(lens);
    const double cx = (width - 1.0) / 2.0, cy = (height - 1.0) / 2.0;
    const double dx = x - cx, dy = y - cy;
    const auto radius = static_cast<float>(RawDouble_hypot(dx, dy) * radiusScale);
    const float factor = QPanorama4DistortionCorrection_getf(model, radius);
    *xOut = cx + dx * factor;
    *yOut = cy + dy * factor * squeeze(model, dx, cx);
    return kOk;
}

Status QPanorama4DistortionCorrection_dcbackward(void* lens, double* xOut, double* yOut, double x, double y,
                                                 double width, double height, double radiusScale) {
    const auto* model = static_cast<const Lens*>(lens);
    const double cx = (width - 1.0) / 2.0, cy = (height - 1.0) / 2.0;
    const double dx = x - cx, dy = (y - cy) / squeeze(model, dx, cx);
    const auto radius = static_cast<float>(RawDouble_hypot(dx, dy) * radiusScale);
    const float factor = QPanorama4DistortionCorrection_getinv(model, radius);
    *xOut = cx + dx * factor;
    *yOut = cy + dy * factor;
    return kOk;
}

Status QPanorama4DistortionCorrection_process(Lens* lens, Image* dst, const Image* src) {
    ScopedImage copy(lens->heap);
    if (dst->plane0 == src->plane0) {
        const Status status = Image_copy(copy, src);
        if (failed(status)) return status;
        src = copy;
    } else if (dst->width == src->width && dst->height == src->height && dst->format == src->format) {
        // Rendering leaves out what has no right or lower neighbour in the source.
        const Status status = Image_copy(dst, src);
        if (failed(status)) return status;
    }
    const Correction correction(lens, dst, src);
    const int32_t bands = (dst->height + kBlock - 1) / kBlock;
    return forItems(lens->pel, bands, [&](int32_t band) { return correctBand(correction, band); });
}

}  // namespace KAV_ENGINE
