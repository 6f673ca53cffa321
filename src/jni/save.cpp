// From the canvas to a file: the cut-out, its place on the sphere, and the two ways to save it.
#include <algorithm>
#include <utility>

#include "jni/android.h"
#include "jni/java_access.h"
#include "jni/jpeg_writer.h"
#include "jni/native_object.h"
#include "jni/tone_mapping.h"

namespace bridge {

namespace {

constexpr int32_t kXmpCapacity = 4096;
constexpr int32_t kLoopClosed = 0;  // an end status
constexpr uint16_t kUpright = 1;    // an EXIF orientation

// ----------------------------------------------------------------------------------------- the cut-out

// The even part of what the canvas has of `wanted`.
Status findCutRect(const NativeObject* capture, const Rect& wanted, Rect* rect) {
    // A null capture is a wrong argument; one without a canvas has merely been asked at the wrong
    // time.
    if (!capture) return kInvalidArgument;
    if (!capture->output || !capture->output->canvas) return kInvalidState;
    const int32_t width = capture->output->canvas.width, height = capture->output->canvas.height;
    *rect = evenPartOf({std::clamp(wanted.left, 0, width), std::clamp(wanted.top, 0, height),
                        std::clamp(wanted.right, 0, width), std::clamp(wanted.bottom, 0, height)});
    // An area beside the canvas collapses here. On a canvas 4000 wide, 4100 to 4200 is clamped to
    // 4000 and 4000, which leaves no width.
    return widthOf(*rect) > 0 && heightOf(*rect) > 0 ? kOk : kInvalidArgument;
}

// `destination` must have the size of `rect`, as both callers see to.
Status cutOut(const kavori_ImageData& destination, const NativeOutputInfoObject& output, const Rect& rect) {
    return copyRect(destination, wholeOf(destination), output.canvas, rect, output.format);
}

Status createImageToSave(NativeOutputInfoObject* output, const Rect& rect) {
    const int32_t width = widthOf(rect), height = heightOf(rect);
    // `rect` lies within the canvas, so equal sizes mean that it is the whole canvas. No copy is
    // made then.
    const bool isWhole = width == output->canvas.width && height == output->canvas.height;
    // Filled before anything in `output` changes, so a failure leaves the earlier cut-out usable.
    NativeImage cropped;
    if (!isWhole) {
        Status status = allocNativeImageData(&cropped, output->format, width, height);
        if (status == kOk) status = cutOut(cropped, *output, rect);
        if (status != kOk) return status;
    }
    // If the canvas itself is saved, this moves an empty image in and so drops an earlier cut-out.
    output->cropped = std::move(cropped);
    // Points into the record itself, which therefore has to stay where it is.
    output->imageToSave = isWhole ? &output->canvas : &output->cropped;
    output->cutRect = rect;
    // A packet prepared for another size does not describe this picture. One of the same size is
    // kept for the delayed save.
    if (width != output->prepared.cropWidth || height != output->prepared.cropHeight) output->prepared = {};
    return kOk;
}

// ------------------------------------------------------------------------------------------ the sphere

// What both ways to save are told about the packet.
struct GalleryRequest {
    // Both are required, so a null date makes the request fail in check().
    JavaString firstDate, lastDate;
    bool is360;
};

using GalleryInfo = kavori_Zelvan3_GalleryInfo;

// One table for reading and writing, so the names that check() looks for are those that
// setGalleryInfoFields() sets.
constexpr std::pair<const char*, int32_t GalleryInfo::*> kGalleryInfoFields[] = {
    {"whole_width", &GalleryInfo::wholeWidth}, {"whole_height", &GalleryInfo::wholeHeight},
    {"crop_left", &GalleryInfo::cropLeft},     {"crop_top", &GalleryInfo::cropTop},
    {"crop_width", &GalleryInfo::cropWidth},   {"crop_height", &GalleryInfo::cropHeight}};

Status check(JNIEnv* env, const GalleryRequest& request, jobject info) {
    JavaFields fields(env, info);
    // The values are thrown away. Reading a missing field makes `fields` false, so an unsuitable
    // object is refused before any picture is written.
    for (const auto& [name, member] : kGalleryInfoFields) fields.getInt(name);
    return firstFailure(
        {fields ? kOk : kInvalidArgument, request.firstDate.status(), request.lastDate.status()});
}

void setGalleryInfoFields(JNIEnv* env, jobject object, const GalleryInfo& info) {
    JavaFields fields(env, object);
    for (const auto& [name, member] : kGalleryInfoFields) fields.setInt(name, info.*member);
}

// Describes `rect` of the canvas. Where the engine cannot, the gallery stays empty, and that is no failure:
// the picture is good without it.
Status makeGallery(Gallery* result, NativeObject* capture, const Rect& rect, const GalleryRequest& request) {
    // Built apart from `*result`, which stays as it was unless everything succeeds.
    Gallery gallery;
    gallery.cropWidth = widthOf(rect);
    gallery.cropHeight = heightOf(rect);
    gallery.xmp = allocate<uint8_t>(kXmpCapacity);
    // Goes in as the capacity, and is later the length of the segment that save() hands to the
    // writer.
    gallery.xmpSize = kXmpCapacity;
    const auto getGalleryData =
        request.is360 ? kavori_Zelvan3_getGalleryData2 : kavori_Zelvan3_getGalleryData;
    if (getGalleryData(&capture->panorama, gallery.xmp.get(), &gallery.xmpSize, &rect,
                       request.firstDate.get(), request.lastDate.get(), &gallery.info) != kOk) {
        // `*result` has no packet then, and save() writes the picture without the segment.
        return kOk;
    }
    if (request.is360) {
        // Unlike a missing packet this is a failure: the packet describes a whole sphere, which
        // the bare picture is not.
        const Status status = allocNativeImageData(&gallery.padded, capture->output->format,
                                                   gallery.info.wholeWidth, gallery.info.wholeHeight);
        if (status != kOk) return status;
        // The picture is put in later, by pad(), and what it does not cover stays black.
        clearToBlack(gallery.padded);
    }
    *result = std::move(gallery);
    return kOk;
}

// In the middle of the image, or just right of it, at an even column.
Rect centredIn(const kavori_ImageData& image, int32_t width, int32_t height) {
    // In an image 1000 wide, a width of 994 leaves 3 on the left, which becomes 4; a width of 996
    // leaves 2, which stays. Columns in pairs share their chroma, so an odd start would split a
    // pair.
    const int32_t left = ((image.width - width) / 2 + 1) & ~1, top = (image.height - height) / 2;
    return {left, top, left + width, top + height};
}

// The sphere is as good black as filled: nothing that fails here is told.
void fillBlank(NativeImage* padded, const Rect& content, NativeFormatCode format) {
    const int32_t size =
        kavori_Zelvan3_getBufferSize_forFillBlank(padded->width, padded->height, nameOf(format));
    const HeapArray<uint8_t> work = allocate<uint8_t>(size);
    // Without work memory the borders stay black.
    if (work) kavori_Zelvan3_fillBlank(padded, &content, nameOf(format), work.get(), size);
}

// Of a picture that is larger than the sphere the middle is kept.
void pad(NativeImage* padded, const NativeImage& picture, NativeFormatCode format, bool fillsBlank) {
    // The smaller of the two, made even: a picture of 4001 columns on a sphere of 5000 gives 4000.
    const int32_t width = std::min(picture.width, padded->width) & ~1;
    const int32_t height = std::min(picture.height, padded->height) & ~1;
    const Rect content = centredIn(*padded, width, height);
    // Both rectangles have the same size, so nothing is scaled. For a larger picture the second
    // one cuts the edges off.
    copyRect(*padded, content, picture, centredIn(picture, width, height), format);
    // After the copy, since `content` tells the engine where the picture already is.
    if (fillsBlank) fillBlank(padded, content, format);
}

// -------------------------------------------------------------------------------------------- the file

struct Destination {
    JavaString path;
    int32_t fd;  // without a path
};

Status save(const Destination& destination, const NativeImage& picture, NativeFormatCode format,
            Gallery* gallery, bool fillsBlank) {
    // Draws into the gallery's own sphere, and leaves `picture` as it is.
    if (gallery->padded) pad(&gallery->padded, picture, format, fillsBlank);
    // The 0 is replaced in jpegRovel_encodeImage, which puts the destination's descriptor into the
    // first record. So the record is passed even without a packet, with a count of 0.
    JpegRovelAppSegment xmp = {gallery->xmp.get(), gallery->xmpSize, 0};
    // The writer insists on a place for the size, which is not used here.
    int32_t bytes;
    return jpegRovel_encodeImage(gallery->padded ? &gallery->padded : &picture, nameOf(format),
                                 destination.path.get(), destination.path.length(), destination.fd, &bytes,
                                 &kUpright, &xmp, gallery->xmp ? 1 : 0);
}

}  // namespace

KAV_NATIVE jint Java_kavori_KavoriZelvan3_nativeCreateOutputImage(JNIEnv*, jclass, jlong obj, jint left,
                                                                  jint top, jint right, jint bottom) {
    Rect rect;
    const Status status = findCutRect(captureAt(obj), {left, top, right, bottom}, &rect);
    // The output can be used without a test, because findCutRect has refused a capture that has
    // none.
    return status == kOk ? createImageToSave(captureAt(obj)->output, rect) : status;
}

KAV_NATIVE jint Java_kavori_KavoriZelvan3_nativeGetOutputImage(JNIEnv* env, jclass, jlong obj, jbyteArray out,
                                                               jint left, jint top, jint right, jint bottom) {
    Rect rect;
    const Status status = findCutRect(captureAt(obj), {left, top, right, bottom}, &rect);
    if (status != kOk) return status;
    const NativeOutputInfoObject& output = *captureAt(obj)->output;
    const int32_t width = widthOf(rect), height = heightOf(rect);
    // At least as long as the even rectangle needs, which may be less than the caller asked for.
    // What is written reaches Java when `bytes` goes out of scope.
    const JavaBytes bytes(env, out, imageBytes(output.format, width, height), JavaBytes::kWrite);
    if (bytes.status() != kOk) return bytes.status();
    kavori_ImageData image;
    // Describes Java's array as an image, so the copy goes straight into it.
    setNativeImageData(&image, output.format, width, height, bytes.data());
    return cutOut(image, output, rect);
}

KAV_NATIVE jint Java_kavori_KavoriZelvan3_nativeSavePanorama360(JNIEnv* env, jclass, jlong obj, jlong,
                                                                jstring path, jint fd, jstring firstDate,
                                                                jstring lastDate, jboolean is360,
                                                                jobject info, jboolean fillBlank,
                                                                jboolean forceAddXmp) {
    NativeObject* capture = captureAt(obj);
    if (!capture) return kInvalidArgument;
    // A null path is no error: the picture then goes to `fd`.
    const Destination destination = {{env, path, JavaString::kOptional}, fd};
    const GalleryRequest request = {{env, firstDate}, {env, lastDate}, is360 != JNI_FALSE};
    // Everything that Java passed is checked before the engine is asked or a file is opened.
    Status status = firstFailure({destination.path.status(), check(env, request, info)});
    if (status != kOk) return status;
    const NativeOutputInfoObject* output = capture->output;
    if (!output || !output->imageToSave) return kInvalidState;

    Rect clean;
    // The rectangle itself is not used. The answer decides whether a sphere can be described, and
    // is part of the result.
    const Status ended = kavori_Zelvan3_getClippingRect(&capture->panorama, &clean);
    KAV_LOG("force_add_xmp [%d]", forceAddXmp);
    Gallery gallery;
    // Otherwise the gallery stays empty, and the picture is saved without a packet.
    if (forceAddXmp || capture->endMode == KAVORI_END_CLOSE_LOOP) {
        // With `is360` a failed clipping stops the save here. Without it the picture is still
        // written, and the failure is told at the end.
        status =
            request.is360 && ended != kOk ? ended : makeGallery(&gallery, capture, output->cutRect, request);
    }
    if (status == kOk) {
        // Filling needs the caller's wish and a closed loop; without a padded sphere it changes
        // nothing.
        status = save(destination, *output->imageToSave, output->format, &gallery,
                      fillBlank && capture->endStatus == kLoopClosed);
    }
    // Also after a failure. Without a packet the fields become 0, so no old values remain in the
    // object.
    setGalleryInfoFields(env, info, gallery.info);
    // The picture may have been written although this is a failure, namely when `ended` alone
    // failed.
    return status | ended;
}

KAV_NATIVE jint Java_kavori_KavoriZelvan3_nativePreparePanorama360(JNIEnv* env, jclass, jlong obj, jlong,
                                                                   jstring firstDate, jstring lastDate,
                                                                   jboolean is360, jobject info) {
    NativeObject* capture = captureAt(obj);
    if (!capture) return kInvalidArgument;
    // No packet is prepared without a closed loop. That counts as success, and `info` is left
    // untouched.
    if (capture->endMode != KAVORI_END_CLOSE_LOOP) return kOk;
    const GalleryRequest request = {{env, firstDate}, {env, lastDate}, is360 != JNI_FALSE};
    Status status = check(env, request, info);
    if (status != kOk) return status;

    Rect clean;
    status = kavori_Zelvan3_getClippingRect(&capture->panorama, &clean);
    if (status != kOk) {
        // Zeros tell the caller that nothing is described.
        setGalleryInfoFields(env, info, {});
        return status;
    }
    NativeOutputInfoObject* output = capture->output;
    output->prepared = {};  // two spheres at once may be more than there is memory for
    // A cut-out that exists already decides the area. Otherwise the engine's own rectangle does,
    // and createImageToSave keeps the packet if the later cut-out has the same size.
    status = makeGallery(&output->prepared, capture,
                         output->imageToSave ? output->cutRect : evenPartOf(clean), request);
    setGalleryInfoFields(env, info, output->prepared.info);
    return status;
}

// Works from the result alone, as the capture may be deleted by now. That is why the end status
// comes in as an argument, and the packet from `prepared`.
KAV_NATIVE jint Java_kavori_KavoriZelvan3_nativeSavePanorama360Delay(JNIEnv* env, jclass, jlong outInfo,
                                                                     jstring path, jint fd, jboolean useWdr,
                                                                     jint endStatus, jboolean fillBlank) {
    NativeOutputInfoObject* output = outputAt(outInfo);
    if (!output) return kInvalidArgument;
    const Destination destination = {{env, path, JavaString::kOptional}, fd};
    if (destination.path.status() != kOk) return destination.path.status();
    // Set by createImageToSave, which must have succeeded before.
    if (!output->imageToSave) return kInvalidState;

    // The picture is saved untouched rather than not at all.
    NativeImage toned;
    const Status mapped = useWdr ? toneMap(&toned, *output->imageToSave, output->format) : kOk;
    // A failed tone mapping still shows in the result, even when the untouched picture has been
    // saved.
    return mapped | save(destination, toned ? toned : *output->imageToSave, output->format, &output->prepared,
                         fillBlank && endStatus == kLoopClosed);
}

}  // namespace bridge
