// The instance, its settings, and the calls that open, do and close a run.
#include <algorithm>
#include <cstring>

#include "core/numbers.h"
#include "image/image_record.h"
#include "interface/jpeg_rovel/decode.h"
#include "interface/jpeg_rovel/encode.h"

using namespace KAV_ENGINE;

namespace {

constexpr int32_t kSmallestBuffer = 30560;
constexpr int32_t kHeapReserve = 0x200000;
constexpr int32_t kRunBytes = 0x40000, kExifRunBytes = 0x9B000;
constexpr int32_t kDecodeBytesPerColumn = 44;  // for each byte of a pixel
constexpr int32_t kHuffmanSlots = 16, kScanSlots = 16;
constexpr int32_t kMostMakerNoteBytes = 65535;
constexpr int32_t kMostPixels = 65535;  // across and down, by the frame header

constexpr uint32_t kDitherSeeds[4] = {0xDEADBEEF, 0xFEE1BAAD, 0xBAADF00D, 0xBADDCAFE};
constexpr kavori_JpegRovel_EncodeParam kDefaultEncodeParam = {8, 8, 3, 256};

constexpr bool isJpegFormat(ImageFormat format) {
    return (format >= 1 && format <= kYuv444Yuv) || format == kInt32;
}

// As the buffer size counts them.
int32_t bytesPerPixel(ImageFormat format) {
    if (format == kRgb565 || format == kRgb888 || format == kBgr888 || format == kYuv444Yuv) return 3;
    return Image_isUint8888(format) || format == kInt32 ? 4 : 2;
}

int32_t runBytes(int32_t functions, int32_t plain, int32_t withExif) {
    return functions & withExif ? kExifRunBytes : functions & plain ? kRunBytes : 0;
}

// What every run starts from; the format, the parameters and the thumbnail's size stay.
Status resetRun(JpegRovelContext* context) {
    Status status = kOk;
    context->function = 0;
    context->inputKind = context->outputKind = Place::none;
    context->inputData = nullptr;
    context->outputData = nullptr;
    context->inputSize = context->outputSize = 0;
    context->targetRect = {};
    context->directDecode = false;
    context->strips = {};
    context->outputBytes = 0;
    context->outputCollected = false;
    context->tiffEndian = context->encoder.bigEndian = 1;
    context->makerNoteRequested = false;
    context->thumbnailState = ThumbnailState::none;
    context->thumbnailQuality = kDefaultThumbnailQuality;
    context->extraAppSegmentCount = 0;
    for (int32_t i = 0; i < kIfdCount; ++i) {
        status |= Exif_init(&context->exif[i], i, kExifEntries);
        context->encoder.ifds[i] = context->decoder.exifIfd[i] = &context->exif[i];
    }
    context->state = kInitialised;
    return status;
}

Status construct(JpegRovelContext* context) {
    Env* env = &context->env;
    Status status = construct_JpegDec(&context->decoder, env);
    status |= construct_JpegEnc(&context->encoder, env);
    status |= construct_JpegDrawer(&context->drawer, env);
    for (Exif& ifd : context->exif) construct_Exif(&ifd, env);
    for (Image* image : {&context->inputImage, &context->outputImage, &context->thumbnail}) {
        construct_Image(image, &env->heap);
    }
    construct_OStreamBlocks(&context->output.blocks, env);
    context->format = kRgb888;
    context->encodeParam = kDefaultEncodeParam;
    status |= resetRun(context);
    status |= construct_Pel(&context->pel, env);
    return status == kOk ? Pel_init(&context->pel) : status;
}

Status destruct(JpegRovelContext* context) {
    destruct_Pel(&context->pel);
    destruct_JpegDrawer(&context->drawer);
    destruct_JpegDec(&context->decoder);
    destruct_JpegEnc(&context->encoder);
    for (Exif& ifd : context->exif) destruct_Exif(&ifd);
    for (Image* image : {&context->inputImage, &context->outputImage, &context->thumbnail})
        destruct_Image(image);
    return destruct_Env(&context->env);
}

// A table without file functions only supplies data: the files stay the C library's.
kavori_JpegRovel_Callback withFiles(const kavori_JpegRovel_Callback* given) {
    if (given && given->createHandle) return *given;
    kavori_JpegRovel_Callback table = IF_JpegRovel_STD_CALLBACK;
    if (given) {
        table.userContext = given->userContext;
        table.getMakerNote = given->getMakerNote;
        table.getAppSegmentData = given->getAppSegmentData;
    }
    return table;
}

// The callback's maker note takes the place of the entry's value. Without room for it the note is left out.
Status fetchMakerNote(JpegRovelContext* context) {
    const kavori_JpegRovel_Callback& callbacks = context->env.extra;
    if (!callbacks.getMakerNote) return kInvalidState;
    HeapBlock<uint8_t> note(&context->env.heap, kMostMakerNoteBytes);
    if (!note) return kOk;
    int32_t position, size = kMostMakerNoteBytes;
    Exif_getMakerNoteOffset(context->exif, &position);
    const Status status = callbacks.getMakerNote(callbacks.userContext, position, note.get(), &size);
    if (status != kOk) return status;
    if (size < 0 || size > kMostMakerNoteBytes) return kInvalidArgument;
    return Exif_setReEntry(context->exif, kIfdExif, kExifUndefined, kTagMakerNote, note.get(), size);
}

Status startDecode(JpegRovelContext* context) {
    if (context->inputKind != Place::file && context->inputKind != Place::memory) return kInvalidState;
    if (context->function != KAVORI_JPEG_DECODE_WITH_EXIF) context->decoder.exifIfd[0] = nullptr;
    context->state = kDecodeStarted;
    // First, so that the file before is forgotten also when this one does not open.
    Status status = JpegDec_init(&context->decoder, kHuffmanSlots, kScanSlots);
    if (status == kOk) status = openInput(context, &context->input);
    if (status == kOk) status = JpegDec_header(&context->decoder, context->input.stream);
    if (status == kOk) status = JpegDec_moveToScanHead(&context->decoder);
    return status;
}

Status startEncode(JpegRovelContext* context) {
    const Image& image = context->inputImage;
    if (context->inputKind != Place::image) return kInvalidState;
    if (image.format != context->format) return kInvalidArgument;
    if (image.width > kMostPixels || image.height > kMostPixels) return kInvalidArgument;
    if (!encoderInput(context->format)) return kUnsupported;  // before an existing file is emptied
    if (context->function != KAVORI_JPEG_ENCODE_WITH_EXIF) context->encoder.ifds[0] = nullptr;
    if (context->makerNoteRequested) {
        const Status status = fetchMakerNote(context);
        if (status != kOk) return status;
    }
    context->state = kEncodeStarted;
    const Status status = context->outputKind == Place::none ? kOk : openOutput(context);
    return status | beginPicture(context);
}

Status closeOutput(JpegOutput* output) {
    Status status = kOk;
    if (output->stream == &output->file) status = destruct_OStreamFile(&output->file);
    if (output->stream == &output->memory) destruct_OStreamMemory(&output->memory);
    output->blocks.close(&output->blocks);
    output->stream = nullptr;
    return status;
}

// The record is wrapped in the format that is set now.
template <class Record>
Status setImage(const Call& call, Image JpegRovelContext::*image, Place JpegRovelContext::*kind,
                const Record* record, Status (*wrap)(Image*, const Record*, ImageFormat)) {
    if (!call) return call.status();
    if (!hasRoom(record, call->format)) return kInvalidArgument;
    const Status status = wrap(&(call.context()->*image), record, call->format);
    if (status == kOk) call.context()->*kind = Place::image;
    return status;
}

Status setPath(const Call& call, char (JpegRovelContext::*field)[kPathBytes], Place JpegRovelContext::*kind,
               const char* path, int32_t length) {
    if (call.status() == kInvalidArgument) return kInvalidArgument;
    if (length > kPathBytes) return kFailure;
    const size_t bytes = strnlen(path, length);
    if (bytes >= kPathBytes) return kFailure;
    if (!call) return call.status();
    char* target = call.context()->*field;
    std::memcpy(target, path, bytes);
    target[bytes] = 0;
    call.context()->*kind = Place::file;
    return kOk;
}

// An output can still be named after start as long as none is open.
Call outputCall(const kavori_JpegRovel* codec, bool argumentsAreGood) {
    const Call call(codec, argumentsAreGood, kBeforeProcess, kEncodesOrThumbnail);
    if (call && call->output.stream) return Call(codec, argumentsAreGood, 0);
    return call;
}

// Tags and thumbnails belong to the function that they were set under.
void dropMetadata(JpegRovelContext* context) {
    for (Exif& ifd : context->exif) Exif_clear(&ifd);
    context->makerNoteRequested = false;
    context->thumbnailState = ThumbnailState::none;
}

template <class T>
void storeIfAtMost(T* field, T value, T most) {
    if (value <= most) *field = value;
}

}  // namespace

// --------------------------------------------------------------------------------------------- streams

namespace KAV_ENGINE {

Status openInput(JpegRovelContext* context, JpegInput* input) {
    Env* env = &context->env;
    if (context->inputKind == Place::file) {
        construct_IStreamFile(&input->file, env);
        input->stream = &input->file;
        return IStreamFile_open(input->stream, context->inputPath);
    }
    construct_IStreamMemory(&input->memory, env);
    input->stream = &input->memory;
    const auto* data = static_cast<const uint8_t*>(context->inputData);
    return IStreamMemory_setMemory(&input->memory, data, data + context->inputSize);
}

Status closeInput(JpegInput* input) {
    if (input->stream == &input->file) destruct_IStreamFile(&input->file);
    input->stream = nullptr;
    return kOk;
}

Status openOutput(JpegRovelContext* context) {
    JpegOutput* output = &context->output;
    if (context->outputKind == Place::file) {
        construct_OStreamFile(&output->file, &context->env);
        const Status status = OStreamFile_open(&output->file, context->outputPath);
        if (status == kOk) {
            output->stream = &output->file;
        } else {
            destruct_OStreamFile(&output->file);
        }
        return status;
    }
    if (!context->outputData) {
        output->stream = &output->blocks;
        return kOk;
    }
    construct_OStreamMemory(&output->memory, &context->env);
    output->stream = &output->memory;
    auto* data = static_cast<uint8_t*>(context->outputData);
    return OStreamMemory_setMemory(&output->memory, data, data + context->outputSize);
}

}  // namespace KAV_ENGINE

// -------------------------------------------------------------------------------------------- instance

const char* kavori_JpegRovel_getVersion(void) {
    return "Kavori Jpeg Rovel Ver1.0.0 2015/07/30";
}

int32_t kavori_JpegRovel_getBufferSize(const char* name, int32_t width, int32_t height, int32_t, int32_t,
                                       int32_t functions) {
    const ImageFormat format = Image_getImageFormat(name);
    if (!isJpegFormat(format)) return -1;
    const bool decodes = functions & static_cast<int32_t>(kDecodes);
    const bool encodes = functions & static_cast<int32_t>(kEncodes);
    int64_t decodeBytes = 0;
    if (decodes) {
        decodeBytes = int64_t{kDecodeBytesPerColumn} * width * bytesPerPixel(format) +
                      runBytes(functions, KAVORI_JPEG_DECODE, KAVORI_JPEG_DECODE_WITH_EXIF);
    }
    const int64_t encodeBytes = runBytes(functions, KAVORI_JPEG_ENCODE, KAVORI_JPEG_ENCODE_WITH_EXIF);
    int64_t size = std::max(decodeBytes, encodeBytes);
    if (encodes) {
        const int32_t imageBytes = Image_getSize(width, height, format, kTotalBytes);
        if (imageBytes == 0 && width > 0 && height > 0) return -1;  // beyond 31 bits
        size += int64_t{imageBytes} + kHeapReserve;
    }
    if (decodes) size += kHeapReserve;
    return size <= INT32_MAX ? static_cast<int32_t>(size) : -1;
}

int32_t kavori_JpegRovel_setCallback(kavori_JpegRovel_Callback* destination,
                                     const kavori_JpegRovel_Callback* source) {
    if (!destination || !source) return kInvalidArgument;
    kavori_JpegRovel_Callback copy = *source;
    std::copy_n(destination->reserved, 3, copy.reserved);
    *destination = copy;
    return kOk;
}

int32_t kavori_JpegRovel_initialize(kavori_JpegRovel* codec, void* buffer, int32_t size,
                                    const kavori_JpegRovel_Callback* callbacks) {
    if (!codec) return kInvalidArgument;
    if (size < kSmallestBuffer) return kFatal;
    auto* context = layRecord<JpegRovelContext>(buffer, size, alignUp(sizeof(JpegRovelContext), size_t{16}));
    if (!context) return kFatal;
    const kavori_JpegRovel_Callback table = withFiles(callbacks);
    kavori_JpegRovel_setCallback(&context->env.extra, &table);
    if (construct(context) != kOk) {
        destruct(context);
        return kFatal;
    }
    *codec = reinterpret_cast<kavori_JpegRovel>(context);
    return kOk;
}

int32_t kavori_JpegRovel_finalize(kavori_JpegRovel* codec) {
    const Call call(codec, true, kAnyState);
    if (!call) return call.status();
    // What a file still holds back is written now, and that can fail.
    const Status stopped = 1u << call->state & kBeforeStart ? kOk : kavori_JpegRovel_stop(codec);
    if (destruct(call.context()) != kOk) return kFatal;
    std::memset(static_cast<void*>(call.context()), 0, sizeof(JpegRovelContext));
    *codec = nullptr;
    return stopped;
}

// -------------------------------------------------------------------------------------------- settings

int32_t kavori_JpegRovel_setFunction(kavori_JpegRovel* codec, int32_t function) {
    const Call call(codec, true, kBeforeStart);
    if (!call) return call.status();
    switch (function) {
        case KAVORI_JPEG_DECODE:
        case KAVORI_JPEG_DECODE_WITH_EXIF:
        case KAVORI_JPEG_DECODE_HEADER_ONLY:
        case KAVORI_JPEG_ENCODE:
        case KAVORI_JPEG_ENCODE_WITH_EXIF:
        case KAVORI_JPEG_ENCODE_DCF_THUMBNAIL:
            if (function != call->function) dropMetadata(call.context());
            call->function = function;
            call->state = kFunctionSet;
            return kOk;
    }
    return kUnsupported;
}

int32_t kavori_JpegRovel_setImageFormat(kavori_JpegRovel* codec, const char* name) {
    const Call call(codec, name, kBeforeStart);
    if (!call) return call.status();
    const ImageFormat format = Image_getImageFormat(name);
    if (!isJpegFormat(format)) return kUnsupported;
    call->format = format;
    return kOk;
}

int32_t kavori_JpegRovel_getImageFormat(kavori_JpegRovel* codec, char* name, int32_t size) {
    const Call call(codec, name, kAnyState);
    if (!call) return call.status();
    const char* format = Image_getImageFormatStr(call->format);
    const auto bytes = static_cast<int32_t>(std::strlen(format)) + 1;
    std::copy_n(format, std::clamp(size, 0, bytes), name);
    return kOk;
}

int32_t kavori_JpegRovel_setInputImage(kavori_JpegRovel* codec, const kavori_ImageData* image) {
    return setImage(Call(codec, image, kBeforeStart, kEncodesOrThumbnail), &JpegRovelContext::inputImage,
                    &JpegRovelContext::inputKind, image, IF_initImage);
}

int32_t kavori_JpegRovel_setInputImageEx(kavori_JpegRovel* codec, const kavori_ImageDataEx* image) {
    return setImage(Call(codec, image, kBeforeStart, kEncodesOrThumbnail), &JpegRovelContext::inputImage,
                    &JpegRovelContext::inputKind, image, IF_initImageEx);
}

int32_t kavori_JpegRovel_setOutputImage(kavori_JpegRovel* codec, const kavori_ImageData* image) {
    return setImage(Call(codec, image, kBeforeProcess, kDecodesOrHeader), &JpegRovelContext::outputImage,
                    &JpegRovelContext::outputKind, image, IF_initImage);
}

int32_t kavori_JpegRovel_setOutputImageEx(kavori_JpegRovel* codec, const kavori_ImageDataEx* image) {
    return setImage(Call(codec, image, kBeforeProcess, kDecodesOrHeader), &JpegRovelContext::outputImage,
                    &JpegRovelContext::outputKind, image, IF_initImageEx);
}

int32_t kavori_JpegRovel_setInputFile(kavori_JpegRovel* codec, const char* path, int32_t length) {
    return setPath(Call(codec, path && length >= 0, kBeforeStart, kDecodesOrHeader),
                   &JpegRovelContext::inputPath, &JpegRovelContext::inputKind, path, length);
}

int32_t kavori_JpegRovel_setOutputFile(kavori_JpegRovel* codec, const char* path, int32_t length) {
    return setPath(outputCall(codec, path && length >= 0), &JpegRovelContext::outputPath,
                   &JpegRovelContext::outputKind, path, length);
}

int32_t kavori_JpegRovel_setInputData(kavori_JpegRovel* codec, const void* data, int32_t size) {
    const Call call(codec, data && size >= 0, kBeforeStart, kDecodesOrHeader);
    if (!call) return call.status();
    call->inputData = data;
    call->inputSize = size;
    call->inputKind = Place::memory;
    return kOk;
}

int32_t kavori_JpegRovel_setOutputData(kavori_JpegRovel* codec, void* buffer, int32_t size) {
    const Call call = outputCall(codec, size >= 0);
    if (!call) return call.status();
    if (!buffer && call->function == KAVORI_JPEG_ENCODE_DCF_THUMBNAIL) return kInvalidArgument;
    call->outputData = buffer;
    call->outputSize = size;
    call->outputKind = Place::memory;
    return kOk;
}

int32_t kavori_JpegRovel_setTargetRect(kavori_JpegRovel* codec, const kavori_JpegRovel_Rect* rect) {
    const Call call(codec, true, kBeforeProcess, kDecodes);
    if (!call) return call.status();
    call->targetRect = rect ? *rect : kavori_JpegRovel_Rect{};
    return kOk;
}

int32_t kavori_JpegRovel_setDecodeParam(kavori_JpegRovel* codec, const kavori_JpegRovel_DecodeParam* param) {
    const Call call(codec, param, kBeforeProcess);
    if (!call) return call.status();
    kavori_JpegRovel_DecodeParam* held = &call->decodeParam;
    storeIfAtMost(&held->fitMode, param->fitMode, 2u);
    storeIfAtMost(&held->rotation, param->rotation, 3u);
    storeIfAtMost(&held->expandAlgorithm, param->expandAlgorithm, 1u);
    storeIfAtMost(&held->ditherLevel, param->ditherLevel, 255u);
    storeIfAtMost(&held->sharpness, param->sharpness, 255u);
    storeIfAtMost(&held->chromaEnhance, param->chromaEnhance, 255u);
    return kOk;
}

int32_t kavori_JpegRovel_getDecodeParam(kavori_JpegRovel* codec, kavori_JpegRovel_DecodeParam* param) {
    const Call call(codec, param, kAnyState);
    if (call) *param = call->decodeParam;
    return call.status();
}

int32_t kavori_JpegRovel_setEncodeParam(kavori_JpegRovel* codec, const kavori_JpegRovel_EncodeParam* param) {
    const Call call(codec, param, kBeforeProcess);
    if (!call) return call.status();
    kavori_JpegRovel_EncodeParam* held = &call->encodeParam;
    if (param->mcuWidth == 8 || param->mcuWidth == 16) held->mcuWidth = param->mcuWidth;
    if (param->mcuHeight == 8 || param->mcuHeight == 16) held->mcuHeight = param->mcuHeight;
    if (param->components == 1 || param->components == 3) held->components = param->components;
    held->quality = std::clamp(param->quality, 1, 256);
    return kOk;
}

int32_t kavori_JpegRovel_getEncodeParam(kavori_JpegRovel* codec, kavori_JpegRovel_EncodeParam* param) {
    const Call call(codec, param, kAnyState);
    if (call) *param = call->encodeParam;
    return call.status();
}

// ------------------------------------------------------------------------------------------------- run

int32_t kavori_JpegRovel_start(kavori_JpegRovel* codec) {
    const Call call(codec, true, kAnyState);
    if (!call) return call.status();
    call->decoder.errorStatus = 0;
    if (call->state != kFunctionSet || call->inputKind == Place::none) return kInvalidState;
    std::copy_n(kDitherSeeds, 4, call->ditherSeeds);
    return functionBit(call->function) & kDecodesOrHeader ? startDecode(call.context())
                                                          : startEncode(call.context());
}

int32_t kavori_JpegRovel_process(kavori_JpegRovel* codec) {
    const Call call(codec, true, kAnyState);
    if (!call) return call.status();
    if (call->inputKind == Place::none || call->outputKind == Place::none) return kInvalidState;
    const uint32_t function = functionBit(call->function);
    Status status = kInvalidState;
    if ((call->state == kDecodeStarted || call->state == kDecoding) && function & kDecodes) {
        call->state = kDecoding;
        status = decode(call.context());
        call->state = kDecoded;
    } else if ((call->state == kEncodeStarted || call->state == kEncoding) &&
               function & kEncodesOrThumbnail) {
        call->state = kEncoding;
        status = encode(call.context());
        // A thumbnail that failed can be tried again.
        const bool thumbnailFailed = status != kOk && call->thumbnailState == ThumbnailState::requested;
        if (!thumbnailFailed) call->state = kEncoded;
    }
    return status;
}

int32_t kavori_JpegRovel_stop(kavori_JpegRovel* codec) {
    const Call call(codec, true, kHeaderRead | in(kEncodeStarted) | in(kEncoding) | in(kEncoded));
    if (!call) return call.status();
    Status status = kOk;
    if (functionBit(call->function) & kDecodesOrHeader) {
        if (!call->directDecode) status |= JpegDrawer_end(&call->drawer);
        status |= JpegDec_end(&call->decoder);
        status |= closeInput(&call->input);
    } else {
        status |= closeOutput(&call->output);
    }
    return status | resetRun(call.context());
}

int32_t kavori_JpegRovel_getOutputSize(kavori_JpegRovel* codec, int32_t* bytes) {
    const Call call(codec, bytes, in(kEncoded));
    if (call) *bytes = call->outputBytes;
    return call.status();
}

int32_t kavori_JpegRovel_getOutputData(kavori_JpegRovel* codec, void* destination) {
    const Call call(codec, destination, in(kEncoded));
    if (!call) return call.status();
    OStreamBlocks* blocks = &call->output.blocks;
    if (call->output.stream != blocks) return kOk;  // the caller has it already
    if (call->outputCollected) return kInvalidState;
    auto* out = static_cast<uint8_t*>(destination);
    for (StreamBlock* block = blocks->first; block; block = block->next) {
        std::memcpy(out, block->bytes(), block->length);
        out += block->length;
    }
    call->outputCollected = true;
    return blocks->close(blocks);
}

int32_t kavori_JpegRovel_getErrorStatus(kavori_JpegRovel* codec, int32_t* status) {
    const Call call(codec, status, kAnyState);
    if (call) *status = call->decoder.errorStatus;
    return call.status();
}
