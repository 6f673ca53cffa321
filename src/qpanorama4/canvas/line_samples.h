// Samples of the lines of a block, inline for loops that are built for wide vectors as a whole.
#pragma once

#include "image/image.h"
#include "image_proc/pixel_finder.h"

namespace KAV_ENGINE {

// What becomes of a sample of 0, which would mark the pixel as empty.
enum class Zero { kKeep, kLift, kLiftUnlessEmpty };

// The lines of a block, in pixels or chroma pairs. `isInner` when they lie so well inside their source that
// nothing needs to be tested: flat paths (see PixelFinder) that fill all lanes, with three more rows below
// them.
struct BlockLines {
    int32_t width, count;
    bool isInner;
};

// Finds what the pixels of a block are made of, as many at a time as there are lanes, and down the lines.
// pathOf(line) is a line's way through the source. use(line, n, found, pixels) receives what the pixels from
// n on find at `offsets`; those that do not lie in the first `columns` and `rows` of the source are left out.
template <int32_t kChannels, int32_t kPixels = 8 / kChannels, int32_t kTimes, class PathOf, class Use>
[[gnu::always_inline]] inline void findInBlock(const Image* src, int32_t columns, int32_t rows,
                                               const ptrdiff_t (&offsets)[kTimes], const BlockLines& lines,
                                               const PathOf& pathOf, const Use& use) {
    const WarpSource source = {src->plane0, src->pitch0, src->width, src->height};
    if (lines.isInner) {
        const PixelFinder<kChannels, kPixels> finder(source);
        for (int32_t n = 0; n < lines.width; n += kLanes) {
            // Chroma has half the positions of luma, which change evenly only from every second line on.
            for (int32_t start = 0; start < kChannels; ++start) {
                const LinePath first = pathOf(start).from(n), next = pathOf(start + kChannels).from(n);
                Positions at(first);
                const Positions change(next - first);
                for (int32_t line = start; line < lines.count; line += kChannels, at += change)
                    use(line, n, finder.findInWindows(at, offsets), kLanes);
            }
        }
        return;
    }
    const PixelFinder<kChannels> finder(source);
    for (int32_t line = 0; line < lines.count; ++line) {
        const LinePath path = pathOf(line);
        const Span span = spanInside(path, lines.width, columns, rows);
        for (int32_t n = span.begin; n < span.end; n += kLanes) {
            const int32_t pixels = std::min(span.end - n, kLanes);
            use(line, n, finder.find(path.from(n), pixels, offsets), pixels);
        }
    }
}

// Bilinear samples. write(line, n, samples, count) receives `count` bytes of a line, from byte n on.
template <Zero zero, int32_t kPixels = 8, class PathOf, class Write>
[[gnu::always_inline]] inline void sampleLuma(const Image* src, const BlockLines& lines, const PathOf& pathOf,
                                              const Write& write) {
    const auto mix = [&](int32_t line, int32_t n, const Found<2>& found, int32_t pixels)
        __attribute__((always_inline)) {
        Words samples = mixNeighbours(found);
        if (zero != Zero::kKeep) {
            const Words one = Words{} + 1, any = found.bytes[0] | found.bytes[1];
            const Words least = zero == Zero::kLift || any > one ? one : any;
            samples = samples > least ? samples : least;
        }
        write(line, n, samples, pixels);
    };
    findInBlock<1, kPixels>(src, src->width - 1, src->height - 1, {0, src->pitch0}, lines, pathOf, mix);
}

template <class Write>
[[gnu::always_inline]] inline void writePairs(int32_t line, int32_t n, Words pairs, int32_t count,
                                              const Write& write) {
    write(line, 2 * n, numbersOf(halfOfBytes<0>(pairs)), std::min(2 * count, kLanes));
    if (2 * count > kLanes) write(line, 2 * n + kLanes, numbersOf(halfOfBytes<1>(pairs)), 2 * count - kLanes);
}

// The same for the nearest pairs of a chroma plane.
template <class PathOf, class Write>
[[gnu::always_inline]] inline void sampleNearestPairs(const Image* src, const BlockLines& lines,
                                                      const PathOf& pathOf, const Write& write) {
    findInBlock<2>(
        src, src->width, src->height, {0}, lines, [&](int32_t line) { return pathOf(line).centred(); },
        [&](int32_t line, int32_t n, const Found<1>& found, int32_t pairs)
            __attribute__((always_inline)) { writePairs(line, n, found.bytes[0], pairs, write); });
}

// The same for pairs between four.
template <int32_t kRounding = 0, int32_t kPixels = 4, class PathOf, class Write>
[[gnu::always_inline]] inline void samplePairs(const Image* src, const BlockLines& lines,
                                               const PathOf& pathOf, const Write& write) {
    const ptrdiff_t pitch = src->pitch0;
    findInBlock<2, kPixels>(
        src, src->width - 1, src->height - 1, {0, 2, pitch, pitch + 2}, lines, pathOf,
        [&](int32_t line, int32_t n, const Found<4>& found, int32_t pairs) __attribute__((always_inline)) {
            writePairs(line, n, mixPairs<kRounding>(found), pairs, write);
        });
}

}  // namespace KAV_ENGINE
