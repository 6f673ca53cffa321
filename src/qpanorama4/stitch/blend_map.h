// From two views of the same scene, the panorama so far and a new frame, to the map that blends them.
#pragma once

#include <cstdint>

#include "core/status.h"

namespace KAV_ENGINE {

struct Image;
struct QPanorama4Image;

// Writes the seam's sides into `map`, and renews the colour and deformation maps that are switched on. All
// images have the same size; the views have luma 0 where they show nothing. After a failure the colour map is
// not to be used.
Status QPanorama4Image_getBlendmap(QPanorama4Image* image, Image* map, const Image* panorama,
                                   const Image* frame) KAV_SYMBOL(QPanorama4Image_getBlendmap);

// A map without a search: `weight` in the half of the view that the sweep moves into, 0 in the other, and
// soft between them. An open sense gives the weight everywhere.
Status splitInHalves(QPanorama4Image* image, Image* map, int32_t sense, uint8_t weight);

}  // namespace KAV_ENGINE
