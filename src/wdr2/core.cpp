/*
 * Analyses frames on the CPU and draws them through OpenGL with the result. Four tasks share one
 * Wdr2: blur and histogram leave the base layer and the tone range there, draw uses them, and read
 * fetches the picture. When the next frame is known, it is analysed while the current one is read
 * back, so the next call can draw at once. The object is constructed, initialised and started as
 * picture or movie before frames are executed; Wdr2_recycle comes before destruction. OpenGL work
 * runs inside withContext.
 */
#include "wdr2/core.h"

#include <array>
#include <initializer_list>

#include "concurrent/pel_kernel.h"
#include "core/numbers.h"
#include "gles/utility.h"

namespace KAV_ENGINE {

// The name is pasted into both the runner and the task that it calls, so Wdr2_blurRunner runs
// Wdr2_blurTask.
#define KAV_WDR2_RUNNER(name)                                                                    \
    Status Wdr2_##name##Runner(PelWorkerContext* context, void* wdr, int32_t* next, int32_t end, \
                               uint32_t mask, int32_t* pinned) {                                 \
        return runItems<Wdr2_##name##Task>(context, wdr, next, end, mask, pinned);               \
    }

KAV_WDR2_RUNNER(blur)
KAV_WDR2_RUNNER(histogram)
KAV_WDR2_RUNNER(glDraw)
KAV_WDR2_RUNNER(glRead)

#undef KAV_WDR2_RUNNER

namespace {

// The values index kTasks, whose entries have to stand in the same order.
enum Task { kBlur, kHistogram, kGlDraw, kGlRead, kTaskCount };

constexpr PelKernelDesc kTasks[kTaskCount] = {
    {Wdr2_blurRunner, {.task = runTaskInline<Wdr2_blurTask>}, kPelTask},
    {Wdr2_histogramRunner, {.task = runTaskInline<Wdr2_histogramTask>}, kPelTask},
    {Wdr2_glDrawRunner, {.task = runTaskInline<Wdr2_glDrawTask>}, kPelTask},
    {Wdr2_glReadRunner, {.task = runTaskInline<Wdr2_glReadTask>}, kPelTask},
};

// Runs the tasks side by side, to their end, and returns the OR of their results.
Status runTogether(Wdr2* wdr, std::initializer_list<Task> tasks) {
    // There is room for each task once, so a list must not name more than kTaskCount.
    PelEvent events[kTaskCount] = {};
    int32_t count = 0;
    Status status = kOk;
    for (const Task task : tasks) {
        // A task that could not be queued leaves its slot to the next one, so the first `count`
        // events are those of queued tasks.
        const Status queued = Pel_enqueueTask(wdr->pel, &kTasks[task], wdr, 0, nullptr, &events[count]);
        if (queued == kOk) ++count;
        status |= queued;
    }
    // Waits even if another task could not be queued: those that were still work on wdr, and the
    // caller may change it after the return.
    if (count > 0) status |= pelWait(wdr->pel, count, events);
    for (int32_t i = 0; i < count; ++i) {
        uint32_t result = 0;
        // Waiting does not replace this: each task's own result is kept with its event and has to
        // be fetched before the release.
        status |= Pel_getEventInfo(wdr->pel, events[i], 0, &result);
        status |= static_cast<Status>(result) | Pel_releaseEvent(wdr->pel, events[i]);
    }
    return status;
}

// Sets both inputs together, so that base layer and histogram describe the same frame. Must not be
// called while either task runs.
void aimAnalysisAt(Wdr2* wdr, const Image* frame) {
    wdr->blur.input = wdr->histogram.input = frame;
}

// ----------------------------------------------------------------------------------------- work images

// Always even.
Wdr2Size reducedSize(int32_t width, int32_t height, float inverseScale) {
    const auto reduced = [=](int32_t side) {
        // Doubling after the conversion to a whole number is what makes the side even.
        return 2 * toInt32((static_cast<float>(side) * inverseScale + 1.5f) / 2);
    };
    return {reduced(width), reduced(height)};
}

int64_t areaOf(Wdr2Size size) {
    // Widened before the multiplication: 50000 by 50000 is 2500000000, too much for 32 bits.
    return int64_t{size.width} * size.height;
}

// Construction and destruction go through this list, so an image added to allocateImages has to be
// added here too.
std::array<Image*, 11> imagesOf(Wdr2* wdr) {
    Wdr2Blur& blur = wdr->blur;
    Wdr2Histogram& histogram = wdr->histogram;
    return {&wdr->gammaTable, &blur.luma,         &blur.smallLuma,   &blur.coefficients,
            &blur.guided,     &blur.sums,         &blur.squareSums,  &histogram.luma,
            &histogram.small, &histogram.blurred, &histogram.preview};
}

// Sizes and formats have to agree with the sums in Wdr2_getBufferSize. On failure the images made
// so far are left to destruct_Wdr2.
Status allocateImages(Wdr2* wdr) {
    const Wdr2Size full = {wdr->width, wdr->height};
    const Wdr2Size base = reducedSize(wdr->width, wdr->height, wdr->parameters->inverseBlurScale);
    const Wdr2Size analysis = reducedSize(wdr->width, wdr->height, wdr->parameters->inverseAnalysisScale);
    const struct {
        Image* image;
        Wdr2Size size;
        ImageFormat format;
    } images[] = {
        {&wdr->gammaTable, {kCoeffTableSide, kCoeffTableSide}, kUint8},
        {&wdr->blur.luma, full, kUint8},
        {&wdr->blur.smallLuma, base, kUint8},
        {&wdr->blur.coefficients, base, kUint88},
        {&wdr->blur.guided, base, kUint88},
        {&wdr->blur.sums, base, kInt32},
        {&wdr->blur.squareSums, base, kInt32},
        {&wdr->histogram.luma, full, kUint8},
        {&wdr->histogram.small, analysis, kUint8},
        {&wdr->histogram.blurred, analysis, kUint8},
        {&wdr->histogram.preview, analysis, kUint8},
    };
    for (const auto& [image, size, format] : images) {
        const Status status = Image_init(image, size.width, size.height, nullptr, format);
        if (status != kOk) return status;
    }
    return kOk;
}

// ---------------------------------------------------------------------------------------------- set-up

void connectParts(Wdr2* wdr) {
    // The filter gets its Pel before it is initialised.
    ImageProcGF_setPel(&wdr->gf, wdr->pel);
    ImageProcGF_init(&wdr->gf);
    wdr->blur.parameters = wdr->histogram.parameters = wdr->parameters;
    wdr->blur.proc = wdr->histogram.proc = &wdr->proc;
    wdr->blur.gf = &wdr->gf;
    // The parts keep pointers into wdr, here and above, so it must stay at its address from now
    // on.
    wdr->shader = {wdr->parameters, &wdr->host, &wdr->env->heap};
    aimAnalysisAt(wdr, nullptr);
    wdr->in = wdr->nextIn = wdr->out = nullptr;
}

// Needs a current context, a filled gamma table and the allocated guided image, whose size is
// passed on to the host. Wdr2_recycle undoes these steps in reverse.
Status setUpPasses(Wdr2* wdr) {
    Wdr2OpenGLUtility_getDeviceInfoGL();
    Status status = Wdr2Shader_initialize(&wdr->shader);
    if (status == kOk) status = Wdr2OpenGLHost_initializeCoeffTable(&wdr->host, &wdr->gammaTable);
    if (status != kOk) return status;
    const Wdr2Size size = {wdr->width, wdr->height};
    Wdr2OpenGLHost_setImageSize(&wdr->host, size, size, wdr->blur.guided.width, wdr->blur.guided.height);
    return Wdr2OpenGLHost_preProcess(&wdr->host);
}

}  // namespace

uint32_t Wdr2_getBufferSize(int32_t width, int32_t height, ImageFormat format, const Wdr2InitParams* init) {
    // The base layer takes 1 byte for the small luma, 2 each for coefficients and guided, and 4
    // each for the two integral images. The analysis has three images of 1 byte.
    constexpr int64_t kBaseLayerBytes = 13, kAnalysisBytes = 3;  // for each reduced pixel
    const int64_t pixels = areaOf({width, height});
    // Checked before the scaled sizes are worked out. The final sum is tested again, as it can
    // pass the limit although the pixel count does not.
    if (width < 0 || height < 0 || pixels > INT32_MAX) return kNoBufferSize;
    // ImageProc's share is ample: it also holds the means' temporary images and the shader texts.
    const int64_t size =
        2 * pixels + kBaseLayerBytes * areaOf(reducedSize(width, height, 1.0f / init->blurScale)) +
        kAnalysisBytes * areaOf(reducedSize(width, height, 1.0f / init->analysisScale)) +
        kCoeffTableSide * kCoeffTableSide + Wdr2OpenGLHost_getBufferSize() + readBackBytes(width, height) +
        Gles_getBufferSize() + ImageProc_getBufferSize(width, height, format);
    return size <= INT32_MAX ? static_cast<uint32_t>(size) : kNoBufferSize;
}

Status construct_Wdr2(Wdr2* wdr, Env* env) {
    Heap2* heap = &env->heap;
    wdr->env = env;
    for (Image* image : imagesOf(wdr)) construct_Image(image, heap);
    construct_Gles(&wdr->gles, heap);
    construct_ImageProc(&wdr->proc, heap);
    construct_ImageProcGF(&wdr->gf, heap);
    return construct_Wdr2OpenGLHost(&wdr->host, heap);
}

Status destruct_Wdr2(Wdr2* wdr) {
    // Results are ORed rather than returned early, so one failure does not keep the other parts
    // from being destroyed.
    Status status = kOk;
    for (Image* image : imagesOf(wdr)) status |= destruct_Image(image);
    status |= destruct_Gles(&wdr->gles);
    status |= destruct_ImageProc(&wdr->proc);
    status |= destruct_ImageProcGF(&wdr->gf);
    return status | destruct_Wdr2OpenGLHost(&wdr->host, &wdr->env->heap);
}

Status Wdr2_init(Wdr2* wdr, Pel* pel, Wdr2Parameters* parameters, int32_t width, int32_t height,
                 ImageFormat format) {
    wdr->width = width;
    wdr->height = height;
    wdr->format = format;
    wdr->mode = Wdr2Mode::none;
    wdr->frameCounter = 0;
    wdr->pel = pel;
    wdr->parameters = parameters;
    // Writes into the caller's parameters, which are kept by pointer and have to outlive this
    // object.
    parameters->init.format = format;
    Status status = allocateImages(wdr);
    if (status != kOk) return status;
    connectParts(wdr);

    Wdr2Histogram_clearMovingAverage(&wdr->histogram);
    Wdr2Histogram_createGammaCurves(wdr->histogram.curves, parameters->init.gamma);
    // The table has to be filled before setUpPasses, which hands it to the OpenGL host.
    Wdr2Histogram_createGammaCoeffTable(&wdr->gammaTable, parameters->init.gamma);

    status = Gles_initPbuffer(&wdr->gles, width, height, Gles_no_context);
    return status == kOk ? withContext(&wdr->gles, [&] { return setUpPasses(wdr); }) : status;
}

// Call this before destruct_Wdr2, while the context still exists. It stops at the first step that
// fails.
Status Wdr2_recycle(Wdr2* wdr) {
    return withContext(&wdr->gles, [&] {
        Status status = Wdr2OpenGLHost_postProcess(&wdr->host);
        if (status == kOk) status = Wdr2OpenGLHost_finalizeCoeffTable(&wdr->host);
        return status == kOk ? Wdr2Shader_finalize(&wdr->shader) : status;
    });
}

// ---------------------------------------------------------------------------------------------- frames

Status Wdr2_startPicture(Wdr2* wdr) {
    wdr->mode = Wdr2Mode::picture;
    // Stays 0 in this mode, so every picture gets its own analysis.
    wdr->frameCounter = 0;
    return kOk;
}

Status Wdr2_startMovie(Wdr2* wdr) {
    wdr->mode = Wdr2Mode::movie;
    wdr->frameCounter = 0;
    // Otherwise the histograms of an earlier movie would flow into the first frames of this one.
    Wdr2Histogram_clearMovingAverage(&wdr->histogram);
    return kOk;
}

Status Wdr2_blurTask(Wdr2* wdr, PelWorkerContext*) {
    return Wdr2Blur_createBlurImage(&wdr->blur);
}

Status Wdr2_histogramTask(Wdr2* wdr, PelWorkerContext*) {
    const Status status = Wdr2Histogram_analysisHistogram(&wdr->histogram);
    // A failed analysis is kept out of the average, which would carry it into later frames.
    if (status == kOk && wdr->mode == Wdr2Mode::movie) Wdr2Histogram_applyMovingAverage(&wdr->histogram);
    return status;
}

Status Wdr2_glDrawTask(Wdr2* wdr, PelWorkerContext*) {
    // The histogram result and the guided image have to belong to wdr->in; Wdr2_exec sees to this
    // by its order of tasks.
    const Wdr2Stretch stretch = stretchFor(wdr->histogram.result);
    Wdr2OpenGLHost_setImageData(&wdr->host, wdr->in, wdr->out, &wdr->blur.guided);
    Wdr2OpenGLHost_setShaderArg(&wdr->host, stretch.minIndex, stretch.ratio, wdr->parameters->exec.gain);
    return withContext(&wdr->gles, [&] {
        const Status status = Wdr2OpenGLHost_rendering_Write(&wdr->host);
        return status == kOk ? Wdr2OpenGLHost_rendering_Draw(&wdr->host) : status;
    });
}

Status Wdr2_glReadTask(Wdr2* wdr, PelWorkerContext*) {
    return withContext(&wdr->gles, [&] { return Wdr2OpenGLHost_rendering_Read(&wdr->host); });
}

// Each step is waited for before the next is queued: the Pel would run a task whose predecessor has failed
// already by the time that it is queued.
Status Wdr2_exec(Wdr2* wdr, Image* out, const Image* nextIn, const Image* in) {
    wdr->in = in;
    wdr->nextIn = nextIn;
    wdr->out = out;
    // A count of 0 means that no analysis is ready. Later movie frames are not analysed here, so
    // `in` has to be the frame that the previous call received as nextIn.
    if (wdr->frameCounter == 0) {
        aimAnalysisAt(wdr, in);
        const Status status = runTogether(wdr, {kBlur, kHistogram});
        if (status != kOk) return status;
    }
    // Only zero or not zero matters, so the count stops at its maximum instead of wrapping.
    if (wdr->mode == Wdr2Mode::movie && wdr->frameCounter < INT32_MAX) ++wdr->frameCounter;

    // Drawing has to end before the next analysis starts, because that overwrites the guided image
    // and the histogram result that it uses.
    Status status = runTogether(wdr, {kGlDraw});
    if (status != kOk) return status;
    if (!nextIn) return runTogether(wdr, {kGlRead});

    aimAnalysisAt(wdr, nextIn);
    // Reading back does not depend on the analysis, so all three overlap. They have ended when
    // this returns, and nextIn must stay valid until then.
    status = runTogether(wdr, {kGlRead, kBlur, kHistogram});
    if (status != kOk) wdr->frameCounter = 0;  // half an analysis is nothing to draw the next frame with
    return status;
}

}  // namespace KAV_ENGINE
