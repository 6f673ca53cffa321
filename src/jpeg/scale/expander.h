// Resamples an image into a rectangle of another one, nearest or bilinear, at any scale, turned by quarter
// turns on the way.
#pragma once

#include <cstdint>

#include "image/image.h"

namespace KAV_ENGINE {

struct Env;
struct ExpandJob;

struct ImageSizeExpander {
    ImageFormat format;
    int32_t minExtentMode;
    Status (*expandFunc)(const ExpandJob& job);  // null until init succeeds

    // Set by the owner before expanding. Source columns and rows from the valid extent on are never sampled.
    int32_t validWidth, validHeight;
    int32_t rotation;       // 0 to 3: quarter turns anticlockwise, half, clockwise
    int32_t ditherLevel;    // above 0 at init: kRgb888 is written as dithered kRgb565
    uint32_t* ditherState;  // read and advanced by the dither
    Env* env;
};

Status construct_ImageSizeExpander(ImageSizeExpander* expander, Env* env)
    KAV_SYMBOL(construct_ImageSizeExpander);
Status destruct_ImageSizeExpander(ImageSizeExpander* expander) KAV_SYMBOL(destruct_ImageSizeExpander);

// `algorithm` is 1 for bilinear sampling, else nearest. kUnsupported for a format that it cannot resample.
Status ImageSizeExpander_init(ImageSizeExpander* expander, ImageFormat format, int32_t algorithm,
                              int32_t minExtentMode) KAV_SYMBOL(ImageSizeExpander_init);

// Scales are Q15 destination pixels per source pixel, along the destination's axes. `rect` {left, top, right,
// bottom} and the source's Q15 origin (x0, y0) lie in the picture before it is turned.
Status ImageSizeExpander_expand2(ImageSizeExpander* expander, Image* destination, const Image* source,
                                 const int32_t rect[4], int32_t scaleH, int32_t scaleV, int64_t x0,
                                 int64_t y0) KAV_SYMBOL(ImageSizeExpander_expand2);
Status ImageSizeExpander_expand(ImageSizeExpander* expander, Image* destination, const Image* source,
                                const int32_t rect[4], int32_t scale, int64_t x0, int64_t y0)
    KAV_SYMBOL(ImageSizeExpander_expand);

// The Q15 source position of a Q15 distance from the origin.
Status ImageSizeExpander_calcSrcXBeg(int32_t* position, int64_t offset, int32_t scale)
    KAV_SYMBOL(ImageSizeExpander_calcSrcXBeg);
Status ImageSizeExpander_calcSrcYBeg(int32_t* position, int64_t offset, int32_t scale)
    KAV_SYMBOL(ImageSizeExpander_calcSrcYBeg);

Status ImageSizeExpander_getUint8888Index(int32_t* b, int32_t* g, int32_t* r, int32_t* a, ImageFormat format)
    KAV_SYMBOL(ImageSizeExpander_getUint8888Index);

// Widens a rectangle to the smallest extent that the mode asks for, within the destination.
Status ImageSizeExpander_adjustDrawRect(int32_t rect[4], int32_t width, int32_t height, int32_t rotation,
                                        int32_t minExtentMode) KAV_SYMBOL(ImageSizeExpander_adjustDrawRect);

}  // namespace KAV_ENGINE
