// Stands in for the steps that are not written yet; the real functions take precedence.
#include "image_stab4/denoiser2.h"
#include "qpanorama4/flow_grid.h"
#include "qpanorama4/qpanorama4.h"

namespace KAV_ENGINE {

#define KAV_UNFINISHED(function)            \
    __attribute__((weak)) Status function { \
        return kUnsupported;                \
    }

KAV_UNFINISHED(construct_ImageStab4Denoiser2(ImageStab4Denoiser2*, Heap2*))
KAV_UNFINISHED(ImageStab4Denoiser2_reduceNoise(ImageStab4Denoiser2*, Image*, Image*, Image*,
                                               const ImageStab4Denoiser2Param*))
KAV_UNFINISHED(QPanorama4_addImageDOF2(QPanorama4*, Image*))
KAV_UNFINISHED(QPanorama4_addImageDOF2_(QPanorama4*, Image*))
__attribute__((weak)) void releaseFlowPath(QPanorama4*) {}

}  // namespace KAV_ENGINE
