// Baseline x86-64 has vectors of 128 bits. KAV_WIDE_VECTORS before a function builds it once more for
// processors with twice that; the loader picks. For hot loops over rows that this makes measurably faster.
#pragma once

#if defined(__x86_64__) && !defined(__clang__) && !defined(__SANITIZE_ADDRESS__) && \
    !defined(__SANITIZE_THREAD__)  // sanitizers are not ready yet when the loader picks
#define KAV_WIDE_VECTORS __attribute__((target_clones("avx2", "default")))
#else
#define KAV_WIDE_VECTORS
#endif

// Before a loop in which no step reads what another one writes: it is vectorised although its rows may be
// one.
#ifdef __clang__
#define KAV_INDEPENDENT_STEPS _Pragma("clang loop vectorize(assume_safety)")
#else
#define KAV_INDEPENDENT_STEPS _Pragma("GCC ivdep")
#endif

// GCC 11 has only the older form, which takes the places as a vector.
#if !__has_builtin(__builtin_shufflevector)
#define __builtin_shufflevector(a, b, ...) __builtin_shuffle(a, b, decltype((a) == (b)){__VA_ARGS__})
#endif
