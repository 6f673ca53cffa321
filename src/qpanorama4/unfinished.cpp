// Stands in for the steps that are not written yet; the real functions take precedence.
#include "guided_filter/guided_filter.h"
#include "qpanorama4/closure.h"
#include "qpanorama4/finishing.h"
#include "qpanorama4/flow_grid.h"
#include "qpanorama4/poles.h"
#include "qpanorama4/qpanorama4.h"

namespace KAV_ENGINE {

#define KAV_UNFINISHED(function)            \
    __attribute__((weak)) Status function { \
        return kUnsupported;                \
    }

KAV_UNFINISHED(QPanorama4Util_makePanorama360_V2(Heap2*, ParallelExecutor*, Pel*, Image*, int32_t*, int32_t*,
                                                 int32_t, int32_t, int32_t*, int32_t*))
KAV_UNFINISHED(QPanorama4Util_unsharp(ParallelExecutor*, Env*, const int32_t*, Image*, double, double,
                                      double))
KAV_UNFINISHED(QPanorama4Util_denoise(ParallelExecutor*, Pel*, Env*, const int32_t*, Image*, double, int32_t))
KAV_UNFINISHED(QPanorama4Util_denoise_unsharp(ParallelExecutor*, Pel*, Env*, const int32_t*, Image*, double,
                                              int32_t))
KAV_UNFINISHED(QPanorama4Util_panorama360fillBlank(ParallelExecutor*, Pel*, Env*, const int32_t*, Image*,
                                                   int32_t, double, double))
KAV_UNFINISHED(QPanorama4_addImageDOF2(QPanorama4*, Image*))
KAV_UNFINISHED(QPanorama4_addImageDOF2_(QPanorama4*, Image*))
__attribute__((weak)) void releaseFlowPath(QPanorama4*) {}

}  // namespace KAV_ENGINE
