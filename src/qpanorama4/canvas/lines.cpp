#include "qpanorama4/canvas/lines.h"

#include <algorithm>

#include "core/wide_vectors.h"
#include "image_proc/planes.h"
#include "image_proc/sample_groups.h"
#include "qpanorama4/canvas/line_samples.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kChunk = 64;  // pixels sampled at a time

struct LineWriter {
    uint8_t* line;

    [[gnu::always_inline]] void operator()(int32_t, int32_t n, Words samples, int32_t count) const {
        storeBytes(line + n, samples, count);
    }
};

template <Zero zero>
KAV_WIDE_VECTORS void renderLuma(uint8_t* line, int32_t length, const Image* src, const LinePath& path) {
    sampleLuma<zero>(
        src, {length, 1, false}, [&](int32_t) { return path; }, LineWriter{line});
}
template <int32_t rounding>
KAV_WIDE_VECTORS void renderPairs(uint8_t* line, int32_t pairs, const Image* src, const LinePath& path) {
    samplePairs<rounding>(
        src, {pairs, 1, false}, [&](int32_t) { return path; }, LineWriter{line});
}
KAV_WIDE_VECTORS void renderNearestPairs(uint8_t* line, int32_t pairs, const Image* src,
                                         const LinePath& path) {
    sampleNearestPairs(
        src, {pairs, 1, false}, [&](int32_t) { return path; }, LineWriter{line});
}

bool hasSmallStep(const LinePath& path) {
    return path.dx >= 0 && path.dx < 49152;
}

// Eight bytes, if they form a group.
template <int32_t channels>
KAV_WIDE_VECTORS bool renderGroup(uint8_t* line, const Image* src, const LinePath& path) {
    const WarpSource source = {src->plane0, src->pitch0, src->width, src->height};
    const GroupSampler<channels> groups(source, path.dx, path.dy);
    if (!groups.keepsRows(path, groups.kPixels)) return false;
    storeBytes(line, groups.sampleOne(path));
    return true;
}

// The source's weight (Q15) along a line: `start` at the first pixel, `step` more at each further one.
struct Ramp {
    int32_t start, step;

    Ramp(uint16_t w0, uint16_t w1, int32_t count) : start(w0), step((w1 - w0) / std::max(count, 1)) {}
    int32_t at(int32_t n) const { return start + n * step; }
};

// An empty line pixel takes the whole sample.
uint8_t blendLuma(uint8_t old, uint8_t sample, int32_t factor) {
    const int32_t a = old == 0 ? 128 : factor;
    return static_cast<uint8_t>((old * (128 - a) + a * sample + 64) >> 7);
}

void blendLumaSpan(uint8_t* line, Span span, const Image* src, const LinePath& path, const Ramp& ramp) {
    uint8_t samples[kChunk];
    for (int32_t done = span.begin; done < span.end; done += kChunk) {
        const int32_t count = std::min(kChunk, span.end - done);
        renderLuma<Zero::kKeep>(samples, count, src, path.from(done));
        for (int32_t i = 0; i < count; ++i)
            line[done + i] = blendLuma(line[done + i], samples[i], ramp.at(done + i) >> 8);
    }
}

using PairSampler = void (*)(uint8_t* line, int32_t pairs, const Image* src, const LinePath& path);

template <PairSampler sample>
void blendPairSpan(uint8_t* line, Span span, const Image* src, const LinePath& path, const Ramp& ramp) {
    uint8_t samples[2 * kChunk];
    for (int32_t done = span.begin; done < span.end; done += kChunk) {
        const int32_t count = std::min(kChunk, span.end - done);
        sample(samples, count, src, path.from(done));
        for (int32_t i = 0; i < 2 * count; ++i) {
            uint8_t& byte = line[2 * done + i];
            const int32_t weight = ramp.at(done + i / 2);
            byte = static_cast<uint8_t>((byte * (32768 - weight) + weight * samples[i] + 16384) >> 15);
        }
    }
}

int32_t pairsOf(int32_t length) {
    return length > 0 ? (length + 1) / 2 : 0;
}

}  // namespace

void sampleLine(uint8_t* line, int32_t length, const Image* src, const LinePath& path) {
    renderLuma<Zero::kKeep>(line, length, src, path);
}

Status QP4R_render_line_uint8(uint8_t* line, int32_t length, const Image* src, int32_t x, int32_t y,
                              int32_t dx, int32_t dy) {
    if (isUpsideDown(src)) return kInvalidArgument;
    renderLuma<Zero::kLiftUnlessEmpty>(line, length, src, {x, y, dx, dy});
    return kOk;
}

Status QP4R_render_line_uint8_nocare(uint8_t* line, int32_t length, const Image* src, int32_t x, int32_t y,
                                     int32_t dx, int32_t dy) {
    if (isUpsideDown(src)) return kInvalidArgument;
    const LinePath path{x, y, dx, dy};
    const bool groups = dx >= 0 && dx < 57344 && dy >= -4095 && dy <= 4095;
    int32_t n = 0;
    for (; groups && n + 8 <= length; n += 8) {
        const LinePath at = path.from(n);
        if (renderGroup<1>(line + n, src, at)) {
            for (int32_t i = n; i < n + 8; ++i) line[i] = std::max<uint8_t>(line[i], 1);
        } else {
            renderLuma<Zero::kLift>(line + n, 8, src, at);
        }
    }
    renderLuma<Zero::kLift>(line + n, length - n, src, path.from(n));
    return kOk;
}

Status QP4R_render_line_uint88_nocare(uint8_t* line, int32_t length, const Image* src, int32_t x, int32_t y,
                                      int32_t dx, int32_t dy) {
    if (isUpsideDown(src)) return kInvalidArgument;
    const LinePath path{x, y, dx, dy};
    const int32_t pairs = pairsOf(length), grouped = hasSmallStep(path) ? length / 16 * 8 : 0;
    int32_t n = 0;
    for (; n < grouped; n += 4) {
        const LinePath at = path.from(n);
        if (!renderGroup<2>(line + 2 * n, src, at)) renderPairs<0>(line + 2 * n, 4, src, at);
    }
    renderPairs<0>(line + 2 * n, pairs - n, src, path.from(n));
    return kOk;
}

Status QP4R_render_line_uint88nn(uint8_t* line, int32_t length, const Image* src, int32_t x, int32_t y,
                                 int32_t dx, int32_t dy) {
    if (isUpsideDown(src)) return kInvalidArgument;
    renderNearestPairs(line, pairsOf(length), src, {x, y, dx, dy});
    return kOk;
}

Status QP4R_render_line_uint88nn_nocare(uint8_t* line, int32_t length, const Image* src, int32_t x, int32_t y,
                                        int32_t dx, int32_t dy) {
    if (isUpsideDown(src)) return kInvalidArgument;
    renderNearestPairs(line, pairsOf(length), src, {x, y, dx, dy});
    return kOk;
}

Status QP4R_blend_line_uint8(uint8_t* line, int32_t length, const Image* src, int32_t x, int32_t y,
                             int32_t dx, int32_t dy, uint16_t w0, uint16_t w1) {
    if (isUpsideDown(src)) return kInvalidArgument;
    const LinePath path{x, y, dx, dy};
    const Span span = spanInside(path, length, src->width - 1, src->height - 1);
    blendLumaSpan(line, span, src, path, Ramp(w0, w1, length));
    return kOk;
}

Status QP4R_blend_line_uint8_nocare(uint8_t* line, int32_t length, const Image* src, int32_t x, int32_t y,
                                    int32_t dx, int32_t dy, uint16_t w0, uint16_t w1) {
    if (isUpsideDown(src)) return kInvalidArgument;
    const LinePath path{x, y, dx, dy};
    const Ramp ramp(w0, w1, length);
    const bool groups = hasSmallStep(path);
    int32_t n = 0;
    for (; groups && n + 8 <= length; n += 8) {
        const LinePath at = path.from(n);
        uint8_t samples[8];
        if (!renderGroup<1>(samples, src, at)) {
            blendLumaSpan(line, {n, n + 8}, src, path, ramp);
            continue;
        }
        for (int32_t i = 0; i < 8; ++i) {  // the weights of a group are rounded from its first one
            const int32_t factor = ((ramp.at(n) >> 1) + ((1 + i * ramp.step) >> 1)) >> 7;
            line[n + i] = blendLuma(line[n + i], samples[i], std::clamp(factor, 0, 128));
        }
    }
    blendLumaSpan(line, {n, length}, src, path, ramp);
    return kOk;
}

Status QP4R_blend_line_uint88(uint8_t* line, int32_t length, const Image* src, int32_t x, int32_t y,
                              int32_t dx, int32_t dy, uint16_t w0, uint16_t w1) {
    if (isUpsideDown(src)) return kInvalidArgument;
    const LinePath path{x, y, dx, dy};
    const Span span = spanInside(path, pairsOf(length), src->width - 1, src->height - 1);
    blendPairSpan<renderPairs<0>>(line, span, src, path, Ramp(w0, w1, length / 2));
    return kOk;
}

Status QP4R_blend_line_uint88_nocare(uint8_t* line, int32_t length, const Image* src, int32_t x, int32_t y,
                                     int32_t dx, int32_t dy, uint16_t w0, uint16_t w1) {
    if (isUpsideDown(src)) return kInvalidArgument;
    blendPairSpan<renderPairs<1 << 19>>(line, {0, pairsOf(length)}, src, {x, y, dx, dy},
                                        Ramp(w0, w1, length / 2));
    return kOk;
}

Status QP4R_blend_line_uint88nn(uint8_t* line, int32_t length, const Image* src, int32_t x, int32_t y,
                                int32_t dx, int32_t dy, uint16_t w0, uint16_t w1) {
    if (isUpsideDown(src)) return kInvalidArgument;
    const LinePath path{x, y, dx, dy};
    const Span span = spanInside(path.centred(), pairsOf(length), src->width, src->height);
    blendPairSpan<renderNearestPairs>(line, span, src, path, Ramp(w0, w1, length / 2));
    return kOk;
}

Status QP4R_blend_line_uint88nn_nocare(uint8_t* line, int32_t length, const Image* src, int32_t x, int32_t y,
                                       int32_t dx, int32_t dy, uint16_t w0, uint16_t w1) {
    if (isUpsideDown(src)) return kInvalidArgument;
    blendPairSpan<renderNearestPairs>(line, {0, pairsOf(length)}, src, {x, y, dx, dy},
                                      Ramp(w0, w1, length / 2));
    return kOk;
}

}  // namespace KAV_ENGINE
