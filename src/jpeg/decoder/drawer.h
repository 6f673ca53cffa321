// Draws a decoded picture into an image at any scale and rotation, strip by strip.
#pragma once

#include <cstdint>

#include "image/image.h"
#include "jpeg/scale/expander.h"

namespace KAV_ENGINE {

struct Env;
struct JpegDec;

struct JpegDrawer {
    int32_t targetWidth, targetHeight, targetLeft, targetTop;  // as told by setOutputSize
    JpegDec* decoder;
    int32_t scaleX, scaleY;    // Q15, after the decoder's own reduction
    int64_t offsetX, offsetY;  // Q15 output pixels
    int32_t drawRect[4];       // output pixels, before the rotation
    int32_t firstMcuX, firstMcuY, endMcuX;
    int32_t stripLeft, firstRow, stripRight;  // decoded pixels
    int32_t progress;                         // Q15; 32768 when the picture is complete
    int32_t nextOutputRow;
    int32_t stripTop, stripBottom;  // decoded rows that the strip holds
    int32_t blankRows;              // decoded rows after the end of the data
    int32_t nextMcuY;
    ImageFormat format;       // of the output
    ImageFormat stripFormat;  // the same, or kRgb888 when the output is dithered
    Image strip;
    ImageSizeExpander expander;
    int32_t stripWidth;
    int32_t minExtentMode;
    int32_t algorithm;  // 0 nearest, 1 bilinear

    // Set by the owner before init.
    int32_t rotation;       // 0 to 3: quarter turns anticlockwise, half, clockwise
    int32_t ditherLevel;    // 0 to 255, for kRgb565
    uint32_t* ditherState;  // the owner's generator
    Env* env;
};

Status construct_JpegDrawer(JpegDrawer* drawer, Env* env) KAV_SYMBOL(construct_JpegDrawer);
Status destruct_JpegDrawer(JpegDrawer* drawer) KAV_SYMBOL(destruct_JpegDrawer);

// `stripWidth` is the width of the picture as the decoder reduces it.
Status JpegDrawer_init(JpegDrawer* drawer, ImageFormat format, int32_t stripWidth, int32_t minExtentMode)
    KAV_SYMBOL(JpegDrawer_init);
Status JpegDrawer_setExpAlgo(JpegDrawer* drawer, int32_t algorithm) KAV_SYMBOL(JpegDrawer_setExpAlgo);
Status JpegDrawer_setOutputSize(JpegDrawer* drawer, int32_t width, int32_t height, const int32_t rect[4])
    KAV_SYMBOL(JpegDrawer_setOutputSize);

// Scales (Q15, above 0), offsets (Q15) and target rectangle lie in the picture before it is turned; width and
// height are those of the output image.
Status JpegDrawer_begin(JpegDrawer* drawer, int32_t width, int32_t height, JpegDec* decoder, int32_t scaleX,
                        int32_t scaleY, int64_t offsetX, int64_t offsetY, const int32_t rect[4])
    KAV_SYMBOL(JpegDrawer_begin);
Status JpegDrawer_begin_mpf(JpegDrawer* drawer, int32_t width, int32_t height, JpegDec* decoder,
                            int32_t scaleX, int32_t scaleY, int64_t offsetX, int64_t offsetY,
                            const int32_t rect[4], int32_t mode) KAV_SYMBOL(JpegDrawer_begin_mpf);
Status JpegDrawer_beginForReencode(JpegDrawer* drawer, int32_t width, int32_t height, JpegDec* decoder,
                                   int32_t scaleX, int32_t scaleY, int64_t offsetX, int64_t offsetY,
                                   const int32_t rect[4]) KAV_SYMBOL(JpegDrawer_beginForReencode);

// Draws the next strip. Call it until `progress` is 32768 or it fails.
Status JpegDrawer_run(JpegDrawer* drawer, Image* output) KAV_SYMBOL(JpegDrawer_run);
Status JpegDrawer_end(JpegDrawer* drawer) KAV_SYMBOL(JpegDrawer_end);

}  // namespace KAV_ENGINE
