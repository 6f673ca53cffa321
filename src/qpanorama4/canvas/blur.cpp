#include "qpanorama4/canvas/blur.h"

#include "image/image.h"
#include "image_proc/gauss_rows.h"
#include "image_proc/planes.h"
#include "image_proc/row_window.h"

namespace KAV_ENGINE {
namespace {

// In groups of eight columns, chroma pairs take truncated products along the rows.
template <int32_t channels, class Workers>
Status blurPlane(Workers* workers, Heap2* heap, Image* dst, const Image* src, double sigma) {
    const int32_t width = src->width, height = src->height;
    if (width < 0 || height < 0 || dst->width != width || dst->height != height) return kInvalidArgument;
    const GaussTaps taps = makeGaussTaps(7, sigma);
    return slideRows<3, uint16_t>(
        heap, workers, height, width * channels,
        [&](uint16_t* out, int32_t y) {
            gaussRow<3, channels, channels == 2>(out, rowOf(src, y), width, taps);
        },
        [&](int32_t y, const uint16_t* const* rows) {
            gaussColumn<false>(rowOf(dst, y), rows, width * channels, taps);
        });
}

}  // namespace

Status QPanorama4ImageFunc_makeGaussianKernel(int16_t* taps, const int32_t* count, double sigma) {
    return writeGaussTaps(taps, *count, sigma);
}

Status QPanorama4ImageFunc_blur_uint8(ParallelExecutor* executor, Heap2* heap, Image* dst, const Image* src,
                                      double sigma) {
    return blurPlane<1>(executor, heap, dst, src, sigma);
}

Status QPanorama4ImageFunc_blur_uint8_pel(Pel* pel, Heap2* heap, Image* dst, const Image* src, double sigma) {
    return blurPlane<1>(pel, heap, dst, src, sigma);
}

Status QPanorama4ImageFunc_blur_uint88(ParallelExecutor* executor, Heap2* heap, Image* dst, const Image* src,
                                       double sigma) {
    return blurPlane<2>(executor, heap, dst, src, sigma);
}

Status QPanorama4ImageFunc_blur(ParallelExecutor* executor, Heap2* heap, Image* dst, const Image* src,
                                double sigma) {
    if (dst->format != src->format || !isSemiplanar420(src->format)) return kOk;
    Status status = QPanorama4ImageFunc_blur_uint8(executor, heap, dst, src, sigma);
    if (status != kOk) return status;
    Image dstPairs = {}, srcPairs = {};
    status = Image_initSubImageUV(&dstPairs, dst, 0, 0, dst->width, dst->height) |
             Image_initSubImageUV(&srcPairs, src, 0, 0, src->width, src->height);
    if (status != kOk) return status;
    return QPanorama4ImageFunc_blur_uint88(executor, heap, &dstPairs, &srcPairs, sigma * 0.5);
}

}  // namespace KAV_ENGINE
