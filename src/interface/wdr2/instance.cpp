// The tone mapping's C interface.
#include <algorithm>
#include <cstring>

#include "image/image_record.h"
#include "image_proc/planes.h"
#include "interface/wdr2/context.h"

using namespace KAV_ENGINE;

namespace {

// Callers count on this figure; with 64-bit pointers the record is larger.
constexpr uint32_t kNominalInstanceBytes = 89188;
constexpr uint32_t kInstanceBytes = std::max<uint32_t>(sizeof(Wdr2Instance), kNominalInstanceBytes);
static_assert(sizeof(void*) > 4 || kInstanceBytes == kNominalInstanceBytes);

constexpr int32_t kShortestSide = 16;
constexpr int32_t kHighestLevel = 10;
constexpr Wdr2Levels kDefaultLevels = {
    .gamma = 5, .filterSizeRate = 8, .sigma = 5, .shadowContrast = 5, .highlightContrast = 5, .gain = 6};

struct Level {
    int32_t Wdr2Levels::*field;
    int32_t highest = kHighestLevel;

    bool allows(int32_t value) const { return value >= 0 && value <= highest; }
};
constexpr Level kGamma = {&Wdr2Levels::gamma};
constexpr Level kFilterSizeRate = {&Wdr2Levels::filterSizeRate, 100};
constexpr Level kSigma = {&Wdr2Levels::sigma};
constexpr Level kShadowContrast = {&Wdr2Levels::shadowContrast};
constexpr Level kHighlightContrast = {&Wdr2Levels::highlightContrast};
constexpr Level kGain = {&Wdr2Levels::gain};

bool isPictureSize(int32_t width, int32_t height) {
    return width >= kShortestSide && height >= kShortestSide && width % 2 == 0 && height % 2 == 0;
}

// The gate of every call: does work(instance) when there is an instance, and it has come as far as `state`.
template <class Work>
Status withInstance(const kavori_Wdr2* handle, Wdr2State state, const Work& work) {
    auto* instance = handle ? reinterpret_cast<Wdr2Instance*>(*handle) : nullptr;
    if (!instance) return kInvalidArgument;
    return instance->state & state ? work(instance) : kInvalidState;
}

void setParameters(Wdr2Instance* instance, const Wdr2InitParams* given, int32_t width, int32_t height) {
    Wdr2InitParams init;
    Wdr2Parameters_getInitParamsDefault(&init);
    init.gamma = 1.0f + 0.24f * static_cast<float>(instance->levels.gamma);
    if (given) std::memcpy(init.reserved, given->reserved, sizeof init.reserved);
    Wdr2ExecParams exec;
    kavori_Wdr2_levelsToExecParams(&instance->levels, &exec);
    Wdr2Parameters_setInitParamsValue(&instance->parameters, &init, &exec, width, height);
}

Status build(Wdr2Instance* instance, int32_t width, int32_t height, ImageFormat format) {
    construct_Pel(&instance->pel, &instance->env);
    Status status = construct_Wdr2(&instance->wdr, &instance->env);
    if (status == kOk) status = Pel_init(&instance->pel);
    if (status != kOk) return status;
    return Wdr2_init(&instance->wdr, &instance->pel, &instance->parameters, width, height, format);
}

// Goes on through every failure, since no worker may stay behind in the caller's buffer. Returns the first.
Status tearDown(Wdr2Instance* instance) {
    const Status ofEngine = destruct_Wdr2(&instance->wdr);
    const Status ofPel = destruct_Pel(&instance->pel);
    const Status ofHeap = destruct_Env(&instance->env) == kOk ? kOk : kBadWorkBuffer;
    std::memset(static_cast<void*>(instance), 0, kInstanceBytes);
    return ofEngine != kOk ? ofEngine : ofPel != kOk ? ofPel : ofHeap;
}

Status start(kavori_Wdr2* handle, Status (*startMode)(Wdr2*)) {
    return withInstance(handle, kWdr2Initialised, [&](Wdr2Instance* instance) {
        const Status status = startMode(&instance->wdr);
        if (status == kOk) instance->state |= kWdr2Started;
        return status;
    });
}

Status wrap(Image* image, const ImageData* record, const Wdr2& wdr) {
    const bool fits =
        hasRoom(record, wdr.format) && record->width == wdr.width && record->height == wdr.height;
    return fits ? IF_initImage(image, record, wdr.format) : kInvalidArgument;
}

Status getLevel(kavori_Wdr2* handle, Level level, int32_t* value) {
    if (!value) return kInvalidArgument;
    return withInstance(handle, kWdr2Initialised, [&](Wdr2Instance* instance) {
        *value = instance->levels.*level.field;
        return kOk;
    });
}

Status setLevel(kavori_Wdr2* handle, Level level, int32_t value) {
    return withInstance(handle, kWdr2Initialised, [&](Wdr2Instance* instance) {
        if (!level.allows(value)) return kInvalidArgument;
        instance->levels.*level.field = value;
        return kOk;
    });
}

}  // namespace

// -------------------------------------------------------------------------------------------- instance

const char* kavori_Wdr2_getVersion(void) {
    return "Kavori WDR engine Version 2.0.0  2016/06/17";
}

uint32_t kavori_Wdr2_getBufferSize(int32_t width, int32_t height, const char* name) {
    const ImageFormat format = Image_getImageFormat(name);
    if (!isSemiplanar420(format) || !isPictureSize(width, height)) return kNoBufferSize;
    Wdr2InitParams init;
    Wdr2Parameters_getInitParamsDefault(&init);
    const int64_t size =
        int64_t{Wdr2_getBufferSize(width, height, format, &init)} + Pel_getBufferSize() + kInstanceBytes;
    return size <= INT32_MAX ? static_cast<uint32_t>(size) : kNoBufferSize;
}

int32_t kavori_Wdr2_initialize(kavori_Wdr2* wdr, void* buffer, int32_t size, int32_t width, int32_t height,
                               const char* format) {
    return kavori_Wdr2_initializeWithParameter(wdr, buffer, size, width, height, format,
                                               kDefaultLevels.gamma);
}

int32_t kavori_Wdr2_initializeWithParameter(kavori_Wdr2* wdr, void* buffer, int32_t size, int32_t width,
                                            int32_t height, const char* format, int32_t gammaLevel) {
    return kavori_Wdr2_initializeWithParameter2(wdr, buffer, size, width, height, format, gammaLevel,
                                                nullptr);
}

int32_t kavori_Wdr2_initializeWithParameter2(kavori_Wdr2* wdr, void* buffer, int32_t size, int32_t width,
                                             int32_t height, const char* name, int32_t gammaLevel,
                                             const kavori_Wdr2_InitParams* params) {
    const ImageFormat format = Image_getImageFormat(name);
    if (!isSemiplanar420(format)) return kUnsupported;
    if (!wdr || !isPictureSize(width, height)) return kInvalidArgument;
    auto* instance = layRecord<Wdr2Instance>(buffer, size, kInstanceBytes);
    if (!instance) return kBadWorkBuffer;
    if (!kGamma.allows(gammaLevel)) return kInvalidArgument;

    instance->levels = kDefaultLevels;
    instance->levels.gamma = gammaLevel;
    setParameters(instance, params, width, height);
    const Status status = build(instance, width, height, format);
    if (status != kOk) {
        tearDown(instance);
        return status;
    }
    instance->state = kWdr2Initialised;
    *wdr = reinterpret_cast<kavori_Wdr2>(instance);
    return kOk;
}

int32_t kavori_Wdr2_finalize(kavori_Wdr2* wdr) {
    return withInstance(wdr, kWdr2Initialised, [&](Wdr2Instance* instance) {
        const Status ofGl = Wdr2_recycle(&instance->wdr);
        const Status ofRest = tearDown(instance);
        *wdr = nullptr;
        return ofGl != kOk ? ofGl : ofRest;
    });
}

// -------------------------------------------------------------------------------------------- pictures

int32_t kavori_Wdr2_startPicture(kavori_Wdr2* wdr) {
    return start(wdr, Wdr2_startPicture);
}

int32_t kavori_Wdr2_startMovie(kavori_Wdr2* wdr) {
    return start(wdr, Wdr2_startMovie);
}

int32_t kavori_Wdr2_exec(kavori_Wdr2* handle, const kavori_ImageData* out, const kavori_ImageData* nextIn,
                         const kavori_ImageData* in) {
    return withInstance(handle, kWdr2Started, [&](Wdr2Instance* instance) {
        Wdr2& wdr = instance->wdr;
        Wdr2ExecParams exec;
        kavori_Wdr2_levelsToExecParams(&instance->levels, &exec);
        Wdr2Parameters_setExecParamsValue(&instance->parameters, &exec, wdr.width, wdr.height);
        Wdr2Parameters_printValue(&instance->parameters);

        ScopedImage inImage(&instance->env), outImage(&instance->env), nextImage(&instance->env);
        Status status = wrap(inImage, in, wdr);
        if (status == kOk) status = wrap(outImage, out, wdr);
        if (status == kOk && nextIn) status = wrap(nextImage, nextIn, wdr);
        if (status != kOk) return status;
        return Wdr2_exec(&wdr, outImage, nextIn ? static_cast<Image*>(nextImage) : nullptr, inImage);
    });
}

// ---------------------------------------------------------------------------------------------- levels

void kavori_Wdr2_levelsToExecParams(const Wdr2Levels* levels, Wdr2ExecParams* exec) {
    constexpr float kPercentPerLevel = 0.4f, kSigmaPerLevel = 1.0f / 30;
    *exec = {
        .gain = levels->gain == kHighestLevel ? 0.0f : 1.0f + static_cast<float>(levels->gain) / 2,
        .shadowPercent = kPercentPerLevel * static_cast<float>(levels->shadowContrast),
        .highlightPercent = kPercentPerLevel * static_cast<float>(levels->highlightContrast),
        .filterSizePercent = static_cast<float>(levels->filterSizeRate),
        .sigma = kSigmaPerLevel + static_cast<float>(levels->sigma) * kSigmaPerLevel,
    };
}

int32_t kavori_Wdr2_getGammaLevel(kavori_Wdr2* wdr, int32_t* level) {
    return getLevel(wdr, kGamma, level);
}

#define KAV_LEVEL_ACCESSORS(name, level)                              \
    int32_t kavori_Wdr2_set##name(kavori_Wdr2* wdr, int32_t value) {  \
        return setLevel(wdr, level, value);                           \
    }                                                                 \
    int32_t kavori_Wdr2_get##name(kavori_Wdr2* wdr, int32_t* value) { \
        return getLevel(wdr, level, value);                           \
    }

KAV_LEVEL_ACCESSORS(FilterSizeRate, kFilterSizeRate)
KAV_LEVEL_ACCESSORS(SigmaLevel, kSigma)
KAV_LEVEL_ACCESSORS(ShadowContrastLevel, kShadowContrast)
KAV_LEVEL_ACCESSORS(HighlightContrastLevel, kHighlightContrast)
KAV_LEVEL_ACCESSORS(GainLevel, kGain)
