// Sizes that keep the shape of a picture.
#include "image_proc/image_proc.h"

namespace KAV_ENGINE {

namespace {

// One side is that of the box, and the other follows from the shape.
Status scaleToBox(int32_t* outWidth, int32_t* outHeight, int32_t width, int32_t height, int32_t boxWidth,
                  int32_t boxHeight, bool covers) {
    // Zeros are caught before anything is written, as both sides of the picture serve as divisors
    // below.
    if (!width || !height || !boxWidth || !boxHeight) return kFailure;
    // The cross products compare the two shapes without a division, in 64 bits because a product
    // of two sides can exceed 32. For 1920 x 1080 and a box of 640 x 640 they are 1228800 and
    // 691200, so fitting gives 640 x 360 and covering gives 1137 x 640.
    const int64_t across = int64_t{width} * boxHeight, down = int64_t{height} * boxWidth;
    const bool takesHeight = covers ? across > down : across < down;
    *outWidth = takesHeight ? static_cast<int32_t>(across / height) : boxWidth;
    *outHeight = takesHeight ? boxHeight : static_cast<int32_t>(down / width);
    return kOk;
}

}  // namespace

Status ImageProc_getSizeFit(int32_t* outWidth, int32_t* outHeight, int32_t width, int32_t height,
                            int32_t boxWidth, int32_t boxHeight) {
    return scaleToBox(outWidth, outHeight, width, height, boxWidth, boxHeight, false);
}

Status ImageProc_getSizeMax(int32_t* outWidth, int32_t* outHeight, int32_t width, int32_t height,
                            int32_t boxWidth, int32_t boxHeight) {
    return scaleToBox(outWidth, outHeight, width, height, boxWidth, boxHeight, true);
}

Status ImageProc_getSizeArea(int32_t* outWidth, int32_t* outHeight, int32_t width, int32_t height,
                             int32_t area) {
    if (!width || !height || !area) return kFailure;
    // Rounds up, so a positive side stays at least 1 at any scale above 0.
    const auto scaled = [](int32_t side, int32_t scale) { return (int64_t{side} * scale + 32767) >> 15; };
    int32_t low = 0, high = 32 << 15;  // `high` reaches the area, or is the largest scale
    // Bisects for the least Q15 scale whose rounded sides reach the area, while `low` stays at one
    // that falls short. For 100 x 100 and an area of 2500 it ends at 16057, where both sides are
    // 50; at 16056 they are 49.
    while (high - low > 1) {
        const int32_t middle = (low + high) / 2;
        (scaled(width, middle) * scaled(height, middle) >= area ? high : low) = middle;
    }
    *outWidth = static_cast<int32_t>(scaled(width, high));
    *outHeight = static_cast<int32_t>(scaled(height, high));
    return kOk;
}

}  // namespace KAV_ENGINE
