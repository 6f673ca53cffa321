// EXIF thumbnails, and the estimate of a file's size.
#include <algorithm>
#include <cstring>

#include "image/pixel_fill.h"
#include "interface/jpeg_rovel/encode.h"
#include "jpeg/scale/expander.h"
#include "jpeg/scale/reducer.h"
#include "math/raw_double.h"

namespace KAV_ENGINE {

namespace {

constexpr int32_t kOne = 32768;  // Q15
constexpr int32_t kDcfWidth = 160, kDcfHeight = 120;
constexpr int32_t kSmallestSide = 4, kMostPixels = 320 * 240;
constexpr int32_t kQualityStep = 26;
constexpr int32_t kReducerUnit = 4096;  // the reducer's offsets begin a unit later

Status clearToBlack(Image* image) {
    const ImageFormat format = image->format;
    if (Image_isYuv422Interleaved(format)) {
        uint8_t group[4] = {128, 128, 128, 128};
        group[channel(format, 'Y', 0)] = group[channel(format, 'Y', 1)] = 0;
        return ImageYuv422Interleaved_clear_sub(image, group[0], group[1], group[2], group[3]);
    }
    if (format == kYuv444Yuv) return ImageYuv444Interleaved_clear_sub(image, 0, 128, 128);
    const auto bytes = [=](ImageSize plane) {
        return Image_getSize(image->width, image->height, format, plane);
    };
    std::memset(image->plane0, 0, bytes(kBytes0));
    if (image->plane1) std::memset(image->plane1, 128, bytes(kBytes1));
    if (image->plane2) std::memset(image->plane2, 128, bytes(kBytes2));
    return kOk;
}

// The input's place in the thumbnail.
struct ThumbnailFit {
    int32_t width, height;
    int32_t scale;             // Q15
    int32_t offsetX, offsetY;  // Q15
};

ThumbnailFit fitThumbnail(const JpegRovelContext* context) {
    const int32_t width = context->inputImage.width, height = context->inputImage.height;
    const bool hasMargins = context->thumbnailWidth == 0;
    ThumbnailFit fit = {};
    fit.width = hasMargins ? kDcfWidth : context->thumbnailWidth;
    fit.height = hasMargins ? kDcfHeight : context->thumbnailHeight;
    fit.scale = std::min((width / 2 + fit.width * kOne) / width, (height / 2 + fit.height * kOne) / height);
    const auto scaled = [&](int32_t size, int32_t rounding) {
        return static_cast<int32_t>((int64_t{fit.scale} * size + rounding) >> 15);
    };
    if (hasMargins) {
        fit.offsetX = (kDcfWidth - scaled(width, 0)) / 2 * kOne;
        fit.offsetY = (kDcfHeight - scaled(height, 0)) / 2 * kOne;
    } else {
        fit.width = std::max(scaled(width, kOne / 2), 1);
        fit.height = std::max(scaled(height, kOne / 2), 1);
    }
    return fit;
}

Status reduce(JpegRovelContext* context, const ThumbnailFit& fit, const int32_t rect[4]) {
    const Image* input = &context->inputImage;
    const auto offset = [](int32_t value) { return value >= kReducerUnit ? value - kReducerUnit + 1 : 0; };
    ImageSizeReducer reducer;
    construct_ImageSizeReducer(&reducer, &context->env);
    Status status = ImageSizeReducer_init(&reducer, context->format, input->width, 0);
    reducer.validWidth = input->width;
    reducer.validHeight = input->height;
    if (status == kOk) {
        status = ImageSizeReducer_reduce2(&reducer, &context->thumbnail, input, rect, fit.scale, fit.scale,
                                          offset(fit.offsetX), offset(fit.offsetY), 0);
    }
    destruct_ImageSizeReducer(&reducer);
    return status;
}

Status expand(JpegRovelContext* context, const ThumbnailFit& fit, const int32_t rect[4]) {
    const Image* input = &context->inputImage;
    ImageSizeExpander expander;
    construct_ImageSizeExpander(&expander, &context->env);
    Status status = ImageSizeExpander_init(&expander, context->format, 0, 0);
    expander.validWidth = input->width;
    expander.validHeight = input->height;
    if (status == kOk) {
        status = ImageSizeExpander_expand2(&expander, &context->thumbnail, input, rect, fit.scale, fit.scale,
                                           fit.offsetX, fit.offsetY);
    }
    destruct_ImageSizeExpander(&expander);
    return status;
}

Status makeThumbnail(JpegRovelContext* context) {
    const Image* input = &context->inputImage;
    Image* thumbnail = &context->thumbnail;
    const ThumbnailFit fit = fitThumbnail(context);
    if (fit.width == input->width && fit.height == input->height) {
        *thumbnail = *input;  // the caller's pixels; a described image gives nothing back
        return kOk;
    }
    Status status = Image_init(thumbnail, fit.width, fit.height, nullptr, context->format);
    if (status != kOk) return status;
    clearToBlack(thumbnail);
    const int32_t rect[4] = {0, 0, fit.width, fit.height};
    const bool smaller = fit.width < input->width || fit.height < input->height;
    return smaller ? reduce(context, fit, rect) : expand(context, fit, rect);
}

void dropThumbnail(JpegRovelContext* context) {
    destruct_Image(&context->thumbnail);
    construct_Image(&context->thumbnail, &context->env.heap);
}

Status beginThumbnail(JpegRovelContext* context) {
    const Image& image = context->thumbnail;
    const kavori_JpegRovel_EncodeParam& param = context->encodeParam;
    return JpegEnc_init(&context->encoder) | JpegEnc_begin(&context->encoder, context->format, image.width,
                                                           image.height, param.mcuWidth, param.mcuHeight,
                                                           param.components, context->thumbnailQuality, 0, 0);
}

// Requests a thumbnail with the tags that lead to it.
Status requestThumbnail(const Call& call, int32_t width, int32_t height) {
    if (!call) return call.status();
    if (call->thumbnailState != ThumbnailState::requested) {
        constexpr uint32_t kWrittenLater = 0;
        for (const uint32_t tag : {kTagThumbnailOffset, kTagThumbnailLength}) {
            const Status status = Exif_setEntry(call->exif, kIfd1, kExifLong, tag, &kWrittenLater, 1);
            if (status != kOk) return status;
        }
    }
    call->thumbnailWidth = width;
    call->thumbnailHeight = height;
    call->thumbnailState = ThumbnailState::requested;
    return kOk;
}

// Codes MCUs spread evenly over the image and adds the size that all of them would have.
Status estimateSize(JpegEnc* encoder, const Image* image, int64_t* bytes) {
    const int32_t columns = encoder->mcuColumns, rows = encoder->mcuRows, count = columns * rows;
    const int32_t samples = std::min(count > 1418 ? 128 : count > 54 ? count / 11 : 5, count);
    const int32_t spacing = isqrt(static_cast<int32_t>((int64_t{count} << 8) / samples));  // Q4
    const int32_t header = JpegEnc_getWriteSize(encoder);
    Status status = kOk;
    int32_t written = 0;
    for (int32_t j = 0; j <= rows * 16 / spacing; ++j) {
        const int32_t row = std::min(spacing / 32 + j * spacing / 16, rows - 1);
        for (int32_t i = 0; i <= columns * 16 / spacing && written < samples; ++i, ++written) {
            const int32_t column = std::min(spacing / 32 + i * spacing / 16, columns - 1);
            status |= JpegEnc_writeMCU(encoder, image, column * encoder->mcuWidth, row * encoder->mcuHeight);
        }
    }
    status |= JpegEnc_end(encoder);
    *bytes += header + int64_t{JpegEnc_getWriteSize(encoder) - header} * count / samples;
    return status;
}

}  // namespace

Status JpegRovel_prepareThumbnail(JpegRovelContext* context) {
    const Image& input = context->inputImage;
    if (input.width < 1 || input.height < 1) return kInvalidArgument;
    const Status status = context->thumbnail.plane0 ? kOk : makeThumbnail(context);
    return status == kOk ? beginThumbnail(context) : status;
}

Status JpegRovel_encodeThumbnailStep(JpegRovelContext* context, int32_t* progress) {
    JpegEnc* encoder = &context->encoder;
    OStreamBlocks file;  // from SOI to the end of the thumbnail
    construct_OStreamBlocks(&file, &context->env);
    *progress = 1;
    Status status = JpegRovel_prepareThumbnail(context);
    if (status == kOk) {
        const bool alone = context->function == KAVORI_JPEG_ENCODE_DCF_THUMBNAIL;
        status = (alone ? JpegEnc_headerWithThumb2 : JpegEnc_headerWithThumb)(encoder, &file, nullptr);
        status |= writeMcuRows(encoder, &context->thumbnail, 0, encoder->mcuRows);
        status |= JpegEnc_end(encoder);
        const bool fits = file.size < kExifMaxBytes;
        if (status == kOk && !fits && context->thumbnailQuality > 1) {
            context->thumbnailQuality = std::max(context->thumbnailQuality - kQualityStep, 1);
            file.close(&file);
            return kCallAgain;
        }
        if (!fits) status |= kBadStream;
        if (status == kOk && !alone)
            Exif_updateSize(context->exif, &file, file.size - 4, context->tiffEndian);
        if (status == kOk) status = OStreamBlocks_writeTo(&file, context->output.stream);
        if (status == kOk) context->thumbnailState = ThumbnailState::written;
    }
    file.close(&file);
    dropThumbnail(context);
    return status;
}

}  // namespace KAV_ENGINE

using namespace KAV_ENGINE;

int32_t kavori_JpegRovel_setExifThumbnail(kavori_JpegRovel* codec, int32_t width, int32_t height) {
    const bool good =
        width >= kSmallestSide && height >= kSmallestSide && int64_t{width} * height <= kMostPixels;
    return requestThumbnail(Call(codec, good, in(kFunctionSet), KAVORI_JPEG_ENCODE_WITH_EXIF), width, height);
}

int32_t kavori_JpegRovel_setDcfThumbnail(kavori_JpegRovel* codec) {
    return requestThumbnail(Call(codec, true, in(kFunctionSet), KAVORI_JPEG_ENCODE_WITH_EXIF), 0, 0);
}

int32_t kavori_JpegRovel_getExpectedOutputSize(kavori_JpegRovel* codec, int32_t* bytes) {
    const Call call(codec, bytes, in(kEncodeStarted));
    if (!call) return call.status();
    const Image* input = &call->inputImage;
    if (input->width < 1 || input->height < 1) return kInvalidArgument;

    JpegEnc* encoder = &call->encoder;
    OStreamBlocks scratch;
    construct_OStreamBlocks(&scratch, &call->env);
    int64_t size = 0;
    Status status = kOk;
    const bool hasThumbnail = call->thumbnailState == ThumbnailState::requested;
    if (hasThumbnail) {
        status = JpegRovel_prepareThumbnail(call.context());
        if (status == kOk) status = JpegEnc_headerWithThumb(encoder, &scratch, nullptr);
        if (status == kOk) status = estimateSize(encoder, &call->thumbnail, &size);
        dropThumbnail(call.context());
    }
    if (status == kOk) status = beginPicture(call.context());
    if (status == kOk) {
        encoder->headerWritten = hasThumbnail;
        encoder->writesAppSegments = 0;
        status = JpegEnc_header(encoder, &scratch, nullptr);
        encoder->writesAppSegments = 1;
        status |= estimateSize(encoder, input, &size);
        size += encoder->appSegmentBytes;
    }
    scratch.close(&scratch);
    *bytes = static_cast<int32_t>(std::min<int64_t>(size, INT32_MAX));
    return status | beginPicture(call.context());
}
