// One picture through the tone-mapping engine, which lives for this call only.
#pragma once

#include "jni/images.h"

namespace bridge {

// `result` receives a new image, and stays as it is after a failure.
Status toneMap(NativeImage* result, const kavori_ImageData& picture, NativeFormatCode format);

}  // namespace bridge
