// The end of a capture, and what it leaves behind.
#include <algorithm>

#include "core/numbers.h"
#include "interface/zelvan3/context.h"
#include "interface/zelvan3/finishing.h"
#include "qpanorama4/canvas/clipping_rect.h"
#include "qpanorama4/closure/closure.h"

using namespace KAV_ENGINE;

namespace {

constexpr double kFullTurn = 360.0, kLeastToClose = 350.0;

constexpr int32_t even(int32_t x) {
    return (x + 1) & ~1;
}

// Of a frame along the canvas.
int32_t frameLength(const Zelvan3Context& context) {
    return isTurned(context.outputRotation) ? context.inputHeight : context.inputWidth;
}

struct Turn {
    double sweptAngle;  // in degrees, by the canvas if the host has not told it
    double columns;     // of the canvas, for a full turn at this angle; 0 when that is not known
};

Turn measureTurn(const Zelvan3Context& context, int32_t direction, double lastCenter) {
    const int32_t width = context.outputImage.width, frame = frameLength(context);
    const bool toLeft = direction == KAVORI_SWEEP_LEFT;
    const bool isKnown = width > 0 && (toLeft || direction == KAVORI_SWEEP_RIGHT);
    const double travelled = toLeft ? width - (frame / 2 + lastCenter) : lastCenter - frame * 0.5;
    double angle = context.sweptAngle;
    if (isKnown && !(angle > 0.0)) angle = travelled / width * context.goalAngle;
    const double columns = travelled * kFullTurn / angle;
    const bool isSound = isKnown && angle > 0.0 && columns >= 1.0 && columns < 0x10000000;
    return {angle, isSound ? columns : 0.0};
}

// Two strips of the whole height between even columns, each as wide as a frame: where the sweep started, and
// a full turn from there or as near to that as the canvas goes. Without a turn they are empty.
Strips cutStrips(const Zelvan3Context& context, int32_t direction, double turn) {
    const int32_t width = context.outputImage.width, height = context.outputImage.height;
    if (!(turn > 0.0)) return {{0, 0, 0, height}, {0, 0, 0, height}};
    const int32_t frame = frameLength(context), last = width - frame;
    const bool toLeft = direction == KAVORI_SWEEP_LEFT;
    const int32_t start = toLeft ? last : 0;
    const int32_t again = toLeft ? std::max(toInt32(last - turn), 0) : std::min(toInt32(turn), last);
    return {{even(start), 0, even(start + frame), height}, {even(again), 0, even(again + frame), height}};
}

// Whether the canvas can show the beginning again after a turn. Where one window is like the next, the
// pictures do not tell.
bool comesRound(const Zelvan3Context& context, double turn) {
    constexpr double kShortestTurn = 0.75;  // as of a lens that sees a third more than the host said
    return turn > kShortestTurn * columnsOfTurn(context) &&
           turn + frameLength(context) / 4 < context.outputImage.width;
}

Status findClippingRect(Zelvan3Context& context) {
    return QPanorama4_getClippingRect(&context.qpanorama, context.clipRect, &context.outputImage);
}

Status finishLoop(Zelvan3Context& context, int32_t direction, double lastCenter) {
    const Turn turn = measureTurn(context, direction, lastCenter);
    Strips strips = cutStrips(context, direction, turn.columns);
    const bool isFull = turn.columns > 0.0 && turn.sweptAngle >= kLeastToClose;
    int32_t loop[4] = {}, closure = 0;
    Status closed = kOk;
    if (isFull && !comesRound(context, turn.columns)) {
        closed = kFailure;
    } else if (isFull) {
        closed = QPanorama4Util_makePanorama360_V2(&context.env.heap, &context.executor, &context.pel,
                                                   &context.outputImage, strips.a, strips.b,
                                                   kLoopSearchPercent, kLoopKeepsItsWidth, &closure, loop);
    }
    const bool isLoop = isFull && closed == kOk;

    context.strips = strips;
    context.info360 = {turn.sweptAngle, closure, 0};
    const Status found = findClippingRect(context);
    int32_t* rect = context.clipRect;
    if (isLoop) {
        context.endStatus = kLoopClosed;
        rect[kLeft] = loop[kLeft];
        rect[kRight] = loop[kRight];
        keepCoveredRows(rect, &context.outputImage);
    } else {
        // A sweep of more than a turn shows its beginning again. The swept angle is no measure of that: it
        // says where the camera stopped, or how far it went, and the camera may have turned back.
        rect[kRight] = rect[kLeft] + std::min(rect[kRight] - rect[kLeft], columnsOfTurn(context));
    }
    return closed != kOk ? closed : found;
}

// The picture is good without them: what fails here is not told.
void applyFilters(Zelvan3Context& context) {
    Env* env = &context.env;
    Image* image = &context.outputImage;
    if (context.noiseLevel != 0) {
        QPanorama4Util_denoise(&context.executor, &context.pel, env, context.clipRect, image,
                               context.noiseLevel, kDenoiseLength);
    }
    if (context.unsharpStrength != 0) {
        QPanorama4Util_unsharp(&context.executor, env, context.clipRect, image, kUnsharpSigmaA,
                               kUnsharpSigmaB, context.unsharpStrength);
    }
}

Status end(Zelvan3Context& context, int32_t mode) {
    QPanorama4* qpanorama = &context.qpanorama;
    context.direction = sweepDirection(qpanorama->sweepAxis, qpanorama->sweepSense, 0);
    const int32_t direction =
        sweepDirection(qpanorama->sweepAxis, qpanorama->sweepSense, context.outputRotation);
    double x, y;
    QPanorama4_getCurrentCenter(qpanorama, &x, &y);
    const Status drawn = QPanorama4_end(qpanorama);
    destruct_QPanorama4(qpanorama);
    context.state |= kEnded;
    context.endStatus = kStopped;
    if (mode == KAVORI_END_ABANDON) return drawn;

    context.endStatus = kFinished;
    const bool isVertical = direction == KAVORI_SWEEP_UP || direction == KAVORI_SWEEP_DOWN;
    const Status finished = isVertical || mode != KAVORI_END_CLOSE_LOOP ? findClippingRect(context)
                                                                        : finishLoop(context, direction, x);
    applyFilters(context);
    return drawn != kOk ? drawn : finished;
}

kavori_Zelvan3_Rect rectOf(const int32_t* edges) {
    return {edges[kLeft], edges[kTop], edges[kRight], edges[kBottom]};
}

}  // namespace

int32_t kavori_Zelvan3_end(kavori_Zelvan3* panorama, int32_t mode, int32_t* outcome) {
    if (!outcome) return kInvalidArgument;
    *outcome = kStopped;
    return withContext(panorama, kDuringCapture, {}, [&](Zelvan3Context& started) {
        const Status status = end(started, mode);
        *outcome = started.endStatus;
        return status;
    });
}

int32_t kavori_Zelvan3_getClippingRect(kavori_Zelvan3* panorama, kavori_Zelvan3_Rect* rect) {
    return withContext(panorama, kAfterEnd, {rect}, [&](const Zelvan3Context& context) {
        *rect = rectOf(context.clipRect);
        return kOk;
    });
}

int32_t kavori_Zelvan3_get360Rect(kavori_Zelvan3* panorama, kavori_Zelvan3_Rect* a, kavori_Zelvan3_Rect* b) {
    return withContext(panorama, kAfterEnd, {a, b}, [&](const Zelvan3Context& context) {
        *a = rectOf(context.strips.a);
        *b = rectOf(context.strips.b);
        return kOk;
    });
}

int32_t kavori_Zelvan3_getImageSize(kavori_Zelvan3* panorama, int32_t* width, int32_t* height) {
    return withContext(panorama, kAfterEnd, {width, height}, [&](const Zelvan3Context&) {
        *width = *height = 0;
        return kOk;
    });
}

int32_t kavori_Zelvan3_getInfo360(kavori_Zelvan3* panorama, kavori_Zelvan3_Info360* info) {
    return withContext(panorama, kAfterEnd, {info}, [&](const Zelvan3Context& context) {
        *info = context.info360;
        return kOk;
    });
}

int32_t kavori_Zelvan3_getStitchingInfo(kavori_Zelvan3* panorama, kavori_Zelvan3_StitchingInfo* info) {
    return withContext(panorama, kAfterEnd, {info}, [&](const Zelvan3Context& context) {
        const QPanorama4& qpanorama = context.qpanorama;
        *info = {.attachNum = qpanorama.angleCount,
                 .drawNum = qpanorama.drawCount,
                 .maxMovDraw = qpanorama.maxDrawAngle,
                 .aveMovDraw = qpanorama.sumDrawAngle / qpanorama.drawCount,
                 .aveMovAll = qpanorama.sumAngle / qpanorama.angleCount,
                 .useSensorCnt1 = qpanorama.engine.gyroFailures,
                 .useSensorCnt2 = qpanorama.engine.sensorOverrides};
        return kOk;
    });
}
