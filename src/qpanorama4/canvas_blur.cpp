#include "qpanorama4/canvas_blur.h"

#include "concurrent/bands.h"
#include "core/heap.h"
#include "image/image.h"
#include "image_proc/gauss_rows.h"
#include "image_proc/planes.h"

namespace KAV_ENGINE {
namespace {

// Filters along the rows into an intermediate image, then down its columns. In groups of eight columns the
// chroma pairs take truncated products in the first pass.
template <int32_t channels, class Workers>
Status blurPlane(Workers* workers, Heap2* heap, Image* dst, const Image* src, double sigma) {
    const int32_t width = src->width, height = src->height, rowValues = width * channels;
    if (width < 0 || height < 0 || dst->width != width || dst->height != height) return kInvalidArgument;
    HeapBlock<uint16_t> filtered(heap, int64_t{rowValues} * height);
    if (!filtered) return kOutOfMemory;
    const auto filteredRow = [&](int32_t y) {
        return filtered.get() + int64_t{std::clamp(y, 0, height - 1)} * rowValues;
    };
    const GaussTaps taps = makeGaussTaps(7, sigma);
    const Status status = forBands(workers, height, [&](Band band) {
        for (int32_t y = band.begin; y < band.end; ++y)
            gaussRow<3, channels, channels == 2>(filteredRow(y), rowOf(src, y), width, taps);
        return kOk;
    });
    if (status != kOk) return status;
    return forBands(workers, height, [&](Band band) {
        for (int32_t y = band.begin; y < band.end; ++y) {
            const uint16_t* rows[7];
            for (int32_t i = 0; i < 7; ++i) rows[i] = filteredRow(y + i - 3);
            gaussColumn<false>(rowOf(dst, y), rows, rowValues, taps);
        }
        return kOk;
    });
}

}  // namespace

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
