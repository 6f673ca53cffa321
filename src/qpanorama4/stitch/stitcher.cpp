/*
 * Sets up and tears down the stitcher's state: the cube faces that hold the panorama, the work
 * images and the queue that draws frames. Construction clears everything and puts in defaults, the
 * caller then fills in its settings, and QPanorama4Image_init derives the focal length, canvas
 * layout and face size from them. QPanorama4Image_end empties the queue before the object is
 * destroyed.
 */
#include "qpanorama4/stitch/stitcher.h"

#include "core/numbers.h"
#include "math/raw_double.h"
#include "qpanorama4/canvas/clipping_rect.h"
#include "qpanorama4/stitch/canvas_geometry.h"

namespace KAV_ENGINE {

namespace {

// Construction and destruction both go through this list, so an Image member added to the struct
// has to be added here too. The canvas pointer is left out, as it is not a member image.
template <class Function>
void forImages(QPanorama4Image* image, const Function& function) {
    for (Image& face : image->faces) function(&face);
    for (Image& seamImage : image->seamImages) function(&seamImage);
    for (Image* map : {&image->deformMap, &image->deformView, &image->deformWork, &image->colorMap,
                       &image->colorView, &image->blendMap, &image->ownCanvas}) {
        function(map);
    }
}

// Quarter turns about the Y, X and Z axis that lead from the first frame to a face of the cube.
struct FaceTurns {
    int32_t y, x, z;
};
constexpr FaceTurns kFaceTurns[] = {{-1, -2, -2}, {-1, 0, 0}, {-1, 1, -1},
                                    {-1, -1, 1},  {0, 0, 0},  {-2, 0, 0}};
constexpr int32_t kCubeFaces = 6;

// One unit is 90 degrees. The entry {0, 0, 0} gives the face that looks the way of the first
// frame.
Mvec8Real rotationOf(const FaceTurns& turns) {
    return aboutY(turns.y * kPi * 0.5) * aboutX(turns.x * kPi * 0.5) * aboutZ(turns.z * kPi * 0.5);
}

Status initFaces(QPanorama4Image* image) {
    image->facesAround = 4.0;
    image->faceCount = kCubeFaces;
    // A face spans 90 degrees, so its half side is the work-size focal length times tan(45
    // degrees) = 1. A focal length of 4000 with a ratio of 8 gives 1000, and with the 11.5 added
    // and rounding down to a multiple of 8 the size is 1008.
    const double side = 2.0 * (image->focal / image->shrinkRatio) * RawDouble_tan(kPi / image->facesAround);
    const int32_t size = toInt32(side + 4.5 + 7.0) & ~7;
    for (int32_t i = 0; i < kCubeFaces; ++i) {
        Image* face = &image->faces[i];
        Status status = Image_init(face, size, size, nullptr, image->format);
        // Luma 0 marks the face as uncovered, and 128 is neutral chroma.
        if (status == kOk) status = ImageProc_clear(image->proc, face, 0, 128, 128);
        if (status != kOk) return status;
        image->faceRotations[i] = rotationOf(kFaceTurns[i]);
    }
    return kOk;
}

}  // namespace

Status construct_QPanorama4Image(QPanorama4Image* image, Heap2* heap) {
    *image = {};
    // Has to come after the clearing above, which would wipe what the constructors set.
    forImages(image, [&](Image* member) { construct_Image(member, heap); });
    for (Mvec8Real& rotation : image->faceRotations) Mvec8Real_setIdentity(&rotation);
    image->heap = heap;
    image->firstFrame = 1;
    // Defaults that the caller may replace before QPanorama4Image_init, which already uses
    // shrinkRatio, maxSweep and aspectRatioGain.
    image->shrinkRatio = 8.0;
    image->maxSweep = 400.0;
    image->seamsearchRatio = 0.6;
    image->aspectRatioGain = 0.915;
    image->calcseamPixnum = 129600;
    return construct_QPanorama4ImageQueue(&image->queue, heap);
}

Status destruct_QPanorama4Image(QPanorama4Image* image) {
    destruct_QPanorama4ImageQueue(&image->queue);
    forImages(image, [](Image* member) { destruct_Image(member); });
    return kOk;
}

Status QPanorama4Image_init(QPanorama4Image* image, int32_t width, int32_t height, double aovDiagonal) {
    image->width = width;
    image->height = height;
    image->aovDiagonal = aovDiagonal;
    image->focal = focalLength(width, height, aovDiagonal);
    image->aovHorizontal = angleOfView(width, image->focal);
    image->aovVertical = angleOfView(height, image->focal);

    QPanorama4ImageQueue* queue = &image->queue;
    // The queue gets copies, so these fields must be set beforehand; a later change in the image
    // does not reach the queue by this route.
    queue->focal = image->focal;
    queue->rotation = image->rotation;
    queue->sense = image->sense;
    queue->proc = image->proc;
    queue->pel = image->pel;
    queue->executor = image->executor;
    // Has to precede the copy of canvasSize below, which takes its result.
    layOutCanvas(queue, width, height, image->maxSweep, image->aspectRatioGain);
    image->canvasSize = queue->canvasSize;
    Status status = QPanorama4ImageQueue_init(queue, width, height, image->format);
    if (status == kOk) status = QPanorama4ImageQueue_setOutput(queue, image->canvas);
    // Runs last and only if the queue is ready; it needs the focal length from above.
    return status == kOk ? initFaces(image) : status;
}

Status QPanorama4Image_getCenter(QPanorama4Image* image, double* x, double* y, const Mvec8Real* rotation) {
    QPanorama4ImageQueue* queue = &image->queue;
    // The queue's previous centre goes in as the reference for the new one.
    return QPanorama4ImageQueue_getCenter(queue, x, y, queue->prevCenterX, queue->prevCenterY,
                                          image->axis != kAxisY, rotation);
}

Status QPanorama4Image_end(QPanorama4Image* image) {
    QPanorama4ImageQueue* queue = &image->queue;
    Status status = kOk;
    // The loop relies on every empty add bringing head closer to tail, even when it reports an
    // error. Errors are gathered, so one failure does not keep the remaining frames from being
    // drawn.
    while (queue->head != queue->tail) {
        status |= QPanorama4ImageQueue_add(queue, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
    }
    return status;
}

Status QPanorama4Image_getClippingRect(QPanorama4Image* image, int32_t* rect, Image* canvas) {
    return QPanorama4Util_getClippingRect(image->heap, rect, canvas);
}

}  // namespace KAV_ENGINE
