// What tells the three engines apart. The build compiles each shared source once for every engine that
// carries it, with KAV_ENGINE naming the engine: kav_zlv3 (panorama), kav_zlv3j (JPEG codec), kav_zlv3wdr
// (tone mapping).
#pragma once

#include <unistd.h>

#include <cstdint>

#define KAV_STR_(text) #text
#define KAV_STR(text) KAV_STR_(text)

// Exports a function as a C symbol under its engine's prefix: Heap2_malloc becomes kav_zlv3_Heap2_malloc.
// Stands on the first declaration only.
#define KAV_SYMBOL(name) __asm__(KAV_STR(KAV_ENGINE) "_" #name) __attribute__((visibility("default")))

namespace KAV_ENGINE {

enum class Engine { kav_zlv3, kav_zlv3j, kav_zlv3wdr };

template <class T>
constexpr T pick(T panorama, T jpeg, T wdr) {
    constexpr Engine engine = Engine::KAV_ENGINE;
    return engine == Engine::kav_zlv3 ? panorama : engine == Engine::kav_zlv3j ? jpeg : wdr;
}

// Heap: the first payload is the first multiple of 16 at or above the buffer's start plus kHeapLead, and no
// block is smaller than kHeapMinBlock.
constexpr uint32_t kHeapLead = pick(12, 8, 8);
constexpr uint32_t kHeapMinBlock = pick(32, 16, 16);

// sysconf's name of the processor count that sizes the worker pools.
constexpr int kProcessorQuery = pick(_SC_NPROCESSORS_ONLN, _SC_NPROCESSORS_CONF, _SC_NPROCESSORS_CONF);

// Pel: command records (a power of two), dependency nodes, and whether a descriptor's third word is its kind
// (outsiders of the other engines pass descriptors of two words).
constexpr int32_t kPelCommands = pick(16384, 256, 256);
constexpr int32_t kPelDependents = pick(16384, 1024, 1024);
constexpr bool kPelKinds = pick(true, false, false);

// Images: the number of format codes known, whether a view of no pixels has null planes, and whether resizing
// and blurring take the planar 4:2:0 and 4:2:2 formats.
constexpr int32_t kImageFormats = pick(68, 66, 66);
constexpr bool kEmptyViewIsNull = pick(true, false, false);
constexpr bool kPlanarYuvRoutes = pick(true, false, false);

}  // namespace KAV_ENGINE
