// Sums over windows along the lines of an image, or over squares, and box means.
//
// A window holds the 2 * radius + 1 samples around its own. Beyond the ends of a row, column or diagonal it
// repeats the first or last sample of that same line. Sums wrap around in the destination's type. Samples are
// kUint8, kUint16, or kInt32 read as unsigned; all images of a call have the same size. A negative radius or
// length gives kInvalidArgument.
#pragma once

#include "image/image.h"

// These names are exported as they are, without the engine's.
#define KAV_PLAIN_SYMBOL(name) __asm__(#name) __attribute__((visibility("default")))

namespace KAV_ENGINE {

struct Pel;

// The samples of a row of the first plane, which stand at multiples of their size.
template <class Sample>
Sample* alignedSamplesOf(const Image* image, int32_t y) {
    return reinterpret_cast<Sample*>(rowOf(image, y));
}

enum class Line { row, column, diagonal, antidiagonal };  // diagonals run down to the right

// For every pair of formats that the functions below know; kUnsupported for others. `dst` is another image
// than `src`.
Status sumLines(Line line, Image* dst, const Image* src, int32_t radius, Pel* pel);

// By the formats of the images. Only squares and diagonals take kInt32 from kUint8.
Status sum_hori(Image* dst, const Image* src, int32_t r, Pel* pel) KAV_PLAIN_SYMBOL(sum_hori);
Status sum_vert(Image* dst, const Image* src, int32_t r, Pel* pel) KAV_PLAIN_SYMBOL(sum_vert);
Status sum_diag(Image* dst, const Image* src, int32_t r) KAV_PLAIN_SYMBOL(sum_diag);
Status sum_anti(Image* dst, const Image* src, int32_t r) KAV_PLAIN_SYMBOL(sum_anti);
// `work` has the format of `dst`.
Status sum_sqre(Image* dst, const Image* src, Image* work, int32_t r, Pel* pel) KAV_PLAIN_SYMBOL(sum_sqre);

// The same for one pair of formats each, whatever the images say.
#define KAV_SUMS_ON_PEL(name) \
    Status name(Image* dst, const Image* src, int32_t r, Pel* pel) KAV_PLAIN_SYMBOL(name)
#define KAV_SUMS(name) Status name(Image* dst, const Image* src, int32_t r) KAV_PLAIN_SYMBOL(name)
#define KAV_SQUARE_SUMS(name) \
    Status name(Image* dst, const Image* src, Image* work, int32_t r, Pel* pel) KAV_PLAIN_SYMBOL(name)
KAV_SUMS_ON_PEL(sum_hori_u8_to_u16);
KAV_SUMS_ON_PEL(sum_hori_u16_to_u16);
KAV_SUMS_ON_PEL(sum_hori_u16_to_u32);
KAV_SUMS_ON_PEL(sum_hori_u32_to_u32);
KAV_SUMS_ON_PEL(sum_vert_u8_to_u16);
KAV_SUMS_ON_PEL(sum_vert_u16_to_u16);
KAV_SUMS_ON_PEL(sum_vert_u16_to_u32);
KAV_SUMS_ON_PEL(sum_vert_u32_to_u32);
KAV_SUMS(sum_diag_u8_to_u16);
KAV_SUMS(sum_diag_u8_to_u32);
KAV_SUMS(sum_diag_u16_to_u16);
KAV_SUMS(sum_diag_u16_to_u32);
KAV_SUMS(sum_diag_u32_to_u32);
KAV_SUMS(sum_anti_u8_to_u16);
KAV_SUMS(sum_anti_u8_to_u32);
KAV_SUMS(sum_anti_u16_to_u16);
KAV_SUMS(sum_anti_u16_to_u32);
KAV_SUMS(sum_anti_u32_to_u32);
KAV_SQUARE_SUMS(sum_sqre_u8_to_u16);
KAV_SQUARE_SUMS(sum_sqre_u8_to_u32);
KAV_SQUARE_SUMS(sum_sqre_u16_to_u16);
KAV_SQUARE_SUMS(sum_sqre_u16_to_u32);
KAV_SQUARE_SUMS(sum_sqre_u32_to_u32);
#undef KAV_SUMS_ON_PEL
#undef KAV_SUMS
#undef KAV_SQUARE_SUMS

// The rounded means down the columns of the rounded means along the rows, over windows of lengthX and lengthY
// samples, or one more when that is even. `work` has the format of `src`. `rowBuffer` has a row of as many
// kUint16 samples as a row of `src` has bytes; for kUint16 images, of one kInt32 sample for each of theirs.
// The 8-bit blurs refuse a lengthY above 127. None looks at the formats.
Status box_blur_u8(Image* dst, const Image* src, Image* work, Image* rowBuffer, int32_t lengthX,
                   int32_t lengthY, Pel* pel) KAV_PLAIN_SYMBOL(box_blur_u8);
Status box_blur_u88(Image* dst, const Image* src, Image* work, Image* rowBuffer, int32_t lengthX,
                    int32_t lengthY, Pel* pel) KAV_PLAIN_SYMBOL(box_blur_u88);
Status box_blur_u16(Image* dst, const Image* src, Image* work, Image* rowBuffer, int32_t lengthX,
                    int32_t lengthY, Pel* pel) KAV_PLAIN_SYMBOL(box_blur_u16);

}  // namespace KAV_ENGINE
