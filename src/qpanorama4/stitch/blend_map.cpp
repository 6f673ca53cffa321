#include "qpanorama4/stitch/blend_map.h"

#include <algorithm>
#include <cstdlib>

#include "core/step_timer.h"
#include "image/pixel_fill.h"
#include "image_proc/box_mean.h"
#include "qpanorama4/canvas/blur.h"
#include "qpanorama4/stitch/deform_map.h"
#include "qpanorama4/stitch/seam.h"
#include "qpanorama4/stitch/seam_search.h"
#include "qpanorama4/stitch/stitcher.h"

namespace KAV_ENGINE {

namespace {

// The views differ by up to 2 levels through their sampling alone. Each frame is compared with corrected
// ones, so that this would add up from frame to frame. Offsets of 6 and more count in full.
uint8_t withoutSamplingError(uint8_t value) {
    constexpr int32_t kError = 2;
    const int32_t offset = value - 128, size = std::abs(offset);
    const int32_t kept = std::clamp((size - kError) * 3 / 2, 0, size);
    return static_cast<uint8_t>(offset < 0 ? 128 - kept : 128 + kept);
}

Status measureColorMap(QPanorama4Image* image, const Image* panorama, const Image* frame) {
    constexpr double kSigma = 16.0;
    Image* map = &image->colorMap;
    const int32_t width = panorama->width, height = panorama->height;
    Status status = Image_init(map, width, height, nullptr, panorama->format);
    if (status != kOk) return status;
    status = measureColourOffsets(image->pel, map, panorama, frame);
    status |= ImageProc_pgaussBlur(image->proc, map, map, kSigma);
    for (int32_t plane = 0; plane < 2; ++plane) {
        for (int32_t y = 0; y < height >> plane; ++y) {
            uint8_t* row = rowOf(map, y, plane);
            std::transform(row, row + width, row, withoutSamplingError);
        }
    }
    return status;
}

// `strength` is 128 for the whole offset.
uint8_t attenuated(uint8_t value, int32_t strength) {
    return static_cast<uint8_t>(128 + ((strength * (value - 128) + 64) >> 7));
}

// How near a pixel is to the seam, 0 to 128.
int32_t nearnessOf(uint8_t side) {
    return 128 - std::abs(side - 128);
}

void attenuateColors(const Image* colors, const Image* sides) {
    for (int32_t y = 0; y < colors->height; y += 2) {
        uint8_t* const rows[] = {rowOf(colors, y), rowOf(colors, y + 1), rowOf(colors, y / 2, 1)};
        const uint8_t* side = rowOf(sides, y);
        for (int32_t x = 0; x < colors->width; ++x) {
            const int32_t strength = std::min(3 * nearnessOf(side[x & ~1]), 128);
            for (uint8_t* row : rows) row[x] = attenuated(row[x], strength);
        }
    }
}

void attenuateShifts(const Image* shifts, const Image* sides) {
    for (int32_t y = 0; y < shifts->height; ++y) {
        uint8_t* row = rowOf(shifts, y);
        const uint8_t* side = rowOf(sides, y);
        for (int32_t x = 0; x < 2 * shifts->width; ++x) row[x] = attenuated(row[x], nearnessOf(side[x / 2]));
    }
}

// Lets the corrections fade away from the seam: both images stay as they are elsewhere.
Status fadeCorrections(QPanorama4Image* image, const Image* map) {
    constexpr int32_t kRadius = 15;
    const int32_t width = map->width - 2 * kSeamMargin, height = map->height - 2 * kSeamMargin;
    Image inner = {};
    ScopedImage sides(image->heap);
    Status status = Image_initSubImage(&inner, map, kSeamMargin, kSeamMargin, width, height);
    if (status == kOk) status = sides.init(kUint8, width, height);
    if (status == kOk) status = boxMean(image->pel, image->heap, sides, &inner, kRadius);
    if (status != kOk) return status;
    if (image->useLuminanceCorrection) {
        status =
            Image_initSubImage(&image->colorView, &image->colorMap, kSeamMargin, kSeamMargin, width, height);
        if (status == kOk) attenuateColors(&image->colorView, sides);
    }
    if (image->useDeformMap) {
        attenuateShifts(&image->deformWork, sides);
        status |= Image_copy(&image->deformView, &image->deformWork);
    }
    return status;
}

}  // namespace

Status QPanorama4Image_getBlendmap(QPanorama4Image* image, Image* map, const Image* panorama,
                                   const Image* frame) {
    StepTimer timer(kStitcherFile, "kav_zlv3_QPanorama4Image_getBlendmap");
    Status status = kOk;
    if (image->useLuminanceCorrection) {
        status = measureColorMap(image, panorama, frame);
        if (status != kOk) return status;
        timer.print({5399, 5402});
    }
    timer.print(5408);
    if (image->useDeformMap || image->buildDeformMap) status = measureDeformMap(image, panorama, frame);
    timer.print(5414);
    if (status == kOk) status = rateSeamPixels(image, panorama, frame);
    timer.print({5429, 5438, 5547});
    if (status == kOk) status = cutSeam(image, map);
    timer.print(5564);
    if (status == kOk && (image->useLuminanceCorrection || image->useDeformMap)) {
        status = fadeCorrections(image, map);
    }
    timer.print(5641);
    return status;
}

Status splitInHalves(QPanorama4Image* image, Image* map, int32_t sense, uint8_t weight) {
    constexpr double kSigma = 1.8;
    int32_t half[] = {0, 0, map->width, map->height};
    if (movesAlongX(sense)) half[entersAtOrigin(sense) ? kRight : kLeft] = map->width / 2;
    if (movesAlongY(sense)) half[entersAtOrigin(sense) ? kBottom : kTop] = map->height / 2;
    ImageUint8_clear(map, 0);
    for (int32_t y = half[kTop]; y < half[kBottom]; ++y) {
        std::fill(rowOf(map, y) + half[kLeft], rowOf(map, y) + half[kRight], weight);
    }
    return QPanorama4ImageFunc_blur_uint8(image->proc->executor, image->heap, map, map, kSigma);
}

}  // namespace KAV_ENGINE
