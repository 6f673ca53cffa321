// The kernels of the noise reducer. All work in place on `src` of their arguments, row by row from the top,
// with eight pixels (or chroma samples) of a row at a time and the rest of the row one by one. So a kernel
// reads what it has already written above, and to the left of the eight.
//
// "process" takes a rectangle that lies as far inside the image as the kernel reads; "processPadding" takes
// the frame around `rect`. Chroma rectangles are rounded down to even edges.
#pragma once

#include "image/image.h"

namespace KAV_ENGINE {

// Where chroma is compared with distant samples: offsets in pixels, of which the first is 0, 0.
using NeighbourOffsets = int32_t[8][2];

constexpr int32_t kChromaReach = 20;  // no offset is larger
constexpr int32_t kChromaPasses = 4;

inline constexpr NeighbourOffsets kPassPatterns[kChromaPasses] = {
    {{0, 0}, {-20, -16}, {20, 20}, {-20, 8}, {4, -16}, {12, 4}, {20, -16}, {0, 20}},
    {{0, 0}, {-20, -20}, {20, 16}, {20, -8}, {-4, 16}, {-12, -4}, {-20, 16}, {0, -20}},
    {{0, 0}, {20, 4}, {12, 20}, {12, 12}, {-8, -8}, {-12, 8}, {-16, -20}, {-16, 20}},
    {{0, 0}, {-20, -4}, {-12, -20}, {-12, -12}, {8, 8}, {12, -8}, {16, 20}, {16, -20}},
};

// Those that stay inside the image at its edges
inline constexpr NeighbourOffsets kLeftPattern = {{0, 0},   {20, -16}, {20, 20},  {20, 8},
                                                  {4, -16}, {12, 4},   {20, -16}, {0, 20}};
inline constexpr NeighbourOffsets kTopPattern = {{0, 0},  {-20, 16}, {20, 20}, {-20, 8},
                                                 {4, 16}, {12, 4},   {20, 16}, {0, 20}};
inline constexpr NeighbourOffsets kRightPattern = {{0, 0},    {-20, -16}, {-20, 20},  {-20, 8},
                                                   {-4, -16}, {-12, 4},   {-20, -16}, {0, 20}};
inline constexpr NeighbourOffsets kBottomPattern = {{0, 0},   {-20, -16}, {20, -20}, {-20, -8},
                                                    {4, -16}, {12, -4},   {20, -16}, {0, -20}};

struct DenoiserLumaArgs {
    Image* dst;  // not used
    Image* src;
    int32_t rect[4];
    // A sample that differs by d counts (threshold - d) >> shift, from 0 to 3; the pixel itself counts 3.
    int32_t threshold;
    int32_t shift;
};

struct DenoiserChromaArgs {
    Image* dst;  // not used
    Image* src;
    int32_t rect[4];
    int32_t strength;  // samples count when U, V and Y all differ by less
    const NeighbourOffsets* pattern;
    const NeighbourOffsets *leftPattern, *topPattern, *rightPattern, *bottomPattern;
};

// Luma of 4:2:0 images: a pixel that stands out from its four neighbours, and the mean of similar pixels up
// to 3 (K3) or 5 (K5) pixels away.
Status DenoiserYPacked_processRemoveSpikeNoise(const DenoiserLumaArgs* args, int32_t x0, int32_t y0,
                                               int32_t x1, int32_t y1)
    KAV_SYMBOL(DenoiserYPacked_processRemoveSpikeNoise);
Status DenoiserYPacked_processK3(const DenoiserLumaArgs* args, int32_t x0, int32_t y0, int32_t x1, int32_t y1)
    KAV_SYMBOL(DenoiserYPacked_processK3);
Status DenoiserYPacked_processK5(const DenoiserLumaArgs* args, int32_t x0, int32_t y0, int32_t x1, int32_t y1)
    KAV_SYMBOL(DenoiserYPacked_processK5);
Status DenoiserYPacked_processPaddingRemoveSpikeNoise(const DenoiserLumaArgs* args)
    KAV_SYMBOL(DenoiserYPacked_processPaddingRemoveSpikeNoise);
Status DenoiserYPacked_processPaddingK3(const DenoiserLumaArgs* args)
    KAV_SYMBOL(DenoiserYPacked_processPaddingK3);
Status DenoiserYPacked_processPaddingK5(const DenoiserLumaArgs* args)
    KAV_SYMBOL(DenoiserYPacked_processPaddingK5);

// Chroma of planar and of semi-planar 4:2:0 images.
Status DenoiserYcc420P_process(const DenoiserChromaArgs* args, int32_t x0, int32_t y0, int32_t x1, int32_t y1)
    KAV_SYMBOL(DenoiserYcc420P_process);
Status DenoiserYcc420P_processPadding(const DenoiserChromaArgs* args)
    KAV_SYMBOL(DenoiserYcc420P_processPadding);
Status DenoiserYcc420Sp_process(const DenoiserChromaArgs* args, int32_t x0, int32_t y0, int32_t x1,
                                int32_t y1) KAV_SYMBOL(DenoiserYcc420Sp_process);
Status DenoiserYcc420Sp_processPadding(const DenoiserChromaArgs* args)
    KAV_SYMBOL(DenoiserYcc420Sp_processPadding);

// Interleaved 4:2:2 with luma in every other byte.
constexpr bool alternatesLuma(ImageFormat format) {
    return format == kYuv422Yuyv || format == kYuv422Yvyu || format == kYuv422Vyuy || format == kYuv422Uyvy;
}

// The same for such images; kInvalidArgument for others.
Status DenoiserYuv422I_processRemoveSpikeNoise(const DenoiserLumaArgs* args, int32_t x0, int32_t y0,
                                               int32_t x1, int32_t y1)
    KAV_SYMBOL(DenoiserYuv422I_processRemoveSpikeNoise);
Status DenoiserYuv422I_processK3(const DenoiserLumaArgs* args, int32_t x0, int32_t y0, int32_t x1, int32_t y1)
    KAV_SYMBOL(DenoiserYuv422I_processK3);
Status DenoiserYuv422I_processK5(const DenoiserLumaArgs* args, int32_t x0, int32_t y0, int32_t x1, int32_t y1)
    KAV_SYMBOL(DenoiserYuv422I_processK5);
Status DenoiserYuv422I_process(const DenoiserChromaArgs* args, int32_t x0, int32_t y0, int32_t x1, int32_t y1)
    KAV_SYMBOL(DenoiserYuv422I_process);
Status DenoiserYuv422I_processPaddingRemoveSpikeNoise(const DenoiserLumaArgs* args)
    KAV_SYMBOL(DenoiserYuv422I_processPaddingRemoveSpikeNoise);
Status DenoiserYuv422I_processPaddingK3(const DenoiserLumaArgs* args)
    KAV_SYMBOL(DenoiserYuv422I_processPaddingK3);
Status DenoiserYuv422I_processPaddingK5(const DenoiserLumaArgs* args)
    KAV_SYMBOL(DenoiserYuv422I_processPaddingK5);
Status DenoiserYuv422I_processPadding(const DenoiserChromaArgs* args)
    KAV_SYMBOL(DenoiserYuv422I_processPadding);

}  // namespace KAV_ENGINE
