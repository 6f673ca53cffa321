// The random-access index of a JPEG stream: where each scan begins, and for every group of MCUs the state in
// which the entropy decoder reaches it. Kept in "JPM1" files.
#pragma once

#include <cstdint>

#include "core/engine.h"
#include "core/status.h"

namespace KAV_ENGINE {

struct Env;
struct IStream;
struct JpegDec;
struct OStream;

struct JpegMapGroup {
    uint32_t* bitPositions;   // by scan: the next unread bit
    uint32_t* eobRuns;        // by scan, 0 for the first
    int32_t dcPredictors[3];  // of the first scan
};

struct JpegMap {
    uint32_t baseOffset;  // added to every position that is recorded
    int32_t width, height;
    int32_t mcuWidth, mcuHeight;
    int32_t componentCount;
    int32_t scanCapacity, scanCount;
    uint32_t* scanPositions;
    int32_t mcusPerGroup;
    int32_t mcuColumns, mcuRows;
    int32_t groupCount;
    JpegMapGroup* groups;
    int32_t cursor;     // the group in use
    int32_t countdown;  // building: MCUs left before the next group; reading: the decoder's MCU, or -1
    uint32_t* bitPositions;
    uint32_t* eobRuns;
    JpegDec* decoder;
    Env* env;
};

Status construct_JpegMap(JpegMap* map, Env* env) KAV_SYMBOL(construct_JpegMap);
Status destruct_JpegMap(JpegMap* map) KAV_SYMBOL(destruct_JpegMap);
Status JpegMap_setOffsetForEnc(JpegMap* map, uint32_t baseOffset) KAV_SYMBOL(JpegMap_setOffsetForEnc);

// Drops what the map holds and takes the picture's geometry.
Status JpegMap_init(JpegMap* map, int32_t width, int32_t height, int32_t mcuWidth, int32_t mcuHeight,
                    int32_t componentCount) KAV_SYMBOL(JpegMap_init);

// The scans' byte positions; scanPos gives -1 for a scan that is not recorded.
Status JpegMap_allocScanPos(JpegMap* map, int32_t capacity) KAV_SYMBOL(JpegMap_allocScanPos);
Status JpegMap_addScanPos(JpegMap* map, uint32_t position) KAV_SYMBOL(JpegMap_addScanPos);
int32_t JpegMap_scanPos(const JpegMap* map, int32_t index) KAV_SYMBOL(JpegMap_scanPos);

// Makes the groups; needs the geometry and the scan positions.
Status JpegMap_allocMCUGroup(JpegMap* map, int32_t mcusPerGroup) KAV_SYMBOL(JpegMap_allocMCUGroup);

// Starts a pass of building or reading. The encoder passes no decoder.
Status JpegMap_begin(JpegMap* map, JpegDec* decoder) KAV_SYMBOL(JpegMap_begin);

// Called before each MCU while the map is built.
Status JpegMap_saveState(JpegMap* map) KAV_SYMBOL(JpegMap_saveState);
Status JpegMap_saveState4Enc(JpegMap* map, uint32_t bitPosition, const int16_t dcPredictors[3],
                             const uint32_t eobRuns[]) KAV_SYMBOL(JpegMap_saveState4Enc);
// In place of saveState where the scans are decoded one after the other: one of them stands before an MCU.
void saveScanState(JpegMap* map, int32_t scan, int32_t mcu);

// Brings the decoder to the state just before an MCU.
Status JpegMap_loadState(JpegMap* map, int32_t mcuX, int32_t mcuY) KAV_SYMBOL(JpegMap_loadState);

Status JpegMap_read(JpegMap* map, IStream* stream) KAV_SYMBOL(JpegMap_read);
Status JpegMap_write(const JpegMap* map, OStream* stream) KAV_SYMBOL(JpegMap_write);

// The bytes of the stream that hold a rectangle {left, top, right, bottom}; `end` is 0x7FFFFFFF for the rest
// of the stream.
Status JpegMap_getPosition(const JpegMap* map, const int32_t rect[4], uint32_t* start, uint32_t* end)
    KAV_SYMBOL(JpegMap_getPosition);

}  // namespace KAV_ENGINE
