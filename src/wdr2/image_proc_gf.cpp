/*
 * Carries a heap and a borrowed Pel; destruction only forgets the Pel and leaves destroying it to
 * others.
 */
#include "wdr2/image_proc_gf.h"

namespace KAV_ENGINE {

Status construct_ImageProcGF(ImageProcGF* gf, Heap2* heap) {
    *gf = {heap, nullptr};
    return kOk;
}

Status destruct_ImageProcGF(ImageProcGF* gf) {
    return ImageProcGF_setPel(gf, nullptr);
}

Status ImageProcGF_init(ImageProcGF*) {
    return kOk;
}

Status ImageProcGF_setPel(ImageProcGF* gf, Pel* pel) {
    gf->pel = pel;
    return kOk;
}

int32_t ImageProcGF_getBufferSize(int32_t width, int32_t height) {
    // Unsigned, so that too large a product wraps instead of being undefined.
    constexpr uint32_t kBytesPerPixel = 32;
    return static_cast<int32_t>(kBytesPerPixel * width * height);
}

}  // namespace KAV_ENGINE
