// The instance behind the panorama interface, and what every call of it checks first.
#pragma once

#include <initializer_list>

#include "concurrent/parallel_executor.h"
#include "concurrent/pel.h"
#include "core/env.h"
#include "image/image_record.h"
#include "kavori/zelvan3.h"
#include "qpanorama4/capture/preview_camera.h"
#include "qpanorama4/capture/qpanorama4.h"

namespace KAV_ENGINE {

// Bits of the state; they are only ever added.
enum Zelvan3State : int32_t {
    kInitialized = 2,
    kStarted = 4,   // the workers run
    kAttached = 8,  // a frame was taken
    kEnded = 16,
    kPrepared = 32,  // for a capture, not only for work on finished pictures
};

enum EndStatus : int32_t { kLoopClosed = 0, kFinished = 1, kStopped = 2 };

// Where the canvas shows the same scene a full turn apart: left, top, right and bottom of each.
struct Strips {
    int32_t a[4], b[4];
};

struct Zelvan3Context {
    QPanorama4 qpanorama;
    Env env;
    Pel pel;
    ParallelExecutor executor;
    QPanorama4RenderParam previewCamera;
    double aovDiagonal;
    double aovx, aovy;
    int32_t inputWidth, inputHeight;
    ImageFormat inputFormat, outputFormat, previewFormat;
    Image outputImage, previewImage;
    int32_t outputRotation;
    double goalAngle;
    double sweptAngle;  // as the host has told it for end; else 0
    int32_t direction;
    int32_t lastSense;  // at the last frame
    int32_t clipRect[4];
    Strips strips;
    double drawThreshold;
    int32_t unsharpStrength, noiseLevel;
    double lens[4];
    double translationCancel;
    int32_t attachCount;
    int32_t state;
    int32_t stopStatus;
    int32_t endStatus;
    kavori_Zelvan3_Info360 info360;
};

// What a call needs of the state, and what rules it out.
struct Gate {
    int32_t needed, refused;

    constexpr Status check(int32_t state) const {
        return (state & needed) == needed && (state & refused) == 0 ? kOk : kInvalidState;
    }
};
constexpr Gate kAnyTime = {kInitialized, 0};
constexpr Gate kBeforeStart = {kInitialized, kStarted};
constexpr Gate kBeforeEnd = {kInitialized, kEnded};
constexpr Gate kWithCapture = {kInitialized | kStarted | kPrepared, 0};
constexpr Gate kDuringCapture = {kInitialized | kStarted | kPrepared, kEnded};
constexpr Gate kAfterFrame = {kInitialized | kAttached, 0};
constexpr Gate kBetweenFrames = {kInitialized | kAttached, kEnded};
constexpr Gate kAfterEnd = {kInitialized | kEnded, 0};

inline Zelvan3Context* contextOf(const kavori_Zelvan3* handle) {
    return handle ? reinterpret_cast<Zelvan3Context*>(*handle) : nullptr;
}

// Runs body(context), which returns a Status, when neither the handle nor a required pointer is null and the
// state admits the call.
template <class Body>
Status withContext(const kavori_Zelvan3* handle, Gate gate, std::initializer_list<const void*> required,
                   const Body& body) {
    Zelvan3Context* context = contextOf(handle);
    if (!context) return kInvalidArgument;
    for (const void* pointer : required) {
        if (!pointer) return kInvalidArgument;
    }
    const Status status = gate.check(context->state);
    return status == kOk ? body(*context) : status;
}

// Make `image` describe a caller's planes. kInvalidArgument for a record without a size or one of its planes,
// or with rows that overlap.
Status describe(Image* image, const ImageData* data, ImageFormat format);
Status describe(Image* image, const ImageDataEx* data, ImageFormat format);

// How many columns of the canvas a full turn takes; an even number.
int32_t columnsOfTurn(const Zelvan3Context& context);

// Start the workers of an instance, all or none, and stop them.
Status startPools(Pel* pel, ParallelExecutor* executor);
void stopPools(Pel* pel, ParallelExecutor* executor);

// The instance's own context comes first in its buffer, the heap behind it. It has this much room at least,
// so that buffers keep the sizes that callers know.
constexpr uint32_t kContextBytes = sizeof(Zelvan3Context) > 878648 ? sizeof(Zelvan3Context) : 878648;

}  // namespace KAV_ENGINE

// The calls behind start, attach and getCurrentDirection2. They check the state only.
extern "C" {
#pragma GCC visibility push(default)
int32_t kavori_Zelvan3_start_internal(KAV_ENGINE::Zelvan3Context* context);
int32_t _kavori_Zelvan3_attach(KAV_ENGINE::Zelvan3Context* context, KAV_ENGINE::Image* frame, int32_t* stop);
int32_t _kavori_Zelvan3_getCurrentDirection2(KAV_ENGINE::Zelvan3Context* context, int32_t* direction);
extern const char _kavori_image_stitcher_version[];
#pragma GCC visibility pop
}
