// The two records whose addresses Java holds: a capture, and its result, which may outlive it.
#pragma once

#include <jni.h>

#include "jni/images.h"
#include "kavori/zelvan3.h"

namespace bridge {

struct NativeOutputInfoObject;

struct NativeObject {
    kavori_Zelvan3 panorama;
    kavori_Zelvan3_InitParam param;
    int32_t workSize;
    HeapArray<uint8_t> work;
    int32_t frameWidth, frameHeight;
    NativeFormatCode inputFormat;  // how frames are described; the engine reads them as `param` says
    NativeImage preview;
    int32_t lastDirection;  // the one that the canvas was laid out for
    int32_t currentDirection;
    NativeOutputInfoObject* output;  // never null while there is an engine
    int32_t endMode, endStatus;
    bool hasEnded;  // the two are final then, until the next initialize
};

// How a picture of this size is shown as a part of the sphere. Without a packet it is saved as it is.
struct Gallery {
    int32_t cropWidth = 0, cropHeight = 0;
    kavori_Zelvan3_GalleryInfo info = {};
    HeapArray<uint8_t> xmp;  // a whole APP1 segment
    int32_t xmpSize = 0;
    NativeImage padded;  // the whole sphere, if that is what the packet describes
};

struct NativeOutputInfoObject {
    NativeImage canvas;
    NativeImage cropped;
    const NativeImage* imageToSave;  // one of those two, or null before the cut-out
    Rect cutRect;                    // where it lies on the canvas
    NativeFormatCode format;         // of all images here: the engine's output format
    Gallery prepared;                // for the delayed save
    NativeObject* capture;           // whose engine draws into the canvas
};

// Null for the address 0.
inline NativeObject* captureAt(jlong address) {
    return reinterpret_cast<NativeObject*>(static_cast<uintptr_t>(address));
}

inline NativeOutputInfoObject* outputAt(jlong address) {
    return reinterpret_cast<NativeOutputInfoObject*>(static_cast<uintptr_t>(address));
}

// Stops the engine's threads and frees what it worked with. The result, and how the capture ended, stay.
Status finish(NativeObject* capture);

// Finishes a capture and parts it from its result, so that either can go. Takes null. Meanwhile another
// thread may be deleting the result.
void detach(NativeObject* capture);

// Empties the result and makes it the capture's.
void link(NativeObject* capture, NativeOutputInfoObject* output);

}  // namespace bridge
