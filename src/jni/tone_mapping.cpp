/*
 * Runs one picture through a tone-mapping engine that is set up, used and finalized within a
 * single call. The engine works in a buffer that the caller allocates, so that buffer must outlive
 * the handle. Each step runs only if the one before it succeeded, and the first failure is what
 * the caller gets.
 */
#include "jni/tone_mapping.h"

#include "jni/android.h"
#include "kavori/wdr2.h"

namespace bridge {

namespace {

// Far below the engine's own: a panorama's sky and shadows are large, and hardly any of them should clip.
constexpr int32_t kContrastLevel = 1;

// Hands the status through, so that a call can be wrapped where it stands. The cast gives %X the
// unsigned value it expects: kOutOfMemory prints as 0x80000004.
Status logged(const char* name, Status status) {
    if (status != kOk) KAV_LOG("kavori_Wdr2_%s ret = 0x%08X\n", name, static_cast<uint32_t>(status));
    return status;
}

// Both contrast levels are set before the picture is started; the first failure skips the rest.
Status prepare(kavori_Wdr2* wdr) {
    Status status = logged("setShadowContrastLevel", kavori_Wdr2_setShadowContrastLevel(wdr, kContrastLevel));
    if (status != kOk) return status;
    status = logged("setHighlightContrastLevel", kavori_Wdr2_setHighlightContrastLevel(wdr, kContrastLevel));
    return status != kOk ? status : logged("startPicture", kavori_Wdr2_startPicture(wdr));
}

// The engine writes into a local image that is moved to `result` only after success, which keeps
// the caller's image intact on failure.
Status mapIntoCopy(kavori_Wdr2* wdr, NativeImage* result, const kavori_ImageData& picture,
                   NativeFormatCode format) {
    NativeImage copy;
    Status status = allocNativeImageData(&copy, format, picture.width, picture.height);
    if (status != kOk) {
        KAV_LOG("kavori_Wdr2 image malloc error\n");
        return status;
    }
    status = kavori_Wdr2_exec(wdr, &copy, nullptr, &picture);
    if (status != kOk) return status;
    KAV_LOG("wdr2 succeeded");
    *result = std::move(copy);
    return kOk;
}

}  // namespace

Status toneMap(NativeImage* result, const kavori_ImageData& picture, NativeFormatCode format) {
    const int32_t width = picture.width, height = picture.height;
    const auto size = static_cast<int32_t>(kavori_Wdr2_getBufferSize(width, height, nameOf(format)));
    const HeapArray<uint8_t> work = allocate<uint8_t>(size);
    if (!work) {
        KAV_LOG("kavori_Wdr2 buffer malloc error : %d byte\n", size);
        return kOutOfMemory;
    }
    kavori_Wdr2 wdr = nullptr;
    Status status =
        logged("initialize", kavori_Wdr2_initialize(&wdr, work.get(), size, width, height, nameOf(format)));
    if (status == kOk) status = prepare(&wdr);
    if (status == kOk) status = mapIntoCopy(&wdr, result, picture, format);
    // Also reached when prepare or mapIntoCopy failed. The handle starts as null, so an initialize
    // that set nothing is skipped.
    if (wdr) kavori_Wdr2_finalize(&wdr);
    return status;
}

}  // namespace bridge
