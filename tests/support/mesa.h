// For programs whose GPU is Mesa's software renderer.
#pragma once

#include <cstdlib>

// Before any test runs: Mesa has to be told to do without a screen, also where one is named but out of reach.
inline const bool kIsSurfaceless = setenv("EGL_PLATFORM", "surfaceless", 0) == 0;

// Mesa is not built for the thread sanitizer, which therefore misses the atomics that order its threads.
extern "C" [[gnu::used]] inline const char* __tsan_default_suppressions() {
    return "race:swrast_dri.so\n";
}
