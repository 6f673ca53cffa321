/*
 * Finds, for the pixels around the seam, which of five shifts along the sweep brings the new frame
 * closest to the panorama. measureDeformMap sizes the maps, has compareShifted fill a difference
 * image for each candidate, and only then lets chooseShift pick one at each pixel. The encoded
 * shifts go to deformWork and are blurred there. Confidences are written only when buildDeformMap
 * is set, through deformView into the inner part of deformMap.
 */
#include "qpanorama4/stitch/deform_map.h"

#include "concurrent/pel_kernel.h"
#include "core/numbers.h"
#include "core/step_timer.h"
#include "image/pixel_fill.h"
#include "image_proc/box_mean.h"
#include "math/raw_double.h"
#include "qpanorama4/canvas/blur.h"
#include "qpanorama4/stitch/stitcher.h"

namespace KAV_ENGINE {

namespace {

constexpr int32_t kShifts = 5, kNoShift = 2;  // -2 to 2 pixels

// The pixels that are compared, as seen from the candidate shifts.
struct Area {
    int32_t left, top, right, bottom;
};

Area comparedArea(const Image* panorama, const int32_t* band) {
    constexpr int32_t kReach = 2;
    // Two pixels less on each side, as many as the largest shift, so that shifted reads of the
    // frame stay within the margins.
    return {std::max(band[kLeft], kSeamMargin) + kReach, std::max(band[kTop], kSeamMargin) + kReach,
            std::min(band[kRight], panorama->width - 2 * kSeamMargin) - kReach,
            std::min(band[kBottom], panorama->height - 2 * kSeamMargin) - kReach};
}

struct Shift {
    int32_t x, y;
};

Shift shiftOf(int32_t candidate, int32_t sense) {
    const int32_t pixels = candidate - kNoShift;
    return movesAlongY(sense) ? Shift{0, pixels} : Shift{pixels, 0};
}

void compareRow(uint8_t* out, const Image* panorama, const Image* frame, const Image* colorMap,
                const Area& area, Shift shift, int32_t y) {
    const uint8_t *a = rowOf(panorama, y), *b = rowOf(frame, y + shift.y) + shift.x;
    const bool isLast = y + 1 == area.bottom;
    const uint8_t *aBelow = isLast ? a : a + panorama->pitch0, *bBelow = isLast ? b : b + frame->pitch0;
    const uint8_t* colors = colorMap ? rowOf(colorMap, y) : nullptr;
    const int32_t end = colors ? area.right : area.right - 1;  // the last pixel has no right neighbour
    for (int32_t x = area.left; x < end; ++x) {
        // Both measures count four for each step of luma. Flat areas of 110 and 100 give 40 either
        // way if the colour map holds 128; a colour of 138 explains the step and gives 0.
        const int32_t difference =
            colors ? std::min(4 * std::abs(a[x] - b[x] - colors[x] + 128), 255)
                   : lowestMismatch({a[x], a[x + 1], aBelow[x]}, {b[x], b[x + 1], bBelow[x]}, 1);
        // Luma 0 marks an empty pixel, which must not speak against a shift.
        out[x] = a[x] == 0 || b[x] == 0 ? 0 : static_cast<uint8_t>(difference);
    }
}

// The differences of one candidate, as means over a window around each pixel.
Status compareShifted(QPanorama4Image* image, Image* differences, const Image* panorama, const Image* frame,
                      Shift shift) {
    constexpr int32_t kSpareRows = 5;
    constexpr double kWindowOfDiagonal = 15.0 / 295.0;
    const Area area = comparedArea(panorama, image->seamBand);
    const Image* colorMap = image->useLuminanceCorrection ? &image->colorMap : nullptr;
    // Pixels that are not compared start at 0 for each candidate, so they favour none of them.
    ImageUint8_clear(differences, 0);
    if (area.left >= area.right || area.top >= area.bottom) return kOk;
    forItems(image->pel, area.bottom - area.top, [&](int32_t row) {
        const int32_t y = area.top + row;
        compareRow(rowOf(differences, y), panorama, frame, colorMap, area, shift, y);
        return kOk;
    });
    const double diagonal = RawDouble_hypot(panorama->width, panorama->height);
    // Views of 800 by 600 have a diagonal of 1000 and get a radius of 25; the cap of 63 is reached
    // at a diagonal of about 2480. The seam mode takes a small fixed window instead.
    const int32_t radius =
        image->buildDeformMap ? 2 : std::min(toInt32(diagonal * kWindowOfDiagonal) / 2, 63);
    const int32_t top = std::max(area.top - 2 - kSpareRows, 0);
    const int32_t bottom = std::min(area.bottom + 2 + kSpareRows, panorama->height);
    Image rows = {};
    const Status status = Image_initSubImage(&rows, differences, 0, top, panorama->width, bottom - top);
    return status == kOk ? boxMean(image->pel, image->heap, &rows, &rows, radius) : status;
}

struct Choice {
    int32_t candidate;
    int32_t confidence;  // how much better it is than no shift
};

// In the seam mode the penalties of the shifts weigh the confidence, else they count in the choice.
Choice chooseShift(const int32_t* differences, bool isSeamMode) {
    // With differences of 10, 30, 50, 60 and 70 the penalties raise the costs to 74, 46, 50, 76
    // and 134, so a shift of -1 wins. In the seam mode -2 wins, with a confidence of 40. Equal
    // costs keep the lower candidate.
    constexpr int32_t kPenalties[] = {64, 16, 0, 16, 64}, kSeamPenalties[] = {2, 1, 0, 1, 2};
    int32_t best = 0;
    const auto costOf = [&](int32_t k) { return differences[k] + (isSeamMode ? 0 : kPenalties[k]); };
    for (int32_t k = 1; k < kShifts; ++k) {
        if (costOf(k) < costOf(best)) best = k;
    }
    // The gain over no shift counts in full for two pixels and by half for one; no shift itself
    // gets a confidence of 0.
    return {best, toByte((kSeamPenalties[best] * (differences[kNoShift] - differences[best])) >> 1)};
}

Status initMaps(QPanorama4Image* image, int32_t width, int32_t height) {
    const int32_t innerWidth = width - 2 * kSeamMargin, innerHeight = height - 2 * kSeamMargin;
    Image* map = &image->deformMap;
    // The map is kept while the size stays the same. A new one starts at 128, no shift, and this
    // code writes only inside its margins.
    if (map->width != width || map->height != height) {
        const Status status = Image_init(map, width, height, nullptr, kUint88);
        if (status != kOk) return status;
        ImageUint88_clear(map, 128, 128);
    }
    return Image_initSubImage(&image->deformView, map, kSeamMargin, kSeamMargin, innerWidth, innerHeight) |
           Image_init(&image->deformWork, innerWidth, innerHeight, nullptr, kUint88);
}

}  // namespace

Status measureDeformMap(QPanorama4Image* image, const Image* panorama, const Image* frame) {
    constexpr double kSigma = 1.5;
    StepTimer timer(kStitcherFile, "kav_zlv3_QPanorama4Image_createDeformmap");
    const int32_t width = panorama->width, height = panorama->height;
    ScopedImage strip(image->heap);  // the candidates' differences, one below the other
    Status status = initMaps(image, width, height) | strip.init(kUint8, width, kShifts * height);
    timer.print({5139, 5196});
    Image candidates[kShifts] = {};
    for (int32_t k = 0; k < kShifts && status == kOk; ++k) {
        status = Image_initSubImage(&candidates[k], strip, 0, k * height, width, height);
        if (status != kOk) break;
        status = compareShifted(image, &candidates[k], panorama, frame, shiftOf(k, image->sense));
    }
    if (status != kOk) return status;
    timer.print({5256, 5280});

    // Turns a stored value into a fraction of the inner height. With 480 inner rows 160 stands for
    // one pixel, and 160 - 128 times the scale gives 1/480.
    image->deformScale = 1.0 / ((height - 2 * kSeamMargin) * 32.0);
    forItems(image->pel, image->deformWork.height, [&](int32_t y) {
        uint8_t *shifts = rowOf(&image->deformWork, y), *confidence = rowOf(&image->deformView, y);
        for (int32_t x = 0; x < image->deformWork.width; ++x) {
            int32_t differences[kShifts];
            for (int32_t k = 0; k < kShifts; ++k) {
                differences[k] = rowOf(&candidates[k], y + kSeamMargin)[x + kSeamMargin];
            }
            const Choice choice = chooseShift(differences, image->buildDeformMap != 0);
            const Shift shift = shiftOf(choice.candidate, image->sense);
            shifts[2 * x] = static_cast<uint8_t>(128 + 32 * shift.x);
            shifts[2 * x + 1] = static_cast<uint8_t>(128 + 32 * shift.y);
            // Outside the seam mode deformView stays as it was, and the choice is found only in
            // deformWork.
            if (!image->buildDeformMap) continue;
            confidence[2 * x] = static_cast<uint8_t>(choice.confidence);
            confidence[2 * x + 1] = 0;
        }
        return kOk;
    });
    timer.print(5310);
    Image* work = &image->deformWork;
    // The blur makes gradual changes out of the whole-pixel steps between neighbours.
    status = QPanorama4ImageFunc_blur_uint88(image->proc->executor, image->heap, work, work, kSigma);
    timer.print({5321, 5347});
    return status;
}

}  // namespace KAV_ENGINE
