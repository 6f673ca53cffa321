// For now every frame covers what it shows: no seam is searched.

#include "qpanorama4/stitcher.h"

namespace KAV_ENGINE {

Status QPanorama4Image_render(QPanorama4Image* image, Image* blendMap, Image*, const Mvec8Real*) {
    return ImageProc_clearY(image->proc, blendMap, 255);
}

}  // namespace KAV_ENGINE
