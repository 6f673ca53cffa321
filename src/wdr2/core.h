// The tone-mapping engine. A frame goes through four tasks on the Pel:
//
//   blur ───────┐
//               ├── draw ──┬── read back
//   histogram ──┘          └── blur and histogram of the next frame
//
// In a movie the first two have thus been done while the frame before was read back.
#pragma once

#include <cstdint>

#include "concurrent/pel.h"
#include "core/env.h"
#include "gles/gles.h"
#include "wdr2/base_layer.h"
#include "wdr2/gl_host.h"
#include "wdr2/histogram.h"
#include "wdr2/shaders.h"

namespace KAV_ENGINE {

enum class Wdr2Mode : int32_t { none, picture, movie };

struct Wdr2 {
    Gles gles;
    ImageProc proc;
    ImageProcGF gf;
    Image gammaTable;
    Wdr2Blur blur;
    Wdr2Histogram histogram;
    Wdr2OpenGLHost* host;
    Wdr2Shader shader;
    int32_t width, height;
    ImageFormat format;
    Wdr2Mode mode;
    int32_t frameCounter;  // 0: no analysis waits for the next frame
    Env* env;
    Pel* pel;
    Wdr2Parameters* parameters;
    const Image *in, *nextIn;
    Image* out;
};

constexpr uint32_t kNoBufferSize = 0xFFFFFFFF;

// Heap bytes for init and every exec; kNoBufferSize beyond 31 bits.
uint32_t Wdr2_getBufferSize(int32_t width, int32_t height, ImageFormat format, const Wdr2InitParams* init)
    KAV_SYMBOL(Wdr2_getBufferSize);

// Destructing gives back all that the engine has, its GL objects with their context, whichever call has
// failed.
Status construct_Wdr2(Wdr2* wdr, Env* env) KAV_SYMBOL(construct_Wdr2);
Status destruct_Wdr2(Wdr2* wdr) KAV_SYMBOL(destruct_Wdr2);

// For semi-planar 4:2:0 pictures of even size. The Pel and the parameters must stay.
Status Wdr2_init(Wdr2* wdr, Pel* pel, Wdr2Parameters* parameters, int32_t width, int32_t height,
                 ImageFormat format) KAV_SYMBOL(Wdr2_init);
// Deletes the GL objects.
Status Wdr2_recycle(Wdr2* wdr) KAV_SYMBOL(Wdr2_recycle);

Status Wdr2_startPicture(Wdr2* wdr) KAV_SYMBOL(Wdr2_startPicture);
Status Wdr2_startMovie(Wdr2* wdr) KAV_SYMBOL(Wdr2_startMovie);

// Returns when all tasks have ended, with the OR of their results; what depends on a failed one is not run.
// `nextIn` may be null.
Status Wdr2_exec(Wdr2* wdr, Image* out, const Image* nextIn, const Image* in) KAV_SYMBOL(Wdr2_exec);

// The tasks, and the runners that the Pel calls for them.
#define KAV_WDR2_TASK(name)                                                                       \
    Status Wdr2_##name##Task(Wdr2* wdr, PelWorkerContext* context) KAV_SYMBOL(Wdr2_##name##Task); \
    Status Wdr2_##name##Runner(PelWorkerContext* context, void* wdr, int32_t* next, int32_t end,  \
                               uint32_t mask, int32_t* pinned) KAV_SYMBOL(Wdr2_##name##Runner)

KAV_WDR2_TASK(blur);
KAV_WDR2_TASK(histogram);
KAV_WDR2_TASK(glDraw);
KAV_WDR2_TASK(glRead);

#undef KAV_WDR2_TASK

}  // namespace KAV_ENGINE
