// Projective warps: every destination pixel asks where in the source it comes from. Panorama engine only.
#pragma once

#include "image_proc/image_proc.h"

namespace KAV_ENGINE {

// Q15 pixels.
struct WarpCorner {
    int32_t x, y;
};

// The right and bottom corners of a rectangle lie one pixel beyond its last column and row.
struct ImageProcRenderQuad {
    WarpCorner topLeft, bottomLeft, topRight, bottomRight;
};

// Each is on unless it is 0.
struct ImageProcRenderParam {
    int32_t bilinear = 0, bilinearChroma = 0;
    int32_t fillOutside = 0;    // with 0, chroma with 128; else such pixels stay as they are
    int32_t edgeAsOutside = 0;  // 8-bit plane 0 only
};

// `matrix` is a row-major 3x3 homography from destination to source pixels. Pixels from outside the source
// become 0, their chroma 128.
Status ImageProc_render(ImageProc* proc, Image* dst, const Image* src, const double* matrix)
    KAV_SYMBOL(ImageProc_render);

// `options`: fill pixels from outside the source, interpolate, interpolate chroma, and take the source's edge
// band for outside.
Status ImageProc_render_wParam(ImageProc* proc, const int32_t* options, Image* dst, const Image* src,
                               const double* matrix) KAV_SYMBOL(ImageProc_render_wParam);

// Fills the upright rectangle of the destination corners from the source quadrilateral, on the calling
// thread. Corners are Q15, in the order top left, bottom left, top right, bottom right.
Status ImageProc_render_with4Points(ImageProc* proc, Image* dst, const int32_t* dstX, const int32_t* dstY,
                                    const Image* src, const int32_t* srcX, const int32_t* srcY)
    KAV_SYMBOL(ImageProc_render_with4Points);

// The same with the caller's flags, for one kind of source each: 8-bit planes with the chroma of semi-planar
// images, 32-bit RGB, kInt32 and kUint16.
#define KAV_BLOCK_SAMPLER(name)                                                   \
    Status name(Image* dst, const ImageProcRenderQuad* dstQuad, const Image* src, \
                const ImageProcRenderQuad* srcQuad, const ImageProcRenderParam* flags) KAV_SYMBOL(name)

KAV_BLOCK_SAMPLER(ImageProc_renderBlockUint8);
KAV_BLOCK_SAMPLER(ImageProc_renderBlockUint8888);
KAV_BLOCK_SAMPLER(ImageProc_renderBlockInt32);
KAV_BLOCK_SAMPLER(ImageProc_renderBlockUint16);

#undef KAV_BLOCK_SAMPLER

// Where `matrix` takes a point. Fails, and leaves `out` alone, for points on or behind the camera's plane and
// for such that land more than 32768 pixels out.
Status ImageProc_projectPointQ15(WarpCorner* out, const WarpCorner* in, const double* matrix)
    KAV_SYMBOL(ImageProc_projectPointQ15);

}  // namespace KAV_ENGINE
