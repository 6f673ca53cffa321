#include "qpanorama4/capture/flow_path.h"

#include <utility>

#include "core/step_timer.h"
#include "image_proc/planes.h"
#include "math/raw_double.h"
#include "motion/soft_gyro.h"
#include "qpanorama4/canvas/box_shrink.h"
#include "qpanorama4/canvas/planes.h"
#include "qpanorama4/capture/flow_draw.h"
#include "qpanorama4/capture/flow_grid.h"
#include "qpanorama4/capture/qpanorama4.h"
#include "qpanorama4/stitch/blend_map.h"
#include "qpanorama4/stitch/canvas_geometry.h"

namespace KAV_ENGINE {

struct FlowPath {
    SoftGyro gyro;
    Mvec8Real placement;  // from the canvas, turned as the frames are, to the last frame on its cylinder
};

namespace {

constexpr int32_t kNodes = 31;

class ScopedFlow {
  public:
    explicit ScopedFlow(Env* env) { construct_QP4Flow(&flow_, env); }
    ~ScopedFlow() { destruct_QP4Flow(&flow_); }
    ScopedFlow(const ScopedFlow&) = delete;
    ScopedFlow& operator=(const ScopedFlow&) = delete;

    Status init() { return QP4Flow_init(&flow_, kNodes, kNodes); }
    operator QP4Flow*() { return &flow_; }

  private:
    QP4Flow flow_;
};

// In the frames.
bool sweepsAlongX(const QPanorama4* panorama) {
    return !movesAlongY(panorama->sweepSense);
}

CanvasSize turnedCanvas(const QPanorama4* panorama) {
    const Image* canvas = panorama->imageStage.canvas;
    return isTurned(panorama->outputRotation) ? CanvasSize{canvas->height, canvas->width}
                                              : CanvasSize{canvas->width, canvas->height};
}

Mvec8Real canvasToFrame(const QPanorama4* panorama) {
    const Image* canvas = panorama->imageStage.canvas;
    const CanvasSize turned = turnedCanvas(panorama);
    return panorama->flowPath->placement * translation(turned.width / 2, turned.height / 2) *
           undoRotation(panorama->outputRotation) * translation(-(canvas->width / 2), -(canvas->height / 2));
}

// At the edge where the sweep starts, in the middle across it.
Mvec8Real firstPlacement(const QPanorama4* panorama) {
    const CanvasSize canvas = turnedCanvas(panorama);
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

void moveOn(FlowPath* path, const Mvec8Real& motion) {
    path->placement = motion * path->placement;
    Mvec8Real_normalize(&path->placement, &path->placement);
}

// Frames that went by while the sweep was open do not count: they were not drawn.
bool isFirstFrame(const QPanorama4* panorama) {
    return panorama->processedFrames == 0 || !panorama->flowPath;
}

// For a caller who has asked for output and given no canvas.
Status makeOwnCanvas(QPanorama4* panorama, CanvasSize size, ImageFormat format) {
    Image* canvas = &panorama->imageStage.ownCanvas;
    QPanorama4_setOutputImage(panorama, nullptr);
    Status status = Image_init(canvas, size.width, size.height, nullptr, format);
    if (status == kOk) status = ImageProc_clear(&panorama->proc, canvas, 0, 128, 128);
    return status == kOk ? QPanorama4_setOutputImage(panorama, canvas) : status;
}

Status beginSweep(QPanorama4* panorama, const Image* frame, CanvasSize ownSize) {
    releaseFlowPath(panorama);
    QPanorama4Image* stage = &panorama->imageStage;
    if (stage->outputAttached && (!stage->canvas || stage->canvas == &stage->ownCanvas)) {
        const Status status = makeOwnCanvas(panorama, ownSize, frame->format);
        if (status != kOk) return status;
    }
    if (!stage->canvas) return kInvalidState;
    stage->axis = canvasAxis(sweepsAlongX(panorama) ? kAxisXFlow : kAxisYFlow, panorama->outputRotation);

    panorama->flowPath = HeapBlock<FlowPath>(&panorama->env->heap, 1).release();
    if (!panorama->flowPath) return kOutOfMemory;
    panorama->flowPath->placement = firstPlacement(panorama);
    SoftGyro* gyro = &panorama->flowPath->gyro;
    construct_SoftGyro(gyro, &panorama->env->heap);
    gyro->targetPixels = frame->width * frame->height / 4;
    gyro->pointsPerLevel = 512;
    gyro->modelType = kRigid;
    gyro->estimator = kFitTwoPass;
    gyro->executor = panorama->executor;
    return SoftGyro_init(gyro, frame->width, frame->height);
}

// Checks the frame, begins the sweep with the first one, and gives a copy without luma 0.
Status takeIn(QPanorama4* panorama, Image* copy, const Image* frame, CanvasSize ownSize) {
    if (!isSemiplanar420(frame->format)) return kUnsupported;
    if (frame->width != panorama->inputWidth || frame->height != panorama->inputHeight)
        return kInvalidArgument;
    Status status = isFirstFrame(panorama) ? beginSweep(panorama, frame, ownSize) : kOk;
    if (status != kOk) return status;
    const Image* canvas = panorama->imageStage.canvas;
    if (!canvas) return kInvalidState;
    if (!isSemiplanar420(canvas->format)) return kUnsupported;
    status = Image_copy(copy, frame);
    return status == kOk ? QP4_max1(panorama->pel, copy, copy) : status;
}

// The first frame is drawn whole, the others from their middle on.
Status weighFrame(QPanorama4* panorama, Image* map, const Image* frame, bool isFirst, uint8_t weight) {
    const Status status = Image_init(map, frame->width, frame->height, nullptr, kUint8);
    if (status != kOk) return status;
    return splitInHalves(&panorama->imageStage, map, isFirst ? kSenseOpen : panorama->sweepSense, weight);
}

// A first frame that fails leaves the next one to begin the sweep.
Status countFrame(QPanorama4* panorama, bool isFirst, Status status) {
    if (status == kOk) ++panorama->processedFrames;
    if (status != kOk && isFirst) releaseFlowPath(panorama);
    return status;
}

// Takes the lens distortion out of `frame` on the way.
Status rollUp(QPanorama4* panorama, Image* rolled, Image* frame) {
    QPanorama4DistortionCorrection* lens = &panorama->imageStage.queue.lens;
    lens->pel = panorama->pel;
    Status status = lens->tableSize != 0 ? QPanorama4DistortionCorrection_process(lens, frame, frame) : kOk;
    if (status == kOk) status = Image_init(rolled, frame->width, frame->height, nullptr, frame->format);
    if (status != kOk) return status;
    return warpToCylinder(panorama->pel, rolled, frame, panorama->focal, sweepsAlongX(panorama));
}

Status track(FlowPath* path, const Image* rolled, bool isFirst) {
    if (isFirst) return SoftGyro_setBaseImage(&path->gyro, rolled);
    Mvec8Real motion = {};
    Status status = SoftGyro_addImage(&path->gyro, rolled);
    if (status == kOk) status = SoftGyro_outputMvecReal(&path->gyro, &motion);
    if (status == kOk) status = SoftGyro_setBaseImage(&path->gyro, rolled);
    if (status == kOk) moveOn(path, motion);
    return status;
}

// Of the frame's pixels since the last frame, counted from its centre.
Status estimate(QPanorama4* panorama, Mvec8Real* motion, const Image* frame, bool isFirst) {
    QPanorama4Engine* engine = &panorama->engine;
    Image* work = &panorama->workFrame;
    Status status = Image_init(work, panorama->workWidth, panorama->workHeight, nullptr, frame->format);
    if (status == kOk)
        status = QPanorama4ImageFunc_shrinkImage(panorama->executor, panorama->pel, work, frame);
    if (status == kOk) status = QPanorama4Engine_addImage(engine, work, nullptr);
    if (status != kOk) return status;
    Mvec8Real_setIdentity(motion);
    if (!isFirst) status = QPanorama4Engine_outputMvecReal(engine, motion);
    const Mvec8Real toWork = translation(work->width * 0.5, work->height * 0.5) *
                             scaling(static_cast<double>(work->width) / frame->width,
                                     static_cast<double>(work->height) / frame->height);
    *motion = inverse(toWork) * *motion * toWork;
    return status;
}

// The place that a motion takes to (x, y).
CanvasPoint originOf(const Mvec8Real& motion, double x, double y) {
    const Mvec8Real back = inverse(motion);
    CanvasPoint origin;
    Mvec8Real_trans2DReal(&back, &origin.x, &origin.y, x, y);
    return origin;
}

// A motion of the picture, in two parts. Only the rigid one may add up along the sweep: perspective would
// swell the scene from frame to frame.
struct SplitMotion {
    Mvec8Real onCylinder;  // shifts and rolls the frame there
    Mvec8Real rest;        // in the frame: what a tilt across the sweep does to the perspective
};

// `motion` counts from the frame's centre, the parts from its corner.
SplitMotion split(const QPanorama4* panorama, const Mvec8Real& motion) {
    const bool alongX = sweepsAlongX(panorama);
    const double focal = panorama->focal;

    // A turn about the cylinder's axis is a mere shift on it.
    const CanvasPoint centre = originOf(motion, 0.0, 0.0);
    const double angle = RawDouble_atan2(alongX ? centre.x : centre.y, focal);
    const Mvec8Real turn = rotationInPixels(alongX ? aboutY(-angle) : aboutX(angle), focal);
    const Mvec8Real shift = alongX ? translation(-focal * angle, 0.0) : translation(0.0, -focal * angle);

    const Mvec8Real remainder = motion * inverse(turn);
    const CanvasPoint from = originOf(remainder, 0.0, 0.0), right = originOf(remainder, 1.0, 0.0);
    const Mvec8Real sway =
        aboutZ(-RawDouble_atan2(right.y - from.y, right.x - from.x)) * translation(-from.x, -from.y);

    // The cylinder has as many pixels as the frame, so that it stretches the frame's middle.
    const double length = alongX ? panorama->inputWidth : panorama->inputHeight;
    const double stretch = length / (focal * angleOfView(length, focal) * kPi / 180.0);
    const Mvec8Real toFrame = translation(panorama->inputWidth / 2, panorama->inputHeight / 2);
    const Mvec8Real toCylinder = toFrame * (alongX ? scaling(stretch, 1.0) : scaling(1.0, stretch));
    return {toCylinder * sway * shift * inverse(toCylinder),
            toFrame * remainder * inverse(sway) * inverse(toFrame)};
}

// Adds `bend` in full on the seam, the frame's middle line across the sweep, and hardly any of it a tenth of
// the frame away.
void bendAtSeam(QP4Flow* flow, const QP4Flow* bend, bool alongX) {
    constexpr double kSharpness = 200.0;
    for (int32_t line = 0; line < kNodes; ++line) {
        const double t = (line - (kNodes - 1) * 0.5) / (kNodes - 1);
        const auto weight = static_cast<float>(RawDouble_incomplete_pow(1.0 - t * t, kSharpness));
        for (int32_t i = 0; i < kNodes; ++i) {
            const int32_t node = alongX ? i * kNodes + line : line * kNodes + i;
            flow->grid[2 * node] += weight * bend->grid[2 * node];
            flow->grid[2 * node + 1] += weight * bend->grid[2 * node + 1];
        }
    }
}

// From the cylinder to the frame, bent so that the frame meets the last one. The grids lie over the full
// frame: their nodes stand on even pixels, which are too far apart in the work frame.
Status makeFlow(QPanorama4* panorama, QP4Flow* flow, const Image* frame, const Mvec8Real& rest) {
    ScopedFlow bend(panorama->env);
    const Status status = bend.init();
    if (status != kOk) return status;
    const int32_t size[] = {frame->width, frame->height};
    QP4Flow_setCylindricalProj(flow, frame, size, panorama->focal, sweepsAlongX(panorama));
    QP4Flow_setMvec(bend, frame, frame, &rest);
    bendAtSeam(flow, bend, sweepsAlongX(panorama));
    return kOk;
}

Status paintPreview(QPanorama4* panorama, bool isFirst) {
    if (!panorama->preview) return kOk;
    QPanorama4Image* stage = &panorama->imageStage;
    const Image* work = &panorama->workFrame;
    const Status status = weighFrame(panorama, &stage->blendMap, work, isFirst, 255);
    if (status != kOk) return status;
    const int32_t width = panorama->inputWidth, height = panorama->inputHeight;
    const CanvasPoint centre = originOf(canvasToFrame(panorama), width * 0.5, height * 0.5);
    return QPanorama4Image_rendPreview(stage, panorama->preview, width, height, centre.x, centre.y, work,
                                       &stage->blendMap, &panorama->currentRotation);
}

// The stitcher's canvas for a sweep along the same axis.
CanvasSize stitcherCanvas(const QPanorama4* panorama) {
    const bool isWide = sweepsAlongX(panorama) != isTurned(panorama->outputRotation);
    const CanvasSizes& sizes = panorama->imageStage.canvasSize;
    return isWide ? sizes.alongX : sizes.alongY;
}

}  // namespace

CanvasSize cylinderCanvas(const QPanorama4* panorama) {
    const double w = panorama->inputWidth, h = panorama->inputHeight, sweep = panorama->imageStage.maxSweep;
    const bool alongX = panorama->sweepAxis == kAxisXFlow;
    CanvasSize size = {canvasLength(alongX ? w * sweep / angleOfView(w, panorama->focal) : w * kSpareRoom),
                       canvasLength(alongX ? h * kSpareRoom : h * sweep / angleOfView(h, panorama->focal))};
    if (isTurned(panorama->outputRotation)) std::swap(size.width, size.height);
    return size;
}

Status QPanorama4_addImageDOF2(QPanorama4* panorama, Image* frame) {
    StepTimer timer(kCaptureFile, "kav_zlv3_QPanorama4_addImageDOF2");
    const bool isFirst = isFirstFrame(panorama);
    ScopedImage copy(panorama->env), rolled(panorama->env), weights(panorama->env);
    ScopedFlow still(panorama->env);
    Status status = takeIn(panorama, copy, frame, stitcherCanvas(panorama));
    if (status == kOk) status = rollUp(panorama, rolled, copy);
    timer.print();
    if (status == kOk) status = still.init();
    if (status == kOk) status = weighFrame(panorama, weights, frame, isFirst, kFrameOnly);
    timer.print();
    if (status == kOk) status = track(panorama->flowPath, rolled, isFirst);
    timer.print();
    if (status != kOk) return countFrame(panorama, isFirst, status);

    Image* canvas = panorama->imageStage.canvas;
    const int32_t whole[] = {0, 0, canvas->width & ~1, canvas->height};
    status = drawThroughFlow(panorama->pel, canvas, whole, {rolled, weights, canvasToFrame(panorama), still});
    timer.print();
    return countFrame(panorama, isFirst, status);
}

Status QPanorama4_addImageDOF2_(QPanorama4* panorama, Image* frame) {
    StepTimer timer(kCaptureFile, "kav_zlv3_QPanorama4_addImageDOF2_");
    const bool isFirst = isFirstFrame(panorama);
    ScopedImage copy(panorama->env), weights(panorama->env);
    ScopedFlow flow(panorama->env);
    Status status = takeIn(panorama, copy, frame, cylinderCanvas(panorama));
    if (status == kOk) status = weighFrame(panorama, weights, frame, isFirst, kFrameOnly);
    timer.print();
    Mvec8Real motion = {};
    if (status == kOk) status = estimate(panorama, &motion, frame, isFirst);
    timer.print();
    if (status != kOk) return countFrame(panorama, isFirst, status);

    const SplitMotion parts = split(panorama, motion);
    status = flow.init();
    if (status == kOk) status = makeFlow(panorama, flow, frame, parts.rest);
    timer.print();
    if (status != kOk) return countFrame(panorama, isFirst, status);
    moveOn(panorama->flowPath, parts.onCylinder);
    QPanorama4Engine_outputRotMvecReal(&panorama->engine, &panorama->currentRotation);

    Image* canvas = panorama->imageStage.canvas;
    const FlowFrame source = {copy, weights, canvasToFrame(panorama), flow};
    int32_t window[4];
    findWindow(window, canvas, source);
    status = drawThroughFlow(panorama->pel, canvas, window, source);
    timer.print();
    status |= paintPreview(panorama, isFirst);
    timer.print();
    status |=
        QPanorama4Engine_addKeyframe(&panorama->engine, &panorama->workFrame, &panorama->currentRotation);
    timer.print();
    return countFrame(panorama, isFirst, status);
}

void releaseFlowPath(QPanorama4* panorama) {
    if (!panorama->flowPath) return;
    destruct_SoftGyro(&panorama->flowPath->gyro);
    Heap2_free(&panorama->env->heap, panorama->flowPath);
    panorama->flowPath = nullptr;
}

}  // namespace KAV_ENGINE
