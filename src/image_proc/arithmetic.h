// Arithmetic on the samples of images.
//
// The formats of the destination and of the first source choose the way; a pair that is not listed gives
// kInvalidArgument. "8", "16", "32" and "float" stand for kUint8, kUint16, kInt32 and kFloat on both sides,
// "32 from 8" for a kInt32 destination of kUint8 sources. A second source is read like the first, whatever
// its format says, and needs none; narrower pixels, and for the colour distance too few chroma pairs, give
// kInvalidArgument. Results keep their low bits unless they are said to be clamped.
//
// The area is the destination's, and the sources must cover it. The destination may be one of them. Nothing
// is allocated, and `proc` may be null. Most ways run on the calling thread; image_proc.h lists the others.
#pragma once

#include "image_proc/image_proc.h"

namespace KAV_ENGINE {

// 32, float, 32 from 8, 8 from 32.
Status ImageProc_abs(ImageProc* proc, Image* dst, const Image* src) KAV_SYMBOL(ImageProc_abs);

// 8, 32, float, 32 from 8; sub and abssub also 16. 4:2:0 semi-planar sources give their luma to a destination
// of their own format or of kUint8 - but abssub into kUint8 gives their colour distance. Differences of 8-bit
// and 16-bit samples are clamped at 0.
Status ImageProc_add(ImageProc* proc, Image* dst, const Image* a, const Image* b) KAV_SYMBOL(ImageProc_add);
Status ImageProc_sub(ImageProc* proc, Image* dst, const Image* a, const Image* b) KAV_SYMBOL(ImageProc_sub);
Status ImageProc_abssub(ImageProc* proc, Image* dst, const Image* a, const Image* b)
    KAV_SYMBOL(ImageProc_abssub);

// 8, 16 (clamped), 32, float, 32 from 8.
Status ImageProc_mul(ImageProc* proc, Image* dst, const Image* a, const Image* b) KAV_SYMBOL(ImageProc_mul);
// 32 (truncated; 0 where b is 0), float.
Status ImageProc_div(ImageProc* proc, Image* dst, const Image* a, const Image* b) KAV_SYMBOL(ImageProc_div);
// Adds a * b to dst. Float.
Status ImageProc_mla(ImageProc* proc, Image* dst, const Image* a, const Image* b) KAV_SYMBOL(ImageProc_mla);

// 8, 32, float, 32 from 8; min also 16. Where either is not a number, the result is b.
Status ImageProc_max(ImageProc* proc, Image* dst, const Image* a, const Image* b) KAV_SYMBOL(ImageProc_max);
Status ImageProc_min(ImageProc* proc, Image* dst, const Image* a, const Image* b) KAV_SYMBOL(ImageProc_min);

// With one number in place of b, on the calling thread: 8, 16, 32, float, 32 from 8. n_subr is x - src, and
// has no 16. For integers, x is truncated after a tiny lift, so -2.0 counts as -1. Differences and products
// of 8 and 16 bits are clamped, and so are sums of 8 bits.
Status ImageProc_n_add(ImageProc* proc, Image* dst, const Image* src, float x) KAV_SYMBOL(ImageProc_n_add);
Status ImageProc_n_sub(ImageProc* proc, Image* dst, const Image* src, float x) KAV_SYMBOL(ImageProc_n_sub);
Status ImageProc_n_subr(ImageProc* proc, Image* dst, const Image* src, float x) KAV_SYMBOL(ImageProc_n_subr);
Status ImageProc_n_mul(ImageProc* proc, Image* dst, const Image* src, float x) KAV_SYMBOL(ImageProc_n_mul);
Status ImageProc_n_max(ImageProc* proc, Image* dst, const Image* src, float x) KAV_SYMBOL(ImageProc_n_max);
Status ImageProc_n_min(ImageProc* proc, Image* dst, const Image* src, float x) KAV_SYMBOL(ImageProc_n_min);

// Shifts right, keeping the sign, or for negative `bits` left. Any two of 8, 16 and 32 but 32 from 16; 16 and
// 32 also from the luma of a 4:2:0 semi-planar image.
Status ImageProc_n_shift(ImageProc* proc, Image* dst, const Image* src, int32_t bits)
    KAV_SYMBOL(ImageProc_n_shift);

}  // namespace KAV_ENGINE
