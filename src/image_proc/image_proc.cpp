#include "image_proc/image_proc.h"

#include <algorithm>

namespace KAV_ENGINE {

Status construct_ImageProc(ImageProc* proc, Heap2* heap) {
    *proc = {heap, nullptr};
    return kOk;
}

Status destruct_ImageProc(ImageProc* proc) {
    proc->executor = nullptr;
    return kOk;
}

Status ImageProc_init(ImageProc*) {
    return kOk;
}

Status ImageProc_setParallelExecutor(ImageProc* proc, ParallelExecutor* executor) {
    proc->executor = executor;
    return kOk;
}

int32_t ImageProc_filterRank_getBufferSize(int32_t width, int32_t height, ImageFormat format) {
    return Image_getSize(width, height, format, kTotalBytes) + 44;
}

uint32_t ImageProc_getBufferSize(int32_t width, int32_t height, ImageFormat format) {
    const int64_t rank = std::max(ImageProc_filterRank_getBufferSize(width, height, format), 0);
    const int64_t rows = std::clamp<int64_t>(height * (int64_t{width} + 10), 0, UINT32_MAX) * 4;
    const int64_t halfWidth = width > 2880 ? width >> 1 : 1440;
    const int64_t halfHeight = height > 2160 ? height >> 1 : 1080;
    const int64_t size = std::max(rank, rows) + halfWidth * halfHeight + 0x101E00;
    return static_cast<uint32_t>(std::min<int64_t>(size, UINT32_MAX));
}

static Status setBandArgs(ImageProcBandArgs* args, ImageProc* proc, Image* dst, const Image* src) {
    *args = {proc, dst, src};
    return kOk;
}

#define KAV_BAND_ARGS_SETTER(band)                                                          \
    Status ImageProc_##band##_setArgs(ImageProcBandArgs* args, ImageProc* proc, Image* dst, \
                                      const Image* src) {                                   \
        return setBandArgs(args, proc, dst, src);                                           \
    }

KAV_BAND_ARGS_SETTER(resizerImageFloat)
KAV_BAND_ARGS_SETTER(resizerImageInt32)
KAV_BAND_ARGS_SETTER(resizerImageUint8)
KAV_BAND_ARGS_SETTER(resizerImageUint888)
KAV_BAND_ARGS_SETTER(resizerImageUint8888)
KAV_BAND_ARGS_SETTER(resizerImageUint16)
KAV_BAND_ARGS_SETTER(resizerImageUV)
KAV_BAND_ARGS_SETTER(shrinkaverageImageUint8)
KAV_BAND_ARGS_SETTER(shrinkaverageImageUint16)
KAV_BAND_ARGS_SETTER(shrinkaverageImageInt32)
KAV_BAND_ARGS_SETTER(shrinkaverageImageUV)

void ImageProc_debugDumpImage() {}

}  // namespace KAV_ENGINE
