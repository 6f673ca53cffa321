// The small picture that shows the panorama while it grows.

#include <algorithm>

#include "concurrent/pel_kernel.h"
#include "core/numbers.h"
#include "qpanorama4/stitch/canvas_geometry.h"
#include "qpanorama4/stitch/stitcher.h"

namespace KAV_ENGINE {

namespace {

struct Rgb {
    uint8_t channels[3];
};

// Full-range YUV, in Q15.
Rgb rgbOf(int32_t y, int32_t u, int32_t v) {
    // The constants take the middle value 128 off the chroma and add half a unit for rounding.
    // With u = v = 128 all three shifted terms are 0 and grey stays grey; v = 138 adds 14 to the
    // first channel.
    return {toByte(y + ((45941 * v - 5864064) >> 15)), toByte(y + ((-23396 * v - 11272 * u + 4455168) >> 15)),
            toByte(y + ((58065 * u - 7415936) >> 15))};
}

// `toFrame` maps the strip's pixels to those of the frame; it is affine.
void paintRow(Image* strip, int32_t row, const Image* frame, const Image* blendMap,
              const Mvec8Real& toFrame) {
    const double* m = toFrame.m;
    const int32_t uIndex = frame->format == kYvu420Semiplanar ? 1 : 0;
    // Positions are in Q15 and need 64 bits: a side of 65536 pixels would already overflow 32.
    const int64_t width = int64_t{frame->width} << 15, height = int64_t{frame->height} << 15;
    const int32_t dx = toInt32(m[0] * 32768.0), dy = toInt32(m[3] * 32768.0);
    int64_t x = toInt32((m[2] + row * m[1]) * 32768.0), y = toInt32((m[5] + row * m[4]) * 32768.0);
    uint8_t* pixel = rowOf(strip, row);
    for (int32_t i = 0; i < strip->width; ++i, pixel += 4, x += dx, y += dy) {
        if (x < 0 || y < 0 || x >= width || y >= height) continue;
        const auto column = static_cast<int32_t>(x >> 15), line = static_cast<int32_t>(y >> 15);
        // Frame coordinates index the blend map directly, so it must be at least as large as the
        // frame.
        const int32_t weight = rowOf(blendMap, line)[column];
        if (weight == 0) continue;
        // Two columns share a chroma pair: columns 6 and 7 both read bytes 6 and 7.
        const uint8_t* chroma = rowOf(frame, line / 2, 1) + (column & ~1);
        const Rgb color = rgbOf(rowOf(frame, line)[column], chroma[uIndex], chroma[1 - uIndex]);
        for (int32_t c = 0; c < 3; ++c) {
            const int32_t mixed = (color.channels[c] * weight + pixel[c] * (256 - weight) + 128) >> 8;
            // Full weight is taken over unmixed, because 255 of 256 parts would darken it: 200
            // over 0 would give 199.
            pixel[c] = weight == 255 ? color.channels[c] : static_cast<uint8_t>(mixed);
        }
        pixel[3] = 255;
    }
}

// The preview's pixels, from `begin` to before `end`, that a frame around `center` takes up.
struct Extent {
    int32_t begin, end;
};
Extent extentOf(double center, double half, int32_t size) {
    // For center 50, half 10 and size 100 this is 40, and the extent runs from 42 to before 60. A
    // frame outside the preview yields begin >= end, which the caller has to test.
    const int32_t before = std::clamp(toInt32(center - half), -1, size);
    return {before + 2, std::min(toInt32(center + half), size)};
}

}  // namespace

Status QPanorama4Image_rendPreview(QPanorama4Image* image, Image* preview, int32_t width, int32_t height,
                                   double x, double y, const Image* frame, const Image* blendMap,
                                   const Mvec8Real*) {
    const Image* canvas = image->queue.canvas;
    if (!canvas || !(isStitcherAxis(image->axis) || isFlowAxis(image->axis))) return kOk;
    if (!blendMap->plane0) return kOk;  // the frame found no memory for it
    const bool alongX = image->axis == kAxisX || image->axis == kAxisXFlow;

    // The whole length of the canvas fits; across the sweep middle lies on middle.
    const double scale = alongX ? static_cast<double>(preview->width) / canvas->width
                                : static_cast<double>(preview->height) / canvas->height;
    const double centerX = alongX ? scale * x : scale * (x - canvas->width * 0.5) + preview->width * 0.5;
    const double centerY = alongX ? scale * (y - canvas->height * 0.5) + preview->height * 0.5 : scale * y;

    // Picks the frame's side that lies along the sweep: the width for an upright sweep along x or
    // a turned one along y, else the height.
    const double half = 0.5 * scale * (alongX != isTurned(image->rotation) ? width : height);
    const Extent extent =
        alongX ? extentOf(centerX, half, preview->width) : extentOf(centerY, half, preview->height);
    if (extent.begin >= extent.end) return kOk;
    const int32_t left = alongX ? extent.begin : 0, top = alongX ? 0 : extent.begin;
    Image strip = {};
    const Status status =
        Image_initSubImage(&strip, preview, left, top, alongX ? extent.end - left : preview->width,
                           alongX ? preview->height : extent.end - top);
    if (status != kOk) return status;

    const Mvec8Real upright = undoRotation(image->rotation);
    // Read from right to left: a strip pixel becomes a distance from the frame's centre, then
    // canvas pixels, is turned upright, brought to the frame's size and counted from its middle.
    const Mvec8Real toFrame = translation(frame->width * 0.5, frame->height * 0.5) *
                              scaling(1.0 / image->shrinkRatio) * upright * scaling(1.0 / scale) *
                              translation(left - centerX, top - centerY);
    // Each row writes and mixes only its own pixels, so rows can be painted in any order.
    return forItems(image->pel, strip.height, [&](int32_t row) {
        paintRow(&strip, row, frame, blendMap, toFrame);
        return kOk;
    });
}

}  // namespace KAV_ENGINE
