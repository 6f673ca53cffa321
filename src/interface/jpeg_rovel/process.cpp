// The work of a run, cut into pieces that the workers do side by side: strips of an encode, runs of restart
// segments of a decode.
#include <algorithm>

#include "concurrent/pel_kernel.h"
#include "interface/jpeg_rovel/process.h"
#include "jpeg/scale/common.h"

namespace KAV_ENGINE {

namespace {

constexpr int32_t kEncodeTasks = 32;  // when there are more workers than strips
constexpr int32_t kDecodeTasks = 16;

constexpr PelKernelDesc kEncodeKernel = {
    JpegRovel_encodeKernelLoop, {.item = runItemInline<JpegRovel_encodeKernelTask>}, kPelPerItem};
constexpr PelKernelDesc kDecodeKernel = {
    JpegRovel_decodeKernelLoop, {.item = runItemInline<JpegRovel_decodeKernelTask>}, kPelPerItem};

// ---------------------------------------------------------------------------------------------- encode

constexpr int32_t ceilDivide(int32_t value, int32_t divisor) {
    return (value + divisor - 1) / divisor;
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
    const int32_t wantedParts = workers > plan.count ? std::max(kEncodeTasks / plan.count, 1) : 1;
    plan.rowsPerPart = ceilDivide(plan.rowsPerStrip, wantedParts);
    plan.partsPerStrip = ceilDivide(plan.rowsPerStrip, plan.rowsPerPart);
    plan.restartInterval = plan.rowsPerStrip * columns;
    return plan;
}

// A whole first strip goes straight to the output, everything else to streams of its own.
Status prepareStrips(JpegRovelContext* context, JpegRovelEncodeTask* tasks) {
    const StripPlan& plan = context->strips;
    Status status = kOk;
    for (int32_t i = 0; i < plan.count * plan.partsPerStrip; ++i) {
        JpegRovelEncodeTask* task = &tasks[i];
        const int32_t strip = i / plan.partsPerStrip, part = i % plan.partsPerStrip;
        const int32_t endOfStrip = std::min((strip + 1) * plan.rowsPerStrip, context->encoder.mcuRows);
        task->image = &context->inputImage;
        task->plan = &plan;
        task->openParts = plan.partsPerStrip;
        task->firstRow = strip * plan.rowsPerStrip + part * plan.rowsPerPart;
        task->endRow = std::min(task->firstRow + plan.rowsPerPart, endOfStrip);
        const bool direct = i == 0 && plan.partsPerStrip == 1;
        task->encoder = direct ? &context->encoder : &task->clone;
        construct_OStreamBlocks(&task->stream, &context->env);
        if (!direct) status |= JpegEnc_makeJpegEncClone(&task->clone, &context->encoder, &task->stream);
    }
    return status;
}

// The MCU before a part leaves the predictors that the part goes on from; its bits are written elsewhere.
Status takePredictors(JpegRovelEncodeTask* task) {
    JpegEnc* encoder = task->encoder;
    const int32_t column = encoder->mcuColumns - 1, row = task->firstRow - 1;
    const Status status =
        JpegEnc_writeMCU(encoder, task->image, column * encoder->mcuWidth, row * encoder->mcuHeight);
    task->stream.close(&task->stream);
    JpegBitOStream_open(&encoder->bits, &task->stream);
    return status;
}

// Puts a strip's parts behind its first one, and the marker behind them.
Status finishStrip(JpegRovelEncodeTask* first, int32_t strip) {
    Status status = kOk;
    for (int32_t part = 1; part < first->plan->partsPerStrip; ++part) {
        const int32_t bits = JpegBitOStream_pos(&first[part].clone.bits);
        status |= JpegEnc_closeJpegEncClone(&first[part].clone);
        JpegBitOStream_append(&first->encoder->bits, &first[part].stream, bits);
    }
    // Whether the strip had room must be known before any strip is put out.
    JpegBitOStream_fill_code(&first->encoder->bits);
    if (strip < first->plan->count - 1) JpegEnc_writeRST(first->encoder, strip);
    return status | first->encoder->stream->failure;
}

// Puts the strips behind each other; the codec's own output takes them over as they are.
Status joinStrips(JpegRovelContext* context, JpegRovelEncodeTask* tasks, Status status) {
    JpegOutput* output = &context->output;
    for (int32_t i = 0; i < context->strips.count * context->strips.partsPerStrip; ++i) {
        JpegRovelEncodeTask* task = &tasks[i];
        if (task->encoder != &task->clone) continue;
        status |= JpegEnc_closeJpegEncClone(&task->clone);
        if (status == kOk && output->stream == &output->blocks) {
            OStreamBlocks_append(&output->blocks, &task->stream);
        } else if (status == kOk) {
            status |= OStreamBlocks_writeTo(&task->stream, output->stream);
        }
        task->stream.close(&task->stream);
    }
    return status;
}

Status encodeStrips(JpegRovelContext* context) {
    const int32_t taskCount = context->strips.count * context->strips.partsPerStrip;
    HeapBlock<JpegRovelEncodeTask> tasks(&context->env.heap, taskCount);
    if (!tasks) return kOutOfMemory;
    Status status = prepareStrips(context, tasks.get());
    if (status == kOk) status = runKernel(&context->pel, &kEncodeKernel, tasks.get(), taskCount);
    return joinStrips(context, tasks.get(), status);
}

Status encodePicture(JpegRovelContext* context) {
    Status status = beginPicture(context);
    if (status != kOk) return status;
    context->encoder.headerWritten = context->thumbnailState == ThumbnailState::written;
    OStream* output = context->output.stream;
    status = JpegEnc_header(&context->encoder, output, nullptr);

    const int32_t headerEnd = output->tell(output);
    Status strips = encodeStrips(context);
    StripPlan* plan = &context->strips;
    if ((strips & kOutOfMemory) == kOutOfMemory && plan->partsPerStrip > 1 &&
        output->tell(output) == headerEnd) {
        // Whole strips need less memory: the first one goes straight to the output.
        plan->partsPerStrip = 1;
        plan->rowsPerPart = plan->rowsPerStrip;
        strips = encodeStrips(context);
    }
    return status | strips;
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

// ---------------------------------------------------------------------------------------------- decode

// How the MCU rows are spread over tasks; no tasks when the picture must be decoded in one go.
struct SegmentPlan {
    int32_t taskCount;
    int32_t segmentsPerTask;
    int32_t rowsPerTask;
};

SegmentPlan planSegments(const JpegRovelContext* context, int32_t segmentCount) {
    const JpegDec& decoder = context->decoder;
    constexpr SegmentPlan kSequential = {};
    if (segmentCount <= 1 || decoder.scanCount != 1 || decoder.frameMode != kSequentialFrame)
        return kSequential;
    if (decoder.restartInterval % decoder.mcusPerRow != 0) return kSequential;
    const int32_t rowsPerSegment = decoder.restartInterval / decoder.mcusPerRow;
    if (ceilDivide(decoder.mcuRows, rowsPerSegment) != segmentCount) return kSequential;

    SegmentPlan plan;
    plan.segmentsPerTask = ceilDivide(segmentCount, kDecodeTasks);
    plan.taskCount = ceilDivide(segmentCount, plan.segmentsPerTask);
    plan.rowsPerTask = plan.segmentsPerTask * rowsPerSegment;
    // Two tasks must not share a row of chroma.
    return plan.rowsPerTask * decoder.scaledMcuHeight % 2 == 0 ? plan : kSequential;
}

Status prepareSegment(JpegRovelContext* context, JpegRovelDecodeTask* task) {
    Status status = openInput(context, &task->input);
    if (status == kOk) status = JpegDec_makeJpegDecClone(&task->clone, &context->decoder, task->input.stream);
    if (status != kOk) closeInput(&task->input);
    task->decoder = &task->clone;
    return status;
}

Status decodeSegments(JpegRovelContext* context, const Placement& placement, const SegmentPlan& plan,
                      const uint32_t* positions) {
    HeapBlock<JpegRovelDecodeTask> tasks(&context->env.heap, plan.taskCount);
    if (!tasks) return kOutOfMemory;
    int32_t count = 0;
    for (; count < plan.taskCount; ++count) {
        JpegRovelDecodeTask* task = &tasks[count];
        *task = {};
        task->decoder = &context->decoder;
        task->image = &context->outputImage;
        task->placementX = placement.offsetX;
        task->placementY = placement.offsetY;
        task->firstRow = count * plan.rowsPerTask;
        task->endRow = std::min(task->firstRow + plan.rowsPerTask, context->decoder.mcuRows);
        task->position = positions[count * plan.segmentsPerTask];
        if (count > 0 && prepareSegment(context, task) != kOk) break;
    }
    tasks[count - 1].endRow = context->decoder.mcuRows;  // also what further tasks would have done

    const Status status = runKernel(&context->pel, &kDecodeKernel, tasks.get(), count);
    for (int32_t i = 1; i < count; ++i) {
        JpegDec_closeJpegDecClone(&tasks[i].clone);
        closeInput(&tasks[i].input);
    }
    return status;
}

Status decodeDirect(JpegRovelContext* context, const Placement& placement) {
    JpegDec* decoder = &context->decoder;
    HeapBlock<uint32_t> positions(&context->env.heap, decoder->mcuRows);
    int32_t segmentCount = positions ? decoder->mcuRows : 0;
    if (segmentCount > 0) JpegDec_scanRestartPoint(decoder, positions.get(), &segmentCount);
    const SegmentPlan plan = planSegments(context, segmentCount);
    if (plan.taskCount > 1) return decodeSegments(context, placement, plan, positions.get());

    Status status = kOk;
    while (status == kOk && decoder->mcuY < decoder->mcuRows) {
        status =
            JpegDec_readMCUScanline(decoder, &context->outputImage, placement.offsetX, placement.offsetY);
    }
    return status;
}

Status decodeDrawn(JpegRovelContext* context, const Placement& placement) {
    constexpr int32_t kComplete = 32768;
    JpegDrawer* drawer = &context->drawer;
    const Image& output = context->outputImage;
    const int32_t whole[4] = {0, 0, output.width, output.height};
    drawer->rotation = static_cast<int32_t>(context->decodeParam.rotation);
    drawer->ditherLevel = static_cast<int32_t>(context->decodeParam.ditherLevel);
    drawer->ditherState = context->ditherSeeds;
    const DecodeLevel level = decodeLevel(std::max(placement.scaleX, placement.scaleY));
    Status status = JpegDrawer_init(drawer, context->format, level.reduce(context->decoder.width), 0);
    status |= JpegDrawer_setExpAlgo(drawer, static_cast<int32_t>(context->decodeParam.expandAlgorithm));
    status |= JpegDrawer_setOutputSize(drawer, output.width, output.height, whole);
    if (status == kOk) {
        status = JpegDrawer_begin(drawer, output.width, output.height, &context->decoder, placement.scaleX,
                                  placement.scaleY, int64_t{placement.offsetX} * 32768,
                                  int64_t{placement.offsetY} * 32768, placement.rect);
    }
    while (status == kOk && drawer->progress < kComplete)
        status = JpegDrawer_run(drawer, &context->outputImage);
    return status;
}

Status decode(JpegRovelContext* context) {
    if (!context->decoder.headerParsed || context->outputKind != Place::image) return kInvalidState;
    if (context->outputImage.format != context->format) return kInvalidArgument;
    Placement placement;
    Status status = placePicture(context, &placement);
    if (status != kOk) return status;
    context->directDecode = placement.direct;

    JpegDec* decoder = &context->decoder;
    decoder->ditherLevel = static_cast<int32_t>(context->decodeParam.ditherLevel);
    decoder->ditherSeeds = context->ditherSeeds;
    decoder->directOutput = placement.direct;
    decoder->sharpness = static_cast<int32_t>(context->decodeParam.sharpness);
    decoder->chromaEnhance = static_cast<int32_t>(context->decodeParam.chromaEnhance);
    status = JpegDec_begin(decoder, context->format, placement.level, 0);
    if (status != kOk) return status;
    return placement.direct ? decodeDirect(context, placement) : decodeDrawn(context, placement);
}

}  // namespace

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
    JpegRovelEncodeTask* task = &tasks[index];
    const int32_t strip = index / task->plan->partsPerStrip;
    JpegRovelEncodeTask* first = &tasks[strip * task->plan->partsPerStrip];
    const bool goesOn = task != first && task->firstRow < task->endRow;
    Status status = goesOn ? takePredictors(task) : kOk;
    if (status == kOk) status = writeMcuRows(task->encoder, task->image, task->firstRow, task->endRow);
    // Whoever ends a strip's last open part puts the strip together.
    const bool complete = __atomic_sub_fetch(&first->openParts, 1, __ATOMIC_ACQ_REL) == 0;
    return complete ? status | finishStrip(first, strip) : status;
}

Status JpegRovel_decodeKernelTask(JpegRovelDecodeTask* tasks, int32_t index, PelWorkerContext*) {
    const JpegRovelDecodeTask& task = tasks[index];
    Status status = JpegDec_setStreamPosition(task.decoder, task.position);
    for (int32_t row = task.firstRow; row < task.endRow && status == kOk; ++row) {
        status = JpegDec_readMCUScanlineAtPosition(task.decoder, task.image, task.placementX, task.placementY,
                                                   0, row);
    }
    return status;
}

Status JpegRovel_encodeKernelLoop(PelWorkerContext* context, void* tasks, int32_t* next, int32_t end,
                                  uint32_t mask, int32_t* pinned) {
    return runItems<JpegRovel_encodeKernelTask>(context, tasks, next, end, mask, pinned);
}

Status JpegRovel_decodeKernelLoop(PelWorkerContext* context, void* tasks, int32_t* next, int32_t end,
                                  uint32_t mask, int32_t* pinned) {
    return runItems<JpegRovel_decodeKernelTask>(context, tasks, next, end, mask, pinned);
}

}  // namespace KAV_ENGINE

using namespace KAV_ENGINE;

int32_t kavori_JpegRovel_process(kavori_JpegRovel* codec) {
    const Call call(codec, true, kAnyState);
    if (!call) return call.status();
    if (call->inputKind == Place::none || call->outputKind == Place::none) return kInvalidState;
    const uint32_t function = functionBit(call->function);
    Status status = kInvalidState;
    if ((call->state == kDecodeStarted || call->state == kDecoding) && function & kDecodes) {
        call->state = kDecoding;
        status = decode(call.context());
        call->state = kDecoded;
    } else if ((call->state == kEncodeStarted || call->state == kEncoding) &&
               function & kEncodesOrThumbnail) {
        call->state = kEncoding;
        status = encode(call.context());
        // A thumbnail that failed can be tried again.
        const bool thumbnailFailed = status != kOk && call->thumbnailState == ThumbnailState::requested;
        if (!thumbnailFailed) call->state = kEncoded;
    }
    return status;
}
