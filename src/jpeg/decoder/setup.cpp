// Prepares a decoder: its tables and buffers, the scans that a picture needs, the output, and clones.
#include <algorithm>
#include <cstring>

#include "core/env.h"
#include "core/numbers.h"
#include "jpeg/dct_tables.h"
#include "jpeg/decoder/decoder.h"
#include "jpeg/decoder/map.h"
#include "jpeg/streams/marker_search.h"
#include "math/raw_double.h"

namespace KAV_ENGINE {

namespace {

// What the transform of each scale reads lies within so many zigzag coefficients.
constexpr int32_t kCoefLimits[4] = {64, 25, 5, 3};

void freeScans(JpegDec* dec) {
    for (int32_t i = 0; i < dec->scanCapacity; ++i) destruct_JpegScanDec(&dec->scans[i]);
    releaseArray(&dec->scans, &dec->env->heap);
    dec->scanCapacity = dec->scanCount = 0;
}

Status makeScans(JpegDec* dec, int32_t count) {
    if (!allocateArray(&dec->scans, &dec->env->heap, count)) return kOutOfMemory;
    for (; dec->scanCapacity < count; ++dec->scanCapacity) {
        const Status status = construct_JpegScanDec(&dec->scans[dec->scanCapacity], dec->env);
        if (failed(status)) return status;
    }
    return kOk;
}

Status makeHuffmanSlots(JpegDec* dec, int32_t count) {
    if (!allocateArray(&dec->huffmanSlots, &dec->env->heap, count)) return kOutOfMemory;
    for (int32_t i = 0; i < count; ++i) construct_JpegHuffmanDec(&dec->huffmanSlots[i], dec->env);
    dec->huffmanSlotCount = count;
    return kOk;
}

Status makeRowBlocks(JpegDec* dec) {
    const int64_t count = int64_t{dec->picture.mcusPerRow} * dec->picture.blocksPerMcu;
    return allocateArray(&dec->rowBlocks, &dec->env->heap, count) ? kOk : kOutOfMemory;
}

bool hasSeveralScans(const JpegDec* dec) {
    return dec->picture.frameMode == kProgressiveFrame ||
           dec->scans[0].header.componentCount < dec->picture.componentCount;
}

// Whether the scans read so far give every coefficient of every component at full precision.
bool isComplete(const JpegDec* dec) {
    uint64_t known[4] = {};
    for (int32_t s = 0; s < dec->scanCount; ++s) {
        const JpegScanHeader& header = dec->scans[s].header;
        if (header.shift != 0) continue;
        const uint64_t upToLast = ~uint64_t{0} >> (63 - header.lastCoefficient);
        const uint64_t band = upToLast & ~uint64_t{0} << header.firstCoefficient;
        for (int32_t i = 0; i < header.componentCount; ++i) known[header.ids[i]] |= band;
    }
    const uint64_t* first = known + dec->picture.firstComponentId;
    return std::all_of(first, first + dec->picture.componentCount, [](uint64_t mask) { return !~mask; });
}

// Moves the stream to the marker behind a scan's data; false when there is none.
bool skipScanData(IStream* stream) {
    MarkerSearch search(stream);
    int32_t code;
    do {
        code = search.next();
    } while (code >= 0xD0 && code <= 0xD7);
    if (code < 0) return false;
    stream->seek(stream->self, search.position() - 2);
    return true;
}

Status readScans(JpegDec* dec) {
    IStream* stream = dec->stream;
    while (true) {
        const int32_t known = dec->scanCount;
        const int32_t position = stream->tell(stream->self);
        const Status status = JpegDec_readScanHeader(dec);
        if (failed(status)) return status;
        if (dec->scanCount == known) return kOk;  // the end of the image
        if (dec->mode & kRecordMap) JpegMap_addScanPos(dec->map, position);
        if (!hasSeveralScans(dec) || isComplete(dec) || !skipScanData(stream)) return kOk;
    }
}

Status readIndexedScans(JpegDec* dec) {
    for (int32_t i = 0; JpegMap_scanPos(dec->map, i) >= 0; ++i) {
        dec->stream->seek(dec->stream->self, JpegMap_scanPos(dec->map, i));
        const Status status = JpegDec_readScanHeader(dec);
        if (failed(status)) return status;
    }
    return dec->scanCount > 0 ? kOk : kBadStream;
}

struct OutputMember {
    ClearImage* clear;
    ToImage *toImageAll, *toImageFast;
};

#define KAV_MEMBER(name)                                                          \
    {                                                                             \
        JpegDecImageFunc##name##_clearImage, JpegDecImageFunc##name##_toImageAll, \
            JpegDecImageFunc##name##_toImageFast                                  \
    }

OutputMember outputMember(ImageFormat format, const JpegDecSettings& settings) {
    if (format == kNoFormat) return {};
    if (format == kRgb565 && settings.ditherLevel < 1) return KAV_MEMBER(Rgb565);
    if (format == kRgb565 && settings.directOutput) return KAV_MEMBER(Rgb565WithDither);
    if (format <= kBgr888) return KAV_MEMBER(Rgb888);
    if (format <= kArgb8888) return KAV_MEMBER(Uint8888);
    if (format <= kYuv422Uvyy) return KAV_MEMBER(Yuv422Interleaved);
    if (format == kYuv422Planar) return KAV_MEMBER(Yuv422Planar);
    if (format == kYuv422Semiplanar || format == kYvu422Semiplanar) return KAV_MEMBER(Yuv422Semiplanar);
    if (format == kYuv420Planar) return KAV_MEMBER(Yuv420Planar);
    if (format == kYuv444Yuv) return KAV_MEMBER(Yuv444Yuv);
    return KAV_MEMBER(Yuv420Semiplanar);
}

#undef KAV_MEMBER

// The fast converters need one block of each chroma component.
bool hasCommonSampling(const JpegDecPicture& picture) {
    const JpegDecComponent* component = picture.components + picture.firstComponentId;
    if (component[0].h > 2 || component[0].v > 2) return false;
    for (int32_t i = 1; i < picture.componentCount; ++i) {
        if (component[i].h > 1 || component[i].v > 1) return false;
    }
    return true;
}

struct Reduction {
    InverseDct* idct;
    SharpnessGain* initGain;
};

constexpr Reduction kReductions[4] = {
    {JpegDecFunc_inverseDCT8x8NEON, JpegDecIDCTFunc8x8_initSharpnessGain},
    {JpegDecFunc_inverseDCT4x4NEON, JpegDecIDCTFunc4x4_initSharpnessGain},
    {JpegDecFunc_inverseDCT2x2NEON, JpegDecIDCTFunc2x2_initSharpnessGain},
    {JpegDecFunc_inverseDCT1x1NEON, JpegDecIDCTFunc1x1_initSharpnessGain},
};

// Fills the upper half of the curve and mirrors it into the lower one; `unit` is the value of one grey level.
void makeEnhanceCurve(JpegDecSettings* settings, int32_t unit) {
    const double exponent = (32768 - 64 * settings->chromaEnhance) / 32768.0;
    double x = 0;
    for (int32_t i = 0; i < 128; ++i, x += 1.0 / 127) {
        const double y = i == 0 ? 0 : RawDouble_incomplete_pow(x, exponent);
        const int32_t value = toInt32((128 + 127 * y) * unit + 0.5);
        settings->enhanceCurve[128 + i] = value;
        settings->enhanceCurve[127 - i] = 255 * unit - value;
    }
}

}  // namespace

Status construct_JpegDec(JpegDec* dec, Env* env) {
    *dec = {};
    dec->env = env;
    dec->mode = kDecodePixels;
    dec->picture.frameMode = kSequentialFrame;
    dec->rowHeld = -1;
    std::copy_n(kZigzag, 64, dec->zigzag);
    std::fill_n(dec->zigzag + 64, 16, 63);
    for (int32_t i = 0; i < 1024; ++i) dec->clampTable[i] = toByte(i - 512);
    return kOk;
}

Status JpegDec_init(JpegDec* dec, int32_t huffmanSlots, int32_t scanSlots) {
    freeScans(dec);
    releaseArray(&dec->huffmanSlots, &dec->env->heap);
    releaseArray(&dec->rowBlocks, &dec->env->heap);
    dec->huffmanSlotCount = 0;
    dec->tiffByteOrder = 0;
    dec->appSegmentCount = 0;
    std::fill_n(dec->appSegmentCountByN, 16, 0);
    dec->output = {};
    JpegDec_setMode(dec, kDecodePixels, nullptr, 0);
    JpegDec_resetHeader(dec);
    if (huffmanSlots <= 0 && scanSlots <= 0) return kOk;

    // A picture of one component is converted with neutral chroma.
    std::memset(dec->sampleBlocks[1], 128, 2 * sizeof(dec->sampleBlocks[1]));
    const Status status = makeHuffmanSlots(dec, huffmanSlots);
    return failed(status) ? status : makeScans(dec, scanSlots);
}

Status destruct_JpegDec(JpegDec* dec) {
    return JpegDec_init(dec, 0, 0);
}

Status JpegDec_setMode(JpegDec* dec, uint32_t mode, JpegMap* map, int32_t groupFactor) {
    if ((mode & (kRecordMap | kReadMap)) && !map) return kInvalidArgument;
    dec->mode = mode;
    dec->map = map;
    dec->mapGroupFactor = groupFactor;
    dec->settings.ditherLevel = 0;
    dec->settings.ditherSeeds = nullptr;
    return kOk;
}

Status JpegDec_moveToScanHead(JpegDec* dec) {
    if (!dec->stream || !dec->headerParsed) return kInvalidState;
    dec->scanCount = 0;
    releaseArray(&dec->rowBlocks, &dec->env->heap);
    if (dec->mode & kRecordMap) {
        const JpegDecPicture& picture = dec->picture;
        JpegMap_init(dec->map, picture.width, picture.height, picture.mcuWidth, picture.mcuHeight,
                     picture.componentCount);
        JpegMap_allocScanPos(dec->map, dec->scanCapacity);
    }
    Status status = dec->mode & kReadMap ? readIndexedScans(dec) : readScans(dec);
    if (!failed(status) && hasSeveralScans(dec)) status = makeRowBlocks(dec);
    if (failed(status)) {
        dec->scanCount = dec->headerParsed = 0;  // nothing can be decoded
        return status;
    }
    if (dec->mode & kRecordMap) JpegMap_allocMCUGroup(dec->map, dec->scanCount * dec->mapGroupFactor);
    return kOk;
}

Status JpegDec_begin(JpegDec* dec, ImageFormat outputFormat, int32_t scale, int32_t rotation) {
    dec->output = {};
    dec->mcuX = dec->mcuY = 0;
    dec->rowHeld = -1;
    dec->rowIsBlank = false;
    if (scale < 0 || scale > 3 || outputFormat < kNoFormat || outputFormat > kYuv444Yuv) return kUnsupported;
    const JpegDecPicture& picture = dec->picture;
    const int32_t half = (1 << scale) >> 1;
    const OutputMember member = outputMember(outputFormat, dec->settings);
    dec->output = {.format = outputFormat,
                   .scale = scale,
                   .rotation = rotation,
                   .scaledWidth = std::max((picture.width + half) >> scale, 1),
                   .scaledHeight = std::max((picture.height + half) >> scale, 1),
                   .scaledMcuWidth = picture.mcuWidth >> scale,
                   .scaledMcuHeight = picture.mcuHeight >> scale,
                   .idct = kReductions[scale].idct,
                   .clearImage = member.clear,
                   .toImage = hasCommonSampling(picture) ? member.toImageFast : member.toImageAll};
    kReductions[scale].initGain(dec->settings.sharpnessGain, dec->settings.sharpness);
    if (outputFormat <= kArgb8888) {
        JpegDec_makeEnhanceCurveRgb(dec);
    } else {
        JpegDec_makeEnhanceCurveYuv(dec);
    }

    for (int32_t i = 0; i < dec->scanCount; ++i) {
        // Refinement scans need all that earlier scans have found, at any scale.
        dec->scans[i].coefLimit = dec->rowBlocks ? 64 : kCoefLimits[scale];
    }
    if (dec->scanCount > 0) std::fill_n(dec->scans[0].dcPred, 3, 0);
    if (dec->mode & (kRecordMap | kReadMap)) JpegMap_begin(dec->map, dec);
    return kOk;
}

Status JpegDec_makeEnhanceCurveRgb(JpegDec* dec) {
    makeEnhanceCurve(&dec->settings, 32768);
    return kOk;
}

Status JpegDec_makeEnhanceCurveYuv(JpegDec* dec) {
    makeEnhanceCurve(&dec->settings, 1);
    return kOk;
}

Status JpegDec_end(JpegDec* dec) {
    for (int32_t i = 0; i < dec->scanCount; ++i) JpegScanDec_init(&dec->scans[i], nullptr, nullptr);
    dec->scanCount = 0;
    dec->stream = nullptr;
    dec->headerParsed = 0;
    return kOk;
}

Status JpegDec_makeJpegDecClone(JpegDec* clone, const JpegDec* source, IStream* stream) {
    *clone = *source;
    clone->stream = stream;
    if (source->settings.ditherSeeds) {
        // Generators of its own make the noise repeatable.
        std::copy_n(source->settings.ditherSeeds, 4, clone->cloneSeeds);
        clone->settings.ditherSeeds = clone->cloneSeeds;
    }
    clone->scans = nullptr;
    clone->rowBlocks = nullptr;
    clone->scanCapacity = clone->scanCount = 0;
    Status status = makeScans(clone, source->scanCount);
    if (!failed(status) && source->rowBlocks) status = makeRowBlocks(clone);
    if (failed(status)) {
        JpegDec_closeJpegDecClone(clone);
        return status;
    }
    for (; clone->scanCount < source->scanCount; ++clone->scanCount) {
        JpegScanDec_init_sub(&clone->scans[clone->scanCount], &source->scans[clone->scanCount], clone);
    }
    return kOk;
}

Status JpegDec_closeJpegDecClone(JpegDec* clone) {
    freeScans(clone);
    releaseArray(&clone->rowBlocks, &clone->env->heap);
    return kOk;
}

}  // namespace KAV_ENGINE
