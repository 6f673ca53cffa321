// Projective warps: every destination pixel asks where in the source it comes from. Panorama engine only.
#pragma once

#include "image_proc/image_proc.h"

namespace KAV_ENGINE {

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

}  // namespace KAV_ENGINE
