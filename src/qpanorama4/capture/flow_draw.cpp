#include "qpanorama4/capture/flow_draw.h"

#include <algorithm>

#include "concurrent/pel_kernel.h"
#include "core/numbers.h"
#include "image_proc/planes.h"
#include "qpanorama4/camera/angles.h"
#include "qpanorama4/canvas/lines.h"
#include "qpanorama4/canvas/quads.h"
#include "qpanorama4/capture/flow_grid.h"

namespace KAV_ENGINE {

namespace {

// What a pixel of the canvas shows.
struct Sample {
    double x, y;
    double weight;  // Q15
};

Sample sampleAt(const FlowFrame& source, int32_t column, int32_t row) {
    const int32_t width = source.frame->width, height = source.frame->height;
    double x, y, dx, dy;
    Mvec8Real_trans2DReal(&source.toFrame, &x, &y, column, row);
    QP4Flow_getMotion(source.flow, &dx, &dy, x / width, y / height);
    x += dx * width;
    y += dy * height;
    const uint8_t* weights = rowOf(source.weights, std::clamp(toInt32(y), 0, height - 1));
    return {x, y, weights[std::clamp(toInt32(x), 0, width - 1)] * 256.0};
}

// A piece of a canvas row, from column `left` to before `right`, along which the samples change evenly.
struct Segment {
    int32_t left, right;
    Sample from, to;

    Sample at(int32_t column) const {
        const double t = static_cast<double>(column - left) / (right - left);
        return {from.x + t * (to.x - from.x), from.y + t * (to.y - from.y),
                from.weight + t * (to.weight - from.weight)};
    }
    bool isBeside(const Image* frame) const {
        return std::max(from.x, to.x) < 0.0 || std::max(from.y, to.y) < 0.0 ||
               std::min(from.x, to.x) >= frame->width || std::min(from.y, to.y) >= frame->height;
    }
};

// Whether the four pixels that a sample mixes, and their chroma, belong to the picture.
bool isOnPicture(const Image* frame, const Sample& s) {
    if (!(s.x >= 0.0 && s.y >= 0.0 && s.x < frame->width - 2 && s.y < frame->height - 2)) return false;
    const uint8_t* upper = rowOf(frame, toInt32(s.y)) + toInt32(s.x);
    const uint8_t* lower = upper + frame->pitch0;
    return upper[0] != 0 && upper[1] != 0 && lower[0] != 0 && lower[1] != 0;
}

// Cuts off, in pairs of pixels, what lies around the picture: it would tear holes into the canvas.
Segment partOnPicture(const Segment& segment, const Image* frame) {
    int32_t left = segment.left, right = segment.right;
    while (left < right && !isOnPicture(frame, segment.at(left))) left += 2;
    while (left < right && !isOnPicture(frame, segment.at(right - 1))) right -= 2;
    return {left, right, segment.at(left), segment.at(right)};
}

using LineBlender = decltype(&QP4R_blend_line_uint8);

template <decltype(&QP4R_render_line_uint8) render>
Status copyLine(uint8_t* line, int32_t length, const Image* src, int32_t x, int32_t y, int32_t dx, int32_t dy,
                uint16_t, uint16_t) {
    return render(line, length, src, x, y, dx, dy);
}

struct Brush {
    LineBlender luma, chroma;
};
constexpr Brush kCopy = {copyLine<QP4R_render_line_uint8_nocare>, copyLine<QP4R_render_line_uint88_nocare>};
constexpr Brush kBlend = {QP4R_blend_line_uint8_nocare, QP4R_blend_line_uint88_nocare};
constexpr Brush kBlendAtRim = {QP4R_blend_line_uint8, QP4R_blend_line_uint88};

void paint(const Brush& brush, Image* canvas, int32_t row, const Segment& segment, const Image* frame) {
    const auto& [left, right, from, to] = segment;
    if (left >= right) return;
    const auto fixed = [](double value) { return toInt32(value * 32768.0); };
    const int32_t length = right - left, x = fixed(from.x), y = fixed(from.y);
    const int32_t dx = fixed((to.x - from.x) / length), dy = fixed((to.y - from.y) / length);
    const auto w0 = static_cast<uint16_t>(from.weight), w1 = static_cast<uint16_t>(to.weight);
    brush.luma(rowOf(canvas, row) + left, length, frame, x, y, dx, dy, w0, w1);
    if (row % 2 != 0) return;
    const Image chroma = planeView(frame, 1);
    brush.chroma(rowOf(canvas, row / 2, 1) + left, length, &chroma, x / 2, y / 2, dx, dy, w0, w1);
}

void drawSegment(Image* canvas, int32_t row, const Segment& segment, const Image* frame) {
    constexpr double kWhole = kFrameOnly * 256.0, kNegligible = kWhole / 16.0;
    const Sample &from = segment.from, &to = segment.to;
    if (segment.isBeside(frame) || std::max(from.weight, to.weight) <= kNegligible) return;
    if (!isOnPicture(frame, from) || !isOnPicture(frame, to)) {
        paint(kBlendAtRim, canvas, row, partOnPicture(segment, frame), frame);
    } else {
        paint(from.weight == kWhole && to.weight == kWhole ? kCopy : kBlend, canvas, row, segment, frame);
    }
}

void drawRow(Image* canvas, int32_t row, const int32_t* window, const FlowFrame& source) {
    constexpr int32_t kSegmentLength = 64;
    Sample from = sampleAt(source, window[kLeft], row);
    for (int32_t left = window[kLeft]; left < window[kRight]; left += kSegmentLength) {
        const int32_t right = std::min(left + kSegmentLength, window[kRight]);
        const Sample to = sampleAt(source, right, row);
        drawSegment(canvas, row, {left, right, from, to}, source.frame);
        from = to;
    }
}

}  // namespace

void findWindow(int32_t* window, const Image* canvas, const FlowFrame& source) {
    constexpr double kSpare = 8.0;
    const Mvec8Real toCanvas = inverse(source.toFrame);
    double x[4], y[4];
    for (int32_t corner = 0; corner < 4; ++corner) {
        Mvec8Real_trans2DReal(&toCanvas, &x[corner], &y[corner], corner % 2 * source.frame->width,
                              corner / 2 * source.frame->height);
    }
    const auto edge = [](double position, int32_t size) {
        return std::clamp(toInt32(position), 0, size) & ~1;
    };
    window[kLeft] = edge(*std::min_element(x, x + 4) - kSpare, canvas->width);
    window[kTop] = edge(*std::min_element(y, y + 4) - kSpare, canvas->height);
    window[kRight] = edge(*std::max_element(x, x + 4) + kSpare, canvas->width);
    window[kBottom] = edge(*std::max_element(y, y + 4) + kSpare, canvas->height);
}

Status drawThroughFlow(Pel* pel, Image* canvas, const int32_t* window, const FlowFrame& source) {
    constexpr int32_t kBandRows = 4;
    return forItems(pel, (window[kBottom] - window[kTop] + kBandRows - 1) / kBandRows, [&](int32_t band) {
        const int32_t top = window[kTop] + band * kBandRows;
        const int32_t bottom = std::min(top + kBandRows, window[kBottom]);
        for (int32_t row = top; row < bottom; ++row) drawRow(canvas, row, window, source);
        return kOk;
    });
}

}  // namespace KAV_ENGINE
