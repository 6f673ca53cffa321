// Where a new frame meets the panorama seen so far: along the line on which they differ least.
#pragma once

#include <cstdint>

#include "core/status.h"

namespace KAV_ENGINE {

struct Image;
struct QPanorama4Image;

// The part of the view in which seams are searched, 0 to 1. 0 stands for a straight seam in the middle.
double seamSearchRatio(const QPanorama4Image* image);

// Rates each pixel of the seam band for the search; the two views have luma 0 where they show nothing.
Status rateSeamPixels(QPanorama4Image* image, const Image* panorama, const Image* frame);

// Searches the seam and writes the map of its sides, with 128 on the seam.
Status cutSeam(QPanorama4Image* image, Image* map);

}  // namespace KAV_ENGINE
