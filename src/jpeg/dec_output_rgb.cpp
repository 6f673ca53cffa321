// Writes decoded MCUs as RGB: a whole block at once where there is room, else pixel by pixel.
#include <algorithm>
#include <cstring>

#include "core/numbers.h"
#include "jpeg/dec_output.h"
#include "jpeg/mcu_cells.h"
#include "jpeg/rgb565.h"

namespace KAV_ENGINE {

namespace {

// From full-range YCbCr, in Q15.
constexpr int32_t kCrToRed = 45941;
constexpr int32_t kCbToGreen = 11272;
constexpr int32_t kCrToGreen = 23396;
constexpr int32_t kCbToBlue = 58065;

// Whole blocks take chroma that is not centred and subtract its share here. These are 128 times the exact
// factors, not the rounded ones, so a channel may differ by one level from the conversion of a single pixel.
constexpr int32_t kRedOffset = -5880414;
// Positive, unlike the other two, because green subtracts both of its chroma products.
constexpr int32_t kGreenOffset = 4437574;
// With neutral chroma of 128 the products and offsets nearly cancel: 34 is left for red, 70 for
// green and 13 for blue, where one level is 32768. None is negative, so the shift that rounds down
// cannot lower a grey by a level.
constexpr int32_t kBlueOffset = -7432307;

// Four pixels at a time.
using Lanes = int32_t __attribute__((vector_size(16)));
using Bytes = uint8_t __attribute__((vector_size(16)));
using Seeds = uint32_t __attribute__((vector_size(16)));

// How each format stores one pixel, and four.
struct Store565 {
    static constexpr int32_t kBytes = 2;
    static constexpr int32_t kRoom = 8;  // columns and rows that a whole block needs

    // The layout is fixed, so the image is not consulted; the parameter gives all stores the same
    // constructor.
    explicit Store565(const Image*) {}
    void pixel(uint8_t* out, int32_t r, int32_t g, int32_t b) const {
        const uint16_t word = packRgb565(r, g, b);
        std::memcpy(out, &word, 2);
    }
    void four(uint8_t* out, Lanes r, Lanes g, Lanes b) const {
        // Red keeps 5 bits, green 6 and blue 5. For (200, 100, 50) that is 25 << 11 | 25 << 5 | 6
        // = 52006. The channels must already lie in 0 to 255, or they would spill into their
        // neighbours.
        const Lanes words = r >> 3 << 11 | g >> 2 << 5 | b >> 3;
        for (int32_t i = 0; i < 4; ++i) {
            const uint16_t word = static_cast<uint16_t>(words[i]);
            std::memcpy(out + 2 * i, &word, 2);
        }
    }
};

struct Store888 {
    static constexpr int32_t kBytes = 3;
    // A block that begins only 8 to 10 pixels before the right or lower edge of the image is
    // therefore written pixel by pixel in this format, while the other two still take it whole.
    static constexpr int32_t kRoom = 11;

    int32_t r, g, b;  // byte positions

    Store888(int32_t r, int32_t g, int32_t b) : r(r), g(g), b(b) {}
    // Starts from the order red, green, blue; for kBgr888 red moves to byte 2 and blue to byte 0.
    explicit Store888(const Image* image) : Store888(0, 1, 2) {
        if (image->format == kBgr888) std::swap(r, b);
    }
    void pixel(uint8_t* out, int32_t red, int32_t green, int32_t blue) const {
        out[r] = static_cast<uint8_t>(red);
        out[g] = static_cast<uint8_t>(green);
        out[b] = static_cast<uint8_t>(blue);
    }
    void four(uint8_t* out, Lanes red, Lanes green, Lanes blue) const {
        // Builds one little-endian word for each pixel, in which a channel at byte position p is
        // shifted by 8 * p. The positions are 0 to 2, so the highest byte stays zero.
        const Lanes words = red << 8 * r | green << 8 * g | blue << 8 * b;
        Bytes bytes;
        std::memcpy(&bytes, &words, 16);
        // Drop the fourth byte of each word.
        bytes = __builtin_shufflevector(bytes, bytes, 0, 1, 2, 4, 5, 6, 8, 9, 10, 12, 13, 14, 0, 0, 0, 0);
        const Lanes packed = reinterpret_cast<Lanes>(bytes);
        // Only 12 of the 16 bytes are stored, so the pixel after these four is not touched. The
        // copy goes through memcpy because a pixel of three bytes need not begin at an aligned
        // address.
        for (int32_t i = 0; i < 3; ++i) {
            const int32_t word = packed[i];
            std::memcpy(out + 4 * i, &word, 4);
        }
    }
};

struct Store8888 {
    static constexpr int32_t kBytes = 4;
    static constexpr int32_t kRoom = 8;

    int32_t r = 0, g = 0, b = 0, a = 0;

    Store8888(int32_t r, int32_t g, int32_t b, int32_t a) : r(r), g(g), b(b), a(a) {}
    // The index function takes its outputs in the order b, g, r, a, not in the order of the
    // fields.
    explicit Store8888(const Image* image) { ImageUint8888_getUint8888Index(&b, &g, &r, &a, image->format); }
    uint32_t pack(int32_t red, int32_t green, int32_t blue) const {
        // Alpha is 255, so each pixel is opaque, black from a clear included. The shifts are done
        // unsigned because a channel in the top byte may not fit a signed int.
        return uint32_t(red) << 8 * r | uint32_t(green) << 8 * g | uint32_t(blue) << 8 * b | 255u << 8 * a;
    }
    void pixel(uint8_t* out, int32_t red, int32_t green, int32_t blue) const {
        const uint32_t word = pack(red, green, blue);
        std::memcpy(out, &word, 4);
    }
    void four(uint8_t* out, Lanes red, Lanes green, Lanes blue) const {
        const Lanes words =
            red << 8 * r | green << 8 * g | blue << 8 * b | static_cast<int32_t>(255u << 8 * a);
        std::memcpy(out, &words, 16);
    }
};

// The samples beside four pixels, or those that each serve two of them.
template <int32_t shiftX>
Lanes samplesAt(const uint8_t* row, int32_t x) {
    // With shiftX = 1 and x = 4 this starts at sample 2 and gives samples 2, 2, 3, 3; with shiftX
    // = 0 it gives 4, 5, 6, 7.
    const uint8_t* s = row + (x >> shiftX);
    return shiftX ? Lanes{s[0], s[0], s[1], s[1]} : Lanes{s[0], s[1], s[2], s[3]};
}

// Turns Q15 sums into bytes. The shift rounds down, and the comparisons choose lane by lane, so -1
// becomes 0 and 300 becomes 255. This does for whole blocks what the clamp table does for single
// pixels.
Lanes toSample(Lanes sum) {
    constexpr Lanes kLeast = {0, 0, 0, 0};
    constexpr Lanes kMost = {255, 255, 255, 255};
    const Lanes value = sum >> 15;
    const Lanes positive = value > kLeast ? value : kLeast;
    return positive < kMost ? positive : kMost;
}

// Writes a block of 8 x 8 pixels. A chroma sample serves 1 << shiftX columns and 1 << shiftY rows. With
// dither, four generators take turns over the columns and each channel gets the whole noise.
template <int32_t shiftX, int32_t shiftY, bool dither, class Store>
Status convertBlock(Image* image, const uint8_t* luma, const uint8_t* cb, const uint8_t* cr, int32_t x,
                    int32_t y, Store store, const int32_t* curve, int32_t ditherScale = 0,
                    uint32_t* seeds = nullptr) {
    // The generators are worked on as a local vector and copied back at the end, so the noise runs
    // on from one block into the next instead of repeating.
    Seeds generators = {};
    if constexpr (dither) std::memcpy(&generators, seeds, sizeof(generators));
    uint8_t* out = rowOf(image, y) + x * Store::kBytes;
    const int32_t pitch = image->pitch0;
    // The two row loops together give 8 rows: 8 times 1, or 4 times 2 where rows share chroma. The
    // chroma terms are worked out once for each chroma row and reused for the rows it serves.
    for (int32_t chromaRow = 0; chromaRow < 8 >> shiftY; ++chromaRow) {
        Lanes toRed[2], toGreen[2], toBlue[2];
        for (int32_t half = 0; half < 2; ++half) {
            // Chroma rows are always 8 samples apart, even when the block uses only 4 samples of
            // each; the other 4 belong to the neighbouring cell.
            const Lanes u = samplesAt<shiftX>(cb + chromaRow * 8, 4 * half);
            const Lanes v = samplesAt<shiftX>(cr + chromaRow * 8, 4 * half);
            toRed[half] = kCrToRed * v + kRedOffset;
            toGreen[half] = kGreenOffset - kCbToGreen * u - kCrToGreen * v;
            toBlue[half] = kCbToBlue * u + kBlueOffset;
        }
        for (int32_t row = 0; row < 1 << shiftY; ++row) {
            for (int32_t half = 0; half < 2; ++half) {
                Lanes light = {curve[luma[0]], curve[luma[1]], curve[luma[2]], curve[luma[3]]};
                if constexpr (dither) {
                    // The top 8 bits give noise from 0 to 255; the low bits of such a generator
                    // repeat after short periods. With a ditherScale of 128 the most that is added
                    // is 255 * 128 = 32640, just under one level of 32768.
                    const Seeds noise = generators >> 24;
                    for (int32_t i = 0; i < 4; ++i) light[i] += static_cast<int32_t>(noise[i]) * ditherScale;
                    // Unsigned arithmetic, so the product wraps at 32 bits as the generator needs.
                    generators = generators * 69069 + 1;
                }
                // The noise is already in `light`, which is why all three channels get the same
                // amount.
                store.four(out + 4 * half * Store::kBytes, toSample(light + toRed[half]),
                           toSample(light + toGreen[half]), toSample(light + toBlue[half]));
                // Luma samples lie without gaps, 64 to a block, so the pointer simply runs on
                // while `out` moves by the image's pitch.
                luma += 4;
            }
            out += pitch;
        }
    }
    if constexpr (dither) std::memcpy(seeds, &generators, sizeof(generators));
    return kOk;
}

// The whole of a conversion to one format.
template <class Store, bool dither>
class RgbWriter {
  public:
    // Keeps references to `mcu` and `rect`, so both must outlive the writer. `seeds` is used only
    // by the writers with dither.
    RgbWriter(Image* image, const Mcu& mcu, const JpegDecRect& rect, const uint8_t* clampTable,
              const int32_t* curve, int32_t ditherLevel, uint32_t* seeds)
        : image_(image),
          mcu_(mcu),
          rect_(rect),
          store_(image),
          clampTable_(clampTable),
          curve_(curve),
          ditherScale_(4 * ditherLevel),
          seeds_(seeds) {}

    // Works for any sampling because each pixel looks up its own chroma through Mcu::sample;
    // nothing is shared between neighbours.
    void convertAll() {
        forCells(mcu_, rect_, image_->width, image_->height,
                 [&](const McuCell& cell) { convertPixels(cell.window, 1); });
    }

    // For MCUs with one block of each chroma component.
    void convertFast() {
        forCells(mcu_, rect_, image_->width, image_->height, [&](const McuCell& cell) {
            // Cells at the edge of the image, cells cut off by the rectangle and cells of reduced
            // scale fall through to the pixel loop.
            if (hasRoom(cell)) return convertCell(cell);
            const JpegDecRect& window = cell.window;
            // Pairs of pixels that share their chroma go together, which decides the order of the noise.
            const bool inPairs = mcu_.cellsX == 2 && mcu_.blockShift > 0 &&
                                 (window.x1 - window.x0) % 2 == 0 && (window.y1 - window.y0) % 2 == 0;
            // The window must have even sides for a step of 2, since convertPixels writes whole
            // squares and would run past an odd edge.
            convertPixels(window, inPairs ? 2 : 1);
        });
    }

  private:
    // A whole block is written at once only where all of it belongs to the picture.
    bool hasRoom(const McuCell& cell) const {
        // A blockShift of 3 means blocks of full size, the only ones convertBlock can write. The
        // room is measured to the edges of the image, and the last two tests keep the block within
        // the MCU's rectangle. In an image 100 wide, a cell at x = 90 has 10 columns left: enough
        // for Store565 and Store8888, too few for Store888.
        return mcu_.blockShift == 3 && cell.x >= 0 && cell.y >= 0 && image_->width - cell.x >= Store::kRoom &&
               image_->height - cell.y >= Store::kRoom && cell.x + 8 <= rect_.x1 && cell.y + 8 <= rect_.y1;
    }

    void convertCell(const McuCell& cell) {
        constexpr auto kConverters = [] {
            using Convert = Status(Image*, const uint8_t*, const uint8_t*, const uint8_t*, int32_t, int32_t,
                                   Store, const int32_t*, int32_t, uint32_t*);
            // The struct is there because a function cannot return a bare array.
            struct {
                Convert* bySampling[2][2];
            } table = {{{convertBlock<0, 0, dither, Store>, convertBlock<0, 1, dither, Store>},
                        {convertBlock<1, 0, dither, Store>, convertBlock<1, 1, dither, Store>}}};
            return table;
        }();
        // These serve as table indices, so cellsX and cellsY must be 1 or 2 here. Two cells side
        // by side mean that a chroma sample serves two columns, which is shiftX = 1; the same
        // holds for rows and shiftY.
        const int32_t right = mcu_.cellsX - 1;
        const int32_t lower = mcu_.cellsY - 1;
        // The lower half begins 4 rows of 8 samples down, the right half 4 samples along. The
        // lower right cell of a 2 x 2 MCU therefore starts at 32 + 4 = 36. With one cell in a
        // direction, its row or column is 0 and nothing is added.
        const int32_t chroma = 32 * cell.row + 4 * cell.column;  // where the cell's quarter or half begins
        kConverters.bySampling[right][lower](image_, mcu_.blocks[0][cell.row * mcu_.cellsX + cell.column],
                                             mcu_.blocks[1][0] + chroma, mcu_.blocks[2][0] + chroma, cell.x,
                                             cell.y, store_, curve_, ditherScale_, seeds_);
    }

    // Goes through squares of `step` pixels; each from left to right, row by row.
    void convertPixels(const JpegDecRect& window, int32_t step) {
        for (int32_t y = window.y0; y < window.y1; y += step) {
            for (int32_t x = window.x0; x < window.x1; x += step) {
                // With a step of 2 the order is upper left, upper right, lower left, lower right.
                // The order matters only with dither, where each pixel takes the next noise value.
                for (int32_t i = 0; i < step * step; ++i) convertPixel(x + i % step, y + i / step);
            }
        }
    }

    void convertPixel(int32_t x, int32_t y) {
        // Measured from the MCU's own corner, which may lie outside the image, so a cut-off MCU
        // still finds the right samples.
        const int32_t mcuX = x - rect_.x0;
        const int32_t mcuY = y - rect_.y0;
        const int32_t light = curve_[mcu_.sample(0, mcuX, mcuY)];
        // Chroma is centred here, so this path needs none of the offsets that whole blocks use.
        const int32_t u = mcu_.sample(1, mcuX, mcuY) - 128;
        const int32_t v = mcu_.sample(2, mcuX, mcuY) - 128;
        int32_t noise = 0;
        // Draws from the first seed alone, one value for each pixel, while whole blocks advance
        // all four. The noise of a pixel thus depends on which path the earlier cells took.
        if constexpr (dither) noise = ditherScale_ * static_cast<int32_t>(nextNoise(seeds_[0]));
        const int32_t red = light + kCrToRed * v + noise;
        // Green gets half the noise because Rgb565 stores it with 6 bits: its steps are 4 levels,
        // those of red and blue 8. Whole blocks do not make this difference.
        const int32_t green = light - kCbToGreen * u - kCrToGreen * v + (noise >> 1);
        const int32_t blue = light + kCbToBlue * u + noise;
        // The table stands in for a comparison, and its pointer must allow negative indices. If
        // the curve gives 255 in Q15 and v is 127, red is (8355840 + 5834507) >> 15 = 433; with a
        // light of 0 and u = -128, blue is -227.
        store_.pixel(rowOf(image_, y) + x * Store::kBytes, clampTable_[red >> 15], clampTable_[green >> 15],
                     clampTable_[blue >> 15]);
    }

    Image* image_;
    const Mcu& mcu_;
    const JpegDecRect& rect_;
    const Store store_;
    const uint8_t* clampTable_;
    const int32_t* curve_;
    // Four times the level given to the image converters; both paths multiply their noise by it.
    int32_t ditherScale_;
    uint32_t* seeds_;
};

template <class Store>
Status clear(Image* image, const JpegDecRect* rect) {
    // There is no clipping, so the rectangle must lie inside the image; an empty one writes
    // nothing. Going through the store keeps the alpha of four-byte formats at 255.
    const Store store(image);
    for (int32_t y = rect->y0; y < rect->y1; ++y) {
        uint8_t* row = rowOf(image, y);
        for (int32_t x = rect->x0; x < rect->x1; ++x) store.pixel(row + x * Store::kBytes, 0, 0, 0);
    }
    return kOk;
}

}  // namespace

// `suffix` is the full name of the function. The Mcu is a local of that function and so outlives
// the temporary writer that refers to it.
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

// Gives a format its three functions, all built on the same Store, so clearing and converting
// agree on the layout.
#define KAV_MEMBER(name, Store, dither)                                                 \
    Status JpegDecImageFunc##name##_clearImage(Image* image, const JpegDecRect* rect) { \
        return clear<Store>(image, rect);                                               \
    }                                                                                   \
    KAV_CONVERT(JpegDecImageFunc##name##_toImageAll, convertAll, Store, dither)         \
    KAV_CONVERT(JpegDecImageFunc##name##_toImageFast, convertFast, Store, dither)

// The dithered format shares its store with the plain one, so both clear to the same black without
// noise.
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

// These take a block straight to convertBlock without the tests of hasRoom, so the caller must
// make sure that it fits. The channel positions come from the caller, not from the image's format.
// ditherScale is used as it stands, not multiplied by 4, and the four seeds are advanced in place.
#define KAV_BLOCK_CONVERTERS(sampling, shiftX, shiftY)                                                       \
    Status JpegDecFunc_##sampling##toImageRgb565_NEON(Image* image, const uint8_t* luma, const uint8_t* cb,  \
                                                      const uint8_t* cr, int32_t x, int32_t y,               \
                                                      const int32_t* curve) {                                \
        return convertBlock<shiftX, shiftY, false>(image, luma, cb, cr, x, y, Store565(image), curve);       \
    }                                                                                                        \
    Status JpegDecFunc_##sampling##toImageRgb565WithDither_NEON(                                             \
        Image* image, const uint8_t* luma, const uint8_t* cb, const uint8_t* cr, int32_t x, int32_t y,       \
        const int32_t* curve, int32_t ditherScale, uint32_t ditherSeeds[4]) {                                \
        return convertBlock<shiftX, shiftY, true>(image, luma, cb, cr, x, y, Store565(image), curve,         \
                                                  ditherScale, ditherSeeds);                                 \
    }                                                                                                        \
    Status JpegDecFunc_##sampling##toImageRgb888_NEON(Image* image, const uint8_t* luma, const uint8_t* cb,  \
                                                      const uint8_t* cr, int32_t x, int32_t y, uint32_t r,   \
                                                      uint32_t g, uint32_t b, const int32_t* curve) {        \
        return convertBlock<shiftX, shiftY, false>(image, luma, cb, cr, x, y, Store888(r, g, b), curve);     \
    }                                                                                                        \
    Status JpegDecFunc_##sampling##toImageUint8888_NEON(                                                     \
        Image* image, const uint8_t* luma, const uint8_t* cb, const uint8_t* cr, int32_t x, int32_t y,       \
        uint32_t r, uint32_t g, uint32_t b, uint32_t a, const int32_t* curve) {                              \
        return convertBlock<shiftX, shiftY, false>(image, luma, cb, cr, x, y, Store8888(r, g, b, a), curve); \
    }

// The shifts say what shares a chroma sample: two columns for Yuv422H, two rows for Yuv422V, and
// both for Yuv420, whose block reads 4 x 4 samples of each chroma component.
KAV_BLOCK_CONVERTERS(Yuv444, 0, 0)
KAV_BLOCK_CONVERTERS(Yuv422H, 1, 0)
KAV_BLOCK_CONVERTERS(Yuv422V, 0, 1)
KAV_BLOCK_CONVERTERS(Yuv420, 1, 1)

}  // namespace KAV_ENGINE
