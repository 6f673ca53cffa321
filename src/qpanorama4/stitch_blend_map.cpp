/*
 * Compares a frame with the panorama, rates the pixels for a seam, cuts that seam into a map and
 * fades the colour and shift corrections away from it. The corrections are measured before the
 * seam is rated and cut, and attenuated only afterwards, because their strength is read from the
 * finished map. They stay in the image object, as colorMap with colorView and deformWork with
 * deformView. In all of them a byte of 128 means no correction.
 */
#include "qpanorama4/stitch_blend_map.h"

#include <algorithm>
#include <cstdlib>

#include "concurrent/pel_kernel.h"
#include "core/step_timer.h"
#include "image_proc/box_mean.h"
#include "qpanorama4/stitch_deform_map.h"
#include "qpanorama4/stitch_seam.h"
#include "qpanorama4/stitcher.h"

namespace KAV_ENGINE {

namespace {

// A 4:2:0 image seen in blocks of two by two pixels: four luma bytes and a pair of chroma.
struct BlockRows {
    uint8_t *top, *bottom, *chroma;

    // The row y has to be even, since y and y + 1 share one chroma row: luma rows 6 and 7 go with
    // chroma row 3.
    BlockRows(const Image* image, int32_t y)
        : top(rowOf(image, y)), bottom(rowOf(image, y + 1)), chroma(rowOf(image, y / 2, 1)) {}
    // A luma of 0 marks a pixel without content, and one of them among the four drops the whole
    // block with its chroma.
    bool isCovered(int32_t x) const {
        return top[x] != 0 && top[x + 1] != 0 && bottom[x] != 0 && bottom[x + 1] != 0;
    }
};

// What the frame's colours lack in a row pair, where both views show something.
void measureOffsets(const BlockRows& offsets, const BlockRows& panorama, const BlockRows& frame,
                    int32_t width) {
    // Keeps the stored byte between 80 and 176, so the cast cannot wrap.
    constexpr int32_t kLimit = 48;
    // Panorama minus frame: 140 against 130 gives 138, while a difference of 100 is cut to 48 and
    // gives 176.
    const auto offset = [=](int32_t a, int32_t b) {
        return static_cast<uint8_t>(128 + std::clamp(a - b, -kLimit, kLimit));
    };
    // The width has to be even, as each step also reads and writes column x + 1.
    for (int32_t x = 0; x < width; x += 2) {
        const bool isShared = panorama.isCovered(x) && frame.isCovered(x);
        for (int32_t i = x; i < x + 2; ++i) {
            offsets.top[i] = isShared ? offset(panorama.top[i], frame.top[i]) : 128;
            offsets.bottom[i] = isShared ? offset(panorama.bottom[i], frame.bottom[i]) : 128;
            offsets.chroma[i] = isShared ? offset(panorama.chroma[i], frame.chroma[i]) : 128;
        }
    }
}

// The views differ by up to 4 levels through their sampling alone. Each frame is compared with corrected
// ones, so that this would add up from frame to frame. Offsets of 12 and more count in full.
uint8_t withoutSamplingError(uint8_t value) {
    constexpr int32_t kError = 4;
    const int32_t offset = value - 128, size = std::abs(offset);
    // Sizes up to 4 give 0, 6 gives 3, 8 gives 6 and 12 gives 12; from there on the upper bound
    // keeps the offset from growing.
    const int32_t kept = std::clamp((size - kError) * 3 / 2, 0, size);
    return static_cast<uint8_t>(offset < 0 ? 128 - kept : 128 + kept);
}

Status measureColorMap(QPanorama4Image* image, const Image* panorama, const Image* frame) {
    constexpr double kSigma = 16.0;
    Image* map = &image->colorMap;
    const int32_t width = panorama->width, height = panorama->height;
    Status status = Image_init(map, width, height, nullptr, panorama->format);
    if (status != kOk) return status;
    forItems(image->pel, height / 2, [&](int32_t pair) {
        const int32_t y = 2 * pair;
        measureOffsets(BlockRows(map, y), BlockRows(panorama, y), BlockRows(frame, y), width);
        return kOk;
    });
    // Blurs in place, which also carries offsets into blocks that only one view covers.
    status = ImageProc_pgaussBlur(image->proc, map, map, kSigma);
    for (int32_t plane = 0; plane < 2; ++plane) {
        // The chroma plane has half the rows but as many bytes in each, so the width serves both
        // planes.
        for (int32_t y = 0; y < height >> plane; ++y) {
            uint8_t* row = rowOf(map, y, plane);
            std::transform(row, row + width, row, withoutSamplingError);
        }
    }
    return status;
}

// `strength` is 128 for the whole offset.
uint8_t attenuated(uint8_t value, int32_t strength) {
    // The 64 rounds to the nearest level: 148 at strength 64 becomes 138. Strength 0 gives 128 for
    // any value.
    return static_cast<uint8_t>(128 + ((strength * (value - 128) + 64) >> 7));
}

// How near a pixel is to the seam, 0 to 128.
int32_t nearnessOf(uint8_t side) {
    // A side of 128 gives 128, 0 gives 0 and 255 gives 1.
    return 128 - std::abs(side - 128);
}

void attenuateColors(const Image* colors, const Image* sides) {
    for (int32_t y = 0; y < colors->height; y += 2) {
        const BlockRows rows(colors, y);
        const uint8_t* side = rowOf(sides, y);
        for (int32_t x = 0; x < colors->width; ++x) {
            // Tripling keeps colours at full strength down to a nearness of 43. Both columns of a
            // block take the side of the even one, so that its two chroma bytes are scaled alike.
            const int32_t strength = std::min(3 * nearnessOf(side[x & ~1]), 128);
            for (uint8_t* row : {rows.top, rows.bottom, rows.chroma}) row[x] = attenuated(row[x], strength);
        }
    }
}

void attenuateShifts(const Image* shifts, const Image* sides) {
    for (int32_t y = 0; y < shifts->height; ++y) {
        uint8_t* row = rowOf(shifts, y);
        const uint8_t* side = rowOf(sides, y);
        // A shift has two bytes for each pixel, hence x / 2. It fades at once, without the plateau
        // that colours have.
        for (int32_t x = 0; x < 2 * shifts->width; ++x) row[x] = attenuated(row[x], nearnessOf(side[x / 2]));
    }
}

// Lets the corrections fade away from the seam: both images stay as they are elsewhere.
Status fadeCorrections(QPanorama4Image* image, const Image* map) {
    // The margin is even, so the view of the colour map begins at a whole block.
    constexpr int32_t kRadius = 15, kMargin = 4;
    const int32_t width = map->width - 2 * kMargin, height = map->height - 2 * kMargin;
    Image inner = {};
    ScopedImage sides(image->heap);
    Status status = Image_initSubImage(&inner, map, kMargin, kMargin, width, height);
    if (status == kOk) status = sides.init(kUint8, width, height);
    // Where the map is 0 or 255 over the whole window the mean stays so, and the corrections all
    // but vanish.
    if (status == kOk) status = boxMean(image->pel, image->heap, sides, &inner, kRadius);
    if (status != kOk) return status;
    if (image->useLuminanceCorrection) {
        status = Image_initSubImage(&image->colorView, &image->colorMap, kMargin, kMargin, width, height);
        if (status == kOk) attenuateColors(&image->colorView, sides);
    }
    if (image->useDeformMap) {
        attenuateShifts(&image->deformWork, sides);
        // ORed, so that a failure of the colour view above is still reported.
        status |= Image_copy(&image->deformView, &image->deformWork);
    }
    return status;
}

}  // namespace

Status QPanorama4Image_getBlendmap(QPanorama4Image* image, Image* map, const Image* panorama,
                                   const Image* frame) {
    StepTimer timer("qpanorama4/kav_zlv3_qpanorama4_image", "kav_zlv3_QPanorama4Image_getBlendmap");
    Status status = kOk;
    if (image->useLuminanceCorrection) {
        status = measureColorMap(image, panorama, frame);
        timer.print(5402);
    }
    // A deform map that is only being built is measured too, but the fading below passes over it.
    if (status == kOk && (image->useDeformMap || image->buildDeformMap)) {
        status = measureDeformMap(image, panorama, frame);
    }
    timer.print(5414);
    if (status == kOk) status = rateSeamPixels(image, panorama, frame);
    timer.print(5547);
    if (status == kOk) status = cutSeam(image, map);
    timer.print(5564);
    if (status == kOk && (image->useLuminanceCorrection || image->useDeformMap)) {
        status = fadeCorrections(image, map);
    }
    timer.print(5641);
    return status;
}

}  // namespace KAV_ENGINE
