/*
 * Turns a semi-planar frame into the pixels of a bitmap. A frame of the wrong size is first
 * resized, still unturned, to what fills the bitmap after the turn. Two threads then convert it
 * tile by tile, each its own rows. The turn is nothing but a start address and two byte steps, so
 * the colour code is the same for all rotations. The second thread is joined before the frame and
 * the bitmap are given back.
 */
#include "jni/preview.h"

#include <pthread.h>

#include <algorithm>
#include <cstring>

namespace bridge {

namespace {

// ---------------------------------------------------------------------------------------------- resize

// A place in a row or column of the source: `weight` sixteenths of the way from a sample to the next one.
struct Tap {
    // At the last sample `index` and `next` are the same, so the weight no longer matters there.
    int32_t index, next, weight;
};

// The position has 15 bits of fraction, and the weight is the upper four of them. 49152 is 1.5:
// index 1, next 2, weight 8. With a size of 2, next stays at 1.
constexpr Tap tapAt(int64_t positionQ15, int32_t size) {
    const auto index = static_cast<int32_t>(std::min<int64_t>(positionQ15 >> 15, size - 1));
    return {index, std::min(index + 1, size - 1), static_cast<int32_t>(positionQ15 >> 11 & 15)};
}

// The source is spread over an even number of samples. One that is left over repeats the edge.
constexpr int32_t spreadOver(int32_t size) {
    // 5 becomes 4, and 1 stays 1, which keeps the divisions by this from dividing by zero.
    return std::max(size & ~1, 1);
}

void mixRows(uint16_t* out, const uint8_t* upper, const uint8_t* lower, int32_t width, int32_t weight) {
    for (int32_t x = 0; x < width; ++x) {
        // Not divided yet: the sum is at most 16 * 255 = 4080, and the four extra bits are used by
        // stretchLuma.
        out[x] = static_cast<uint16_t>((16 - weight) * upper[x] + weight * lower[x]);
    }
}

void stretchLuma(uint8_t* out, const uint16_t* mixed, const Tap* columns, int32_t width) {
    for (int32_t x = 0; x < width; ++x) {
        const Tap tap = columns[x];
        // Both weightings together multiply by 16 * 16 = 256, which the shift by 8 takes out
        // again.
        out[x] =
            static_cast<uint8_t>(((16 - tap.weight) * mixed[tap.index] + tap.weight * mixed[tap.next]) >> 8);
    }
}

// Each byte comes from the pair that its own column falls into.
void pickChroma(uint8_t* out, const uint8_t* pairs, const Tap* columns, int32_t bytes) {
    // Clearing the lowest bit finds the start of the pair, and `x & 1` keeps the two chroma values
    // apart. For x = 3 and index 4 that is byte 5. Chroma is picked, not blended.
    for (int32_t x = 0; x < bytes; ++x) out[x] = pairs[(columns[x].index & ~1) + (x & 1)];
}

// Writes the bytes of a frame of the target's size to `out`.
Status resizeYuv420spBilinear(uint8_t* out, const PackedFrame& target, const PackedFrame& source) {
    // One more than the width if that is odd, because the last chroma pair needs a tap for its
    // second byte.
    const auto pairBytes = static_cast<int32_t>(target.pairBytes());
    const HeapArray<Tap> columns = allocate<Tap>(pairBytes);
    const HeapArray<uint16_t> mixed = allocate<uint16_t>(source.width);
    if (!columns || !mixed) return kOutOfMemory;
    const int64_t step = (int64_t{source.width} << 15) / spreadOver(target.width);
    for (int32_t x = 0; x < pairBytes; ++x) columns[x] = tapAt(x * step, source.width);

    for (int32_t y = 0; y < target.height; ++y) {
        // From row 1 of 480 in a source of 1080 rows comes 73728, which is 2.25: rows 2 and 3,
        // with weight 4. Dividing anew for each row keeps rounding errors from adding up.
        const Tap row = tapAt((int64_t{y} * source.height << 15) / spreadOver(target.height), source.height);
        mixRows(mixed.get(), source.bytes + source.lumaOffset(row.index),
                source.bytes + source.lumaOffset(row.next), source.width, row.weight);
        stretchLuma(out + target.lumaOffset(y), mixed.get(), columns.get(), target.width);
        // A row of chroma serves two rows of luma, so it is written with the even one.
        if (y % 2 == 0) {
            pickChroma(out + target.pairsOffset(y), source.bytes + source.pairsOffset(row.index),
                       columns.get(), pairBytes);
        }
    }
    return kOk;
}

// --------------------------------------------------------------------------------------------- colours

// The frame is converted in tiles: a quarter turn then writes whole cache lines of the bitmap.
constexpr int32_t kTileWidth = 256, kTileHeight = 16;
using Tile = uint32_t[kTileHeight * kTileWidth];

// What the chroma adds to the luma of each column.
struct Tints {
    int16_t red[kTileWidth], green[kTileWidth], blue[kTileWidth];
};

// Full-range BT.601, in Q16.
void findTints(Tints* __restrict tints, const uint8_t* pairs, int32_t count, bool isVFirst) {
    // 91881 is 1.402 * 65536, and the others are scaled alike. The products stay below 2^24, far
    // from overflowing.
    constexpr int32_t kRedOfV = 91881, kGreenOfU = -22544, kGreenOfV = -46793, kBlueOfU = 116130;
    for (int32_t i = 0; i < count; ++i) {
        const int32_t first = pairs[2 * i] - 128, second = pairs[2 * i + 1] - 128;
        const int32_t u = isVFirst ? second : first, v = isVFirst ? first : second;
        // Two neighbouring columns share a pair and so its tint. For v = 100 red gains 9188100 >>
        // 16 = 140.
        tints->red[2 * i] = tints->red[2 * i + 1] = static_cast<int16_t>(kRedOfV * v >> 16);
        tints->green[2 * i] = tints->green[2 * i + 1] =
            static_cast<int16_t>((kGreenOfU * u + kGreenOfV * v) >> 16);
        tints->blue[2 * i] = tints->blue[2 * i + 1] = static_cast<int16_t>(kBlueOfU * u >> 16);
    }
}

void tintRow(uint8_t* __restrict out, const uint8_t* luma, const Tints& tints, int32_t width) {
    for (int32_t x = 0; x < width; ++x) {
        const auto channel = [&](int16_t tint) {
            // The tints lie within about 227 of zero, so the sum fits 16 bits before it is
            // clamped: 200 + 140 gives 340, and then 255.
            const auto sum = static_cast<int16_t>(luma[x] + tint);
            return std::min<int16_t>(std::max<int16_t>(sum, 0), 255);
        };
        // In halves of 16 bits, which vectors interleave in one step; the low byte comes first.
        const auto blueGreen = static_cast<uint16_t>(channel(tints.blue[x]) | channel(tints.green[x]) << 8);
        // The upper byte makes every pixel opaque.
        const auto redAlpha = static_cast<uint16_t>(channel(tints.red[x]) | 0xFF00);
        std::memcpy(out + 4 * x, &blueGreen, 2);
        std::memcpy(out + 4 * x + 2, &redAlpha, 2);
    }
}

// ----------------------------------------------------------------------------------------------- turns

// Where the frame's pixels go in the bitmap. The steps are bytes.
struct Placement {
    // `columnStep` is how far the bitmap address moves for one column of the frame, `rowStep` for
    // one row. Either may be negative.
    uint8_t* first;
    ptrdiff_t columnStep, rowStep;

    Placement from(int32_t x, int32_t y) const {
        return {first + x * columnStep + y * rowStep, columnStep, rowStep};
    }
};

constexpr ptrdiff_t kPixelBytes = 4;

// At 90 degrees the frame's first pixel goes to the top right, its rows run down and its columns
// run left. In a bitmap of 3 x 2 with stride 12 the start is 8 and the steps are 12 and -4, so the
// frame's last pixel (1, 2) lands at 8 + 12 - 8 = 12, the bottom left.
Placement placementOf(const Pixels& bitmap, int32_t rotation) {
    const ptrdiff_t stride = bitmap.stride;
    const ptrdiff_t right = (bitmap.width - 1) * kPixelBytes, bottom = (bitmap.height - 1) * stride;
    switch (rotation) {
        case 90:
            return {bitmap.data + right, stride, -kPixelBytes};
        case 180:
            return {bitmap.data + right + bottom, -kPixelBytes, -stride};
        case 270:
            return {bitmap.data + bottom, -stride, kPixelBytes};
        default:
            return {bitmap.data, kPixelBytes, stride};
    }
}

// Writes `count` neighbouring pixels of a row of the bitmap, to the right or to the left.
template <ptrdiff_t kOutStep, int32_t kInStep>
void putLine(uint8_t* __restrict out, const uint32_t* in, int32_t count) {
    for (int32_t i = 0; i < count; ++i) std::memcpy(out + i * kOutStep, &in[i * kInStep], kPixelBytes);
}

// The inner loops follow the rows of the bitmap. After a half turn such a row is a tile row
// backwards; after a quarter turn it is a tile column.
void putTurned(const Placement& place, const Tile& tile, int32_t width, int32_t height) {
    if (place.columnStep == -kPixelBytes) {
        for (int32_t y = 0; y < height; ++y) {
            putLine<-kPixelBytes, 1>(place.from(0, y).first, &tile[y * kTileWidth], width);
        }
    } else if (place.rowStep > 0) {
        for (int32_t x = 0; x < width; ++x)
            putLine<kPixelBytes, kTileWidth>(place.from(x, 0).first, &tile[x], height);
    } else {
        // The 90 degree case: a column of the tile fills its bitmap row from right to left.
        for (int32_t x = 0; x < width; ++x)
            putLine<-kPixelBytes, kTileWidth>(place.from(x, 0).first, &tile[x], height);
    }
}

// ---------------------------------------------------------------------------------------------- halves

// The rows of the frame that one thread converts. The first is even.
struct Half {
    PackedFrame frame;
    int32_t firstRow, endRow;
    bool isVFirst;
    Placement place;
};

void convertTile(const Half& half, int32_t left, int32_t top) {
    const PackedFrame& frame = half.frame;
    const int32_t width = std::min(kTileWidth, frame.width - left);
    const int32_t height = std::min(kTileHeight, half.endRow - top);
    const Placement place = half.place.from(left, top);
    const bool isUpright = place.columnStep == kPixelBytes;  // and needs no tile in between
    // Left uninitialised; just the `width` x `height` part that the loop fills is read later.
    Tile tile;
    Tints tints;
    for (int32_t y = 0; y < height; ++y) {
        // `top` is even, so `y` has the parity of the frame's row, and the tints of an even row
        // also serve the odd one after it.
        if (y % 2 == 0) {
            // `left` is a multiple of 256 and counts for chroma as for luma, since two columns
            // share two bytes. An odd width still needs the whole last pair.
            findTints(&tints, frame.bytes + frame.pairsOffset(top + y) + left, (width + 1) / 2,
                      half.isVFirst);
        }
        uint8_t* out = isUpright ? place.from(0, y).first : reinterpret_cast<uint8_t*>(&tile[y * kTileWidth]);
        tintRow(out, frame.bytes + frame.lumaOffset(top + y) + left, tints, width);
    }
    if (!isUpright) putTurned(place, tile, width, height);
}

void yuvToRgba8888Rows(const Half& half) {
    for (int32_t top = half.firstRow; top < half.endRow; top += kTileHeight) {
        for (int32_t left = 0; left < half.frame.width; left += kTileWidth) convertTile(half, left, top);
    }
}

void* yuvToRgba8888Thread(void* half) {
    yuvToRgba8888Rows(*static_cast<const Half*>(half));
    return nullptr;
}

void yuvToRgba8888TwoThreads(const Placement& place, const PackedFrame& frame, bool isVFirst) {
    // Rounded down to even, so that both halves begin with a chroma row of their own: 7 rows split
    // at 2. Below 4 rows the split is 0 and this thread does it all.
    const int32_t split = frame.height / 2 & ~1;
    Half upper = {frame, 0, split, isVFirst, place};
    pthread_t thread;
    // The thread reads `upper` from this stack frame, so it must be joined before the return.
    const bool isForked = pthread_create(&thread, nullptr, yuvToRgba8888Thread, &upper) == 0;
    // If no thread could be started, this one begins at row 0 and converts the whole frame.
    yuvToRgba8888Rows({frame, isForked ? split : 0, frame.height, isVFirst, place});
    if (isForked) pthread_join(thread, nullptr);
}

}  // namespace

Status drawFrame(const Pixels& bitmap, const PackedFrame& frame, int32_t rotation, bool isVFirst) {
    const bool isTurned = rotation == 90 || rotation == 270;
    // The size before the turn: a bitmap of 1080 x 1920 at 90 degrees needs a frame of 1920 x
    // 1080.
    PackedFrame fitted = {isTurned ? bitmap.height : bitmap.width, isTurned ? bitmap.width : bitmap.height,
                          frame.bytes};
    HeapArray<uint8_t> resized;
    if (fitted.width != frame.width || fitted.height != frame.height) {
        resized = allocate<uint8_t>(fitted.size());
        const Status status = resized ? resizeYuv420spBilinear(resized.get(), fitted, frame) : kOutOfMemory;
        if (status != kOk) return status;
        fitted.bytes = resized.get();
    }
    yuvToRgba8888TwoThreads(placementOf(bitmap, rotation), fitted, isVFirst);
    return kOk;
}

KAV_NATIVE jint Java_kavori_KavoriZelvan3_nativeYuv2Bitmap8888(JNIEnv* env, jclass, jbyteArray yuv,
                                                               jint width, jint height, jobject bitmap,
                                                               jint rotation, jint chromaOrder) {
    // Tested first, because the size of a frame is reckoned from its last row, `height - 1`.
    if (width < 1 || height < 1) return kInvalidArgument;
    const LockedBitmap locked(env, bitmap);
    if (locked.status() != kOk) return locked.status();
    // The frame without bytes serves to find the size: 5 x 3 has 15 bytes of luma and two chroma
    // rows of 6, so the array needs 27.
    const JavaBytes bytes(env, yuv, PackedFrame{width, height, nullptr}.size(), JavaBytes::kRead);
    if (bytes.status() != kOk) return bytes.status();
    return drawFrame(locked.pixels(), {width, height, bytes.data()}, rotation, chromaOrder != 0);
}

}  // namespace bridge
