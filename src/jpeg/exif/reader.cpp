/*
 * Parses an APP1 payload into the caller's Exif objects. Exif_read loads the payload into a
 * temporary buffer, checks the identifier and byte order, and wraps the rest in a Tiff, through
 * which the helpers read numbers. The 0th IFD comes first because it yields the offsets of the
 * Exif, GPS and 1st IFDs; the Exif IFD must in turn precede the interoperability IFD. Values are
 * copied into the store, so nothing there points into the buffer, while the thumbnail is reported
 * as a position and length in the file.
 */
#include <algorithm>
#include <cstring>

#include "core/env.h"
#include "jpeg/exif/store.h"
#include "jpeg/streams/streams.h"

namespace KAV_ENGINE {

namespace {

constexpr uint8_t kIdentifier[6] = {'E', 'x', 'i', 'f', 0, 0};
constexpr uint8_t kLittleEndian[4] = {'I', 'I', 42, 0};
constexpr uint8_t kBigEndian[4] = {'M', 'M', 0, 42};

// The bytes from the TIFF header on. All offsets count from there and are untrusted.
struct Tiff {
    const uint8_t* bytes;
    int64_t size;
    int32_t filePosition;
    bool bigEndian;

    // The sum is taken in 64 bits, so a large 32-bit offset cannot wrap round and pass.
    bool holds(int64_t offset, int64_t count) const { return offset >= 0 && offset + count <= size; }

    uint32_t number(int64_t offset, int32_t count) const {
        uint32_t value = 0;
        for (int32_t i = 0; i < count; ++i) {
            // Takes the most significant byte first: 01 02 gives 258 in big-endian order and 513
            // in little-endian.
            value = value << 8 | bytes[offset + (bigEndian ? i : count - 1 - i)];
        }
        return value;
    }
};

Status readValue(ExifData* entry, const Tiff& tiff, int64_t offset) {
    if (!tiff.holds(offset, entry->size)) return kBadStream;
    std::memcpy(entry->data, tiff.bytes + offset, entry->size);
    entry->offset = static_cast<int32_t>(offset) + tiff.filePosition;
    if (tiff.bigEndian) {
        const int32_t number = exifNumberSize(entry->type);
        // Turning each big-endian number leaves little-endian ones for both kinds of file. An
        // 8-byte rational is turned as two numbers of 4 bytes.
        for (uint32_t i = 0; i < entry->size; i += number) {
            std::reverse(entry->data + i, entry->data + i + number);
        }
    }
    return kOk;
}

// Reads the 12 bytes at `offset` into the first free slot, which counts only when all went well.
Status readEntry(Exif* ifd, const Tiff& tiff, int64_t offset) {
    if (ifd->count >= ifd->capacity) return kInvalidState;
    if (!tiff.holds(offset, 8)) return kBadStream;
    ExifData* entry = &ifd->entries[ifd->count];
    Status status =
        ExifData_init(entry, tiff.number(offset, 2), tiff.number(offset + 2, 2), tiff.number(offset + 4, 4));
    if (status != kOk) return status;
    if (entry->size > 4) {
        // A longer value lies elsewhere and the field holds its offset: three shorts take 6 bytes
        // and are looked up, while two fit in the field itself.
        status = tiff.holds(offset + 8, 4) ? readValue(entry, tiff, tiff.number(offset + 8, 4)) : kBadStream;
    } else if (entry->size > 0) {
        status = readValue(entry, tiff, offset + 8);
    }
    if (status == kOk) return Exif_add(ifd);
    // The slot already has its buffer and its share in the owner's totals, so both are given back
    // before the failure is reported.
    ExifData_init(entry, 0, kExifUndefined, 0);
    return status;
}

// `next`, when not null, receives the offset of the IFD that follows.
Status readIfd(Exif* ifd, const Tiff& tiff, int64_t offset, uint32_t* next) {
    if (!tiff.holds(offset, 2)) return kBadStream;
    const auto count = static_cast<int32_t>(tiff.number(offset, 2));
    offset += 2;
    for (int32_t i = 0; i < count; ++i, offset += 12) {
        const Status status = readEntry(ifd, tiff, offset);
        if (status != kOk) return status;
    }
    if (!next) return kOk;
    if (!tiff.holds(offset, 4)) return kBadStream;
    *next = tiff.number(offset, 4);
    return kOk;
}

// Follows the pointer entry `tag`, which is taken out of the store.
Status readLinkedIfd(Exif* from, uint32_t tag, Exif* ifd, const Tiff& tiff) {
    // The pointer goes even when `ifd` is null. A missing or unusable one gives -1, which counts
    // as success.
    const int32_t offset = Exif_getOffsetAndDelPointerExif(from, tag);
    return offset > 0 && ifd ? readIfd(ifd, tiff, offset, nullptr) : kOk;
}

bool findThumbnail(ExifThumbnailInfo* thumbnail, const Exif* ifd, const Tiff& tiff, int32_t kind,
                   uint32_t offsetTag, uint32_t lengthTag) {
    const int32_t offset = Exif_getOffset(ifd, offsetTag), length = Exif_getOffset(ifd, lengthTag);
    if (offset <= 0 || length <= 0 || !tiff.holds(offset, length)) return false;
    *thumbnail = {kind, tiff.filePosition + offset, length};
    return true;
}

}  // namespace

Status Exif_read(Exif* const* ifds, ExifThumbnailInfo* thumbnail, int32_t* byteOrder, IStream* stream,
                 int32_t length) {
    if (!ifds[kIfd0] || length < 0 || length > kExifMaxBytes) return kInvalidArgument;
    HeapBlock<uint8_t> segment(&ifds[kIfd0]->env->heap, kExifMaxBytes);
    if (!segment) return kOutOfMemory;
    // Taken before the read moves the stream, because file positions are derived from it.
    const int32_t position = stream->tell(stream->self);
    const int32_t size = stream->read(stream->self, segment.get(), length);
    for (int32_t i = 0; i < kIfdCount; ++i) {
        if (ifds[i]) ifds[i]->valueBytes = 0;  // each segment may bring the full amount
    }

    constexpr int32_t kHeaderBytes = sizeof kIdentifier + 8;
    // With 14 bytes at hand, the byte order mark and the offset at 4 can be read without asking
    // `holds`.
    if (size < kHeaderBytes || std::memcmp(segment.get(), kIdentifier, sizeof kIdentifier) != 0)
        return kBadStream;
    Tiff tiff = {segment.get() + sizeof kIdentifier, size - static_cast<int32_t>(sizeof kIdentifier),
                 position + static_cast<int32_t>(sizeof kIdentifier), false};
    tiff.bigEndian = std::memcmp(tiff.bytes, kBigEndian, sizeof kBigEndian) == 0;
    if (!tiff.bigEndian && std::memcmp(tiff.bytes, kLittleEndian, sizeof kLittleEndian) != 0)
        return kBadStream;
    *byteOrder = tiff.bigEndian;

    uint32_t next = 0;
    Status status = readIfd(ifds[kIfd0], tiff, tiff.number(4, 4), &next);
    // The results are OR-ed so that a damaged IFD does not keep the others from being read.
    status |= readLinkedIfd(ifds[kIfd0], kTagExifIfd, ifds[kIfdExif], tiff);
    if (ifds[kIfdExif]) {
        status |= readLinkedIfd(ifds[kIfdExif], kTagInteroperabilityIfd, ifds[kIfdInteroperability], tiff);
    }
    status |= readLinkedIfd(ifds[kIfd0], kTagGpsIfd, ifds[kIfdGps], tiff);

    *thumbnail = {};
    // `next` is still 0 when the 0th IFD broke off early, so the 1st is then left out too.
    if (next == 0 || !ifds[kIfd1]) return status;
    status |= readIfd(ifds[kIfd1], tiff, next, nullptr);
    if (!findThumbnail(thumbnail, ifds[kIfd1], tiff, 2, kTagThumbnailOffset, kTagThumbnailLength)) {
        findThumbnail(thumbnail, ifds[kIfd1], tiff, 1, kTagStripOffsets, kTagStripByteCounts);
    }
    return status;
}

}  // namespace KAV_ENGINE
