/*
 * Builds, stores and applies an index that lets a JPEG decoder resume in the middle of a picture.
 * A map is set up in a fixed order: geometry, room for the scan positions, the positions
 * themselves, then the groups, whose arrays are sized by the number of scans. After JpegMap_begin,
 * the save functions record bit positions, DC predictors and EOB runs at the first MCU of each
 * group; JpegMap_loadState puts such a record back and skips forward to the MCU wanted. `cursor`
 * and `countdown` serve both directions with different meanings, so a new pass has to start with
 * JpegMap_begin. JpegMap_write and JpegMap_read store the groups as differences from the group
 * before and must agree on the order of the fields.
 */
#include "jpeg/decoder/map.h"

#include <algorithm>
#include <cstring>

#include "core/env.h"
#include "jpeg/decoder/decoder.h"
#include "jpeg/streams/streams.h"

namespace KAV_ENGINE {

namespace {

constexpr char kMagic[4] = {'J', 'P', 'M', '1'};
constexpr uint32_t kToStreamEnd = 0x7FFFFFFF;

// Another array in place of the one that is there, cleared.
template <class T>
Status replaceArray(T** array, Heap2* heap, int64_t count) {
    // The old array goes first, so when the allocation fails its contents are lost as well.
    releaseArray(array, heap);
    if (!allocateArray(array, heap, count)) return kOutOfMemory;
    std::memset(*array, 0, count * sizeof(T));
    return kOk;
}

// The groups' records point into the two blocks.
void linkGroups(JpegMap* map) {
    // Needs both blocks at their final address and the final scanCount. With 3 scans, group 2
    // starts at entry 6 of each block.
    for (int32_t g = 0; g < map->groupCount; ++g) {
        map->groups[g].bitPositions = map->bitPositions + int64_t{g} * map->scanCount;
        map->groups[g].eobRuns = map->eobRuns + int64_t{g} * map->scanCount;
    }
}

// The cursor's group when one is due, else null.
JpegMapGroup* nextGroup(JpegMap* map) {
    // JpegMap_begin leaves -1 here, so the first call is due at once. With 4 MCUs per group the
    // next three calls count 3, 2, 1 and return null, and the fifth reaches 0 and takes the next
    // group. This works only with exactly one call per MCU.
    if (--map->countdown > 0 || map->cursor >= map->groupCount) return nullptr;
    map->countdown = map->mcusPerGroup;
    return &map->groups[map->cursor++];
}

void recordScan(const JpegMap* map, JpegMapGroup* group, int32_t s) {
    JpegScanDec& scan = map->decoder->scans[s];
    // The reader counts bits and baseOffset counts bytes, hence the factor of 8.
    group->bitPositions[s] = static_cast<uint32_t>(JpegBitIStream_pos(&scan.reader)) + 8 * map->baseOffset;
    // The first scan's EOB run is not stored; its entry keeps the 0 from replaceArray().
    if (s == 0) {
        std::copy_n(scan.dcPred, 3, group->dcPredictors);
    } else {
        group->eobRuns[s] = scan.eobRun;
    }
}

// How many MCUs, or blocks of a component of its own, a scan has coded before an MCU.
int32_t unitsBefore(const JpegScanDec& scan, int32_t mcuX, int32_t mcuY) {
    const JpegDec* dec = scan.decoder;
    if (scan.header.componentCount > 1) return mcuX + dec->picture.mcusPerRow * mcuY;
    const JpegDecComponent& component = dec->picture.components[scan.header.ids[0]];
    // A scan of one component codes only the blocks that the picture covers, without padding to
    // whole MCUs. For a width of 20, an MCU width of 16 and h = 2, a block spans 8 pixels and a
    // row has 3 blocks, not 4. With v = 2, MCU (1, 1) then follows 3 * 2 + 2 = 8 blocks.
    const int32_t columns = (dec->picture.width - 1) / (dec->picture.mcuWidth / component.h) + 1;
    return columns * component.v * mcuY + component.h * mcuX;
}

// Only the first scan's predictors are recorded. Where later scans have some too, they are known at the start
// of the picture alone.
bool hasLaterPredictors(const JpegDec* dec) {
    // A scan needs predictors when it codes the DC for the first time; one that refines it has a
    // previousShift other than 0 and reads plain bits.
    return std::any_of(dec->scans + 1, dec->scans + dec->scanCount, [](const JpegScanDec& scan) {
        return scan.header.firstCoefficient == 0 && scan.header.previousShift == 0;
    });
}

void moveToGroup(JpegMap* map, int32_t group) {
    JpegDec* dec = map->decoder;
    const int32_t first = group * map->mcusPerGroup;
    dec->mcuX = first % map->mcuColumns;
    dec->mcuY = first / map->mcuColumns;
    const JpegMapGroup& state = map->groups[group];
    for (int32_t s = 0; s < std::min(dec->scanCount, map->scanCount); ++s) {
        JpegScanDec& scan = dec->scans[s];
        JpegBitIStream_setPos(&scan.reader, state.bitPositions[s]);
        // Zero is right for later scans only at the start of the picture, which is why
        // JpegMap_loadState chooses group 0 when such a scan uses predictors.
        std::fill_n(scan.dcPred, 3, 0);
        if (s == 0) std::copy_n(state.dcPredictors, 3, scan.dcPred);
        // The run may come from a file as any 32-bit number. 0x7FFF is the longest run that JPEG
        // can code, and the limit also keeps the cast from going negative.
        scan.eobRun = static_cast<int32_t>(std::min(state.eobRuns[s], 0x7FFFu));
        if (scan.restartInterval > 0) {
            // The restart counter is not recorded but derived. With an interval of 4 and 10 units
            // coded, 4 - 10 % 4 = 2 are left; after 8 units it is a full 4.
            scan.restartsToGo =
                scan.restartInterval - unitsBefore(scan, dec->mcuX, dec->mcuY) % scan.restartInterval;
        }
    }
    JpegDec_nextMCULine(dec, 1);
}

// Numbers in the shortest of three forms. Every shorter form has one value that announces the next: all ones
// for unsigned, the most negative for signed numbers.
class MapWriter {
  public:
    explicit MapWriter(OStream* stream) : stream_(stream) {}

    void write8(uint32_t value) {
        const uint8_t byte = static_cast<uint8_t>(value);
        // The first failure sticks: later writes do nothing, so a caller may check status() once
        // at the end.
        if (!failed(status_) && stream_->write(stream_->self, &byte, 1) != 1) status_ = kBadStream;
    }
    void write16(uint32_t value) {
        const uint16_t half = static_cast<uint16_t>(value);
        if (!failed(status_)) status_ = OStream_write16BE(stream_, &half);
    }
    void write32(uint32_t value) {
        if (!failed(status_)) status_ = OStream_write32BE(stream_, &value);
    }

    void writePositionDelta(uint32_t delta) {
        // 70000 becomes FFFF 00011170. The value 0xFFFF itself needs the long form, since its
        // short form is the announcement.
        if (delta < 0xFFFF) return write16(delta);
        write16(0xFFFF);
        write32(delta);
    }
    void writeDcDelta(int32_t delta) {
        // -5 is the byte FB, 300 is 80 012C and 40000 is 80 8000 00009C40. The limits leave out
        // -128 and -32768, which announce the longer forms.
        if (delta >= -127 && delta <= 127) return write8(delta);
        write8(0x80);
        if (delta >= -32767 && delta <= 32767) return write16(delta);
        write16(0x8000);
        write32(delta);
    }
    void writeEobRun(uint32_t run) {
        // 254 takes one byte, 255 becomes FF 00FF, and 65535 becomes FF FFFF 0000FFFF.
        if (run < 0xFF) return write8(run);
        write8(0xFF);
        if (run < 0xFFFF) return write16(run);
        write16(0xFFFF);
        write32(run);
    }

    Status status() const { return status_; }

  private:
    OStream* stream_;
    Status status_ = kOk;
};

class MapReader {
  public:
    explicit MapReader(IStream* stream) : stream_(stream) {}

    // Reads a big-endian number of at most 4 bytes. A short read does not stop the caller but sets
    // a lasting flag, so failed() has to be asked before the values are relied on.
    uint32_t read(int32_t bytes) {
        uint8_t buffer[4] = {};
        if (stream_->read(stream_->self, buffer, bytes) != bytes) failed_ = true;
        uint32_t value = 0;
        for (int32_t i = 0; i < bytes; ++i) value = value << 8 | buffer[i];
        return value;
    }

    uint32_t readPositionDelta() {
        const uint32_t value = read(2);
        return value < 0xFFFF ? value : read(4);
    }
    uint32_t readDcDelta() {
        uint32_t value = read(1);
        // The casts extend the sign before the value turns unsigned again: FB yields 0xFFFFFFFB,
        // which acts as -5 when added modulo 2^32.
        if (value != 0x80) return static_cast<int8_t>(value);
        value = read(2);
        return value != 0x8000 ? static_cast<int16_t>(value) : read(4);
    }
    uint32_t readEobRun() {
        uint32_t value = read(1);
        if (value == 0xFF) value = read(2);
        // One test serves two forms, because a value from a single byte is below 0xFF here and
        // always passes.
        return value < 0xFFFF ? value : read(4);
    }

    bool failed() const { return failed_; }

  private:
    IStream* stream_;
    bool failed_ = false;
};

Status readGroups(JpegMap* map, MapReader& in) {
    // The sums are kept unsigned so that deltas from a damaged file wrap rather than overflow a
    // signed integer.
    uint32_t predictors[3] = {};
    for (int32_t g = 0; g < map->groupCount; ++g) {
        JpegMapGroup& group = map->groups[g];
        for (int32_t s = 0; s < map->scanCount; ++s) {
            const uint32_t previous = g > 0 ? map->groups[g - 1].bitPositions[s] : 0;
            group.bitPositions[s] = previous + in.readPositionDelta();
            if (s > 0) {
                group.eobRuns[s] = in.readEobRun();
                continue;
            }
            for (int32_t c = 0; c < map->componentCount; ++c) {
                predictors[c] += in.readDcDelta();
                group.dcPredictors[c] = static_cast<int32_t>(predictors[c]);
            }
        }
        // Checking after every group ends the loop early when a short file claims a great many
        // groups.
        if (in.failed()) return kBadStream;
    }
    return kOk;
}

}  // namespace

Status construct_JpegMap(JpegMap* map, Env* env) {
    *map = {};
    map->env = env;
    return kOk;
}

Status destruct_JpegMap(JpegMap* map) {
    // A size of 0 releases the arrays and leaves an empty map that can be initialised again.
    return JpegMap_init(map, 0, 0, 0, 0, 0);
}

// Applies to positions recorded from now on; those already in the map are not changed.
// JpegMap_init keeps the offset.
Status JpegMap_setOffsetForEnc(JpegMap* map, uint32_t baseOffset) {
    map->baseOffset = baseOffset;
    return kOk;
}

Status JpegMap_init(JpegMap* map, int32_t width, int32_t height, int32_t mcuWidth, int32_t mcuHeight,
                    int32_t componentCount) {
    Heap2* heap = &map->env->heap;
    releaseArray(&map->scanPositions, heap);
    releaseArray(&map->groups, heap);
    releaseArray(&map->bitPositions, heap);
    releaseArray(&map->eobRuns, heap);
    const uint32_t baseOffset = map->baseOffset;
    // This clears the array pointers, so the arrays must have been released before it. The offset
    // is carried over by hand.
    construct_JpegMap(map, map->env);
    map->baseOffset = baseOffset;
    if (width == 0 || height == 0 || mcuWidth == 0 || mcuHeight == 0) return kOk;
    map->width = width;
    map->height = height;
    map->mcuWidth = mcuWidth;
    map->mcuHeight = mcuHeight;
    map->componentCount = componentCount;
    return kOk;
}

Status JpegMap_allocScanPos(JpegMap* map, int32_t capacity) {
    // Both counts are 0 before the old array goes, so after a failed allocation JpegMap_addScanPos
    // refuses with kInvalidState instead of writing.
    map->scanCapacity = map->scanCount = 0;
    const Status status = replaceArray(&map->scanPositions, &map->env->heap, capacity);
    if (!failed(status)) map->scanCapacity = capacity;
    return status;
}

Status JpegMap_addScanPos(JpegMap* map, uint32_t position) {
    if (map->scanCount >= map->scanCapacity) return kInvalidState;
    map->scanPositions[map->scanCount++] = position + map->baseOffset;
    return kOk;
}

int32_t JpegMap_scanPos(const JpegMap* map, int32_t index) {
    if (index < 0 || index >= map->scanCount) return -1;
    return static_cast<int32_t>(map->scanPositions[index]);
}

Status JpegMap_allocMCUGroup(JpegMap* map, int32_t mcusPerGroup) {
    // The two blocks hold an entry per group and scan, so all scans must have been added by now.
    if (map->scanCount == 0) return kInvalidState;
    if (mcusPerGroup < 1 || map->width < 1 || map->height < 1) return kInvalidArgument;
    const int64_t columns = (map->width - 1) / map->mcuWidth + 1;
    const int64_t rows = (map->height - 1) / map->mcuHeight + 1;
    // MCU numbers are 32-bit elsewhere, so a picture with more MCUs than that is refused.
    if (columns * rows > INT32_MAX) return kInvalidArgument;
    // Set to 0 before any array is replaced, so a failure halfway leaves a map that counts as
    // having no groups.
    map->groupCount = 0;
    // Rounded up: 100 x 50 pixels in MCUs of 16 x 16 are 7 * 4 = 28 MCUs, and with 10 per group
    // (28 - 1) / 10 + 1 = 3 groups.
    const int64_t groups = (columns * rows - 1) / mcusPerGroup + 1;
    Heap2* heap = &map->env->heap;
    Status status = replaceArray(&map->groups, heap, groups);
    if (!failed(status)) status = replaceArray(&map->bitPositions, heap, groups * map->scanCount);
    if (!failed(status)) status = replaceArray(&map->eobRuns, heap, groups * map->scanCount);
    if (failed(status)) return status;
    map->mcusPerGroup = mcusPerGroup;
    map->mcuColumns = static_cast<int32_t>(columns);
    map->mcuRows = static_cast<int32_t>(rows);
    map->groupCount = static_cast<int32_t>(groups);
    linkGroups(map);
    return kOk;
}

Status JpegMap_begin(JpegMap* map, JpegDec* decoder) {
    map->decoder = decoder;
    map->cursor = 0;
    // For building, -1 makes the first MCU start a group; for reading, it says that the decoder's
    // place is unknown, so the first load restores a group.
    map->countdown = -1;
    return kOk;
}

Status JpegMap_saveState(JpegMap* map) {
    JpegMapGroup* group = nextGroup(map);
    if (!group) return kOk;
    for (int32_t s = 0; s < std::min(map->decoder->scanCount, map->scanCount); ++s) recordScan(map, group, s);
    return kOk;
}

void saveScanState(JpegMap* map, int32_t scan, int32_t mcu) {
    // Without groups mcusPerGroup may be 0, so that test has to come before the division. `mcu`
    // must lie within the picture.
    if (map->groupCount == 0 || scan >= map->scanCount || mcu % map->mcusPerGroup != 0) return;
    recordScan(map, &map->groups[mcu / map->mcusPerGroup], scan);
}

Status JpegMap_saveState4Enc(JpegMap* map, uint32_t bitPosition, const int16_t dcPredictors[3],
                             const uint32_t eobRuns[]) {
    JpegMapGroup* group = nextGroup(map);
    if (!group) return kOk;
    // Every scan gets the same position, stored as the caller gives it, without baseOffset.
    std::fill_n(group->bitPositions, map->scanCount, bitPosition);
    // eobRuns needs scanCount entries, though entry 0 is not read.
    for (int32_t s = 1; s < map->scanCount; ++s) group->eobRuns[s] = eobRuns[s];
    std::copy_n(dcPredictors, 3, group->dcPredictors);
    return kOk;
}

Status JpegMap_loadState(JpegMap* map, int32_t mcuX, int32_t mcuY) {
    JpegDec* dec = map->decoder;
    if (!dec || map->groupCount == 0 || dec->picture.mcusPerRow != map->mcuColumns) return kInvalidState;
    const int32_t target =
        std::clamp(mcuX, 0, map->mcuColumns - 1) + std::clamp(mcuY, 0, map->mcuRows - 1) * map->mcuColumns;
    const int32_t group = hasLaterPredictors(dec) ? 0 : target / map->mcusPerGroup;
    const int32_t position = dec->mcuX + dec->mcuY * map->mcuColumns;
    // Going on from where the decoder stands is cheaper than going back to the start of the group.
    const bool onTheWay = map->countdown >= 0 && position <= target && position >= group * map->mcusPerGroup;
    // With 10 MCUs per group and a target of 27, group 2 starts at 20. A decoder at 23 skips 4
    // MCUs; one at 15 or at 28 is moved to 20 and skips 7.
    if (!onTheWay) moveToGroup(map, group);
    while (dec->mcuX + dec->mcuY * map->mcuColumns < target) JpegDec_skipMCU(dec);
    map->cursor = group;
    // Any value from 0 up tells the next load that the decoder's position can be used.
    map->countdown = target;
    return kOk;
}

Status JpegMap_read(JpegMap* map, IStream* stream) {
    char magic[4] = {};
    // A short read leaves zeros in the buffer, which cannot match the magic.
    stream->read(stream->self, magic, 4);
    if (std::memcmp(magic, kMagic, 4) != 0) return kInvalidArgument;

    MapReader in(stream);
    const uint32_t width = in.read(4);
    const uint32_t height = in.read(4);
    const uint32_t mcuWidth = in.read(1);
    const uint32_t mcuHeight = in.read(1);
    const uint32_t components = in.read(1);
    const uint32_t scans = in.read(4);
    constexpr uint32_t kMaxSide = 65535;
    constexpr uint32_t kMaxScans = 65535;
    // Subtracting 1 from an unsigned value turns 0 into the largest number, so one comparison
    // rejects both 0 and values above the limit; 65535 itself passes.
    if (in.failed() || width - 1 >= kMaxSide || height - 1 >= kMaxSide || mcuWidth == 0 || mcuHeight == 0 ||
        components - 1 >= 3 || scans - 1 >= kMaxScans) {
        return kBadStream;
    }
    // Up to this point a bad header leaves the map as it was. From here on its old contents are
    // gone.
    JpegMap_init(map, width, height, mcuWidth, mcuHeight, components);
    Status status = JpegMap_allocScanPos(map, scans);
    if (failed(status)) return status;
    for (uint32_t s = 0; s < scans; ++s) JpegMap_addScanPos(map, in.read(4));
    const uint32_t mcusPerGroup = in.read(4);
    // The failure flag also covers the scan positions just read. The range check rejects 0 and
    // whatever does not fit in int32_t.
    if (in.failed() || mcusPerGroup - 1 >= INT32_MAX) status = kBadStream;
    if (!failed(status)) status = JpegMap_allocMCUGroup(map, mcusPerGroup);
    if (!failed(status)) status = readGroups(map, in);
    if (failed(status)) JpegMap_init(map, 0, 0, 0, 0, 0);  // half an index is none
    return status;
}

Status JpegMap_write(const JpegMap* map, OStream* stream) {
    if (stream->write(stream->self, kMagic, 4) != 4) return kBadStream;
    MapWriter out(stream);
    out.write32(map->width);
    out.write32(map->height);
    out.write8(map->mcuWidth);
    out.write8(map->mcuHeight);
    out.write8(map->componentCount);
    out.write32(map->scanCount);
    for (int32_t s = 0; s < map->scanCount; ++s) out.write32(map->scanPositions[s]);
    out.write32(map->mcusPerGroup);
    const JpegMapGroup* previous = nullptr;
    for (int32_t g = 0; g < map->groupCount && !failed(out.status()); ++g) {
        const JpegMapGroup& group = map->groups[g];
        for (int32_t s = 0; s < map->scanCount; ++s) {
            out.writePositionDelta(group.bitPositions[s] - (previous ? previous->bitPositions[s] : 0));
            if (s > 0) {
                out.writeEobRun(group.eobRuns[s]);
                continue;
            }
            for (int32_t c = 0; c < map->componentCount; ++c) {
                // Unsigned, so that the subtraction wraps modulo 2^32 and the reader's unsigned
                // sum undoes it exactly.
                const uint32_t last = previous ? previous->dcPredictors[c] : 0;
                out.writeDcDelta(static_cast<int32_t>(group.dcPredictors[c] - last));
            }
        }
        previous = &group;
    }
    return out.status();
}

Status JpegMap_getPosition(const JpegMap* map, const int32_t rect[4], uint32_t* start, uint32_t* end) {
    *start = 0;
    *end = kToStreamEnd;
    if (map->groupCount == 0) return kOk;
    // Each scan spans the whole picture, so no end can be given; the earliest first position of
    // the scans is the start.
    if (map->scanCount > 1) {
        const uint32_t* positions = map->groups[0].bitPositions;
        *start = *std::min_element(positions, positions + map->scanCount) / 8;
        return kOk;
    }
    // Whole MCU rows and one MCU more: the decoder reads ahead.
    const int64_t firstRow = std::clamp(rect[1], 0, map->height - 1) / map->mcuHeight;
    const int64_t endRow =
        (int64_t{std::clamp(rect[3], 0, map->height)} + map->mcuHeight - 1) / map->mcuHeight;
    // For MCUs 16 high, 40 columns and 100 MCUs per group, rows 100 to 200 of a taller picture
    // give firstRow 6 and endRow 13. Then endMcu is 521, startGroup 2 and endGroup 6.
    const int64_t endMcu = endRow * map->mcuColumns + (rect[2] > 0);
    const int64_t startGroup = firstRow * map->mcuColumns / map->mcusPerGroup;
    const int64_t endGroup = (endMcu + map->mcusPerGroup - 1) / map->mcusPerGroup;
    *start = map->groups[startGroup].bitPositions[0] / 8;
    // The end is where the group after endGroup starts, which leaves a margin of at least one
    // group. Near the end of the picture there is no such group and the range stays open.
    if (endGroup + 1 < map->groupCount) *end = map->groups[endGroup + 1].bitPositions[0] / 8;
    return kOk;
}

}  // namespace KAV_ENGINE
