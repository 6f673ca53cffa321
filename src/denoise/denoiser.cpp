#include "denoise/denoiser.h"

#include <algorithm>

#include "denoise/block_wavefront.h"
#include "denoise/noise_kernels.h"

namespace KAV_ENGINE {

namespace {

struct LumaLevel {
    int32_t threshold, shift;
    bool reachesFar;
};
constexpr LumaLevel kLumaLevels[] = {{8, 1, false}, {12, 2, false}, {12, 2, true}, {16, 2, true}};
constexpr int32_t kMostLumaLevel = 4, kMostChromaLevel = kChromaPasses - 1;

// One kind of noise: the kernels for the inside of an image and for the frame around it.
struct NoiseFilter {
    BlockFilter inside;
    Status (*frame)(const void* args);
};

template <class Args, auto kInside, auto kFrame>
constexpr NoiseFilter kFilter = {
    [](const void* args, int32_t x0, int32_t y0, int32_t x1, int32_t y1) {
        return kInside(static_cast<const Args*>(args), x0, y0, x1, y1);
    },
    [](const void* args) { return kFrame(static_cast<const Args*>(args)); },
};
template <auto kInside, auto kFrame>
constexpr NoiseFilter kLuma = kFilter<DenoiserLumaArgs, kInside, kFrame>;
template <auto kInside, auto kFrame>
constexpr NoiseFilter kChroma = kFilter<DenoiserChromaArgs, kInside, kFrame>;

struct FilterFamily {
    NoiseFilter spikes, lumaNear, lumaFar, chroma;
    bool runsInBlocks;
};

constexpr FilterFamily packedLumaWith(NoiseFilter chroma) {
    return {
        kLuma<DenoiserYPacked_processRemoveSpikeNoise, DenoiserYPacked_processPaddingRemoveSpikeNoise>,
        kLuma<DenoiserYPacked_processK3, DenoiserYPacked_processPaddingK3>,
        kLuma<DenoiserYPacked_processK5, DenoiserYPacked_processPaddingK5>,
        chroma,
        true,
    };
}
constexpr FilterFamily kPlanar =
    packedLumaWith(kChroma<DenoiserYcc420P_process, DenoiserYcc420P_processPadding>);
constexpr FilterFamily kSemiplanar =
    packedLumaWith(kChroma<DenoiserYcc420Sp_process, DenoiserYcc420Sp_processPadding>);
constexpr FilterFamily kInterleaved = {
    kLuma<DenoiserYuv422I_processRemoveSpikeNoise, DenoiserYuv422I_processPaddingRemoveSpikeNoise>,
    kLuma<DenoiserYuv422I_processK3, DenoiserYuv422I_processPaddingK3>,
    kLuma<DenoiserYuv422I_processK5, DenoiserYuv422I_processPaddingK5>,
    kChroma<DenoiserYuv422I_process, DenoiserYuv422I_processPadding>,
    false,
};

const FilterFamily* familyOf(ImageFormat format) {
    if (format == kYuv420Planar) return &kPlanar;
    if (format == kYuv420Semiplanar || format == kYvu420Semiplanar) return &kSemiplanar;
    return alternatesLuma(format) ? &kInterleaved : nullptr;
}

// The filters of one call, in their order, with their arguments.
class NoiseFilters {
  public:
    NoiseFilters(const Denoiser* denoiser, const FilterFamily& family, Image* image, int32_t border)
        : luma_{image, image, {border, border, image->width - border, image->height - border}, 0, 0} {
        if (denoiser->removeSpikeNoise) add(family.spikes, &luma_);
        if (denoiser->lumaLevel > 0) {
            const LumaLevel& level = kLumaLevels[denoiser->lumaLevel - 1];
            const bool isOverridden = denoiser->lumaThresholdOverride != 0;
            luma_.threshold = isOverridden ? denoiser->lumaThresholdOverride : level.threshold;
            luma_.shift = isOverridden ? denoiser->lumaShiftOverride : level.shift;
            add(level.reachesFar ? family.lumaFar : family.lumaNear, &luma_);
        }
        if (denoiser->chromaLevel < 1) return;
        const int32_t strength =
            denoiser->chromaStrengthOverride ? denoiser->chromaStrengthOverride : denoiser->chromaStrength;
        for (int32_t pass = 0; pass <= denoiser->chromaLevel; ++pass) {
            chroma_[pass] = {image,
                             image,
                             {},
                             strength,
                             &kPassPatterns[pass],
                             &kLeftPattern,
                             &kTopPattern,
                             &kRightPattern,
                             &kBottomPattern};
            std::copy_n(luma_.rect, 4, chroma_[pass].rect);
            add(family.chroma, &chroma_[pass]);
        }
    }
    NoiseFilters(const NoiseFilters&) = delete;

    const int32_t* rect() const { return luma_.rect; }

    // Calls body(filter, arguments) for each.
    template <class Body>
    void forEach(const Body& body) const {
        for (int32_t i = 0; i < count_; ++i) body(filters_[i], args_[i]);
    }

  private:
    void add(const NoiseFilter& filter, const void* args) {
        filters_[count_] = filter;
        args_[count_++] = args;
    }

    static constexpr int32_t kMostFilters = 2 + kChromaPasses;
    static_assert(kMostFilters <= kMostBlockFilters);
    DenoiserLumaArgs luma_;
    DenoiserChromaArgs chroma_[kChromaPasses];
    NoiseFilter filters_[kMostFilters];
    const void* args_[kMostFilters];
    int32_t count_ = 0;
};

}  // namespace

int32_t Denoiser_getBufferSize() {
    return 6400;
}

Status construct_Denoiser(Denoiser* denoiser, Heap2* heap) {
    if (!denoiser) return kInvalidArgument;
    *denoiser = {};
    denoiser->heap = heap;
    denoiser->lumaLevel = 1;
    denoiser->chromaLevel = 1;
    denoiser->chromaStrength = 12;
    return kOk;
}

Status destruct_Denoiser(Denoiser* denoiser) {
    if (!denoiser) return kInvalidArgument;
    *denoiser = {};
    return kOk;
}

Status Denoiser_setParallelExecutor(Denoiser* denoiser, ParallelExecutor* executor) {
    if (!denoiser) return kInvalidArgument;
    denoiser->executor = executor;
    return kOk;
}

Status Denoiser_reduceNoise(Denoiser* denoiser, Image* dst, Image* src) {
    if (!denoiser || !dst || !src) return kInvalidArgument;
    const FilterFamily* family = familyOf(src->format);
    if (dst->plane0 != src->plane0 || !family) return kUnsupported;
    denoiser->lumaLevel = std::min(denoiser->lumaLevel, kMostLumaLevel);
    denoiser->chromaLevel = std::min(denoiser->chromaLevel, kMostChromaLevel);

    // As far as the filters read
    const int32_t border = denoiser->chromaLevel > 0    ? kChromaReach
                           : denoiser->lumaLevel > 0    ? 5
                           : denoiser->removeSpikeNoise ? 1
                                                        : 0;
    if (std::min(src->width, src->height) < 2 * border) return kUnsupported;
    if (!denoiser->executor) return kFatal;

    const NoiseFilters filters(denoiser, *family, src, border);
    const auto filterFrame = [](const NoiseFilter& filter, const void* args) { filter.frame(args); };
    if (!family->runsInBlocks) {
        filters.forEach(filterFrame);
        filters.forEach([&](const NoiseFilter& filter, const void* args) {
            const int32_t* rect = filters.rect();
            filter.inside(args, rect[kLeft], rect[kTop], rect[kRight], rect[kBottom]);
        });
        return kOk;
    }

    NRBlockFilter chain;
    construct_NRBlockFilter(&chain, denoiser->heap, denoiser->executor);
    Status status = NRBlockFilter_init(&chain, nullptr, filters.rect());
    if (status == kOk) {
        filters.forEach(filterFrame);
        filters.forEach([&](const NoiseFilter& filter, const void* args) {
            NRBlockFilter_addFilter(&chain, filter.inside, args);
        });
        status = NRBlockFilter_run(&chain);
    }
    destruct_NRBlockFilter(&chain);
    return status;
}

}  // namespace KAV_ENGINE
