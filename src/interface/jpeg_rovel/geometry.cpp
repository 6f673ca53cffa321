// Where a decoded picture lies in the output, and how large. Scales are Q15; offsets are even, so that
// pictures with halved chroma stay on its grid.
#include <algorithm>

#include "interface/jpeg_rovel/context.h"
#include "jpeg/scale/common.h"

using namespace KAV_ENGINE;

namespace {

constexpr int32_t kOne = 32768;
constexpr int32_t kHalf = kOne / 2;
constexpr int32_t kMostlyVisible = 26212;  // 80 % of the picture
constexpr uint32_t kNoScaling = 0, kFitInside = 1;

constexpr int64_t scaleTo(int32_t size, int32_t output) {
    return (size / 2 + int64_t{output} * kOne) / size;
}

// Puts the middle of [begin, end), scaled, in the middle of the output.
constexpr int32_t centringOffset(int32_t begin, int32_t end, int64_t scale, int32_t output) {
    const int64_t centre = (((int64_t{begin} + end) * scale + kHalf) >> 15) >> 1;
    return static_cast<int32_t>((output / 2 - centre) & ~int64_t{1});
}

// One axis of the visible part of a picture.
struct Axis {
    int32_t size, mcuSize;  // of the picture
    int32_t scale;
    int64_t offset;  // Q15
    int32_t begin, end;
    int32_t limit;  // of the output
};

// How many MCUs of the axis can be seen.
int64_t visibleMcus(const Axis& axis, const DecodeLevel& level) {
    const int64_t scale = int64_t{axis.scale} << level.shift, inverse = (int64_t{1} << 30) / scale;
    const int64_t first = std::max<int64_t>(ceilPixel(axis.offset), 0);
    int64_t end = std::max(ceilPixel(axis.offset + level.reduce(axis.size) * scale), first + 1);
    end = std::min<int64_t>({end, axis.limit, axis.end});
    const int64_t begin = std::max<int64_t>(first, axis.begin);
    const auto source = [&](int64_t output) {
        return ((output * kOne - axis.offset) * inverse + kHalf) >> 15;
    };
    const int64_t mcuSize = std::max(axis.mcuSize >> level.shift, 1);
    return std::max<int64_t>(
        (ceilPixel(source(end)) + mcuSize - 1) / mcuSize - (source(begin) >> 15) / mcuSize, 0);
}

// The output pixels that the picture covers along one axis, from its offset on; it always shows in one.
int32_t coveredPixels(int32_t size, int32_t scale, int32_t offset, int32_t output) {
    const DecodeLevel level = decodeLevel(scale);
    const int64_t exact = int64_t{offset} * kOne + (int64_t{level.reduce(size)} * scale << level.shift);
    const int64_t edge = output > ceilPixel(exact) ? exact >> 15 : ceilPixel(exact);
    return static_cast<int32_t>(std::max<int64_t>(std::min<int64_t>(edge, output) - offset, 1));
}

constexpr int32_t evenMargin(int32_t output, int32_t covered) {
    return ((output - covered) / 2 + (output - covered) % 2) & ~1;
}

}  // namespace

int32_t kavori_JpegRovel_calcDecodeAreaRatio(int32_t width, int32_t height, const JpegDec* decoder,
                                             int32_t scaleX, int32_t scaleY, int64_t offsetX, int64_t offsetY,
                                             int32_t rotationDegrees, const int32_t rect[4], int32_t* ratio) {
    if (!decoder || !rect || !ratio || scaleX < 1 || scaleY < 1) return kInvalidArgument;
    const JpegDecPicture& picture = decoder->picture;
    if (picture.width < 1 || picture.height < 1 || picture.mcuWidth < 1 || picture.mcuHeight < 1) {
        return kInvalidArgument;
    }
    if (rotationDegrees == 90 || rotationDegrees == 270) std::swap(width, height);
    const DecodeLevel level = decodeLevel(std::max(scaleX, scaleY));  // the smaller reduction
    const int64_t columns = visibleMcus(
        {picture.width, picture.mcuWidth, scaleX, offsetX, rect[kLeft], rect[kRight], width}, level);
    const int64_t rows = visibleMcus(
        {picture.height, picture.mcuHeight, scaleY, offsetY, rect[kTop], rect[kBottom], height}, level);
    const int64_t all =
        int64_t{(picture.width - 1) / picture.mcuWidth + 1} * ((picture.height - 1) / picture.mcuHeight + 1);
    *ratio = static_cast<int32_t>((columns * rows * kOne + all / 2) / all);
    return kOk;
}

namespace KAV_ENGINE {

Status placePicture(const JpegRovelContext* context, Placement* placement) {
    const JpegDecPicture& picture = context->decoder.picture;
    const Image& output = context->outputImage;
    const uint32_t rotation = context->decodeParam.rotation, fitMode = context->decodeParam.fitMode;
    if (output.width < 1 || output.height < 1) return kInvalidArgument;

    kavori_JpegRovel_Rect source = context->targetRect;
    const bool fits = int64_t{source.right} - source.left <= picture.width &&
                      int64_t{source.bottom} - source.top <= picture.height;
    if (source.right <= 0 || source.bottom <= 0 || !fits) source = {0, 0, picture.width, picture.height};
    if (source.right <= source.left || source.bottom <= source.top) return kInvalidArgument;

    int32_t width = output.width, height = output.height;  // seen from the picture
    if (rotation % 2 == 1) std::swap(width, height);
    int64_t scaleX = kOne, scaleY = kOne;
    if (fitMode != kNoScaling) {
        scaleX = scaleTo(source.right - source.left, width);
        scaleY = scaleTo(source.bottom - source.top, height);
        if (fitMode == kFitInside) scaleX = scaleY = std::min(scaleX, scaleY);
    }
    if (std::min(scaleX, scaleY) < 1 || std::max(scaleX, scaleY) > INT32_MAX) return kInvalidArgument;

    *placement = {.scaleX = static_cast<int32_t>(scaleX),
                  .scaleY = static_cast<int32_t>(scaleY),
                  .offsetX = centringOffset(source.left, source.right, scaleX, width),
                  .offsetY = centringOffset(source.top, source.bottom, scaleY, height),
                  .rect = {0, 0, width, height},
                  .level = 0,
                  .direct = false};
    int32_t visible = 0;
    kavori_JpegRovel_calcDecodeAreaRatio(output.width, output.height, &context->decoder, placement->scaleX,
                                         placement->scaleY, int64_t{placement->offsetX} * kOne,
                                         int64_t{placement->offsetY} * kOne,
                                         static_cast<int32_t>(rotation) * 90, placement->rect, &visible);

    // The decoder itself reduces to 1/1, 1/2, 1/4 and 1/8.
    const DecodeLevel level = decodeLevel(placement->scaleX);
    const bool exact = scaleX == scaleY && scaleX << level.shift == kOne;
    placement->direct = rotation == 0 && visible > kMostlyVisible && exact;
    if (exact) placement->level = level.shift;
    return kOk;
}

}  // namespace KAV_ENGINE

int32_t kavori_JpegRovel_getImageSize(kavori_JpegRovel* codec, int32_t* width, int32_t* height) {
    const Call call(codec, width && height, kHeaderRead, kDecodesOrHeader);
    if (!call) return call.status();
    *width = call->decoder.picture.width;
    *height = call->decoder.picture.height;
    return kOk;
}

int32_t kavori_JpegRovel_getFitSize(kavori_JpegRovel* codec, int32_t width, int32_t height, int32_t* fitWidth,
                                    int32_t* fitHeight, int32_t* marginX, int32_t* marginY) {
    const Call call(codec, fitWidth && fitHeight && marginX && marginY, kHeaderRead, kDecodesOrHeader);
    if (!call) return call.status();
    const JpegDecPicture& picture = call->decoder.picture;
    kavori_JpegRovel_Rect source = call->targetRect;
    if (source.right > 0 && source.bottom > 0) {
        source = {std::max(source.left, 0), std::max(source.top, 0), std::min(source.right, picture.width),
                  std::min(source.bottom, picture.height)};
    } else {
        source = {0, 0, picture.width, picture.height};
    }
    if (width < 1 || height < 1 || source.right <= source.left || source.bottom <= source.top) {
        return kInvalidArgument;
    }

    const bool turned = call->decodeParam.rotation % 2 == 1;
    const int32_t outputX = turned ? height : width, outputY = turned ? width : height;
    const int64_t fitting =
        std::min(scaleTo(source.right - source.left, outputX), scaleTo(source.bottom - source.top, outputY));
    if (fitting < 1 || fitting > INT32_MAX) return kInvalidArgument;
    const auto scale = static_cast<int32_t>(fitting);
    int32_t coveredX = coveredPixels(picture.width, scale,
                                     centringOffset(source.left, source.right, scale, outputX), outputX);
    int32_t coveredY = coveredPixels(picture.height, scale,
                                     centringOffset(source.top, source.bottom, scale, outputY), outputY);
    if (turned) std::swap(coveredX, coveredY);
    *fitWidth = std::min(coveredX, width);
    *fitHeight = std::min(coveredY, height);
    *marginX = evenMargin(width, *fitWidth);
    *marginY = evenMargin(height, *fitHeight);

    const ImageFormat format = call->format;
    const bool halvesRows = Image_isYuv420(format) || Image_isYvu420(format);
    const bool halvesColumns = halvesRows || Image_isYuv422(format) || Image_isYvu422(format);
    if (halvesColumns) *fitWidth += *fitWidth & 1;
    if (halvesRows) *fitHeight += *fitHeight & 1;
    return kOk;
}
