// Image features with descriptors, and finding pairs of them that show the same thing in two images.
#pragma once

#include "core/status.h"

namespace KAV_ENGINE {

struct Env;
struct Mvec8Real;

constexpr int32_t kDescriptorBytes = 256;

struct Feat {
    int32_t x, y;
    uint8_t descriptor[kDescriptorBytes];
    int32_t reserved;
    int32_t orientation;
    int32_t scale;
};

struct FeatList {
    Feat* feats;
    int32_t count;
    Env* env;
};

Status construct_FeatList(FeatList* list, Env* env) KAV_SYMBOL(construct_FeatList);
Status destruct_FeatList(FeatList* list) KAV_SYMBOL(destruct_FeatList);
// Takes a list without features; all its bytes are 0.
Status FeatList_init(FeatList* list, int32_t count) KAV_SYMBOL(FeatList_init);

// Both write the index pairs {a, b} of features that are each other's clear best match; `pairs` has room for
// one pair for each feature of the first list. The words without a name are not read.

// Looks at the first `percent` of both lists. With a motion from `a` to `b`, the matches lie within 30 pixels
// of where it leads.
Status FeatList_matching(const void*, const void*, int32_t (*pairs)[2], int32_t* pairCount, const FeatList* a,
                         const FeatList* b, int32_t percent, const Mvec8Real* motion)
    KAV_SYMBOL(FeatList_matching);

// Compares only features in the four cells, `cell` pixels wide and high, around the place that the motion
// from `a` to `b` leads to. Features outside the images' sizes count for the border.
Status FeatList_matching2(Env* env, const void*, int32_t (*pairs)[2], int32_t* pairCount, const FeatList* a,
                          int32_t widthA, int32_t heightA, const FeatList* b, int32_t widthB, int32_t heightB,
                          const Mvec8Real* motion, int32_t cell) KAV_SYMBOL(FeatList_matching2);

}  // namespace KAV_ENGINE
