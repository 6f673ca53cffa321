/*
 * Turns raw mosaics into 8-bit luma or 3-byte colour, and colour pictures back into mosaics. The
 * entry points check formats and set up the destination, then hand a sample or store functor to
 * one of three templates, so each pixel loop is written once for several encodings. shrinkGreen
 * averages greens over blocks, demosaic estimates the two colours a pixel lacks, and mosaic keeps
 * one byte of three. The colour order comes from channel(), whose letter positions number the
 * sites of a quad row by row, or for shrinks from a parity flag.
 */
#include "image/bayer.h"

#include <algorithm>

#include "core/heap.h"
#include "image/pixel_access.h"
#include "image/shrink_frame.h"

namespace KAV_ENGINE {
namespace {

// 0 when the pixel at (0, 0) is green, else 1: (x, y) is green exactly when x + y + flag is even.
int32_t orderFlag(ImageFormat format) {
    // The greens of a quad stand at sites 0 and 3 or at 1 and 2, so the first G settles the
    // parity: GRBG gives 0, RGGB gives 1.
    return channel(format, 'G') == 0 ? 0 : 1;
}

// Samples give the raw value of pixel x of a row; `shift` brings the mean to 8 bits. The three encodings also
// differ in which green fills a gap at factor 1 and in how factor 5 samples its block.
struct ByteSample {
    static constexpr bool kFillsPairs = true, kPicksFourOfFive = true;
    int32_t shift = 0;
    int32_t operator()(const uint8_t* row, int32_t x) const { return row[x]; }
};

struct PackedSample {  // the high byte: every fourth is followed by the low bits
    static constexpr bool kFillsPairs = false, kPicksFourOfFive = false;
    int32_t shift = 0;
    // Four pixels take 5 bytes, so one more byte is skipped for each whole group before x: pixel 5
    // is at byte 5 + 1 = 6.
    int32_t operator()(const uint8_t* row, int32_t x) const { return row[x + (x >> 2)]; }
};

struct WordSample {
    static constexpr bool kFillsPairs = true, kPicksFourOfFive = false;
    int32_t shift;
    int32_t operator()(const uint8_t* row, int32_t x) const {
        uint16_t word;
        // Copied rather than read through a uint16_t pointer, so the row may start at any address.
        std::memcpy(&word, row + ptrdiff_t{x} * 2, sizeof word);
        return word;
    }
};

// Keeps a pointer to the source, which must outlive it. Only factor 1 compares a column with the
// image's width, so for larger factors whole blocks have to lie inside the image.
template <class Sample>
class GreenShrinker {
  public:
    GreenShrinker(const Image* source, int32_t left, int32_t factor, int32_t flag, Sample sample)
        : source_(source), left_(left), factor_(factor), flag_(flag), sample_(sample) {}

    // The luma of the block whose top left pixel is (x, y).
    int32_t operator()(int32_t x, int32_t y) const {
        // 0 when the corner is green, 1 when its right neighbour is, so x + g is the first green
        // of row y.
        const int32_t g = greenOffset(x, y);
        switch (factor_) {
            case 1:
                return at(nearestGreen(x, y), y) >> sample_.shift;
            case 2:
                return (at(x + g, y) + at(x + 1 - g, y + 1)) >> 1 >> sample_.shift;
            case 3:
                // The centre is green too, but is left out so that four samples can be divided by
                // a shift.
                if (g == 0) return mean(at(x, y) + at(x + 2, y) + at(x, y + 2) + at(x + 2, y + 2));
                return mean(at(x + 1, y) + at(x, y + 1) + at(x + 2, y + 1) + at(x + 1, y + 2));
            case 4:
                // Uses rows y and y + 2, four of the block's eight greens. Both rows have the same
                // parity, so one g serves them.
                return mean(at(x + g, y) + at(x + g + 2, y) + at(x + g, y + 2) + at(x + g + 2, y + 2));
            case 5:
                if (!Sample::kPicksFourOfFive) return meanOfAll(x, y);
                // One step right and one down keeps the parity, so these four are green like the
                // corner.
                if (g == 0)
                    return mean(at(x + 1, y + 1) + at(x + 3, y + 1) + at(x + 1, y + 3) + at(x + 3, y + 3));
                // The lower pair stands 2 further right, which balances the four about the centre
                // (x + 2, y + 2).
                return mean(at(x, y + 1) + at(x + 2, y + 1) + at(x + 2, y + 3) + at(x + 4, y + 3));
            default:
                return meanOfAll(x, y);
        }
    }

  private:
    int32_t greenOffset(int32_t x, int32_t y) const { return (x + y + flag_) & 1; }
    int32_t at(int32_t x, int32_t y) const { return sample_(rowOf(source_, y), x); }
    int32_t mean(int32_t sumOfFour) const { return sumOfFour >> 2 >> sample_.shift; }

    // The green of the pixel's pair, or its own or the next; at the image's edge the one before.
    int32_t nearestGreen(int32_t x, int32_t y) const {
        // Pairs are counted from the rectangle's left edge, not the image's: with left 3, pixels 3
        // and 4 share the one green between them.
        const int32_t start = Sample::kFillsPairs ? x - (x - left_) % 2 : x;
        const int32_t green = start + greenOffset(start, y);
        // Going back by 2 keeps the parity: in a row of 4 pixels, a green sought at 4 is taken
        // from 2. In an image one pixel wide only 0 is left, whatever its colour.
        return green < source_->width ? green : std::max(green - 2, 0);
    }

    int32_t meanOfAll(int32_t x, int32_t y) const {
        int64_t sum = 0, count = 0;
        for (int32_t row = y; row < y + factor_; ++row) {
            for (int32_t column = x + greenOffset(x, row); column < x + factor_; column += 2, ++count) {
                sum += at(column, row);
            }
        }
        // Needs a factor of 2 or more, which puts a green in each row; at factor 1 a block without
        // green would leave count at 0.
        return static_cast<int32_t>((sum >> sample_.shift) / count);
    }

    const Image* source_;
    int32_t left_, factor_, flag_;
    Sample sample_;
};

// The destination's size decides how much is read: 3 pixels across at factor 4 cover 12 source
// columns from the rectangle's left edge.
template <class Sample>
Status shrinkGreen(Image* destination, const Image* source, const int32_t rect[4], int32_t factor,
                   int32_t flag, Sample sample) {
    const GreenShrinker<Sample> luma(source, rect[kLeft], factor, flag, sample);
    for (int32_t y = 0; y < destination->height; ++y) {
        uint8_t* to = rowOf(destination, y);
        for (int32_t x = 0; x < destination->width; ++x) {
            // The cast keeps the low 8 bits, so the shift must bring the largest sample to 255 or
            // less.
            to[x] = static_cast<uint8_t>(luma(rect[kLeft] + x * factor, rect[kTop] + y * factor));
        }
    }
    return kOk;
}

// Reflects a position at the borders of an image of any size.
int32_t mirrored(int32_t position, int32_t size) {
    const int32_t inside = position < 0 ? -position : position >= size ? 2 * size - 2 - position : position;
    return std::clamp(inside, 0, size - 1);
}

// Estimates red, green and blue of every pixel from its neighbours and stores them in rows of 3 bytes a
// pixel.
template <bool kSmoothsGreen, class Sample, class Store>
void demosaic(Image* destination, const Image* source, Sample sample, Store store) {
    const int32_t width = source->width, height = source->height;
    // A letter's position in the order equals the site computed below: for GRBG red is at 1 and
    // blue at 2.
    const int32_t redSite = channel(source->format, 'R'), blueSite = channel(source->format, 'B');
    for (int32_t y = 0; y < height; ++y) {
        const uint8_t* above = rowOf(source, mirrored(y - 1, height));
        const uint8_t* row = rowOf(source, y);
        const uint8_t* below = rowOf(source, mirrored(y + 1, height));
        uint8_t* to = rowOf(destination, y);
        for (int32_t x = 0; x < width; ++x) {
            const int32_t left = mirrored(x - 1, width), right = mirrored(x + 1, width);
            const int32_t own = sample(row, x);
            const int32_t sides = sample(row, left) + sample(row, right);
            const int32_t upright = sample(above, x) + sample(below, x);
            // The corners are blue around a red site, red around a blue one and green around a
            // green one. At red and blue sites the sides and uprights are green.
            const int32_t corners =
                sample(above, left) + sample(above, right) + sample(below, left) + sample(below, right);
            const int32_t site = y % 2 * 2 + x % 2;
            Rgb colour;
            if (site == redSite) {
                colour = {own, (sides + upright + 2) >> 2, (corners + 2) >> 2};
            } else if (site == blueSite) {
                colour = {(corners + 2) >> 2, (sides + upright + 2) >> 2, own};
            } else {
                // The pixel itself weighs one half and each corner an eighth: 100 among corners of
                // 80 gives (400 + 320 + 4) >> 3 = 90.
                const int32_t green = kSmoothsGreen ? (4 * own + corners + 4) >> 3 : own;
                const int32_t beside = (sides + 1) >> 1, over = (upright + 1) >> 1;
                // Sites 0 and 1 form the quad's upper row, 2 and 3 the lower, so equal halves mean
                // that red lies left and right, and blue above and below.
                const bool betweenReds = site / 2 == redSite / 2;
                colour = betweenReds ? Rgb{beside, green, over} : Rgb{over, green, beside};
            }
            store(to, x, colour);
        }
    }
}

// Gives every destination pixel the byte of the source pixel that its colour names.
template <class Store>
Status mosaic(Image* destination, const Image* source, PixelReader<3> order, Store store) {
    // Clearing the lowest bit leaves whole quads: a 5 x 3 source gives 4 x 2.
    const Status status =
        initResult(destination, source, source->width & ~1, source->height & ~1, destination->format);
    if (failed(status)) return status;
    // Byte offsets by site: green fills all four, then red and blue take theirs, which for RGGB
    // ends as r, g, g, b. The callers check for a mosaic format first, as channel() gives -1 for a
    // letter that is missing.
    int32_t bytes[4] = {order.g, order.g, order.g, order.g};
    bytes[channel(destination->format, 'R')] = order.r;
    bytes[channel(destination->format, 'B')] = order.b;
    for (int32_t y = 0; y < destination->height; ++y) {
        const uint8_t* from = rowOf(source, y);
        uint8_t* to = rowOf(destination, y);
        for (int32_t x = 0; x < destination->width; ++x) {
            store(to, x, from[ptrdiff_t{x} * 3 + bytes[y % 2 * 2 + x % 2]]);
        }
    }
    return kOk;
}

void storeByte(uint8_t* row, int32_t x, int32_t value) {
    row[x] = static_cast<uint8_t>(value);
}

// A scale of 256 moves a byte to the high half of the word; the largest, 255 * 256 = 65280, still
// fits.
template <int32_t kScale>
void storeWord(uint8_t* row, int32_t x, int32_t value) {
    const uint16_t word = static_cast<uint16_t>(value * kScale);
    std::memcpy(row + ptrdiff_t{x} * 2, &word, sizeof word);
}

}  // namespace

// The two encodings of bytes find a wrong format when the destination is initialised already.
Status ImageBayer8_toYUint8Shrink(Image* destination, const Image* source, const int32_t rect[4],
                                  int32_t factor) {
    const Status status = initShrunk(destination, source, rect, factor);
    if (failed(status)) return status;
    if (!Image_isBayer8(source->format)) return kInvalidArgument;
    return shrinkGreen(destination, source, rect, factor, orderFlag(source->format), ByteSample());
}

Status ImageBayer10M8L2Packed_toYUint8Shrink(Image* destination, const Image* source, const int32_t rect[4],
                                             int32_t factor) {
    const Status status = initShrunk(destination, source, rect, factor);
    if (failed(status)) return status;
    if (!Image_isBayer10M8L2Packed(source->format)) return kInvalidArgument;
    return shrinkGreen(destination, source, rect, factor, orderFlag(source->format), PackedSample());
}

// The parameter orderFlag hides the function of that name. It and the shift are used as given and
// not compared here with the source's format.
Status ImageBayerUnpacked_toYUint8Shrink(Image* destination, const Image* source, const int32_t rect[4],
                                         int32_t factor, int32_t orderFlag, int32_t shift) {
    const Status status = initShrunk(destination, source, rect, factor);
    if (failed(status)) return status;
    return shrinkGreen(destination, source, rect, factor, orderFlag, WordSample{shift});
}

Status ImageBayer10Unpacked_toYUint8Shrink(Image* destination, const Image* source, const int32_t rect[4],
                                           int32_t factor) {
    if (!source || !Image_isBayer10Unpacked(source->format)) return kInvalidArgument;
    // Drops the bits beyond 8, so 1023 becomes 255; the 12-bit and 16-bit versions drop 4 and 8 in
    // the same way.
    return ImageBayerUnpacked_toYUint8Shrink(destination, source, rect, factor, orderFlag(source->format), 2);
}

Status ImageBayer12Unpacked_toYUint8Shrink(Image* destination, const Image* source, const int32_t rect[4],
                                           int32_t factor) {
    if (!source || !Image_isBayer12Unpacked(source->format)) return kInvalidArgument;
    return ImageBayerUnpacked_toYUint8Shrink(destination, source, rect, factor, orderFlag(source->format), 4);
}

Status ImageBayer16_toYUint8Shrink(Image* destination, const Image* source, const int32_t rect[4],
                                   int32_t factor) {
    if (!source || !Image_isBayer16(source->format)) return kInvalidArgument;
    return ImageBayerUnpacked_toYUint8Shrink(destination, source, rect, factor, orderFlag(source->format), 8);
}

// Neutral settings: 1 << 15 is 1.0 in Q15, so there is no black level, the gains are one and the
// matrix is the identity.
Status ImageBayer16ConvParam_init(ImageBayer16ConvParam* param) {
    constexpr int32_t kOne = 1 << 15;
    *param = {{0, 0, 0}, {kOne, kOne, kOne}, {kOne, kOne, kOne}, {kOne, 0, 0, 0, kOne, 0, 0, 0, kOne}};
    return kOk;
}

Status ImageBayer16_toRgb888WithParam(Image* destination, const Image* source,
                                      const ImageBayer16ConvParam* param) {
    if (!Image_isBayerUnpacked(source->format)) return kInvalidArgument;
    ImageBayer16ConvParam settings;
    ImageBayer16ConvParam_init(&settings);
    if (param) settings = *param;
    const Status status = initResult(destination, source, source->width, source->height, kRgb888);
    if (failed(status)) return status;

    // Black level and gain by raw value, for red, green and blue, on a scale of 10 bits.
    const int32_t levels = Image_isBayer10Unpacked(source->format)   ? 1024
                           : Image_isBayer12Unpacked(source->format) ? 4096
                                                                     : 65536;
    // One table for each colour, end to end. The destination is already initialised by now and
    // stays so when this fails.
    HeapBlock<int32_t> tables(destination->heap, 3 * levels);
    if (!tables) return kOutOfMemory;
    constexpr int64_t kMost = 1 << 30;  // the sums of the matrix stay within 64 bits
    for (int32_t colour = 0; colour < 3; ++colour) {
        for (int32_t raw = 0; raw < levels; ++raw) {
            // A black level of 64 raw units is stored as 64 << 15. Samples below it give a
            // negative level, which with a positive gain ends as 0.
            const int64_t level = raw - int64_t{settings.blackLevel[colour] >> 15};
            const int64_t amplified = std::max<int64_t>((settings.gain[colour] * level) >> 15, 0);
            // Brings all depths to one scale: at neutral settings raw 2048 of a 12-bit image gives
            // (2048 << 10) / 4096 = 512.
            tables[colour * levels + raw] = static_cast<int32_t>(std::min((amplified << 10) / levels, kMost));
        }
    }

    const int32_t *red = tables.get(), *green = red + levels, *blue = green + levels;
    demosaic<true>(destination, source, WordSample(), [&](uint8_t* row, int32_t x, Rgb raw) {
        // A word can hold more than its format's 10 or 12 bits. The limit keeps such a value
        // inside its own colour's table: 5000 in a 10-bit image reads entry 1023.
        const int64_t r = red[std::min(raw.r, levels - 1)], g = green[std::min(raw.g, levels - 1)],
                      b = blue[std::min(raw.b, levels - 1)];
        for (int32_t i = 0; i < 3; ++i) {
            const int32_t* factors = settings.matrix + 3 * i;
            // 15 of the bits undo the Q15 factors and 2 lead from 10 bits to 8: 1023 * 32768 >> 17
            // is 255. Gains and factors can still take the result outside a byte, hence the clamp.
            const int64_t mixed = (factors[0] * r + factors[1] * g + factors[2] * b) >> 17;
            row[ptrdiff_t{x} * 3 + i] = static_cast<uint8_t>(std::clamp<int64_t>(mixed, 0, 255));
        }
    });
    return kOk;
}

Status ImageBayer16_toRgb888(Image* destination, const Image* source) {
    return ImageBayer16_toRgb888WithParam(destination, source, nullptr);
}

Status ImageBayer8_toRgb888(Image* destination, const Image* source) {
    if (!Image_isBayer8(source->format)) return kInvalidArgument;
    // A destination that already has storage, the source's size and a 3-byte format is written as
    // it stands, without a new initialisation.
    const bool fits = destination->plane0 && destination->width == source->width &&
                      destination->height == source->height &&
                      (destination->format == kRgb888 || destination->format == kBgr888);
    if (!fits) {
        const Status status = initResult(destination, source, source->width, source->height, kRgb888);
        if (failed(status)) return status;
    }
    // Green sites keep their own sample here, while the 16-bit path blends in the corners.
    demosaic<false>(destination, source, ByteSample(), Rgb888Writer());
    return kOk;
}

Status ImageRgb888_toBayer8(Image* destination, const Image* source) {
    if (!Image_isBayer8(destination->format)) return kInvalidArgument;
    return mosaic(destination, source, rgb888Reader(source), storeByte);
}

Status ImageRgb888_toBayer16(Image* destination, const Image* source) {
    if (!Image_isBayer16(destination->format)) return kInvalidArgument;
    return mosaic(destination, source, rgb888Reader(source), storeWord<1>);
}

Status ImageYuv444Interleaved_toBayer8(Image* destination, const Image* source) {
    if (!Image_isBayer8(destination->format)) return kInvalidArgument;
    // The bytes are taken at fixed offsets without conversion, so the mosaic holds YUV components
    // at its colour sites.
    return mosaic(destination, source, kRedFirst, storeByte);
}

Status Image_conv_Rgb888ToBayer16(Image* destination, const Image* source) {
    if (!Image_isBayer16(destination->format)) return kInvalidArgument;
    // Spreads bytes over the range of 16 bits: 200 is stored as 51200, where ImageRgb888_toBayer16
    // stores 200.
    return mosaic(destination, source, kRedFirst, storeWord<256>);
}

}  // namespace KAV_ENGINE
