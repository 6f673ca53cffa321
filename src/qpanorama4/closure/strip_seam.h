// Making one picture of two that show the same scene.
#pragma once

#include "core/status.h"

namespace KAV_ENGINE {

struct AlignWorkers;
struct Image;

// Joins the left part of one image and the right part of the other along the seam that shows least. Across
// the image, the colours run from those of `left` to those of `right`, which both images are changed for. All
// are 4:2:0 semi-planar and of one size, with even sides; `joined` may be one of the two. Empty pixels are
// avoided, and stay empty.
Status joinPictures(const AlignWorkers& workers, Image* joined, Image* left, Image* right);

}  // namespace KAV_ENGINE
