#include "interface/zelvan3/finishing.h"

#include <algorithm>

#include "concurrent/parallel_executor.h"
#include "core/env.h"
#include "denoise/denoiser.h"
#include "guided_filter/guided_filter.h"
#include "image_proc/image_proc.h"
#include "image_proc/planes.h"
#include "image_stab4/denoiser2.h"
#include "image_stab4/sharpen.h"
#include "qpanorama4/canvas/sharpen.h"

namespace KAV_ENGINE {

namespace {

bool isEmpty(const int32_t* rect) {
    return rect[kLeft] >= rect[kRight] || rect[kTop] >= rect[kBottom];
}

Status reduceChromaNoise(ParallelExecutor* executor, Env* env, Image* image) {
    // The denoiser wants an executor. One that was never started takes no tasks, and leaves them to this
    // thread.
    ParallelExecutor idle;
    construct_ParallelExecutor(&idle, env);
    Denoiser denoiser;
    construct_Denoiser(&denoiser, &env->heap);
    denoiser.executor = executor ? executor : &idle;
    denoiser.removeSpikeNoise = 0;
    denoiser.lumaLevel = 0;
    denoiser.chromaLevel = 1;
    denoiser.chromaStrength = 5;
    const Status status = Denoiser_reduceNoise(&denoiser, image, image);
    destruct_Denoiser(&denoiser);
    destruct_ParallelExecutor(&idle);
    return status == kUnsupported ? kOk : status;  // in this format: smaller than the filter's reach
}

Status smoothLuma(Pel* pel, Env* env, Image* luma, double level, int32_t length) {
    GuidedFilterParam param;
    GuidedFilterParam_setDefault(&param);
    GuidedFilter filter;
    construct_GuidedFilter(&filter, env);
    GuidedFilter_setPel(&filter, pel);
    Status status = GuidedFilter_init(&filter, luma->width, luma->height, &param);
    if (status == kOk) {
        status = GuidedFilter_execute(&filter, nullptr, luma, static_cast<float>(level) * 0.5f, length);
        if (status == kInvalidArgument && length <= filter.maxLength) status = kOk;  // shorter than a line
    }
    destruct_GuidedFilter(&filter);
    return status;
}

}  // namespace

Status QPanorama4Util_unsharp(ParallelExecutor* executor, Env* env, const int32_t* rect, Image* image,
                              double sigmaA, double sigmaB, double strength) {
    if (isEmpty(rect)) return kOk;
    Image luma = {};
    const Status status = viewLuma(&luma, image, rect);
    if (status != kOk) return status;
    return QP4_unsharp(executor, &env->heap, &luma, &luma, sigmaA, sigmaB, strength * 0.5,
                       image->width > image->height);
}

Status QPanorama4Util_denoise(ParallelExecutor* executor, Pel* pel, Env* env, const int32_t* rect,
                              Image* image, double level, int32_t length) {
    if (isEmpty(rect)) return kOk;
    if (!isSemiplanar420(image->format)) return kUnsupported;
    Image part = {}, luma = {};
    Status status = viewRect(&part, image, rect);
    if (status == kOk) status = viewLuma(&luma, image, rect);
    if (status != kOk) return status;
    const Status ofChroma = reduceChromaNoise(executor, env, &part);
    const Status ofLuma = smoothLuma(pel, env, &luma, level, length);
    return ofChroma != kOk ? ofChroma : ofLuma;
}

Status QPanorama4Util_denoise_unsharp(ParallelExecutor* executor, Pel* pel, Env* env, const int32_t* rect,
                                      Image* image, double level, int32_t strength) {
    if (isEmpty(rect)) return kOk;
    Heap2* heap = &env->heap;
    Image part = {};
    ScopedImage strengthMap(heap);
    Status status = viewRect(&part, image, rect);
    if (status == kOk) status = strengthMap.init(kUint8, part.width / 8 + 1, part.height / 8 + 1);
    if (status != kOk) return status;
    constexpr uint8_t kEverywhere = 16;
    for (int32_t y = 0; y < strengthMap->height; ++y) {
        std::fill_n(rowOf(strengthMap, y), strengthMap->width, kEverywhere);
    }

    ImageStab4Denoiser2Param param = {};
    param.lumaPasses = param.chromaPasses = 1;
    param.lumaRadius[0] = 7;
    param.lumaSamples[0] = param.lumaCenterWeight[0] = 16;
    param.lumaStrength[0] = level / 5.0;
    param.lumaSmoothBias[0] = 32;
    param.chromaRadius[0] = 10;
    param.chromaSamples[0] = param.chromaCenterWeight[0] = 16;
    param.chromaStrength[0] = 5.0;
    param.sharpenAmount = part.width >= kNarrowestPlane ? strength / 2 : 0;
    param.sharpenSigma2 = 0.1;
    param.sharpenSigma1 = 0.6;
    param.chromaGain = 1024;

    ImageStab4Denoiser2 denoiser;
    construct_ImageStab4Denoiser2(&denoiser, heap);
    denoiser.executor = executor;
    denoiser.pel = pel;
    return ImageStab4Denoiser2_reduceNoise(&denoiser, &part, &part, strengthMap, &param);
}

}  // namespace KAV_ENGINE
