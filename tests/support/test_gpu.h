// What tests of the GPU's work need: a display, and a platform that can be made to fail. The linker sends the
// engine's calls of the functions below through these wrappers (see tests/CMakeLists.txt).
#pragma once

#include <EGL/egl.h>
#include <pthread.h>

#include <atomic>
#include <string>
#include <vector>

#include "gles/functions.h"
#include "support/mesa.h"

namespace KAV_ENGINE {

struct WatchedPlatform {
    std::string missingEntryPoint;
    std::vector<std::string> lookUps;  // one instance at a time may add to them
    std::atomic<int32_t> refusedRestores =
        0;  // so many of the next calls of eglMakeCurrent without a context fail
    std::atomic<EGLContext> lastContext = EGL_NO_CONTEXT;  // the last that were made current
    std::atomic<EGLSurface> lastSurface = EGL_NO_SURFACE;
    std::atomic<int32_t> threads = 0;  // of the engine: Mesa's own are not counted
};
inline WatchedPlatform platform;

inline const GlesFunctionTable kLazyEntries = *Gles_functab;

// For its lifetime every GL entry point is looked up anew, and the one named is not found.
class FreshEntryPoints {
  public:
    explicit FreshEntryPoints(const std::string& missing = "") {
        platform.missingEntryPoint = missing;
        platform.lookUps.clear();
        *Gles_functab = kLazyEntries;
    }
    ~FreshEntryPoints() {
        platform.missingEntryPoint.clear();
        takeGlError();
    }
};

inline bool exists(EGLContext context, EGLSurface surface) {
    const EGLDisplay display = eglGetDisplay(EGL_DEFAULT_DISPLAY);
    EGLint id;
    return eglQueryContext(display, context, EGL_CONFIG_ID, &id) ||
           eglQuerySurface(display, surface, EGL_CONFIG_ID, &id);
}

extern "C" {

decltype(eglGetProcAddress) __real_eglGetProcAddress;
decltype(eglMakeCurrent) __real_eglMakeCurrent;
decltype(pthread_create) __real_pthread_create;
decltype(pthread_join) __real_pthread_join;

[[gnu::used]] inline __eglMustCastToProperFunctionPointerType __wrap_eglGetProcAddress(const char* name) {
    platform.lookUps.push_back(name);
    return name == platform.missingEntryPoint ? nullptr : __real_eglGetProcAddress(name);
}

[[gnu::used]] inline EGLBoolean __wrap_eglMakeCurrent(EGLDisplay display, EGLSurface draw, EGLSurface read,
                                                      EGLContext context) {
    if (context != EGL_NO_CONTEXT) {
        platform.lastContext = context;
        platform.lastSurface = draw;
    } else if (platform.refusedRestores > 0) {
        --platform.refusedRestores;
        return EGL_FALSE;
    }
    return __real_eglMakeCurrent(display, draw, read, context);
}

[[gnu::used]] inline int __wrap_pthread_create(pthread_t* thread, const pthread_attr_t* attributes,
                                               void* (*run)(void*), void* arg) {
    const int error = __real_pthread_create(thread, attributes, run, arg);
    platform.threads += error == 0;
    return error;
}

[[gnu::used]] inline int __wrap_pthread_join(pthread_t thread, void** result) {
    const int error = __real_pthread_join(thread, result);
    platform.threads -= error == 0;
    return error;
}

}  // extern "C"

}  // namespace KAV_ENGINE
