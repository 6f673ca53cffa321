// Trackers that follow one 7x7 block of a base image into later images: block matching at whole pixels,
// Lucas-Kanade at 1/32 pixel, and hybrids that choose one of the two by the strength of the point.
#pragma once

#include <cstdint>

#include "core/engine.h"
#include "core/status.h"

namespace KAV_ENGINE {

struct Image;

// Marks, in both coordinates, of a point that the tracker lost and of one predicted outside the image.
constexpr int32_t kPointLost = static_cast<int32_t>(0xC0000000);
constexpr int32_t kPointOutside = static_cast<int32_t>(0xE0000000);

// The operations of one tracker type on its record. `init` takes whole pixels and fails for a block that
// cannot be tracked. `alignment` takes the predicted and gives the tracked position, both in Q15; `params`
// starts with the search radius. `unpack` refuses a record that `pack` cannot have written.
struct SoftGyroBlockFuncTbl {
    Status (*init)(void* record, const Image* image, int32_t x, int32_t y, int32_t strength);
    Status (*alignment)(void* record, const Image* image, int32_t* x, int32_t* y, const int32_t* params,
                        int32_t* reliability);
    int32_t (*getPackedSize)(const void* record);
    Status (*pack)(void* record, void* out, int32_t baseX, int32_t baseY, int32_t strength);
    Status (*unpack)(void* record, int32_t* baseX, int32_t* baseY, int32_t* strength, const void* in);
};

struct SoftGyroBlockBM7x7 {
    uint8_t tmpl[49];
    int32_t baseX, baseY, strength;  // set by pack only
    int32_t mean;                    // 16.16
};

struct SoftGyroBlockICIA7x7 {
    int32_t grad[49][2];  // left minus right, upper minus lower neighbour
    int32_t tgx, tgy;     // 32 times the sums of pixel times gradient
    int32_t hxx, hyy;     // half the sums of the squared gradients
};

// Has room for the record of every tracker type.
struct SoftGyroBlockHybrid {
    int32_t type;
    SoftGyroBlockFuncTbl tbl;
    union {
        SoftGyroBlockBM7x7 matcher;
        SoftGyroBlockICIA7x7 gradient;
    } inner;
};

enum SoftGyroBlockType : int32_t {
    kTrackGradient = 0,
    kTrackMatch = 1,
    kTrackHybrid = 2,
    kTrackMatchReliability = 3,  // also measures how much better the best place is than the next
    kTrackHybridReliability = 4,
};

Status SoftGyroBlock_getFuncTbl(SoftGyroBlockFuncTbl* tbl, int32_t type) KAV_SYMBOL(SoftGyroBlock_getFuncTbl);

Status SoftGyroBlockBM7x7_init(void* record, const Image* image, int32_t x, int32_t y, int32_t strength)
    KAV_SYMBOL(SoftGyroBlockBM7x7_init);
Status SoftGyroBlockBM7x7_alignment(void* record, const Image* image, int32_t* x, int32_t* y,
                                    const int32_t* params, int32_t* reliability)
    KAV_SYMBOL(SoftGyroBlockBM7x7_alignment);
Status SoftGyroBlockBM7x7_alignmentWithRel(void* record, const Image* image, int32_t* x, int32_t* y,
                                           const int32_t* params, int32_t* reliability)
    KAV_SYMBOL(SoftGyroBlockBM7x7_alignmentWithRel);
int32_t SoftGyroBlockBM7x7_getPackedSize(const void* record) KAV_SYMBOL(SoftGyroBlockBM7x7_getPackedSize);
Status SoftGyroBlockBM7x7_pack(void* record, void* out, int32_t baseX, int32_t baseY, int32_t strength)
    KAV_SYMBOL(SoftGyroBlockBM7x7_pack);
Status SoftGyroBlockBM7x7_unpack(void* record, int32_t* baseX, int32_t* baseY, int32_t* strength,
                                 const void* in) KAV_SYMBOL(SoftGyroBlockBM7x7_unpack);

// Reads one pixel beyond the block: (x, y) stays 4 pixels inside the image.
Status SoftGyroBlockICIA7x7_init(void* record, const Image* image, int32_t x, int32_t y, int32_t strength)
    KAV_SYMBOL(SoftGyroBlockICIA7x7_init);
Status SoftGyroBlockICIA7x7_alignment(void* record, const Image* image, int32_t* x, int32_t* y,
                                      const int32_t* params, int32_t* reliability)
    KAV_SYMBOL(SoftGyroBlockICIA7x7_alignment);
int32_t SoftGyroBlockICIA7x7_getPackedSize(const void* record) KAV_SYMBOL(SoftGyroBlockICIA7x7_getPackedSize);
Status SoftGyroBlockICIA7x7_pack(void* record, void* out, int32_t baseX, int32_t baseY, int32_t strength)
    KAV_SYMBOL(SoftGyroBlockICIA7x7_pack);
Status SoftGyroBlockICIA7x7_unpack(void* record, int32_t* baseX, int32_t* baseY, int32_t* strength,
                                   const void* in) KAV_SYMBOL(SoftGyroBlockICIA7x7_unpack);

// Here `params` holds two radii: for Lucas-Kanade, then for block matching.
Status SoftGyroBlockHybrid_init(void* record, const Image* image, int32_t x, int32_t y, int32_t strength)
    KAV_SYMBOL(SoftGyroBlockHybrid_init);
Status SoftGyroBlockHybrid_init2(void* record, const Image* image, int32_t x, int32_t y, int32_t strength)
    KAV_SYMBOL(SoftGyroBlockHybrid_init2);
Status SoftGyroBlockHybrid_alignment(void* record, const Image* image, int32_t* x, int32_t* y,
                                     const int32_t* params, int32_t* reliability)
    KAV_SYMBOL(SoftGyroBlockHybrid_alignment);
int32_t SoftGyroBlockHybrid_getPackedSize(const void* record) KAV_SYMBOL(SoftGyroBlockHybrid_getPackedSize);
Status SoftGyroBlockHybrid_pack(void* record, void* out, int32_t baseX, int32_t baseY, int32_t strength)
    KAV_SYMBOL(SoftGyroBlockHybrid_pack);
Status SoftGyroBlockHybrid_unpack(void* record, int32_t* baseX, int32_t* baseY, int32_t* strength,
                                  const void* in) KAV_SYMBOL(SoftGyroBlockHybrid_unpack);

}  // namespace KAV_ENGINE
