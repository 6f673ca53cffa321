// Adding a frame: the panorama so far is drawn as the frame's camera sees it, a seam is searched between the
// two, and the frame is blended into the faces along it and queued for the canvas.

#include <algorithm>
#include <cmath>

#include "core/numbers.h"
#include "core/step_timer.h"
#include "image/pixel_fill.h"
#include "math/raw_double.h"
#include "qpanorama4/camera/angles.h"
#include "qpanorama4/canvas/blur.h"
#include "qpanorama4/canvas/planes.h"
#include "qpanorama4/canvas/warp.h"
#include "qpanorama4/stitch/blend_map.h"
#include "qpanorama4/stitch/faces.h"
#include "qpanorama4/stitch/seam_search.h"
#include "qpanorama4/stitch/stitcher.h"

namespace KAV_ENGINE {

namespace {

// Faces that look further away from the camera than this cannot be in view.
bool isInView(const QPanorama4Image* image, const Mvec8Real& faceToCamera) {
    constexpr double kHalfFace = 65.0;  // degrees, with some room
    const double cosine = std::min(std::fabs(faceToCamera.m[8]), 1.0);
    return RawDouble_acos(cosine) * 180.0 / kPi <= image->aovDiagonal * 0.5 + kHalfFace;
}

// From the pixels of each face to those of the frame.
void mapFaces(const QPanorama4Image* image, const Image* work, const Mvec8Real& rotation,
              FaceMapping* toFrame) {
    const double focal = image->focal / image->shrinkRatio;
    const Mvec8Real frameCentre = translation(work->width * 0.5, work->height * 0.5);
    const Mvec8Real faceCentre = translation(-image->faces[0].width * 0.5, -image->faces[0].height * 0.5);
    for (int32_t i = 0; i < image->faceCount; ++i) {
        const Mvec8Real faceToCamera = rotation * image->faceRotations[i];
        toFrame[i] = {frameCentre * rotationInPixels(faceToCamera, focal) * faceCentre,
                      isInView(image, faceToCamera)};
    }
}

Status initView(QPanorama4Image* image, Image* view, int32_t width, int32_t height) {
    const Status status = Image_init(view, width, height, nullptr, image->faces[0].format);
    return status == kOk ? ImageProc_clear(image->proc, view, 0, 128, 128) : status;
}

// The part of a side, in the middle of it, in which a seam is searched. Multiples of 4, at least 16 pixels
// from the ends.
void setBand(int32_t* begin, int32_t* end, int32_t size, double ratio) {
    const int32_t length = toInt32(ratio * size);
    *begin = std::max(((size - length) >> 1) - 4, 16) & ~3;
    *end = std::min(((size + length) >> 1) + 4, size - 16) & ~3;
}

void chooseSeamBand(QPanorama4Image* image, int32_t width, int32_t height) {
    const double ratio = seamSearchRatio(image);
    const int32_t sense = image->sense;
    int32_t* band = image->seamBand;
    band[kLeft] = band[kTop] = 0;
    band[kRight] = width;
    band[kBottom] = height;
    if (movesAlongY(sense)) setBand(&band[kTop], &band[kBottom], height, ratio);
    if (movesAlongX(sense)) setBand(&band[kLeft], &band[kRight], width, ratio);
}

// Draws the frame and what the faces hold into the band of the two views, as the frame's camera sees them.
Status drawViews(QPanorama4Image* image, const Image* work, const FaceMapping* toFrame) {
    StepTimer timer(kStitcherFile, "kav_zlv3_QPanorama4Image_getAlignedImage");
    Image *panorama = &image->seamImages[kPanoramaView], *frame = &image->seamImages[kFrameView];
    const int32_t* band = image->seamBand;
    Image panoramaBand = {}, frameBand = {};
    Status status = viewRect(&panoramaBand, panorama, band) | viewRect(&frameBand, frame, band);
    if (status != kOk) return status;

    const double scaleX = static_cast<double>(work->width) / (panorama->width - 2 * kSeamMargin);
    const double scaleY = static_cast<double>(work->height) / (panorama->height - 2 * kSeamMargin);
    const Mvec8Real viewToWork = scaling(scaleX, scaleY) * translation(-kSeamMargin, -kSeamMargin);
    const Mvec8Real bandToWork = viewToWork * translation(band[kLeft], band[kTop]);
    timer.print({1910, 2087});
    status = QPanorama4ImageFunc_render(image->pel, image->heap, &frameBand, work, &bandToWork) |
             QP4_max1(image->pel, &frameBand, &frameBand);
    timer.print(2133);

    FaceMapping toFaces[kMaxFaces];
    for (int32_t i = 0; i < image->faceCount; ++i) {
        Mvec8Real workToFace = {};
        const bool isRegular = Mvec8Real_inv(&workToFace, &toFrame[i].matrix) == kOk;
        toFaces[i] = {workToFace * bandToWork, toFrame[i].isVisible && isRegular};
    }
    status |= drawFaces(image, &panoramaBand, toFaces);
    if (status == kOk) timer.print(2159);
    return status;
}

// Softens the seam and brings the map to the frame's size.
Status finishBlendMap(QPanorama4Image* image, Image* blendMap, const Image* seamMap) {
    const int32_t width = seamMap->width - 2 * kSeamMargin, height = seamMap->height - 2 * kSeamMargin;
    const double sigma = RawDouble_sqrt(static_cast<double>(width) * height / 129600.0) * 1.2;
    Image view = {};
    Status status = Image_initSubImage(&view, seamMap, kSeamMargin, kSeamMargin, width, height);
    if (status != kOk) return status;
    status = QPanorama4ImageFunc_blur_uint8_pel(image->pel, image->heap, &view, &view, sigma);
    if (status != kOk) return status;
    return QPanorama4ImageFunc_resizeImage_uint8(image->pel, image->heap, blendMap, &view);
}

// Any failure leaves a blend map that is not to be used; kUnsupported says that the settings allow no search.
Status searchBlendMap(QPanorama4Image* image, Image* blendMap, const Image* work, const FaceMapping* toFrame,
                      StepTimer* timer) {
    constexpr int32_t kSmallestSide = 40;  // the search looks 8 pixels around, and keeps 16 from the ends
    int32_t width = 0, height = 0;
    if (image->calcseamPixnum < 1) return kUnsupported;
    Status status = ImageProc_getSizeArea(&width, &height, work->width, work->height, image->calcseamPixnum);
    if (status != kOk) return status;
    width = (width + 2 * kSeamMargin) & ~3;
    height = (height + 2 * kSeamMargin) & ~3;
    if (width < kSmallestSide || height < kSmallestSide) return kUnsupported;

    Image *panorama = &image->seamImages[kPanoramaView], *frame = &image->seamImages[kFrameView];
    Image* seamMap = &image->seamImages[kSeamMap];
    status = initView(image, panorama, width, height) | initView(image, frame, width, height) |
             Image_init(seamMap, width, height, nullptr, kUint8);
    if (status != kOk) return status;
    chooseSeamBand(image, width, height);
    timer->print(5838);
    status = drawViews(image, work, toFrame);
    timer->print(5842);
    if (status == kOk) status = QPanorama4Image_getBlendmap(image, seamMap, panorama, frame);
    timer->print(5854);
    if (status == kOk) status = finishBlendMap(image, blendMap, seamMap);
    timer->print(5864);
    return status;
}

}  // namespace

Status QPanorama4Image_render(QPanorama4Image* image, Image* blendMap, Image* work,
                              const Mvec8Real* rotation) {
    StepTimer timer(kStitcherFile, "kav_zlv3_QPanorama4Image_render");
    FaceMapping toFrame[kMaxFaces];
    mapFaces(image, work, *rotation, toFrame);

    bool hasCorrections = false;
    Status seamStatus = kOk;
    if (image->firstFrame) {
        ImageUint8_clear(blendMap, 255);
    } else {
        timer.print(5758);
        const Status searched = searchBlendMap(image, blendMap, work, toFrame, &timer);
        hasCorrections = searched == kOk;
        if (!hasCorrections) seamStatus = splitInHalves(image, blendMap, image->sense, 255);
        // A straight seam is better than a gap, but the caller is told that the picture has suffered.
        if ((searched & kOutOfMemory) == kOutOfMemory) seamStatus = kOutOfMemory;
    }
    if (!hasCorrections) {
        destruct_Image(&image->colorView);
        destruct_Image(&image->deformView);
    }
    timer.print({5925, 5998});

    const Status status =
        blendIntoFaces(image, {work, blendMap, colorMapOf(image), deformMapOf(image)}, toFrame);
    if (status != kOk) return status;
    image->firstFrame = 0;
    timer.print(6026);
    return seamStatus;
}

Status QPanorama4Image_addImage(QPanorama4Image* image, Image* frame, Image* work,
                                const Mvec8Real* rotation) {
    StepTimer timer(kStitcherFile, "kav_zlv3_QPanorama4Image_addImage");
    Image* blendMap = &image->blendMap;
    Status status = Image_init(blendMap, work->width, work->height, nullptr, kUint8);
    if (status != kOk) return status;
    timer.print();
    status = QPanorama4Image_render(image, blendMap, work, rotation);
    timer.print();

    image->queue.axis = image->axis;
    image->queue.sense = image->sense;
    const Mvec8Real homography = translation(blendMap->width * 0.5, blendMap->height * 0.5) *
                                 rotationInPixels(*rotation, image->focal / image->shrinkRatio);
    status |= QPanorama4ImageQueue_add(&image->queue, frame, blendMap, colorMapOf(image), deformMapOf(image),
                                       rotation, &homography);
    timer.print();
    return status;
}

}  // namespace KAV_ENGINE
