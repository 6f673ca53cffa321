// Decodes a picture: runs of restart segments side by side where the decoder writes the output itself, else
// strip by strip through the drawer.
#include "interface/jpeg_rovel/decode.h"

#include <algorithm>

#include "concurrent/pel_kernel.h"
#include "jpeg/scale/common.h"

namespace KAV_ENGINE {

namespace {

constexpr int32_t kDecodeTasks = 16;

constexpr PelKernelDesc kDecodeKernel = {
    JpegRovel_decodeKernelLoop, {.item = runItemInline<JpegRovel_decodeKernelTask>}, kPelPerItem};

// How the MCU rows are spread over tasks; no tasks when the picture must be decoded in one go.
struct SegmentPlan {
    int32_t taskCount;
    int32_t segmentsPerTask;
    int32_t rowsPerTask;
};

SegmentPlan planSegments(const JpegRovelContext* context, int32_t segmentCount) {
    const JpegDec& decoder = context->decoder;
    const JpegDecPicture& picture = decoder.picture;
    constexpr SegmentPlan kSequential = {};
    if (segmentCount <= 1 || decoder.scanCount != 1 || picture.frameMode != kSequentialFrame)
        return kSequential;
    if (picture.restartInterval % picture.mcusPerRow != 0) return kSequential;
    const int32_t rowsPerSegment = picture.restartInterval / picture.mcusPerRow;
    if (ceilDivide(picture.mcuRows, rowsPerSegment) != segmentCount) return kSequential;

    SegmentPlan plan;
    plan.segmentsPerTask = ceilDivide(segmentCount, kDecodeTasks);
    plan.taskCount = ceilDivide(segmentCount, plan.segmentsPerTask);
    plan.rowsPerTask = plan.segmentsPerTask * rowsPerSegment;
    // Two tasks must not share a row of chroma.
    return plan.rowsPerTask * decoder.output.scaledMcuHeight % 2 == 0 ? plan : kSequential;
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
        task->endRow = std::min(task->firstRow + plan.rowsPerTask, context->decoder.picture.mcuRows);
        task->position = positions[count * plan.segmentsPerTask];
        if (count > 0 && prepareSegment(context, task) != kOk) break;
    }
    tasks[count - 1].endRow = context->decoder.picture.mcuRows;  // also what further tasks would have done

    const Status status = runKernel(&context->pel, &kDecodeKernel, tasks.get(), count);
    for (int32_t i = 1; i < count; ++i) {
        JpegDec_closeJpegDecClone(&tasks[i].clone);
        closeInput(&tasks[i].input);
    }
    return status;
}

Status decodeDirect(JpegRovelContext* context, const Placement& placement) {
    JpegDec* decoder = &context->decoder;
    HeapBlock<uint32_t> positions(&context->env.heap, decoder->picture.mcuRows);
    int32_t segmentCount = positions ? decoder->picture.mcuRows : 0;
    if (segmentCount > 0) JpegDec_scanRestartPoint(decoder, positions.get(), &segmentCount);
    const SegmentPlan plan = planSegments(context, segmentCount);
    if (plan.taskCount > 1) return decodeSegments(context, placement, plan, positions.get());

    Status status = kOk;
    while (status == kOk && decoder->mcuY < decoder->picture.mcuRows) {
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
    Status status = JpegDrawer_init(drawer, context->format, level.reduce(context->decoder.picture.width), 0);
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

}  // namespace

Status decode(JpegRovelContext* context) {
    if (!context->decoder.headerParsed || context->outputKind != Place::image) return kInvalidState;
    if (context->outputImage.format != context->format) return kInvalidArgument;
    Placement placement;
    Status status = placePicture(context, &placement);
    if (status != kOk) return status;
    context->directDecode = placement.direct;

    JpegDecSettings& settings = context->decoder.settings;
    settings.ditherLevel = static_cast<int32_t>(context->decodeParam.ditherLevel);
    settings.ditherSeeds = context->ditherSeeds;
    settings.directOutput = placement.direct;
    settings.sharpness = static_cast<int32_t>(context->decodeParam.sharpness);
    settings.chromaEnhance = static_cast<int32_t>(context->decodeParam.chromaEnhance);
    status = JpegDec_begin(&context->decoder, context->format, placement.level, 0);
    if (status != kOk) return status;
    return placement.direct ? decodeDirect(context, placement) : decodeDrawn(context, placement);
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

Status JpegRovel_decodeKernelLoop(PelWorkerContext* context, void* tasks, int32_t* next, int32_t end,
                                  uint32_t mask, int32_t* pinned) {
    return runItems<JpegRovel_decodeKernelTask>(context, tasks, next, end, mask, pinned);
}

}  // namespace KAV_ENGINE
