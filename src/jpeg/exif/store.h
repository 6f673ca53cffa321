// The EXIF data of one picture: five IFD objects of typed entries, read from and written as an APP1 segment.
#pragma once

#include <cstdint>

#include "core/engine.h"
#include "core/status.h"

namespace KAV_ENGINE {

struct Env;
struct Exif;
struct IStream;
struct OStream;

enum ExifIfd : int32_t { kIfd0, kIfdExif, kIfdInteroperability, kIfdGps, kIfd1, kIfdCount };

enum ExifDataType : uint32_t {
    kExifByte = 1,
    kExifAscii,
    kExifShort,
    kExifLong,
    kExifRational,
    kExifSbyte,
    kExifUndefined,
    kExifSshort,
    kExifSlong,
    kExifSrational,
    kExifFloat,
    kExifDouble,
};

constexpr uint32_t kTagStripOffsets = 273;
constexpr uint32_t kTagStripByteCounts = 279;
constexpr uint32_t kTagThumbnailOffset = 513;
constexpr uint32_t kTagThumbnailLength = 514;
constexpr uint32_t kTagExifIfd = 34665;
constexpr uint32_t kTagGpsIfd = 34853;
constexpr uint32_t kTagMakerNote = 37500;
constexpr uint32_t kTagInteroperabilityIfd = 40965;
constexpr uint32_t kTagPrintImageMatching = 50341;

constexpr int32_t kExifEntries = 64;      // slots of each IFD
constexpr int32_t kExifMaxBytes = 65536;  // no value, and no APP1 segment, reaches this

struct ExifData {
    uint32_t tag;
    uint32_t type;
    int32_t offset;  // of the value in the file that was read, or of tag 514's value in the stream written;
                     // else -1
    uint32_t count;
    uint32_t size;
    uint8_t* data;  // in host byte order; a text has a 0 behind it; null when the size is 0
    Exif* owner;
};

struct Exif {
    int32_t index;
    int32_t count;  // entries in use, always the first slots
    int32_t capacity;
    ExifData* entries;
    int32_t valueBytes;
    int32_t ifdSize;  // written size of entries and long values
    Env* env;
};

struct ExifThumbnailInfo {
    int32_t kind;  // 0 none, 1 uncompressed strips, 2 JPEG
    int32_t position;
    int32_t length;
};

// Bytes of one component; 0 for an unknown type.
int32_t ExifDataType_componentSize(uint32_t type) KAV_SYMBOL(ExifDataType_componentSize);

// Bytes that change their order between byte orders: a rational is two numbers.
int32_t exifNumberSize(uint32_t type);

constexpr int32_t exifLongValueBytes(uint32_t size) {
    return size > 4 ? static_cast<int32_t>(size) : 0;
}

// Offset, from the TIFF header on, at which an IFD is written when the IFDs have these `ifdSize`s; of
// kIfdCount, the first byte behind them all. An empty IFD takes no room, except for the 0th.
constexpr int32_t exifIfdOffset(const int32_t sizes[kIfdCount], int32_t index) {
    if (index == kIfd0) return 8;
    int32_t offset = 14 + sizes[kIfd0];
    for (int32_t i = 1; i < index; ++i) offset += sizes[i] > 0 ? sizes[i] + 6 : 0;
    return offset;
}
constexpr int32_t kExifHeaderBytes = 8;  // the segment's length field and identifier, before the TIFF header

Status construct_Exif(Exif* ifd, Env* env) KAV_SYMBOL(construct_Exif);
Status destruct_Exif(Exif* ifd) KAV_SYMBOL(destruct_Exif);
// Empties the object and gives it `capacity` free slots.
Status Exif_init(Exif* ifd, int32_t index, int32_t capacity) KAV_SYMBOL(Exif_init);
Status Exif_clear(Exif* ifd) KAV_SYMBOL(Exif_clear);
Status Exif_add(Exif* ifd) KAV_SYMBOL(Exif_add);
// Gives the slot a zeroed value of this type; tag 0, type 7 and count 0 clear it. An entry that cannot be
// made leaves the slot empty and the owner's totals without it.
Status ExifData_init(ExifData* entry, uint32_t tag, uint32_t type, uint32_t count) KAV_SYMBOL(ExifData_init);

// Index of the first entry with the tag; without one `count`, or kNotFound from findExistence.
int32_t Exif_find(const Exif* ifd, uint32_t tag) KAV_SYMBOL(Exif_find);
int32_t Exif_findExistence(const Exif* ifd, uint32_t tag) KAV_SYMBOL(Exif_findExistence);
// The value of a single LONG or SLONG, else -1.
int32_t Exif_getOffset(const Exif* ifd, uint32_t tag) KAV_SYMBOL(Exif_getOffset);
int32_t Exif_getOffsetAndDelPointerExif(Exif* ifd, uint32_t tag) KAV_SYMBOL(Exif_getOffsetAndDelPointerExif);
Status Exif_del(Exif* ifd, int32_t from, int32_t to) KAV_SYMBOL(Exif_del);

// `ifds` is the array of the five objects. Appends an entry, never replaces one, and adds the entries that
// link its IFD to the others. `data` holds `count` components in host byte order.
Status Exif_setEntry(Exif* ifds, int32_t index, uint32_t type, uint32_t tag, const void* data, int32_t count)
    KAV_SYMBOL(Exif_setEntry);
// Gives the first entry with the tag another value.
Status Exif_setReEntry(Exif* ifds, int32_t index, uint32_t type, uint32_t tag, const void* data,
                       int32_t count) KAV_SYMBOL(Exif_setReEntry);
// Position in the file at which the maker note's value will stand when it is longer than 4 bytes.
Status Exif_getMakerNoteOffset(const Exif* ifds, int32_t* position) KAV_SYMBOL(Exif_getMakerNoteOffset);

// Reads the APP1 payload of `length` bytes at which the stream stands. `ifds` is a list of five addresses;
// `byteOrder` receives 0 for little-endian, 1 for big-endian.
Status Exif_read(Exif* const* ifds, ExifThumbnailInfo* thumbnail, int32_t* byteOrder, IStream* stream,
                 int32_t length) KAV_SYMBOL(Exif_read);

// Writes the whole APP1 segment; `ifds` is a list of five addresses. `extra` bytes are added to its length
// field.
Status ExifList_write(Exif* const* ifds, OStream* stream, int32_t bigEndian) KAV_SYMBOL(ExifList_write);
Status ExifList_write2(Exif* const* ifds, OStream* stream, int32_t extra, int32_t bigEndian)
    KAV_SYMBOL(ExifList_write2);
// Once the thumbnail stands behind the segment that ExifList_write began right after SOI: writes the
// segment's final `length` and the thumbnail's length into it.
Status Exif_updateSize(const Exif* ifds, OStream* stream, int32_t length, int32_t bigEndian)
    KAV_SYMBOL(Exif_updateSize);

}  // namespace KAV_ENGINE
