// Shrinks an image into a rectangle of another one by exact area averaging, turned by quarter turns on the
// way.
#pragma once

#include <cstdint>

#include "image/image.h"

namespace KAV_ENGINE {

struct Env;
struct ReduceJob;

struct ImageSizeReducer {
    ImageFormat format;
    uint32_t* accumulators;  // one row of sums
    int32_t capacity;        // the widest row that they hold
    int32_t minExtentMode;
    Status (*reduceFunc)(const ReduceJob& job);

    // Set by the owner before reducing.
    int32_t rotation;                 // 0 to 3: quarter turns anticlockwise, half, clockwise
    int32_t ditherLevel;              // above 0 at init: kRgb888 is written as dithered kRgb565
    uint32_t* ditherState;            // read and advanced by the dither
    int32_t validWidth, validHeight;  // source columns and rows that may be read, at least 1
    Env* env;
};

Status construct_ImageSizeReducer(ImageSizeReducer* reducer, Env* env) KAV_SYMBOL(construct_ImageSizeReducer);
Status destruct_ImageSizeReducer(ImageSizeReducer* reducer) KAV_SYMBOL(destruct_ImageSizeReducer);

// Makes room for destination rows of up to `width` pixels. Nothing happens when all three are as before.
Status ImageSizeReducer_init(ImageSizeReducer* reducer, ImageFormat format, int32_t width,
                             int32_t minExtentMode) KAV_SYMBOL(ImageSizeReducer_init);

// Scales are Q15 destination pixels per source pixel and at most 32768. `rect` {left, top, right, bottom} and
// the source's Q15 position (offsetX, offsetY) lie in the picture before it is turned.
Status ImageSizeReducer_reduce2(ImageSizeReducer* reducer, Image* destination, const Image* source,
                                const int32_t rect[4], int32_t scaleX, int32_t scaleY, int32_t offsetX,
                                int32_t offsetY, int32_t reserved) KAV_SYMBOL(ImageSizeReducer_reduce2);
Status ImageSizeReducer_reduce(ImageSizeReducer* reducer, Image* destination, const Image* source,
                               const int32_t rect[4], int32_t scale, int32_t offsetX, int32_t offsetY,
                               int32_t reserved) KAV_SYMBOL(ImageSizeReducer_reduce);

// Widens a rectangle to the smallest extent that the mode asks for, within the destination.
Status ImageSizeReducer_adjustDrawRect(int32_t rect[4], const Image* destination, int32_t rotation,
                                       int32_t minExtentMode) KAV_SYMBOL(ImageSizeReducer_adjustDrawRect);

}  // namespace KAV_ENGINE
