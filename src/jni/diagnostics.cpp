// What an application needs around a capture: a frame's exposure, its planes packed, and files that help to
// find faults.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <numeric>

#include "jni/camera_frame.h"
#include "jni/native_object.h"

namespace bridge {

namespace {

// -------------------------------------------------------------------------------------------- exposure

constexpr double kNeutralGain = 1.0;

using Histogram = std::array<int32_t, 256>;

// The light that an sRGB value stands for, 0 to 255 as well.
int32_t linearOf(int32_t value) {
    const double v = value / 255.0;
    // Adding 0.5 rounds to the nearest whole value. For 128, v is 0.502, the power gives 0.216,
    // and 55.04 + 0.5 is cut to 55.
    return static_cast<int32_t>(255.0 * (v <= 0.04045 ? v / 12.92 : std::pow((v + 0.055) / 1.055, 2.4)) +
                                0.5);
}

// Of the middle of the frame, in linear light, from about the same number of samples at any size.
Histogram histogramOf(const CameraPlane& luma, int32_t width, int32_t height) {
    constexpr int64_t kSamples = 2600;
    const auto part = [](int32_t size, double share) { return static_cast<int32_t>(size * share); };
    const int32_t left = part(width, 0.2), top = part(height, 0.2);
    const int32_t columns = part(width, 0.6), rows = part(height, 0.6);
    // The root of the pixels per sample is the spacing in both directions. At 1920 x 1080 the
    // middle is 1152 x 648, 746496 / 2600 gives 287 and the step is 16, so 72 x 41 = 2952 samples
    // are read. A small frame would give a step of 0, with which the loops below would not end,
    // hence the lower limit of 1.
    const int32_t step = std::max(static_cast<int32_t>(std::sqrt(int64_t{columns} * rows / kSamples)), 1);
    Histogram encoded = {}, linear = {};
    for (int32_t y = top; y < top + rows; y += step) {
        for (int32_t x = left; x < left + columns; x += step) ++encoded[luma.row(y)[x]];
    }
    // Converting the 256 counters spares a std::pow for each sample. Dark values share a bin, as 0
    // to 6 all become 0, so counts are added and not assigned.
    for (int32_t value = 0; value < 256; ++value) linear[linearOf(value)] += encoded[value];
    return linear;
}

// The factor that brings the median to middle grey.
double estimateExposureGain(const CameraPlane& luma, int32_t width, int32_t height) {
    constexpr double kMiddleGrey = 54.0, kLargestGain = 16.0;
    Histogram upTo = histogramOf(luma, width, height);
    // From here on upTo[n] counts the samples with a value of n or less. It never falls, which the
    // binary search below needs.
    std::partial_sum(upTo.begin(), upTo.end(), upTo.begin());
    // There are no samples when a side is a single pixel, since 0.6 of it is cut to 0.
    if (upTo.back() == 0) return kNeutralGain;
    const double half = upTo.back() / 2.0;
    // The first bin that reaches half of the samples holds the median. The bin before it stays
    // under half, so upTo[bin] - below is above 0 and can be divided by. The place inside the bin
    // is taken in proportion: with 40 of 100 samples below bin 27 and 60 up to it, the median is
    // 27 + 10 / 20 = 27.5 and the gain 54 / 27.5 = 1.96.
    const auto bin = std::lower_bound(upTo.begin(), upTo.end(), half) - upTo.begin();
    const int32_t below = bin > 0 ? upTo[bin - 1] : 0;
    const double median = static_cast<double>(bin) + (half - below) / (upTo[bin] - below);
    // The median is above 0 even for a black frame: with all samples in bin 0 it is 0.5, and the
    // 108 that follows is cut to 16.
    return std::clamp(kMiddleGrey / median, 1.0 / kLargestGain, kLargestGain);
}

// --------------------------------------------------------------------------------------------- packing

// Calls write(out, y, count) for one row after the other, as long as there is room. An odd height has half a
// chroma row more than the size that the application was told.
template <class WriteRow>
void appendRows(DirectBuffer* room, PlaneSize size, const WriteRow& write) {
    for (int64_t y = 0; y < size.rows; ++y) {
        // A room that runs out shortens the row, and later rows get a count of 0. With 6 bytes
        // left and two rows of 4, the first takes 4 and the second 2.
        const int64_t count = std::min(size.rowBytes, room->capacity);
        write(room->data, y, static_cast<size_t>(count));
        *room = {room->data + count, room->capacity - count};
    }
}

// Moves the caller's room past what was written. memmove also copes with a row whose source and
// destination overlap, as they can within one buffer.
void appendPlane(DirectBuffer* room, const CameraPlane& plane, PlaneSize size) {
    appendRows(room, size,
               [&](uint8_t* out, int64_t y, size_t count) { std::memmove(out, plane.row(y), count); });
}

// The pairs are copied as they lie. Without padding they are taken in one piece, half as large as the luma.
bool packPairs(DirectBuffer room, const CameraPlanes& buffers, int32_t width, int32_t height) {
    CameraPlane pairs = planesOf(kYuv420Semiplanar, buffers)[1];
    PlaneSize size = {width, (int64_t{height} + 1) / 2};
    // The whole plane counts as a single row here, so an odd height asks for no more than the half
    // row that is packed: 4 x 3 needs 6 bytes, where two rows of 4 would need 8.
    if (pairs.stride == width) {
        size = {int64_t{width} * height / 2, 1};
        pairs.stride = static_cast<int32_t>(size.rowBytes);
    }
    if (!pairs.holds(size)) return false;
    appendPlane(&room, pairs, size);
    return true;
}

// Every second byte of the first buffer and of the other one make the pairs: U comes first, as in packPairs.
bool packSamples(DirectBuffer room, const CameraPlanes& buffers, int32_t width, int32_t height) {
    const PlaneSize size = planeSize(kYvu420Semiplanar, 1, width, height);
    CameraPlane samples[] = {buffers[1], buffers[2]};
    for (CameraPlane& plane : samples) {
        plane.stride = std::max(plane.stride, static_cast<int32_t>(size.rowBytes));
        // The loop below reads no further than byte rowBytes - 2 of a row, 638 at a width of 640,
        // so a buffer may end right after its last sample. Both buffers are checked before the
        // first write.
        if (!plane.holds({size.rowBytes - 1, size.rows})) return false;
    }
    appendRows(&room, size, [&](uint8_t* out, int64_t y, size_t count) {
        const uint8_t *u = samples[0].row(y), *v = samples[1].row(y);
        for (size_t x = 0; x + 1 < count; x += 2) {
            out[x] = u[x];
            out[x + 1] = v[x];
        }
        // The room can end inside a pair, and then U goes in alone. A 2 x 3 frame in 9 bytes
        // leaves 3 for the chroma: one pair, then one U.
        if (count % 2 != 0) out[count - 1] = u[count - 1];
    });
    return true;
}

// The bytes of the packed frame, or 0.
int32_t packFrame(DirectBuffer room, NativeFormatCode format, const CameraPlanes& buffers, int32_t width,
                  int32_t height) {
    const int64_t lumaBytes = int64_t{width} * height, bytes = lumaBytes + lumaBytes / 2;
    // From here on both sides are at least 1, and at least lumaBytes / 2 bytes are left behind the
    // luma.
    if (width < 1 || height < 1 || bytes > room.capacity || !buffers[0].holds({width, height})) return 0;
    // The chroma goes first, so that nothing is written where it is refused.
    const DirectBuffer behindLuma = {room.data + lumaBytes, room.capacity - lumaBytes};
    const bool isSemiplanar = format == kYuv420Semiplanar || format == kYvu420Semiplanar;
    const auto packChroma = format == kYuv420Semiplanar ? packPairs : packSamples;
    if (isSemiplanar && !packChroma(behindLuma, buffers, width, height)) return 0;
    appendPlane(&room, buffers[0], {width, height});
    // Other formats have had their luma copied by now, but are still answered with 0.
    return isSemiplanar ? static_cast<int32_t>(bytes) : 0;
}

// ----------------------------------------------------------------------------------------------- files

void writeStitchingInfo(const char* path, const kavori_Zelvan3_StitchingInfo& info, const char* text) {
    // An earlier file is replaced. A path that cannot be opened goes unreported, so
    // nativeSaveLog() returns kOk then too.
    FILE* file = std::fopen(path, "w");
    if (!file) return;
    std::fprintf(file,
                 "***** Stitching info *****\n"
                 "attach num      : %d\n"
                 "draw num        : %d\n"
                 "max mov(draw)   : %f\n"
                 "ave mov(draw)   : %f\n"
                 "ave mov(all)    : %f\n"
                 "use sensor cnt1 : %d\n"
                 "use sensor cnt2 : %d\n",
                 info.attachNum, info.drawNum, info.maxMovDraw, info.aveMovDraw, info.aveMovAll,
                 info.useSensorCnt1, info.useSensorCnt2);
    if (text) std::fprintf(file, "\n%s\n", text);
    std::fclose(file);
}

}  // namespace

// Works on the luma alone. A format that no camera delivers still gets a gain of 1.0 along with
// kUnsupported, while kInvalidArgument leaves the array untouched. The array's length is checked
// before any store(), which would raise a Java exception on an empty one.
KAV_NATIVE jint Java_kavori_KavoriZelvan3_nativeGetGain(JNIEnv* env, jclass, jobject luma, jobject, jobject,
                                                        jint lumaStride, jint, jint, jint, jint, jint,
                                                        jstring format, jint width, jint height,
                                                        jdoubleArray gain) {
    const JavaString name(env, format);
    if (name.status() != kOk) return name.status();
    if (!hasLength(env, gain, 1)) return kInvalidArgument;
    if (!isCameraFormat(getNativeFormatCode(name.get()))) {
        store(env, gain, {kNeutralGain});
        return kUnsupported;
    }
    const CameraPlane plane = {directBuffer(env, luma), lumaStride};
    if (width < 1 || height < 1 || !plane.holds({width, height})) return kInvalidArgument;
    store(env, gain, {estimateExposureGain(plane, width, height)});
    return kOk;
}

// Returns a count of bytes and not a status, so a format name that cannot be read gives 0 as well.
// One chroma stride serves both chroma buffers.
KAV_NATIVE jint Java_kavori_KavoriZelvan3_nativeRenderByteBuffer(JNIEnv* env, jclass, jobject dst,
                                                                 jobject luma, jobject chroma1,
                                                                 jobject chroma2, jint lumaStride,
                                                                 jint chromaStride, jint, jint, jint, jint,
                                                                 jstring format, jint width, jint height) {
    const JavaString name(env, format);
    if (name.status() != kOk) return 0;
    return packFrame(directBuffer(env, dst), getNativeFormatCode(name.get()),
                     cameraBuffers(env, luma, chroma1, chroma2, lumaStride, chromaStride, chromaStride),
                     width, height);
}

KAV_NATIVE jint Java_kavori_KavoriZelvan3_nativeSaveYuv(JNIEnv* env, jclass, jlong obj, jobject luma,
                                                        jobject chroma1, jobject chroma2, jint lumaStride,
                                                        jint chroma1Stride, jint chroma2Stride, jint, jint,
                                                        jint, jstring path) {
    const NativeObject* capture = captureAt(obj);
    if (!capture) return kInvalidArgument;
    const CameraFrame frame = frameOf(
        *capture, cameraBuffers(env, luma, chroma1, chroma2, lumaStride, chroma1Stride, chroma2Stride));
    const JavaString name(env, path);
    if (name.status() == kInvalidArgument || !canBeDumped(frame)) return kInvalidArgument;
    // Without memory for the path there is no name: the dump is skipped and the result is still
    // kOk.
    if (name.get()) dump(frame, name.get());
    return kOk;
}

KAV_NATIVE jint Java_kavori_KavoriZelvan3_nativeSaveLog(JNIEnv* env, jclass, jlong obj, jstring path,
                                                        jstring text) {
    NativeObject* capture = captureAt(obj);
    // The status of the note is not looked at. A text that is null or cannot be converted is left
    // out, and the rest is written.
    const JavaString name(env, path), note(env, text, JavaString::kOptional);
    if (!capture || name.status() == kInvalidArgument) return kInvalidArgument;
    if (!name.get()) return kOk;
    kavori_Zelvan3_StitchingInfo info;
    const Status status = kavori_Zelvan3_getStitchingInfo(&capture->panorama, &info);
    // info is read after kOk alone. Any other status goes to the caller, and no file is touched.
    if (status == kOk) writeStitchingInfo(name.get(), info, note.get());
    return status;
}

}  // namespace bridge
