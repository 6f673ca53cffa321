// The software gyro's base points as a stream of words, lowest byte first: the number of levels; for each
// level the number of points and their packed trackers; whether the points of the full resolution follow, and
// these; whether the pixels of the coarsest base level follow, and these.
#include <cstring>

#include "core/numbers.h"
#include "motion/packed_words.h"
#include "motion/soft_gyro.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kWord = 4;
constexpr int32_t kStrongest = 255;

Status addListSize(const SoftGyroFPList* list, int32_t* size) {
    int32_t packed = 0;
    const Status status = SoftGyroFPList_getDumpSize(list, &packed);
    *size += kWord + packed;
    return status;
}

Status putList(SoftGyroFPList* list, uint8_t** out) {
    putInt32(*out, list->count);
    Status status = SoftGyroFPList_dumpPacked(list, *out + kWord);
    int32_t size = 0;
    status |= addListSize(list, &size);
    *out += size;
    return status;
}

// Whether a packed list holds trackers of the gyro's type for points inside a w x h image. Steps over it.
bool checkList(const SoftGyro* gyro, const uint8_t** in, int32_t w, int32_t h) {
    const int32_t count = getInt32(*in);
    *in += kWord;
    if (count < 0 || count > gyro->pointsPerLevel) return false;
    SoftGyroBlockFuncTbl tracker;
    if (SoftGyroBlock_getFuncTbl(&tracker, gyro->trackerType) != kOk) return false;
    for (int32_t i = 0; i < count; ++i) {
        SoftGyroBlockHybrid record;
        int32_t x, y, strength;
        if (tracker.unpack(&record, &x, &y, &strength, *in) != kOk) return false;
        if (x < 0 || x >= w || y < 0 || y >= h) return false;
        if (strength < -1 || strength > kStrongest) return false;  // -1: a point of the full resolution
        *in += tracker.getPackedSize(&record);
    }
    return true;
}

bool checkStream(const SoftGyro* gyro, const uint8_t* in) {
    if (getInt32(in) != gyro->levels) return false;
    in += kWord;
    for (int32_t l = 0; l < gyro->levels; ++l) {
        const Image& level = gyro->basePyramid[l];
        if (!checkList(gyro, &in, level.width, level.height)) return false;
    }
    const bool fullResolution = getInt32(in) != 0;
    in += kWord;
    return !fullResolution || checkList(gyro, &in, gyro->width, gyro->height);
}

Status getList(const SoftGyro* gyro, SoftGyroFPList* list, const uint8_t** in) {
    const int32_t count = getInt32(*in);
    const Status status = SoftGyroFPList_loadPacked(list, count, *in + kWord, gyro->trackerType);
    *in += kWord + count * list->tracker.getPackedSize(nullptr);
    return status;
}

}  // namespace

Status SoftGyro_getFeatDataSize(SoftGyro* gyro, int32_t* size, int32_t withImage) {
    if (!gyro || !size) return kInvalidArgument;
    if (gyro->state != 2) return kInvalidState;
    *size = 3 * kWord;
    Status status = kOk;
    for (int32_t l = 0; l < gyro->levels; ++l) status |= addListSize(&gyro->lists[l], size);
    if (gyro->fullResolution) status |= addListSize(&gyro->fullList, size);
    const Image& coarsest = gyro->basePyramid[gyro->levels - 1];
    if (withImage) *size += alignUp(coarsest.width * coarsest.height, kWord);
    return status;
}

Status SoftGyro_dumpFeatData(SoftGyro* gyro, uint8_t* out, int32_t withImage) {
    if (!gyro || !out) return kInvalidArgument;
    if (gyro->state != 2) return kInvalidState;
    putInt32(out, gyro->levels);
    out += kWord;
    Status status = kOk;
    for (int32_t l = 0; l < gyro->levels; ++l) status |= putList(&gyro->lists[l], &out);
    putInt32(out, gyro->fullResolution);
    out += kWord;
    if (gyro->fullResolution) status |= putList(&gyro->fullList, &out);
    putInt32(out, withImage);
    out += kWord;
    const Image& coarsest = gyro->basePyramid[gyro->levels - 1];
    for (int32_t y = 0; withImage && y < coarsest.height; ++y) {
        memcpy(out, rowOf(&coarsest, y), coarsest.width);
        out += coarsest.width;
    }
    return status;
}

Status SoftGyro_loadFeatData(SoftGyro* gyro, const uint8_t* in) {
    if (!gyro || !in) return kInvalidArgument;
    if (gyro->state == 0) return kInvalidState;
    if (!checkStream(gyro, in)) return kInvalidArgument;
    in += kWord;
    Status status = kOk;
    for (int32_t l = 0; l < gyro->levels; ++l) status |= getList(gyro, &gyro->lists[l], &in);
    gyro->fullResolution = getInt32(in);
    in += kWord;
    if (gyro->fullResolution) status |= getList(gyro, &gyro->fullList, &in);
    const bool withImage = getInt32(in) != 0;
    in += kWord;
    const Image& coarsest = gyro->basePyramid[gyro->levels - 1];
    for (int32_t y = 0; withImage && y < coarsest.height; ++y) {
        memcpy(rowOf(&coarsest, y), in, coarsest.width);
        in += coarsest.width;
    }
    gyro->state = 2;
    return status;
}

}  // namespace KAV_ENGINE
