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
    const auto rank =
        static_cast<uint32_t>(std::max(ImageProc_filterRank_getBufferSize(width, height, format), 0));
    const uint32_t rows = static_cast<uint32_t>(height) * (static_cast<uint32_t>(width) + 10) * 4;
    const auto halfWidth = static_cast<uint32_t>(width > 2880 ? width >> 1 : 1440);
    const auto halfHeight = static_cast<uint32_t>(height > 2160 ? height >> 1 : 1080);
    return std::max(rank, rows) + halfWidth * halfHeight + 0x101E00;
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
