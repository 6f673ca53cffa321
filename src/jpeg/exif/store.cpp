/*
 * Keeps the entries of each IFD in a fixed array of slots and accounts for their size. A new entry
 * is made in two steps: ExifData_init fills the slot behind the last used one, and Exif_add then
 * counts it, so a failure in between leaves the entry out. ExifData_init and clearEntry keep the
 * owner's `valueBytes` and `ifdSize` in step with the slots. Exif_setEntry and Exif_setReEntry use
 * `ifdSize` to work out beforehand whether the written segment would stay within its limit.
 */
#include "jpeg/exif/store.h"

#include <algorithm>
#include <cstring>

#include "core/env.h"

namespace KAV_ENGINE {

namespace {

// A 2-byte tag, a 2-byte type, a 4-byte count and 4 bytes for the value or its offset.
constexpr int32_t kEntryBytes = 12;

// What a free slot holds, and so no entry can.
bool meansFree(uint32_t tag, uint32_t type, uint32_t count) {
    return tag == 0 && type == kExifUndefined && count == 0;
}

ExifData emptyEntry(Exif* owner) {
    return {0, kExifUndefined, -1, 0, 0, nullptr, owner};
}

void clearEntry(ExifData* entry) {
    Exif* owner = entry->owner;
    // A free slot has no share in the totals, so clearing it twice must not subtract anything.
    if (!meansFree(entry->tag, entry->type, entry->count)) {
        Heap2_free(&owner->env->heap, entry->data);
        owner->ifdSize -= kEntryBytes + exifLongValueBytes(entry->size);
        owner->valueBytes -= static_cast<int32_t>(entry->size);
    }
    *entry = emptyEntry(owner);
}

// The pointer entry that leads from one IFD to another.
struct Link {
    int32_t from;
    uint32_t tag;
};

// The links that an entry of this IFD needs, nearest first.
int32_t linksTo(int32_t index, Link links[2]) {
    // The interoperability IFD hangs below the Exif IFD, so it needs two links; the 0th and 1st
    // need none.
    switch (index) {
        case kIfdExif:
            links[0] = {kIfd0, kTagExifIfd};
            return 1;
        case kIfdGps:
            links[0] = {kIfd0, kTagGpsIfd};
            return 1;
        case kIfdInteroperability:
            links[0] = {kIfdExif, kTagInteroperabilityIfd};
            links[1] = {kIfd0, kTagExifIfd};
            return 2;
    }
    return 0;
}

bool holds(const Exif& ifd, uint32_t tag) {
    return Exif_find(&ifd, tag) < ifd.count;
}

// Appends without looking at the limits of the segment.
Status append(Exif* ifd, uint32_t type, uint32_t tag, const void* data, uint32_t count) {
    if (ifd->count >= ifd->capacity) return kInvalidArgument;
    ExifData* entry = &ifd->entries[ifd->count];
    const Status status = ExifData_init(entry, tag, type, count);
    if (status != kOk) return status;
    // The value is complete before Exif_add makes the entry visible to searches.
    if (entry->size > 0) std::memcpy(entry->data, data, entry->size);
    return Exif_add(ifd);
}

struct Sizes {
    int32_t of[kIfdCount];

    explicit Sizes(const Exif* ifds) {
        for (int32_t i = 0; i < kIfdCount; ++i) of[i] = ifds[i].ifdSize;
    }
    // Index kIfdCount gives the end of the last IFD. With 60 bytes in the 0th IFD and the others
    // empty that is 14 + 60 = 74, and the segment length is 82.
    bool fitSegment() const { return kExifHeaderBytes + exifIfdOffset(of, kIfdCount) < kExifMaxBytes; }
};

// The size of a new value, or -1 when the arguments make no entry.
int64_t valueSize(uint32_t tag, uint32_t type, const void* data, int32_t count) {
    const int32_t component = ExifDataType_componentSize(type);
    // A null `data` is accepted for a count of 0, which makes an entry without a value.
    if (component == 0 || count < 0 || (count > 0 && !data) || meansFree(tag, type, count)) return -1;
    return int64_t{count} * component;
}

}  // namespace

int32_t ExifDataType_componentSize(uint32_t type) {
    // Indexed by ExifDataType; 0 is not a type and so has no size.
    constexpr uint8_t kSizes[] = {0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8};
    return type < sizeof kSizes ? kSizes[type] : 0;
}

int32_t exifNumberSize(uint32_t type) {
    return type == kExifRational || type == kExifSrational ? 4 : ExifDataType_componentSize(type);
}

Status construct_Exif(Exif* ifd, Env* env) {
    *ifd = {};
    ifd->env = env;
    return kOk;
}

Status destruct_Exif(Exif* ifd) {
    return Exif_init(ifd, 0, 0);
}

Status Exif_init(Exif* ifd, int32_t index, int32_t capacity) {
    if (capacity < 0) return kInvalidArgument;
    // The values must go before the array, since clearEntry finds them through its slots. Every
    // slot also keeps the address of `ifd` as its owner, so the object must stay where it is while
    // it has slots.
    Exif_clear(ifd);
    Heap2_free(&ifd->env->heap, ifd->entries);
    *ifd = {.index = index,
            .count = 0,
            .capacity = 0,
            .entries = nullptr,
            .valueBytes = 0,
            .ifdSize = 0,
            .env = ifd->env};
    if (capacity == 0) return kOk;

    HeapBlock<ExifData> entries(&ifd->env->heap, capacity);
    // The object is already reset here, so running out of memory leaves it empty with no capacity.
    if (!entries) return kOutOfMemory;
    std::fill_n(entries.get(), capacity, emptyEntry(ifd));
    ifd->entries = entries.release();
    ifd->capacity = capacity;
    return kOk;
}

Status Exif_clear(Exif* ifd) {
    // Runs over the whole capacity, not just `count`, because a slot may have been filled and not
    // yet counted.
    for (int32_t i = 0; i < ifd->capacity; ++i) clearEntry(&ifd->entries[i]);
    ifd->count = 0;
    return kOk;
}

Status Exif_add(Exif* ifd) {
    if (ifd->count >= ifd->capacity) return kInvalidState;
    ++ifd->count;
    return kOk;
}

Status ExifData_init(ExifData* entry, uint32_t tag, uint32_t type, uint32_t count) {
    const int32_t component = ExifDataType_componentSize(type);
    if (component == 0) return kInvalidArgument;
    if (meansFree(tag, type, count)) {
        clearEntry(entry);
        return kOk;
    }
    Exif* owner = entry->owner;
    const int64_t size = int64_t{count} * component;
    // The value being replaced does not count against the limit: with 60000 bytes in total and
    // 50000 in this slot, a new value of 40000 is measured as 10000 + 40000.
    const int64_t othersBytes = owner->valueBytes - static_cast<int64_t>(entry->size);
    if (size >= kExifMaxBytes || othersBytes + size >= kExifMaxBytes) return kBadStream;

    uint8_t* data = nullptr;
    if (size > 0) {
        const int64_t room = type == kExifAscii ? size + 1 : size;  // some cameras write no terminator
        if (!allocateArray(&data, &owner->env->heap, room)) return kOutOfMemory;
        std::memset(data, 0, room);
    }
    // The old value is given up once the new buffer exists, so a failure above leaves the slot and
    // the totals unchanged.
    clearEntry(entry);
    *entry = {tag, type, -1, count, static_cast<uint32_t>(size), data, owner};
    owner->valueBytes += static_cast<int32_t>(size);
    owner->ifdSize += kEntryBytes + exifLongValueBytes(entry->size);
    return kOk;
}

int32_t Exif_find(const Exif* ifd, uint32_t tag) {
    int32_t i = 0;
    while (i < ifd->count && ifd->entries[i].tag != tag) ++i;
    return i;
}

int32_t Exif_findExistence(const Exif* ifd, uint32_t tag) {
    const int32_t index = Exif_find(ifd, tag);
    return index < ifd->count ? index : kNotFound;
}

int32_t Exif_getOffset(const Exif* ifd, uint32_t tag) {
    const int32_t index = Exif_find(ifd, tag);
    if (index == ifd->count) return -1;
    const ExifData& entry = ifd->entries[index];
    // A single LONG or SLONG is 4 bytes, which the copy below relies on. A LONG of 2^31 or more
    // comes out negative.
    if ((entry.type != kExifLong && entry.type != kExifSlong) || entry.count != 1) return -1;
    int32_t value;
    std::memcpy(&value, entry.data, sizeof value);
    return value;
}

int32_t Exif_getOffsetAndDelPointerExif(Exif* ifd, uint32_t tag) {
    // The value is read before the entry is deleted. An entry with an unsuitable type or count is
    // deleted as well, though the result is then -1.
    const int32_t value = Exif_getOffset(ifd, tag), index = Exif_find(ifd, tag);
    if (index < ifd->count) Exif_del(ifd, index, index + 1);
    return value;
}

// Deletes the half-open range from `from` up to but not including `to`, after clamping it to the
// used slots.
Status Exif_del(Exif* ifd, int32_t from, int32_t to) {
    from = std::max(from, 0);
    to = std::min(to, ifd->count);
    if (from >= to) return kOk;
    std::for_each(ifd->entries + from, ifd->entries + to, [](ExifData& entry) { clearEntry(&entry); });
    // Moves the cleared slots behind the used ones without losing any: deleting 1 to 3 from A B C
    // D E gives A D E and two free slots. Indexes and entry pointers from `from` on no longer name
    // the same entries.
    std::rotate(ifd->entries + from, ifd->entries + to, ifd->entries + ifd->count);
    ifd->count -= to - from;
    return kOk;
}

Status Exif_setEntry(Exif* ifds, int32_t index, uint32_t type, uint32_t tag, const void* data,
                     int32_t count) {
    const int64_t size = valueSize(tag, type, data, count);
    if (size < 0 || size >= kExifMaxBytes) return kInvalidArgument;

    // The whole set of entries must fit before the first is made.
    Sizes sizes(ifds);
    // From here on `sizes` foretells the state after the call. A first interoperability entry may
    // add 12 bytes each to the Exif and 0th IFDs for the links, besides its own size.
    sizes.of[index] += kEntryBytes + exifLongValueBytes(static_cast<uint32_t>(size));
    if (ifds[index].count >= ifds[index].capacity) return kInvalidArgument;
    Link links[2];
    const int32_t linkCount = linksTo(index, links);
    for (int32_t i = 0; i < linkCount; ++i) {
        const Exif& from = ifds[links[i].from];
        if (holds(from, links[i].tag)) continue;
        if (from.count >= from.capacity) return kInvalidArgument;
        sizes.of[links[i].from] += kEntryBytes;
    }
    if (!sizes.fitSegment()) return kInvalidArgument;

    Status status = append(&ifds[index], type, tag, data, static_cast<uint32_t>(count));
    // A link's offset depends on the final sizes of the IFDs, so ExifList_write2 works it out and
    // writes it in place of this 0.
    constexpr uint32_t kWrittenLater = 0;
    for (int32_t i = 0; i < linkCount && status == kOk; ++i) {
        Exif* from = &ifds[links[i].from];
        if (!holds(*from, links[i].tag)) status = append(from, kExifLong, links[i].tag, &kWrittenLater, 1);
    }
    return status;
}

Status Exif_setReEntry(Exif* ifds, int32_t index, uint32_t type, uint32_t tag, const void* data,
                       int32_t count) {
    Exif* ifd = &ifds[index];
    const int64_t size = valueSize(tag, type, data, count);
    if (size < 0 || size >= kExifMaxBytes || !holds(*ifd, tag)) return kInvalidArgument;
    ExifData* entry = &ifd->entries[Exif_find(ifd, tag)];
    Sizes sizes(ifds);
    // The entry itself stays, so just its long value matters: going from 4 to 10 bytes adds 10,
    // from 10 to 12 adds 2, and from 10 to 4 takes 10 away.
    sizes.of[index] += exifLongValueBytes(static_cast<uint32_t>(size)) - exifLongValueBytes(entry->size);
    if (!sizes.fitSegment()) return kInvalidArgument;

    const Status status = ExifData_init(entry, tag, type, static_cast<uint32_t>(count));
    if (status == kOk && size > 0) std::memcpy(entry->data, data, size);
    return status;
}

// Finds the end of the Exif IFD and steps back over the maker note and the long values behind it.
// A note of 100 bytes followed by a value of 20 starts 120 bytes before the end. The 12 bytes in
// front are SOI, marker, length field and identifier.
Status Exif_getMakerNoteOffset(const Exif* ifds, int32_t* position) {
    const Exif& exif = ifds[kIfdExif];
    const int32_t size0 = ifds[kIfd0].ifdSize;
    *position = 12 + (size0 > 0 ? size0 + 14 : 8) + (exif.ifdSize > 0 ? exif.ifdSize + 6 : 0);
    // The IFD ends with its long values, in the order of the entries.
    for (int32_t i = Exif_find(&exif, kTagMakerNote); i < exif.count; ++i) {
        *position -= exifLongValueBytes(exif.entries[i].size);
    }
    return kOk;
}

}  // namespace KAV_ENGINE
