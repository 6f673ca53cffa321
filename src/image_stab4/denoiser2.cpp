#include "image_stab4/denoiser2.h"

#include <algorithm>
#include <utility>

#include "concurrent/bands.h"
#include "core/heap.h"
#include "core/numbers.h"
#include "image_proc/planes.h"
#include "image_stab4/denoise_rows.h"
#include "image_stab4/sharpen.h"
#include "qpanorama4/canvas/planes.h"

namespace KAV_ENGINE {
namespace {

// A plane and a second buffer for it. Each pass reads the newest pixels and writes the other buffer.
class PassBuffers {
  public:
    PassBuffers(const Image& plane, uint8_t* scratch) : newest_(plane), spare_(plane) {
        spare_.plane0 = scratch;
        spare_.pitch0 = plane.width * (plane.format == kUint88 ? 2 : 1);
    }

    // Calls smoothRow(to, from, y) for `rows` rows.
    template <class SmoothRow>
    Status run(Pel* pel, int32_t rows, const SmoothRow& smoothRow) {
        const Status status = forItems(pel, rows, [&](int32_t y) {
            smoothRow(&spare_, &newest_, y);
            return kOk;
        });
        std::swap(newest_, spare_);
        return status;
    }
    const Image* newest() const { return &newest_; }

  private:
    Image newest_, spare_;
};

bool isValidPass(int32_t radius, int32_t samples, int32_t centerWeight) {
    constexpr int32_t kMostWeight = 128;  // of the centre, its four neighbours and the ring
    return radius >= 0 && radius <= SamplePattern::kLargestRadius && samples >= 0 && centerWeight >= 0 &&
           int64_t{samples} + centerWeight + 4 <= kMostWeight;
}

bool isValid(const ImageStab4Denoiser2Param& param) {
    const auto isPassCount = [](int32_t count) { return count >= 0 && count <= kMostDenoisePasses; };
    if (!isPassCount(param.lumaPasses) || !isPassCount(param.chromaPasses)) return false;
    for (int32_t i = 0; i < param.lumaPasses; ++i) {
        if (!isValidPass(param.lumaRadius[i], param.lumaSamples[i], param.lumaCenterWeight[i])) return false;
    }
    for (int32_t i = 0; i < param.chromaPasses; ++i) {
        if (!isValidPass(param.chromaRadius[i], param.chromaSamples[i], param.chromaCenterWeight[i])) {
            return false;
        }
    }
    return true;
}

int32_t toStrength(double strength) {
    return std::clamp(toInt32(strength), 0, 255);
}

// Scales all samples around 128.
Status scaleChroma(ParallelExecutor* executor, const Image* dst, const Image* src, int32_t gain) {
    constexpr int32_t kLargest = 1 << 20;  // makes every difference 0 or 255 already
    gain = std::clamp(gain, -kLargest, kLargest);
    return forBands(executor, dst->height, [=](Band band) {
        for (int32_t y = band.begin; y < band.end; ++y) {
            const uint8_t* in = rowOf(src, y);
            uint8_t* out = rowOf(dst, y);
            for (int32_t i = 0; i < 2 * dst->width; ++i) {
                out[i] = toByte(128 + ((gain * (in[i] - 128) + 512) >> 10));
            }
        }
        return kOk;
    });
}

// What the passes over one picture share.
struct Denoising {
    const ImageStab4Denoiser2& denoiser;
    const ImageStab4Denoiser2Param& param;
    const Image* strengthMap;
    SamplePattern* pattern;
    uint8_t* scratch;  // a second luma plane, and a chroma plane when the luma is done
    Image* guide;      // the smoothed luma at half its size
};

Status denoiseLuma(const Denoising& work, Image* luma) {
    const ImageStab4Denoiser2Param& param = work.param;
    Pel* pel = work.denoiser.pel;
    PassBuffers buffers(*luma, work.scratch);
    Status status = kOk;
    if (param.preFilter) {
        const int32_t factor = std::clamp(param.preFilter, 0, 255);
        status |= buffers.run(pel, luma->height, [&](const Image* to, const Image* from, int32_t y) {
            dampSpikes(to, from, work.strengthMap, factor, y);
        });
    }
    work.pattern->start(param.lumaPasses);
    for (int32_t i = 0; i < param.lumaPasses; ++i) {
        const SmoothingPass pass = {
            .strengthMap = work.strengthMap,
            .ring = work.pattern->next(param.lumaRadius[i], param.lumaSamples[i]),
            .samples = param.lumaSamples[i],
            .centerWeight = param.lumaCenterWeight[i],
            .strength = toStrength(param.lumaStrength[i]),
            .smoothBias = std::clamp(param.lumaSmoothBias[i], 0, 255),
        };
        status |= buffers.run(pel, luma->height, [&](const Image* to, const Image* from, int32_t y) {
            smoothLumaRow(to, from, pass, y);
        });
    }
    const Image* newest = buffers.newest();
    status |= forItems(pel, work.guide->height, [&](int32_t y) {
        halveLumaRow(work.guide, newest, y);
        return kOk;
    });
    if (status != kOk) return status;
    if (param.sharpenAmount != 0) {
        return ImageStab4ImageFunc_adaSharp5x5_uint8(work.denoiser.executor, work.denoiser.heap, luma, newest,
                                                     param.sharpenSigma1, param.sharpenSigma2,
                                                     param.sharpenAmount, param.sharpenThreshold);
    }
    return newest->plane0 == luma->plane0 ? kOk : QPanorama4ImageFunc_cpy_uint8(pel, luma, newest);
}

// `rows` counts the row that an odd height adds to the plane's view.
Status denoiseChroma(const Denoising& work, Image* chroma, int32_t rows) {
    const ImageStab4Denoiser2Param& param = work.param;
    Pel* pel = work.denoiser.pel;
    PassBuffers buffers(*chroma, work.scratch);
    Status status = kOk;
    work.pattern->start(param.chromaPasses);
    for (int32_t i = 0; i < param.chromaPasses; ++i) {
        const SmoothingPass pass = {
            .strengthMap = work.strengthMap,
            .ring = work.pattern->next(param.chromaRadius[i], param.chromaSamples[i]),
            .samples = param.chromaSamples[i],
            .centerWeight = param.chromaCenterWeight[i],
            .strength = toStrength(param.chromaStrength[i]),
            .smoothBias = 0,
        };
        status |= buffers.run(pel, rows, [&](const Image* to, const Image* from, int32_t y) {
            smoothChromaRow(to, from, work.guide, pass, y);
        });
    }
    if (status != kOk) return status;
    Image newest = *buffers.newest();
    newest.height = chroma->height = rows;
    if (param.chromaGain != 1024) {
        return scaleChroma(work.denoiser.executor, chroma, &newest, param.chromaGain);
    }
    return newest.plane0 == chroma->plane0 ? kOk : QPanorama4ImageFunc_cpy_uint88(pel, chroma, &newest);
}

}  // namespace

Status construct_ImageStab4Denoiser2(ImageStab4Denoiser2* denoiser, Heap2* heap) {
    *denoiser = {heap, nullptr, nullptr};
    return kOk;
}

Status ImageStab4Denoiser2_setPel(ImageStab4Denoiser2* denoiser, Pel* pel) {
    denoiser->pel = pel;
    return kOk;
}

Status ImageStab4Denoiser2_reduceNoise(ImageStab4Denoiser2* denoiser, Image* dst, Image* src,
                                       Image* strengthMap, const ImageStab4Denoiser2Param* param) {
    const int32_t width = dst->width, height = dst->height;
    if (!isSemiplanar420(dst->format) || !isSemiplanar420(src->format)) return kUnsupported;
    if (src->format != dst->format || src->width != width || src->height != height || !isValid(*param) ||
        strengthMap->width < (width + 7) / 8 || strengthMap->height < (height + 7) / 8) {
        return kInvalidArgument;
    }
    if (width < 1 || height < 1) return kOk;

    const bool hasPasses = param->preFilter || param->lumaPasses || param->chromaPasses;
    const int32_t chromaRows = (height + 1) / 2;
    HeapBlock<uint8_t> scratch(denoiser->heap, hasPasses ? (int64_t{width} + 1) * (height + 1) : 0);
    HeapBlock<SamplePattern> pattern(denoiser->heap, 1);
    ScopedImage guide(denoiser->heap);
    Status status = guide.init(kUint8, (width + 1) / 2, param->chromaPasses ? chromaRows : 0);
    if (status != kOk) return status;
    if (!scratch || !pattern) return kOutOfMemory;

    if (src->plane0 != dst->plane0) status = Image_copy(dst, src);
    const Denoising work = {*denoiser, *param, strengthMap, pattern.get(), scratch.get(), guide};
    Image luma = planeView(dst, 0), chroma = planeView(dst, 1);
    if (status == kOk) status = denoiseLuma(work, &luma);
    if (status == kOk) status = denoiseChroma(work, &chroma, chromaRows);
    return status;
}

}  // namespace KAV_ENGINE
