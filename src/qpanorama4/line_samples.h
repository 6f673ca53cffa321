// Sampling along one line, inline for loops that are built for wide vectors as a whole.
#pragma once

#include <cstring>

#include "image/image.h"
#include "image_proc/neighbours.h"
#include "qpanorama4/line_path.h"

namespace KAV_ENGINE {

// What becomes of a sample of 0, which would mark the pixel as empty.
enum class Zero { kKeep, kLift, kLiftUnlessEmpty };

template <Zero zero, class Words>
[[gnu::always_inline]] inline Words mixLuma(const Neighbours<Words>& at) {
    const Words value = mixNeighbours(at);
    if (zero == Zero::kKeep) return value;
    const Words one = Words{} + 1, any = zero == Zero::kLift ? one : at.top | at.bottom;
    const Words least = any < one ? any : one;
    return value > least ? value : least;
}

template <class Words>
[[gnu::always_inline]] inline void storeValues(uint8_t* out, const Words& values) {
    storeBytes(out, values);
}
template <class Words>
[[gnu::always_inline]] inline void storeValues(uint16_t* out, const Words& values) {
    std::memcpy(out, &values, sizeof values);
}

// Bilinear samples, all of which lie inside the source, as bytes or in 16 bits for further arithmetic.
template <Zero zero, class Value>
[[gnu::always_inline]] inline void sampleLine(Value* line, int32_t length, const Image* src,
                                              const LinePath& path) {
    if (length <= 0) return;
    const NeighbourFinder finder({src->plane0, src->pitch0, src->width, src->height}, path.dx, path.dy);
    int32_t n = 0;
    for (LinePath at = path; n + 16 <= length; n += 16, at = at.from(16)) {
        storeValues(line + n, mixLuma<zero>(finder.findSixteen(at.x, at.y)));
    }
    for (; n < length; n += 8) {
        const LinePath at = path.from(n);
        const int32_t count = std::min(length - n, 8);
        Value rest[8];
        storeValues(
            rest, mixLuma<zero>(count == 8 ? finder.findEight(at.x, at.y) : finder.find(at.x, at.y, count)));
        std::copy(rest, rest + count, line + n);
    }
}

// The nearest pair of a chroma plane for each pixel.
[[gnu::always_inline]] inline void sampleNearestPairs(uint8_t* line, int32_t pairs, const Image* src,
                                                      const LinePath& path) {
    constexpr int32_t kAhead = 64;  // bytes to where the next block's lines will read
    if (pairs <= 0) return;
    const PairFinder finder({src->plane0, src->pitch0, src->width, src->height}, path.dx, path.dy);
    LinePath at = {advance(path.x, 16384), advance(path.y, 16384), path.dx, path.dy};
    __builtin_prefetch(finder.at(at.x, at.y) + kAhead);
    for (int32_t i = 0; i < pairs;) {
        const int32_t count = finder.pairsInWindow(at.x, at.y, pairs - i);
        copyPairs(line + 2 * i, finder.at(at.x, at.y), finder.indices(at.x), count);
        i += count;
        at = at.from(count);
    }
}

// The same where the source covers the line, lifted; return the pixels or pairs that it covers. With
// `coversAll` that is known.
template <class Value>
[[gnu::always_inline]] inline Span renderLuma(Value* line, int32_t length, const Image* src,
                                              const LinePath& path, bool coversAll = false) {
    const Span span = coversAll ? Span{0, length} : spanInside(path, length, src->width - 1, src->height - 1);
    sampleLine<Zero::kLiftUnlessEmpty>(line + span.begin, span.length(), src, path.from(span.begin));
    return span;
}
[[gnu::always_inline]] inline Span renderNearestPairs(uint8_t* line, int32_t pairs, const Image* src,
                                                      const LinePath& path, bool coversAll = false) {
    const Span span = coversAll ? Span{0, pairs} : spanNearest(path, pairs, src->width, src->height);
    sampleNearestPairs(line + 2 * span.begin, span.length(), src, path.from(span.begin));
    return span;
}

}  // namespace KAV_ENGINE
