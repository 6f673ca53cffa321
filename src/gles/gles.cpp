/*
 * Creates an EGL context with an off-screen surface, lends it to the calling thread and builds GL
 * programs. Gles_initPbuffer makes the EGL record; until then the functions that save, bind and
 * restore return kInvalidState. Gles_saveCurrent has to come before Gles_makeCurrent, since
 * Gles_restoreCurrent binds what was saved last. The functions for programs work in whatever
 * context the thread has current. They find failures by draining the GL errors, so an error left
 * over from earlier calls makes them fail, too.
 */
#include "gles/gles.h"

#include "gles/utility.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kClientVersion = 3;
constexpr int32_t kRestoreTries = 3;
// More than GL has flags for: a context that was lost may report errors without end.
constexpr int32_t kMostErrors = 32;

// clang-format off
constexpr EGLint kConfigAttributes[] = {
    EGL_RED_SIZE, 8, EGL_GREEN_SIZE, 8, EGL_BLUE_SIZE, 8, EGL_ALPHA_SIZE, 8,
    EGL_SURFACE_TYPE, EGL_PBUFFER_BIT,
    EGL_RENDERABLE_TYPE, EGL_OPENGL_ES2_BIT,
    EGL_NONE,
};
// clang-format on

// For the result of an EGL call, be it a truth value or a handle.
template <class Result>
bool succeeded(Result result) {
    // eglGetError tells of the thread's latest EGL call, so the argument has to be that call
    // itself. It stands first so that the error is cleared even when the result is null.
    return eglGetError() == EGL_SUCCESS && result;
}

bool createContext(GlesEglRecord* egl, int32_t version, int32_t width, int32_t height, EGLContext share) {
    const EGLint surfaceAttributes[] = {EGL_WIDTH, width, EGL_HEIGHT, height, EGL_NONE};
    const EGLint contextAttributes[] = {EGL_CONTEXT_CLIENT_VERSION, version, EGL_NONE};
    EGLint major, minor, count = 0;
    EGLConfig config;
    // Stops at the first failure. The handles made so far are in the record by then, where
    // Gles_recycle finds them. `count` needs its own test, as eglChooseConfig also succeeds when
    // no configuration matches.
    return succeeded(egl->display = eglGetDisplay(EGL_DEFAULT_DISPLAY)) &&
           succeeded(eglInitialize(egl->display, &major, &minor)) &&
           succeeded(eglChooseConfig(egl->display, kConfigAttributes, &config, 1, &count)) && count >= 1 &&
           succeeded(egl->surface = eglCreatePbufferSurface(egl->display, config, surfaceAttributes)) &&
           succeeded(egl->context = eglCreateContext(egl->display, config, share, contextAttributes));
}

Status checkContext(const Gles* gles) {
    return !gles ? kInvalidArgument : !gles->egl ? kInvalidState : kOk;
}

Status bind(const GlesBinding& to) {
    return statusOf(succeeded(eglMakeCurrent(to.display, to.drawSurface, to.readSurface, to.context)));
}

bool hadNoErrors() {
    return Gles_checkErrors() == kOk;
}

bool compileAndAttach(GLuint program, GLuint shader, const char* const* texts) {
    GLsizei count = 0;
    while (texts[count]) ++count;
    // Without lengths, GL takes each text up to its terminating zero and joins them in order.
    glShaderSource(shader, count, texts, nullptr);
    if (!hadNoErrors()) return false;
    glCompileShader(shader);
    if (!hadNoErrors()) return false;
    GLint isCompiled = GL_FALSE;
    glGetShaderiv(shader, GL_COMPILE_STATUS, &isCompiled);
    // A source that does not compile raises no GL error, so the status has to be asked for as
    // well.
    if (!hadNoErrors() || !isCompiled) return false;
    glAttachShader(program, shader);
    return hadNoErrors();
}

}  // namespace

// ----------------------------------------------------------------------------------------- the context

const EGLContext Gles_no_context = EGL_NO_CONTEXT;

int32_t Gles_getBufferSize() {
    return sizeof(GlesEglRecord);
}

Status construct_Gles(Gles* gles, Heap2* heap) {
    if (!gles) return kInvalidArgument;
    *gles = {};
    gles->heap = heap;
    return Gles_resetParams(gles);
}

Status destruct_Gles(Gles* gles) {
    const Status status = Gles_recycle(gles);
    // If EGL fails to destroy something, the heap and the settings stay, though the record is
    // already released.
    if (status == kOk) *gles = {};
    return status;
}

Status Gles_resetParams(Gles* gles) {
    if (!gles) return kInvalidArgument;
    gles->clientVersion = kClientVersion;
    gles->reserved = 0;
    return kOk;
}

Status Gles_initPbuffer(Gles* gles, int32_t width, int32_t height, EGLContext shareContext) {
    // The old context goes first, even if the size then turns out to be invalid. A null `gles` is
    // caught here, too.
    const Status status = Gles_recycle(gles);
    if (width < 1 || height < 1) return kInvalidArgument | status;
    if (status != kOk) return status;
    if (!allocateArray(&gles->egl, gles->heap, 1)) return kOutOfMemory;
    *gles->egl = {};
    // The new context is not current yet; that takes Gles_makeCurrent.
    if (createContext(gles->egl, gles->clientVersion, width, height, shareContext)) return kOk;
    return kFailure | Gles_recycle(gles);
}

Status Gles_recycle(Gles* gles) {
    if (!gles) return kInvalidArgument;
    GlesEglRecord* egl = gles->egl;
    if (!egl) return kOk;
    Status status = kOk;
    // A failure here does not keep the surface from being destroyed or the record from being
    // released. The display is not terminated: it is the default one, shared by the whole process,
    // and other contexts on it would become invalid.
    if (egl->context && !succeeded(eglDestroyContext(egl->display, egl->context))) status = kFailure;
    if (egl->surface && !succeeded(eglDestroySurface(egl->display, egl->surface))) status = kFailure;
    *egl = {};
    releaseArray(&gles->egl, gles->heap);
    return status;
}

EGLContext Gles_getContext(Gles* gles) {
    return checkContext(gles) == kOk ? gles->egl->context : EGL_NO_CONTEXT;
}

EGLContext Gles_getCurrentContext() {
    return eglGetCurrentContext();
}

// ------------------------------------------------------------------------------------------ the threads

Status Gles_saveCurrent(Gles* gles) {
    const Status status = checkContext(gles);
    if (status != kOk) return status;
    gles->egl->saved = {eglGetCurrentDisplay(), eglGetCurrentSurface(EGL_DRAW),
                        eglGetCurrentSurface(EGL_READ), eglGetCurrentContext()};
    return kOk;
}

Status Gles_makeCurrent(Gles* gles) {
    const Status status = checkContext(gles);
    if (status != kOk) return status;
    const GlesEglRecord* egl = gles->egl;
    return bind({egl->display, egl->surface, egl->surface, egl->context});
}

Status Gles_restoreCurrent(Gles* gles) {
    Status status = checkContext(gles);
    if (status != kOk) return status;
    GlesBinding saved = gles->egl->saved;
    if (saved.display == EGL_NO_DISPLAY)
        saved.display = gles->egl->display;  // releasing takes a display, too
    status = bind(saved);
    // Kept after a failure, so that giveThreadBack can try again with the same binding.
    if (status == kOk) gles->egl->saved = {};
    return status;
}

Status giveThreadBack(Gles* gles) {
    Status failures = kOk;
    for (int32_t i = 0; i < kRestoreTries; ++i) {
        const Status status = Gles_restoreCurrent(gles);
        // If the second try works, the failure of the first is still returned.
        if (status == kOk) return failures;
        failures |= status;
    }
    // What the thread had is gone. While it holds our context, no other thread can borrow that.
    const GlesEglRecord* egl = gles->egl;
    if (eglGetCurrentContext() == egl->context)
        bind({egl->display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT});
    return failures;
}

// ----------------------------------------------------------------------------------------- the programs

Status Gles_checkErrors() {
    // Reading an error clears it, so a second check in a row finds just what is new.
    int32_t errors = 0;
    while (errors < kMostErrors && takeGlError() != GL_NO_ERROR) ++errors;
    return statusOf(errors == 0);
}

Status Gles_attachShader(Heap2*, GLuint program, GLenum type, const char* const* texts) {
    const GLuint shader = glCreateShader(type);
    const bool isAttached = hadNoErrors() && shader != 0 && compileAndAttach(program, shader, texts);
    // GL keeps an attached shader until the program lets go of it, so deleting it now suits
    // success and failure alike.
    if (glIsShader(shader)) glDeleteShader(shader);
    // The check stands first so that errors are drained even when attaching has failed.
    return statusOf(hadNoErrors() && isAttached);
}

Status Gles_linkProgram(Heap2*, GLuint program) {
    glLinkProgram(program);
    if (!hadNoErrors()) return kFailure;
    GLint isLinked = GL_FALSE;
    glGetProgramiv(program, GL_LINK_STATUS, &isLinked);
    return statusOf(hadNoErrors() && isLinked);
}

GLuint Gles_buildProgram(Gles* gles, const char* const* vertexTexts, const char* const* fragmentTexts) {
    if (!gles) return 0;
    const GLuint program = glCreateProgram();
    if (hadNoErrors() && program != 0 &&
        Gles_attachShader(gles->heap, program, GL_VERTEX_SHADER, vertexTexts) == kOk &&
        Gles_attachShader(gles->heap, program, GL_FRAGMENT_SHADER, fragmentTexts) == kOk &&
        Gles_linkProgram(gles->heap, program) == kOk) {
        return program;
    }
    // Also frees the shaders still attached to it. For a program of 0, glIsProgram is false.
    if (glIsProgram(program)) glDeleteProgram(program);
    // Drains what the failed steps left behind, so that the caller's next check does not report
    // it.
    Gles_checkErrors();
    return 0;
}

}  // namespace KAV_ENGINE
