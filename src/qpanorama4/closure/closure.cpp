#include "qpanorama4/closure/closure.h"

#include <algorithm>

#include "core/step_timer.h"
#include "image/image.h"
#include "image_proc/image_proc.h"
#include "image_proc/planes.h"
#include "qpanorama4/canvas/block_warp.h"
#include "qpanorama4/closure/strip_align.h"
#include "qpanorama4/closure/strip_seam.h"

namespace KAV_ENGINE {

namespace {

constexpr int32_t kGrid = 8;  // the edges of strips are its multiples

int32_t widthOf(const int32_t* rect) {
    return rect[kRight] - rect[kLeft];
}

int32_t heightOf(const int32_t* rect) {
    return rect[kBottom] - rect[kTop];
}

struct Span {
    int32_t begin, end;
};

// Begins at the next multiple, or at the one before when the limit is too near.
Span alignSpan(int32_t begin, int32_t end, int32_t limit) {
    const int32_t length = (end - begin) & ~(kGrid - 1);
    const int32_t next = alignUp(begin, kGrid);
    const int32_t first = next + length > limit ? next - kGrid : next;
    return {first, first + length};
}

bool isInside(const Image* canvas, const int32_t* rect) {
    return rect[kLeft] >= 0 && rect[kTop] >= 0 && rect[kLeft] < rect[kRight] && rect[kTop] < rect[kBottom] &&
           rect[kRight] <= canvas->width && rect[kBottom] <= canvas->height;
}

bool alignStrip(const Image* canvas, int32_t* aligned, const int32_t* strip) {
    if (!isInside(canvas, strip)) return false;
    const Span x = alignSpan(strip[kLeft], strip[kRight], canvas->width);
    const Span y = alignSpan(strip[kTop], strip[kBottom], canvas->height);
    aligned[kLeft] = x.begin;
    aligned[kTop] = y.begin;
    aligned[kRight] = x.end;
    aligned[kBottom] = y.end;
    return isInside(canvas, aligned);
}

// The loop runs from the inner edge of strip a to the outer edge of strip b, where a's scene begins again.
// What lies between the strips is the band.
struct Loop {
    AlignWorkers workers;
    const Image* canvas;
    int32_t a[4], b[4];
    Mvec8Real motion;  // from strip a, counted from its corner, to the canvas where b shows the same scene
    StepTimer* timer;

    bool startsWithB() const { return b[kLeft] < a[kLeft]; }
    int32_t bandLeft() const { return startsWithB() ? b[kRight] : a[kRight]; }
    int32_t bandRight() const { return startsWithB() ? a[kLeft] : b[kLeft]; }
    int32_t left() const { return startsWithB() ? b[kLeft] : a[kRight]; }
    int32_t right() const { return startsWithB() ? a[kLeft] : b[kRight]; }
};

// Draws strip b as a shows its scene, and a band that leads there.
using LoopDrawer = Status (*)(const Loop& loop, Image* drawn);

Status bendStrip(const Loop& loop, Image* drawn) {
    const AlignWorkers& workers = loop.workers;
    const int32_t *a = loop.a, *b = loop.b;
    Image strip = {};
    Status status = viewRect(&strip, loop.canvas, a);
    StripMesh mesh(workers.heap, widthOf(a), heightOf(a));
    if (status == kOk) status = mesh.fit(workers, loop.canvas, &strip, loop.motion);
    loop.timer->print();
    if (status != kOk) return status;

    const CellSize square = {StripMesh::kCell, StripMesh::kCell};
    status = warpCells<KeepOutside>(workers.pel, drawn, loop.canvas, b, square,
                                    [&](int32_t x, int32_t y) { return mesh.at(x - b[kLeft], y - b[kTop]); });
    loop.timer->print();

    // The displacement of the strip's inner edge fades out towards the other strip.
    const int32_t edge = loop.startsWithB() ? widthOf(b) : 0;
    const int32_t top = loop.startsWithB() ? b[kTop] : a[kTop];
    const int32_t band[] = {loop.bandLeft(), top, loop.bandRight(), top + heightOf(a)};
    const CellSize wide = {4 * StripMesh::kCell, StripMesh::kCell};
    status |= warpCells<KeepOutside>(workers.pel, drawn, loop.canvas, band, wide, [&](int32_t x, int32_t y) {
        const CanvasPoint& source = mesh.at(edge, y - top);
        const double fromA = loop.startsWithB() ? band[kRight] - x : x - band[kLeft];
        const double part = fromA / widthOf(band);
        return CanvasPoint{x + part * (source.x - (b[kLeft] + edge)),
                           y + part * (source.y - (b[kTop] + y - top))};
    });
    loop.timer->printSteps(loop.startsWithB() ? 1 : 3);
    return status;
}

Status moveStrip(const Loop& loop, Image* drawn) {
    const AlignWorkers& workers = loop.workers;
    const int32_t *a = loop.a, *b = loop.b;
    ImageProc proc = {workers.heap, workers.executor};
    Image strip = {};
    Status status = viewRect(&strip, drawn, b);
    if (status == kOk) status = ImageProc_render(&proc, &strip, loop.canvas, loop.motion.m);

    // The band reaches to the middle of the strip, and takes that column's displacement there.
    const int32_t half = widthOf(b) / 2;
    CanvasPoint top, bottom;
    Mvec8Real_trans2DReal(&loop.motion, &top.x, &top.y, half, 0.0);
    Mvec8Real_trans2DReal(&loop.motion, &bottom.x, &bottom.y, half, heightOf(b));
    const int32_t left = loop.startsWithB() ? loop.bandLeft() - half : loop.bandLeft();
    const int32_t right = loop.startsWithB() ? loop.bandRight() : loop.bandRight() + half;
    const int32_t band[] = {left, a[kTop], right, a[kBottom]};
    const CellSize square = {StripMesh::kCell, StripMesh::kCell};
    status |=
        warpCells<KeepOutside>(workers.pel, drawn, loop.canvas, band, square, [&](int32_t x, int32_t y) {
            const double fromA = loop.startsWithB() ? band[kRight] - x : x - band[kLeft];
            const double part = fromA / widthOf(band);
            const double down = static_cast<double>(y - band[kTop]) / heightOf(band);
            const double dx = (1.0 - down) * top.x + down * bottom.x - (b[kLeft] + half);
            const double dy = (1.0 - down) * (top.y - b[kTop]) + down * (bottom.y - b[kBottom]);
            return CanvasPoint{x + part * dx, y + part * dy};
        });
    return status;
}

// Strip a is copied: the canvas must not change before everything has gone well.
Status joinStrips(const Loop& loop, Image* drawn) {
    Image source = {}, strip = {};
    ScopedImage copy(loop.workers.heap);
    Status status = viewRect(&source, loop.canvas, loop.a);
    if (status == kOk) status = viewRect(&strip, drawn, loop.b);
    if (status == kOk) status = Image_copy(copy, &source);
    if (status != kOk) return status;
    if (!showSameScene(copy, &strip)) return kFailure;
    Image* outer = copy;  // the side away from the band
    return loop.startsWithB() ? joinPictures(loop.workers, &strip, outer, &strip)
                              : joinPictures(loop.workers, &strip, &strip, outer);
}

Status scaleLoop(const AlignWorkers& workers, Image* canvas, const Image* drawn, int32_t* rect,
                 int32_t width) {
    ImageProc proc = {workers.heap, workers.executor};
    Image from = {}, to = {};
    Status status = viewRect(&from, drawn, rect);
    rect[kLeft] = 0;
    rect[kRight] = width;
    if (status == kOk) status = viewRect(&to, canvas, rect);
    return status == kOk ? ImageProc_resizeImage(&proc, &to, &from) : status;
}

Status closeLoop(StepTimer timer, LoopDrawer draw, const AlignWorkers& workers, Image* canvas,
                 int32_t* stripA, int32_t* stripB, int32_t searchPercent, int32_t outWidth,
                 int32_t* reliability, int32_t* loopRect) {
    if (!isSemiplanar420(canvas->format)) return kUnsupported;
    Loop loop = {workers, canvas, {}, {}, {}, &timer};
    if (outWidth > canvas->width || !alignStrip(canvas, loop.a, stripA) ||
        !alignStrip(canvas, loop.b, stripB) || widthOf(loop.a) != widthOf(loop.b) ||
        heightOf(loop.a) != heightOf(loop.b) || loop.bandLeft() >= loop.bandRight()) {
        return kInvalidArgument;
    }
    std::copy_n(loop.a, 4, stripA);
    std::copy_n(loop.b, 4, stripB);
    timer.printSteps(2);

    Status status = matchStrips(workers, &loop.motion, canvas, loop.a, loop.b, searchPercent, reliability);
    if (status != kOk) return status;
    timer.print();
    loop.motion = translation(loop.b[kLeft], loop.b[kTop]) * loop.motion;

    ImageProc proc = {workers.heap, workers.executor};
    ScopedImage drawn(workers.heap);
    status = drawn.init(canvas->format, canvas->width, canvas->height);
    if (status == kOk) status = ImageProc_clear(&proc, drawn, 0, 128, 128);
    timer.print();
    if (status == kOk) status = draw(loop, drawn);
    if (status == kOk) status = joinStrips(loop, drawn);
    timer.print();
    if (status != kOk) return status;

    int32_t rect[] = {loop.left(), loop.a[kTop], loop.right(), loop.a[kBottom]};
    status = outWidth > 0 ? scaleLoop(workers, canvas, drawn, rect, outWidth) : Image_copy(canvas, drawn);
    if (status == kOk) std::copy_n(rect, 4, loopRect);
    timer.print();
    return status;
}

}  // namespace

Status QPanorama4Util_makePanorama360_V2(Heap2* heap, ParallelExecutor* executor, Pel* pel, Image* canvas,
                                         int32_t* stripA, int32_t* stripB, int32_t searchPercent,
                                         int32_t outWidth, int32_t* reliability, int32_t* loop) {
    const StepTimer timer(kClosureFile, "kav_zlv3_QPanorama4Util_makePanorama360_V2");
    return closeLoop(timer, bendStrip, {heap, pel, executor}, canvas, stripA, stripB, searchPercent, outWidth,
                     reliability, loop);
}

Status QPanorama4Util_makePanorama360(Heap2* heap, ParallelExecutor* executor, Pel* pel, Image* canvas,
                                      int32_t* stripA, int32_t* stripB, int32_t searchPercent, int32_t,
                                      int32_t* reliability, int32_t* loop) {
    return closeLoop(StepTimer(), moveStrip, {heap, pel, executor}, canvas, stripA, stripB, searchPercent, 0,
                     reliability, loop);
}

}  // namespace KAV_ENGINE
