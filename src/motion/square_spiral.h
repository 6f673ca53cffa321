// The order in which block and shift searches visit their candidates.
#pragma once

#include <cstdint>

#include "core/engine.h"

namespace KAV_ENGINE {

// Calls visit(dx, dy) for (0, 0) and then for ring after ring around it, up to `radius`.
template <class Visit>
void forSquareSpiral(int32_t radius, Visit visit) {
    visit(0, 0);
    for (int32_t ring = 1; ring <= radius; ++ring) {
        for (int32_t dy = 1 - ring; dy <= ring; ++dy) visit(ring, dy);
        for (int32_t dx = ring - 1; dx >= -ring; --dx) visit(dx, ring);
        for (int32_t dy = ring - 1; dy >= -ring; --dy) visit(-ring, dy);
        for (int32_t dx = 1 - ring; dx <= ring; ++dx) visit(dx, -ring);
    }
}

}  // namespace KAV_ENGINE
