// The instance behind the codec's C interface.
#pragma once

#include "concurrent/pel.h"
#include "core/env.h"
#include "image/image.h"
#include "jpeg/decoder/decoder.h"
#include "jpeg/decoder/drawer.h"
#include "jpeg/encoder/encoder.h"
#include "jpeg/streams/file_streams.h"
#include "kavori/jpeg_rovel.h"

namespace KAV_ENGINE {

enum JpegRovelState : int32_t {
    kInitialised = 1,
    kFunctionSet,
    kDecodeStarted,  // the header was read
    kDecoding,
    kDecoded,
    kEncodeStarted,
    kEncoding,
    kEncoded,
};

// Sets of states and of functions.
constexpr uint32_t in(JpegRovelState state) {
    return 1u << state;
}
constexpr uint32_t kAnyState = ~0u;
constexpr uint32_t kBeforeStart = in(kInitialised) | in(kFunctionSet);
constexpr uint32_t kBeforeProcess = kBeforeStart | in(kDecodeStarted) | in(kEncodeStarted);
constexpr uint32_t kHeaderRead = in(kDecodeStarted) | in(kDecoding) | in(kDecoded);

constexpr uint32_t functionBit(int32_t function) {
    return function == KAVORI_JPEG_DECODE_HEADER_ONLY     ? 4
           : function == KAVORI_JPEG_ENCODE_DCF_THUMBNAIL ? 8
                                                          : static_cast<uint32_t>(function);
}
constexpr uint32_t kAnyFunction = ~0u;
constexpr uint32_t kDecodes = KAVORI_JPEG_DECODE | KAVORI_JPEG_DECODE_WITH_EXIF;
constexpr uint32_t kDecodesOrHeader = kDecodes | functionBit(KAVORI_JPEG_DECODE_HEADER_ONLY);
constexpr uint32_t kEncodes = KAVORI_JPEG_ENCODE | KAVORI_JPEG_ENCODE_WITH_EXIF;
constexpr uint32_t kEncodesOrThumbnail = kEncodes | functionBit(KAVORI_JPEG_ENCODE_DCF_THUMBNAIL);

enum class Place : int32_t { none, file, memory, image };

enum class ThumbnailState : int32_t { none, requested, written };

constexpr int32_t kPathBytes = 512;
constexpr int32_t kDefaultThumbnailQuality = 179;

struct JpegInput {
    IStreamFile file;
    IStreamMemory memory;
    IStream* stream;  // one of the two, or null
};

struct JpegOutput {
    OStreamFile file;
    OStreamMemory memory;
    OStreamBlocks blocks;  // the codec's own, until the caller collects it
    OStream* stream;       // one of the three, or null
};

// Strips of whole MCU rows, each coded by itself; a restart marker stands between two. To keep all workers
// busy a strip is cut further, into parts that are joined without a marker.
struct StripPlan {
    int32_t rowsPerStrip, rowsPerPart;
    int32_t count, partsPerStrip;
    int32_t restartInterval;
};

constexpr int32_t ceilDivide(int32_t value, int32_t divisor) {
    return (value + divisor - 1) / divisor;
}

struct JpegRovelContext {
    int32_t state;
    JpegDec decoder;
    JpegEnc encoder;
    Exif exif[kIfdCount];
    int32_t tiffEndian;
    bool makerNoteRequested;
    ThumbnailState thumbnailState;
    int32_t thumbnailWidth, thumbnailHeight;  // 0 and 0: 160x120 with margins
    Image thumbnail;                          // while it is being encoded
    int32_t thumbnailQuality;
    int32_t extraAppSegmentCount;
    JpegDrawer drawer;
    JpegInput input;
    JpegOutput output;
    int32_t function;
    ImageFormat format;
    kavori_JpegRovel_DecodeParam decodeParam;
    kavori_JpegRovel_EncodeParam encodeParam;
    char inputPath[kPathBytes], outputPath[kPathBytes];
    const void* inputData;
    int32_t inputSize;
    void* outputData;  // null: the codec keeps the output
    int32_t outputSize;
    Image inputImage, outputImage;
    Place inputKind, outputKind;
    kavori_JpegRovel_Rect targetRect;
    bool directDecode;
    StripPlan strips;
    int32_t outputBytes;  // of the finished encode
    bool outputCollected;
    uint32_t ditherSeeds[4];
    Env env;
    Pel pel;
};

// The gate of every call. It tests as false when the handle or an argument is bad, or the instance is in
// another state or serves another function; `status` then says which.
class Call {
  public:
    Call(const kavori_JpegRovel* codec, bool argumentsAreGood, uint32_t states,
         uint32_t functions = kAnyFunction)
        : context_(codec ? reinterpret_cast<JpegRovelContext*>(*codec) : nullptr) {
        if (!context_ || !argumentsAreGood) {
            status_ = kInvalidArgument;
        } else if (!(states & 1u << context_->state) ||
                   (functions != kAnyFunction && !(functions & functionBit(context_->function)))) {
            status_ = kInvalidState;
        }
    }
    explicit operator bool() const { return status_ == kOk; }
    Status status() const { return status_; }
    JpegRovelContext* operator->() const { return context_; }
    JpegRovelContext* context() const { return context_; }

  private:
    JpegRovelContext* context_;
    Status status_ = kOk;
};

// Opens the input that the caller named; each call makes a stream of its own.
Status openInput(JpegRovelContext* context, JpegInput* input);
Status closeInput(JpegInput* input);
Status openOutput(JpegRovelContext* context);

// Where and how large the picture appears in the output image.
struct Placement {
    int32_t scaleX, scaleY;    // Q15
    int32_t offsetX, offsetY;  // output pixels, before the rotation
    int32_t rect[4];           // the output, before the rotation
    int32_t level;             // 0 to 3: the decoder's own reduction
    bool direct;               // the decoder can write the output itself
};
Status placePicture(const JpegRovelContext* context, Placement* placement);

}  // namespace KAV_ENGINE

// The Q15 share of the picture's MCUs that is visible in an output of width x height.
extern "C" __attribute__((visibility("default"))) int32_t kavori_JpegRovel_calcDecodeAreaRatio(
    int32_t width, int32_t height, const KAV_ENGINE::JpegDec* decoder, int32_t scaleX, int32_t scaleY,
    int64_t offsetX, int64_t offsetY, int32_t rotationDegrees, const int32_t rect[4], int32_t* ratio);
