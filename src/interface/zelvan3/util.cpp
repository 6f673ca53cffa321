// Work on finished pictures.
#include <algorithm>
#include <cstring>

#include "core/numbers.h"
#include "image_proc/planes.h"
#include "interface/zelvan3/context.h"
#include "interface/zelvan3/finishing.h"
#include "qpanorama4/canvas/clipping_rect.h"
#include "qpanorama4/closure/closure.h"
#include "qpanorama4/closure/poles.h"

using namespace KAV_ENGINE;

namespace {

constexpr Gate kWithWorkers = {kInitialized | kStarted, 0};

struct Workers {
    ParallelExecutor* executor;
    Pel* pel;
};

// None before they are started: the work runs on the calling thread.
Workers workersOf(Zelvan3Context& context) {
    const bool isRunning = (context.state & kStarted) != 0;
    return {isRunning ? &context.executor : nullptr, isRunning ? &context.pel : nullptr};
}

// Runs filter(workers, env, rect, image) over a whole picture in the input format.
template <class Filter>
Status filterImage(kavori_Zelvan3* panorama, const ImageData* record, bool isNeeded, const Filter& filter) {
    return withContext(panorama, kAnyTime, {record}, [&](Zelvan3Context& context) -> Status {
        Image image;
        const Status status = describe(&image, record, context.inputFormat);
        if (status != kOk || !isNeeded) return status;
        if (!isSemiplanar420(image.format)) return kUnsupported;
        const int32_t rect[] = {0, 0, image.width, image.height};
        return filter(workersOf(context), &context.env, rect, &image);
    });
}

// What fillBlank works with, at the start of the caller's buffer.
struct FillBlankContext {
    Env env;
    ParallelExecutor executor;
    Pel pel;
};
constexpr uint32_t kLeastFillBlankBytes = 855324;
constexpr uint32_t kFillBlankBytes =
    alignUp(std::max<uint32_t>(sizeof(FillBlankContext), kLeastFillBlankBytes), 16u);

Status runFillBlank(FillBlankContext* work, const kavori_Zelvan3_Rect* content, Image* image) {
    construct_Pel(&work->pel, &work->env);
    construct_ParallelExecutor(&work->executor, &work->env);
    const Status status = startPools(&work->pel, &work->executor);
    if (status == kOk) {
        const int32_t rect[] = {content->left, content->top, content->right, content->bottom};
        QPanorama4Util_panorama360fillBlank(&work->executor, &work->pel, &work->env, rect, image, 128, 15.0,
                                            25.0);
    }
    destruct_Pel(&work->pel);
    destruct_ParallelExecutor(&work->executor);
    return status;
}

}  // namespace

int32_t kavori_Zelvan3_unsharpMask(kavori_Zelvan3* panorama, kavori_ImageData* image, int32_t strength) {
    return filterImage(panorama, image, strength != 0,
                       [&](Workers workers, Env* env, const int32_t* rect, Image* target) {
                           return QPanorama4Util_unsharp(workers.executor, env, rect, target, kUnsharpSigmaA,
                                                         kUnsharpSigmaB, strength);
                       });
}

int32_t kavori_Zelvan3_noiseReduction(kavori_Zelvan3* panorama, kavori_ImageData* image, int32_t level) {
    return filterImage(panorama, image, level != 0,
                       [&](Workers workers, Env* env, const int32_t* rect, Image* target) {
                           return QPanorama4Util_denoise(workers.executor, workers.pel, env, rect, target,
                                                         level, kDenoiseLength);
                       });
}

int32_t kavori_Zelvan3_noiseReduction_unsharpMask(kavori_Zelvan3* panorama, kavori_ImageData* image,
                                                  int32_t level, int32_t strength) {
    return filterImage(panorama, image, level != 0 || strength != 0,
                       [&](Workers workers, Env* env, const int32_t* rect, Image* target) {
                           return QPanorama4Util_denoise_unsharp(workers.executor, workers.pel, env, rect,
                                                                 target, level, strength);
                       });
}

int32_t kavori_Zelvan3_distortionCorrection(kavori_Zelvan3* panorama, kavori_ImageData* destination,
                                            const kavori_ImageData* source) {
    return withContext(panorama, kAnyTime, {source}, [&](Zelvan3Context& context) -> Status {
        Image from, to;
        Status status = describe(&from, source, context.inputFormat);
        if (status == kOk && destination) status = describe(&to, destination, context.outputFormat);
        if (status != kOk) return status;
        if (!isSemiplanar420(from.format)) return kUnsupported;

        QPanorama4DistortionCorrection lens;
        construct_QPanorama4DistortionCorrection(&lens, &context.env.heap);
        lens.pel = workersOf(context).pel;
        float k[4];
        std::transform(context.lens, context.lens + 4, k,
                       [](double value) { return static_cast<float>(value); });
        status = QPanorama4DistortionCorrection_setParam4(&lens, k);
        if (status == kOk) {
            status = QPanorama4DistortionCorrection_process(&lens, destination ? &to : &from, &from);
        }
        destruct_QPanorama4DistortionCorrection(&lens);
        return status;
    });
}

int32_t kavori_Zelvan3_makePanorama360(kavori_Zelvan3* panorama, const kavori_ImageData* canvas,
                                       int32_t overlapWidth, int32_t loopRect[4]) {
    return withContext(panorama, kWithWorkers, {canvas, loopRect}, [&](Zelvan3Context& context) -> Status {
        Image image;
        Heap2* heap = &context.env.heap;
        int32_t clip[4], loop[4], closure = 0;
        Status status = describe(&image, canvas, context.outputFormat);
        if (status != kOk) return status;
        coverBlackPixels(&image);
        status = QPanorama4Util_getClippingRect(heap, clip, &image);
        if (status != kOk) return status;
        if (overlapWidth < 1 || overlapWidth > clip[kRight] - clip[kLeft]) return kInvalidArgument;

        int32_t stripA[] = {clip[kLeft], 0, clip[kLeft] + overlapWidth, image.height};
        int32_t stripB[] = {clip[kRight] - overlapWidth, 0, clip[kRight], image.height};
        status =
            QPanorama4Util_makePanorama360_V2(heap, &context.executor, &context.pel, &image, stripA, stripB,
                                              kLoopSearchPercent, kLoopKeepsItsWidth, &closure, loop);
        if (status == kOk) status = QPanorama4Util_getClippingRect(heap, clip, &image);
        if (status != kOk) return status;
        const int32_t edges[] = {loop[kLeft], clip[kTop], loop[kRight], clip[kBottom]};
        std::copy_n(edges, 4, loopRect);
        keepCoveredRows(loopRect, &image);
        return kOk;
    });
}

int32_t kavori_Zelvan3_makePanorama360internal(kavori_Zelvan3* panorama, kavori_ImageData* image) {
    return withContext(panorama, kAnyTime, {image}, [](const Zelvan3Context&) { return kOk; });
}

int32_t kavori_Zelvan3_imageCopy(kavori_ImageDataEx* destination, const kavori_ImageDataEx* source,
                                 const char* format) {
    if (!destination || !source || !format) return kInvalidArgument;
    const ImageFormat code = Image_getImageFormat(format);
    if (code == kNoFormat) return kOk;
    Image to, from;
    Status status = describe(&to, destination, code);
    if (status == kOk) status = describe(&from, source, code);
    return status == kOk ? Image_copy(&to, &from) : status;
}

int32_t kavori_Zelvan3_getBufferSize_forFillBlank(int32_t width, int32_t, const char* format) {
    constexpr int32_t kRows = 64, kReserve = kLeastFillBlankBytes + (15 << 20);
    const int64_t rows = Image_getSize(width, kRows, Image_getImageFormat(format), kTotalBytes);
    const int64_t size = rows + (int64_t{width} * 3 + 2) * 8 + kReserve;
    return size >= kReserve && size <= 0x7FFFFFFF ? static_cast<int32_t>(size) : kInvalidArgument;
}

int32_t kavori_Zelvan3_fillBlank(kavori_ImageData* image, const kavori_Zelvan3_Rect* content,
                                 const char* format, void* work, int32_t workSize) {
    if (!image || !content || !format) return kInvalidArgument;
    auto* context = layRecord<FillBlankContext>(work, workSize, kFillBlankBytes);
    if (!context) return kFatal;
    Image target;
    Status status = describe(&target, image, Image_getImageFormat(format));
    if (status == kOk) status = runFillBlank(context, content, &target);
    if (destruct_Env(&context->env) != kOk) return kFatal;
    std::memset(static_cast<void*>(context), 0, kFillBlankBytes);
    return status;
}
