// Stands in for the steps that are not written yet; the real functions take precedence.
#include "qpanorama4/flow_grid.h"

namespace KAV_ENGINE {

__attribute__((weak)) Status QPanorama4_addImageDOF2(QPanorama4*, Image*) {
    return kUnsupported;
}
__attribute__((weak)) Status QPanorama4_addImageDOF2_(QPanorama4*, Image*) {
    return kUnsupported;
}
__attribute__((weak)) void releaseFlowPath(QPanorama4*) {}

}  // namespace KAV_ENGINE
