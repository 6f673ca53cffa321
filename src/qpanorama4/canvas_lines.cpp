#include "qpanorama4/canvas_lines.h"

#include <cstring>

#include "image/image.h"
#include "image_proc/row_pair_warp.h"
#include "qpanorama4/line_path.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kChunk = 64;  // pixels sampled at a time
constexpr int32_t kAhead = 64;  // bytes to where the next block's lines will read

// What becomes of a sample of 0, which would mark the pixel as empty.
enum class Zero { kKeep, kLift, kLiftUnlessEmpty };

// Eight pixels: their neighbours, left in the low and right in the high byte, and the weights of the right
// and the lower ones in 1/128.
struct LumaGroup {
    Words8 top, bottom, wx, wy;
};

// Walks along a path and finds the neighbours of its pixels; of eight at once where they lie between the same
// two source rows and within sixteen bytes of each.
class NeighbourWalk {
  public:
    NeighbourWalk(const Image* src, const LinePath& path)
        : plane_(src->plane0),
          pitch_(src->pitch0),
          lastWindow_(rowOf(src, src->height - 1) + src->width - 16),
          at_(path),
          stepsX_(path.dx),
          stepsY_(Words8{0, 1, 2, 3, 4, 5, 6, 7} * static_cast<uint16_t>(path.dy)) {
        const bool hasSmallSteps = path.dx >= 0 && path.dx < 2 * 32768 && path.dy > -4096 && path.dy < 4096;
        if (!hasSmallSteps) lastWindow_ = nullptr;
    }

    LumaGroup nextEight() {
        const int32_t x = at_.x, y = at_.y, fractionY = y & 32767;
        at_ = at_.from(8);
        const uint8_t* top = plane_ + (y >> 15) * pitch_ + (x >> 15);
        const uint8_t* bottom = top + pitch_;
        if (bottom > lastWindow_ || static_cast<uint32_t>(fractionY + 7 * at_.dy) > 32767)
            return findEach(plane_, pitch_, x, y, at_.dx, at_.dy, 8);
        __builtin_prefetch(top + kAhead);
        const Words8 positions = stepsX_.from(x & 32767);
        const Bytes16 indices = pairIndices<1>(positions);
        return {reinterpret_cast<Words8>(lookUp(loadBytes(top), indices)),
                reinterpret_cast<Words8>(lookUp(loadBytes(bottom), indices)), positions & 127,
                (stepsY_ + static_cast<uint16_t>(fractionY)) >> 8};
    }

    // The last ones, fewer than eight.
    LumaGroup rest(int32_t count) const {
        return findEach(plane_, pitch_, at_.x, at_.y, at_.dx, at_.dy, count);
    }

  private:
    // Not inline, and without the object: the common case needs the registers.
    [[gnu::noinline]] static LumaGroup findEach(const uint8_t* plane, ptrdiff_t pitch, int32_t x, int32_t y,
                                                int32_t dx, int32_t dy, int32_t count) {
        uint16_t top[8] = {}, bottom[8] = {}, wx[8] = {}, wy[8] = {};
        for (int32_t i = 0; i < count; ++i, x = advance(x, dx), y = advance(y, dy)) {
            const uint8_t* pixel = plane + (y >> 15) * pitch + (x >> 15);
            std::memcpy(&top[i], pixel, 2);
            std::memcpy(&bottom[i], pixel + pitch, 2);
            wx[i] = (x >> 8) & 127;
            wy[i] = (y >> 8) & 127;
        }
        return {loadWords(top), loadWords(bottom), loadWords(wx), loadWords(wy)};
    }

    const uint8_t* plane_;
    ptrdiff_t pitch_;
    const uint8_t*
        lastWindow_;  // where the last sixteen bytes of the plane begin; null when the steps are too large
    LinePath at_;
    PixelSteps<1> stepsX_;
    Words8 stepsY_;
};

// Bilinear: ((128 - wy) * above + wy * below + 8192) >> 14, without leaving 16 bits.
template <Zero zero>
Words8 mixNeighbours(const LumaGroup& at) {
    const Words8 above = (at.top & 255) * (128 - at.wx) + (at.top >> 8) * at.wx;
    const Words8 below = (at.bottom & 255) * (128 - at.wx) + (at.bottom >> 8) * at.wx;
    const Words8 step = below - above;  // may be negative
    const auto wholeStep = reinterpret_cast<Words8>(reinterpret_cast<Shorts8>(step) >> 7);
    const Words8 value = (above + wholeStep * at.wy + ((step & 127) * at.wy >> 7) + 64) >> 7;
    if (zero == Zero::kKeep) return value;
    const Words8 one = Words8{} + 1, any = zero == Zero::kLift ? one : at.top | at.bottom;
    const Words8 least = any < one ? any : one;
    return value > least ? value : least;
}

template <Zero zero>
void sampleLine(uint8_t* line, int32_t length, const Image* src, const LinePath& path) {
    if (length <= 0) return;
    NeighbourWalk walk(src, path);
    int32_t n = 0;
    for (; n + 8 <= length; n += 8) storeBytes(line + n, mixNeighbours<zero>(walk.nextEight()));
    if (n == length) return;
    uint8_t rest[8];
    storeBytes(rest, mixNeighbours<zero>(walk.rest(length - n)));
    std::memcpy(line + n, rest, length - n);
}

// Bilinear with 15-bit weights.
template <int32_t rounding>
void samplePairs(uint8_t* line, int32_t pairs, const Image* src, const LinePath& path) {
    for (int32_t i = 0; i < pairs; ++i) {
        const LinePath at = path.from(i);
        const uint8_t* pair = rowOf(src, at.y >> 15) + 2 * (at.x >> 15);
        for (int32_t c = 0; c < 2; ++c)
            line[2 * i + c] = warp::fineSample<rounding>(pair + c, 2, src->pitch0, {at.x, at.y});
    }
}

void sampleNearestPairs(uint8_t* line, int32_t pairs, const Image* src, const LinePath& path) {
    const uint8_t* plane = src->plane0;
    const ptrdiff_t pitch = src->pitch0;
    LinePath at = {advance(path.x, 16384), advance(path.y, 16384), path.dx, path.dy};
    for (int32_t i = 0; i < pairs; ++i, at = at.from(1)) {
        const uint8_t* pair = plane + (at.y >> 15) * pitch + 2 * (at.x >> 15);
        if (i == 0) __builtin_prefetch(pair + kAhead);
        std::memcpy(line + 2 * i, pair, 2);
    }
}

// Whether `count` pixels stay between the same two source rows.
bool keepsRows(const LinePath& path, int32_t count) {
    const int64_t end = (path.y & 32767) + int64_t{path.dy} * count;
    return end >= 0 && end <= 32767;
}

bool hasSmallStep(const LinePath& path) {
    return path.dx >= 0 && path.dx < 49152;
}

// Eight bytes between the same two source rows, with weights relative to the first pixel.
template <int32_t channels>
void sampleGroup(uint8_t* line, const Image* src, const LinePath& path) {
    warp::sampleGroup<channels>(line, {src->plane0, src->pitch0, src->width, src->height}, {path.x, path.y},
                                warp::GroupSteps<channels>({path.dx, path.dy}));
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
        sampleLine<Zero::kKeep>(samples, count, src, path.from(done));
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

void sampleLuma(uint8_t* line, int32_t length, const Image* src, const LinePath& path) {
    sampleLine<Zero::kKeep>(line, length, src, path);
}

Span renderLuma(uint8_t* line, int32_t length, const Image* src, const LinePath& path) {
    const Span span = spanInside(path, length, src->width - 1, src->height - 1);
    sampleLine<Zero::kLiftUnlessEmpty>(line + span.begin, span.length(), src, path.from(span.begin));
    return span;
}

Span renderNearestPairs(uint8_t* line, int32_t pairs, const Image* src, const LinePath& path) {
    const Span span = spanNearest(path, pairs, src->width, src->height);
    sampleNearestPairs(line + 2 * span.begin, span.length(), src, path.from(span.begin));
    return span;
}

Status QP4R_render_line_uint8(uint8_t* line, int32_t length, const Image* src, int32_t x, int32_t y,
                              int32_t dx, int32_t dy) {
    renderLuma(line, length, src, {x, y, dx, dy});
    return kOk;
}

Status QP4R_render_line_uint8_nocare(uint8_t* line, int32_t length, const Image* src, int32_t x, int32_t y,
                                     int32_t dx, int32_t dy) {
    const LinePath path{x, y, dx, dy};
    const bool groups = dx >= 0 && dx < 57344 && dy >= -4095 && dy <= 4095;
    int32_t n = 0;
    for (; groups && n + 8 <= length; n += 8) {
        const LinePath at = path.from(n);
        if (keepsRows(at, 8)) {
            sampleGroup<1>(line + n, src, at);
            for (int32_t i = n; i < n + 8; ++i) line[i] = std::max<uint8_t>(line[i], 1);
        } else {
            sampleLine<Zero::kLift>(line + n, 8, src, at);
        }
    }
    sampleLine<Zero::kLift>(line + n, length - n, src, path.from(n));
    return kOk;
}

Status QP4R_render_line_uint88_nocare(uint8_t* line, int32_t length, const Image* src, int32_t x, int32_t y,
                                      int32_t dx, int32_t dy) {
    const LinePath path{x, y, dx, dy};
    const int32_t pairs = pairsOf(length), grouped = hasSmallStep(path) ? length / 16 * 8 : 0;
    int32_t n = 0;
    for (; n < grouped; n += 4) {
        const LinePath at = path.from(n);
        if (keepsRows(at, 4))
            sampleGroup<2>(line + 2 * n, src, at);
        else
            samplePairs<0>(line + 2 * n, 4, src, at);
    }
    samplePairs<0>(line + 2 * n, pairs - n, src, path.from(n));
    return kOk;
}

Status QP4R_render_line_uint88nn(uint8_t* line, int32_t length, const Image* src, int32_t x, int32_t y,
                                 int32_t dx, int32_t dy) {
    renderNearestPairs(line, pairsOf(length), src, {x, y, dx, dy});
    return kOk;
}

Status QP4R_render_line_uint88nn_nocare(uint8_t* line, int32_t length, const Image* src, int32_t x, int32_t y,
                                        int32_t dx, int32_t dy) {
    sampleNearestPairs(line, pairsOf(length), src, {x, y, dx, dy});
    return kOk;
}

Status QP4R_blend_line_uint8(uint8_t* line, int32_t length, const Image* src, int32_t x, int32_t y,
                             int32_t dx, int32_t dy, uint16_t w0, uint16_t w1) {
    const LinePath path{x, y, dx, dy};
    const Span span = spanInside(path, length, src->width - 1, src->height - 1);
    blendLumaSpan(line, span, src, path, Ramp(w0, w1, length));
    return kOk;
}

Status QP4R_blend_line_uint8_nocare(uint8_t* line, int32_t length, const Image* src, int32_t x, int32_t y,
                                    int32_t dx, int32_t dy, uint16_t w0, uint16_t w1) {
    const LinePath path{x, y, dx, dy};
    const Ramp ramp(w0, w1, length);
    const bool groups = hasSmallStep(path);
    int32_t n = 0;
    for (; groups && n + 8 <= length; n += 8) {
        const LinePath at = path.from(n);
        if (!keepsRows(at, 8)) {
            blendLumaSpan(line, {n, n + 8}, src, path, ramp);
            continue;
        }
        uint8_t samples[8];
        sampleGroup<1>(samples, src, at);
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
    const LinePath path{x, y, dx, dy};
    const Span span = spanInside(path, pairsOf(length), src->width - 1, src->height - 1);
    blendPairSpan<samplePairs<0>>(line, span, src, path, Ramp(w0, w1, length / 2));
    return kOk;
}

Status QP4R_blend_line_uint88_nocare(uint8_t* line, int32_t length, const Image* src, int32_t x, int32_t y,
                                     int32_t dx, int32_t dy, uint16_t w0, uint16_t w1) {
    blendPairSpan<samplePairs<1 << 19>>(line, {0, pairsOf(length)}, src, {x, y, dx, dy},
                                        Ramp(w0, w1, length / 2));
    return kOk;
}

Status QP4R_blend_line_uint88nn(uint8_t* line, int32_t length, const Image* src, int32_t x, int32_t y,
                                int32_t dx, int32_t dy, uint16_t w0, uint16_t w1) {
    const LinePath path{x, y, dx, dy};
    const Span span = spanNearest(path, pairsOf(length), src->width, src->height);
    blendPairSpan<sampleNearestPairs>(line, span, src, path, Ramp(w0, w1, length / 2));
    return kOk;
}

Status QP4R_blend_line_uint88nn_nocare(uint8_t* line, int32_t length, const Image* src, int32_t x, int32_t y,
                                       int32_t dx, int32_t dy, uint16_t w0, uint16_t w1) {
    blendPairSpan<sampleNearestPairs>(line, {0, pairsOf(length)}, src, {x, y, dx, dy},
                                      Ramp(w0, w1, length / 2));
    return kOk;
}

}  // namespace KAV_ENGINE
