/*
 * Writes the IFDs as one APP1 segment in either byte order. ExifList_write2 first collects the
 * size of each IFD, from which exifIfdOffset gives every position in advance, so the segment goes
 * out front to back without seeking. The thumbnail is not written here, but its offset entry
 * points right behind the last IFD. Its length is settled afterwards: writing notes in the entry
 * where that value stands in the stream, and Exif_updateSize goes back there, so it has to be
 * called after the write and on the same entries.
 */
#include <algorithm>
#include <bit>
#include <cstring>
#include <span>

#include "core/env.h"
#include "jpeg/exif/store.h"
#include "jpeg/streams/streams.h"

namespace KAV_ENGINE {

namespace {

// The `ifdSize` of each IFD, with 0 for one that is absent; every offset is derived from these.
struct Sizes {
    int32_t of[kIfdCount];
};

struct TiffWriter {
    OStream* stream;
    bool bigEndian;

    void bytes(const void* data, int32_t count) const { stream->write(stream->self, data, count); }

    // Numbers of `number` bytes each, from the machine's byte order into the file's.
    void numbers(const uint8_t* data, int32_t size, int32_t number) const {
        // Single bytes have no order, and numbers already in the file's order can go out in one
        // piece.
        if (number == 1 || bigEndian == (std::endian::native == std::endian::big)) return bytes(data, size);
        for (int32_t i = 0; i + number <= size; i += number) {
            // Holds the largest number, a double of 8 bytes.
            uint8_t turned[8];
            std::reverse_copy(data + i, data + i + number, turned);
            bytes(turned, number);
        }
    }
    void put16(int32_t value) const {
        // Keeps the low 16 bits, so tags and counts up to 65535 come out right.
        const auto number = static_cast<uint16_t>(value);
        numbers(reinterpret_cast<const uint8_t*>(&number), 2, 2);
    }
    void put32(int32_t value) const { numbers(reinterpret_cast<const uint8_t*>(&value), 4, 4); }
};

// The one value with a structure of its own: 14 bytes of text, a count, and groups of a 16-bit and a 32-bit
// number.
void writePrintImageMatching(const TiffWriter& out, const uint8_t* data, int32_t size) {
    // The groups start at 16, behind the text and the 2-byte count. A value of 30 bytes has groups
    // at 16 and 22, and the 2 bytes left over at 28 are written unchanged.
    constexpr int32_t kText = 14, kGroups = 16, kGroup = 6;
    if (size < kGroups) return out.bytes(data, size);
    out.bytes(data, kText);
    out.numbers(data + kText, 2, 2);
    int32_t i = kGroups;
    for (; i + kGroup <= size; i += kGroup) {
        out.numbers(data + i, 2, 2);
        out.numbers(data + i + 2, 4, 4);
    }
    out.bytes(data + i, size - i);
}

void writeValue(const TiffWriter& out, const ExifData& entry) {
    const auto size = static_cast<int32_t>(entry.size);
    // By its type this value would pass as plain bytes, and the numbers inside it would keep the
    // machine's order.
    if (entry.tag == kTagPrintImageMatching && entry.type == kExifUndefined) {
        writePrintImageMatching(out, entry.data, size);
    } else {
        out.numbers(entry.data, size, exifNumberSize(entry.type));
    }
}

// What an entry that points to something else must hold; 0 for every other entry.
int32_t linkedOffset(const Sizes& sizes, int32_t ifd, uint32_t tag) {
    if (ifd == kIfd0 && tag == kTagExifIfd) return exifIfdOffset(sizes.of, kIfdExif);
    if (ifd == kIfd0 && tag == kTagGpsIfd) return exifIfdOffset(sizes.of, kIfdGps);
    if (ifd == kIfdExif && tag == kTagInteroperabilityIfd)
        return exifIfdOffset(sizes.of, kIfdInteroperability);
    // The thumbnail is expected directly behind the last IFD.
    if (ifd == kIfd1 && tag == kTagThumbnailOffset) return exifIfdOffset(sizes.of, kIfdCount);
    return 0;
}

// The tag may also have been given as a double, or without a value; the length has no place in those.
bool holdsThumbnailLength(const ExifData& entry) {
    return entry.tag == kTagThumbnailLength && entry.size > 0 && entry.size <= 4;
}

void writeInlineValue(const TiffWriter& out, const Sizes& sizes, ExifData* entry) {
    const int32_t ifd = entry->owner->index;
    // Noted before the value is written, so that Exif_updateSize can return to exactly this field.
    if (ifd == kIfd1 && holdsThumbnailLength(*entry)) entry->offset = out.stream->tell(out.stream->self);
    const int32_t offset = entry->size > 0 ? linkedOffset(sizes, ifd, entry->tag) : 0;
    // The computed offset takes the place of the stored value, which may be just the 0 that
    // Exif_setEntry put there.
    if (offset > 0) return out.put32(offset);
    writeValue(out, *entry);
    constexpr uint8_t kPadding[4] = {};
    // The field is always 4 bytes wide: a single short is followed by two zeros, and an entry
    // without a value by four.
    out.bytes(kPadding, 4 - static_cast<int32_t>(entry->size));
}

void writeIfd(const TiffWriter& out, const Sizes& sizes, const Exif* ifd, int32_t next) {
    // Long values start behind the 2-byte count, the entries and the 4-byte offset of the next
    // IFD. For a 0th IFD at 8 with 3 entries that is 8 + 6 + 36 = 50.
    int32_t valueOffset = exifIfdOffset(sizes.of, ifd->index) + 6 + 12 * ifd->count;
    out.put16(ifd->count);
    for (int32_t i = 0; i < ifd->count; ++i) {
        ExifData* entry = &ifd->entries[i];
        out.put16(static_cast<int32_t>(entry->tag));
        out.put16(static_cast<int32_t>(entry->type));
        out.put32(static_cast<int32_t>(entry->count));
        if (entry->size > 4) {
            out.put32(valueOffset);
            valueOffset += static_cast<int32_t>(entry->size);
        } else {
            writeInlineValue(out, sizes, entry);
        }
    }
    out.put32(next);
    // Must visit the long values in the same order as the loop above, which has already handed out
    // their offsets.
    for (int32_t i = 0; i < ifd->count; ++i) {
        if (ifd->entries[i].size > 4) writeValue(out, ifd->entries[i]);
    }
}

}  // namespace

Status ExifList_write(Exif* const* ifds, OStream* stream, int32_t bigEndian) {
    return ExifList_write2(ifds, stream, 0, bigEndian);
}

Status ExifList_write2(Exif* const* ifds, OStream* stream, int32_t extra, int32_t bigEndian) {
    Sizes sizes = {};
    for (int32_t i = 0; i < kIfdCount; ++i) sizes.of[i] = ifds[i] ? ifds[i]->ifdSize : 0;

    const uint16_t marker = 0xFFE1;
    // `extra` makes room in the length field for bytes that the caller puts behind the IFDs;
    // nothing is written for them here.
    const auto length = static_cast<uint16_t>(kExifHeaderBytes + exifIfdOffset(sizes.of, kIfdCount) + extra);
    OStream_write16BE(stream, &marker);
    OStream_write16BE(stream, &length);
    const TiffWriter out = {stream, bigEndian != 0};
    // The literal's own terminator supplies the second of the two zero bytes.
    out.bytes("Exif\0", 6);
    out.bytes(bigEndian ? "MM" : "II", 2);
    out.put16(42);
    out.put32(exifIfdOffset(sizes.of, kIfd0));

    for (int32_t i = 0; i < kIfdCount; ++i) {
        // The chain runs from the 0th IFD to the 1st alone; the others are reached through pointer
        // entries.
        const int32_t next = i == kIfd0 && sizes.of[kIfd1] > 0 ? exifIfdOffset(sizes.of, kIfd1) : 0;
        // The 0th IFD is written even when empty, because the header points to it, so its address
        // must not be null. Offsets go by each object's `index`, which has to agree with its place
        // in the list.
        if (i == kIfd0 || sizes.of[i] > 0) writeIfd(out, sizes, ifds[i], next);
    }
    return kOk;
}

Status Exif_updateSize(const Exif* ifds, OStream* stream, int32_t length, int32_t bigEndian) {
    constexpr int32_t kLengthPosition = 4;  // behind SOI and the segment's marker
    const int32_t position = stream->tell(stream->self);
    const auto segmentLength = static_cast<uint16_t>(length);
    stream->seek(stream->self, kLengthPosition);
    OStream_write16BE(stream, &segmentLength);

    const std::span entries(ifds[kIfd1].entries, ifds[kIfd1].count);
    // Without such an entry the segment's length field is the one thing updated.
    const auto entry = std::find_if(entries.begin(), entries.end(), holdsThumbnailLength);
    if (entry != entries.end()) {
        Sizes sizes;
        for (int32_t i = 0; i < kIfdCount; ++i) sizes.of[i] = ifds[i].ifdSize;
        stream->seek(stream->self, entry->offset);
        // What remains of the segment is the thumbnail. With 60 bytes in the 0th IFD and 48 in the
        // 1st, the IFDs end at 14 + 60 + 48 + 6 = 128, so a length of 5136 leaves 5000.
        TiffWriter{stream, bigEndian != 0}.put32(length - kExifHeaderBytes -
                                                 exifIfdOffset(sizes.of, kIfdCount));
    }
    // Returns to where the caller was, so that writing can go on behind the thumbnail.
    return stream->seek(stream->self, position);
}

}  // namespace KAV_ENGINE
