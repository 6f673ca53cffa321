// Encodes a picture: strips that the workers write side by side, each cut into parts to keep all of them
// busy.
#include "interface/jpeg_rovel/encode.h"

#include <algorithm>

#include "concurrent/pel_kernel.h"

namespace KAV_ENGINE {

namespace {

constexpr int32_t kEncodeTasks = 32;  // when there are more workers than strips

constexpr PelKernelDesc kEncodeKernel = {
    JpegRovel_encodeKernelLoop, {.item = runItemInline<JpegRovel_encodeKernelTask>}, kPelPerItem};

void cutStrips(StripPlan* plan, int32_t parts) {
    plan->rowsPerPart = ceilDivide(plan->rowsPerStrip, parts);
    plan->partsPerStrip = ceilDivide(plan->rowsPerStrip, plan->rowsPerPart);
}

// Small pictures are one strip, others four, very large ones as many as keep a strip near 32768 MCUs.
// What is written does not depend on the workers.
StripPlan planStrips(const kavori_JpegRovel_EncodeParam& param, int32_t width, int32_t height,
                     int32_t workers) {
    const bool grey = param.components == 1;
    const int32_t columns = (width - 1) / (grey ? 8 : param.mcuWidth) + 1;
    const int32_t rows = (height - 1) / (grey ? 8 : param.mcuHeight) + 1;
    const int32_t mcus = columns * rows;
    const int32_t wanted = width <= 64 && height <= 64 ? 1 : mcus > 98304 ? ceilDivide(mcus, 32768) : 4;
    StripPlan plan;
    plan.rowsPerStrip = ceilDivide(rows, wanted);
    plan.count = ceilDivide(rows, plan.rowsPerStrip);
    cutStrips(&plan, workers > plan.count ? std::max(kEncodeTasks / plan.count, 1) : 1);
    plan.restartInterval = plan.rowsPerStrip * columns;
    return plan;
}

// A `direct` strip goes straight to the output, everything else to streams of its own.
Status prepareStrip(JpegRovelContext* context, JpegRovelEncodeStrip* strip, int32_t index, bool direct,
                    JpegRovelEncodeTask* parts) {
    const StripPlan& plan = context->strips;
    const int32_t begin = index * plan.rowsPerStrip;
    const int32_t end = std::min(begin + plan.rowsPerStrip, context->encoder.mcuRows);
    *strip = {parts, plan.partsPerStrip, plan.partsPerStrip, index < plan.count - 1 ? index : -1, kOk};
    Status status = kOk;
    for (int32_t i = 0; i < strip->partCount; ++i) {
        JpegRovelEncodeTask* part = &parts[i];
        part->image = &context->inputImage;
        part->strip = strip;
        part->firstRow = begin + i * plan.rowsPerPart;
        part->endRow = std::min(part->firstRow + plan.rowsPerPart, end);
        part->encoder = direct ? &context->encoder : &part->clone;
        construct_OStreamBlocks(&part->stream, &context->env);
        if (!direct) status |= JpegEnc_makeJpegEncClone(&part->clone, &context->encoder, &part->stream);
    }
    return status;
}

void closeStrip(JpegRovelEncodeStrip* strip) {
    for (int32_t i = 0; i < strip->partCount; ++i) {
        JpegRovelEncodeTask* part = &strip->parts[i];
        if (part->encoder == &part->clone) JpegEnc_closeJpegEncClone(&part->clone);
        part->stream.close(&part->stream);
    }
}

// The MCU before a part leaves the predictors that the part goes on from; its bits are written elsewhere.
Status takePredictors(JpegRovelEncodeTask* part) {
    JpegEnc* encoder = part->encoder;
    const int32_t column = encoder->mcuColumns - 1, row = part->firstRow - 1;
    const Status status =
        JpegEnc_writeMCU(encoder, part->image, column * encoder->mcuWidth, row * encoder->mcuHeight);
    part->stream.close(&part->stream);
    JpegBitOStream_open(&encoder->bits, &part->stream);
    return status;
}

// Puts a strip's parts behind its first one, and the marker behind them.
Status finishStrip(JpegRovelEncodeStrip* strip) {
    JpegEnc* encoder = strip->parts->encoder;
    Status status = kOk;
    for (int32_t i = 1; i < strip->partCount; ++i) {
        JpegRovelEncodeTask* part = &strip->parts[i];
        const int32_t bits = JpegBitOStream_pos(&part->clone.bits);
        JpegBitOStream_fill_code(&part->clone.bits);
        status |= part->stream.failure;
        JpegBitOStream_append(&encoder->bits, &part->stream, bits);
    }
    // Whether the strip had room must be known before it is put out.
    JpegBitOStream_fill_code(&encoder->bits);
    if (strip->restartMarker >= 0) JpegEnc_writeRST(encoder, strip->restartMarker);
    return status | encoder->stream->failure;
}

// Puts a strip behind those before it; the codec's own output takes it over as it is.
Status putOut(JpegRovelEncodeStrip* strip, JpegOutput* output) {
    OStreamBlocks* stream = &strip->parts->stream;
    if (output->stream != &output->blocks) return OStreamBlocks_writeTo(stream, output->stream);
    OStreamBlocks_append(&output->blocks, stream);
    return kOk;
}

// Codes strips [*next, end) side by side and puts them out, up to the first that the work buffer has no room
// for: `next` is that one then. A whole first strip needs no room.
Status encodeStrips(JpegRovelContext* context, int32_t* next, int32_t end) {
    const StripPlan& plan = context->strips;
    const int32_t first = *next, count = end - first, partCount = count * plan.partsPerStrip;
    HeapBlock<JpegRovelEncodeStrip> strips(&context->env.heap, count);
    HeapBlock<JpegRovelEncodeTask> parts(&context->env.heap, partCount);
    if (!strips || !parts) return kOutOfMemory;
    std::fill_n(context->encoder.predictors, 3, int16_t{0});  // a strip before these may have used them
    Status status = kOk;
    for (int32_t i = 0; i < count; ++i) {
        const bool direct = i == 0 && plan.partsPerStrip == 1;
        status |= prepareStrip(context, &strips[i], first + i, direct, &parts[i * plan.partsPerStrip]);
    }
    if (status == kOk) status = runKernel(&context->pel, &kEncodeKernel, parts.get(), partCount);
    for (int32_t i = 0; i < count; ++i) {
        if (status == kOk) status = strips[i].status;
        if (status == kOk) status = putOut(&strips[i], &context->output);
        if (status == kOk) ++*next;
        closeStrip(&strips[i]);
    }
    return status;
}

constexpr bool lacksMemory(Status status) {
    return (status & kOutOfMemory) == kOutOfMemory;
}

// All strips side by side. Those that the work buffer has no room for follow one by one, each cut for all
// workers or, if that needs too much room as well, whole and straight to the output.
Status encodeAllStrips(JpegRovelContext* context) {
    StripPlan* plan = &context->strips;
    int32_t next = 0;
    Status status = encodeStrips(context, &next, plan->count);
    if (!lacksMemory(status)) return status;
    while (next < plan->count) {
        cutStrips(plan, kEncodeTasks);
        status = encodeStrips(context, &next, next + 1);
        if (lacksMemory(status)) {
            cutStrips(plan, 1);
            status = encodeStrips(context, &next, next + 1);
        }
        if (status != kOk) return status;
    }
    return kOk;
}

Status encodePicture(JpegRovelContext* context) {
    Status status = beginPicture(context);
    if (status != kOk) return status;
    context->encoder.headerWritten = context->thumbnailState == ThumbnailState::written;
    status = JpegEnc_header(&context->encoder, context->output.stream, nullptr);
    return status | encodeAllStrips(context);
}

Status finishOutput(JpegRovelContext* context) {
    JpegOutput* output = &context->output;
    Status status = JpegEnc_end(&context->encoder);
    context->outputBytes = output->stream->tell(output->stream);
    if (output->stream == &output->file) status |= OStreamFile_flushBuffer(&output->file);
    // A stream that filled its memory may have lost bytes.
    const bool full = output->stream == &output->memory && context->outputBytes >= context->outputSize;
    return full ? status | kBadStream : status;
}

}  // namespace

Status encode(JpegRovelContext* context) {
    const Image& image = context->inputImage;
    if (image.width < 1 || image.height < 1) return kInvalidArgument;
    if (!context->output.stream) {
        const Status status = openOutput(context);
        if (status != kOk) return status;
    }
    const bool thumbnailOnly = context->function == KAVORI_JPEG_ENCODE_DCF_THUMBNAIL;
    if (thumbnailOnly) {
        context->thumbnailState = ThumbnailState::requested;
        context->thumbnailWidth = context->thumbnailHeight = 0;
    }
    if (context->thumbnailState == ThumbnailState::requested) {
        int32_t progress = 0;
        Status status;
        do {
            status = JpegRovel_encodeThumbnailStep(context, &progress);
        } while (status == kCallAgain);
        if (status != kOk) return status;
    }
    const Status status = thumbnailOnly ? kOk : encodePicture(context);
    return status | finishOutput(context);
}

Status beginPicture(JpegRovelContext* context) {
    const Image& image = context->inputImage;
    const kavori_JpegRovel_EncodeParam& param = context->encodeParam;
    context->strips = planStrips(param, image.width, image.height, Pel_getNumberOfWorkers(&context->pel));
    return JpegEnc_init(&context->encoder) |
           JpegEnc_begin(&context->encoder, context->format, image.width, image.height, param.mcuWidth,
                         param.mcuHeight, param.components, param.quality, context->strips.restartInterval,
                         context->extraAppSegmentCount);
}

Status writeMcuRows(JpegEnc* encoder, const Image* image, int32_t firstRow, int32_t endRow) {
    for (int32_t row = firstRow; row < endRow; ++row) {
        for (int32_t column = 0; column < encoder->mcuColumns; ++column) {
            const Status status =
                JpegEnc_writeMCU(encoder, image, column * encoder->mcuWidth, row * encoder->mcuHeight);
            if (status != kOk) return status;
        }
    }
    return kOk;
}

Status JpegRovel_encodeKernelTask(JpegRovelEncodeTask* tasks, int32_t index, PelWorkerContext*) {
    JpegRovelEncodeTask* part = &tasks[index];
    JpegRovelEncodeStrip* strip = part->strip;
    const bool goesOn = part != strip->parts && part->firstRow < part->endRow;
    Status status = goesOn ? takePredictors(part) : kOk;
    if (status == kOk) status = writeMcuRows(part->encoder, part->image, part->firstRow, part->endRow);
    // Whoever ends a strip's last open part puts the strip together.
    const bool complete = __atomic_sub_fetch(&strip->openParts, 1, __ATOMIC_ACQ_REL) == 0;
    if (complete) strip->status = finishStrip(strip);
    return status;
}

Status JpegRovel_encodeKernelLoop(PelWorkerContext* context, void* tasks, int32_t* next, int32_t end,
                                  uint32_t mask, int32_t* pinned) {
    return runItems<JpegRovel_encodeKernelTask>(context, tasks, next, end, mask, pinned);
}

}  // namespace KAV_ENGINE
