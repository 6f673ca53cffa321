/*
 * Fills the shared table with stubs that look up their entry point when first called and put it in
 * their own place.
 */
#include "gles/functions.h"

#include <EGL/egl.h>

#include <utility>

namespace KAV_ENGINE {
namespace {

thread_local bool hasMissedEntryPoint = false;

// What a slot does until its entry point is found.
template <class Result, class... Args>
Result lookUpAndCall(Result (**slot)(Args...), const char* name, Args... args) {
    const auto function = reinterpret_cast<Result (*)(Args...)>(Gles_getProcAddress(name));
    if (!function) {
        hasMissedEntryPoint = true;
        // The stub stays in its slot, so the next call looks again.
        return Result();
    }
    __atomic_store_n(slot, function, __ATOMIC_RELEASE);
    return function(args...);
}

#define KAV_LAZY_ENTRY(name) [](auto... args) { return lookUpAndCall(&Gles_functab->name, #name, args...); },
constinit GlesFunctionTable table = {KAV_GLES_FUNCTIONS(KAV_LAZY_ENTRY)};
#undef KAV_LAZY_ENTRY

static_assert(sizeof table == 246 * sizeof(void*));

}  // namespace

GlesFunctionTable* const Gles_functab = &table;

void* Gles_getProcAddress(const char* name) {
    return reinterpret_cast<void*>(eglGetProcAddress(name));
}

GLenum takeGlError() {
    const GLenum error = glGetError();
    // glGetError has to run first. It is a slot as well, and if it is missing, its stub sets the
    // flag that is read and cleared here.
    return std::exchange(hasMissedEntryPoint, false) ? GL_INVALID_OPERATION : error;
}

}  // namespace KAV_ENGINE
