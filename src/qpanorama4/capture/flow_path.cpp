#include "qpanorama4/capture/flow_path.h"

#include <algorithm>

#include "concurrent/pel_kernel.h"
#include "core/numbers.h"
#include "image_proc/planes.h"
#include "motion/soft_gyro.h"
#include "qpanorama4/canvas/blur.h"
#include "qpanorama4/canvas/box_shrink.h"
#include "qpanorama4/canvas/lines.h"
#include "qpanorama4/capture/flow_grid.h"
#include "qpanorama4/capture/qpanorama4.h"
#include "qpanorama4/stitch/canvas_geometry.h"

namespace KAV_ENGINE {

struct FlowPath {
    SoftGyro gyro;
    Mvec8Real placement;  // from the canvas, turned as the frames are, to the last frame
};

namespace {

constexpr int32_t kNodes = 31;
constexpr uint8_t kFrameOnly = 128;

class ScopedFlow {
  public:
    explicit ScopedFlow(Env* env) { construct_QP4Flow(&flow_, env); }
    ~ScopedFlow() { destruct_QP4Flow(&flow_); }
    ScopedFlow(const ScopedFlow&) = delete;
    ScopedFlow& operator=(const ScopedFlow&) = delete;
    operator QP4Flow*() { return &flow_; }

  private:
    QP4Flow flow_;
};

struct Size {
    int32_t width, height;
};

Size turnedCanvas(const QPanorama4* panorama) {
    const Image* canvas = panorama->imageStage.canvas;
    return isTurned(panorama->outputRotation) ? Size{canvas->height, canvas->width}
                                              : Size{canvas->width, canvas->height};
}

Mvec8Real turnCanvas(const QPanorama4* panorama) {
    const Image* canvas = panorama->imageStage.canvas;
    const Size turned = turnedCanvas(panorama);
    return translation(turned.width / 2, turned.height / 2) *
           aboutZ(-panorama->outputRotation * kPi / 180.0) *
           translation(-(canvas->width / 2), -(canvas->height / 2));
}

// At the edge where the sweep starts, in the middle across it.
Mvec8Real firstPlacement(const QPanorama4* panorama) {
    const Size canvas = turnedCanvas(panorama);
    const int32_t right = canvas.width - panorama->inputWidth, bottom = canvas.height - panorama->inputHeight;
    switch (panorama->sweepSense) {
        case kSceneDown:
            return translation(-(right / 2), -bottom);
        case kSceneUp:
            return translation(-(right / 2), 0.0);
        case kSceneRight:
            return translation(-right, -(bottom / 2));
        default:
            return translation(0.0, -(bottom / 2));
    }
}

Status begin(QPanorama4* panorama) {
    releaseFlowPath(panorama);
    HeapBlock<FlowPath> path(&panorama->env->heap, 1);
    if (!path) return kOutOfMemory;
    SoftGyro* gyro = &path[0].gyro;
    construct_SoftGyro(gyro, &panorama->env->heap);
    gyro->targetPixels = panorama->inputWidth * panorama->inputHeight / 4;
    gyro->pointsPerLevel = 512;
    gyro->modelType = kRigid;
    gyro->estimator = kFitTwoPass;
    gyro->executor = panorama->executor;
    path[0].placement = firstPlacement(panorama);
    panorama->flowPath = path.release();
    return SoftGyro_init(gyro, panorama->inputWidth, panorama->inputHeight);
}

// Whether a pixel lies in the half of the frame that the sweep brings into view.
bool isInNewHalf(int32_t sense, const Image* frame, int32_t x, int32_t y) {
    switch (sense) {
        case kSceneDown:
            return y < frame->height / 2;
        case kSceneUp:
            return y >= frame->height / 2;
        case kSceneRight:
            return x < frame->width / 2;
        default:
            return x >= frame->width / 2;
    }
}

Status weighFrame(const QPanorama4* panorama, Image* weights) {
    const bool isFirst = panorama->processedFrames == 0;
    for (int32_t y = 0; y < weights->height; ++y) {
        for (int32_t x = 0; x < weights->width; ++x) {
            const bool isDrawn = isFirst || isInNewHalf(panorama->sweepSense, weights, x, y);
            rowOf(weights, y)[x] = isDrawn ? kFrameOnly : 0;
        }
    }
    return QPanorama4ImageFunc_blur_uint8(panorama->executor, &panorama->env->heap, weights, weights, 1.8);
}

struct Drawing {
    Image* canvas;
    const Image *frame, *weights;
    Mvec8Real toFrame;
    const QP4Flow* flow;

    CanvasPoint source(int32_t x, int32_t y) const {
        CanvasPoint at;
        double dx, dy;
        Mvec8Real_trans2DReal(&toFrame, &at.x, &at.y, x, y);
        QP4Flow_getMotion(flow, &dx, &dy, at.x / frame->width, at.y / frame->height);
        return {at.x + dx * frame->width, at.y + dy * frame->height};
    }
    uint16_t weightAt(const CanvasPoint& p) const {
        const int32_t x = std::clamp(toInt32(p.x), 0, weights->width - 1);
        return static_cast<uint16_t>(rowOf(weights, std::clamp(toInt32(p.y), 0, weights->height - 1))[x]
                                     << 8);
    }
    bool isBeside(const CanvasPoint& a, const CanvasPoint& b) const {
        return std::max(a.x, b.x) < 0.0 || std::max(a.y, b.y) < 0.0 || std::min(a.x, b.x) >= frame->width ||
               std::min(a.y, b.y) >= frame->height;
    }

    // From column `left` to before `right`.
    void drawLine(int32_t y, int32_t left, int32_t right) const {
        constexpr int32_t kNegligible = 2048;
        const CanvasPoint from = source(left, y), to = source(right, y);
        const uint16_t w0 = weightAt(from), w1 = weightAt(to);
        if (isBeside(from, to) || std::max(w0, w1) <= kNegligible) return;
        const auto fixed = [](double value) { return toInt32(value * 32768.0); };
        const int32_t length = right - left, sx = fixed(from.x), sy = fixed(from.y);
        const int32_t dx = fixed((to.x - from.x) / length), dy = fixed((to.y - from.y) / length);
        QP4R_blend_line_uint8(rowOf(canvas, y) + left, length, frame, sx, sy, dx, dy, w0, w1);
        if (y % 2 != 0) return;
        const Image chroma = planeView(frame, 1);
        QP4R_blend_line_uint88(rowOf(canvas, y / 2, 1) + left, length & ~1, &chroma, sx / 2, sy / 2, dx, dy,
                               w0, w1);
    }
};

Status drawFrame(QPanorama4* panorama, const Image* frame, const QP4Flow* flow, const Mvec8Real& placement) {
    ScopedImage weights(panorama->env);
    Status status = weights.init(kUint8, frame->width, frame->height);
    if (status == kOk) status = weighFrame(panorama, weights);
    if (status != kOk) return status;
    Image* canvas = panorama->imageStage.canvas;
    const Drawing drawing = {canvas, frame, weights, placement * turnCanvas(panorama), flow};
    constexpr int32_t kBand = 4, kSegment = 64;
    return forItems(panorama->pel, (canvas->height + kBand - 1) / kBand, [&](int32_t band) {
        const int32_t end = std::min((band + 1) * kBand, canvas->height);
        for (int32_t y = band * kBand; y < end; ++y) {
            for (int32_t x = 0; x < canvas->width; x += kSegment) {
                drawing.drawLine(y, x, std::min(x + kSegment, canvas->width));
            }
        }
        return kOk;
    });
}

Status checkFrame(const QPanorama4* panorama, const Image* frame) {
    if (!panorama->imageStage.canvas) return kInvalidState;
    if (!isSemiplanar420(frame->format) || !isSemiplanar420(panorama->imageStage.canvas->format)) {
        return kUnsupported;
    }
    return frame->width == panorama->inputWidth && frame->height == panorama->inputHeight ? kOk
                                                                                          : kInvalidArgument;
}

// Moves the placement on, and draws the frame there.
Status place(QPanorama4* panorama, const Image* frame, const QP4Flow* flow, const Mvec8Real& motion) {
    Mvec8Real* placement = &panorama->flowPath->placement;
    *placement = motion * *placement;
    Mvec8Real_normalize(placement, placement);
    const Status status = drawFrame(panorama, frame, flow, *placement);
    ++panorama->processedFrames;
    return status;
}

}  // namespace

Status QPanorama4_addImageDOF2(QPanorama4* panorama, Image* frame) {
    Status status = checkFrame(panorama, frame);
    if (status != kOk) return status;
    const bool isFirst = panorama->processedFrames == 0 || !panorama->flowPath;
    if (isFirst) status = begin(panorama);
    ScopedImage corrected(panorama->env), rolled(panorama->env);
    if (status == kOk) status = rolled.init(frame->format, frame->width, frame->height);
    QPanorama4DistortionCorrection* lens = &panorama->imageStage.queue.lens;
    if (status == kOk && lens->tableSize != 0) {
        lens->pel = panorama->pel;
        status = corrected.init(frame->format, frame->width, frame->height);
        if (status == kOk) status = QPanorama4DistortionCorrection_process(lens, corrected, frame);
        frame = corrected;
    }
    const bool isUpright = movesAlongY(panorama->sweepSense);
    if (status == kOk) status = warpToCylinder(panorama->pel, rolled, frame, panorama->focal, !isUpright);
    ScopedFlow still(panorama->env);
    if (status == kOk) status = QP4Flow_init(still, kNodes, kNodes);
    if (status != kOk) return status;

    Mvec8Real motion;
    Mvec8Real_setIdentity(&motion);
    SoftGyro* gyro = &panorama->flowPath->gyro;
    if (!isFirst) {
        status = SoftGyro_addImage(gyro, rolled);
        if (status == kOk) status = SoftGyro_outputMvecReal(gyro, &motion);
    }
    if (status == kOk) status = SoftGyro_setBaseImage(gyro, rolled);
    return status == kOk ? place(panorama, rolled, still, motion) : status;
}

Status QPanorama4_addImageDOF2_(QPanorama4* panorama, Image* frame) {
    Status status = checkFrame(panorama, frame);
    if (status != kOk) return status;
    const bool isFirst = panorama->processedFrames == 0 || !panorama->flowPath;
    if (isFirst) status = begin(panorama);
    Image* work = &panorama->workFrame;
    if (status == kOk) {
        status = Image_init(work, panorama->workWidth, panorama->workHeight, nullptr, frame->format);
    }
    if (status == kOk) {
        status = QPanorama4ImageFunc_shrinkImage(panorama->executor, panorama->pel, work, frame);
    }
    ScopedFlow cylinder(panorama->env);
    if (status == kOk) status = QP4Flow_init(cylinder, kNodes, kNodes);
    if (status != kOk) return status;
    const int32_t size[] = {frame->width, frame->height};
    QP4Flow_setCylindricalProj(cylinder, frame, size, panorama->focal, panorama->sweepAxis == kAxisXFlow);

    QPanorama4Engine* engine = &panorama->engine;
    Mvec8Real motion;
    Mvec8Real_setIdentity(&motion);
    QPanorama4Engine_addImage(engine, work, nullptr);
    if (!isFirst) status = QPanorama4Engine_outputMvecReal(engine, &motion);
    if (status != kOk) return status;
    QPanorama4Engine_outputRotMvecReal(engine, &panorama->currentRotation);
    const double ratio = static_cast<double>(frame->width) / work->width;
    status = place(panorama, frame, cylinder, scaling(ratio) * motion * scaling(1.0 / ratio));
    return status | QPanorama4Engine_addKeyframe(engine, work, &panorama->currentRotation);
}

void releaseFlowPath(QPanorama4* panorama) {
    if (!panorama->flowPath) return;
    destruct_SoftGyro(&panorama->flowPath->gyro);
    Heap2_free(&panorama->env->heap, panorama->flowPath);
    panorama->flowPath = nullptr;
}

}  // namespace KAV_ENGINE
