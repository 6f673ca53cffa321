#include "qpanorama4/canvas/box_shrink.h"

#include "concurrent/bands.h"
#include "core/step_timer.h"
#include "image/image.h"
#include "image_proc/box_rows.h"
#include "image_proc/image_proc.h"
#include "image_proc/planes.h"

namespace KAV_ENGINE {
namespace {

// Between an image with chroma and one without, only the luma is reduced.
bool haveChroma(const Image* dst, const Image* src) {
    return dst->format != kUint8 && src->format != kUint8;
}

bool canShrink(const Image* dst, const Image* src) {
    if (!haveChroma(dst, src)) return hasLumaPlane(dst->format) && hasLumaPlane(src->format);
    return (isSemiplanar420(dst->format) && isSemiplanar420(src->format)) ||
           (dst->format == kYuv420Planar && src->format == kYuv420Planar);
}

template <int32_t factor, int32_t channels>
void shrinkChromaRow(Image* dst, const Image* src, int32_t plane, int32_t y) {
    const BoxSource source{planeOf(src, plane), pitchOf(src, plane), (src->width + 1) / 2,
                           (src->height + 1) / 2};
    boxRow<factor, channels>(rowOf(dst, y, plane), (dst->width + 1) / 2, source, y);
}

// Writes a row of the luma and, on even rows, the chroma row that goes with it.
template <int32_t factor>
void shrinkRow(Image* dst, const Image* src, int32_t y) {
    boxRow<factor, 1>(rowOf(dst, y), dst->width, {src->plane0, src->pitch0, src->width, src->height}, y);
    if (y % 2 != 0 || !haveChroma(dst, src)) return;
    if (isSemiplanar420(dst->format)) {
        shrinkChromaRow<factor, 2>(dst, src, 1, y / 2);
    } else {
        shrinkChromaRow<factor, 1>(dst, src, 1, y / 2);
        shrinkChromaRow<factor, 1>(dst, src, 2, y / 2);
    }
}

template <int32_t factor, class Workers>
Status shrinkBy(Workers* workers, Image* dst, const Image* src) {
    if (!canShrink(dst, src)) return kUnsupported;
    if (isEmpty(*src) && !isEmpty(*dst)) return kInvalidArgument;
    return forBands(workers, dst->height, [&](Band band) {
        for (int32_t y = band.begin; y < band.end; ++y) shrinkRow<factor>(dst, src, y);
        return kOk;
    });
}

template <int32_t factor>
Status shrinkKnownFormats(ParallelExecutor* executor, Image* dst, const Image* src) {
    return src->format == kUint8 || isSemiplanar420(src->format) ? shrinkBy<factor>(executor, dst, src) : kOk;
}

bool isExact(const Image* dst, const Image* src, int32_t factor) {
    return src->width == int64_t{factor} * dst->width && src->height == int64_t{factor} * dst->height;
}

}  // namespace

Status QPanorama4ImageFunc_shrinkImage(ParallelExecutor* executor, Pel* pel, Image* dst, const Image* src) {
    StepTimer timer("qpanorama4/kav_zlv3_qpanorama4_imagefunc_shrink",
                    "kav_zlv3_QPanorama4ImageFunc_shrinkImage");
    if (isExact(dst, src, 8)) {
        timer.print();
        const Status status = shrinkBy<8>(pel, dst, src);
        timer.printSteps(3);
        return status;
    }
    if (isExact(dst, src, 4)) return shrinkBy<4>(pel, dst, src);
    if (isExact(dst, src, 2)) return shrinkBy<2>(pel, dst, src);

    // Whole steps first, so that the resizing has little left to do. Of tiny images a step would leave
    // nothing.
    ScopedImage step(dst->heap);
    const int64_t width = dst->width, height = dst->height;
    const int32_t smallerSide = std::min(src->width, src->height);
    if (src->width >= 4 * width && src->height >= 4 * height && smallerSide >= 16) {
        timer.print();
        Status status = step.init(src->format, src->width / 4 & ~3, src->height / 4 & ~3);
        timer.print();
        if (status == kOk) status = shrinkBy<4>(pel, step, src);
        timer.print();
        if (status == kOk) status = QPanorama4ImageFunc_shrinkImage(executor, pel, dst, step);
        timer.printSteps(2);
        return status;
    }
    if (src->width > 2 * width && src->height > 2 * height && smallerSide >= 4) {
        Status status = step.init(src->format, src->width / 2 & ~1, src->height / 2 & ~1);
        if (status == kOk) status = shrinkBy<2>(pel, step, src);
        return status == kOk ? QPanorama4ImageFunc_shrinkImage(executor, pel, dst, step) : status;
    }
    ImageProc proc;
    construct_ImageProc(&proc, dst->heap);
    ImageProc_setParallelExecutor(&proc, executor);
    return ImageProc_resizeImage(&proc, dst, src);
}

Status QPanorama4ImageFunc_shrink2_PEL(Pel* pel, Image* dst, const Image* src) {
    return shrinkBy<2>(pel, dst, src);
}
Status QPanorama4ImageFunc_shrink4_PEL(Pel* pel, Image* dst, const Image* src) {
    return shrinkBy<4>(pel, dst, src);
}

Status QPanorama4ImageFunc_shrink2(ParallelExecutor* executor, Image* dst, const Image* src) {
    return shrinkKnownFormats<2>(executor, dst, src);
}
Status QPanorama4ImageFunc_shrink4(ParallelExecutor* executor, Image* dst, const Image* src) {
    return shrinkKnownFormats<4>(executor, dst, src);
}

}  // namespace KAV_ENGINE
