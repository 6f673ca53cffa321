// Writes decoded MCUs as RGB: a whole block at once where there is room, else pixel by pixel.
#include <algorithm>
#include <cstring>

#include "core/numbers.h"
#include "core/wide_vectors.h"
#include "jpeg/decoder/mcu_cells.h"
#include "jpeg/decoder/output.h"
#include "jpeg/rgb565.h"

namespace KAV_ENGINE {

namespace {

// From full-range YCbCr, in Q15.
constexpr int32_t kCrToRed = 45941;
// A factor is multiplied by 32768, so 11272 stands for about 0.344, and a sum of such products
// drops back to whole levels with a shift right by 15.
constexpr int32_t kCbToGreen = 11272;
constexpr int32_t kCrToGreen = 23396;
constexpr int32_t kCbToBlue = 58065;

// Whole blocks take chroma that is not centred and subtract its share here. These are 128 times the exact
// factors, not the rounded ones, so a channel may differ by one level from the conversion of a single pixel.
constexpr int32_t kRedOffset = -5880414;
// Neutral chroma has to leave a sum from 0 to 32767, or the shift would move grey pixels by a
// level. With both samples at 128, green keeps 4437574 - 128 * (11272 + 23396) = 70, red keeps 34
// and blue 13, and all three shift down to 0.
constexpr int32_t kGreenOffset = 4437574;
constexpr int32_t kBlueOffset = -7432307;

// One channel of eight pixels, sums of four, and what else is worked on in vectors.
using Eight = int16_t __attribute__((vector_size(16)));
using Four = int32_t __attribute__((vector_size(16)));
using Bytes = uint8_t __attribute__((vector_size(16)));
using HalfBytes = uint8_t __attribute__((vector_size(8)));
using Seeds = uint32_t __attribute__((vector_size(16)));

// How each format stores one pixel, and eight.
struct Store565 {
    static constexpr int32_t kBytes = 2;
    static constexpr int32_t kRoom = 8;  // columns and rows that a whole block needs

    // Needs nothing from the image, but takes it so that RgbWriter and clear can construct any
    // store in the same way.
    explicit Store565(const Image*) {}
    void pixel(uint8_t* out, int32_t r, int32_t g, int32_t b) const {
        const uint16_t word = packRgb565(r, g, b);
        std::memcpy(out, &word, 2);
    }
    // Expects channels from 0 to 255, since a larger or negative value would spill into its
    // neighbours' bits. For example 255, 128, 0 becomes 31 << 11 | 32 << 5 | 0, which is 0xFC00.
    void eight(uint8_t* out, Eight r, Eight g, Eight b) const {
        const Eight words = r >> 3 << 11 | g >> 2 << 5 | b >> 3;
        std::memcpy(out, &words, 16);
    }
};

struct Store888 {
    static constexpr int32_t kBytes = 3;
    // More than the 8 columns that eight() fills with its 24 bytes. The value also decides which
    // cells near the right and lower edges go pixel by pixel, and since the two paths may round
    // differently, changing it can change the output.
    static constexpr int32_t kRoom = 11;

    // Must be a permutation of 0, 1 and 2, because eight() uses them as indices into an array of
    // three and reads every entry.
    int32_t r, g, b;  // byte positions

    Store888(int32_t r, int32_t g, int32_t b) : r(r), g(g), b(b) {}
    explicit Store888(const Image* image) : Store888(0, 1, 2) {
        if (image->format == kBgr888) std::swap(r, b);
    }
    void pixel(uint8_t* out, int32_t red, int32_t green, int32_t blue) const {
        out[r] = static_cast<uint8_t>(red);
        out[g] = static_cast<uint8_t>(green);
        out[b] = static_cast<uint8_t>(blue);
    }
    void eight(uint8_t* out, Eight red, Eight green, Eight blue) const {
        Eight channels[3];
        channels[r] = red;
        channels[g] = green;
        channels[b] = blue;
        // The channels are put in byte order first, so one fixed shuffle serves RGB and BGR. On a
        // little-endian machine `pairs` holds bytes 0 and 1 of each pixel side by side, and `rest`
        // has byte 2 of each pixel in its even bytes, which the shuffles number 16, 18 and so on
        // up to 30.
        const Bytes pairs = reinterpret_cast<Bytes>(channels[0] | channels[1] << 8);
        const Bytes rest = reinterpret_cast<Bytes>(channels[2]);
        // Sixteen bytes hold five pixels and the first byte of the sixth; `right` goes on with
        // that pixel's other two bytes, 11 and 26.
        const Bytes left =
            __builtin_shufflevector(pairs, rest, 0, 1, 16, 2, 3, 18, 4, 5, 20, 6, 7, 22, 8, 9, 24, 10);
        const Bytes right =
            __builtin_shufflevector(pairs, rest, 11, 26, 12, 13, 28, 14, 15, 30, 0, 0, 0, 0, 0, 0, 0, 0);
        std::memcpy(out, &left, 16);
        // Only 8 bytes are stored, as the zeros in the upper half of `right` are filler and would
        // overwrite what follows the eighth pixel.
        std::memcpy(out + 16, &right, 8);
    }
};

struct Store8888 {
    static constexpr int32_t kBytes = 4;
    static constexpr int32_t kRoom = 8;

    // Byte positions within a pixel, which must be a permutation of 0 to 3 because eight() indexes
    // its channels with them.
    int32_t r = 0, g = 0, b = 0, a = 0;

    Store8888(int32_t r, int32_t g, int32_t b, int32_t a) : r(r), g(g), b(b), a(a) {}
    // The lookup takes its results in the order b, g, r, a, unlike the constructor above.
    explicit Store8888(const Image* image) { ImageUint8888_getUint8888Index(&b, &g, &r, &a, image->format); }
    // Turns byte positions into shifts, which relies on little-endian storage. With r, g, b, a at
    // 2, 1, 0, 3, the colour 0x11, 0x22, 0x33 packs to 0xFF112233 and lies in memory as 33 22 11
    // FF. Alpha is set to 255 for every pixel, cleared ones included.
    uint32_t pack(int32_t red, int32_t green, int32_t blue) const {
        return uint32_t(red) << 8 * r | uint32_t(green) << 8 * g | uint32_t(blue) << 8 * b | 255u << 8 * a;
    }
    void pixel(uint8_t* out, int32_t red, int32_t green, int32_t blue) const {
        const uint32_t word = pack(red, green, blue);
        std::memcpy(out, &word, 4);
    }
    void eight(uint8_t* out, Eight red, Eight green, Eight blue) const {
        Eight channels[4];
        channels[r] = red;
        channels[g] = green;
        channels[b] = blue;
        channels[a] = Eight{} + 255;
        // Joins bytes 0 and 1 of each pixel in one 16-bit lane and bytes 2 and 3 in another;
        // interleaving the lanes of both vectors then gives whole pixels, four to a vector.
        const Eight first = channels[0] | channels[1] << 8;
        const Eight second = channels[2] | channels[3] << 8;
        const Eight left = __builtin_shufflevector(first, second, 0, 8, 1, 9, 2, 10, 3, 11);
        const Eight right = __builtin_shufflevector(first, second, 4, 12, 5, 13, 6, 14, 7, 15);
        std::memcpy(out, &left, 16);
        std::memcpy(out + 16, &right, 16);
    }
};

// The samples beside four pixels, or those that each serve two of them.
template <int32_t shiftX>
Four samplesAt(const uint8_t* row, int32_t x) {
    // With shiftX 1 and x = 4 this starts at sample 2, and columns 4 to 7 get samples 2, 2, 3, 3.
    // Only the samples needed are read, two or four.
    const uint8_t* s = row + (x >> shiftX);
    return shiftX ? Four{s[0], s[0], s[1], s[1]} : Four{s[0], s[1], s[2], s[3]};
}

// Whole levels of the eight sums.
Eight toLevels(const Four (&sums)[2]) {
    // The shift rounds down, also below zero, so -1 becomes level -1 and not 0. Lanes 0, 2, 4 and
    // so on are the low halves of the 32-bit sums on a little-endian machine; the levels must
    // therefore fit in 16 bits.
    return __builtin_shufflevector(reinterpret_cast<Eight>(sums[0] >> 15),
                                   reinterpret_cast<Eight>(sums[1] >> 15), 0, 2, 4, 6, 8, 10, 12, 14);
}

// Clamps each lane to 0 to 255, the range that the stores' shifts and ORs depend on.
Eight toSamples(Eight levels) {
    constexpr Eight kLeast = {};
    constexpr Eight kMost = {255, 255, 255, 255, 255, 255, 255, 255};
    const Eight positive = levels > kLeast ? levels : kLeast;
    return positive < kMost ? positive : kMost;
}

// True only if each entry i is exactly i << 15. The differing bits of all entries are gathered
// with OR, so a single deviating entry makes the result false.
bool isNeutral(const int32_t* curve) {
    int32_t difference = 0;
    for (int32_t i = 0; i < 256; ++i) difference |= curve[i] ^ i << 15;
    return difference == 0;
}

// Writes a block of 8 x 8 pixels. A chroma sample serves 1 << shiftX columns and 1 << shiftY rows. With
// dither, four generators take turns over the columns and each channel gets the whole noise.
template <int32_t shiftX, int32_t shiftY, bool dither, class Store>
Status convertBlock(Image* image, const uint8_t* luma, const uint8_t* cb, const uint8_t* cr, int32_t x,
                    int32_t y, const Store& store, const int32_t* curve, bool neutralCurve,
                    int32_t ditherScale = 0, uint32_t* seeds = nullptr) {
    // The generators live in a local vector during the block and are written back at the end, so
    // the next block continues the noise instead of repeating it. Without dither `seeds` may be
    // null and is not touched.
    Seeds generators = {};
    if constexpr (dither) std::memcpy(&generators, seeds, sizeof(generators));
    uint8_t* out = rowOf(image, y) + x * Store::kBytes;
    const int32_t pitch = image->pitch0;
    // Chroma is worked out once per chroma row and reused for the 1 << shiftY luma rows it serves.
    // The chroma pointers advance by 8 bytes a row even where only four samples of it are used.
    for (int32_t chromaRow = 0; chromaRow < 8 >> shiftY; ++chromaRow) {
        Four toRed[2], toGreen[2], toBlue[2];
        for (int32_t half = 0; half < 2; ++half) {
            const Four u = samplesAt<shiftX>(cb + chromaRow * 8, 4 * half);
            const Four v = samplesAt<shiftX>(cr + chromaRow * 8, 4 * half);
            toRed[half] = kCrToRed * v + kRedOffset;
            toGreen[half] = kGreenOffset - kCbToGreen * u - kCrToGreen * v;
            toBlue[half] = kCbToBlue * u + kBlueOffset;
        }
        for (int32_t row = 0; row < 1 << shiftY; ++row, luma += 8, out += pitch) {
            // The result equals that of the long way: for luma 50 and a chroma sum of -100, both
            // 50 + (-100 >> 15) and ((50 << 15) - 100) >> 15 give 49. Noise adds fractions of a
            // level, which rules this out with dither, even if the caller passes a neutral curve.
            if (neutralCurve && !dither) {
                // Luma is a whole number of levels, so the sums can be rounded before it is added.
                HalfBytes samples;
                std::memcpy(&samples, luma, 8);
                // Widened to signed 16 bits so that adding chroma can go below 0 or above 255
                // until toSamples clamps it.
                const Eight light = __builtin_convertvector(samples, Eight);
                store.eight(out, toSamples(light + toLevels(toRed)), toSamples(light + toLevels(toGreen)),
                            toSamples(light + toLevels(toBlue)));
                continue;
            }
            Four red[2], green[2], blue[2];
            for (int32_t half = 0; half < 2; ++half) {
                const uint8_t* l = luma + 4 * half;
                Four light = {curve[l[0]], curve[l[1]], curve[l[2]], curve[l[3]]};
                if constexpr (dither) {
                    // The top byte of each generator gives noise from 0 to 255 in units of
                    // ditherScale / 32768 of a level. A scale of 40 thus adds at most 10200, about
                    // a third of a level.
                    light += reinterpret_cast<Four>(generators >> 24) * ditherScale;
                    // Steps once for every four pixels, with the multiplication wrapping at 32
                    // bits. Generator 0 therefore serves columns 0 and 4, generator 1 columns 1
                    // and 5, and so on.
                    generators = generators * 69069 + 1;
                }
                red[half] = light + toRed[half];
                green[half] = light + toGreen[half];
                blue[half] = light + toBlue[half];
            }
            store.eight(out, toSamples(toLevels(red)), toSamples(toLevels(green)), toSamples(toLevels(blue)));
        }
    }
    if constexpr (dither) std::memcpy(seeds, &generators, sizeof(generators));
    return kOk;
}

// The whole of a conversion to one format.
template <class Store, bool dither>
class RgbWriter {
  public:
    RgbWriter(Image* image, const Mcu& mcu, const JpegDecRect& rect, const uint8_t* clampTable,
              const int32_t* curve, int32_t ditherLevel, uint32_t* seeds)
        : image_(image),
          mcu_(mcu),
          rect_(rect),
          store_(image),
          clampTable_(clampTable),
          curve_(curve),
          neutralCurve_(curve[64] == 64 << 15),  // the decoder's curves bend everywhere or nowhere
          ditherScale_(4 * ditherLevel),
          seeds_(seeds) {}

    // Takes the pixel path for every cell, since the block path reads only the first block of each
    // chroma component.
    void convertAll() {
        forCells(mcu_, rect_, image_->width, image_->height,
                 [&](const McuCell& cell) { convertPixels(cell.window, 1); });
    }

    // For MCUs with one block of each chroma component.
    void convertFast() {
        forCells(mcu_, rect_, image_->width, image_->height, [&](const McuCell& cell) {
            // Both paths draw on the same seeds when dithering: a block advances all four, single
            // pixels only the first. The order of the cells and the choice of path therefore
            // affect the noise of later pixels.
            if (hasRoom(cell)) return convertCell(cell);
            const JpegDecRect& window = cell.window;
            // Pairs of pixels that share their chroma go together, which decides the order of the noise.
            const bool inPairs = mcu_.cellsX == 2 && mcu_.blockShift > 0 &&
                                 (window.x1 - window.x0) % 2 == 0 && (window.y1 - window.y0) % 2 == 0;
            // Steps of 2 need even sides, as convertPixels does not clip its squares: a window 5
            // wide would have its last square write a sixth column.
            convertPixels(window, inPairs ? 2 : 1);
        });
    }

  private:
    // A whole block is written at once only where all of it belongs to the picture.
    bool hasRoom(const McuCell& cell) const {
        // Requires unreduced 8 x 8 blocks, a cell that starts inside the image, enough room in the
        // image and an end within the MCU's rectangle. In an image 98 wide, a cell at x = 88 has
        // 10 columns left, which is enough for RGB565 but not for RGB888 with its kRoom of 11.
        return mcu_.blockShift == 3 && cell.x >= 0 && cell.y >= 0 && image_->width - cell.x >= Store::kRoom &&
               image_->height - cell.y >= Store::kRoom && cell.x + 8 <= rect_.x1 && cell.y + 8 <= rect_.y1;
    }

    void convertCell(const McuCell& cell) {
        using Convert = Status(Image*, const uint8_t*, const uint8_t*, const uint8_t*, int32_t, int32_t,
                               const Store&, const int32_t*, bool, int32_t, uint32_t*);
        // Indexed by the shifts of the columns and the rows, so cellsX and cellsY must be 1 or 2.
        // Default arguments are not part of the function type, which is why the call passes the
        // dither arguments in every case.
        static constexpr Convert* kBySampling[2][2] = {
            {convertBlock<0, 0, dither, Store>, convertBlock<0, 1, dither, Store>},
            {convertBlock<1, 0, dither, Store>, convertBlock<1, 1, dither, Store>}};
        const int32_t right = mcu_.cellsX - 1;
        const int32_t lower = mcu_.cellsY - 1;
        // A chroma row is 8 bytes, so 32 skips four rows and 4 skips four columns. In an MCU of 2
        // x 2 cells, the lower right one takes luma block 3 and chroma from offset 36, which is
        // row 4, column 4.
        const int32_t chroma = 32 * cell.row + 4 * cell.column;  // where the cell's quarter or half begins
        kBySampling[right][lower](image_, mcu_.blocks[0][cell.row * mcu_.cellsX + cell.column],
                                  mcu_.blocks[1][0] + chroma, mcu_.blocks[2][0] + chroma, cell.x, cell.y,
                                  store_, curve_, neutralCurve_, ditherScale_, seeds_);
    }

    // Goes through squares of `step` pixels; each from left to right, row by row.
    void convertPixels(const JpegDecRect& window, int32_t step) {
        for (int32_t y = window.y0; y < window.y1; y += step) {
            for (int32_t x = window.x0; x < window.x1; x += step) {
                // With a step of 2 the order is upper left, upper right, lower left, lower right.
                // The order matters only for dither, where each pixel draws the next noise value.
                for (int32_t i = 0; i < step * step; ++i) convertPixel(x + i % step, y + i / step);
            }
        }
    }

    void convertPixel(int32_t x, int32_t y) {
        // Samples are addressed from the MCU's corner, which may lie outside the image: with x0 =
        // -3, image column 0 takes MCU column 3.
        const int32_t mcuX = x - rect_.x0;
        const int32_t mcuY = y - rect_.y0;
        const int32_t light = curve_[mcu_.sample(0, mcuX, mcuY)];
        const int32_t u = mcu_.sample(1, mcuX, mcuY) - 128;
        const int32_t v = mcu_.sample(2, mcuX, mcuY) - 128;
        int32_t noise = 0;
        // `seeds_` is read only with dither, so the other formats do not depend on it.
        if constexpr (dither) noise = ditherScale_ * static_cast<int32_t>(nextNoise(seeds_[0]));
        const int32_t red = light + kCrToRed * v + noise;
        // Green gets half the noise here, in keeping with RGB565, where its six bits make steps
        // half as large as those of red and blue. convertBlock differs and adds the whole noise to
        // it.
        const int32_t green = light - kCbToGreen * u - kCrToGreen * v + (noise >> 1);
        const int32_t blue = light + kCbToBlue * u + noise;
        // The table is indexed with negative levels too, so it must point at the entry for 0 and
        // not at the start of its storage. With luma from 0 to 255 levels and no noise, blue is
        // the widest channel and runs from -227 to 480, which leaves 31 levels at the top for
        // noise.
        store_.pixel(rowOf(image_, y) + x * Store::kBytes, clampTable_[red >> 15], clampTable_[green >> 15],
                     clampTable_[blue >> 15]);
    }

    Image* image_;
    // This and `rect_` are references, so the writer must not outlive the MCU and the rectangle it
    // was given. KAV_CONVERT uses it up within a single statement.
    const Mcu& mcu_;
    const JpegDecRect& rect_;
    const Store store_;
    const uint8_t* clampTable_;
    const int32_t* curve_;
    bool neutralCurve_;
    int32_t ditherScale_;
    uint32_t* seeds_;
};

// Does no clipping, so the rectangle must already lie inside the image; an empty one writes
// nothing.
template <class Store>
Status clear(Image* image, const JpegDecRect* rect) {
    const Store store(image);
    for (int32_t y = rect->y0; y < rect->y1; ++y) {
        uint8_t* row = rowOf(image, y);
        for (int32_t x = rect->x0; x < rect->x1; ++x) store.pixel(row + x * Store::kBytes, 0, 0, 0);
    }
    return kOk;
}

}  // namespace

// Defines one ToImage function, `suffix` being its full name. The parameter list must keep
// matching the type in output.h, or this becomes a separate overload and the declared function
// stays undefined. The status is kOk in every case.
#define KAV_CONVERT(suffix, method, Store, dither)                                                      \
    Status suffix(Image* image, uint8_t* const luma[4], uint8_t* const cb[4], uint8_t* const cr[4],     \
                  const JpegDecRect* rect, int32_t h0, int32_t v0, int32_t h1, int32_t v1, int32_t h2,  \
                  int32_t v2, int32_t scale, const uint8_t* clampTable, const int32_t* enhanceCurve,    \
                  int32_t ditherLevel, uint32_t* ditherSeeds) {                                         \
        const Mcu mcu(luma, cb, cr, h0, v0, h1, v1, h2, v2, scale);                                     \
        RgbWriter<Store, dither>(image, mcu, *rect, clampTable, enhanceCurve, ditherLevel, ditherSeeds) \
            .method();                                                                                  \
        return kOk;                                                                                     \
    }

// Dither has no effect on clearing, so both RGB565 members clear alike.
#define KAV_MEMBER(name, Store, dither)                                                 \
    Status JpegDecImageFunc##name##_clearImage(Image* image, const JpegDecRect* rect) { \
        return clear<Store>(image, rect);                                               \
    }                                                                                   \
    KAV_CONVERT(JpegDecImageFunc##name##_toImageAll, convertAll, Store, dither)         \
    KAV_CONVERT(JpegDecImageFunc##name##_toImageFast, convertFast, Store, dither)

// Within a member, the store reads the channel order from the image's format at run time, so
// Rgb888 serves RGB and BGR with the same code.
KAV_MEMBER(Rgb565, Store565, false)
KAV_MEMBER(Rgb565WithDither, Store565, true)
KAV_MEMBER(Rgb888, Store888, false)
KAV_MEMBER(Uint8888, Store8888, false)

Status JpegDecFunc_clearImageRgb565_NEON(Image* image, const JpegDecRect* rect) {
    return clear<Store565>(image, rect);
}

Status JpegDecFunc_clearImageUint8888_NEON(Image* image, const JpegDecRect* rect) {
    return clear<Store8888>(image, rect);
}

// Entry points for a single block, with no check for room. The caller names the byte positions
// itself, and the image's format is not consulted. The curve is tested in full on each call,
// except with dither, where the shortcut is off anyway. `ditherScale` is used as given, whereas
// RgbWriter first multiplies its level by 4.
#define KAV_BLOCK_CONVERTERS(sampling, shiftX, shiftY)                                                      \
    Status JpegDecFunc_##sampling##toImageRgb565_NEON(Image* image, const uint8_t* luma, const uint8_t* cb, \
                                                      const uint8_t* cr, int32_t x, int32_t y,              \
                                                      const int32_t* curve) {                               \
        return convertBlock<shiftX, shiftY, false>(image, luma, cb, cr, x, y, Store565(image), curve,       \
                                                   isNeutral(curve));                                       \
    }                                                                                                       \
    Status JpegDecFunc_##sampling##toImageRgb565WithDither_NEON(                                            \
        Image* image, const uint8_t* luma, const uint8_t* cb, const uint8_t* cr, int32_t x, int32_t y,      \
        const int32_t* curve, int32_t ditherScale, uint32_t ditherSeeds[4]) {                               \
        return convertBlock<shiftX, shiftY, true>(image, luma, cb, cr, x, y, Store565(image), curve, false, \
                                                  ditherScale, ditherSeeds);                                \
    }                                                                                                       \
    Status JpegDecFunc_##sampling##toImageRgb888_NEON(Image* image, const uint8_t* luma, const uint8_t* cb, \
                                                      const uint8_t* cr, int32_t x, int32_t y, uint32_t r,  \
                                                      uint32_t g, uint32_t b, const int32_t* curve) {       \
        return convertBlock<shiftX, shiftY, false>(image, luma, cb, cr, x, y, Store888(r, g, b), curve,     \
                                                   isNeutral(curve));                                       \
    }                                                                                                       \
    Status JpegDecFunc_##sampling##toImageUint8888_NEON(                                                    \
        Image* image, const uint8_t* luma, const uint8_t* cb, const uint8_t* cr, int32_t x, int32_t y,      \
        uint32_t r, uint32_t g, uint32_t b, uint32_t a, const int32_t* curve) {                             \
        return convertBlock<shiftX, shiftY, false>(image, luma, cb, cr, x, y, Store8888(r, g, b, a), curve, \
                                                   isNeutral(curve));                                       \
    }

KAV_BLOCK_CONVERTERS(Yuv444, 0, 0)
KAV_BLOCK_CONVERTERS(Yuv422H, 1, 0)
KAV_BLOCK_CONVERTERS(Yuv422V, 0, 1)
KAV_BLOCK_CONVERTERS(Yuv420, 1, 1)

}  // namespace KAV_ENGINE
