// The baseline encoder: one picture, one MCU at a time, whole or in strips that clones write side by side.
//
// Order of calls: construct, init, begin, one header writer, writeMCU for every MCU, end; from init on again
// for the next picture.
#pragma once

#include "jpeg/encoder/huffman.h"
#include "jpeg/encoder/input.h"
#include "jpeg/exif/store.h"

namespace KAV_ENGINE {

struct JpegMap;

struct JpegEncComponent {
    int32_t h;
    int32_t v;
    int32_t table;
};

struct JpegEnc {
    Exif* ifds[kIfdCount];  // the EXIF segment is written when the first is set
    int32_t bigEndian;      // of the EXIF segment
    int32_t format;
    int32_t width;
    int32_t height;
    int32_t mcuWidth;
    int32_t mcuHeight;
    int32_t components;
    int32_t quality;
    OStream* stream;  // null before a header and after end
    int32_t startPosition;
    int32_t endPosition;
    JpegMap* map;
    int32_t headerWritten;
    int32_t mcuColumns;
    int32_t mcuRows;
    JpegEncComponent component[3];
    int32_t componentIds[3];
    int32_t dcSelectors[3];
    int32_t acSelectors[3];
    JpegHuffmanEnc huffman[4];  // DC luminance, DC chrominance, AC luminance, AC chrominance
    uint8_t zigzag[64];
    int32_t quantisation[2][64];
    int32_t divisors[2][64];
    JpegBitOStream bits;
    int16_t predictors[3];
    int16_t coefficients[64];
    uint8_t luma[4][64];  // the MCU's blocks: top left, top right, bottom left, bottom right
    uint8_t cb[64];
    uint8_t cr[64];
    JpegEncInput* input;
    int32_t appSegments;  // fetched through the callback when the header is written
    int32_t appSegmentBytes;
    int32_t writesAppSegments;  // 0: they are only fetched and counted
    int32_t restartInterval;
    Env* env;
};

Status construct_JpegEnc(JpegEnc* encoder, Env* env) KAV_SYMBOL(construct_JpegEnc);
Status destruct_JpegEnc(JpegEnc* encoder) KAV_SYMBOL(destruct_JpegEnc);
Status JpegEnc_init(JpegEnc* encoder) KAV_SYMBOL(JpegEnc_init);
// MCU sizes 8 or 16, 1 or 3 components, quality 1 to 256; a restart interval of 0 means none. One component
// always has MCUs of 8x8. kUnsupported for a format that cannot be encoded.
Status JpegEnc_begin(JpegEnc* encoder, int32_t format, int32_t width, int32_t height, int32_t mcuWidth,
                     int32_t mcuHeight, int32_t components, int32_t quality, int32_t restartInterval,
                     int32_t appSegments) KAV_SYMBOL(JpegEnc_begin);

// Header of the picture, up to its coded data. With headerWritten set it continues a stream that a
// thumbnail's header began. `map` may be null.
Status JpegEnc_header(JpegEnc* encoder, OStream* stream, JpegMap* map) KAV_SYMBOL(JpegEnc_header);
// The same with 0xEED8 for the start-of-image marker.
Status JpegEnc_headerCache(JpegEnc* encoder, OStream* stream, JpegMap* map) KAV_SYMBOL(JpegEnc_headerCache);
// SOI, the EXIF segment and, inside it, the thumbnail's header.
Status JpegEnc_headerWithThumb(JpegEnc* encoder, OStream* stream, JpegMap* map)
    KAV_SYMBOL(JpegEnc_headerWithThumb);
// The same without the outer SOI: without IFDs a thumbnail that is a file of its own.
Status JpegEnc_headerWithThumb2(JpegEnc* encoder, OStream* stream, JpegMap* map)
    KAV_SYMBOL(JpegEnc_headerWithThumb2);

Status JpegEnc_writeHeader(JpegEnc* encoder, OStream* stream, JpegMap* map, int32_t firstMarker)
    KAV_SYMBOL(JpegEnc_writeHeader);
Status JpegEnc_writeAppSegments(JpegEnc* encoder) KAV_SYMBOL(JpegEnc_writeAppSegments);
Status JpegEnc_writeDQT(JpegEnc* encoder) KAV_SYMBOL(JpegEnc_writeDQT);
Status JpegEnc_writeDHT(JpegEnc* encoder) KAV_SYMBOL(JpegEnc_writeDHT);
Status JpegEnc_writeDRI(JpegEnc* encoder) KAV_SYMBOL(JpegEnc_writeDRI);
Status JpegEnc_writeSOF0SOS(JpegEnc* encoder) KAV_SYMBOL(JpegEnc_writeSOF0SOS);

// (x, y) is the MCU's first pixel.
Status JpegEnc_writeMCU(JpegEnc* encoder, const Image* image, int32_t x, int32_t y)
    KAV_SYMBOL(JpegEnc_writeMCU);
// Codes quantised coefficients: one "INT32" image for each component, 64 values a block in natural order.
Status JpegEnc_writeMCUDCTCoeff(JpegEnc* encoder, const Image* coefficients, int32_t mcuColumn,
                                int32_t mcuRow) KAV_SYMBOL(JpegEnc_writeMCUDCTCoeff);
// Ends a strip with restart marker n; no further MCU follows on this encoder.
Status JpegEnc_writeRST(JpegEnc* encoder, int32_t n) KAV_SYMBOL(JpegEnc_writeRST);
// kBadStream when the stream lost bytes since its opening.
Status JpegEnc_end(JpegEnc* encoder) KAV_SYMBOL(JpegEnc_end);
int32_t JpegEnc_getWriteSize(const JpegEnc* encoder) KAV_SYMBOL(JpegEnc_getWriteSize);

// A second encoder of the same picture, for a strip of its own. It shares the code tables of `encoder`.
Status JpegEnc_makeJpegEncClone(JpegEnc* clone, const JpegEnc* encoder, OStream* stream)
    KAV_SYMBOL(JpegEnc_makeJpegEncClone);
Status JpegEnc_closeJpegEncClone(JpegEnc* clone) KAV_SYMBOL(JpegEnc_closeJpegEncClone);

}  // namespace KAV_ENGINE
