// The segments before the coded data.
#include <cstring>

#include "core/env.h"
#include "jpeg/decoder/map.h"
#include "jpeg/encoder/encoder.h"

namespace KAV_ENGINE {

namespace {

constexpr uint16_t kStartOfImage = 0xFFD8;
constexpr uint16_t kStoredHeader = 0xEED8;
constexpr int32_t kMostAppSegmentBytes = 65537;  // a marker and the longest segment
constexpr int32_t kMapScans = 16, kMapMcusPerGroup = 16;

void write16(const JpegEnc* encoder, int32_t value) {
    const auto number = static_cast<uint16_t>(value);
    OStream_write16BE(encoder->stream, &number);
}

void writeBytes(const JpegEnc* encoder, const uint8_t* bytes, int32_t count) {
    encoder->stream->write(encoder->stream->self, bytes, count);
}

void write8(const JpegEnc* encoder, int32_t value) {
    const auto byte = static_cast<uint8_t>(value);
    writeBytes(encoder, &byte, 1);
}

int32_t tableCount(const JpegEnc* encoder) {
    return encoder->components == 1 ? 1 : 2;
}

void bindStream(JpegEnc* encoder, OStream* stream, JpegMap* map) {
    encoder->stream = stream;
    encoder->startPosition = stream->tell(stream->self);
    encoder->map = map;
    JpegHuffmanEnc_startLuminanceDC(&encoder->huffman[0]);
    JpegHuffmanEnc_startLuminanceAC(&encoder->huffman[2]);
    if (encoder->components > 1) {
        JpegHuffmanEnc_startChrominanceDC(&encoder->huffman[1]);
        JpegHuffmanEnc_startChrominanceAC(&encoder->huffman[3]);
    }
}

void writeExif(const JpegEnc* encoder) {
    if (encoder->ifds[0]) ExifList_write(encoder->ifds, encoder->stream, encoder->bigEndian);
}

Status writeThumbnailHeader(JpegEnc* encoder, OStream* stream, JpegMap* map, bool outerStart) {
    bindStream(encoder, stream, map);
    if (outerStart) write16(encoder, kStartOfImage);
    writeExif(encoder);
    write16(encoder, kStartOfImage);
    JpegEnc_writeDQT(encoder);
    JpegEnc_writeDHT(encoder);
    JpegEnc_writeSOF0SOS(encoder);
    JpegBitOStream_open(&encoder->bits, stream);
    encoder->headerWritten = 1;
    return kOk;
}

void writeHuffmanTable(const JpegEnc* encoder, const JpegHuffmanEnc& table, int32_t classAndId) {
    uint8_t bits[16], values[256];
    JpegHuffmanEnc_getHuffmanTable(&table, bits, values);
    write8(encoder, classAndId);
    writeBytes(encoder, bits, sizeof bits);
    writeBytes(encoder, values, table.symbolCount);
}

}  // namespace

Status JpegEnc_header(JpegEnc* encoder, OStream* stream, JpegMap* map) {
    return JpegEnc_writeHeader(encoder, stream, map, kStartOfImage);
}

Status JpegEnc_headerCache(JpegEnc* encoder, OStream* stream, JpegMap* map) {
    return JpegEnc_writeHeader(encoder, stream, map, kStoredHeader);
}

Status JpegEnc_headerWithThumb(JpegEnc* encoder, OStream* stream, JpegMap* map) {
    return writeThumbnailHeader(encoder, stream, map, true);
}

Status JpegEnc_headerWithThumb2(JpegEnc* encoder, OStream* stream, JpegMap* map) {
    return writeThumbnailHeader(encoder, stream, map, false);
}

Status JpegEnc_writeHeader(JpegEnc* encoder, OStream* stream, JpegMap* map, int32_t firstMarker) {
    bindStream(encoder, stream, map);
    Status status = kOk;
    if (map) {
        JpegMap_init(map, encoder->width, encoder->height, encoder->mcuWidth, encoder->mcuHeight,
                     encoder->components);
        status |= JpegMap_allocScanPos(map, kMapScans);
    }
    if (!encoder->headerWritten) {
        write16(encoder, firstMarker);
        writeExif(encoder);
    }
    status |= JpegEnc_writeAppSegments(encoder);
    JpegEnc_writeDQT(encoder);
    JpegEnc_writeDHT(encoder);
    JpegEnc_writeDRI(encoder);
    JpegEnc_writeSOF0SOS(encoder);
    JpegBitOStream_open(&encoder->bits, stream);
    if (map) {
        status |= JpegMap_allocMCUGroup(map, kMapMcusPerGroup);
        JpegMap_begin(map, nullptr);
    }
    encoder->headerWritten = 1;
    return status;
}

Status JpegEnc_writeAppSegments(JpegEnc* encoder) {
    if (encoder->appSegments <= 0) return kOk;
    const kavori_JpegRovel_Callback& callbacks = encoder->env->extra;
    if (!callbacks.getAppSegmentData) return kInvalidState;
    HeapBlock<uint8_t> segment(&encoder->env->heap, kMostAppSegmentBytes);
    if (!segment) return kOutOfMemory;

    Status status = kOk;
    encoder->appSegmentBytes = 0;
    for (int32_t i = 0; i < encoder->appSegments; ++i) {
        int32_t size = kMostAppSegmentBytes;
        Status result = callbacks.getAppSegmentData(callbacks.userContext, segment.get(), &size, i);
        if (result == kOk && (size < 0 || size > kMostAppSegmentBytes)) result = kInvalidArgument;
        status |= result;
        if (result != kOk) continue;
        encoder->appSegmentBytes += size;
        if (encoder->writesAppSegments) writeBytes(encoder, segment.get(), size);
    }
    return status;
}

Status JpegEnc_writeDQT(JpegEnc* encoder) {
    write16(encoder, 0xFFDB);
    write16(encoder, 2 + 65 * tableCount(encoder));
    for (int32_t table = 0; table < tableCount(encoder); ++table) {
        uint8_t values[64];
        for (int32_t k = 0; k < 64; ++k) {
            values[k] = static_cast<uint8_t>(encoder->quantisation[table][encoder->zigzag[k]]);
        }
        write8(encoder, table);
        writeBytes(encoder, values, sizeof values);
    }
    return kOk;
}

Status JpegEnc_writeDHT(JpegEnc* encoder) {
    const JpegHuffmanEnc *dc = encoder->huffman, *ac = encoder->huffman + 2;
    int32_t length = 2;
    for (int32_t i = 0; i < tableCount(encoder); ++i)
        length += 17 + dc[i].symbolCount + 17 + ac[i].symbolCount;
    write16(encoder, 0xFFC4);
    write16(encoder, length);
    for (int32_t i = 0; i < tableCount(encoder); ++i) {
        writeHuffmanTable(encoder, dc[i], i);
        writeHuffmanTable(encoder, ac[i], 0x10 + i);
    }
    return kOk;
}

Status JpegEnc_writeDRI(JpegEnc* encoder) {
    if (encoder->restartInterval == 0) return kOk;
    write16(encoder, 0xFFDD);
    write16(encoder, 4);
    write16(encoder, encoder->restartInterval);
    return kOk;
}

Status JpegEnc_writeSOF0SOS(JpegEnc* encoder) {
    write16(encoder, 0xFFC0);
    write16(encoder, 8 + 3 * encoder->components);
    write8(encoder, 8);  // bits a sample
    write16(encoder, encoder->height);
    write16(encoder, encoder->width);
    write8(encoder, encoder->components);
    for (int32_t i = 0; i < encoder->components; ++i) {
        const JpegEncComponent& component = encoder->component[i];
        write8(encoder, encoder->componentIds[i]);
        write8(encoder, component.h << 4 | component.v);
        write8(encoder, component.table);
    }

    if (encoder->map) JpegMap_addScanPos(encoder->map, encoder->stream->tell(encoder->stream->self));
    write16(encoder, 0xFFDA);
    write16(encoder, 6 + 2 * encoder->components);
    write8(encoder, encoder->components);
    for (int32_t i = 0; i < encoder->components; ++i) {
        write8(encoder, encoder->componentIds[i]);
        write8(encoder, encoder->dcSelectors[i] << 4 | encoder->acSelectors[i]);
    }
    write8(encoder, 0);  // all 64 coefficients,
    write8(encoder, 63);
    write8(encoder, 0);  // with all their bits
    return kOk;
}

}  // namespace KAV_ENGINE
