// The instance: its buffer, its parts, its workers.
#include <algorithm>
#include <cstring>

#include "core/numbers.h"
#include "guided_filter/guided_filter.h"
#include "image_proc/planes.h"
#include "interface/zelvan3/context.h"
#include "math/raw_double.h"
#include "qpanorama4/camera/angles.h"

using namespace KAV_ENGINE;

extern "C" const char _kavori_image_stitcher_version[] = "Kavori Zelvan Ver.3.0.0 2017/07/27";

namespace {

constexpr int32_t kLargestSize = 0x7FFFFFFF;

// On 32-bit ARM. 32-bit x86 packs doubles closer.
static_assert(sizeof(void*) != 4 || alignof(double) != 8 || sizeof(kavori_Zelvan3_InitParam) == 56);

struct Sweep {
    SweepAxis axis;
    SweepSense sense;
};

// By KAVORI_SWEEP_ code.
constexpr Sweep kSweeps[] = {{kAxisOpen, kSenseOpen}, {kAxisY, kSenseOpen}, {kAxisX, kSenseOpen},
                             {kAxisY, kSceneDown},    {kAxisY, kSceneUp},   {kAxisX, kSceneRight},
                             {kAxisX, kSceneLeft}};

void constructParts(Zelvan3Context* context) {
    Env* env = &context->env;
    construct_Pel(&context->pel, env);
    construct_ParallelExecutor(&context->executor, env);
    construct_QPanorama4RenderParam(&context->previewCamera, env);
    construct_Image(&context->outputImage, &env->heap);
    construct_Image(&context->previewImage, &env->heap);
    construct_QPanorama4(&context->qpanorama, env);
    const int32_t direction = context->direction;
    const Sweep sweep = direction >= 0 && direction <= KAVORI_SWEEP_RIGHT ? kSweeps[direction] : kSweeps[0];
    context->qpanorama.sweepAxis = sweep.axis;
    context->qpanorama.sweepSense = sweep.sense;
}

Status readFormats(Zelvan3Context* context, const kavori_Zelvan3_InitParam& param) {
    const ImageFormat input = context->inputFormat = Image_getImageFormat(param.inputFormat);
    const ImageFormat output = context->outputFormat = Image_getImageFormat(param.outputFormat);
    context->previewFormat = Image_getImageFormat(param.previewFormat);
    if (!isSemiplanar420(output) || (input != kYuv420Planar && !isSemiplanar420(input))) return kUnsupported;
    if (input != kYuv420Planar && input != output) return kInvalidArgument;
    return context->previewFormat == kRgba8888 ? kOk : kUnsupported;
}

// Over the diagonal, in degrees.
double diagonalAngle(const kavori_Zelvan3_InitParam& param) {
    const double diagonal = RawDouble_hypot(param.inputWidth, param.inputHeight);
    const double halfWidth = RawDouble_tan(param.aovx * 0.5 * kPi / 180.0);
    return 2.0 * RawDouble_atan(halfWidth * diagonal / param.inputWidth) * 180.0 / kPi;
}

template <class Record>
Status wrapRecord(Image* image, const Record* data, ImageFormat format,
                  Status (*wrap)(Image*, const Record*, ImageFormat)) {
    construct_Image(image, nullptr);
    const bool isGood = data->width > 0 && data->height > 0 && hasRoom(data, format);
    return isGood ? wrap(image, data, format) : kInvalidArgument;
}

}  // namespace

namespace KAV_ENGINE {

Status describe(Image* image, const ImageData* data, ImageFormat format) {
    return wrapRecord(image, data, format, IF_initImage);
}

Status describe(Image* image, const ImageDataEx* data, ImageFormat format) {
    return wrapRecord(image, data, format, IF_initImageEx);
}

// What the canvas was laid out with where the sweep goes along its columns, the scale of the frames
// otherwise.
int32_t columnsOfTurn(const Zelvan3Context& context) {
    const QPanorama4Image& stage = context.qpanorama.imageStage;
    if (stage.axis == kAxisX) return stage.canvasSize.turnColumns & ~1;
    const double w = context.inputWidth, h = context.inputHeight;
    return toInt32(RawDouble_sqrt(w * w + h * h) / context.aovDiagonal * 360.0) & ~1;
}

// The executor's workers keep off the first four processors where there are more.
Status startPools(Pel* pel, ParallelExecutor* executor) {
    constexpr int32_t kFirst = 4, kMaxThreads = 64, kQueueCapacity = 64;
    const int32_t processors = std::clamp(Syscall_getNumberOfProcessors(pel->env), kFirst, kPelThreads);
    const bool hasMore = processors > kFirst;
    executor->requestedWorkers = hasMore ? processors - kFirst : kFirst;
    executor->processorMask = hasMore ? ((1u << processors) - 1) & 0xF0 : 0x0F;
    executor->callerParticipates = 0;
    executor->pinWorkers = 1;

    pel->params.numWorkers = processors;
    pel->params.callerParticipates = 0;
    pel->params.pinEachWorker = 1;
    pel->params.stealOnly = 1;
    Status status = Pel_init(pel);
    if (status == kOk) status = ParallelExecutor_init(executor, kMaxThreads, kQueueCapacity);
    if (status != kOk) stopPools(pel, executor);
    return status;
}

void stopPools(Pel* pel, ParallelExecutor* executor) {
    Pel_recycle(pel);
    ParallelExecutor_recycle(executor);
}

}  // namespace KAV_ENGINE

const char* kavori_Zelvan3_getVersion(void) {
    return _kavori_image_stitcher_version;
}

int32_t kavori_Zelvan3_getBufferSize(const kavori_Zelvan3_InitParam* param) {
    if (!param) return kInvalidArgument;
    constexpr int64_t kFrameReserve = 0x500000, kCanvasReserve = 50 << 20;
    const int32_t width = param->inputWidth, height = param->inputHeight;
    const ImageFormat input = Image_getImageFormat(param->inputFormat);
    const ImageFormat output = Image_getImageFormat(param->outputFormat);

    // The largest canvas: the sweep at the scale of the frame's shorter side.
    const int32_t across = toInt32(std::max(width, height) * 1.1);
    const int32_t along =
        toInt32(std::min(width, height) / std::min(param->aovx, param->aovy) * param->goalAngle);
    if (across < 0 || along < 0) return kInvalidArgument;
    GuidedFilterParam filter;
    GuidedFilterParam_setDefault(&filter);
    const int64_t finishing = std::max<int64_t>(GuidedFilter_getBufferSize(along, across, output, &filter),
                                                int64_t{width} * height * 10 + kFrameReserve);
    const uint64_t canvas = imageSizes(along, across, input).total;
    if (canvas > kLargestSize) return kInvalidArgument;
    const int64_t capture = static_cast<int64_t>(canvas) * 3 / 2 + kCanvasReserve;
    const int64_t size = Pel_getBufferSize() + kContextBytes + std::max(finishing, capture);
    return size <= kLargestSize ? static_cast<int32_t>(size) : kInvalidArgument;
}

int32_t kavori_Zelvan3_initialize(kavori_Zelvan3* panorama, void* buffer, int32_t size,
                                  const kavori_Zelvan3_InitParam* param) {
    if (!panorama || !buffer) return kInvalidArgument;
    *panorama = nullptr;
    if (!param || size <= 0) return kInvalidArgument;
    auto* context = layRecord<Zelvan3Context>(buffer, size, kContextBytes);
    if (!context) return kFatal;
    *panorama = reinterpret_cast<kavori_Zelvan3>(context);
    const Status status = readFormats(context, *param);
    if (status != kOk) return status;

    context->inputWidth = param->inputWidth;
    context->inputHeight = param->inputHeight;
    context->aovx = param->aovx;
    context->aovy = param->aovy;
    context->aovDiagonal = diagonalAngle(*param);
    context->outputRotation = param->outputRotation;
    context->goalAngle = param->goalAngle;
    context->direction = param->direction;
    context->drawThreshold = 1.0;
    context->unsharpStrength = 512;
    context->translationCancel = -1.0;
    context->endStatus = kFinished;
    constructParts(context);
    context->state = kInitialized;
    return kOk;
}

int32_t kavori_Zelvan3_finalize(kavori_Zelvan3* panorama) {
    return withContext(panorama, kAnyTime, {}, [&](Zelvan3Context& context) -> Status {
        const bool isCapturing = kDuringCapture.check(context.state) == kOk;
        if (!(context.state & kEnded)) destruct_QPanorama4(&context.qpanorama);
        destruct_Pel(&context.pel);
        destruct_ParallelExecutor(&context.executor);
        if (isCapturing || destruct_Env(&context.env) != kOk) {
            constructParts(&context);
            context.state = kInitialized;
            return kFatal;
        }
        std::memset(static_cast<void*>(&context), 0, kContextBytes);
        *panorama = nullptr;
        return kOk;
    });
}
