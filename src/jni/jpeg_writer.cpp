/*
 * Takes one picture through the codec's whole life, from initialize to finalize, and supplies the
 * file operations that the codec calls back. The callbacks share two things: a cell that holds one
 * FILE*, and a user context that is the array of segment records, whose first record also carries
 * the descriptor. A fixed name in place of a path makes the open callback use that descriptor. The
 * steps depend on their order; the first failure skips the rest and leaves the cleaning up to the
 * destructor of the run.
 */
#include "jni/jpeg_writer.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>
#include <string_view>
#include <utility>

#include "jni/android.h"
#include "jni/heap_array.h"
#include "jni/status.h"
#include "kavori/jpeg_rovel.h"

using namespace bridge;

namespace {

constexpr std::string_view kDescriptorName = "_dummy4fd";
constexpr kavori_JpegRovel_EncodeParam kEncodeParam = {
    .mcuWidth = 16, .mcuHeight = 16, .components = 3, .quality = 217};
constexpr int32_t kThumbnailWidth = 320, kThumbnailHeight = 240;
constexpr int32_t kOrientationTag = 274;

// By reference, so that open and close can replace the stream in the cell as well as read it.
FILE*& streamIn(void* cell) {
    return *static_cast<FILE**>(cell);
}

// Over a duplicate, which can be closed like any other stream while the application keeps its descriptor.
FILE* openDescriptor(int fd, const char* mode) {
    // The duplicate shares its file position with the original, so writing starts where the
    // application's descriptor stands.
    const int duplicate = fcntl(fd, F_DUPFD_CLOEXEC, 0);
    if (duplicate < 0) return nullptr;
    FILE* stream = fdopen(duplicate, mode);
    // fdopen takes the descriptor over only when it succeeds; otherwise the duplicate would leak.
    if (!stream) close(duplicate);
    return stream;
}

// Without segments the codec gets no function to ask for them, though the context is still set,
// because the open callback finds the descriptor there.
kavori_JpegRovel_Callback callbacksFor(JpegRovelAppSegment* context, bool hasSegments) {
    return {.userContext = context,
            .createHandle = jpegRovel_Create,
            .destroyHandle = [](void* user, void* cell) { jpegRovel_Destroy(user, cell); },
            .open = jpegRovel_Fopen,
            .close = jpegRovel_Fclose,
            .read = jpegRovel_Fread,
            .write = jpegRovel_Fwrite,
            .seek = jpegRovel_Fseek,
            .tell = jpegRovel_Ftell,
            .reserved = {},
            .getMakerNote = nullptr,
            .getAppSegmentData = hasSegments ? jpegRovel_getAppSegmentData : nullptr};
}

// The calls on one codec, up to the first that fails.
class CodecRun {
  public:
    // After a failure the workers still run, and the file may be open.
    ~CodecRun() {
        // The handle is null as long as no step has set it, and then there is nothing to finalize.
        if (codec_) kavori_JpegRovel_finalize(&codec_);
    }

    // Logs the result under `name`, unless that is null.
    template <class Function, class... Arguments>
    void step(const char* name, Function* function, Arguments... arguments) {
        // The first failure stays in `status_`, so the caller can list all steps without testing
        // each.
        if (status_ != kOk) return;
        status_ = function(&codec_, arguments...);
        if (name) KAV_LOG("kavori_JpegRovel_%s ret = %d\n", name, status_);
    }

    Status status() const { return status_; }

  private:
    kavori_JpegRovel codec_ = nullptr;
    Status status_ = kOk;
};

}  // namespace

int32_t jpegRovel_encodeImage(const kavori_ImageData* image, const char* format, const char* path,
                              int32_t pathLength, int32_t fd, int32_t* outSize, const uint16_t* orientation,
                              JpegRovelAppSegment* segments, int32_t segmentCount) {
    // `outSize` is needed even by callers that ignore it, since the getOutputSize step writes
    // there.
    if (!image || !outSize) return kInvalidArgument;
    const int32_t width = image->width, height = image->height;
    KAV_LOG("kavori_JpegRovel_w = %d\n", width);
    KAV_LOG("kavori_JpegRovel_h = %d\n", height);

    // Stands in for the caller's array when there is none, so that the descriptor still reaches
    // the open callback.
    JpegRovelAppSegment none = {};
    JpegRovelAppSegment* context = segments ? segments : &none;
    // Changes the caller's first record. An array that is not null must therefore have one, even
    // if `segmentCount` is 0.
    context->fd = fd;
    const bool hasSegments = segments && segmentCount > 0;
    const kavori_JpegRovel_Callback callbacks = callbacksFor(context, hasSegments);
    const int32_t size =
        kavori_JpegRovel_getBufferSize(format, width, height, width, height, KAVORI_JPEG_ENCODE_WITH_EXIF);
    const HeapArray<uint8_t> work = allocate<uint8_t>(size);
    if (!work) return kOutOfMemory;

    // Declared after the work memory, the callbacks and `none`, and so destroyed before them:
    // after a failure the codec is finalized while all that it was given still exists.
    CodecRun run;
    run.step("initialize", kavori_JpegRovel_initialize, work.get(), size, &callbacks);
    run.step("setImageFormat", kavori_JpegRovel_setImageFormat, format);
    if (run.status() == kOk)
        KAV_LOG("kavori_JpegRovel_setEncodeParam enc_quality = %d\n", kEncodeParam.quality);
    run.step("setEncodeParam", kavori_JpegRovel_setEncodeParam, &kEncodeParam);
    run.step("setFunction", kavori_JpegRovel_setFunction, KAVORI_JPEG_ENCODE_WITH_EXIF);
    run.step(nullptr, kavori_JpegRovel_setExifThumbnail, kThumbnailWidth, kThumbnailHeight);
    run.step("setInputImage", kavori_JpegRovel_setInputImage, image);
    // The view covers a literal, so its data ends in a NUL that its size of 9 leaves out.
    run.step("setOutputFile", kavori_JpegRovel_setOutputFile, path ? path : kDescriptorName.data(),
             path ? pathLength : static_cast<int32_t>(kDescriptorName.size()));
    if (hasSegments) run.step("setAppSegment", kavori_JpegRovel_setAppSegment, segmentCount);
    if (orientation) {
        run.step("setExifTagUint16", kavori_JpegRovel_setExifTagUint16, KAVORI_JPEG_IFD_0, kOrientationTag,
                 orientation, 1);
    }
    run.step("start", kavori_JpegRovel_start);
    run.step("process", kavori_JpegRovel_process);
    run.step("getOutputSize", kavori_JpegRovel_getOutputSize, outSize);
    run.step("stop", kavori_JpegRovel_stop);
    // A step of its own, because the destructor could not report a failure.
    run.step("finalize", kavori_JpegRovel_finalize);
    return run.status();
}

// ------------------------------------------------------------------------------------------- callbacks

void* jpegRovel_Create(void*, void*) {
    // The cell belongs to the codec until it comes back to jpegRovel_Destroy.
    return allocate<FILE*>(1).release();
}

int32_t jpegRovel_Destroy(void*, void* cell) {
    // Frees the cell alone. A stream that is still in it has to be closed before.
    std::free(cell);
    return 0;
}

int32_t jpegRovel_Fopen(void* context, const char* name, const char* mode, void* cell, int32_t) {
    const auto* first = static_cast<const JpegRovelAppSegment*>(context);
    // Compares the characters and not the addresses, so a copy of the name is recognised too.
    if (name == kDescriptorName) {
        streamIn(cell) = first ? openDescriptor(first->fd, mode) : nullptr;
    } else {
        streamIn(cell) = std::fopen(name, mode);
    }
    return streamIn(cell) ? 0 : -1;
}

// A disk that is full may show only now.
int32_t jpegRovel_Fclose(void*, void* cell) {
    // The cell is emptied first, since a stream is gone after fclose even if that fails. A second
    // close finds null and succeeds.
    FILE* stream = std::exchange(streamIn(cell), nullptr);
    return !stream || std::fclose(stream) == 0 ? 0 : -1;
}

int32_t jpegRovel_Fread(void*, void* buffer, int32_t count, void* cell) {
    // With elements of one byte the result is a count of bytes, and is short at the end of the
    // file.
    return static_cast<int32_t>(std::fread(buffer, 1, count, streamIn(cell)));
}

int32_t jpegRovel_Fwrite(void*, const void* buffer, int32_t count, void* cell) {
    return static_cast<int32_t>(std::fwrite(buffer, 1, count, streamIn(cell)));
}

int32_t jpegRovel_Fseek(void*, void* cell, int32_t offset) {
    return std::fseek(streamIn(cell), offset, SEEK_SET);
}

int32_t jpegRovel_Ftell(void*, void* cell) {
    return static_cast<int32_t>(std::ftell(streamIn(cell)));
}

int32_t jpegRovel_getAppSegmentData(void* context, void* buffer, int32_t* size, int32_t index) {
    if (!context) return kOk;
    const JpegRovelAppSegment& segment = static_cast<const JpegRovelAppSegment*>(context)[index];
    // `*size` comes in as the room in the buffer and goes out as the bytes used. With room for
    // 4096, a segment of 4097 is refused and nothing is copied.
    if (segment.size < 0 || segment.size > *size) return kInvalidArgument;
    // An empty record may have null data, which memcpy must not be given even for 0 bytes.
    if (segment.size > 0) std::memcpy(buffer, segment.data, segment.size);
    *size = segment.size;
    return kOk;
}
