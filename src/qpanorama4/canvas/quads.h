// Drawing, rendering and blending a quadrilateral of a source image into a rectangle of a canvas.
//
// A canvas is a YUV 4:2:0 semi-planar image in which luma 0 marks a pixel that nothing has covered yet; the
// chroma there is 128. A blend map (`UINT8`) holds the frame's weight, 0 to 255; a colour map, in the frame's
// format, holds offsets to the frame, centred on 128.
//
// The rectangle lies inside the canvas. Calls on rectangles with even edges that do not overlap may run at
// once. The functions without `_nocare` leave pixels unchanged whose sample lies outside the source; the
// others rely on every sample, with its right and lower neighbours, lying inside. What is sampled
// between pixels must not have a negative pitch.
#pragma once

#include "core/status.h"

namespace KAV_ENGINE {

struct CanvasPoint {
    double x, y;
};

struct Image;

enum Corner { kTopLeft, kTopRight, kBottomLeft, kBottomRight };

// Corner positions in Q12, indexed by Corner. The right and bottom corners lie one pixel beyond the last
// column and row. Pass the two arrays on: renderPartial(dst, to.x, to.y, src, from.x, from.y).
struct Quad {
    int32_t x[4];
    int32_t y[4];

    static constexpr Quad rectangle(int32_t left, int32_t top, int32_t width, int32_t height) {
        const int32_t l = left * 4096, r = (left + width) * 4096, t = top * 4096, b = (top + height) * 4096;
        return {{l, r, l, r}, {t, t, b, b}};
    }
};

// Fills the empty canvas pixels with the nearest covered source pixels.
Status QPanorama4ImageFunc_drawPartial(Image* canvas, const int32_t* dstX, const int32_t* dstY,
                                       const Image* src, const int32_t* srcX, const int32_t* srcY)
    KAV_SYMBOL(QPanorama4ImageFunc_drawPartial);

// Overwrites the rectangle, luma bilinear and chroma nearest. A `UINT8` destination takes the luma only.
Status QPanorama4ImageFunc_renderPartial(Image* dst, const int32_t* dstX, const int32_t* dstY,
                                         const Image* src, const int32_t* srcX, const int32_t* srcY)
    KAV_SYMBOL(QPanorama4ImageFunc_renderPartial);
Status QPanorama4ImageFunc_drawPartial_nocare(Image* dst, const int32_t* dstX, const int32_t* dstY,
                                              const Image* src, const int32_t* srcX, const int32_t* srcY)
    KAV_SYMBOL(QPanorama4ImageFunc_drawPartial_nocare);

// Blend a frame into a canvas. `sx` and `sy` are the blend map's size over the frame's (Q15), `ccsx` and
// `ccsy` the colour map's.
Status QPanorama4ImageFunc_blendPartial(Image* canvas, const int32_t* dstX, const int32_t* dstY,
                                        const Image* frame, const int32_t* srcX, const int32_t* srcY,
                                        const Image* weightMap, int32_t sx, int32_t sy)
    KAV_SYMBOL(QPanorama4ImageFunc_blendPartial);
Status QPanorama4ImageFunc_blendPartial_wCC(Image* canvas, const int32_t* dstX, const int32_t* dstY,
                                            const Image* frame, const int32_t* srcX, const int32_t* srcY,
                                            const Image* weightMap, int32_t sx, int32_t sy,
                                            const Image* ccMap, int32_t ccsx, int32_t ccsy)
    KAV_SYMBOL(QPanorama4ImageFunc_blendPartial_wCC);

// Keeps at least 1/128 of a covered canvas pixel, and stores a blended 0.
Status QPanorama4ImageFunc_blendPartial_nocare_org(Image* canvas, const int32_t* dstX, const int32_t* dstY,
                                                   const Image* frame, const int32_t* srcX,
                                                   const int32_t* srcY, const Image* weightMap, int32_t sx,
                                                   int32_t sy)
    KAV_SYMBOL(QPanorama4ImageFunc_blendPartial_nocare_org);
// Ramps the weight along each row between the map's values at its ends.
Status QPanorama4ImageFunc_blendPartial_nocare2(Image* canvas, const int32_t* dstX, const int32_t* dstY,
                                                const Image* frame, const int32_t* srcX, const int32_t* srcY,
                                                const Image* weightMap, int32_t sx, int32_t sy)
    KAV_SYMBOL(QPanorama4ImageFunc_blendPartial_nocare2);

// Blends by row pairs, for rectangles of at most 128 columns (wider ones give kInvalidArgument).
Status QPanorama4ImageFunc_blendPartial_(Image* canvas, const int32_t* dstX, const int32_t* dstY,
                                         const Image* frame, const int32_t* srcX, const int32_t* srcY,
                                         const Image* weightMap, int32_t sx, int32_t sy)
    KAV_SYMBOL(QPanorama4ImageFunc_blendPartial_);
Status QPanorama4ImageFunc_blendPartial_nocare(Image* canvas, const int32_t* dstX, const int32_t* dstY,
                                               const Image* frame, const int32_t* srcX, const int32_t* srcY,
                                               const Image* weightMap, int32_t sx, int32_t sy)
    KAV_SYMBOL(QPanorama4ImageFunc_blendPartial_nocare);
Status QPanorama4ImageFunc_blendPartial_wCC_nocare(Image* canvas, const int32_t* dstX, const int32_t* dstY,
                                                   const Image* frame, const int32_t* srcX,
                                                   const int32_t* srcY, const Image* weightMap, int32_t sx,
                                                   int32_t sy, const Image* ccMap, int32_t ccsx, int32_t ccsy)
    KAV_SYMBOL(QPanorama4ImageFunc_blendPartial_wCC_nocare);

// Blends a block whose corners have known positions (Q12, indexed by Corner) in the frame, the blend map and
// the colour map. `left` and `top` are even, `width` is at most 128 when there is a blend map. Both maps may
// be null; a colour map needs a blend map.
Status QPanorama4ImageFunc_blockRender(Image* canvas, int32_t left, int32_t top, int32_t width,
                                       int32_t height, const Image* frame, const int32_t* srcX,
                                       const int32_t* srcY, const Image* weightMap, const int32_t* weightX,
                                       const int32_t* weightY, const Image* ccMap, const int32_t* ccX,
                                       const int32_t* ccY) KAV_SYMBOL(QPanorama4ImageFunc_blockRender);
Status QPanorama4ImageFunc_blockRender_nocare(Image* canvas, int32_t left, int32_t top, int32_t width,
                                              int32_t height, const Image* frame, const int32_t* srcX,
                                              const int32_t* srcY, const Image* weightMap,
                                              const int32_t* weightX, const int32_t* weightY,
                                              const Image* ccMap, const int32_t* ccX, const int32_t* ccY)
    KAV_SYMBOL(QPanorama4ImageFunc_blockRender_nocare);

// How the rows of a block run through a source, two at a time, in Q15.
struct QPanorama4BlockSteps {
    int32_t pairStepX, pairStepY;  // from the start of one pair to that of the next
    int32_t stepGrowX, stepGrowY;  // what each further pair adds to the following steps
    int32_t dx0, dy0, dx1, dy1;    // from pixel to pixel in the first two rows
};

// For a block of this size with these corners (Q12, indexed by Corner). An empty one is refused.
Status QPanorama4ImageFunc_blockRenderSteps(QPanorama4BlockSteps* out, const int32_t* xs, const int32_t* ys,
                                            int32_t width, int32_t height)
    KAV_SYMBOL(QPanorama4ImageFunc_blockRenderSteps);

}  // namespace KAV_ENGINE
