#include "jpeg/decoder/drawer.h"

#include <algorithm>
#include <cstring>

#include "core/env.h"
#include "jpeg/decoder/decoder.h"
#include "jpeg/scale/common.h"

namespace KAV_ENGINE {

namespace {

// A strip holds the last rows of the one before it, which blending needs, and then whole MCU rows.
constexpr int32_t kStripRows = 40;
constexpr int32_t kContextRows = 8;

constexpr int32_t kComplete = 32768;

// The end of the picture in whole output pixels: a last pixel that it covers partly counts only at the
// output's edge.
int32_t extentEnd(int64_t end, int32_t start, int32_t limit) {
    int64_t pixels = ceilPixel(end);
    if (pixels < limit) pixels = end >> 15;
    return static_cast<int32_t>(std::min<int64_t>(std::max<int64_t>(pixels, start + 1), limit));
}

// The decoded position of an output pixel, in Q15.
int64_t decodedPosition(int32_t pixel, int64_t offset, int32_t scale) {
    return (int64_t{pixel} * 32768 - offset) * 32768 / scale;
}

int32_t firstMcu(int32_t pixel, int64_t offset, int32_t scale, int32_t mcuSize) {
    const int64_t mcu = std::max<int64_t>((decodedPosition(pixel, offset, scale) >> 15) / mcuSize, 0);
    // Shared chroma needs an even start.
    return static_cast<int32_t>(mcu - (mcu * mcuSize & 1));
}

void clearStrip(Image* strip) {
    const ImageFormatLayout& layout = formatLayout(strip->format);
    for (int32_t plane = 0; plane < planeCount(layout); ++plane) {
        const size_t rows = kStripRows >> layout.planes[plane].yShift;
        std::memset(planeOf(strip, plane), plane == 0 ? 0 : 128, rows * pitchOf(strip, plane));
    }
}

Status initExpander(JpegDrawer* drawer) {
    drawer->expander.ditherLevel = drawer->stripFormat != drawer->format ? drawer->ditherLevel : 0;
    drawer->expander.ditherState = drawer->ditherState;
    return ImageSizeExpander_init(&drawer->expander, drawer->stripFormat, drawer->algorithm,
                                  drawer->minExtentMode);
}

void keepContext(JpegDrawer* drawer) {
    const int32_t dropped = drawer->stripBottom - drawer->stripTop - kContextRows;
    if (dropped <= 0) return;
    drawer->stripTop += dropped;
    const ImageFormatLayout& layout = formatLayout(drawer->stripFormat);
    for (int32_t plane = 0; plane < planeCount(layout); ++plane) {
        const int32_t shift = layout.planes[plane].yShift;
        std::memmove(rowOf(&drawer->strip, 0, plane), rowOf(&drawer->strip, dropped >> shift, plane),
                     size_t(kContextRows >> shift) * pitchOf(&drawer->strip, plane));
    }
}

// Every row after the end of damaged data is the same, so a strip that is full of them can stay as it is.
bool isBlank(const JpegDrawer* drawer) {
    return drawer->blankRows >= 2 * kStripRows;
}

// Behind the end of the picture the strip only grows.
Status decodeMcuRow(JpegDrawer* drawer) {
    JpegDec* dec = drawer->decoder;
    const int32_t x = -drawer->stripLeft;
    const int32_t y = -drawer->stripTop;
    Status status = kOk;
    if (dec->mode & kReadMap) {
        for (int32_t column = drawer->firstMcuX; column < drawer->endMcuX && !failed(status); ++column) {
            status = JpegDec_readMCU(dec, &drawer->strip, x, y, column, drawer->nextMcuY);
        }
    } else if (drawer->nextMcuY < dec->picture.mcuRows && !isBlank(drawer)) {
        while (dec->mcuY < drawer->nextMcuY && !failed(status)) {
            status = JpegDec_readMCUScanline(dec, nullptr, 0, 0);
        }
        if (hasFailedToRead(dec)) drawer->blankRows += dec->output.scaledMcuHeight;
        if (!failed(status)) status = JpegDec_readMCUScanline(dec, &drawer->strip, x, y);
    }
    drawer->stripBottom += dec->output.scaledMcuHeight;
    ++drawer->nextMcuY;
    return status;
}

Status fillStrip(JpegDrawer* drawer) {
    keepContext(drawer);
    Status status;
    do {
        status = decodeMcuRow(drawer);
    } while (!failed(status) &&
             drawer->stripBottom - drawer->stripTop + drawer->decoder->output.scaledMcuHeight <= kStripRows);
    return status;
}

// The output rows that the strip gives: those before that of its last row.
int32_t endOutputRow(const JpegDrawer* drawer) {
    const int64_t last = drawer->offsetY + int64_t{drawer->stripBottom - 1} * drawer->scaleY;
    return static_cast<int32_t>(std::min<int64_t>(drawer->drawRect[kBottom], last >> 15));
}

Status drawStrip(JpegDrawer* drawer, Image* output, int32_t endRow) {
    const JpegDec* dec = drawer->decoder;
    ImageSizeExpander& expander = drawer->expander;
    expander.rotation = drawer->rotation;
    expander.validWidth = dec->output.scaledWidth - drawer->stripLeft;
    expander.validHeight = dec->output.scaledHeight - drawer->stripTop;
    const int32_t rect[4] = {drawer->drawRect[kLeft], drawer->nextOutputRow, drawer->drawRect[kRight],
                             endRow};
    const bool turned = isQuarterTurn(drawer->rotation);
    return ImageSizeExpander_expand2(&expander, output, &drawer->strip, rect,
                                     turned ? drawer->scaleY : drawer->scaleX,
                                     turned ? drawer->scaleX : drawer->scaleY,
                                     drawer->offsetX + int64_t{drawer->scaleX} * drawer->stripLeft,
                                     drawer->offsetY + int64_t{drawer->scaleY} * drawer->stripTop);
}

}  // namespace

Status construct_JpegDrawer(JpegDrawer* drawer, Env* env) {
    *drawer = {};
    drawer->env = env;
    construct_Image(&drawer->strip, &env->heap);
    return construct_ImageSizeExpander(&drawer->expander, env);
}

Status destruct_JpegDrawer(JpegDrawer* drawer) {
    destruct_Image(&drawer->strip);
    return destruct_ImageSizeExpander(&drawer->expander);
}

Status JpegDrawer_init(JpegDrawer* drawer, ImageFormat format, int32_t stripWidth, int32_t minExtentMode) {
    if (format <= kNoFormat || format > kYuv444Vuy) return kUnsupported;
    drawer->format = format;
    // Dither comes last, so until then the picture keeps all its bits.
    drawer->stripFormat = format == kRgb565 && drawer->ditherLevel > 0 ? kRgb888 : format;
    drawer->stripWidth = stripWidth;
    drawer->minExtentMode = minExtentMode;
    const Status status = Image_init(&drawer->strip, stripWidth, kStripRows, nullptr, drawer->stripFormat);
    if (failed(status)) return status;
    clearStrip(&drawer->strip);
    return initExpander(drawer);
}

Status JpegDrawer_setExpAlgo(JpegDrawer* drawer, int32_t algorithm) {
    drawer->algorithm = algorithm;
    return initExpander(drawer);
}

Status JpegDrawer_setOutputSize(JpegDrawer* drawer, int32_t, int32_t, const int32_t rect[4]) {
    drawer->targetWidth = rect[kRight] - rect[kLeft];
    drawer->targetHeight = rect[kBottom] - rect[kTop];
    drawer->targetLeft = rect[kLeft];
    drawer->targetTop = rect[kTop];
    return kOk;
}

Status JpegDrawer_begin(JpegDrawer* drawer, int32_t width, int32_t height, JpegDec* decoder, int32_t scaleX,
                        int32_t scaleY, int64_t offsetX, int64_t offsetY, const int32_t rect[4]) {
    if (scaleX < 1 || scaleY < 1) return kInvalidArgument;
    const int32_t reduction = decodeLevel(std::max(scaleX, scaleY)).shift;  // the smaller one
    JpegDec_clearFailsToRead(decoder);
    const Status status = JpegDec_begin(decoder, drawer->stripFormat, reduction, 0);
    if (failed(status)) return status;
    drawer->decoder = decoder;
    drawer->scaleX = scaleX << reduction;
    drawer->scaleY = scaleY << reduction;
    drawer->offsetX = offsetX;
    drawer->offsetY = offsetY;

    if (isQuarterTurn(drawer->rotation)) std::swap(width, height);
    const int32_t left = static_cast<int32_t>(std::clamp<int64_t>(ceilPixel(offsetX), 0, width));
    const int32_t top = static_cast<int32_t>(std::clamp<int64_t>(ceilPixel(offsetY), 0, height));
    const int64_t endX = offsetX + int64_t{drawer->scaleX} * decoder->output.scaledWidth;
    const int64_t endY = offsetY + int64_t{drawer->scaleY} * decoder->output.scaledHeight;
    int32_t* draw = drawer->drawRect;
    draw[kLeft] = std::max(rect[kLeft], left);
    draw[kTop] = std::max(rect[kTop], top);
    draw[kRight] = std::min(rect[kRight], extentEnd(endX, left, width));
    draw[kBottom] = std::min(rect[kBottom], extentEnd(endY, top, height));

    const int32_t mcuWidth = decoder->output.scaledMcuWidth;
    const int32_t mcuHeight = decoder->output.scaledMcuHeight;
    drawer->firstMcuX = firstMcu(draw[kLeft], offsetX, drawer->scaleX, mcuWidth);
    drawer->firstMcuY = firstMcu(draw[kTop], offsetY, drawer->scaleY, mcuHeight);
    // Blending looks at one column more.
    const int64_t decodedEnd = ceilPixel(decodedPosition(draw[kRight], offsetX, drawer->scaleX)) + 1;
    const int64_t endMcuX =
        std::min<int64_t>((decodedEnd + mcuWidth - 1) / mcuWidth, decoder->picture.mcusPerRow);
    drawer->endMcuX = static_cast<int32_t>(std::max<int64_t>(endMcuX, drawer->firstMcuX + 1));

    drawer->stripLeft = drawer->firstMcuX * mcuWidth;
    drawer->stripRight = drawer->endMcuX * mcuWidth;
    // What lies beside the drawing is not converted.
    drawer->strip.width = std::min(drawer->stripWidth, drawer->stripRight - drawer->stripLeft);
    drawer->firstRow = drawer->firstMcuY * mcuHeight;
    drawer->stripTop = drawer->stripBottom = drawer->firstRow;
    drawer->blankRows = 0;
    drawer->nextMcuY = drawer->firstMcuY;
    drawer->nextOutputRow = draw[kTop];
    drawer->progress = 0;
    return kOk;
}

Status JpegDrawer_begin_mpf(JpegDrawer* drawer, int32_t width, int32_t height, JpegDec* decoder,
                            int32_t scaleX, int32_t scaleY, int64_t offsetX, int64_t offsetY,
                            const int32_t rect[4], int32_t) {
    return JpegDrawer_begin(drawer, width, height, decoder, scaleX, scaleY, offsetX, offsetY, rect);
}

Status JpegDrawer_beginForReencode(JpegDrawer* drawer, int32_t width, int32_t height, JpegDec* decoder,
                                   int32_t scaleX, int32_t scaleY, int64_t offsetX, int64_t offsetY,
                                   const int32_t rect[4]) {
    return JpegDrawer_begin(drawer, width, height, decoder, scaleX, scaleY, offsetX, offsetY, rect);
}

Status JpegDrawer_run(JpegDrawer* drawer, Image* output) {
    if (drawer->progress == kComplete) return kOk;
    const int32_t* draw = drawer->drawRect;
    if (draw[kBottom] <= draw[kTop] || draw[kRight] <= draw[kLeft]) {
        drawer->progress = kComplete;
        return kOk;
    }
    if (!drawer->decoder || !drawer->strip.plane0) return kInvalidState;
    while (drawer->stripBottom == drawer->stripTop || endOutputRow(drawer) <= drawer->nextOutputRow) {
        const Status status = fillStrip(drawer);
        if (failed(status)) return status;
    }
    const int32_t endRow = endOutputRow(drawer);
    const Status status = drawStrip(drawer, output, endRow);
    drawer->nextOutputRow = endRow;
    drawer->progress =
        static_cast<int32_t>(int64_t{endRow - draw[kTop]} * kComplete / (draw[kBottom] - draw[kTop]));
    return status;
}

Status JpegDrawer_end(JpegDrawer*) {
    return kOk;
}

}  // namespace KAV_ENGINE
