// The path of one destination line through a source plane.
#pragma once

#include <algorithm>

#include "core/numbers.h"

namespace KAV_ENGINE {

// Pixel n samples the source at (x + n * dx, y + n * dy).
struct LinePath {
    int32_t x, y, dx, dy;

    LinePath from(int32_t n) const { return {advance(x, dx, n), advance(y, dy, n), dx, dy}; }
    // With the nearest pixels at whole positions.
    LinePath centred() const { return {advance(x, 16384), advance(y, 16384), dx, dy}; }
    LinePath operator+(const LinePath& other) const { return plus(other, 1); }
    LinePath operator-(const LinePath& other) const { return plus(other, -1); }

  private:
    LinePath plus(const LinePath& other, int32_t times) const {
        return {advance(x, other.x, times), advance(y, other.y, times), advance(dx, other.dx, times),
                advance(dy, other.dy, times)};
    }
};

struct Span {
    int32_t begin, end;
};

// The pixels of a line whose samples lie in columns [0, columns) and rows [0, rows) of the source, with
// positions of `bits` fraction bits. A straight path enters and leaves them once.
inline Span spanInside(const LinePath& path, int32_t length, int32_t columns, int32_t rows,
                       int32_t bits = 15) {
    const uint64_t right = static_cast<uint64_t>(std::max(columns, 0)) << bits;
    const uint64_t bottom = static_cast<uint64_t>(std::max(rows, 0)) << bits;
    const auto inside = [&](int32_t n) {
        return static_cast<uint64_t>(path.x + int64_t{n} * path.dx) < right &&
               static_cast<uint64_t>(path.y + int64_t{n} * path.dy) < bottom;
    };
    Span span{0, std::max(length, 0)};
    while (span.begin < span.end && !inside(span.begin)) ++span.begin;
    while (span.begin < span.end && !inside(span.end - 1)) --span.end;
    return span;
}

}  // namespace KAV_ENGINE
