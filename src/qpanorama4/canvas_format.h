// What a canvas is: a YUV 4:2:0 semi-planar image in which luma 0 marks a pixel that nothing has covered yet.
// The chroma there is 128. The images of one operation share their chroma order.
#pragma once

#include "image/format.h"

namespace KAV_ENGINE {

constexpr bool isCanvasFormat(ImageFormat format) {
    return format == kYuv420Semiplanar || format == kYvu420Semiplanar;
}

}  // namespace KAV_ENGINE
