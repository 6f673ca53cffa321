// The library links no GL library: it calls OpenGL ES through one table, whose slots ask EGL for their entry
// points when they are first called. Inside the engine's namespace the GL names stand for these slots, so
// that code reads as it would anywhere:
//
//   glBindTexture(GL_TEXTURE_2D, texture);
#pragma once

#include <GLES3/gl3.h>

#include "core/engine.h"
#include "gles/function_names.h"

namespace KAV_ENGINE {

struct GlesFunctionTable {
#define KAV_SLOT(name) decltype(&::name) name;
    KAV_GLES_FUNCTIONS(KAV_SLOT)
#undef KAV_SLOT
};

// All instances share it, without a lock: threads that look up a name at the same time store the same
// address.
extern GlesFunctionTable* const Gles_functab KAV_SYMBOL(Gles_functab);

void* Gles_getProcAddress(const char* name) KAV_SYMBOL(Gles_getProcAddress);

template <auto Slot>
struct GlesSlot {
    template <class... Args>
    auto operator()(Args... args) const {
        return __atomic_load_n(&(Gles_functab->*Slot), __ATOMIC_ACQUIRE)(args...);
    }
};

#define KAV_SLOT(name) inline constexpr GlesSlot<&GlesFunctionTable::name> name;
KAV_GLES_FUNCTIONS(KAV_SLOT)
#undef KAV_SLOT

// glGetError, for which it is an invalid operation, too, when this thread has called an entry point that the
// platform lacks. Such a call does nothing and gives 0.
GLenum takeGlError();

}  // namespace KAV_ENGINE
