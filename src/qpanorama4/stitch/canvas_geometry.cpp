/*
 * Lays out the canvas as a map of angles and converts in both directions between camera rotations
 * and canvas positions. layOutCanvas has to run first, as it stores the sizes, half-frame offsets
 * and radians per pixel that the conversions read from the queue. levelCenter follows the optical
 * axis from a rotation to a position, while rayAlongX and rayAlongY go from a position back to a
 * viewing direction. Both ways share the same offset and scales, so a change to one has to be
 * mirrored in the other.
 */
#include "qpanorama4/stitch/canvas_geometry.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "core/numbers.h"
#include "math/raw_double.h"
#include "qpanorama4/stitch/frame_queue.h"

namespace KAV_ENGINE {

namespace {

// Without an earlier frame: whole turns bring the position onto the canvas. On a canvas shorter than a turn
// it can end up beside it.
double ontoCanvas(double position, int32_t turn, int32_t length, bool alongX) {
    // With a turn of 0 the loops below would not end.
    if (turn < 1) return position;
    // The order of the loops decides which end of the canvas is respected: along x the result is
    // not negative, along y not beyond the length. With a length of 100, a turn of 360 and a
    // position of 200, x goes to -160 and back to 200, while y stays at -160.
    if (!alongX) {
        while (position < 0.0) position += turn;
    }
    while (position > length) position -= turn;
    if (alongX) {
        while (position < 0.0) position += turn;
    }
    return position;
}

// Tries the seven positions from three turns below to three above; on a tie the lower one stays.
// With a turn of 360, a previous centre of 1000 and a position of 10, 1090 wins, so a sweep can
// pass a full turn without jumping back.
double nearestTo(double previous, double position, int32_t turn) {
    constexpr int32_t kTurns = 3;
    double nearest = position - kTurns * static_cast<double>(turn);
    for (int32_t k = 1 - kTurns; k <= kTurns; ++k) {
        const double candidate = position + k * static_cast<double>(turn);
        if (std::fabs(candidate - previous) < std::fabs(nearest - previous)) nearest = candidate;
    }
    return nearest;
}

}  // namespace

Mvec8Real undoRotation(int32_t outputRotation) {
    return aboutZ(outputRotation * -kPi / 180.0);
}

Mvec8Real cameraOfCanvas(const QPanorama4ImageQueue* queue, const Mvec8Real* rotation) {
    return *rotation * undoRotation(queue->rotation);
}

int32_t canvasLength(double length) {
    return toInt32(length + 15.0) & ~15;
}

void layOutCanvas(QPanorama4ImageQueue* queue, int32_t width, int32_t height, double sweep, double gain) {
    // panoramaOffset indexes these by the sense minus kSceneDown, so their order has to follow
    // that of the senses.
    const int32_t halfOffset[] = {height / 2, -(height / 2), -(width / 2), width / 2};
    std::copy_n(halfOffset, 4, queue->halfOffset);

    // The frame as it lies on the canvas, and its pixels for each degree.
    double across = width, down = height;
    double acrossScale = width / angleOfView(width, queue->focal);
    double downScale = height / angleOfView(height, queue->focal);
    if (isTurned(queue->rotation)) {
        std::swap(across, down);
        std::swap(acrossScale, downScale);
    }
    queue->canvasSize = {
        .alongY = {canvasLength(across * kSpareRoom), canvasLength(sweep * acrossScale * gain)},
        .alongX = {canvasLength(sweep * downScale * gain), canvasLength(down * kSpareRoom)},
        .turnColumns = toInt32(gain * downScale * 360.0),
        .turnRows = toInt32(downScale * 360.0)};
    // Radians for each canvas pixel. With a downScale of 10 and a gain of 0.5 a turn takes 1800
    // columns, so radAlong1 stands for 0.2 degrees and radAcross1 for 0.1.
    queue->radAcross1 = kPi / (downScale * 180.0);
    queue->radAlong1 = 2.0 * kPi / (gain * downScale * 360.0);
    queue->radAcross2 = kPi / (acrossScale * 180.0);
    queue->radAlong2 = 2.0 * kPi / (downScale * 360.0);
}

int32_t panoramaOffset(const QPanorama4ImageQueue* queue) {
    const int32_t sense = queue->sense, rotation = queue->rotation;
    if (!isKnownSense(sense)) return 0;
    const bool isMirrored = rotation == 180 || rotation == (movesAlongY(sense) ? 270 : 90);
    const int32_t half = (isMirrored ? -1 : 1) * queue->halfOffset[sense - kSceneDown];
    // Moves the start to the far end of the canvas. On an alongX canvas 4000 wide a half of -320
    // gives 3680, which leaves 320 columns behind it. Along y levelCenter subtracts the offset, so
    // there the positive halves are the ones to move.
    if (half > 0 && queue->axis == kAxisY) return half - queue->canvasSize.alongY.height;
    if (half < 0 && queue->axis == kAxisX) return half + queue->canvasSize.alongX.width;
    return half;
}

CanvasPoint levelCenter(const QPanorama4ImageQueue* queue, CanvasPoint previous, bool alongX,
                        const Mvec8Real* rotation) {
    const int32_t offset = panoramaOffset(queue);
    const bool isFirst = previous.x < 0.0 && previous.y < 0.0;
    const Mvec8Real canvasOfCamera = inverse(cameraOfCanvas(queue, rotation));
    Ray ray;
    Mvec8Real_trans3DReal(&canvasOfCamera, &ray.x, &ray.y, &ray.z, 0.0, 0.0, 1.0);
    const auto [width, height] = alongX ? queue->canvasSize.alongX : queue->canvasSize.alongY;
    const int32_t turn = alongX ? queue->canvasSize.turnColumns : queue->canvasSize.turnRows;
    if (alongX) {
        const double x = RawDouble_atan2(ray.x, ray.z) / queue->radAlong1 + offset;
        const double y = (angleOfSine(ray.y) + queue->pitchOffset) / queue->radAcross1 + height * 0.5;
        return {isFirst ? ontoCanvas(x, turn, width, true) : nearestTo(previous.x, x, turn), y};
    }
    const double x = angleOfSine(ray.x) / queue->radAcross2 + width * 0.5;
    const double y = RawDouble_atan2(ray.y, ray.z) / queue->radAlong2 - offset;
    return {x, isFirst ? ontoCanvas(y, turn, height, false) : nearestTo(previous.y, y, turn)};
}

Status QPanorama4ImageQueue_getCenter(QPanorama4ImageQueue* queue, double* x, double* y, double prevX,
                                      double prevY, int32_t alongX, const Mvec8Real* rotation) {
    const CanvasPoint center = levelCenter(queue, {prevX, prevY}, alongX != 0, rotation);
    // columnOffset limits its index only at the upper end, so a centre left of the canvas must not
    // reach it.
    const int32_t column = toInt32(center.x / kNodeStep);
    const bool isShifted = column >= 0 && column < queue->columnCount;
    *x = center.x;
    *y = isShifted ? center.y - columnOffset(queue, column) : center.y;
    return kOk;
}

Ray rayAlongX(const QPanorama4ImageQueue* queue, double x, double y, int32_t offset, double halfDiagonal) {
    const double fromMiddle = y - queue->canvasSize.alongX.height * 0.5;
    double across;
    if (queue->projectionMode == kProjectLinear) {
        across = fromMiddle * queue->radAcross1 - queue->pitchOffset;
    } else {
        // Outside the linear mode rows are pixels of a flat picture, not angles, so the pitch is
        // turned into pixels first. With a gain of 1 and a focal length of 1000, a height of 1000
        // lies at 45 degrees.
        const double height = fromMiddle - queue->pitchOffset / queue->radAcross1;
        const auto radius = static_cast<float>(std::fabs(height) / halfDiagonal);
        const double gain = queue->projectionMode == kProjectThroughLens
                                ? QPanorama4DistortionCorrection_getf(&queue->lens, radius)
                                : 1.0;
        across = RawDouble_atan2(height * gain, queue->focal);
    }
    const double along = (x - offset) * queue->radAlong1;
    const double cosAcross = RawDouble_cos(across);
    // The vector has length 1, so its depth after the camera's rotation is the cosine of the angle
    // off the optical axis, which mapNodeRow compares with its limit.
    return {RawDouble_sin(along) * cosAcross, RawDouble_sin(across), cosAcross * RawDouble_cos(along)};
}

Ray rayAlongY(const QPanorama4ImageQueue* queue, double x, double y, int32_t offset) {
    const double fromMiddle = x - queue->canvasSize.alongY.width * 0.5;
    const double across = queue->projectionMode == kProjectLinear ? fromMiddle * queue->radAcross2
                                                                  : RawDouble_atan2(fromMiddle, queue->focal);
    const double along = (y + offset) * queue->radAlong2;
    const double cosAcross = RawDouble_cos(across);
    return {RawDouble_sin(across), RawDouble_sin(along) * cosAcross, cosAcross * RawDouble_cos(along)};
}

double columnOffset(const QPanorama4ImageQueue* queue, int32_t index) {
    return queue->columnOffsets ? queue->columnOffsets[std::min(index, queue->columnCount - 1)] : 0.0;
}

}  // namespace KAV_ENGINE
