// EXIF tags and APP segments.
#include <algorithm>

#include "interface/jpeg_rovel/context.h"

using namespace KAV_ENGINE;

namespace {

constexpr uint32_t kExifEncode = KAVORI_JPEG_ENCODE_WITH_EXIF, kExifDecode = KAVORI_JPEG_DECODE_WITH_EXIF;

constexpr bool isIfd(int32_t ifd) {
    return ifd >= 0 && ifd < kIfdCount;
}

constexpr bool leadsToIfdOrNote(uint32_t tag) {
    return tag == kTagExifIfd || tag == kTagGpsIfd || tag == kTagInteroperabilityIfd || tag == kTagMakerNote;
}
// The tags that the codec writes itself.
constexpr bool isManaged(uint32_t tag) {
    return leadsToIfdOrNote(tag) || tag == kTagThumbnailOffset || tag == kTagThumbnailLength;
}

template <ExifDataType type>
int32_t setTag(kavori_JpegRovel* codec, int32_t ifd, int32_t tag, const void* data, int32_t count) {
    const auto number = static_cast<uint32_t>(tag);
    const bool refused = type == kExifDouble ? leadsToIfdOrNote(number) : isManaged(number);
    const Call call(codec, isIfd(ifd) && data && !refused, in(kFunctionSet), kExifEncode);
    return call ? Exif_setEntry(call->exif, ifd, type, number, data, count) : call.status();
}

template <ExifDataType type>
int32_t getTag(kavori_JpegRovel* codec, int32_t ifd, int32_t tag, void** data, int32_t* count) {
    const auto number = static_cast<uint32_t>(tag);
    const bool refused = type == kExifSshort && isManaged(number);
    const Call call(codec, isIfd(ifd) && data && count && !refused, kHeaderRead, kExifDecode);
    if (!call) return call.status();
    const int32_t index = Exif_findExistence(&call->exif[ifd], number);
    if (index < 0) return index;
    const ExifData& entry = call->exif[ifd].entries[index];
    if (entry.type != type) return kInvalidArgument;
    *data = entry.data;
    *count = static_cast<int32_t>(entry.count);
    return kOk;
}

constexpr bool isAppMarker(uint16_t marker) {
    return marker >= 0xFFE0 && marker <= 0xFFEF;
}

const JpegDecAppSegment* findAppSegment(const JpegDec& decoder, int32_t n, int32_t k) {
    for (int32_t i = 0; i < decoder.appSegmentCount; ++i) {
        if (decoder.appSegments[i].n == n && k-- == 0) return &decoder.appSegments[i];
    }
    return nullptr;
}

Status readAppSegment(IStream* stream, int32_t position, void* buffer, int32_t* size, uint16_t offset) {
    uint16_t marker, length;
    stream->seek(stream->self, position);
    IStream_read16BE(stream, &marker);
    IStream_read16BE(stream, &length);
    if (!isAppMarker(marker) || length < 2) return kInvalidState;
    if (offset > length + 1) return kInvalidArgument;
    stream->seek(stream->self, position + offset);
    *size = stream->read(stream->self, buffer, std::min(length + 2 - offset, *size));
    return kOk;
}

}  // namespace

#define KAV_TAG_CALLS(Type, type)                                                                \
    int32_t kavori_JpegRovel_setExifTag##Type(kavori_JpegRovel* codec, int32_t ifd, int32_t tag, \
                                              const void* data, int32_t count) {                 \
        return setTag<type>(codec, ifd, tag, data, count);                                       \
    }                                                                                            \
    int32_t kavori_JpegRovel_getExifTag##Type(kavori_JpegRovel* codec, int32_t ifd, int32_t tag, \
                                              void** data, int32_t* count) {                     \
        return getTag<type>(codec, ifd, tag, data, count);                                       \
    }
KAV_TAG_CALLS(Uint8, kExifByte)
KAV_TAG_CALLS(Ascii, kExifAscii)
KAV_TAG_CALLS(Uint16, kExifShort)
KAV_TAG_CALLS(Uint32, kExifLong)
KAV_TAG_CALLS(Urational, kExifRational)
KAV_TAG_CALLS(Int8, kExifSbyte)
KAV_TAG_CALLS(Undefined, kExifUndefined)
KAV_TAG_CALLS(Int16, kExifSshort)
KAV_TAG_CALLS(Int32, kExifSlong)
KAV_TAG_CALLS(Rational, kExifSrational)
KAV_TAG_CALLS(Float, kExifFloat)
KAV_TAG_CALLS(Double, kExifDouble)
#undef KAV_TAG_CALLS

int32_t kavori_JpegRovel_setTiffEndian(kavori_JpegRovel* codec, int32_t bigEndian) {
    const Call call(codec, bigEndian == 0 || bigEndian == 1, in(kFunctionSet), kExifEncode);
    if (call) call->tiffEndian = call->encoder.bigEndian = bigEndian;
    return call.status();
}

int32_t kavori_JpegRovel_getTiffEndian(kavori_JpegRovel* codec, int32_t* bigEndian) {
    const Call call(codec, bigEndian, kHeaderRead, kExifDecode);
    if (call) *bigEndian = call->decoder.tiffByteOrder;
    return call.status();
}

int32_t kavori_JpegRovel_setExifMakernote(kavori_JpegRovel* codec) {
    const Call call(codec, true, in(kFunctionSet), kExifEncode);
    if (!call) return call.status();
    constexpr uint8_t kFetchedLater = 0;
    const Status status =
        Exif_setEntry(call->exif, kIfdExif, kExifUndefined, kTagMakerNote, &kFetchedLater, 1);
    if (status == kOk) call->makerNoteRequested = true;
    return status;
}

int32_t kavori_JpegRovel_getExifTagCount(kavori_JpegRovel* codec, int32_t ifd, int32_t* count) {
    const Call call(codec, isIfd(ifd) && count, kHeaderRead, kExifDecode);
    if (call) *count = call->exif[ifd].count;
    return call.status();
}

int32_t kavori_JpegRovel_getExifTagsInfo(kavori_JpegRovel* codec, int32_t ifd,
                                         kavori_JpegRovel_ExifTagInfo* tags, int32_t count) {
    const Call call(codec, isIfd(ifd) && tags && count != 0, kHeaderRead, kExifDecode);
    if (!call) return call.status();
    const Exif& source = call->exif[ifd];
    for (int32_t i = 0; i < std::min(count, source.count); ++i) {
        const ExifData& entry = source.entries[i];
        tags[i].tag = static_cast<uint16_t>(entry.tag);
        tags[i].type = entry.type;
        tags[i].count = entry.count;
        tags[i].size = entry.size;
    }
    return kOk;
}

int32_t kavori_JpegRovel_setAppSegment(kavori_JpegRovel* codec, int32_t count) {
    const Call call(codec, count >= 0, in(kFunctionSet), kEncodes);
    if (call) call->extraAppSegmentCount = count;
    return call.status();
}

int32_t kavori_JpegRovel_getAppSegmentInfo(kavori_JpegRovel* codec, int32_t counts[16]) {
    const Call call(codec, counts, in(kDecodeStarted), kDecodes);
    if (call) std::copy_n(call->decoder.appSegmentCountByN, 16, counts);
    return call.status();
}

int32_t kavori_JpegRovel_getAppSegmentPartial(kavori_JpegRovel* codec, int32_t n, int32_t k, void* buffer,
                                              int32_t* size, uint16_t offset) {
    const bool good = n >= 0 && n <= 15 && k >= 0 && buffer && size && *size >= 0;
    const Call call(codec, good, in(kDecodeStarted), kDecodes);
    if (!call) return call.status();
    const JpegDecAppSegment* segment = findAppSegment(call->decoder, n, k);
    IStream* stream = call->input.stream;
    if (!segment || !stream) return kInvalidState;
    const int32_t position = stream->tell(stream->self);
    const Status status = readAppSegment(stream, static_cast<int32_t>(segment->offset), buffer, size, offset);
    stream->seek(stream->self, position);  // the decode goes on where it was
    return status;
}
