// Decodes the scans of a picture MCU by MCU.
#include <algorithm>
#include <cstring>

#include "jpeg/decoder/map.h"
#include "jpeg/decoder/scan.h"
#include "jpeg/streams/marker_search.h"

namespace KAV_ENGINE {

namespace {

constexpr int32_t kMaxSampling = 4;

bool isEmpty(const JpegDecRect& rect) {
    return rect.x1 <= rect.x0 || rect.y1 <= rect.y0;
}

const JpegDecComponent& componentOf(const JpegScanDec& scan, int32_t i) {
    return scan.decoder->picture.components[scan.header.ids[i]];
}

void decodeBlock(JpegScanDec& scan, int32_t i, int16_t* block, int32_t limit) {
    scan.decodeHuffman(block, &scan.failsToRead, &scan.dcPred[i], &scan.eobRun, &scan.reader, &scan,
                       scan.dcTable[i], scan.acTable[i], scan.decoder->zigzag, limit);
}

// The blocks that the scan's component `i` has in an MCU.
int16_t (*blocksOf(const JpegScanDec& scan, int32_t i, int16_t (*mcu)[64]))[64] {
    const JpegDecPicture& picture = scan.decoder->picture;
    return mcu + picture.firstBlock[scan.header.ids[i] - picture.firstComponentId];
}

// A component that has a scan for itself is coded without the blocks beyond the picture, and all the upper
// blocks of an MCU row come before the lower ones.
void decodeBlockRow(JpegScanDec& scan, int16_t (*mcu)[64], int32_t mcuX, int32_t row, int32_t limit) {
    const JpegDecPicture& picture = scan.decoder->picture;
    const JpegDecComponent& component = componentOf(scan, 0);
    const int32_t columns = (picture.width - 1) / (picture.mcuWidth / component.h) + 1;
    const int32_t rows = (picture.height - 1) / (picture.mcuHeight / component.v) + 1;
    if (scan.decoder->mcuY * component.v + row >= rows) return;
    int16_t(*blocks)[64] = blocksOf(scan, 0, mcu) + row * component.h;
    const int32_t count = std::min(component.h, columns - mcuX * component.h);
    for (int32_t column = 0; column < count; ++column) {
        decodeBlock(scan, 0, blocks[column], limit);
        JpegScanDec_checkRestart(&scan, 0);
    }
}

void decodeInterleaved(JpegScanDec& scan, int16_t (*mcu)[64], int32_t limit) {
    for (int32_t i = 0; i < scan.header.componentCount; ++i) {
        const JpegDecComponent& component = componentOf(scan, i);
        int16_t(*blocks)[64] = blocksOf(scan, i, mcu);
        for (int32_t b = 0; b < component.h * component.v; ++b) decodeBlock(scan, i, blocks[b], limit);
    }
    JpegScanDec_checkRestart(&scan, 0);
}

// What the scan holds of an MCU, except the lower block rows of a component of its own.
void decodeUpper(JpegScanDec& scan, int16_t (*mcu)[64], int32_t mcuX, int32_t limit) {
    if (scan.header.componentCount == 1) {
        decodeBlockRow(scan, mcu, mcuX, 0, limit);
    } else {
        decodeInterleaved(scan, mcu, limit);
    }
}

// Decodes the current MCU row from the current column up to `end`; returns the column that the scan reached.
int32_t decodeUpperRow(JpegDec* dec, int32_t scanIndex, int32_t end) {
    const JpegDecPicture& picture = dec->picture;
    JpegScanDec& scan = dec->scans[scanIndex];
    for (int32_t x = dec->mcuX; x < picture.mcusPerRow; ++x) {
        if (dec->mode & kRecordMap) saveScanState(dec->map, scanIndex, x + dec->mcuY * picture.mcusPerRow);
        if (scan.failsToRead) end = std::min(end, x);
        if (x < end) decodeUpper(scan, dec->rowBlocks + x * picture.blocksPerMcu, x, scan.coefLimit);
    }
    return end;
}

// False when the scan is damaged, there or before.
bool decodeLowerRows(JpegScanDec& scan) {
    const JpegDec* dec = scan.decoder;
    const int32_t rows = scan.header.componentCount == 1 ? componentOf(scan, 0).v : 1;
    for (int32_t row = 1; row < rows; ++row) {
        for (int32_t x = 0; x < dec->picture.mcusPerRow && !scan.failsToRead; ++x) {
            decodeBlockRow(scan, dec->rowBlocks + x * dec->picture.blocksPerMcu, x, row, scan.coefLimit);
        }
    }
    return !scan.failsToRead;
}

void output(JpegDec* dec, int16_t (*blocks)[64], Image* image, const JpegDecRect& rect) {
    const JpegDecPicture& picture = dec->picture;
    const JpegDecSettings& settings = dec->settings;
    uint8_t* samples[3][kMaxSampling];
    JpegDecComponent sampling[3] = {};
    for (int32_t i = 0; i < 3; ++i) {
        for (int32_t b = 0; b < kMaxSampling; ++b) samples[i][b] = dec->sampleBlocks[i][b];
        if (i >= picture.componentCount) continue;
        sampling[i] = picture.components[picture.firstComponentId + i];
        for (int32_t b = 0; b < sampling[i].h * sampling[i].v; ++b) {
            dec->output.idct(samples[i][b], *blocks++, picture.quantTables[sampling[i].tq], nullptr,
                             settings.sharpnessGain);
        }
    }
    dec->output.toImage(image, samples[0], samples[1], samples[2], &rect, sampling[0].h, sampling[0].v,
                        sampling[1].h, sampling[1].v, sampling[2].h, sampling[2].v, dec->output.scale,
                        dec->clampTable + 512, settings.enhanceCurve, settings.ditherLevel,
                        settings.ditherSeeds);
}

Status decodeInto(JpegDec* dec, Image* image, int32_t x0, int32_t y0) {
    JpegDecRect rect, clear;
    JpegDec_getMCURect(dec, &rect, &clear, image, x0, y0, dec->mcuX, dec->mcuY);
    if (!isEmpty(clear) && dec->output.clearImage) dec->output.clearImage(image, &clear);
    return JpegDec_decodeMCU(dec, image, &rect);
}

}  // namespace

bool canDecode(const JpegDec* dec) {
    return dec->stream && dec->headerParsed && dec->scanCount > 0 && dec->output.idct;
}

int16_t (*decodeCoefficients(JpegDec* dec, bool wanted))[64] {
    if (dec->rowBlocks) {
        JpegDec_nextMCULine(dec, 0);
        return dec->rowBlocks + dec->mcuX * dec->picture.blocksPerMcu;
    }
    if (dec->mode & kRecordMap) JpegMap_saveState(dec->map);
    JpegScanDec& scan = dec->scans[0];
    if (!scan.failsToRead) {
        decodeUpper(scan, dec->coefBlocks, dec->mcuX, wanted ? scan.coefLimit : 0);
    } else if (wanted) {
        std::memset(dec->coefBlocks, 0, sizeof(dec->coefBlocks));
    }
    return dec->coefBlocks;
}

void advanceMcu(JpegDec* dec) {
    if (++dec->mcuX < dec->picture.mcusPerRow) return;
    dec->mcuX = 0;
    ++dec->mcuY;
}

Status construct_JpegScanDec(JpegScanDec* scan, Env* env) {
    *scan = {};
    return construct_JpegBitIStream(&scan->reader, env);
}

Status destruct_JpegScanDec(JpegScanDec* scan) {
    return destruct_JpegBitIStream(&scan->reader);
}

Status JpegScanDec_init(JpegScanDec* scan, const JpegScanHeader* header, JpegDec* dec) {
    JpegBitIStream_close(&scan->reader);
    const JpegBitIStream reader = scan->reader;
    *scan = {};
    scan->reader = reader;
    if (!header || !dec) return kOk;

    scan->header = *header;
    scan->decoder = dec;
    const bool progressive = dec->picture.frameMode == kProgressiveFrame;
    const bool needsDc = !progressive || header->firstCoefficient == 0;
    const bool needsAc = !progressive || header->lastCoefficient > 0;
    for (int32_t i = 0; i < header->componentCount; ++i) {
        scan->dcTable[i] = dec->picture.dcTables[header->dcTables[i]];
        scan->acTable[i] = dec->picture.acTables[header->acTables[i]];
        if ((needsDc && !scan->dcTable[i]) || (needsAc && !scan->acTable[i])) return kBadStream;
        if (componentOf(*scan, i).v == 0) return kBadStream;  // the frame does not have it
    }
    scan->decodeHuffman = !progressive ? JpegDecHuffmanFuncBaseline_decodeHuffman
                          : header->previousShift == header->shift + 1
                              ? JpegDecHuffmanFuncProgressiveRefine_decodeHuffman
                              : JpegDecHuffmanFuncProgressiveFirst_decodeHuffman;
    scan->restartInterval = scan->restartsToGo = dec->picture.restartInterval;

    // The reader takes in bytes ahead, so leave the stream where the scan's data begins. A scan without any
    // data is damaged, but not a reason to refuse the picture.
    IStream* stream = dec->stream;
    const int32_t start = stream->tell(stream->self);
    JpegBitIStream_open(&scan->reader, stream, 0);
    stream->seek(stream->self, start);
    return kOk;
}

Status JpegScanDec_init_sub(JpegScanDec* scan, const JpegScanDec* source, JpegDec* dec) {
    JpegBitIStream reader = scan->reader;
    reader.stream = dec->stream;
    JpegBitIStream_copy(&reader, &source->reader);
    *scan = *source;
    scan->reader = reader;
    scan->decoder = dec;
    return kOk;
}

Status JpegScanDec_setStreamPosition(JpegScanDec* scan, uint32_t position) {
    return JpegBitIStream_setPos(&scan->reader, uint64_t{position} * 8);
}

Status JpegScanDec_checkRestart(JpegScanDec* scan, int32_t) {
    if (scan->restartInterval == 0 || --scan->restartsToGo > 0) return kOk;
    JpegBitIStream& reader = scan->reader;
    reader.bitCount &= ~7;
    if (reader.bitCount < 8) fillBits(&reader);
    reader.bitCount -= 8;
    // The code byte behind the FF has been dropped by the reader.
    if ((reader.bits >> reader.bitCount & 0xFF) != 0xFF) return kInvalidState;
    scan->restartsToGo = scan->restartInterval;
    std::fill_n(scan->dcPred, 3, 0);
    scan->eobRun = 0;
    return kOk;
}

Status JpegDec_nextMCULine(JpegDec* dec, int32_t resync) {
    if (!dec->rowBlocks || (dec->rowHeld == dec->mcuY && !resync)) return kOk;
    dec->rowHeld = dec->mcuY;
    const bool dataEnded = dec->scans[0].failsToRead != 0;
    if (dataEnded && dec->rowIsBlank) return kOk;
    dec->rowIsBlank = dataEnded;
    std::memset(dec->rowBlocks, 0,
                sizeof(dec->rowBlocks[0]) * dec->picture.mcusPerRow * dec->picture.blocksPerMcu);
    // Each scan builds on all that the scans before it have left, so none goes further than a damaged one.
    int32_t end = dec->picture.mcusPerRow;
    bool sound = true;
    for (int32_t s = 0; s < dec->scanCount; ++s) {
        end = decodeUpperRow(dec, s, end);
        if (sound) sound = decodeLowerRows(dec->scans[s]);
    }
    return kOk;
}

Status JpegDec_decodeMCU(JpegDec* dec, Image* image, const JpegDecRect* rect) {
    const bool visible = image && rect && dec->output.toImage && (dec->mode & kDecodePixels) &&
                         !isEmpty(*rect) && rect->x1 > 0 && rect->y1 > 0 && rect->x0 < image->width &&
                         rect->y0 < image->height;
    int16_t(*blocks)[64] = decodeCoefficients(dec, visible);
    if (visible) output(dec, blocks, image, *rect);
    advanceMcu(dec);
    return kOk;
}

Status JpegDec_skipMCU(JpegDec* dec) {
    return JpegDec_decodeMCU(dec, nullptr, nullptr);
}

Status JpegDec_clearFailsToRead(JpegDec* dec) {
    for (int32_t i = 0; i < dec->scanCount; ++i) dec->scans[i].failsToRead = 0;
    return kOk;
}

Status JpegDec_getMCURect(const JpegDec* dec, JpegDecRect* rect, JpegDecRect* clear, const Image* image,
                          int32_t x0, int32_t y0, int32_t mcuX, int32_t mcuY) {
    const JpegDecPicture& picture = dec->picture;
    *rect = *clear = {};
    const int32_t width = dec->output.scaledMcuWidth;
    const int32_t height = dec->output.scaledMcuHeight;
    const int32_t x = x0 + width * mcuX;
    const int32_t y = y0 + height * mcuY;
    if (mcuX >= 0 && mcuX < picture.mcusPerRow && mcuY >= 0 && mcuY < picture.mcuRows) {
        *rect = {x, y, std::min(x + width, x0 + dec->output.scaledWidth),
                 std::min(y + height, y0 + dec->output.scaledHeight)};
        if (mcuX < picture.mcusPerRow - 1 && mcuY < picture.mcuRows - 1) return kOk;
    }
    if (image) {
        *clear = {std::clamp(x, 0, image->width), std::clamp(y, 0, image->height),
                  std::clamp(x + width, 0, image->width), std::clamp(y + height, 0, image->height)};
    }
    return kOk;
}

Status JpegDec_readMCUScanlineAtPosition(JpegDec* dec, Image* image, int32_t x0, int32_t y0, int32_t mcuX,
                                         int32_t mcuY) {
    if (!canDecode(dec) || mcuX < 0 || mcuY < 0 || mcuY >= dec->picture.mcuRows) return kInvalidState;
    dec->mcuX = mcuX;
    dec->mcuY = mcuY;
    // Behind the end of the data there is nothing to pass over.
    const bool skipsRow = !image && hasFailedToRead(dec) && !(dec->mode & kRecordMap);
    if (skipsRow) dec->mcuX = dec->picture.mcusPerRow - 1;
    while (dec->mcuY == mcuY) decodeInto(dec, image, x0, y0);
    return kOk;
}

Status JpegDec_readMCUScanline(JpegDec* dec, Image* image, int32_t x0, int32_t y0) {
    return JpegDec_readMCUScanlineAtPosition(dec, image, x0, y0, dec->mcuX, dec->mcuY);
}

Status JpegDec_read(JpegDec* dec, Image* image, int32_t x0, int32_t y0) {
    if (!canDecode(dec)) return kInvalidState;
    for (int32_t row = 0; row < dec->picture.mcuRows; ++row) JpegDec_readMCUScanline(dec, image, x0, y0);
    return kOk;
}

Status JpegDec_readMCU(JpegDec* dec, Image* image, int32_t x0, int32_t y0, int32_t mcuX, int32_t mcuY) {
    if (!canDecode(dec) || dec->mode != (kDecodePixels | kReadMap)) return kInvalidState;
    if (mcuX >= 0 && mcuX < dec->picture.mcusPerRow && mcuY >= 0 && mcuY < dec->picture.mcuRows) {
        const Status status = JpegMap_loadState(dec->map, mcuX, mcuY);
        return failed(status) ? status : decodeInto(dec, image, x0, y0);
    }
    JpegDecRect rect, clear;
    JpegDec_getMCURect(dec, &rect, &clear, image, x0, y0, mcuX, mcuY);
    if (!isEmpty(clear) && dec->output.clearImage) dec->output.clearImage(image, &clear);
    return kOk;
}

Status JpegDec_readMCUs(JpegDec* dec, Image* image, int32_t x0, int32_t y0, const JpegDecRect* area) {
    if (!canDecode(dec) || dec->output.rotation < 0 || dec->output.rotation > 3) return kInvalidState;
    // The area in the picture's own directions, from its origin.
    const JpegDecRect turned[4] = {
        {area->x0 - x0, area->y0 - y0, area->x1 - x0, area->y1 - y0},
        {area->y0 - y0, x0 - area->x1, area->y1 - y0, x0 - area->x0},
        {x0 - area->x1, y0 - area->y1, x0 - area->x0, y0 - area->y0},
        {y0 - area->y1, area->x0 - x0, y0 - area->y0, area->x1 - x0},
    };
    const JpegDecRect& wanted = turned[dec->output.rotation];
    const int32_t beginX = std::max(wanted.x0 / dec->output.scaledMcuWidth, 0);
    const int32_t beginY = std::max(wanted.y0 / dec->output.scaledMcuHeight, 0);
    const int32_t endX = std::min(wanted.x1 / dec->output.scaledMcuWidth + 1, dec->picture.mcusPerRow);
    const int32_t endY = std::min(wanted.y1 / dec->output.scaledMcuHeight + 1, dec->picture.mcuRows);
    JpegDec_clearFailsToRead(dec);
    for (int32_t y = beginY; y < endY; ++y) {
        for (int32_t x = beginX; x < endX; ++x) JpegDec_readMCU(dec, image, x0, y0, x, y);
    }
    return kOk;
}

Status JpegDec_scanRestartPoint(JpegDec* dec, uint32_t positions[], int32_t* count) {
    const int32_t capacity = *count;
    *count = 0;
    if (!dec->stream || dec->picture.restartInterval == 0 || capacity < 1) return kOk;
    IStream* stream = dec->stream;
    const int32_t start = stream->tell(stream->self);
    std::fill_n(positions, capacity, 0);
    positions[0] = start;
    int32_t found = 1;
    MarkerSearch search(stream);
    int32_t code;
    while ((code = search.next()) >= 0 && code != 0xD9) {
        if (code < 0xD0 || code > 0xD7) continue;
        if (found < capacity) positions[found] = search.position();
        ++found;
    }
    stream->seek(stream->self, start);
    if (found <= capacity) *count = found;
    return code < 0 ? kBadStream : kOk;
}

Status JpegDec_setStreamPosition(JpegDec* dec, uint32_t position) {
    if (dec->scanCount < 1) return kInvalidState;
    JpegScanDec& scan = dec->scans[0];
    std::fill_n(scan.dcPred, 3, 0);
    scan.restartsToGo = scan.restartInterval;
    return JpegScanDec_setStreamPosition(&scan, position);
}

}  // namespace KAV_ENGINE
