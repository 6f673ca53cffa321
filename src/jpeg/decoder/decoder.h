// The JPEG decoder: reads a stream's headers, then decodes it MCU by MCU into an image or into coefficients.
//
//   JpegDec_init(dec, 16, 16);
//   JpegDec_header(dec, stream);         // the picture's size is known
//   JpegDec_moveToScanHead(dec);
//   JpegDec_begin(dec, kRgb888, 0, 0);   // may be repeated until the first MCU is read
//   JpegDec_read(dec, image, 0, 0);
//   JpegDec_end(dec);
//
// A picture whose coefficients are spread over several scans is decoded one MCU row of coefficients at a
// time, all scans side by side, so the memory needed grows with the picture's width only.
#pragma once

#include <cstdint>

#include "image/image.h"
#include "jpeg/decoder/huffman.h"
#include "jpeg/decoder/huffman_table.h"
#include "jpeg/decoder/idct.h"
#include "jpeg/decoder/output.h"
#include "jpeg/exif/store.h"
#include "jpeg/streams/bit_reader.h"

namespace KAV_ENGINE {

struct Env;
struct IStream;
struct JpegDec;
struct JpegMap;

// Bits of JpegDec::mode.
constexpr uint32_t kDecodePixels = 1;
constexpr uint32_t kRecordMap = 2;  // fill the index while decoding
constexpr uint32_t kReadMap = 4;    // decode single MCUs through the index

constexpr uint32_t kSequentialFrame = 0xFFC0;
constexpr uint32_t kProgressiveFrame = 0xFFC2;

constexpr int32_t kMaxAppSegments = 128;
constexpr int32_t kMaxMcuBlocks = 12;
constexpr int32_t kBadComponentCount = 4096;  // JpegDec::errorStatus

struct JpegDecComponent {
    int32_t h, v, tq;  // sampling factors and quantisation table
};

struct JpegDecAppSegment {
    uint32_t offset;  // of its marker in the stream
    uint16_t reserved;
    uint16_t n;
};

struct JpegScanHeader {
    int32_t componentCount;
    int32_t ids[3];
    int32_t dcTables[3], acTables[3];
    int32_t firstCoefficient, lastCoefficient;
    int32_t previousShift, shift;  // bits that are still missing, before and after this scan
};

struct JpegScanDec {
    JpegScanHeader header;
    JpegDec* decoder;
    int32_t failsToRead;               // an invalid code or the end of the data was met
    const JpegHuffmanDec* dcTable[3];  // as defined when the header was read
    const JpegHuffmanDec* acTable[3];
    int32_t coefLimit;  // leading zigzag coefficients that are kept
    int32_t restartInterval;
    int32_t restartsToGo;
    DecodeHuffman* decodeHuffman;
    int32_t dcPred[3];
    int32_t eobRun;
    JpegBitIStream reader;
};

// Set by the owner before begin, which makes the two tables from them.
struct JpegDecSettings {
    int32_t ditherLevel;    // 0 to 255
    int32_t directOutput;   // 1: the image is final; 0: a drawer scales and dithers it
    uint32_t* ditherSeeds;  // four generator states
    int32_t sharpness;      // 0 to 255
    int32_t sharpnessGain[64];
    int32_t chromaEnhance;  // 0 to 255
    int32_t enhanceCurve[256];
};

// What the headers tell of the picture.
struct JpegDecPicture {
    uint32_t frameMode;
    int32_t width, height;
    int32_t mcuWidth, mcuHeight;
    int32_t mcusPerRow, mcuRows;
    int32_t componentCount;          // 1 or 3
    JpegDecComponent components[4];  // by identifier
    int32_t firstComponentId;
    int32_t blocksPerMcu;
    int32_t firstBlock[3];  // of each component in an MCU
    int32_t restartInterval;
    uint16_t quantTables[4][64];
    const JpegHuffmanDec *dcTables[4], *acTables[4];  // the latest definitions
};

// The output, chosen by begin.
struct JpegDecOutput {
    ImageFormat format;
    int32_t scale;  // 0 to 3 for 1/1 to 1/8
    int32_t rotation;
    int32_t scaledWidth, scaledHeight;
    int32_t scaledMcuWidth, scaledMcuHeight;
    InverseDct* idct;
    ClearImage* clearImage;
    ToImage* toImage;
};

struct JpegDec {
    // Set by setMode.
    uint32_t mode;
    JpegMap* map;
    int32_t mapGroupFactor;  // MCUs per index group and scan
    JpegDecSettings settings;

    // The stream, and what its application segments tell.
    IStream* stream;
    int32_t headerParsed;
    Exif* exifIfd[kIfdCount];  // the owner's, filled when the first is set
    int32_t tiffByteOrder;
    ExifThumbnailInfo exifThumbnail;
    JpegDecAppSegment appSegments[kMaxAppSegments];
    int32_t appSegmentCount;
    int32_t appSegmentCountByN[16];
    uint32_t app0Offset;
    int32_t app0Length;

    JpegDecPicture picture;
    int32_t huffmanSlotCount, huffmanSlotsUsed;
    JpegHuffmanDec* huffmanSlots;  // one for each definition in the stream
    int32_t scanCapacity, scanCount;
    JpegScanDec* scans;

    JpegDecOutput output;
    int32_t mcuX, mcuY;  // the next MCU

    // An MCU's blocks, component by component in raster order.
    int16_t coefBlocks[kMaxMcuBlocks][64];
    int16_t (*rowBlocks)[64];  // a whole MCU row, when there are several scans; else null
    int32_t rowHeld;           // the MCU row in rowBlocks, or -1
    bool rowIsBlank;           // rowBlocks is all 0, as in every row behind the end of the data
    uint8_t sampleBlocks[3][4][64];

    uint8_t zigzag[80];
    uint8_t clampTable[1024];  // clamp(i - 512) at i
    int32_t errorStatus;
    uint32_t cloneSeeds[4];  // what ditherSeeds points at in a clone
    Env* env;
};

Status construct_JpegDec(JpegDec* dec, Env* env) KAV_SYMBOL(construct_JpegDec);
Status destruct_JpegDec(JpegDec* dec) KAV_SYMBOL(destruct_JpegDec);

// Makes room for this many Huffman tables and scans, and forgets the stream before. exifIfd and the settings
// stay, but for those of dithering.
Status JpegDec_init(JpegDec* dec, int32_t huffmanSlots, int32_t scanSlots) KAV_SYMBOL(JpegDec_init);
Status JpegDec_setMode(JpegDec* dec, uint32_t mode, JpegMap* map, int32_t groupFactor)
    KAV_SYMBOL(JpegDec_setMode);

// Reads up to and including the frame header. headerCache also takes a stored header that begins with EE D8.
Status JpegDec_header(JpegDec* dec, IStream* stream) KAV_SYMBOL(JpegDec_header);
Status JpegDec_headerCache(JpegDec* dec, IStream* stream) KAV_SYMBOL(JpegDec_headerCache);
Status JpegDec_resetHeader(JpegDec* dec) KAV_SYMBOL(JpegDec_resetHeader);

// The steps of reading headers. readMarker handles table and application segments on the way and stops at a
// frame or scan header or at the end of the image; readScanHeader adds a scan, or none at the end of the
// image.
Status JpegDec_readMarker(JpegDec* dec, uint32_t* marker) KAV_SYMBOL(JpegDec_readMarker);
Status JpegDec_readDQT(JpegDec* dec) KAV_SYMBOL(JpegDec_readDQT);
Status JpegDec_readDHT(JpegDec* dec) KAV_SYMBOL(JpegDec_readDHT);
Status JpegDec_readFrameHeader(JpegDec* dec) KAV_SYMBOL(JpegDec_readFrameHeader);
Status JpegDec_readScanHeader(JpegDec* dec) KAV_SYMBOL(JpegDec_readScanHeader);

// Reads the scan headers that the picture needs; every scan then stands at its data.
Status JpegDec_moveToScanHead(JpegDec* dec) KAV_SYMBOL(JpegDec_moveToScanHead);

Status JpegDec_begin(JpegDec* dec, ImageFormat outputFormat, int32_t scale, int32_t rotation)
    KAV_SYMBOL(JpegDec_begin);
Status JpegDec_end(JpegDec* dec) KAV_SYMBOL(JpegDec_end);

// The curve that luma samples go through: steeper around the middle for a larger chromaEnhance. Q15 for RGB.
Status JpegDec_makeEnhanceCurveRgb(JpegDec* dec) KAV_SYMBOL(JpegDec_makeEnhanceCurveRgb);
Status JpegDec_makeEnhanceCurveYuv(JpegDec* dec) KAV_SYMBOL(JpegDec_makeEnhanceCurveYuv);

// A decoder of its own over another stream of the same bytes, made after begin and before the source decodes.
// It uses the source's Huffman tables, so it must be closed first, and never destructed.
Status JpegDec_makeJpegDecClone(JpegDec* clone, const JpegDec* source, IStream* stream)
    KAV_SYMBOL(JpegDec_makeJpegDecClone);
Status JpegDec_closeJpegDecClone(JpegDec* clone) KAV_SYMBOL(JpegDec_closeJpegDecClone);

// Reading. (x0, y0) is the place of the picture's top left corner in the image and may be negative; without
// an image the MCUs are passed over. Damaged data gives flat blocks, never a failure.
Status JpegDec_read(JpegDec* dec, Image* image, int32_t x0, int32_t y0) KAV_SYMBOL(JpegDec_read);
Status JpegDec_readMCUScanline(JpegDec* dec, Image* image, int32_t x0, int32_t y0)
    KAV_SYMBOL(JpegDec_readMCUScanline);
Status JpegDec_readMCUScanlineAtPosition(JpegDec* dec, Image* image, int32_t x0, int32_t y0, int32_t mcuX,
                                         int32_t mcuY) KAV_SYMBOL(JpegDec_readMCUScanlineAtPosition);

// Single MCUs through the index, and all that cover an area of the image.
Status JpegDec_readMCU(JpegDec* dec, Image* image, int32_t x0, int32_t y0, int32_t mcuX, int32_t mcuY)
    KAV_SYMBOL(JpegDec_readMCU);
Status JpegDec_readMCUs(JpegDec* dec, Image* image, int32_t x0, int32_t y0, const JpegDecRect* area)
    KAV_SYMBOL(JpegDec_readMCUs);

Status JpegDec_decodeMCU(JpegDec* dec, Image* image, const JpegDecRect* rect) KAV_SYMBOL(JpegDec_decodeMCU);
Status JpegDec_skipMCU(JpegDec* dec) KAV_SYMBOL(JpegDec_skipMCU);
Status JpegDec_clearFailsToRead(JpegDec* dec) KAV_SYMBOL(JpegDec_clearFailsToRead);
// Whether everything from the current MCU on is flat.
inline bool hasFailedToRead(const JpegDec* dec) {
    return dec->scanCount > 0 && dec->scans[0].failsToRead;
}

// With several scans: decodes the coefficients of the current MCU row from the current column on, unless the
// row is held already. `resync` is 1 when the scans have just been placed at that column.
Status JpegDec_nextMCULine(JpegDec* dec, int32_t resync) KAV_SYMBOL(JpegDec_nextMCULine);

// Where an MCU goes in the image, and what must be blackened first because the picture ends inside it.
Status JpegDec_getMCURect(const JpegDec* dec, JpegDecRect* rect, JpegDecRect* clear, const Image* image,
                          int32_t x0, int32_t y0, int32_t mcuX, int32_t mcuY) KAV_SYMBOL(JpegDec_getMCURect);

// The stream positions at which decoding can start: the scan's data and the byte after each restart marker.
// `count` comes in as the room in `positions` and is 0 afterwards when there are no markers or too many.
Status JpegDec_scanRestartPoint(JpegDec* dec, uint32_t positions[], int32_t* count)
    KAV_SYMBOL(JpegDec_scanRestartPoint);
// Moves the first scan to such a position.
Status JpegDec_setStreamPosition(JpegDec* dec, uint32_t position) KAV_SYMBOL(JpegDec_setStreamPosition);

// Coefficients: one kInt32 plane for each component, a row of blocks in each image row, 64 values a block in
// row-major order, turned by the rotation given to begin. (x0, y0) counts MCUs.
Status JpegDec_readDCTCoeff(JpegDec* dec, Image planes[], int32_t x0, int32_t y0)
    KAV_SYMBOL(JpegDec_readDCTCoeff);
Status JpegDec_readDCTCoeffMCUScanline(JpegDec* dec, Image planes[], int32_t x0, int32_t y0)
    KAV_SYMBOL(JpegDec_readDCTCoeffMCUScanline);
Status JpegDec_decodeMCUDCTCoeff(JpegDec* dec, Image planes[], const JpegDecRect* mcuRect)
    KAV_SYMBOL(JpegDec_decodeMCUDCTCoeff);

// A scan's decoder.
Status construct_JpegScanDec(JpegScanDec* scan, Env* env) KAV_SYMBOL(construct_JpegScanDec);
Status destruct_JpegScanDec(JpegScanDec* scan) KAV_SYMBOL(destruct_JpegScanDec);
// Without a header or a decoder it is emptied; else it starts at the decoder's stream position.
Status JpegScanDec_init(JpegScanDec* scan, const JpegScanHeader* header, JpegDec* dec)
    KAV_SYMBOL(JpegScanDec_init);
Status JpegScanDec_init_sub(JpegScanDec* scan, const JpegScanDec* source, JpegDec* dec)
    KAV_SYMBOL(JpegScanDec_init_sub);
Status JpegScanDec_setStreamPosition(JpegScanDec* scan, uint32_t position)
    KAV_SYMBOL(JpegScanDec_setStreamPosition);
// Counts an MCU, or a block of a component that has the scan for itself, and passes the restart marker that
// is due after it; kInvalidState when it is missing. The second argument is unused.
Status JpegScanDec_checkRestart(JpegScanDec* scan, int32_t) KAV_SYMBOL(JpegScanDec_checkRestart);

}  // namespace KAV_ENGINE
