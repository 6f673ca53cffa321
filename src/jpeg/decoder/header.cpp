// Reads the markers and segments of a stream into a decoder.
#include <algorithm>

#include "core/env.h"
#include "jpeg/decoder/decoder.h"
#include "jpeg/streams/streams.h"

namespace KAV_ENGINE {

namespace {

// JpegDec_readMarker puts the FF back in front of the byte it reads, so these stand for whole
// two-byte markers. kApp0 to kApp15 are the ends of a range of sixteen.
enum Marker : uint32_t {
    kSof0 = 0xFFC0,
    kSof1 = 0xFFC1,
    kSof2 = 0xFFC2,
    kDht = 0xFFC4,
    kEoi = 0xFFD9,
    kSos = 0xFFDA,
    kDqt = 0xFFDB,
    kDri = 0xFFDD,
    kApp0 = 0xFFE0,
    kApp1 = 0xFFE1,
    kApp15 = 0xFFEF,
    kCom = 0xFFFE,
};

// Bounds the hunt for the start marker in input that is no JPEG. A probe takes one byte, or two
// when the first may be the lead.
constexpr int32_t kSoiProbes = 1024;

int32_t tell(const JpegDec* dec) {
    return dec->stream->tell(dec->stream->self);
}

// Takes 64 bits because callers add a length to a position; a sum beyond INT32_MAX is clamped
// instead of wrapping to a negative position.
void seek(const JpegDec* dec, int64_t position) {
    dec->stream->seek(dec->stream->self, static_cast<int32_t>(std::min<int64_t>(position, INT32_MAX)));
}

// A short read counts as failure, so a caller that gets true has the whole buffer filled.
bool read(const JpegDec* dec, uint8_t* bytes, int32_t count) {
    return dec->stream->read(dec->stream->self, bytes, count) == count;
}

bool readByte(const JpegDec* dec, uint8_t* byte) {
    return read(dec, byte, 1);
}

int32_t bigEndian16(const uint8_t* bytes) {
    return bytes[0] << 8 | bytes[1];
}

// The bytes of a segment behind its length field.
bool readLength(const JpegDec* dec, int32_t* length) {
    uint8_t bytes[2];
    if (!read(dec, bytes, 2)) return false;
    *length = bigEndian16(bytes) - 2;
    // The field counts its own two bytes: a stored 2 is an empty segment, while 0 and 1 come out
    // negative and are refused.
    return *length >= 0;
}

Status readRestartInterval(JpegDec* dec) {
    int32_t length;
    uint8_t interval[2];
    if (!readLength(dec, &length) || length != 2 || !read(dec, interval, 2)) return kBadStream;
    dec->picture.restartInterval = bigEndian16(interval);
    return kOk;
}

// Segments met after the frame header are passed but not listed, because headerParsed is set by
// then. A later APP0 replaces the offset and length of an earlier one.
Status readAppSegment(JpegDec* dec, uint32_t marker) {
    const int32_t n = marker - kApp0;
    if (!dec->headerParsed && dec->appSegmentCount < kMaxAppSegments) {
        // The two marker bytes are read already, so with the stream at 22 the entry points at the
        // marker's FF, at 20.
        dec->appSegments[dec->appSegmentCount++] = {static_cast<uint32_t>(tell(dec) - 2), 0,
                                                    static_cast<uint16_t>(n)};
        ++dec->appSegmentCountByN[n];
    }
    int32_t length;
    if (!readLength(dec, &length)) return kBadStream;
    const int32_t start = tell(dec);
    if (marker == kApp0) {
        dec->app0Offset = start;
        dec->app0Length = length;
    }
    if (marker == kApp1 && dec->exifIfd[0]) {
        // The picture can be decoded without its EXIF data.
        Exif_read(dec->exifIfd, &dec->exifThumbnail, &dec->tiffByteOrder, dec->stream, length);
    }
    // Counted from `start` and not from the present position, since Exif_read may leave the stream
    // elsewhere in the segment.
    seek(dec, int64_t{start} + length);
    return kOk;
}

Status skipSegment(JpegDec* dec) {
    int32_t length;
    if (!readLength(dec, &length)) return kBadStream;
    seek(dec, int64_t{tell(dec)} + length);
    return kOk;
}

// `lead` is what may stand in place of the FF of the start marker.
Status readHeader(JpegDec* dec, IStream* stream, uint8_t lead) {
    JpegDec_resetHeader(dec);
    if (!stream) return kInvalidArgument;
    dec->stream = stream;
    for (int32_t probe = 0; probe < kSoiProbes; ++probe) {
        uint8_t byte;
        if (!readByte(dec, &byte)) return kBadStream;
        if (byte != 0xFF && byte != lead) continue;
        if (!readByte(dec, &byte)) return kBadStream;
        if (byte != 0xD8) continue;
        const Status status = JpegDec_readFrameHeader(dec);
        dec->headerParsed = !failed(status);
        return status;
    }
    return kBadStream;
}

// Identifiers must be distinct and follow each other from the smallest.
bool areConsecutive(const JpegDecPicture& picture) {
    for (int32_t i = 0; i < picture.componentCount; ++i) {
        const int32_t id = picture.firstComponentId + i;
        // The components were zeroed by JpegDec_resetHeader and accepted factors are never 0, so v
        // == 0 means that the frame did not name this identifier. Duplicates fail the same way: 1,
        // 1, 2 looks for 1, 2, 3 and finds 3 empty.
        if (id > 3 || picture.components[id].v == 0) return false;
    }
    return true;
}

bool isSamplingFactor(int32_t factor) {
    return factor == 1 || factor == 2 || factor == 4;
}

// Rounds up to whole MCUs: with maxH 2 and a width of 100 an MCU is 16 wide and a row has 99 / 16
// + 1 = 7. Width and height must be at least 1, which the caller has checked.
void layOutMcus(JpegDecPicture* picture, int32_t maxH, int32_t maxV) {
    picture->mcuWidth = 8 * maxH;
    picture->mcuHeight = 8 * maxV;
    picture->mcusPerRow = (picture->width - 1) / picture->mcuWidth + 1;
    picture->mcuRows = (picture->height - 1) / picture->mcuHeight + 1;
    picture->blocksPerMcu = 0;
    for (int32_t i = 0; i < picture->componentCount; ++i) {
        const JpegDecComponent& component = picture->components[picture->firstComponentId + i];
        // A running total: factors of 2x2, 1x1 and 1x1 put the first blocks at 0, 4 and 5 and make
        // 6 blocks per MCU.
        picture->firstBlock[i] = picture->blocksPerMcu;
        picture->blocksPerMcu += component.h * component.v;
    }
}

}  // namespace

// Clears the picture's table pointers together with the slot count, since the next picture fills
// the same slots again. The list of APP segments is left alone; JpegDec_header empties it.
Status JpegDec_resetHeader(JpegDec* dec) {
    dec->stream = nullptr;
    dec->headerParsed = 0;
    dec->exifThumbnail = {};
    dec->app0Offset = 0;
    dec->app0Length = 0;
    dec->picture = {};
    dec->picture.frameMode = kSequentialFrame;
    dec->huffmanSlotsUsed = 0;
    return kOk;
}

Status JpegDec_header(JpegDec* dec, IStream* stream) {
    dec->appSegmentCount = 0;
    std::fill_n(dec->appSegmentCountByN, 16, 0);
    return readHeader(dec, stream, 0xFF);
}

// Accepts EE D8 as well as FF D8 as the start. APP segments listed before stay, and new ones go
// behind them.
Status JpegDec_headerCache(JpegDec* dec, IStream* stream) {
    return readHeader(dec, stream, 0xEE);
}

// Handles table and application segments on the way and returns at a frame, scan or end marker,
// with the stream just behind its two bytes. The segment of a returned marker is left to the
// caller.
Status JpegDec_readMarker(JpegDec* dec, uint32_t* marker) {
    while (true) {
        uint8_t byte;
        do {
            if (!readByte(dec, &byte)) return kBadStream;
        } while (byte != 0xFF);
        do {
            if (!readByte(dec, &byte)) return kBadStream;
        } while (byte == 0xFF || byte == 0);
        *marker = 0xFF00u | byte;

        Status status = kOk;
        switch (*marker) {
            case kSof0:
            case kSof1:
            case kSof2:
            case kSos:
            case kEoi:
                return kOk;
            case kDht:
                status = JpegDec_readDHT(dec);
                break;
            case kDqt:
                status = JpegDec_readDQT(dec);
                break;
            case kDri:
                status = readRestartInterval(dec);
                break;
            case kCom:
                status = skipSegment(dec);
                break;
            default:
                // Restart markers also end up here; they have no segment, so the search for the
                // next FF simply goes on.
                if (*marker >= kApp0 && *marker <= kApp15) status = readAppSegment(dec, *marker);
        }
        if (failed(status)) return status;
    }
}

// One segment may hold several tables, each a kind byte with 64 or 128 bytes of steps: 130 bytes
// are two 8-bit tables of 65.
Status JpegDec_readDQT(JpegDec* dec) {
    int32_t remaining;
    if (!readLength(dec, &remaining)) return kBadStream;
    do {
        uint8_t kind;
        uint8_t steps[128];
        if (!readByte(dec, &kind)) return kBadStream;
        const int32_t table = kind & 15;
        const int32_t bytes = kind & 0x10 ? 128 : 64;
        if (table > 3 || !read(dec, steps, bytes)) return kBadStream;
        for (int32_t k = 0; k < 64; ++k) {
            // Steps arrive in zigzag order but are stored by position in the block, after
            // `dequantiser` has converted them for that position.
            const uint32_t step = bytes == 128 ? bigEndian16(steps + 2 * k) : steps[k];
            const int32_t position = dec->zigzag[k];
            dec->picture.quantTables[table][position] = dequantiser(position, step);
        }
        remaining -= 1 + bytes;
    } while (remaining > 0);
    return kOk;
}

Status JpegDec_readDHT(JpegDec* dec) {
    int32_t length;
    if (!readLength(dec, &length)) return kBadStream;
    const int64_t end = int64_t{tell(dec)} + length;
    while (tell(dec) < end) {
        uint8_t kind;
        uint8_t counts[16];
        uint8_t symbols[256];
        if (dec->huffmanSlotsUsed >= dec->huffmanSlotCount) return kBadStream;
        if (!readByte(dec, &kind) || !read(dec, counts, 16)) return kBadStream;
        int32_t symbolCount = 0;
        for (const uint8_t count : counts) symbolCount += count;
        // Sixteen counts of up to 255 can add up to far more than `symbols` holds, so the sum is
        // checked before the read.
        if (symbolCount > 256 || !read(dec, symbols, symbolCount)) return kBadStream;

        // A table that is redefined gets a new slot: earlier scans go on with the old one.
        JpegHuffmanDec* table = &dec->huffmanSlots[dec->huffmanSlotsUsed++];
        const Status status = JpegHuffmanDec_init(table, counts, symbols);
        if (failed(status)) return status;
        (kind & 0x10 ? dec->picture.acTables : dec->picture.dcTables)[kind & 3] = table;
    }
    return kOk;
}

// Leaves the stream behind the frame header, ready for JpegDec_readScanHeader. Tables that precede
// the frame are stored by JpegDec_readMarker.
Status JpegDec_readFrameHeader(JpegDec* dec) {
    uint32_t marker;
    const Status status = JpegDec_readMarker(dec, &marker);
    if (failed(status)) return status;
    // JpegDec_readMarker returns no other markers than these two and the three frame markers, so a
    // frame follows from here.
    if (marker == kSos || marker == kEoi) return kBadStream;
    JpegDecPicture& picture = dec->picture;
    picture.frameMode = marker == kSof2 ? kProgressiveFrame : kSequentialFrame;

    uint8_t frame[8];  // length, precision, height, width, number of components
    if (!read(dec, frame, sizeof(frame)) || frame[2] != 8) return kBadStream;
    picture.height = bigEndian16(frame + 3);
    picture.width = bigEndian16(frame + 5);
    if (picture.width < 1 || picture.height < 1) return kBadStream;
    if (frame[7] != 1 && frame[7] != 3) {
        // Tells an unsupported number of components, such as the 4 of CMYK, from plain damage;
        // both return kBadStream.
        dec->errorStatus = kBadComponentCount;
        return kBadStream;
    }
    picture.componentCount = frame[7];
    // Above any identifier a byte can hold, so the first std::min below replaces it.
    picture.firstComponentId = 256;
    int32_t maxH = 1;
    int32_t maxV = 1;
    for (int32_t i = 0; i < picture.componentCount; ++i) {
        uint8_t entry[3];  // identifier, sampling factors, quantisation table
        // Both values are used as indexes later, so they are limited to 0 to 3 before anything is
        // stored.
        if (!read(dec, entry, sizeof(entry)) || entry[0] > 3 || entry[2] > 3) return kBadStream;
        JpegDecComponent component = {entry[1] >> 4, entry[1] & 15, entry[2]};
        // The sampling factors of a single component mean nothing.
        if (picture.componentCount == 1) component.h = component.v = 1;
        if (!isSamplingFactor(component.h) || !isSamplingFactor(component.v)) return kBadStream;
        picture.components[entry[0]] = component;
        picture.firstComponentId = std::min<int32_t>(picture.firstComponentId, entry[0]);
        maxH = std::max(maxH, component.h);
        maxV = std::max(maxV, component.v);
    }
    // The product limits an MCU to 32x8, 16x16 or 8x32 pixels; 4 by 2 is refused.
    if (!areConsecutive(picture) || maxH * maxV > 4) return kBadStream;
    layOutMcus(&picture, maxH, maxV);
    return kOk;
}

// Adds one scan to `scans`. At the end marker it returns kOk with scanCount unchanged, which is
// how a caller can tell that no scan was added.
Status JpegDec_readScanHeader(JpegDec* dec) {
    uint32_t marker;
    const Status status = JpegDec_readMarker(dec, &marker);
    if (failed(status)) return status;
    if (marker == kEoi) return dec->scanCount > 0 ? kOk : kBadStream;
    if (marker != kSos || dec->scanCount >= dec->scanCapacity) return kBadStream;

    int32_t length;
    uint8_t count;
    if (!readLength(dec, &length) || !readByte(dec, &count)) return kBadStream;
    if (count < 1 || count > 3) {
        dec->errorStatus = kBadComponentCount;
        return kBadStream;
    }
    // One byte for the count, two for each component and three for the band: 10 for three
    // components.
    if (length != 2 * count + 4) return kBadStream;
    JpegScanHeader header = {};
    header.componentCount = count;
    for (int32_t i = 0; i < count; ++i) {
        uint8_t entry[2];
        if (!read(dec, entry, sizeof(entry)) || entry[0] > 3) return kBadStream;
        header.ids[i] = entry[0];
        header.dcTables[i] = entry[1] >> 4 & 3;
        header.acTables[i] = entry[1] & 3;
    }
    uint8_t band[3];
    if (!read(dec, band, sizeof(band))) return kBadStream;
    // The first scan is made to start at coefficient 0, whatever the stream says, so the
    // progressive decoder takes the branch that clears the block.
    header.firstCoefficient = dec->scanCount == 0 ? 0 : band[0] & 63;
    header.lastCoefficient = band[1] & 63;
    header.previousShift = band[2] >> 4;
    header.shift = band[2] & 15;
    if (header.lastCoefficient < header.firstCoefficient) return kBadStream;

    const Status prepared = JpegScanDec_init(&dec->scans[dec->scanCount], &header, dec);
    if (failed(prepared)) return prepared;
    // Counted only once it is prepared, so a scan that fails leaves scanCount as it was.
    ++dec->scanCount;
    return kOk;
}

}  // namespace KAV_ENGINE
