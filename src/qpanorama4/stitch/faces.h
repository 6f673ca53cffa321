// The faces of the stitcher's cube: drawing them into a view, and blending a frame into them.
#pragma once

#include <cstdint>

#include "core/status.h"
#include "motion/motion_matrix.h"

namespace KAV_ENGINE {

struct Image;
struct QPanorama4Image;

struct FaceMapping {
    Mvec8Real matrix;
    bool isVisible;
};

// Draws what the faces hold into `view`, whose other pixels become empty. `toFaces` has a mapping for each
// face, from pixels of the view to those of the face.
Status drawFaces(const QPanorama4Image* image, Image* view, const FaceMapping* toFaces);

struct FaceBlend {
    const Image* frame;
    const Image* blendMap;   // 255 takes the frame, 0 keeps the face
    const Image* colorMap;   // added to the frame, 128: no change; may be null
    const Image* deformMap;  // may be null
};

// `toFrame` has a mapping for each face, from its pixels to those of the frame.
Status blendIntoFaces(QPanorama4Image* image, const FaceBlend& blend, const FaceMapping* toFrame);

}  // namespace KAV_ENGINE
