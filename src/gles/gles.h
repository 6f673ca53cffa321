// An OpenGL ES 3.0 context of an instance's own, which any thread can borrow for a step of work:
//
//   Status status = withContext(gles, [&] { return draw(); });
//
// Whatever EGL or GL refuses gives kFailure.
#pragma once

#include <EGL/egl.h>

#include <cstdint>

#include "core/heap.h"
#include "core/status.h"
#include "gles/functions.h"

namespace KAV_ENGINE {

// What is current on a thread.
struct GlesBinding {
    EGLDisplay display;
    EGLSurface drawSurface, readSurface;
    EGLContext context;
};

struct GlesEglRecord {
    EGLDisplay display;
    EGLSurface surface;
    EGLContext context;
    GlesBinding saved;  // empty outside a step
};

struct Gles {
    int32_t clientVersion;
    int32_t reserved;
    Heap2* heap;
    GlesEglRecord* egl;  // null without a context
};

extern const EGLContext Gles_no_context KAV_SYMBOL(Gles_no_context);

int32_t Gles_getBufferSize() KAV_SYMBOL(Gles_getBufferSize);
Status construct_Gles(Gles* gles, Heap2* heap) KAV_SYMBOL(construct_Gles);
Status destruct_Gles(Gles* gles) KAV_SYMBOL(destruct_Gles);
Status Gles_resetParams(Gles* gles) KAV_SYMBOL(Gles_resetParams);

// Creates a context and an off-screen surface on the default display, and makes nothing current. A failure
// leaves neither.
Status Gles_initPbuffer(Gles* gles, int32_t width, int32_t height, EGLContext shareContext)
    KAV_SYMBOL(Gles_initPbuffer);
// Destroys both, and with them all GL objects that are not shared. The display stays initialized: it belongs
// to the whole process.
Status Gles_recycle(Gles* gles) KAV_SYMBOL(Gles_recycle);

// On the calling thread; kInvalidState without a context. A restore that failed can be repeated.
Status Gles_saveCurrent(Gles* gles) KAV_SYMBOL(Gles_saveCurrent);
Status Gles_makeCurrent(Gles* gles) KAV_SYMBOL(Gles_makeCurrent);
Status Gles_restoreCurrent(Gles* gles) KAV_SYMBOL(Gles_restoreCurrent);

EGLContext Gles_getContext(Gles* gles) KAV_SYMBOL(Gles_getContext);
EGLContext Gles_getCurrentContext() KAV_SYMBOL(Gles_getCurrentContext);

// Restores, with a few tries, and returns the OR of all of them. If they all fail, the thread is left without
// a context rather than with ours. Needs a context.
Status giveThreadBack(Gles* gles);

// Calls work(), which returns a Status, with the context current, and then makes current again what the
// thread had before. One step at a time for each Gles.
template <class Work>
Status withContext(Gles* gles, const Work& work) {
    Status status = Gles_saveCurrent(gles);
    if (status != kOk) return status;
    status = Gles_makeCurrent(gles);
    if (status == kOk) status = work();
    return status | giveThreadBack(gles);
}

// Takes all errors that the current context has collected; kFailure if there were any.
Status Gles_checkErrors() KAV_SYMBOL(Gles_checkErrors);

// Programs from lists of texts that end with a null pointer. Their shaders go when they are deleted.
Status Gles_attachShader(Heap2* heap, GLuint program, GLenum type, const char* const* texts)
    KAV_SYMBOL(Gles_attachShader);
Status Gles_linkProgram(Heap2* heap, GLuint program) KAV_SYMBOL(Gles_linkProgram);
// 0 on failure.
GLuint Gles_buildProgram(Gles* gles, const char* const* vertexTexts, const char* const* fragmentTexts)
    KAV_SYMBOL(Gles_buildProgram);

}  // namespace KAV_ENGINE
