// The inner loops of every canvas warp: one destination line sampled from, or blended with, a straight path
// through a source plane.
//
// `line` holds `length` bytes (two for each chroma pair). Pixel n samples the source at (x + n * dx, y + n *
// dy), Q15. Blends ramp the source's weight from `w0` towards `w1` (Q15) along the line. `uint8` functions
// take an 8-bit plane, `uint88` functions a plane of chroma pairs, `nn` the nearest pair instead of a
// bilinear mix. The `nocare` functions test nothing: each sample and its right and lower neighbours lie
// inside the source. The others leave a pixel unchanged when its sample does not. A source with a negative
// pitch is refused.
#pragma once

#include "core/status.h"

namespace KAV_ENGINE {

struct Image;
struct LinePath;

// A sample of four empty (0) neighbours stays 0; any other is at least 1.
Status QP4R_render_line_uint8(uint8_t* line, int32_t length, const Image* src, int32_t x, int32_t y,
                              int32_t dx, int32_t dy) KAV_SYMBOL(QP4R_render_line_uint8);
// Every sample is at least 1.
Status QP4R_render_line_uint8_nocare(uint8_t* line, int32_t length, const Image* src, int32_t x, int32_t y,
                                     int32_t dx, int32_t dy) KAV_SYMBOL(QP4R_render_line_uint8_nocare);
Status QP4R_render_line_uint88_nocare(uint8_t* line, int32_t length, const Image* src, int32_t x, int32_t y,
                                      int32_t dx, int32_t dy) KAV_SYMBOL(QP4R_render_line_uint88_nocare);
Status QP4R_render_line_uint88nn(uint8_t* line, int32_t length, const Image* src, int32_t x, int32_t y,
                                 int32_t dx, int32_t dy) KAV_SYMBOL(QP4R_render_line_uint88nn);
Status QP4R_render_line_uint88nn_nocare(uint8_t* line, int32_t length, const Image* src, int32_t x, int32_t y,
                                        int32_t dx, int32_t dy) KAV_SYMBOL(QP4R_render_line_uint88nn_nocare);

// The 8-bit blends give an empty (0) line pixel the whole sample.
Status QP4R_blend_line_uint8(uint8_t* line, int32_t length, const Image* src, int32_t x, int32_t y,
                             int32_t dx, int32_t dy, uint16_t w0, uint16_t w1)
    KAV_SYMBOL(QP4R_blend_line_uint8);
Status QP4R_blend_line_uint8_nocare(uint8_t* line, int32_t length, const Image* src, int32_t x, int32_t y,
                                    int32_t dx, int32_t dy, uint16_t w0, uint16_t w1)
    KAV_SYMBOL(QP4R_blend_line_uint8_nocare);
Status QP4R_blend_line_uint88(uint8_t* line, int32_t length, const Image* src, int32_t x, int32_t y,
                              int32_t dx, int32_t dy, uint16_t w0, uint16_t w1)
    KAV_SYMBOL(QP4R_blend_line_uint88);
Status QP4R_blend_line_uint88_nocare(uint8_t* line, int32_t length, const Image* src, int32_t x, int32_t y,
                                     int32_t dx, int32_t dy, uint16_t w0, uint16_t w1)
    KAV_SYMBOL(QP4R_blend_line_uint88_nocare);
Status QP4R_blend_line_uint88nn(uint8_t* line, int32_t length, const Image* src, int32_t x, int32_t y,
                                int32_t dx, int32_t dy, uint16_t w0, uint16_t w1)
    KAV_SYMBOL(QP4R_blend_line_uint88nn);
Status QP4R_blend_line_uint88nn_nocare(uint8_t* line, int32_t length, const Image* src, int32_t x, int32_t y,
                                       int32_t dx, int32_t dy, uint16_t w0, uint16_t w1)
    KAV_SYMBOL(QP4R_blend_line_uint88nn_nocare);

// Bilinear 8-bit samples as they are, 0 included. All lie inside the source.
void sampleLine(uint8_t* line, int32_t length, const Image* src, const LinePath& path);

}  // namespace KAV_ENGINE
