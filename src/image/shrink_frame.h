// What all luma shrinks begin with.
#pragma once

#include "image/image.h"

namespace KAV_ENGINE {

// Makes the destination a kUint8 image for a rectangle of the source reduced by a factor.
inline Status initShrunk(Image* destination, const Image* source, const int32_t rect[4], int32_t factor) {
    if (!destination || !source || !rect || factor < 1) return kInvalidArgument;
    if (rect[kLeft] < 0 || rect[kRight] < rect[kLeft] || rect[kRight] > source->width || rect[kTop] < 0 ||
        rect[kBottom] < rect[kTop] || rect[kBottom] > source->height) {
        return kInvalidArgument;
    }
    const Status status = initResult(destination, source, (rect[kRight] - rect[kLeft]) / factor,
                                     (rect[kBottom] - rect[kTop]) / factor, kUint8);
    return failed(status) ? status : destination->plane0 ? kOk : kOutOfMemory;
}

}  // namespace KAV_ENGINE
